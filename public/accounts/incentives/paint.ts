// Updates the figures of the Incentives card while somebody types: the person's own row at once, the sums of the grid after a pause.
import { money, toCents } from '../../session/index.ts'
import { $, draw, html } from '../../theme/index.ts'
import { earned, footTexts, moneyOrDash, partsHint, peopleCount, reportNote, showsMoneyBesideCounts } from './grids.ts'
import { cardContent, COUNTED, spiff, type CountedGroup, type Group, type Line } from './state.ts'
import { allocated, groupPots, totalsOf, type Pots, type Totals } from './totals.ts'

/** The totals that each grid shows now. */
export const totalsOnScreen = new Map<CountedGroup, Totals>()

/** Changes a cell's text in place. If the text node were replaced, each `MutationObserver` of the page would look through the table. */
function setText(cell: Element | undefined, text: string): void {
  const there = (cell?.firstElementChild ?? cell)?.firstChild as Text | null | undefined
  if (there && there.data !== text) there.data = text
}

/** Updates only the rows in which something has changed. `person`: the only one whose row can have changed. */
function paintRows(group: CountedGroup, person?: string): void {
  const totalsBefore = totalsOnScreen.get(group)
  const totalsNow = totalsOf(group, person, person ? totalsBefore : undefined)
  totalsOnScreen.set(group, totalsNow)
  const rows = document.querySelector<HTMLTableElement>(`#spGrid_${group} table`)?.tBodies[0]?.rows
  if (!rows) return
  const cellsPerColumn = showsMoneyBesideCounts(group) ? 2 : 1
  for (const [i, row] of totalsNow.rows.entries()) {
    const rowBefore = totalsBefore?.rows[i]
    if (row === rowBefore) continue
    const changedColumns = row.counts.flatMap((count, j) =>
      count === rowBefore?.counts[j] && row.amounts[j] === rowBefore.amounts[j] ? [] : j,
    )
    if (!changedColumns.length) continue
    const cells = [...rows[i]!.cells]
    if (cellsPerColumn > 1)
      for (const j of changedColumns) setText(cells[2 + j * cellsPerColumn], earned(row.counts[j]!, row.amounts[j]!))
    // Further cells mean that the grid shows cash and card money in columns of their own.
    if (cells.length > 2 + totalsNow.columns.length * cellsPerColumn) {
      setText(cells.at(-3), moneyOrDash(row.cash))
      setText(cells.at(-2), moneyOrDash(row.total - row.cash))
    }
    setText(cells.at(-1), money(row.total))
    const said = reportNote(group, spiff.PEOPLE[group][i]!.id, row.amounts)
    if (said) draw(cells[0]!.querySelector('.said')!, said)
  }
}

/** Updates the two sums beside a section's title. */
function paintPots(group: Group, { spiff: spiffMoney, oem }: Pots): void {
  for (const [i, amount] of [toCents(spiffMoney), toCents(oem)].entries()) {
    const chip = $(`spPot_${group}`).children[i] as HTMLElement
    const look = `pill ${amount < 0 ? 'bad' : 'gold'}`
    if (chip.className !== look) chip.className = look
    if (chip.hidden !== !amount) chip.hidden = !amount
    setText(chip, `${i ? 'OEM' : 'Spiff'} ${money(amount)}`)
  }
}

/** Updates the sums in the row below a grid. */
function paintFoot(group: Group, texts: string[]): void {
  const cells = document.querySelector<HTMLTableElement>(`#spGrid_${group} table`)?.tFoot?.rows[0]?.cells
  for (const [i, text] of texts.entries()) setText(cells?.[i + 1], text)
}

/** The saved lines, and the values on screen, when `showTotal` wrote last; null once somebody has typed since. */
let lastTotalShown: { lines: Line[]; values: string } | null = null

/**
 * Shows in the card's head what the boxes on screen pay in all: for the counts in the grids, and to the parts people. A message that stands there
 * stays until somebody types, or the values or the saved lines change. Late answers redraw the card at any time, and must not wipe it.
 */
function showTotal(): void {
  // What the parts people get of ordinary incentives, and of car makers' money.
  const { spiff: spiffMoney, oem: oemMoney } = allocated()
  const gridTotals = cardContent() === 'grids' ? COUNTED.map(group => totalsOnScreen.get(group)!) : []
  const cash = gridTotals.reduce((sum, totals) => sum + totals.cash, 0)
  const total = gridTotals.reduce((sum, totals) => sum + totals.total, spiffMoney + oemMoney)
  const messageLine = $('spiffMsg')
  const words = `this entry ${money(total)} · cash ${money(cash)} · card ${money(total - cash)}`
  // What is saved and on screen at this moment, to compare with `lastTotalShown`.
  const now = { lines: spiff.LINES, values: JSON.stringify([words, spiff.DIRTY, ...spiff.COUNTS]) }
  if (lastTotalShown?.lines === now.lines && lastTotalShown.values === now.values) return
  lastTotalShown = now
  // Whether the line shows a total already, and no message.
  const isThere = messageLine.matches('.entry') && !!messageLine.firstChild
  if (isThere && toCents(total)) return setText(messageLine, words)
  messageLine.className = 'msg busy entry'
  // `aria-live` is off, or a screen reader would speak after every key.
  draw(messageLine, html`${toCents(total) !== 0 && html`<span aria-live="off">${words}</span>`}`)
}

/** Updates the sums beside the sections' titles and below the columns. */
export function paintSections(): void {
  if (cardContent() !== 'grids') return
  for (const group of COUNTED) {
    paintPots(group, groupPots(group, totalsOnScreen.get(group)!))
    paintFoot(group, footTexts(group, totalsOnScreen.get(group)!))
  }
  if (!peopleCount('parts')) return
  const given = allocated()
  paintPots('parts', given)
  paintFoot('parts', [money(given.spiff), money(given.oem)])
  setText(document.getElementById('spPartHint') ?? undefined, partsHint())
}

/** The timer that updates the sums a moment after the last keystroke. */
let sumsTimer: number | undefined

/** Updates all sums of the card: those of sections and columns, and the total in its head. */
export function paintSums(): void {
  clearTimeout(sumsTimer)
  paintSections()
  showTotal()
}

/** Updates all figures of the grids, and leaves the boxes as they are. */
export function paintTotals(): void {
  if (cardContent() !== 'grids') return
  lastTotalShown = null
  for (const group of COUNTED) paintRows(group)
  paintSums()
}

/** Updates the figures after somebody has typed in the box with this `key`. */
export function paintAfterTyping(key: string): void {
  if (cardContent() !== 'grids') return
  const [person] = key.split('|')
  const group = COUNTED.find(one => spiff.PEOPLE[one].some(({ id }) => id === person))
  if (group) paintRows(group, person)
  lastTotalShown = null
  clearTimeout(sumsTimer)
  sumsTimer = window.setTimeout(paintSums, 100)
}
