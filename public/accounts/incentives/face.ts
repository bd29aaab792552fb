// Draws the card: its pots, what has to be said of the week, and its sections. A key repaints only the figures that it has changed.
import { clipFarRows } from '../../page/index.ts'
import { rnKeypad, money, toCents } from '../../session/index.ts'
import { $, draw, html, type Markup } from '../../theme/index.ts'
import { accountWith } from '../state.ts'
import { seedPrompt, TITLE } from './build.ts'
import { earned, footOf, gridOf, isPaired, isSplit, orDash, partsGrid, partsHint, peopleIn, saidOf } from './grids.ts'
import { drawPot } from './pot.ts'
import { COUNTED, faceOf, payOf, REBATE, spiff, textAt, whenRedrawn, type Counted, type Group } from './state.ts'
import { allocated, potOf, totalsOf, type Pots, type Totals } from './totals.ts'
import { weekNotes } from './week.ts'

/** What stands above the grids, each as long as it has something to say. */
let above: (() => Markup | false)[] = []
export const setSections = (sections: typeof above): void => {
  above = sections
}

/** What is looked for in each section. */
const FIND = new Map<Group, string>()

/** As they were last painted. */
const painted = new Map<Counted, Totals>()

const METHODS = { '': 'Pay: cash + card', card: 'Pay: card only', cash: 'Pay: cash only' }

const openWords = 'Click a heading to rename it, change its rate, or remove the column.'
function standfirst(group: Group): string {
  if (group === 'parts') return 'One pot, split between the counter staff.'
  if (group === 'advisor') return `Rates come from this account’s price list. ${openWords}`
  const paid = {
    card: 'Everything here, tokens too, goes on the Wisely card.',
    cash: 'Everything here is paid in cash at the shelf.',
    none: 'Tokens are cash at the shelf.',
  }
  return `${paid[payOf(group) ?? 'none']} ${openWords}`
}

function controls(group: Counted): Markup {
  const now = payOf(group) ?? ''
  const whom = TITLE[group].toLowerCase()
  return html`<select data-pay="${group}" aria-label="How ${whom} are paid"
      title="How this account pays its ${whom}: tokens in cash and the rest on the card, everything on the Wisely card, or everything in cash">${Object.entries(
        METHODS,
      ).map(
        ([value, words]) => html`<option value="${value}"${value === now && html` selected`}>${words}</option>`,
      )}</select>
    <button type="button" class="btn" data-act="addColumn">+ Column</button>
    ${
      group === 'advisor' &&
      html`<button type="button" class="btn" id="spRebuild" data-act="rebuild" title="Choose again between counting by service and by spiff amount">Rebuild…</button>`
    }`
}

const potBox = (id: string, words: string, amount: number) =>
  html`<label class="f">${words}<input type="text" inputmode="decimal" autocomplete="off" class="num" id="${id}" value="${amount.toFixed(2)}"></label>`

const partsControls =
  () => html`<button type="button" class="btn" id="spEven" data-act="splitEvenly">Split evenly</button>
  ${potBox('spPotIn', 'Spiff pot', spiff.DMS_POT.spiff)}${potBox('spPotOem', 'OEM pot', spiff.DMS_POT.oem)}`

/** What a section's entry adds to either pot, or takes from it. */
const chips = (group: Group) =>
  html`<span id="spPot_${group}"><span class="pill" hidden> </span> <span class="pill" hidden> </span></span>`

function paintPots(group: Group, { spiff: ours, oem }: Pots): void {
  for (const [i, amount] of [toCents(ours), toCents(oem)].entries()) {
    const chip = $(`spPot_${group}`).children[i] as HTMLElement
    const look = `pill ${amount < 0 ? 'bad' : 'gold'}`
    if (chip.className !== look) chip.className = look
    if (chip.hidden !== !amount) chip.hidden = !amount
    write(chip, `${i ? 'OEM' : 'Spiff'} ${money(amount)}`)
  }
}

