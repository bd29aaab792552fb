// Reads a territory's stores and their people.
import { isLive, NO_SIGNAL, rnFetchAll, type ReadResult } from '../data/index.ts'
import { client, newest, tell } from '../page/index.ts'
import { $, rnLoading } from '../theme/index.ts'
import { build, readChoices } from './build.ts'
import { rosterColumns, type Account, type Person } from './plan/plan.ts'
import { page } from './state.ts'

/** A territory's stores, and the people on file there. */
interface TerritoryRoster {
  accounts: Account[]
  roster: Person[]
}

/** Why an answer can't be used; null when it can. A copy from this device doesn't tell who is on file now. */
const whyUnread = (answer: ReadResult) => (isLive(answer) ? null : (answer.error?.message ?? NO_SIGNAL))

/** Reads the stores and their people. Retired stores are among them: what their people have earned is still paid. */
export async function readTerritory(territory: string): Promise<TerritoryRoster | { why: string }> {
  rnLoading(true)
  const [accounts, people] = await Promise.all([
    rnFetchAll(
      () => client.from('accounts').select('id, name, distributor_id, archived_at').eq('territory_id', territory),
      ['name', 'id'],
    ),
    rnFetchAll(() =>
      client
        .from('rn_account_employees')
        .select(`${rosterColumns}, accounts!inner(territory_id)`)
        .eq('accounts.territory_id', territory),
    ),
  ]).finally(() => rnLoading(false))
  const whyNoAccounts = whyUnread(accounts)
  const whyNoPeople = whyUnread(people)
  if (whyNoAccounts) return { why: `Could not read this territory's accounts: ${whyNoAccounts}` }
  if (whyNoPeople) return { why: `Could not read the people on these accounts: ${whyNoPeople}` }
  return { accounts: accounts.data, roster: people.data }
}

/** Takes over what was read of a territory, and works out anew what the import would do. */
export function useTerritory({ accounts, roster }: TerritoryRoster): void {
  page.ACCTS = accounts
  page.ROSTER = roster
  build()
}

/** Reads another territory. The screen is cleared first, because it still shows the previous one. */
export const loadTerritory = newest(
  (territory: string) => {
    page.TERR = null
    page.KEEP.clear()
    page.PLAN = []
    for (const card of ['dealers', 'changes']) $(card).hidden = true
    return readTerritory(territory)
  },
  (found, territory) => {
    if ('why' in found) {
      tell('message', found.why)
      return false
    }
    tell('message', '')
    page.TERR = territory
    readChoices()
    useTerritory(found)
  },
)
