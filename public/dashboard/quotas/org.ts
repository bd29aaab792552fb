// Compares every territory with its own goals, in the fiscal year that runs now. A territory without goals for that year is shown in the latest year
// that has some.
import { newest, scopeWords, tell } from '../../page/index.ts'
import { rnToday, sum } from '../../session/index.ts'
import { $, capital, counted, draw, grouped, html, redraw, type Markup } from '../../theme/index.ts'
import { statsHtml } from '../figures.ts'
import { page } from '../state.ts'
import { storedByWeek } from './figure.ts'
import { pct, usd } from './figures.ts'
import { note } from './note.ts'
import { metHtml, orDash, paceWords, reachedOf } from './numbers.ts'
import { readApp, readCommon, readPlans, readStored, whyUnread } from './read.ts'
import { isMet, neededWeekly, reckon, shareReached, type GoalProgress, type Reckoning } from './reckon.ts'
import { quotas } from './state.ts'
import { pickPlan, planWeeks } from './years.ts'

/** A territory's row in the table that compares territories with their goals. One without any goals has no `year` and no `reckoning`. */
interface Line {
  id: string
  name: string
  year?: number
  reckoning?: Reckoning
}

/**
 * Reads how each territory stands against its goals. `short`: what could not be read, so that figures are too low. `why`: the error, if there is
 * nothing to show at all.
 */
async function read(): Promise<{ lines: Line[]; short: string[] } | { why: string }> {
  const [plans] = await Promise.all([readPlans(), readCommon()])
  if (plans.error) return { why: plans.error.message }
  const plansOf = grouped(plans.data, ({ territory_id }) => territory_id)
  /** Each territory with the year that it is shown for; `plan` is null if it has no goals at all. */
  const chosen = page.MYTERRS.map(territory => ({
    territory,
    plan: pickPlan(plansOf.get(territory.id) ?? [], rnToday()),
  }))
  /** All weeks of the chosen years, the earliest first. */
  const span = chosen.flatMap(({ plan }) => (plan ? planWeeks(plan) : [])).sort()
  if (!span.length) return { lines: page.MYTERRS, short: [] }
  /** `stored`: figures that were typed or came from workbooks. `own`: those of this system's own documents. */
  const [stored, own] = await Promise.all([readStored(span), readApp(span)])
  const storedOf = grouped(stored.data, ({ territory_id }) => territory_id)
  const lines = chosen.map(({ territory, plan }): Line => {
    if (!plan) return territory
    const weeks = planWeeks(plan)
    const known = {
      // Only entries for weeks of this year are used. Documents count only after the last week with an entry from a workbook (`figure`), so with an
      // entry in a later year, none of this year's documents would count.
      stored: new Map([...storedByWeek(storedOf.get(territory.id) ?? [])].filter(([week]) => weeks.includes(week))),
      app: own.app.get(territory.id) ?? new Map(),
    }
    return { ...territory, year: plan.fiscal_year, reckoning: reckon(plan, known, rnToday(), quotas.TERMS.q_weights) }
  })
  const short = [whyUnread(stored) !== null && 'the typed weeks', own.error !== null && 'the documents']
  return { lines, short: short.filter(what => what !== false) }
}

function tilesHtml(lines: Line[]): Markup {
  /** The figures of the territories that have goals. */
  const withQuotas = lines.flatMap(({ reckoning }) => reckoning ?? [])
  /** One figure, summed over all territories that have goals. */
  const total = (figureOf: (one: Reckoning) => number | null) => sum(withQuotas.map(figureOf))
  const [sales, goal, oemGoal] = [
    total(one => one.sales.sales),
    total(one => one.sales.goal),
    total(one => one.oem.goal),
  ]
  return statsHtml([
    {
      label: 'Sales to date',
      value: usd(sales),
      about: goal
        ? `${pct(shareReached(sales, goal))} of ${usd(goal)} across ${counted(withQuotas.length, 'territory', 'territories')}`
        : 'no quotas entered yet',
    },
    {
      label: 'Pace for the year',
      value: usd(total(one => one.sales.pace)),
      about: 'each territory’s finished weeks carried over its year',
    },
    { label: 'OEM to date', value: usd(total(one => one.oem.sales)), about: oemGoal ? `of ${usd(oemGoal)}` : '' },
    {
      label: 'Territories with quotas',
      value: `${withQuotas.length} of ${lines.length}`,
      about: 'a territory’s quotas are typed on its own tracker',
    },
  ])
}

/** Two cells: a goal, and how much of it is reached. */
const goalCells = (progress: GoalProgress): Markup =>
  progress.goal === null
    ? html`<td class="n">—</td><td class="n">—</td>`
    : html`<td class="n">${usd(progress.goal)}</td><td class="n">${isMet(progress) ? metHtml : reachedOf(progress)}</td>`

function rowHtml({ id, name, year, reckoning }: Line): Markup {
  const link = html`<td><a href="dashboard.html?t=${id}">${name}</a></td>`
  if (!reckoning) return html`<tr>${link}<td colspan="12" class="muted">no quotas entered yet</td></tr>`
  const { sales, bonus, oem } = reckoning
  return html`<tr>
    ${link}<td>${year}</td><td class="n">${usd(sales.sales)}</td>${goalCells(sales)}${goalCells(bonus)}
    <td class="n">${orDash(neededWeekly(sales) || null)}</td><td class="n">${orDash(sales.pace)}</td>
    <td>${sales.goal !== null && paceWords(sales)}</td><td class="n">${usd(oem.sales)}</td>${goalCells(oem)}
  </tr>`
}

const tableHtml = (lines: Line[]): Markup => html`<section class="card">
  <h2>Territories</h2>
  <div class="scroll"><table id="territories">
    <thead><tr>
      <th>Territory</th><th>Year</th><th class="n">Sales to date</th><th class="n">Quota</th><th class="n">Reached</th>
      <th class="n">Bonus quota</th><th class="n">Reached</th><th class="n">Needed a week</th><th class="n">Pace</th><th>Standing</th>
      <th class="n">OEM to date</th><th class="n">OEM quota</th><th class="n">Reached</th>
    </tr></thead>
    <tbody>${lines.map(rowHtml)}</tbody>
  </table></div>
</section>`

export const loadOrg = newest(read, found => {
  $('quotaTitle').textContent = `${capital(scopeWords(page))} against quota`
  $('quotaSub').textContent =
    'Each territory against its own goals for the year it is in. Open one for its quarters and weeks.'
  if ('why' in found) {
    note(html`<p>Could not read the plan: ${found.why}</p>`)
    return false
  }
  const { lines, short } = found
  note(null)
  tell('quotaUnread', short.length ? `Could not read ${short.join(' and ')}, so these figures are short.` : '')
  $('quotaTiles').classList.add('four')
  redraw($('quotaTiles'), tilesHtml(lines))
  draw($('numbers'), tableHtml(lines))
  return !short.length
})
