// Where a territory's year stands: its tiles, its goals, and its quarters.
import { counted, html, type Markup } from '../../theme/index.ts'
import { mmdd, muted, statsHtml } from '../figures.ts'
import { pct, rateOf, usd } from './figures.ts'
import {
  bonusOf,
  earnedBonus,
  isMet,
  isOnPace,
  neededWeekly,
  shareReached,
  type GoalProgress,
  type Progress,
  type Quarter,
  type Reckoning,
} from './reckon.ts'
import type { Plan } from './years.ts'

export const metHtml = html`<span class="good">met</span>`
export const orDash = (amount: number | null): string => (amount === null ? '—' : usd(amount))
/** The share of the goal that is reached, as in 62.4%. */
export const reachedOf = ({ sales, goal }: Progress): string => pct(shareReached(sales, goal!))

/** Says whether the goal is met or, at the present pace, will be met by the end of the year. */
export function paceWords(progress: GoalProgress): Markup | string {
  if (isMet(progress)) return metHtml
  if (progress.pace === null) return ''
  return isOnPace(progress) ? html`<span class="good">on pace</span>` : html`<span class="gold">behind pace</span>`
}

/** How much each week that is left has to bring. */
function needWords(progress: GoalProgress): Markup | string {
  const weekly = neededWeekly(progress)
  if (weekly === null) return progress.goal === null ? '—' : 'year over'
  return weekly ? usd(weekly) : metHtml
}

/** A bar for the share of the goal that is reached. `elapsed`: the share of the year that is over, shown as a mark. */
function barHtml({ sales, goal }: GoalProgress, elapsed: number): Markup | string {
  if (goal === null) return ''
  const share = shareReached(sales, goal)
  const full = Math.min(Math.max(share, 0), 1) * 100
  return html`<span class="bar${share >= 1 && ' full'}" style="--full: ${full.toFixed(1)}%; --now: ${(elapsed * 100).toFixed(1)}%"
    title="The gold mark is how far through the year we are"></span>`
}

export function tilesHtml({ sales, bonus, oem, elapsed }: Reckoning): Markup {
  const reachedWords = (progress: GoalProgress, none: string) =>
    html`${progress.goal === null ? none : `${reachedOf(progress)} of ${usd(progress.goal)}`}${barHtml(progress, elapsed)}`
  const pastWords = ({ remaining }: GoalProgress) => `${usd(-remaining!)} past it`
  return statsHtml([
    { label: 'Sales to date', value: usd(sales.sales), about: reachedWords(sales, 'no quota entered') },
    {
      label: 'Pace for the year',
      value: orDash(sales.pace),
      about:
        sales.average === null
          ? 'no finished weeks yet'
          : `${usd(sales.average)} a week over ${sales.gone} finished weeks`,
    },
    {
      label: 'Needed a week, quota',
      value: needWords(sales),
      about:
        sales.goal === null
          ? ''
          : isMet(sales)
            ? pastWords(sales)
            : `${usd(sales.remaining!)} to go over ${counted(sales.left, 'week')}`,
    },
    {
      label: 'Needed a week, bonus',
      value: needWords(bonus),
      about:
        bonus.goal === null
          ? 'no bonus quota entered'
          : isMet(bonus)
            ? pastWords(bonus)
            : `${usd(bonus.remaining!)} to go to ${usd(bonus.goal)}`,
    },
    { label: 'OEM to date', value: usd(oem.sales), about: reachedWords(oem, 'no OEM quota entered') },
    {
      label: 'Needed a week, OEM',
      value: needWords(oem),
      about: oem.goal === null || oem.pace === null ? '' : `pace ${usd(oem.pace)} for the year`,
    },
  ])
}

/** The row of one goal. `pays`: what reaching it pays, in words. */
function standRow(name: string, progress: GoalProgress, pays: string | null): Markup {
  if (progress.goal === null)
    return html`<tr><td>${name}</td><td colspan="7" class="muted">not entered — press Quotas…</td></tr>`
  return html`<tr>
    <td>${name}</td>
    <td class="n">${usd(progress.goal)}</td>
    <td class="n">${usd(progress.sales)}</td>
    <td class="n wide">${reachedOf(progress)}</td>
    <td class="n">${isMet(progress) ? '—' : usd(progress.remaining!)}</td>
    <td class="n">${needWords(progress)}</td>
    <td class="n wide">${orDash(progress.pace)}</td>
    <td class="below">${paceWords(progress)}${!!pays && html`<small>${pays}${!isMet(progress) && (progress.left ? ' — pays when the goal is reached' : ' — missed')}</small>`}</td>
  </tr>`
}

