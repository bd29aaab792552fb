// The picker's list: a column of quantities that are the ticket's own.
import { typedIn } from '../../../page/index.ts'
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

/** The pool that was chosen last stays chosen, from ticket to ticket. */
let mode: Pool = 'previous'

export const isComing = (): boolean => mode === 'coming'

function vanSpan(key: string): Markup {
  const [qty, tone] = [page.VANQTY.get(key), vanTone(key, page.VANQTY.get(key) ?? 0)]
  if (qty === undefined && !tone) return html``
  const words = tone === 'unknown' ? 'not counted' : html`${qty! > 0 ? tidy(qty) : 'none'}<i> on the van</i>`
  return html`<span class="${tone ?? 'muted'}" title="${toneTitle(key, tone)}">${words}</span>`
}

/** What turned up unasked goes on by a tap on its number; everything else that came is typed on the ticket. */
const partCell = (bill: string) =>
  html`${
    isReceiving()
      ? html`<button type="button" class="btn quiet sm" data-unasked title="It came without being asked for: put it on the ticket">${bill}</button>`
      : bill
  }`

/** Of two lines of one part the first one shows. What comes for a store is asked for already: what is typed here is for the van. */
function quantities(): Map<string, string> {
  const onTicket = new Map<string, string>()
  for (const line of page.LROWS.filter(({ special }) => isReceiving() || !special))
    if (!onTicket.has(keyOf(line.part_no))) onTicket.set(keyOf(line.part_no), line[boxField()])
  return onTicket
}

function row({ key, part_no, note }: PoolRow, onTicket: Map<string, string>): Markup {
  const [bill, cq, isIn] = [billOf(part_no), caseOf(part_no), isReceiving()]
  const value = onTicket.get(key) ?? ''
  const about = [note, isOemPart(part_no) && (cq ?? 0) > 1 && `${oemOf(part_no)} — whole cases of ${cq}`]
    .filter(Boolean)
    .join(' · ')
  return html`<tr data-part="${part_no}"><td class="mono">${partCell(bill)}</td><td title="${about}">${nameOf(part_no)}</td>
    ${!isIn && html`<td class="spare"></td><td class="spare"></td>`}<td class="n have">${vanSpan(key)}</td>${!isIn && html`<td class="spare"></td>`}
    <td class="n"><input type="number" min="0" step="any" inputmode="decimal" autocomplete="off" class="num" data-box value="${value}"
      aria-label="Request of ${bill}"${isIn && html` disabled title="Received quantities are typed on the ticket below"`}></td>
    <td class="case">${!isIn && caseCellHtml({ cq }, value)}</td></tr>`
}

const heading = (): Markup =>
  isReceiving()
    ? html`<tr><th>Part</th><th>Description</th><th class="n">On hand</th><th class="n">Request</th><th class="case">Cases</th></tr>`
    : html`<tr><th>Part</th><th>Description</th><td class="spare"></td><td class="spare"></td><th class="n">On hand</th><td class="spare"></td>
    <th class="n">Request</th><th class="case">Cases</th></tr>`

/** As many rows as a filter shows; without one the search jumps about in the whole list. */
const filtered = 200

function found(pool: PoolRow[]): PoolRow[] {
  const text = typedIn('lps').toLowerCase()
  const rows = pool
    .map(one => ({ ...one, bill: billOf(one.part_no) }))
    .filter(
      ({ part_no, bill }) =>
        !text || [part_no, bill, nameOf(part_no)].some(words => words.toLowerCase().includes(text)),
    )
    .sort((a, b) => Number(a.bill > b.bill) - Number(a.bill < b.bill))
  return text ? rows.slice(0, filtered) : rows
}

function nothing(pool: PoolRow[] | null): string {
  if (!pool) return ''
  if (!pool.length && mode === 'previous') return 'Nothing has been ordered in this territory yet.'
  if (!pool.length && mode === 'coming') return 'No calls on the calendar in this window, so no runsheets to show.'
  return 'Nothing matches.'
}

export function renderPicker(): void {
  for (const button of $('lPools').querySelectorAll<HTMLElement>('[data-pool]'))
    button.ariaPressed = String(button.dataset.pool === mode)
  const pool = pickPool(mode)
  const rows = found(pool ?? [])
  const onTicket = quantities()
  $('lpNone').textContent = rows.length ? '' : nothing(pool)
  $('lpRows').hidden = !rows.length
  draw($('lpHead'), heading())
  draw($('lpBody'), html`${rows.map(one => row(one, onTicket))}`)
  rnKeypad.claim($('lpBody'))
  // Nine rows, whatever height they have on this device.
  const high = $('lpBody').firstElementChild?.getBoundingClientRect().height
  if (high) {
    $('lpBody').style.setProperty('--high', `${high - 1}px`)
    $('lpRows').style.maxHeight = `${9 * high + $('lpHead').getBoundingClientRect().height}px`
  }
  findInPicker(0, false)
}

/** Lines have come or gone on the ticket, or `only` this part's has changed: the list says so too, but for the box in use. */
export function followTicket(only?: string): void {
  if ($('lPicker').hidden) return
  const onTicket = quantities()
  for (const one of $('lpBody').querySelectorAll<HTMLElement>('[data-part]')) {
    const part = one.dataset.part!
    if (only !== undefined && keyOf(part) !== keyOf(only)) continue
    const box = one.querySelector<HTMLInputElement>('[data-box]')!
    const value = onTicket.get(keyOf(part)) ?? ''
    if (box === document.activeElement || box.value === value) continue
    box.value = value
    // An arrow that was just pressed keeps the focus; whoever heard the press draws its cell.
    if (!isReceiving() && !one.contains(document.activeElement))
      draw(one.querySelector('.case')!, caseCellHtml({ cq: caseOf(part) }, value))
  }
}

export const readPool = async (): Promise<void> => {
  if (mode === 'previous') await loadPrevious()
  if (mode === 'coming') await loadComing()
}

export async function setPickMode(wanted = mode): Promise<void> {
  mode = wanted
  await readPool()
  // Whoever has chosen another pool since may be typing in that one.
  if (mode === wanted) renderPicker()
}
