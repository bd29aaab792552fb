// The picker of the load ticket: a list of parts, each with a box for its quantity on the ticket.
import { afterPress, typedIn } from '../../../page/index.ts'
import { rnKeypad } from '../../../session/index.ts'
import { $, draw, html, type Markup } from '../../../theme/index.ts'
import { tidy } from '../../figures.ts'
import { billOf, caseOf, isOemPart, keyOf, nameOf, oemOf } from '../../parts.ts'
import { page } from '../../state.ts'
import { caseCellHtml } from '../cases.ts'
import { boxField, isReceiving } from '../ticket.ts'
import { toneTitle, vanTone } from '../usual.ts'
import { findInPicker } from './find.ts'
import { loadComing, loadPrevious, pickPool, type Pool, type PoolRow } from './pools.ts'

/** Which list of parts the picker shows. The choice stays the same from one ticket to the next. */
let chosenPool: Pool = 'previous'

export const isComingChosen = (): boolean => chosenPool === 'coming'

/** How many of a part are on the van. `key`: the normalized part number. */
function vanSpan(key: string): Markup {
  const [qty, tone] = [page.VANQTY.get(key), vanTone(key, page.VANQTY.get(key) ?? 0)]
  if (qty === undefined && !tone) return html``
  const words = tone === 'unknown' ? 'not counted' : html`${qty! > 0 ? tidy(qty) : 'none'}<i> on the van</i>`
  return html`<span class="${tone ?? 'muted'}" title="${toneTitle(key, tone)}">${words}</span>`
}

/** The part number. While a load is received it is a button: it adds a part that came without being requested. */
const partCell = (bill: string) =>
  html`${
    isReceiving()
      ? html`<button type="button" class="btn quiet sm" data-unasked title="It came without being asked for: put it on the ticket">${bill}</button>`
      : bill
  }`

/**
 * The ticket's quantities by part, from the part's first line. While a ticket is built, lines of special orders are left out: the quantities in the
 * part picker are for the van's own stock.
 */
function quantities(): Map<string, string> {
  const onTicket = new Map<string, string>()
  for (const line of page.LROWS.filter(({ special }) => isReceiving() || !special))
    if (!onTicket.has(keyOf(line.part_no))) onTicket.set(keyOf(line.part_no), line[boxField()])
  return onTicket
}

function row({ key, part_no, note }: PoolRow, onTicket: Map<string, string>): Markup {
  const [bill, cq, isBeingReceived] = [billOf(part_no), caseOf(part_no), isReceiving()]
  const value = onTicket.get(key) ?? ''
  const about = [note, isOemPart(part_no) && (cq ?? 0) > 1 && `${oemOf(part_no)} — whole cases of ${cq}`]
    .filter(Boolean)
    .join(' · ')
  return html`<tr data-part="${part_no}"><td class="mono">${partCell(bill)}</td><td title="${about}">${nameOf(part_no)}</td>
    ${!isBeingReceived && html`<td class="spare"></td><td class="spare"></td>`}<td class="n have">${vanSpan(key)}</td>${!isBeingReceived && html`<td class="spare"></td>`}
    <td class="n"><input data-number min="0" inputmode="decimal" autocomplete="off" class="num" data-box value="${value}"
      aria-label="Request of ${bill}"${isBeingReceived && html` disabled title="Received quantities are typed on the ticket below"`}></td>
    <td class="case">${!isBeingReceived && caseCellHtml({ cq }, value)}</td></tr>`
}

const heading = (): Markup =>
  isReceiving()
    ? html`<tr><th>Part</th><th>Description</th><th class="n">On hand</th><th class="n">Request</th><th class="case">Cases</th></tr>`
    : html`<tr><th>Part</th><th>Description</th><td class="spare"></td><td class="spare"></td><th class="n">On hand</th><td class="spare"></td>
    <th class="n">Request</th><th class="case">Cases</th></tr>`

/** How many rows a filtered list shows at most. Without a filter all rows are drawn, because the search jumps to any of them. */
const maxFiltered = 200