function standCard(plan: Plan, { sales, bonus, oem }: Reckoning): Markup {
  const ratePercent = (rate: number | null) => `${rateOf(Number(rate))}%`
  const bonusSoFar = ({ sales: amount }: GoalProgress, rate: number | null) => usd(amount * Number(rate))
  return html`<section class="card">
    <h2>Where the year stands</h2>
    <p class="sub">${sales.gone} of ${plan.weeks} weeks finished, ${sales.left} to go. Pace is the average of the finished weeks carried over the whole year.</p>
    <div class="scroll"><table id="standing" class="stacks" data-nosort>
      <thead><tr>
        <th>Goal</th><th class="n">For the year</th><th class="n">To date</th><th class="n wide">Reached</th><th class="n">Still to sell</th>
        <th class="n">Needed a week</th><th class="n wide">Pace</th><th class="below">Standing, and what it pays</th>
      </tr></thead>
      <tbody>
        ${standRow('Sales quota', sales, `${ratePercent(plan.annual_bonus_rate)} of the year: ${bonusSoFar(sales, plan.annual_bonus_rate)} so far`)}
        ${standRow('Bonus quota', bonus, `a further ${ratePercent(plan.additional_bonus_rate)}: ${bonusSoFar(bonus, plan.additional_bonus_rate)} so far`)}
        ${standRow('OEM quota', oem, plan.oem_year_reward)}
      </tbody>
    </table></div>
  </section>`
}

/** What the quarter still has to sell, or by how much it is past its goal. */
function gapCell(quarter: Quarter): Markup {
  if (quarter.remaining === null) return html`<td class="n">—</td>`
  if (isMet(quarter)) return html`<td class="n"><span class="good">met +${usd(-quarter.remaining)}</span></td>`
  const weekly = quarter.state === 'now' && neededWeekly(quarter)
  return html`<td class="n">${usd(quarter.remaining)}${!!weekly && html`<small>${usd(weekly)} a week for ${quarter.left}</small>`}</td>`
}

/** The tooltip of a bonus whose quarter is still running. */
const openBonusHint = 'What this quarter would pay on its sales so far; it pays when the quarter reaches its goal'

/** The bonus of a quarter. `rate`: the bonus as a share of the sales. */
function bonusCell(quarter: Quarter, rate: number, title = ''): Markup {
  const bonus = bonusOf(quarter, rate)
  if (!bonus) return html`<td class="n below" data-label="Bonus">—</td>`
  if (bonus.state === 'missed') return html`<td class="n below" data-label="Bonus">${muted('missed')}</td>`
  return bonus.state === 'earned'
    ? html`<td class="n below" data-label="Bonus"><span class="good">${usd(bonus.amount)}</span></td>`
    : html`<td class="n below" data-label="Bonus"><span class="muted" title="${title}">${usd(bonus.amount)}</span> <small>if met</small></td>`
}

/** How much the year still has to sell. */
const yearGap = (progress: GoalProgress) => (isMet(progress) ? metHtml : orDash(progress.remaining))
/** What the quarters have earned in bonuses so far. `rate`: the bonus as a share of the sales. */
const earnedCell = (progress: GoalProgress, rate: number) =>
  html`<td class="n below" data-label="Bonus">${usd(earnedBonus(progress, rate))} <small>earned</small></td>`

const spanOf = ({ weeks }: Progress) => `${mmdd(weeks[0])} – ${mmdd(weeks.at(-1))}`