/** Shut, it draws no boxes: a store opens without hundreds that nobody sees. */
function section(group: Group): Markup {
  const isOpen = spiff.SECT_OPEN.has(group)
  const people = peopleIn(group)
  const totals = group === 'parts' ? null : totalsOf(group)
  if (totals) painted.set(group as Counted, totals)
  const grid = isOpen && (totals ? gridOf(group as Counted, totals) : partsGrid())
  return html`<section data-group="${group}" class="${!isOpen && 'shut'}">
    <div class="sect" data-act="fold"><h3><button type="button" aria-expanded="${String(isOpen)}">${TITLE[group]}</button></h3>
      <span class="muted">${people > 0 && (people === 1 ? '1 person' : `${people} people`)}</span>
      ${chips(group)}</div>
    ${
      isOpen &&
      html`<p class="sub">${standfirst(group)}</p>
      <div class="row"><input type="search" data-find="${group}" placeholder="Find a person" aria-label="Find a person among ${TITLE[group].toLowerCase()}"
        value="${FIND.get(group)}">${group === 'parts' ? partsControls() : controls(group)}</div>
      <p id="spNote_${group}" class="msg gold" role="status"></p>
      <div id="spGrid_${group}" class="grid" tabindex="-1">${grid}</div>
      ${group === 'parts' && html`<p id="spPartHint" class="sub">${partsHint()}</p>`}`
    }</section>`
}

const rebate = (): Markup => html`<h3>Rebate to the account</h3>
  <p class="sub">One payment to ${accountWith(spiff.FOR)?.name ?? 'this account'}, which splits it internally. No individual payees.</p>
  <label class="f">Amount<input type="text" inputmode="decimal" autocomplete="off" class="num" id="sp_rebate" data-key="${REBATE}" value="${textAt(REBATE)}"></label>`

function body(): Markup {
  switch (faceOf()) {
    case 'failed':
      return html`${spiff.FAILED && html`<p class="msg">Could not read the incentives: ${spiff.FAILED}</p>`}`
    case 'rebate':
      return rebate()
    case 'build':
      return seedPrompt(spiff.SEED!)
    case 'grids':
      return html`${above.map(draws => draws())}${COUNTED.map(section)}${peopleIn('parts') > 0 && section('parts')}`
  }
}

/** Draws anew around whoever works there: the box in use, what is selected in it and how far each grid is scrolled stay. */
function inPlace(host: HTMLElement, act: () => void): void {
  const at = document.activeElement as HTMLInputElement | null
  const key = host.contains(at) ? (at!.dataset.key ?? at!.id) : ''
  const [from, to] = key && at?.matches('input') ? [at.selectionStart, at.selectionEnd] : []
  const scrolled = [...host.querySelectorAll('.grid')].map(({ id, scrollLeft, scrollTop }) => ({
    id,
    scrollLeft,
    scrollTop,
  }))
  act()
  for (const { id, ...place } of scrolled) Object.assign(document.getElementById(id) ?? {}, place)
  if (!key) return
  const box = host.querySelector<HTMLInputElement>(`[data-key="${key}"], [id="${key}"]`)
  box?.focus({ preventScroll: true })
  if (box?.matches('input')) box.setSelectionRange(from ?? null, to ?? null)
}

/** Rows that don't match are hidden; the totals go on counting everybody. */
export function applyFind(group: Group): void {
  const sought = FIND.get(group)?.trim().toLowerCase() ?? ''
  const rows = [...document.querySelectorAll<HTMLElement>(`#spGrid_${group} tbody tr`)]
  for (const row of rows)
    row.hidden = !!sought && !row.querySelector('.who')!.textContent.toLowerCase().includes(sought)
  const hidden = rows.filter(row => row.hidden).length
  const note = document.getElementById(`spNote_${group}`)
  if (note)
    note.textContent = sought
      ? `${rows.length - hidden} shown, ${hidden} hidden — the totals below still count everybody.`
      : ''
}

export function find(group: Group, text: string): void {
  FIND.set(group, text)
  applyFind(group)
}

