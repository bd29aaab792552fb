// Compares one territory with its goals, in the fiscal year that was asked for or else the current one. If it has no goals for that year, the latest
// year with goals is shown.
import { newest, tell } from '../../page/index.ts'
import { rnAddDays, rnToday, usDate } from '../../session/index.ts'
import { $, assign, draw, html, type Markup, redraw } from '../../theme/index.ts'
import { muted } from '../figures.ts'
import { page } from '../state.ts'
import { storedByWeek } from './figure.ts'
import { note } from './note.ts'
import { numbersHtml, tilesHtml } from './numbers.ts'
import { readApp, readCommon, readPlans, readStored, whyUnread } from './read.ts'
import { reckon } from './reckon.ts'
import { keepStored, quotas } from './state.ts'
import { drawWeeks } from './weeks.ts'
import { fiscalDay1, fiscalYearOf, pickPlan, planWeeks, type Plan } from './years.ts'

/** What was read of a territory's goals and sales, to be put into the tracker's record (`quotas`). */
interface Found {
  /** The territory's years that have quotas, and the one to show. */
  PLANS: Plan[]
  PLAN: Plan | null
  /** By week ending: what was typed or came from a workbook, and what this system's own documents come to. */
  stored: typeof quotas.stored
  app: typeof quotas.app
  /** Names the figures that could not be read, for the message. */
  short: string[]
}

/** `wanted`: the fiscal year that was asked for; null for the current one. */
async function read(wanted: string | number | null): Promise<Found | { why: string }> {
  const territoryId = page.TERR!.id
  quotas.saved = []
  const [plans] = await Promise.all([readPlans(territoryId), readCommon()])
  if (plans.error) return { why: plans.error.message }
  const PLAN = pickPlan(plans.data, rnToday(), wanted)
  const found = { PLANS: plans.data, PLAN, stored: new Map(), app: new Map(), short: [] }
  if (!PLAN) return found
  const weeks = planWeeks(PLAN)
  /** `stored`: figures that were typed or came from a workbook. `own`: those of this system's own documents. */
  const [stored, own] = await Promise.all([readStored(weeks, territoryId), readApp(weeks, territoryId)])
  return {
    ...found,
    stored: storedByWeek(stored.data),
    app: own.app.get(territoryId) ?? new Map(),
    short: [whyUnread(stored) !== null && 'the typed weeks', own.error !== null && 'the documents'].filter(
      what => what !== false,
    ),
  }
}

/** Redraws the tiles, the goals and the weeks from the present figures. The boxes stay as they are. */
export function drawFigures(): void {
  const reckoning = reckon(quotas.PLAN!, quotas, rnToday(), quotas.TERMS.q_weights)
  redraw($('quotaTiles'), tilesHtml(reckoning))
  redraw($('numbers'), numbersHtml(quotas.PLAN!, reckoning))
  drawWeeks(reckoning)
}

const beginsWords = (year: number) => ` · begins ${usDate(fiscalDay1(year, quotas.YEAR_START))}`

/** The present fiscal year or the one after it, whichever is the first without quotas; undefined if both have some. */
function nextYear(): number | undefined {
  const current = fiscalYearOf(rnToday(), quotas.YEAR_START)
  return [current, current + 1].find(year => !quotas.PLANS.some(({ fiscal_year }) => fiscal_year === year))
}

function drawHead(): void {
  /** `PLAN`: the year on the screen, out of those that have quotas (`PLANS`). `CAN_SET`: whether this login may enter goals. */
  const { PLAN, PLANS, CAN_SET } = quotas
  const next = nextYear()
  $('bookDrop').hidden = !CAN_SET
  $('setQuotas').hidden = !CAN_SET || !PLAN
  $('newYear').hidden = !CAN_SET || !PLAN || !next
  if (next) {
    draw($('newYear'), html`Set up fiscal ${next}${muted(beginsWords(next))}`)
    $('newYear').dataset.year = String(next)
  }
  $('printQuotas').hidden = !PLAN
  $('yearBox').hidden = PLANS.length < 2
  draw(
    $('year'),
    html`${PLANS.map(({ fiscal_year }) => html`<option${fiscal_year === PLAN?.fiscal_year && html` selected`}>${fiscal_year}</option>`)}`,
  )
}

function yearWords(plan: Plan): string {
  const weeks = planWeeks(plan)
  /** The first week's last day and first day, and the day on which the fiscal year begins. */
  const first = weeks[0]!
  const firstDay = rnAddDays(first, -6)
  const day1 = fiscalDay1(plan.fiscal_year, quotas.YEAR_START)
  const start = firstDay <= day1 && day1 <= first ? day1 : firstDay
  return [
    `Fiscal ${plan.fiscal_year}: ${usDate(start)} through ${usDate(weeks.at(-1))}, ${plan.weeks} weeks.`,
    start > rnToday() && `It has not begun: its first week ends ${usDate(first)}.`,
    "Every week is Fieldhand's own figure unless somebody typed one over it.",
  ]
    .filter(Boolean)
    .join(' ')
}

/** Shown in place of the numbers to people who may not enter goals. */
const noQuotas = html`<h2>No quotas entered yet</h2>
  <p class="sub">This territory's sales, bonus and OEM quotas have not been entered. Here they are set by management; once they are in, this page tracks them against what Fieldhand invoices, week by week, with nothing for you to type.</p>`

function setUpHtml(): Markup {
  const current = fiscalYearOf(rnToday(), quotas.YEAR_START)
  return html`<h2>No quotas entered yet</h2>
    <p class="sub">The tracker needs a year's three goals: the sales quota, the bonus quota and the OEM quota. The sales themselves come off Fieldhand's own signed and submitted documents, week by week, so for a year that is worked in Fieldhand there is nothing else to type.</p>
    <div class="row">
      <button type="button" class="btn go" data-year="${current + 1}">Set up fiscal ${current + 1}${beginsWords(current + 1)}</button>
      <button type="button" class="btn" data-year="${current}">Set up fiscal ${current}${beginsWords(current)} · in progress</button>
    </div>
    <p class="sub">The weeks of fiscal ${current} that were billed before Fieldhand can be typed in, or read off a Sales Tracking workbook dropped on <b>Bring in a tracking workbook</b>. That is a bridge for this one year, not how the tracker is kept.</p>`
}

/** Reads and draws a year. After a year was saved or a workbook brought in, it is called with that year. */
export const loadTerritory = newest(read, found => {
  if ('why' in found) {
    note(html`<p>Could not read the plan: ${found.why}</p>`)
    return false
  }
  const { short, ...known } = found
  assign(quotas, known)
  quotas.saved.forEach(keepStored)
  drawHead()
  tell('quotaUnread', short.length ? `Could not read ${short.join(' and ')}, so these figures are short.` : '')
  if (!quotas.PLAN) return note(quotas.CAN_SET ? setUpHtml() : noQuotas)
  note(null)
  $('weeks').hidden = false
  $('quotaSub').textContent = yearWords(quotas.PLAN)
  drawFigures()
  return !short.length
})
