// The buttons of a document: which ones show depends on its status. Once the document is signed, Submit, the last step, is larger than the others.
import { moreMenu, printDocument, withButtonOff } from '../../page/index.ts'
import { isInked } from '../../session/index.ts'
import { $, counted, draw, html } from '../../theme/index.ts'
import { hasLetterhead } from '../letterhead.ts'
import { page, whenChanged, type Doc, type Line } from '../state.ts'
import { doneWithCall, goBack } from '../leave.ts'

/** For each button, by its id, whether it shows. */
function shownButtons(doc: Doc): Record<string, boolean> {
  const { status, kind, visit_id, account_id, delivered_at } = doc
  const isVoid = status === 'void'
  /** Whether the document isn't finished: it is not void, and still has to be signed or submitted. */
  const isOpen = ['draft', 'issued', 'ordered'].includes(status)
  /** Whether a driver is to bring the document's goods, or has brought them and the document isn't finished. */
  const isDelivery = status === 'ordered' && kind !== 'credit'
  return {
    doneCall: !!visit_id && !!account_id,
    signClear: isInked(doc) && !isVoid,
    delDoc: status === 'draft',
    voidDoc: !isVoid && status !== 'draft',
    carryDoc: isDelivery && !!visit_id,
    mailWh: isDelivery && !delivered_at,
    mailDocCopy: isInked(doc) && !isVoid && !delivered_at,
    signDoc: isOpen && !isInked(doc),
    mailDocCopyBar: !isVoid && !!delivered_at,
    issueDoc: isOpen,
  }
}

function submitHint(doc: Doc): string {
  if (!isInked(doc)) return 'Capture the signature first — Submit is the last step.'
  if (doc.status !== 'draft') return 'Record the handover: this is signed and its stock moved when it was submitted.'
  return doc.kind === 'oem'
    ? 'Commit this OEM slip. Its goods come off the van; the OEM bills them.'
    : 'Commit this invoice: the goods leave the territory’s inventory, one movement per line.'
}

/** The note beside the buttons: which lines have no price, and that the document still has to be signed or submitted. */
function docNoteWords(doc: Doc, lines: Line[]) {
  const unpriced = lines.filter(({ unit_price }) => unit_price === null)
  /** What to say about prices: which lines have none, or that an OEM slip has none at all. */
  const prices =
    doc.kind === 'oem'
      ? 'An OEM slip carries no prices — the OEM is billed direct.'
      : unpriced.length > 0 &&
        html`<span class="gold">${counted(unpriced.length, 'line')} had no price: ${unpriced.map(line => line.part_no).join(', ')}</span>`
  /** Says whether a draft still has to be signed, or only submitted. */
  const ink =
    doc.status === 'draft' &&
    (isInked(doc)
      ? html` <span class="gold">Signed — Submit commits it.</span>`
      : ' Capture the signature — Submit is the last step.')
  return html`${prices}${ink}`
}

function drawBar(): void {
  const doc = page.SHOWING!
  for (const [id, shows] of Object.entries(shownButtons(doc))) $(id).hidden = !shows
  closeMore()
  const submit = $<HTMLButtonElement>('issueDoc')
  submit.disabled = !isInked(doc)
  submit.title = submitHint(doc)
  draw($('docNote'), docNoteWords(doc, page.LINES))
}

/** Closes the menu that has the document's further buttons. */
let closeMore: () => void

/** `printDocument` notes on the document that it was printed. A draft or a void document needs no such note. */
async function print(): Promise<void> {
  if (!(await hasLetterhead())) return
  const { id, status } = page.SHOWING!
  if (status === 'draft' || status === 'void') window.print()
  else await printDocument(id)
}

export function wireBar(): void {
  whenChanged(['doc'], drawBar)
  $('backList').addEventListener('click', goBack)
  $('doneCall').addEventListener('click', () => void withButtonOff('doneCall', null, doneWithCall))
  $('printDoc').addEventListener('click', () => void withButtonOff('printDoc', null, print))
  closeMore = moreMenu('docMoreWrap')
}
