// The table of payouts that is copied for the bank, and the notes around it.
import { money, usDate } from '../../session/index.ts'
import { grouped, html, type Markup } from '../../theme/index.ts'
import type { Payout } from '../state.ts'
import { forPaste, isRebate, sumPaid, type PayRow } from './rows.ts'

export const typeTag = (type: string): Markup | string =>
  type && html`<span class="pill" data-type="${type}">${type}</span>`

/** The cell for the number of a payee's card. It is copied as text, because it has 16 digits, one more than a spreadsheet keeps of a number. */
export const accountCell = (row: PayRow): Markup =>
  row.acct
    ? html`<td class="mono below">${row.acct}</td>`
    : isRebate(row)
      ? html`<td class="muted below">to be paid by check</td>`
      : html`<td class="gold below">no account number</td>`

/** The payee's name. The note beside it isn't copied. */
export const nameCell = ({ name, note }: PayRow): Markup =>
  html`<td data-copy-as="${name}">${name}${note && html` <small class="gold">${note}</small>`}</td>`

/** The table that is copied for the bank. `territoryOf` adds a column for the territory, which is shown but not copied. */
export function pasteTable(rows: PayRow[], week: string, territoryOf?: (row: PayRow) => string): Markup {
  return html`<table id="payTable" class="stacks">
    <thead><tr>
      ${territoryOf && html`<th class="nocopy">Territory</th>`}<th class="nocopy below">Dealership</th><th>Name</th><th class="astext below">Account #</th>
      <th class="n">Amount</th><th class="filed">Week ending</th><th>Method</th><th>Type</th>
    </tr></thead>
    <tbody translate="no">${rows.map(
      row => html`<tr${!row.acct && html` data-nopaste`}>
        ${territoryOf && html`<td>${territoryOf(row)}</td>`}<td class="below">${row.deal}</td>${nameCell(row)}${accountCell(row)}
        <td class="n" data-copy-as="${row.amt.toFixed(2)}">${money(row.amt)}</td><td class="filed">${usDate(week)}</td><td>${row.method}</td>
        <td>${typeTag(row.type)}</td>
      </tr>`,
    )}</tbody>
  </table>`
}

/** Warns of payouts from a time when the distributor's weeks ended on another weekday. The bank may have had them with the list of such a week. */
export function otherWeekNote(lines: Payout[], week: string): Markup | false {
  const others = lines.filter(line => forPaste(line) && line.rn_spiff_runs.week_ending !== week)
  // By week ending: the payouts that are filed under that week.
  const days = [...grouped(others, line => line.rn_spiff_runs.week_ending!)]
  return (
    days.length > 0 &&
    html`<p class="gold">Filed under another week, and maybe already paid with it: ${days
      .map(([day, own]) => `${money(sumPaid(own))} of ${usDate(day)}`)
      .join(', ')}. Check what the bank already has before you copy.</p>`
  )
}

/** Names the people who can't be paid yet, and the stores that get a check. They are on the list, but are not copied. */
export function heldNote(rows: PayRow[]): Markup {
  const withoutCard = rows.filter(({ acct }) => !acct)
  const [rebates, people] = [withoutCard.filter(isRebate), withoutCard.filter(row => !isRebate(row))]
  return html`${
    people.length > 0 &&
    html`<p class="gold">Once a missing account number is added, copy this week again.
    ${people.length} cannot be paid yet — no account number:
    ${people.map(({ name, deal }) => `${name} at ${deal}`).join(', ')}.
    They stay on the list so they are not quietly dropped, and are held back from the copy.</p>`
  }${
    rebates.length > 0 &&
    html`<p class="muted">${rebates.length} to be paid by check: ${rebates.map(({ name }) => name).join(', ')}.
    ${rebates.length === 1 ? 'A rebate goes' : 'Rebates go'} to the store, not through the bank, and ${
      rebates.length === 1 ? 'is' : 'are'
    } held back from the copy.</p>`
  }`
}
