// The dialog for a year's quotas: its goals, the share of each quarter, and the bonuses for reaching them.
import { saveRows } from '../../../data/index.ts'
import { client, onSubmit, readForm, tell, whyUnreadIn, withDialogLocked } from '../../../page/index.ts'
import { closeModal, openModal, rnToday, usDate } from '../../../session/index.ts'
import { $, rnConfirm, withAnd } from '../../../theme/index.ts'
import { page } from '../../state.ts'
import { readTerms } from '../read.ts'
import { quotas } from '../state.ts'
import { loadTerritory } from '../territory.ts'
import { whyNotSaved } from '../write-outcome.ts'
import { fiscalYearOf, type Plan } from '../years.ts'
import { boxTexts, fields, movedYears, newYearDefaults, readPlan, rowOf, type PlanRow } from './form.ts'

/** The year that is being changed; none while a new one is set up. */
let editedPlan: Plan | null = null
/** What the form held when it was opened. A save compares this with what is stored, so that it doesn't undo somebody else's change. */
let openedRow: PlanRow
/** The ids under which new years were sent to be saved, by fiscal year. A year that is sent again gets the same id, so it is there only once. */
const sentIds = new Map<number, string>()

function fillIn(plan: Partial<Plan>): void {
  const shown = boxTexts(plan, quotas.TERMS.q_weights)
  for (const name of fields)
    ($<HTMLFormElement>('plan').elements.namedItem(name) as HTMLInputElement).value = shown[name]!
  openedRow = rowOf(shown)
}

/** What the dialog shows for a year that has no quotas yet. */
function newYear(year: number): Partial<Plan> {
  // Forgets the ids of years that are saved by now: a new year that is set up later must not be written over one of them.
  for (const [sentYear, id] of sentIds) if (quotas.PLANS.some(plan => plan.id === id)) sentIds.delete(sentYear)
  return newYearDefaults(year, quotas.PLANS, quotas.TERMS, quotas.YEAR_START)
}

/** The id under which a new fiscal year is saved. */
function idOf(year: number): string {
  const id = sentIds.get(year) ?? crypto.randomUUID()
  sentIds.set(year, id)
  return id
}

/** Opens the dialog for a new `year`; without one, for the year that the page shows. */
async function openPlan(year?: number): Promise<void> {
  // A new year starts with the distributor's terms. If they could not be read, they are read again now.
  if (year && quotas.TERMS_ERR !== null) await readTerms()
  if (year && quotas.TERMS_ERR !== null)
    return tell('topMsg', `Could not read what a new year starts with: ${quotas.TERMS_ERR}`)
  editedPlan = year ? null : quotas.PLAN
  const isAdmin = page.ME?.role === 'distributor_admin'
  fillIn(editedPlan ?? newYear(year ?? fiscalYearOf(rnToday(), quotas.YEAR_START)))
  $('planTitle').textContent = editedPlan ? `Quotas for fiscal ${editedPlan.fiscal_year}` : 'Quotas for the year'
  $<HTMLFieldSetElement>('terms').disabled = !isAdmin
  $('termsNote').textContent = isAdmin
    ? "These are this year's own. What a NEW year starts with is under Home › Settings."
    : 'Set by the distributor. You can read them here; only a distributor admin changes them.'
  tell('planMsg', '')
  openModal('mPlan')
}

/** Saves a new year, or what was changed in an existing one, and with it the later years that therefore begin in another week (`moved`). */
function write(row: PlanRow, moved: ReturnType<typeof movedYears>) {
  if (editedPlan) {
    const others = moved.map(({ plan: { id, first_week_ending: was }, first_week_ending }) => ({
      key: { id },
      now: { first_week_ending },
      known: { first_week_ending: was },
    }))
    return saveRows(client, 'rn_sales_plans', [{ key: { id: editedPlan.id }, now: row, known: openedRow }, ...others])
  }
  const owner = { distributor_id: page.ME!.distributor_id!, territory_id: page.TERR!.id }
  return saveRows(client, 'rn_sales_plans', [
    { key: { id: idOf(row.fiscal_year) }, now: row, known: null, rest: owner },
  ])
}

/**
 * Asks whether the later years may begin in another week. They have to if this year now ends earlier or later, because no week belongs to two years.
 */
const agreesToMove = (others: ReturnType<typeof movedYears>): Promise<boolean> => {
  const years = others.map(
    ({ plan, first_week_ending }) => `fiscal ${plan.fiscal_year} with the week ending ${usDate(first_week_ending)}`,
  )
  return rnConfirm(`Move the next year, too?\n\nThen it begins where this one ends: ${withAnd(years)}.`, {
    ok: 'Move it',
    isCostly: true,
  })
}

async function save(): Promise<void> {
  const unread = whyUnreadIn('#plan')
  if (unread) return tell('planMsg', unread)
  const read = readPlan(readForm('plan', fields))
  if ('why' in read) return tell('planMsg', read.why)
  /** `moved`: the new end of the first week, if the typed day was not one on which weeks end. */
  const { row, moved } = read
  tell('planMsg', '')
  /** The later years that begin in another week after this save. */
  const others = editedPlan
    ? movedYears(
        row,
        quotas.PLANS.filter(plan => plan !== editedPlan),
      )
    : []
  if (others.length && !(await agreesToMove(others)))
    return tell('planMsg', 'Each week belongs to one year, so nothing was saved.')
  const problem = whyNotSaved(await withDialogLocked('mPlan', async () => write(row, others)), 0)
  if (problem !== null)
    return tell(
      'planMsg',
      problem.includes('duplicate')
        ? `Fiscal ${row.fiscal_year} already has its quotas — choose it from Year and press Quotas… to change them.`
        : problem,
    )
  closeModal('mPlan')
  await loadTerritory(row.fiscal_year)
  const movedWords = moved ? ` The first week ending was moved to ${usDate(moved)}, the day the week ends on here.` : ''
  tell('topMsg', `Saved the quotas for fiscal ${row.fiscal_year}.${movedWords}`, 'ok')
}

export function wirePlan(): void {
  $('setQuotas').addEventListener('click', () => void openPlan())
  $('quotas').addEventListener('click', ({ target }) => {
    const year = (target as Element).closest<HTMLElement>('button[data-year]')?.dataset.year
    if (year) void openPlan(Number(year))
  })
  $('planCancel').addEventListener('click', () => closeModal('mPlan'))
  onSubmit('plan', save)
}
