// The box for the customer's purchase order number. The store doesn't sign for the number, so it can still be added afterwards.
import { whyNot } from '../../data/index.ts'
import { boxOf, isPoUnsure, writePo } from '../../page/index.ts'
import { rnCompleted } from '../../session/index.ts'
import { $, rnLoading } from '../../theme/index.ts'
import { changed, mayChangeClosedPo, page, whenChanged, type Doc } from '../state.ts'
import { callSiblings } from './call.ts'
import { openDoc, say } from './open.ts'

/** Which document the box for the purchase order number was drawn for, and the number that is on file for this document. */
let drawnPo = { id: '', po: '' }

/** The save of a purchase order number that is under way. Resolves to whether the number was saved. */
let PO_SAVING: Promise<boolean> | null = null

/** The purchase order number that was in the box when a save was last asked for. */
let poToSave = ''

/**
 * Whether the rep has pressed something else since the last save of a purchase order number began. If not, the call's next document that lacks a
 * number opens after the save.
 */
let hasGoneOn = false

const typedPo = () => boxOf('poBox').value.trim()
/** Whether the purchase order number in the box is still to be saved. After a save that got no answer, it counts as not saved. */
const hasUnsavedInput = () => !boxOf('poBox').readOnly && (typedPo() !== drawnPo.po || isPoUnsure(drawnPo.id))

function drawPo(): void {
  const doc = page.SHOWING
  if (!doc) return
  const box = boxOf('poBox')
  /** Whether the purchase order number is locked. */
  const isClosed = rnCompleted(doc) && !mayChangeClosedPo()
  /** Whether the box keeps what the rep has typed, and doesn't show the number on file. */
  const keepsInput = drawnPo.id === doc.id && hasUnsavedInput()
  drawnPo = { id: doc.id, po: doc.customer_po ?? '' }
  if (!keepsInput) box.value = drawnPo.po
  box.readOnly = doc.status === 'void' || isClosed
  box.title = isClosed ? 'This invoice is closed — only a distributor admin can change its PO here.' : ''
  $('poSave').hidden = !hasUnsavedInput()
}

async function write(doc: Doc, po: string): Promise<boolean> {
  const problem = await writePo(doc.id, po || null, drawnPo.po || null)
  if (problem) {
    say(whyNot('PO not saved', problem, 'Press Save PO again when you are back in signal.'))
    return false
  }
  // The new number is noted in all records of the document that the page holds, because the signature window compares its own boxes with them.
  const records = [doc, page.SHOWING, ...(page.PAPER?.call ?? [])].filter(one => one?.id === doc.id)
  for (const one of records) one!.customer_po = po || null
  if (page.SHOWING?.id === doc.id) await changed('paper')
  return true
}

/**
 * Saves the purchase order number, then opens another document of the call that still needs one. Only one save runs at a time: leaving the box and
 * pressing the button both ask for it.
 */
async function savePo(doc: Doc): Promise<void> {
  const po = (poToSave = typedPo())
  if (PO_SAVING || !hasUnsavedInput()) return
  PO_SAVING = write(doc, po)
  const isSaved = await PO_SAVING.finally(() => {
    PO_SAVING = null
  })
  if (!isSaved || page.SHOWING?.id !== doc.id) return
  // What was typed during the save is saved as well, unless the rep is still typing.
  if (hasUnsavedInput())
    return document.activeElement === $('poBox') && typedPo() !== poToSave ? undefined : savePo(doc)
  /** Another open document of the call that has no purchase order number. */
  const next =
    po && !hasGoneOn
      ? (await callSiblings(doc)).find(
          ({ status, customer_po }) => !['signed', 'void'].includes(status) && !customer_po,
        )
      : null
  if (!next || hasGoneOn || page.SHOWING?.id !== doc.id) return say('PO saved.', 'ok')
  await openDoc(next.id)
  boxOf('poBox').focus()
  say(
    next.kind === 'oem'
      ? 'PO saved. The OEM slip needs its OWN PO — those lines are billed by the manufacturer, so the account raises a separate one.'
      : 'PO saved. Now the invoice from the same call — it needs its own PO.',
    'ok',
  )
}

/**
 * While a purchase order number is being saved, holds back a press on anything else, and repeats it once the number is saved: the press may need the
 * number, or leave the page.
 */
function waitForPo(event: MouseEvent): void {
  const control = (event.target as Element).closest<HTMLElement>('button, a, tr.click')
  if (!control || control.id === 'poSave') return
  hasGoneOn = true
  if (!PO_SAVING) return
  event.preventDefault()
  event.stopPropagation()
  rnLoading(true)
  void PO_SAVING.finally(() => rnLoading(false)).then(isSaved => {
    if (isSaved) control.click()
  })
}

export function wirePo(): void {
  whenChanged(['doc', 'paper'], drawPo)
  const save = () => {
    hasGoneOn = false
    if (page.SHOWING) void savePo(page.SHOWING)
  }
  const box = boxOf('poBox')
  /** Whether the rep has left the box with the Tab key. That doesn't count as a press on something else (`hasGoneOn`). */
  let isTabbed = false
  box.addEventListener('input', () => {
    $('poSave').hidden = !hasUnsavedInput()
  })
  box.addEventListener('keydown', event => {
    isTabbed = event.key === 'Tab'
    if (event.key !== 'Enter') return
    event.preventDefault()
    save()
  })
  box.addEventListener('blur', event => {
    save()
    hasGoneOn = !!event.relatedTarget && !isTabbed
    isTabbed = false
  })
  // A press on the button leaves the focus in the box. If the box lost it, that would count as a press on something else (`hasGoneOn`).
  $('poSave').addEventListener('mousedown', event => event.preventDefault())
  $('poSave').addEventListener('pointerdown', save)
  $('poSave').addEventListener('click', save)
  document.addEventListener('click', waitForPo, true)
  // Back closes the document without the focus leaving the box.
  addEventListener('popstate', () => {
    save()
    hasGoneOn = true
  })
}
