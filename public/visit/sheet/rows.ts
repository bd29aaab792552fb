// Draws the sheet's rows: a part, its stock level, what was counted, what is missing to the stock level, and what is ordered.
import { missingOnShelf } from '../../data/index.ts'
import { html, type Markup } from '../../theme/index.ts'
import { tidyCount } from '../figures.ts'
import { oemNote } from '../lines.ts'
import { lockedFor, submittedFor } from '../paper/status.ts'
import { page, type Line } from '../state.ts'
import { pastCells, pastHeads } from './past.ts'
import { availLine } from './van.ts'

/** The button that takes a part off the store's shelf, or keeps it after all. */
export function dropChip(line: Line): Markup | false {
  if (page.READONLY) return false
  const chip = (words: string, title: string, on = false) =>
    html`<button type="button" class="drop${on && ' on'}" data-drop title="${title}" aria-label="${title}" tabindex="-1">${words}</button>`
  if (line.newShelf)
    return chip('remove', "Added on this call — take it back off; it has not joined the account's list yet")
  if (!line.shelf_id) return false
  return line.deactivate
    ? chip('dropping', 'Will be taken off this account’s shelf when you save. Click to keep it.', true)
    : chip('×', 'Take this part off the account’s shelf — from the next visit on')
}

/** What the shelf lacks of a part, as the column Fill shows it. */
export function fillOf({ par_at_visit, counted }: Line): Markup | string {
  const fill = missingOnShelf(par_at_visit, counted)
  if (fill === null) return '—'
  return fill < 0 ? html`<span class="gold">over ${tidyCount(-fill)}</span>` : tidyCount(fill)
}

/** The tooltip of the box for a line's order. */
function orderTitle(line: Line): string {
  if (lockedFor(line)) return 'This line is on paper somebody else is working against. Start a new order to add to it.'
  if (submittedFor(line))
    return 'This line has been submitted but nobody else has pulled it — a change you save is written onto the paper.'
  return 'How many to order. A NEGATIVE number is product coming back — it goes on a credit memo.'
}

/** The CSS classes of the box for a line's order. */
export const orderClass = (line: Line): string =>
  ['num', line.edited && 'edited', (line.ordered ?? 0) < 0 && 'ret'].filter(Boolean).join(' ')

export const rowClass = (line: Line): string =>
  [line.counted !== null && 'counted', line.deactivate && 'dropped'].filter(Boolean).join(' ')

/** What stands under a part's number: how many the van holds and, for an OEM part, why none is suggested. */
export const notesOf = (line: Line): Markup => {
  const oem = page.READONLY ? '' : oemNote(line)
  return html`<small class="van">${availLine(line)}</small>${oem && html`<small class="gold">${oem}</small>`}`
}

function row(line: Line, i: number): Markup {
  const disabledIf = (isOff: boolean) => isOff && html` disabled`
  const about = `of ${line.part_no}`
  return html`<tr data-line="${i}" class="${rowClass(line)}">
    <td class="part"><b>${line.part_no}</b> <span class="chip">${dropChip(line)}</span>${
      line.service_label && html`<small class="label">${line.service_label}</small>`
    }<span class="notes">${notesOf(line)}</span><small data-paper="${i}"></small></td>
    <td class="n"><input data-number min="0" inputmode="decimal" autocomplete="off" tabindex="-1" data-box="par"
      class="num parnum${line.parChanged && ' changed'}" value="${line.par_at_visit}" title="Stock level -- click to change it"
      placeholder=" " aria-label="Stock level ${about}"${disabledIf(page.READONLY)}></td>
    <td class="n"><input data-number min="0" inputmode="decimal" autocomplete="off" data-box="count" class="num" value="${line.counted}"
      title="What is on the shelf. Part of a container is fine — 0.5 is half a bottle." aria-label="Count ${about}"${disabledIf(page.READONLY)}></td>
    <td class="n fill">${fillOf(line)}</td>
    <td class="n"><input data-number autocomplete="off" data-box="order" class="${orderClass(line)}" value="${line.ordered}"
      title="${orderTitle(line)}" aria-label="Order ${about}"${disabledIf(page.READONLY || lockedFor(line))}></td>
    ${pastCells(line)}</tr>`
}

export const sheetHead = (): Markup =>
  html`<tr><th>Part</th><th class="n">Stock level</th><th class="n">Count</th><th class="n">Fill</th><th class="n">Order</th>${pastHeads()}</tr>`

/** The rows of `page.LINES` from one index up to another, which isn't included. */
export const sheetRows = (from = 0, to?: number): Markup =>
  html`${page.LINES.slice(from, to).map((line, i) => row(line, from + i))}`
