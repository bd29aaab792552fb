// Handles what a rep types and presses on the sheet.
import { boxOf, enterPresses, isUnread, tell, typedIn, whyUnreadIn, wireGridKeys } from '../../page/index.ts'
import { numberIn, rnCanonRow, rnKeepInView } from '../../session/index.ts'
import { $, assign, counted } from '../../theme/index.ts'
import { keyOf, unreadWords } from '../catalogue.ts'
import { draftSave } from '../draft.ts'
import { comingOffShelf, offShelfLine, refusedReturn, roundOrder, suggestedOrder } from '../lines.ts'
import { noteTyped } from '../not-numbers.ts'
import { lockedFor, submittedFor } from '../paper/status.ts'
import { isThrowCall, page, type Line } from '../state.ts'
import { redrawRow, renderSheet, rowOf, totals } from './draw.ts'

/** What typing in a box changes on its line, by the box's `data-box`. */
const onTyped: Record<string, (line: Line, text: string) => void> = {
  count(line, text) {
    line.counted = numberIn(text)
    followCount(line)
  },
  par(line, text) {
    assign(line, { par_at_visit: numberIn(text), parChanged: true })
    followCount(line)
  },
  order: (line, text) => void assign(line, { ordered: numberIn(text), edited: true, arrivedFill: 0 }),
  note: (line, text) => void assign(line, { note: text.trim() ? text : null, edited: true }),
}

/** The order follows the count until the rep types an order, or until the line belongs on a document that was submitted for delivery. */
function followCount(line: Line): void {
  if (!line.edited && !submittedFor(line)) line.ordered = suggestedOrder(line)
}

/** Takes the boxes of a restored sheet that hold no number for blank, as when that was typed. */
export function typeNotNumbers(): void {
  for (const line of page.LINES) for (const box of Object.keys(line.notNumbers)) onTyped[box]!(line, '')
}

/** Marks a part to come off the shelf with the next save, or to stay after all. A part that was added on this call goes at once. */
function drop(i: number): void {
  const line = page.LINES[i]!
  draftSave()
  if (line.newShelf) {
    page.LINES = page.LINES.filter(one => one !== line)
    for (const [sort, one] of page.LINES.entries()) one.sort = sort
    return renderSheet()
  }
  line.deactivate = !line.deactivate
  redrawRow(i)
  totals()
  const parts = comingOffShelf(page.LINES)
  tell(
    'sheetMsg',
    parts.length
      ? `${counted(parts.length, 'part')} will come off this account's shelf when you save: ${parts.join(', ')}. The count itself is unaffected.`
      : '',
    'busy',
  )
}

/** Adds the part that was typed below the sheet, or orders more of it if the call has it already. */
function addPartLine(): void {
  const typed = typedIn('addPart')
  if (!typed) return boxOf('addPart').focus()
  const say = (words: string, isBad = false) => tell('addMsg', words, isBad ? 'bad' : 'ok')
  const product = rnCanonRow(typed)
  if (!product)
    return say(
      unreadWords() ?? `${typed} is not in the catalogue, or two products answer to it — type the full part number.`,
      true,
    )
  if (isUnread(boxOf('addQty'))) return say('How many?', true)
  const typedQty = numberIn(boxOf('addQty').value)
  const qty = typedQty && Math.round(typedQty)
  // The part's line, if the call has one already.
  const existing = page.LINES.find(line => keyOf(line.part_no) === keyOf(product.part_no))
  // Nobody knows what an order that is no number would add up to.
  const refused = existing && whyUnreadIn(`#sheetRows [data-line="${page.LINES.indexOf(existing)}"]`)
  if (refused) return say(refused, true)
  const noReturn = refusedReturn({ part_no: product.part_no, ordered: (existing?.ordered ?? 0) + (qty ?? 0) })
  if (noReturn) return say(noReturn, true)
  if (qty && lockedFor({ part_no: product.part_no, ordered: (existing?.ordered ?? 0) + qty })) {
    return say(
      `${product.part_no} goes on paper somebody else is working against. Start a new order to add to it.`,
      true,
    )
  }
  if (existing) {
    if (qty) assign(existing, { ordered: (existing.ordered ?? 0) + qty, edited: true })
    say(`${existing.part_no} is already on this call${qty ? ` — now ${existing.ordered}` : ''}.`)
  } else {
    const isThrow = isThrowCall()
    page.LINES.push({
      ...offShelfLine(product.part_no, product.id, product.description, page.LINES.length),
      ordered: qty,
      edited: true,
      newShelf: !isThrow,
    })
    say(
      `Added ${product.part_no}${product.description ? ` · ${product.description}` : ''}${
        isThrow
          ? '.'
          : " — it joins this account's product list when you save. Set its stock level in the Stock level box."
      }`,
    )
  }
  boxOf('addPart').value = boxOf('addQty').value = ''
  draftSave()
  renderSheet()
  rowOf(existing ? page.LINES.indexOf(existing) : page.LINES.length - 1)?.scrollIntoView({ block: 'nearest' })
  boxOf('addPart').focus()
}

/** Names the part that is typed below the sheet and isn't on the call, because the rep forgot to press Add; blank if there is none. */
export function notAdded(): string {
  const part = !page.READONLY && typedIn('addPart')
  return part ? `${part} is typed on the sheet, but not added.` : ''
}

export function wireTyped(): void {
  const rows = $('sheetRows')
  const lineAt = (target: EventTarget | null) => {
    const i = Number((target as Element).closest<HTMLElement>('[data-line]')?.dataset.line)
    return { i, line: page.LINES[i] }
  }
  rows.addEventListener('input', ({ target }) => {
    const box = target as HTMLInputElement
    const { i, line } = lineAt(box)
    if (!line || !box.dataset.box) return
    noteTyped(line, box)
    // A count below 0 is taken for blank, like 12+3: nothing is suggested for it.
    onTyped[box.dataset.box]?.(line, isUnread(box) ? '' : box.value)
    redrawRow(i)
    totals()
  })
  const onBoxDone = (box: HTMLInputElement) => {
    const { i, line } = lineAt(box)
    // What is no number stays in its box, and the save names it.
    if (!line || box.dataset.box !== 'order' || isUnread(box)) return
    const note = roundOrder(line)
    if (note) tell('sheetMsg', note, line.ordered === null ? 'bad' : 'busy')
    box.value = String(line.ordered ?? '')
    draftSave()
    redrawRow(i)
    totals()
  }
  wireGridKeys(rows, { boxes: '[data-box]', across: true, onBoxDone })
  rows.addEventListener('click', ({ target }) => {
    if ((target as Element).closest('[data-drop]')) drop(lineAt(target).i)
  })
  $('addBtn').addEventListener('click', () => {
    addPartLine()
    // Where the message has no room beside the button, it is on a line below, which the bar with the totals may cover.
    rnKeepInView($('addMsg'))
  })
  enterPresses('addPart', 'addBtn')
  enterPresses('addQty', 'addBtn')
}
