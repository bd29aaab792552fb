// Reads all that a territory's calendar is drawn from: its stores, how often each of them is called, and the planned calls.
import { forIds, isLive, NO_SIGNAL, rnFetchAll, type ReadResult } from '../data/index.ts'
import { client, early, newest, readStores, tell } from '../page/index.ts'
import { rnAddDays, rnToday } from '../session/index.ts'
import { $, assign } from '../theme/index.ts'
import { yearAround } from './day-extras.ts'
import { loadNotes } from './notes/notes.ts'
import { loadTimeOff } from './off/requests.ts'
import { loadEvents } from './org/notices.ts'
import { reconcile, visitsFor } from './series/reconcile.ts'
import { page, type Settings } from './state.ts'
import { loadSpiffs, renderWithSpiffs } from './view/marks.ts'

/**
 * Reads the planned calls, from a year before the week on the screen, or from a year before today if that is earlier: `reconcile` takes calls that
 * were not read for missing.
 */
function readCalls(territory: string) {
  const first = [yearAround()[0], rnAddDays(rnToday(), -366)].sort()[0]!
  return rnFetchAll(
    () => client.from('rn_planned_calls').select('*').eq('territory_id', territory).gte('planned_on', first),
    ['planned_on', 'sort', 'id'],
  )
}

/** Reads the stores and their planned calls. They come first, because most other reads ask for these stores. */
export const readPlan = early((territory: string) => Promise.all([readStores(territory), readCalls(territory)]))

/** Reads the stores' settings, which also say how often each store is called. */
const readSettings = (stores: string[]) =>
  forIds(stores, some => rnFetchAll(() => client.from('rn_account_settings').select('*').in('account_id', some)))

const readLastVisits = (stores: string[]) =>
  forIds(stores, some =>
    rnFetchAll(
      () => client.from('rn_last_visit').select('account_id, last_visit').in('account_id', some),
      'account_id',
    ),
  )

/** The names of retired stores that still have calls on the calendar. */
const readRetired = (territory: string, stores: string[]) =>
  forIds(stores, some =>
    rnFetchAll(() => client.from('accounts').select('id, name').eq('territory_id', territory).in('id', some)),
  )

/** Why one of these answers didn't come from the backend just now; null if all did. A copy from the device doesn't count. */
const whyUnread = (answers: ReadResult[]): string | null => {
  const unread = answers.find(answer => !isLive(answer))
  return unread ? (unread.error?.message ?? NO_SIGNAL) : null
}

/** Reads the plan, and corrects its calls where they don't match how often a store is called. `unread`: why a part is missing; null if none is. */
async function readWholePlan() {
  const territory = page.TERR!.id
  const [accounts, calls] = await readPlan(territory)
  if (accounts.error) return { accounts }
  /** The ids of the territory's stores. */
  const stores = accounts.data.map(({ id }) => id)
  void loadSpiffs(stores)
  /** The ids of stores that have calls on this calendar, but aren't among the territory's stores any more. */
  const otherStores = new Set(calls.data.map(({ account_id }) => account_id))
  for (const store of stores) otherStores.delete(store)
  /**
   * `settings` and `lastVisits`: the settings and the last call of each store. `retiredNames`: the names of `otherStores` that are retired. `visits`:
   * those that may belong to planned calls for which none is known yet.
   */
  const [settings, lastVisits, retiredNames, visits] = await Promise.all([
    readSettings(stores),
    readLastVisits(stores),
    readRetired(territory, [...otherStores]),
    visitsFor({ accounts: accounts.data, calls: calls.data }),
    loadEvents(),
    loadTimeOff(),
    loadNotes(),
  ])
  const plan = {
    accounts: accounts.data,
    calls: stores.length ? calls.data : [],
    settings: new Map<string, Settings>(settings.data.map(row => [row.account_id, row])),
  }
  /** Why a part of the plan is missing; null if it is whole. */
  let unread = whyUnread([accounts, settings, calls])
  if (!unread && (await reconcile(plan, visits))) {
    const callsAgain = await readCalls(territory)
    unread = whyUnread([callsAgain])
    if (!unread) plan.calls = callsAgain.data
  }
  return { accounts, plan, lastVisits, retired: retiredNames, unread, noSettings: !!settings.error }
}

/** Whether the screen shows a complete plan. A complete one stays on the screen when only a part of a newer plan could be read. */
let isPlanComplete = false

/**
 * Reads the whole plan and draws it. Every change of the plan ends with this, and shows its own message only afterwards, because drawing removes the
 * message about a failure.
 */
export const loadAll = newest(readWholePlan, async ({ accounts, plan, lastVisits, retired, unread, noSettings }) => {
  if (!plan) {
    page.UNREAD = accounts.error!.message
    tell('msg', `Could not read this territory’s accounts: ${page.UNREAD}`)
    return false
  }
  if (!unread || !isPlanComplete) {
    assign(page, { ACCTS: plan.accounts, SETTINGS: plan.settings, CALLS: plan.calls })
    page.SETTINGS_UNREAD = noSettings
  }
  isPlanComplete ||= !unread
  $<HTMLButtonElement>('shiftBtn').disabled = false
  assign(page, {
    KNOWN: true,
    UNREAD: unread,
    RETIRED: new Map(retired.data.map(({ id, name }) => [id, name])),
    LASTVISIT: new Map(lastVisits.data.map(({ account_id, last_visit }) => [account_id, last_visit])),
    VISITS_UNREAD: lastVisits.error?.message ?? null,
  })
  await renderWithSpiffs()
  return !unread && !lastVisits.error && !page.MISSING.size
})