function drawGrids(): void {
  const host = $('spiffBody')
  inPlace(host, () => draw(host, body()))
  for (const group of [...COUNTED, 'parts'] as const) if (FIND.get(group)) applyFind(group)
  for (const grid of host.querySelectorAll('.grid')) {
    rnKeypad.claim(grid)
    clipFarRows([...grid.querySelectorAll<HTMLElement>('tbody tr')])
  }
  draw($('spiffWeekNote'), html`${weekNotes().map(note => html`<p>${note}</p>`)}`)
  if (faceOf() === 'grids') {
    for (const group of COUNTED) paintPots(group, potOf(group, painted.get(group)!))
    if (peopleIn('parts')) paintPots('parts', allocated())
  }
  sayEntry()
  window.rnPaintSaves?.()
}

function drawCard(): void {
  FIND.clear()
  drawPot()
  drawGrids()
}

/** What this entry pays, in all. */
function sayEntry(): void {
  const { spiff: ours, oem } = allocated()
  const all = faceOf() === 'grids' ? COUNTED.map(group => painted.get(group)!) : []
  const cash = all.reduce((sum, totals) => sum + totals.cash, 0)
  const total = all.reduce((sum, totals) => sum + totals.total, ours + oem)
  const line = $('spiffMsg')
  const words = `this entry ${money(total)} · cash ${money(cash)} · card ${money(total - cash)}`
  const isThere = line.matches('.entry') && !!line.firstChild
  if (isThere && toCents(total)) return write(line, words)
  line.className = 'msg busy entry'
  // A reader would speak at every key.
  draw(line, html`${toCents(total) !== 0 && html`<span aria-live="off">${words}</span>`}`)
}

/** The text itself: a new one in its place would have every watcher of the page look at the table. */
function write(cell: Element | undefined, text: string): void {
  const there = (cell?.firstElementChild ?? cell)?.firstChild as Text | null | undefined
  if (there && there.data !== text) there.data = text
}

/** Only rows in which something has changed are touched. */
function paintGrid(group: Counted, person?: string): void {
  const was = painted.get(group)
  const now = totalsOf(group, person, person ? was : undefined)
  painted.set(group, now)
  paintPots(group, potOf(group, now))
  const table = document.querySelector<HTMLTableElement>(`#spGrid_${group} table`)
  if (!table) return
  const rows = table.tBodies[0]!.rows
  const step = isPaired(group) ? 2 : 1
  for (const [i, row] of now.rows.entries()) {
    const before = was?.rows[i]
    if (row === before) continue
    const changed = row.counts.flatMap((count, j) => (count === before?.counts[j] ? [] : j))
    if (!changed.length) continue
    const cells = [...rows[i]!.cells]
    for (const j of changed) {
      cells[1 + j * step]!.firstElementChild!.classList.toggle('nil', !row.counts[j])
      if (step > 1) write(cells[2 + j * step], earned(row.counts[j]!, spiff.COLS[group][j]!.rate))
    }
    if (isSplit(group)) {
      write(cells.at(-3), orDash(row.cash))
      write(cells.at(-2), orDash(row.total - row.cash))
    }
    write(cells.at(-1), money(row.total))
    const said = saidOf(spiff.PEOPLE[group][i]!.id, row.total)
    if (said) draw(cells[0]!.querySelector('.said')!, said)
  }
  for (const [i, text] of footOf(group, now).entries()) write(table.tFoot!.rows[0]!.cells[i + 1], text)
}

function paintParts(): void {
  const given = allocated()
  paintPots('parts', given)
  const foot = document.querySelector<HTMLTableElement>('#spGrid_parts table')?.tFoot?.rows[0]?.cells
  if (!foot) return
  write(foot[1], money(given.spiff))
  write(foot[2], money(given.oem))
  write($('spPartHint'), partsHint())
}

function paintTotals(): void {
  if (faceOf() !== 'grids') return
  for (const group of COUNTED) paintGrid(group)
  if (peopleIn('parts')) paintParts()
  sayEntry()
}

/** After a key in the box of this key. */
export function paintBox(key: string): void {
  if (faceOf() !== 'grids') return
  const [person] = key.split('|')
  const group = COUNTED.find(one => spiff.PEOPLE[one].some(({ id }) => id === person))
  if (group) paintGrid(group, person)
  else if (peopleIn('parts')) paintParts()
  sayEntry()
}

export function wireFace(): void {
  whenRedrawn(['card'], drawCard)
  whenRedrawn(['grids'], drawGrids)
  whenRedrawn(['totals'], paintTotals)
}
