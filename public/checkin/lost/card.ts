// The check-in sheet's card of calls that sold nothing, with the reasons, and of sales that were lost because the van did not have the part.
import { counted, html, type Markup } from '../../theme/index.ts'
import { wireSheetCard } from '../cards.ts'
import { money, totOf, usDate } from '../figures.ts'
import { compare } from '../period/order.ts'
import type { Call, PeriodReading } from '../period/reading.ts'
import { page } from '../state.ts'
import { pWord } from '../words.ts'
import { lostParts, type LostPart } from './rows.ts'

/** A quantity with two decimals at most: for a third of a case, 0.33 is exact enough here. */
const twoDecimals = (qty: number): string => String(Number(qty.toFixed(2)))

/** The calls that sold nothing, with the reasons. */
const stopsHtml = (stops: Call[]) => html`<div class="scroll"><table>
  <thead><tr><th>Date</th><th>Account</th><th>Why</th></tr></thead>
  <tbody>${stops.map(
    ({ visit_date, account_id, account_name, outcome_reason }) => html`<tr>
    <td>${usDate(visit_date)}</td><td>${account_name ?? page.ACCTS.get(account_id)}</td><td>${outcome_reason}</td></tr>`,
  )}</tbody>
</table></div>`

const unpricedMark = html` <span class="gold" title="No price on this account when it was lost">unpriced</span>`

const partsHtml = (parts: LostPart[]) => html`<div class="scroll"><table>
  <thead><tr><th>Lost — not on the van</th><th class="n">Units</th><th class="n">Would have billed</th></tr></thead>
  <tbody>${parts.map(
    ({ part_no, units, value, isUnpriced }) => html`<tr>
    <td>${part_no}</td><td class="n">${twoDecimals(units)}</td><td class="n">${!!value && money(value)}${isUnpriced && unpricedMark}</td></tr>`,
  )}</tbody>
  <tfoot><tr><td>Total</td><td></td><td class="n">${money(totOf(parts, 'value'))}</td></tr></tfoot>
</table></div>`

function lostCard({ visits, lost }: PeriodReading): Markup | null {
  const callsWithoutSale = visits
    .filter(({ outcome }) => outcome === 'no_sale')
    .sort((a, b) => compare(a.visit_date, b.visit_date))
  if (!callsWithoutSale.length && !lost.length) return null
  const lostUnits = Number(twoDecimals(totOf(lost, 'lost_qty')))
  const units =
    lost.length > 0 &&
    `; ${counted(lostUnits, 'unit lost because the van did not have it', 'units lost because the van did not have them')}`
  return html`<h2>No-sale stops and lost sales</h2>
    <p class="sub">${counted(visits.length, 'call')} this ${pWord(page.PER!)}; ${callsWithoutSale.length} with no sale${units}.</p>
    ${callsWithoutSale.length > 0 && stopsHtml(callsWithoutSale)}
    ${lost.length > 0 && partsHtml(lostParts(lost))}`
}

export const wireLost = (): void => wireSheetCard('lostCard', lostCard)
