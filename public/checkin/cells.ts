// Cells that several tables of the sheet share.
import { html, type Markup } from '../theme/index.ts'
import { money, totOf, usDate } from './figures.ts'

/** A date whose year is hidden on a narrow screen. */
const yrSpan = (date: string): Markup => html`${date.slice(0, -5)}<span class="yr">${date.slice(-5)}</span>`

/** The day of a row and, if the call was on another day, the day of the call below it. */
export const dateCell = ({ date, called }: { date: string | null; called: string | null }): Markup =>
  html`${yrSpan(usDate(date))}${called && called !== date && html`<small>called ${yrSpan(usDate(called))}</small>`}`

/** A figure that stands below the others on a phone, with its own label. */
const beneath = (name: string, figure: Markup | string | false): Markup =>
  html`<td class="n below" data-label="${name}">${figure}</td>`

/** What a store's people were paid: the manufacturers' incentives (`oem`), and all others (`ordinary`). */
export const paidCell = (ordinary?: number, oem?: number): Markup =>
  beneath(
    'Spiff paid',
    (!!ordinary || !!oem) && html`${money(ordinary)}${!!oem && html`<small>+ ${money(oem)} OEM</small>`}`,
  )

/** What was invoiced (`amt`), and its two shares: the distributor's (`net`), and that for payouts to the stores' people (`inc`). */
interface Sums {
  amt: number
  net: number
  inc: number
}

/** The headings for what was invoiced, the distributor's share of it (V&O), the share for payouts to the stores' people, and what they were paid. */
export const soldHeadings = html`<th class="n">Invoiced</th><th class="n below">V&amp;O</th><th class="n below">Spiff collected</th>
  <th class="n below">Spiff paid</th>`

/** The cells for what a call or a territory has sold. The first one shows a dash if nothing was invoiced. */
export const soldCells = ({ amt, net, inc }: Sums): Markup => html`<td class="n">${amt ? money(amt) : '—'}</td>
  ${beneath('V&O', !!amt && money(net))}${beneath('Spiff collected', !!amt && money(inc))}`

/** The totals of `rows`: what was invoiced, the distributor's share of it (V&O), and the share for payouts to the stores' people. */
export const soldTotals = (rows: Sums[]): Markup => html`<td class="n">${money(totOf(rows, 'amt'))}</td>
  ${beneath('V&O', money(totOf(rows, 'net')))}${beneath('Spiff collected', money(totOf(rows, 'inc')))}`

/** A cell for each of these fields, with its sum over all rows. */
export const totalCells = <Field extends string>(rows: Record<Field, number>[], ...fields: Field[]): Markup =>
  html`${fields.map(field => html`<td class="n">${money(totOf(rows, field))}</td>`)}`

/** A link that opens a document in a tab of its own. */
export const docLink = ({ id, no }: { id: string; no: string }, territory: string | null): Markup =>
  html`<a href="invoice.html?t=${territory}&amp;i=${id}" target="_blank" title="Open it to reprint">${no}</a>`
