// The check-in sheet's card of machines that went out on loan in the period.
import type { CheckinPeriod } from '../../session/index.ts'
import { html, type Markup } from '../../theme/index.ts'
import { wireSheetCard } from '../cards.ts'
import { money, totOf, usDate } from '../figures.ts'
import { noneWords, type Agreement, type Machine, type PeriodReading } from '../period/reading.ts'
import { page } from '../state.ts'
import { pWord } from '../words.ts'

/** How many days a period has: not always seven for each week, because the weekday on which weeks end may have changed in between. */
const daysOf = ({ start, end, weeks, startKnown }: CheckinPeriod): number =>
  startKnown ? (Date.parse(end) - Date.parse(start)) / 86_400_000 + 1 : weeks * 7

/** The sentence above the table. `sevenWord`: “7” or “seven”, for a period of 7 days. */
export function agreementsIntro(period: CheckinPeriod, sevenWord: string, week: string): Markup {
  const days = daysOf(period)
  return html`<p class="sub">New agreements written in the ${days === 7 ? sevenWord : days} days to ${usDate(week)}. The cost is what the machine was
    worth on the day it went out — a snapshot, never today's price.</p>`
}

const rowHtml = (
  { id, account_id, account_name, agreement_date, signed_at, status }: Agreement,
  machines: Machine[],
) => {
  const own = machines.filter(({ agreement_id }) => agreement_id === id)
  return html`<tr>
    <td>${usDate(agreement_date)}</td>
    <td>${account_name ?? page.ACCTS.get(account_id)}</td>
    <td class="n below" data-label="Machines">${own.length}</td>
    <td class="n">${money(totOf(own, 'cost'))}</td>
    <td class="below">${signed_at ? html`<span class="pill good">signed</span>` : html`<span class="pill">${status}</span>`}</td>
  </tr>`
}

const tableHtml = (
  agree: Agreement[],
  machines: Machine[],
) => html`<div class="scroll"><table id="loansTbl" class="stacks">
  <thead><tr><th>Date</th><th>Account</th><th class="n below">Machines</th><th class="n">Value</th><th class="below">State</th></tr></thead>
  <tbody>${agree.map(one => rowHtml(one, machines))}</tbody>
  <tfoot><tr>
    <td colspan="2">Total</td><td class="n below" data-label="Machines">${machines.length}</td><td class="n">${money(totOf(machines, 'cost'))}</td><td class="below"></td>
  </tr></tfoot>
</table></div>`

/** The whole card. `agree` are the agreements, and `machines` what was lent on them. */
const equipCard = (
  { agree, machines, unread }: PeriodReading,
  week: string,
) => html`<h2>Equipment agreements raised</h2>
  ${agreementsIntro(page.PER!, '7', week)}
  ${
    agree.length
      ? tableHtml(agree, machines)
      : html`<p class="muted">${noneWords(unread, ['agree'], `None raised this ${pWord(page.PER!)}.`)}</p>`
  }`

export const wireLoans = (): void => wireSheetCard('equipCard', equipCard)
