// A territory's stores, their series and their calls: everything that its calendar is drawn from.
import { forIds, isLive, NO_SIGNAL, rnFetchAll, type Reading } from '../data/index.ts'
import { client, newest, tell } from '../page/index.ts'
import { loadNotes } from './notes/notes.ts'
import { loadTimeOff } from './off/requests.ts'
import { loadEvents } from './org/notices.ts'
import { reconcile } from './series/reconcile.ts'
import { page, type Settings } from './state.ts'
import { renderWithSpiffs } from './view/marks.ts'

export const readAccounts = (territory: string) =>
  rnFetchAll(
    () =>
      client.from('accounts').select('id, name, distributor_id').eq('territory_id', territory).is('archived_at', null),
    ['name', 'id'],
  )

type Accounts = ReturnType<typeof readAccounts>

const readCalls = () =>
  rnFetchAll(
    () => client.from('rn_planned_calls').select('*').eq('territory_id', page.TERR!.id),
    ['planned_on', 'sort', 'id'],
  )

const readSettings = (stores: string[]) =>
  forIds(stores, some => rnFetchAll(() => client.from('rn_account_settings').select('*').in('account_id', some)))

const readLast = (stores: string[]) =>
  forIds(stores, some =>
    rnFetchAll(
      () => client.from('rn_last_visit').select('account_id, last_visit').in('account_id', some),
      'account_id',
    ),
  )

const none = { data: [], error: null, statusText: '' }

/** Why an answer is not what stands on file just now. */
const whyNot = (answers: Reading[]): string | null => {
  const unread = answers.find(answer => !isLive(answer))
  return unread ? (unread.error?.message ?? NO_SIGNAL) : null
}

/** Stores that start-up has asked for already. */
let early: Accounts | null = null

async function read() {
  const asked = early ?? readAccounts(page.TERR!.id)
  early = null
  const accounts = await asked
  if (accounts.error) return { accounts }
  const stores = accounts.data.map(({ id }) => id)
  const [settings, last, calls] = await Promise.all([
    readSettings(stores),
    readLast(stores),
    stores.length ? readCalls() : none,
    loadEvents(),
    loadTimeOff(),
    loadNotes(),
  ])
  const plan = {
    accounts: accounts.data,
    calls: calls.data,
    settings: new Map<string, Settings>(settings.data.map(row => [row.account_id, row])),
  }
  let unread = whyNot([accounts, settings, calls])
  if (!unread && (await reconcile(plan))) {
    const anew = await readCalls()
    unread = whyNot([anew])
    if (!unread) plan.calls = anew.data
  }
  return { accounts, plan, last, unread }
}

/** A whole plan is on the screen. It stays there when half of a newer one is all that can be read. */
let isWhole = false

const load = newest(read, async ({ accounts, plan, last, unread }) => {
  if (!plan) {
    page.UNREAD = accounts.error!.message
    tell('msg', `Could not read this territory’s accounts: ${page.UNREAD}`)
    return false
  }
  if (!unread || !isWhole) Object.assign(page, { ACCTS: plan.accounts, SETTINGS: plan.settings, CALLS: plan.calls })
  isWhole ||= !unread
  Object.assign(page, {
    UNREAD: unread,
    LASTVISIT: new Map(last.data.map(({ account_id, last_visit }) => [account_id, last_visit])),
    VISITS_UNREAD: last.error?.message ?? null,
  })
  await renderWithSpiffs()
  return !unread && !last.error && !page.MISSING.size
})

/** Every change of the plan ends with this; what it has to say is said afterwards. */
export function loadAll(accounts?: Accounts): Promise<void> {
  early = accounts ?? null
  return load()
}
