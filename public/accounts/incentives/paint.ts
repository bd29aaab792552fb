// Updates the figures of the Incentives card while somebody types: the person's own row at once, the sums of the grid after a pause.
import { money, toCents } from '../../session/index.ts'
import { $, draw, html } from '../../theme/index.ts'
import { earned, footOf, hasMoneyBeside, orDash, partsHint, peopleIn, reportNote } from './grids.ts'
import { COUNTED, faceOf, spiff, type Counted, type Group, type Line } from './state.ts'
import { allocated, potOf, totalsOf, type Pots, type Totals } from './totals.ts'

/** The totals that each grid shows now. */
export const painted = new Map<Counted, Totals>()

/** Changes a cell's text in place. If the text node were replaced, each `MutationObserver` of the page would look through the table. */
function setText(cell: Element | undefined, text: string): void {
  const there = (cell?.firstElementChild ?? cell)?.firstChild as Text | null | undefined
  if (there && there.data !== text) there.data = text
}

/** Updates only the rows in which something has changed. `person`: the only one whose row can have changed. */
function paintRows(group: Counted, person?: string): void {
  const was = painted.get(group)
  const now = totalsOf(group, person, person ? was : undefined)
  painted.set(group, now)
  const rows = document.querySelector<HTMLTableElement>(`#spGrid_${group} table`)?.tBodies[0]?.rows
  if (!rows) return
  const step = hasMoneyBeside(group) ? 2 : 1
  for (const [i, row] of now.rows.entries()) {
    const before = was?.rows[i]
    if (row === before) continue
    const changed = row.counts.flatMap((count, j) =>
      count === before?.counts[j] && row.amounts[j] === before.amounts[j] ? [] : j,
    )
    if (!changed.length) continue
    const cells = [...rows[i]!.cells]
    for (const j of changed) {
      cells[1 + j * step]!.firstElementChild!.classList.toggle('nil', !row.counts[j])
      if (step > 1) setText(cells[2 + j * step], earned(row.counts[j]!, row.amounts[j]!))
    }
    // Further cells mean that the grid shows cash and card money in columns of their own.
    if (cells.length > 2 + now.columns.length * step) {
      setText(cells.at(-3), orDash(row.cash))
      setText(cells.at(-2), orDash(row.total - row.cash))
    }
    setText(cells.at(-1), money(row.total))
    const said = reportNote(spiff.PEOPLE[group][i]!.id, row.total)
    if (said) draw(cells[0]!.querySelector('.said')!, said)
  }
}

function paintPots(group: Group, { spiff: ours, oem }: Pots): void {
  for (const [i, amount] of [toCents(ours), toCents(oem)].entries()) {
    const chip = $(`spPot_${group}`).children[i] as HTMLElement
    const look = `pill ${amount < 0 ? 'bad' : 'gold'}`
    if (chip.className !== look) chip.className = look
    if (chip.hidden !== !amount) chip.hidden = !amount
    setText(chip, `${i ? 'OEM' : 'Spiff'} ${money(amount)}`)
  }
}

function paintFoot(group: Group, texts: string[]): void {
  const cells = document.querySelector<HTMLTableElement>(`#spGrid_${group} table`)?.tFoot?.rows[0]?.cells
  for (const [i, text] of texts.entries()) setText(cells?.[i + 1], text)
}

/** The saved lines, and the values on screen, when `showTotal` wrote last; null once somebody has typed since. */
let told: { lines: Line[]; values: string } | null = null

/**
 * Shows in the card's head what all counts on it pay together. A message that stands there stays until somebody types, or the values or what is saved
 * have changed: late answers redraw the card at any time.
 */
function showTotal(): void {
  const { spiff: ours, oem } = allocated()
  const all = faceOf() === 'grids' ? COUNTED.map(group => painted.get(group)!) : []
  const cash = all.reduce((sum, totals) => sum + totals.cash, 0)
  const total = all.reduce((sum, totals) => sum + totals.total, ours + oem)
  const line = $('spiffMsg')
  const words = `this entry ${money(total)} · cash ${money(cash)} · card ${money(total - cash)}`
  const now = { lines: spiff.LINES, values: JSON.stringify([words, spiff.DIRTY, ...spiff.COUNTS]) }
  if (told?.lines === now.lines && told.values === now.values) return
  told = now
  const isThere = line.matches('.entry') && !!line.firstChild
  if (isThere && toCents(total)) return setText(line, words)
  line.className = 'msg busy entry'
  // `aria-live` is off, or a screen reader would speak after every key.
  draw(line, html`${toCents(total) !== 0 && html`<span aria-live="off">${words}</span>`}`)
}

/** Updates the sums beside the sections' titles and below the columns. */
export function paintSections(): void {
  if (faceOf() !== 'grids') return
  for (const group of COUNTED) {
    paintPots(group, potOf(group, painted.get(group)!))
    paintFoot(group, footOf(group, painted.get(group)!))
  }
  if (!peopleIn('parts')) return
  const given = allocated()
  paintPots('parts', given)
  paintFoot('parts', [money(given.spiff), money(given.oem)])
  setText(document.getElementById('spPartHint') ?? undefined, partsHint())
}

let pauseTimer: number | undefined

export function paintSums(): void {
  clearTimeout(pauseTimer)
  paintSections()
  showTotal()
}

export function paintTotals(): void {
  if (faceOf() !== 'grids') return
  told = null
  for (const group of COUNTED) paintRows(group)
  paintSums()
}

/** Updates the figures after somebody has typed in this box. */
export function paintBox(key: string): void {
  if (faceOf() !== 'grids') return
  const [person] = key.split('|')
  const group = COUNTED.find(one => spiff.PEOPLE[one].some(({ id }) => id === person))
  if (group) paintRows(group, person)
  told = null
  clearTimeout(pauseTimer)
  pauseTimer = window.setTimeout(paintSums, 100)
}