/** The table with all three goals. `rate` and `oemRate`: the quarterly bonuses, as shares of the sales. */
function wideTable({ sales, bonus, oem }: Reckoning, rate: number, oemRate: number): Markup {
  const row = (quarter: Quarter, i: number) => {
    /** The same quarter, compared with the bonus quota and with the OEM quota. */
    const [ofBonus, ofOem] = [bonus.quarters[i]!, oem.quarters[i]!]
    return html`<tr class="${quarter.state}">
      <td>Q${quarter.n}<small>${spanOf(quarter)} · ${quarter.weeks.length} wks</small></td>
      <td class="n">${usd(quarter.sales)}</td><td class="n">${orDash(quarter.average)}</td>
      <td class="n">${orDash(quarter.goal)}</td>${gapCell(quarter)}
      <td class="n">${orDash(ofBonus.goal)}</td>${gapCell(ofBonus)}${bonusCell(ofBonus, rate, openBonusHint)}
      <td class="n">${usd(ofOem.sales)}</td><td class="n">${orDash(ofOem.goal)}</td>${gapCell(ofOem)}${bonusCell(ofOem, oemRate, openBonusHint)}
    </tr>`
  }
  return html`<div class="scroll wide"><table id="quarters" data-nosort>
    <thead>
      <tr><td colspan="3"></td><th colspan="2" scope="colgroup">Sales quota</th><th colspan="3" scope="colgroup">Bonus quota</th><th colspan="4" scope="colgroup">OEM</th></tr>
      <tr>
        <th>Quarter</th><th class="n">Sales</th><th class="n">Avg a week</th><th class="n">Goal</th><th class="n">Still to sell</th>
        <th class="n">Goal</th><th class="n">Still to sell</th><th class="n">Bonus</th>
        <th class="n">Sales</th><th class="n">Goal</th><th class="n">Still to sell</th><th class="n">Bonus</th>
      </tr>
    </thead>
    <tbody>${sales.quarters.map(row)}</tbody>
    <tfoot><tr>
      <td>Year</td><td class="n">${usd(sales.sales)}</td><td class="n">${orDash(sales.average)}</td>
      <td class="n">${orDash(sales.goal)}</td><td class="n">${yearGap(sales)}</td>
      <td class="n">${orDash(bonus.goal)}</td><td class="n">${yearGap(bonus)}</td>${earnedCell(bonus, rate)}
      <td class="n">${usd(oem.sales)}</td><td class="n">${orDash(oem.goal)}</td><td class="n">${yearGap(oem)}</td>${earnedCell(oem, oemRate)}
    </tr></tfoot>
  </table></div>`
}

/** The quarters of one goal as a table of its own, for screens too narrow for the table with all three goals. */
function narrowTable(title: string, progress: GoalProgress, rate?: number): Markup {
  const hasBonus = rate !== undefined
  const row = (quarter: Quarter) => html`<tr class="${quarter.state}">
    <td>Q${quarter.n}<small>${spanOf(quarter)}</small></td>
    <td class="n">${usd(quarter.sales)}</td><td class="n">${orDash(quarter.goal)}</td>${gapCell(quarter)}${hasBonus && bonusCell(quarter, rate)}
  </tr>`
  return html`<div class="narrow">
    <h3>${title}</h3>
    <div class="scroll"><table class="stacks" data-nosort>
      <thead><tr><th>Quarter</th><th class="n">Sales</th><th class="n">Goal</th><th class="n">Still to sell</th>${hasBonus && html`<th class="n below">Bonus</th>`}</tr></thead>
      <tbody>${progress.quarters.map(row)}</tbody>
      <tfoot><tr>
        <td>Year</td><td class="n">${usd(progress.sales)}</td><td class="n">${orDash(progress.goal)}</td><td class="n">${yearGap(progress)}</td>${hasBonus && earnedCell(progress, rate)}
      </tr></tfoot>
    </table></div>
  </div>`
}

function quarterCard(plan: Plan, reckoning: Reckoning): Markup {
  const [rate, oemRate] = [Number(plan.q_bonus_rate), Number(plan.oem_q_bonus_rate)]
  return html`<section class="card">
    <h2>By quarter</h2>
    <p class="sub">Each quarter carries its share of the year's goals. The quarterly bonus is ${rateOf(rate)}% of the quarter's sales against the bonus quota, and ${rateOf(oemRate)}% of its OEM sales against the OEM quota.</p>
    ${wideTable(reckoning, rate, oemRate)}
    ${narrowTable('Sales quota', reckoning.sales)}
    ${narrowTable('Bonus quota', reckoning.bonus, rate)}
    ${narrowTable('OEM', reckoning.oem, oemRate)}
  </section>`
}

export const numbersHtml = (plan: Plan, reckoning: Reckoning): Markup =>
  html`${standCard(plan, reckoning)}${quarterCard(plan, reckoning)}`
