// Handles what a rep types and presses in the rows of the summary.
import { tell, wireGridKeys } from '../../page/index.ts'
import { numberIn } from '../../session/index.ts'
import { $, assign } from '../../theme/index.ts'
import { isOem } from '../catalogue.ts'
import { draftSave } from '../draft.ts'
import { roundOrder } from '../lines.ts'
import { noteTyped } from '../not-numbers.ts'
import { page } from '../state.ts'
import { editRequest, raiseRequest } from './ask.ts'
import { redrawSum, renderSummary, sumRowOf } from './draw.ts'
import { backToSheet } from './open.ts'
import { sayBlock, sumTotals } from './totals.ts'

/** Takes a line with an order of 0 off the summary. On the sheet it can be ordered again. */
function dropSumRow(i: number): void {
  page.SUM = page.SUM.filter(one => one !== i)
  sumRowOf(i)?.remove()
  if (page.SUM.length) return sumTotals()
  if (page.PAPERLINES.length) return renderSummary()
  backToSheet()
  tell('sheetMsg', 'Everything was zeroed — there is no order left to summarize.')
}

/** Sets the quantity of a line after a press on one of its buttons. */
export function setSumOrder(i: number, qty: number): void {
  const line = page.LINES[i]!
  assign(line, { ordered: qty, edited: true })
  delete line.notNumbers.order
  draftSave()
  if (!qty) return dropSumRow(i)
  sumRowOf(i)!.querySelector<HTMLInputElement>('[data-box]')!.value = String(qty)
  redrawSum(i)
}

/** Runs when the rep leaves the box of the line `page.LINES[i]`. */
function onBoxDone(i: number, box: HTMLInputElement): void {
  const line = page.LINES[i]!
  if (line.ordered === 0) return dropSumRow(i)
  const typed = line.ordered
  const note = roundOrder(line)
  if (line.ordered === typed) return
  draftSave()
  box.value = String(line.ordered ?? '')
  redrawSum(i)
  // The note on rounding replaces the message that `redrawSum` has just written.
  if (note) sayBlock(note)
}

export function wireSummaryRows(): void {
  const rows = $('sumRows')
  const lineIndex = (target: EventTarget | null) =>
    Number((target as Element).closest<HTMLElement>('[data-line]')?.dataset.line)
  wireGridKeys(rows, { onBoxDone: box => onBoxDone(lineIndex(box), box) })
  rows.addEventListener('input', ({ target }) => {
    const i = lineIndex(target)
    const [line, box] = [page.LINES[i]!, target as HTMLInputElement]
    noteTyped(line, box)
    assign(line, { ordered: numberIn(box.value), edited: true, arrivedFill: 0 })
    redrawSum(i)
  })
  rows.addEventListener('click', ({ target }) => {
    const chip = (target as Element).closest<HTMLButtonElement>(
      '[data-turn], [data-rn-case], [data-ask], [data-change]',
    )
    const i = lineIndex(target)
    const line = page.LINES[i]
    if (!chip || !line) return
    if (chip.dataset.rnCase !== undefined) return setSumOrder(i, Number(chip.dataset.rnCase))
    if (chip.dataset.change) return void editRequest(chip.dataset.change)
    if (chip.dataset.ask !== undefined) {
      chip.disabled = true
      return void raiseRequest(line).finally(() => {
        chip.disabled = false
      })
    }
    if (line.ordered && !isOem(line)) setSumOrder(i, -line.ordered)
  })
}
