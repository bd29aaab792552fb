// Draws the columns of past calls beside the sheet's lines, and the buttons that show more or fewer of them.
import { tell, withControlsOff } from '../../page/index.ts'
import { $, counted, device, draw, html, type Markup } from '../../theme/index.ts'
import { keyOf } from '../catalogue.ts'
import { shortDate, tidyCount } from '../figures.ts'
import { showMoreHistory } from '../history.ts'
import { HISTORY_STEP, page, type Line } from '../state.ts'

/** Whether the rep wants to see all columns of past calls on a tablet, and not only a few. */
const showsAllColumns = () => device.read('rn.histFull') !== 'off'
const isNarrow = () => matchMedia('(max-width: 900px)').matches
const isPhone = () => matchMedia('(max-width: 600px)').matches

/** On a tablet, the rep can choose to see only this many columns of past calls. */
const fewColumns = 3
/** The class by which a tablet hides the columns after the first few, if the rep wants that. */
const columnClass = (i: number) => (i < fewColumns ? 'hist' : 'hist beyond')

export const pastHeads = (): Markup =>
  html`${page.PAST.map(
    ({ visit_date, status }, i) =>
      html`<th class="${columnClass(i)}" title="${visit_date}${status === 'open' && ' (still open)'}">${shortDate(visit_date)}</th>`,
  )}`

/** The cells that show what each past call counted of a line's part, and below that, what the store got of the order. */
export function pastCells({ part_no }: Line): Markup {
  // What each past call counted of the part, and what the store got of the order (`ordered`).
  const slots = page.HISTORY.get(keyOf(part_no))
  return html`${page.PAST.map((_, i) => {
    const slot = slots?.[i]
    return slot
      ? html`<td class="${columnClass(i)}">${tidyCount(slot.counted) || '·'}<br><span>${tidyCount(slot.ordered) || '·'}</span></td>`
      : html`<td class="${columnClass(i)}">—</td>`
  })}`
}

/** Says how many past calls show, with buttons for more and fewer. */
function pastControls(): Markup {
  const readCount = page.PAST.length
  const shownColumns = isNarrow() && !showsAllColumns() ? Math.min(fewColumns, readCount) : readCount
  // How many more past calls a press on “+ … more” adds.
  const more = Math.min(HISTORY_STEP, page.HISTORY_TOTAL - readCount)
  return html`<span>${shownColumns === readCount ? `Showing ${readCount} of ${page.HISTORY_TOTAL}.` : `Showing ${shownColumns} of the ${readCount} read of ${page.HISTORY_TOTAL}.`}</span>
    ${isNarrow() && readCount > fewColumns && html`<button type="button" class="btn sm" data-full>${showsAllColumns() ? `Just ${fewColumns} columns` : `All ${counted(readCount, 'column')}`}</button>`}
    ${more > 0 && html`<button type="button" class="btn sm" data-more="${HISTORY_STEP}">+ ${more} more</button>`}
    ${readCount > HISTORY_STEP && html`<button type="button" class="btn sm" data-more="${-HISTORY_STEP}">fewer</button>`}`
}

export function drawPastControls(): void {
  $('sheet').classList.toggle('histfull', showsAllColumns())
  // A phone has no room for the columns of past calls.
  $('legend').hidden = !page.PAST.length || isPhone()
  $('historyControls').hidden = !page.HISTORY_TOTAL || isPhone()
  draw($('historyControls'), pastControls())
}

/** Shows more past calls, or fewer, by `step`. */
async function showMore(step: number): Promise<void> {
  const isRead = await withControlsOff($('historyControls').querySelectorAll('button'), () => showMoreHistory(step))
  if (!isRead) tell('sheetMsg', 'The earlier calls could not be read.')
}

export function wirePast(redraw: () => void): void {
  $('historyControls').addEventListener('click', event => {
    const button = (event.target as Element).closest('button')
    if (!button) return
    if (button.dataset.more) return void showMore(Number(button.dataset.more)).then(redraw)
    device.write('rn.histFull', showsAllColumns() ? 'off' : 'on')
    drawPastControls()
  })
  matchMedia('(max-width: 900px)').addEventListener('change', drawPastControls)
  matchMedia('(max-width: 600px)').addEventListener('change', drawPastControls)
}