function filteredRows(pool: PoolRow[]): PoolRow[] {
  const text = typedIn('lps').toLowerCase()
  const rows = pool
    .map(one => ({ ...one, bill: billOf(one.part_no) }))
    .filter(
      ({ part_no, bill }) =>
        !text || [part_no, bill, nameOf(part_no)].some(words => words.toLowerCase().includes(text)),
    )
    .sort((a, b) => Number(a.bill > b.bill) - Number(a.bill < b.bill))
  return text ? rows.slice(0, maxFiltered) : rows
}

/** Why the part picker shows no rows. `pool`: the parts of the chosen list; null if they are not read. */
function whyEmpty(pool: PoolRow[] | null): string {
  if (!pool) return ''
  if (!pool.length && chosenPool === 'previous') return 'Nothing has been ordered in this territory yet.'
  if (!pool.length && chosenPool === 'coming')
    return 'No calls on the calendar in this window, so no runsheets to show.'
  return `Nothing matches.${filteredRows(pickPool('all')!).length ? ' Look under “All”.' : ''}`
}

/** Whether a list was read since the picker was drawn. */
let isBehind = false

export function renderPicker(): void {
  isBehind = false
  for (const button of $('lPools').querySelectorAll<HTMLElement>('[data-pool]'))
    button.ariaPressed = String(button.dataset.pool === chosenPool)
  const pool = pickPool(chosenPool)
  const rows = filteredRows(pool ?? [])
  const onTicket = quantities()
  $('lpNone').textContent = rows.length ? '' : whyEmpty(pool)
  $('lpRows').hidden = !rows.length
  draw($('lpHead'), heading())
  draw($('lpBody'), html`${rows.map(one => row(one, onTicket))}`)
  rnKeypad.claim($('lpBody'))
  // The list is nine rows high, whatever the height of a row is on this device.
  const rowHeight = $('lpBody').firstElementChild?.getBoundingClientRect().height
  if (rowHeight) {
    $('lpBody').style.setProperty('--row-height', `${rowHeight - 1}px`)
    $('lpRows').style.maxHeight = `${9 * rowHeight + $('lpHead').getBoundingClientRect().height}px`
  }
  findInPicker(0, false)
}

/** Draws the list that was read last, once nobody types in the picker any more: the box in use may be of a part that isn't in it. */
export const catchUp = (): void =>
  afterPress($('lpBody'), () => {
    if (isBehind && !$('lpBody').contains(document.activeElement)) renderPicker()
  })

/**
 * Copies the ticket's quantities into the boxes of the part picker. With `only`, copies just the quantity of that part. The box that somebody is
 * typing in is left alone.
 */
export function copyFromTicket(only?: string): void {
  if ($('lPicker').hidden) return
  const onTicket = quantities()
  for (const one of $('lpBody').querySelectorAll<HTMLElement>('[data-part]')) {
    const part = one.dataset.part!
    if (only !== undefined && keyOf(part) !== keyOf(only)) continue
    const box = one.querySelector<HTMLInputElement>('[data-box]')!
    const value = onTicket.get(keyOf(part)) ?? ''
    if (box === document.activeElement || box.value === value) continue
    box.value = value
    // A row whose arrow was just pressed is left to the code that handles the press: it keeps the focus on the arrow.
    if (!isReceiving() && !one.contains(document.activeElement))
      draw(one.querySelector('.case')!, caseCellHtml({ cq: caseOf(part) }, value))
  }
}

/** Reads the list that is chosen in the part picker, if it isn't there yet. */
export const readPool = async (): Promise<void> => {
  if (chosenPool === 'previous') await loadPrevious()
  if (chosenPool === 'coming') await loadComing()
}

/** Chooses which list the part picker shows, and draws it. */
export async function setPickMode(wanted = chosenPool): Promise<void> {
  chosenPool = wanted
  await readPool()
  // While the `wanted` list was read, another one may have been chosen.
  if (chosenPool !== wanted) return
  isBehind = true
  catchUp()
}
