// Two cards that only a single territory has: the payouts that were entered for the present week, and the period that the Check-in page opens on.
import { rnPot, rnToday, totOf, usDate } from '../../session/index.ts'
import { $, counted, draw, html, type Markup } from '../../theme/index.ts'
import { muted, number, statsHtml, usd, warning } from '../figures.ts'
import { page, whenChanged, type Payout, type RepWeek } from '../state.ts'
import { unpricedWords } from '../words.ts'

const isCash = ({ method }: Payout): boolean => method === 'cash'
/** What these payouts come to, in dollars. */
const paidIn = (lines: Payout[]): number => totOf(lines, 'paid')
/** How many people the payouts are for. */
const countPayees = (lines: Payout[]): number =>
  new Set(lines.map(({ employee_id, payee_name }) => employee_id ?? payee_name)).size

const linkTo = (address: string, words: string): Markup =>
  html`<a class="btn" href="${address}?t=${page.TERR!.id}">${words} ›</a>`

/** `collected`: what was billed for incentives in the week. `lines`: the payouts that were entered for it. */
function payoutCard({ week, collected, spiff: lines }: RepWeek): Markup {
  /** What the bank pays out: all but the cash tokens. */
  const bank = lines.filter(line => !isCash(line))
  /** The sum of one kind of the bank's payouts: `spiff`, `oem` or `rebate`. */
  const inPot = (pot: string) => paidIn(bank.filter(({ payout_type }) => rnPot(payout_type) === pot))
  const cashPaid = paidIn(lines.filter(isCash))
  const rebatePaid = inPot('rebate')
  // The tile "Entered" counts only stores in use. A retired store may still have a payout, but none is expected of it.
  const storesInUse = page.ACCTS.filter(({ archived_at }) => !archived_at)
  /** The ids of the accounts that have a payout this week. */
  const entered = new Set(lines.map(({ account_id }) => account_id))
  return html`<section id="payouts" class="card">
    <div class="head">
      <h2>Incentives — week ending ${usDate(week)}</h2>
      <span class="spacer"></span>
      ${linkTo('spiffs.html', 'Open Incentives')}
      <p class="sub">What has been entered for this week's payout, as the Incentives page will submit it. Cash tokens are claimed back on the rings slip and stay out of the bank total.</p>
    </div>
    <div class="stats four">${statsHtml([
      {
        label: 'Submitted to the bank',
        value: usd(paidIn(bank)),
        about: `Spiff ${usd(inPot('spiff'))} · OEM ${usd(inPot('oem'))}${rebatePaid ? ` · Rebate ${usd(rebatePaid)}` : ''}`,
      },
      {
        label: 'Cash tokens',
        value: usd(cashPaid),
        about: cashPaid ? 'reimbursed on the rings slip' : 'none this week',
      },
      {
        label: 'Entered',
        value: html`${storesInUse.filter(({ id }) => entered.has(id)).length} <small>of ${number(storesInUse.length)}</small>`,
        about: `accounts with a payout entered · ${counted(countPayees(bank), 'payee')}`,
      },
      {
        label: 'Spiff collected',
        value: usd(collected),
        about: "billed on this week's completed documents",
      },
    ])}</div>
  </section>`
}

/** Says whether the check-in sheet of the period that ends on `end` was begun, and whether it was turned in. */
function sheetState(end: string): Markup {
  if (page.UNREAD.includes('the check-in sheets')) return muted('—')
  const sheet = page.SHEETS.find(
    ({ territory_id, week_ending }) => territory_id === page.TERR!.id && week_ending === end,
  )
  if (!sheet) return muted('not started')
  if (sheet.submitted_at) return html`<span class="good">turned in ${usDate(rnToday(sheet.submitted_at))}</span>`
  const mileage = sheet.ending_mileage === null ? '' : `, mileage ${number(sheet.ending_mileage)}`
  return warning(`started${mileage} — not turned in`)
}

/**
 * The card for a check-in period. `sales`: its documents, OEM slips and calls, one entry for each. `slips`: what its OEM slips are worth.
 * `incentive`: what was billed for incentives. `paid`: the payouts without cash tokens. `waiting`: how many documents lack signature or handover.
 */
function checkinCard({ per, sheet: { sales, slips, incentive, paid, waiting } }: RepWeek): Markup {
  /** `list`: the week endings of the period. `open`: whether its sheet still has to be turned in. `startKnown`: whether its first day is known. */
  const { list, open, start, end, startKnown } = per
  const dateRange = !startKnown && list.length === 1 ? usDate(end) : `${usDate(start)} – ${usDate(end)}`
  const rowHtml = (week: string) => {
    const isInWeek = ({ week_ending }: { week_ending: string | null }) => week_ending === week
    const own = sales.filter(isInWeek)
    const figures = [
      ...(['reg', 'regNet', 'oem', 'oemNet'] as const).map(field => usd(totOf(own, field))),
      totOf(own, 'calls'),
      usd(totOf(paid.filter(isInWeek), 'paid')),
    ]
    return html`<tr><td>${usDate(week)}</td>${figures.map(figure => html`<td class="n">${figure}</td>`)}</tr>`
  }
  return html`<section id="checkin" class="card">
    <div class="head">
      <h2>Check-in — ${open ? 'open period' : 'period'} ${dateRange}</h2>
      <span class="spacer"></span>
      ${linkTo('checkin.html', 'Open the check-in')}
      <p class="sub">${counted(list.length, 'week')} so far${open && '; the period closes when the sheet is turned in'}. Completed documents only (signed and submitted), summed the way the sheet foots.</p>
    </div>
    <div class="stats">${statsHtml([
      {
        label: 'Sheet',
        value: html`<span class="state">${sheetState(end)}</span>`,
        about: `week ending ${usDate(end)}`,
      },
      { label: 'Regular sales', value: usd(totOf(sales, 'reg')), about: `V&O net ${usd(totOf(sales, 'regNet'))}` },
      {
        label: 'OEM sales',
        value: usd(totOf(sales, 'oem')),
        about: html`V&amp;O net ${usd(totOf(sales, 'oemNet'))} · ${counted(slips.length, 'OEM slip')}${unpricedWords(slips)}`,
      },
      {
        label: 'Calls',
        value: number(totOf(sales, 'calls')),
        about: waiting
          ? `${counted(waiting, 'document')} not yet completed`
          : 'every document on the period is completed',
      },
      {
        label: 'Spiff collected',
        value: usd(incentive),
        about: `${usd(totOf(paid, 'paid'))} paid out this period`,
      },
    ])}</div>
    ${
      list.length > 1 &&
      html`<div class="scroll"><table>
        <thead><tr><th>Week ending</th>${['Regular', 'V&O net', 'OEM', 'OEM V&O net', 'Calls', 'Spiff paid'].map(
          heading => html`<th class="n">${heading}</th>`,
        )}</tr></thead>
        <tbody>${list.map(rowHtml)}</tbody>
      </table></div>`
    }
  </section>`
}

/** The cards for the present week's payouts and for the check-in period, or why their figures could not be read. */
function repCards(rep: RepWeek): Markup {
  if (rep.err !== null)
    return html`<section class="card"><p class="msg">Could not read this week: ${rep.err}</p></section>`
  return html`${payoutCard(rep)}${checkinCard(rep)}`
}

export const wireRep = (): void =>
  whenChanged(['period'], () => draw($('rep'), html`${page.REP && repCards(page.REP)}`))
