// Creates a territory's van and its throw-away accounts, together with the territory or later.
import { rnFetchAll } from '../../data/index.ts'
import { client, refusal } from '../../page/index.ts'
import { norm, RN_INTERNAL, rnInternalName } from '../../session/index.ts'
import { page, type Territory } from '../state.ts'

/**
 * The ids of the throw-away accounts that this page creates, by territory and kind. A second try sends the same id, so it completes an account that
 * was only half made.
 */
const ids = new Map<string, string>()

/** The id for a territory's throw-away account of one kind. */
function idOf(territory: Territory, kind: string): string {
  const key = `${territory.id} ${kind}`
  const id = ids.get(key) ?? crypto.randomUUID()
  ids.set(key, id)
  return id
}

/** Creates one account and marks it as a throw-away account in its settings. Answers what went wrong, or null. */
async function create(territory: Territory, kind: string, name: string): Promise<string | null> {
  const id = idOf(territory, kind)
  const distributor_id = page.ME!.distributor_id!
  // oxlint-disable-next-line fieldhand/one-way -- creates an account; a second try finds the same one
  const account = await client
    .from('accounts')
    .upsert({ id, name, distributor_id, territory_id: territory.id })
    .select('id')
  if (account.error || !account.data.length) return account.error?.message || 'not created'
  const problem = refusal(
    // oxlint-disable-next-line fieldhand/one-way -- marks the account that was just created
    await client
      .from('rn_account_settings')
      .upsert(
        {
          account_id: id,
          distributor_id,
          internal_kind: kind,
          price_list_id: null,
          notes: `The territory's ${RN_INTERNAL[kind]!.toLowerCase()} account. Nothing sold to it is revenue.`,
        },
        { onConflict: 'account_id' },
      )
      .select('account_id'),
  )
  return problem && `created, but NOT flagged: ${problem}`
}

/** Creates the van of a territory that has none yet. Answers a line that says what went wrong, or null. */
export async function createVan({ id, name, distributor_id }: Territory): Promise<string | null> {
  const van = { distributor_id, territory_id: id, kind: 'territory', name }
  const { error } = await client
    .from('rn_stock_locations')
    .upsert(van, { onConflict: 'territory_id', ignoreDuplicates: true })
  return error && `the van of ${name} — ${error.message}`
}

/** Creates throw-away accounts. `made`: the names of the new ones. `failures`: a line for each that was not created, or not marked as throw-away. */
export async function createInternalAccounts(
  territory: Territory,
  kinds: string[],
): Promise<{ made: string[]; failures: string[] }> {
  const made: string[] = []
  const failures: string[] = []
  // All accounts that this login can read, on any territory: their names are taken.
  const accounts = await rnFetchAll(() => client.from('accounts').select('id, name'))
  for (const kind of kinds) {
    const name = rnInternalName(territory.name, kind)
    const isTaken = accounts.data.some(other => other.id !== idOf(territory, kind) && norm(other.name) === norm(name))
    const problem =
      accounts.error?.message ??
      (isTaken ? 'an account of that name already exists' : await create(territory, kind, name))
    if (problem === null) made.push(name)
    else failures.push(`${name} — ${problem}`)
  }
  return { made, failures }
}
