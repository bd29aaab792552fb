// The card "Week by week" of a period of several weeks. It adds up the same rows that the sales card lists, so the figures of both agree.
import { rnAddDays, type CheckinPeriod } from '../../session/index.ts'
import { $, draw, html, type Markup } from '../../theme/index.ts'
import { wireSheetCard } from '../cards.ts'
import { paidCell, soldCells, soldHeadings, soldTotals } from '../cells.ts'
import { totOf, usDate } from '../figures.ts'
import { totalsLabel } from '../org/cells.ts'
import { sliceWeek } from '../period/slices.ts'
import { salesRows, type Sold } from '../sales/rows.ts'
import { page, whenChanged } from '../state.ts'

/** What was sold in one week. `accounts`: the ids of the stores with a row. */
function weekOf(d: Sold, week: string) {
  const { rows, paidShown, paidOemShown } = salesRows(sliceWeek(d, week), page.ACCTS, page.INTERNAL)
  return {
    week,
    amt: totOf(rows, 'amt'),
    net: totOf(rows, 'net'),
    inc: totOf(rows, 'inc'),
    paidShown,
    paidOemShown,
    accounts: new Set(rows.map(({ account_id }) => account_id)),
  }
}
type Week = ReturnType<typeof weekOf>

const rowHtml = (one: Week) => html`<tr>
  <td>${usDate(one.week)}</td>
  <td class="n">${one.accounts.size || '—'}</td>
  ${soldCells(one)}
  ${paidCell(one.paidShown, one.paidOemShown)}
</tr>`

const countedOnceHint =
  'Accounts with activity somewhere in the period, counted once each — not the sum of the column, ' +
  'because an account active in two weeks is still one account.'

const footHtml = (weeks: Week[], label: string) => html`<tfoot><tr>
  <td>${label}</td>
  <td class="n" title="${countedOnceHint}">${new Set(weeks.flatMap(({ accounts }) => [...accounts])).size}</td>
  ${soldTotals(weeks)}
  ${paidCell(totOf(weeks, 'paidShown'), totOf(weeks, 'paidOemShown'))}
</tr></tfoot>`

function weeksCard(d: Sold, { end, weeks: span, list, open }: CheckinPeriod, totalLabel = 'The period'): Markup | null {
  if (list.length < 2) return null
  const weeks = list.map(week => weekOf(d, week))
  return html`<h2>Week by week</h2>
    <p class="sub">The ${span} weeks this ${open ? 'open period covers so far' : 'period covers'} — the same calls as above, one level finer.
      ${open && `If nothing is turned in, another week joins this list on ${usDate(rnAddDays(end, 7))}.`}</p>
    <div class="scroll"><table id="weeksTbl" class="stacks">
      <thead><tr><th>Week ending</th><th class="n">Accounts</th>${soldHeadings}</tr></thead>
      <tbody>${weeks.map(rowHtml)}</tbody>
      ${footHtml(weeks, totalLabel)}
    </table></div>`
}

export function wireWeeks(): void {
  wireSheetCard('weeksCard', data => weeksCard(data, page.PER!))
  whenChanged(['org'], () =>
    draw($('weeksCard'), html`${page.ORGDATA && weeksCard(page.ORGALL!, page.PER!, totalsLabel())}`),
  )
}
