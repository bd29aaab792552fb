// Draws the sheet of a call on a throw-away account: what was thrown away, what it was worth, and why.
import { rnCanonRow } from '../../session/index.ts'
import { html, type Markup } from '../../theme/index.ts'
import { usd } from '../figures.ts'
import { lockedFor } from '../paper/status.ts'
import { throwValueOf, VALUED_AT } from '../pricing.ts'
import { page, type Line } from '../state.ts'
import { availLine } from './van.ts'

/** What the thrown-away units of a line were worth. */
export function throwValueCell(line: Line): Markup {
  const price = throwValueOf(line)
  if (price === null)
    return html`<span class="muted" title="Not on the price list, so it carries no value">no price</span>`
  const each = html`<small class="muted">${usd(price)} each</small>`
  return line.ordered ? html`${usd(price * line.ordered)}<br>${each}` : each
}

/** What a part is called. Its line loses the label when the call is opened again, because only the shelf keeps one. */
const partLabel = (line: Line) => line.service_label ?? rnCanonRow(line.part_no)?.description

const row = (line: Line, i: number): Markup => html`<tr data-line="${i}">
  <td class="part"><b>${line.part_no}</b>${partLabel(line) && html`<small class="label">${partLabel(line)}</small>`}<span
    class="notes"><small class="van">${availLine(line)}</small></span><small data-paper="${i}"></small></td>
  <td class="n"><input data-number inputmode="numeric" autocomplete="off" data-box="order" class="num${line.edited && ' edited'}" value="${line.ordered}"
    title="How many are being thrown away" aria-label="Qty of ${line.part_no}"${(page.READONLY || lockedFor(line)) && html` disabled`}></td>
  <td class="n value">${throwValueCell(line)}</td>
  <td><input data-box="note" maxlength="300" autocomplete="off" value="${line.note}" placeholder="What happened to it?"
    aria-label="Note on ${line.part_no}"${page.READONLY && html` disabled`}></td></tr>`

export const throwHead = (): Markup =>
  html`<tr><th>Part</th><th class="n">Qty</th><th class="n">Value</th><th>Note</th></tr>`
export const throwRows = (): Markup => html`${page.LINES.map(row)}`

/** Says by which price list the thrown-away goods are valued. */
export const valuedAt = (): string =>
  VALUED_AT
    ? `Valued at the ${VALUED_AT} price, without spiff.`
    : 'No price list found for this territory, so the items carry no value.'
