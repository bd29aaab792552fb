// Reads the stores and their calls for an update of the Excel cards, as they are on file just now. If some were missing, or came from the device's
// older copy, a call could get onto another store's card, or older counts onto the right one.
import { forIds, isLive, NO_SIGNAL, rnFetchAll, type ReadResult } from '../data/index.ts'
import { client } from '../page/index.ts'
import { withoutZeros, type Context, type Visit } from '../writeback-engine/index.ts'

/** The data of an answer. Throws if there was an error, or only the device's older copy. */
function dataOrThrow<T>(reading: ReadResult & { data: T }): T {
  if (!isLive(reading)) throw new Error(reading.error?.message ?? NO_SIGNAL)
  return reading.data
}

/** Reads a territory's stores, and their calls from the day `from` on. */
export async function readTerritory(
  territory: string,
  from: string,
): Promise<Pick<Context, 'accts' | 'noOf' | 'visits'>> {
  const accts = dataOrThrow(
    await rnFetchAll(() => client.from('accounts').select('id, name, territory_id').eq('territory_id', territory)),
  )
  const accountIds = accts.map(({ id }) => id)
  const [accountNumbers, calls] = await Promise.all([
    forIds(accountIds, some =>
      rnFetchAll(
        () => client.from('rn_account_settings').select('account_id, account_no').in('account_id', some),
        'account_id',
      ),
    ),
    // Only calls that were made in Fieldhand: the others were read from a card, and are on it. A call that the database has opened for arrived goods
    // isn't made yet while `visited_by` is null: once somebody begins it, it gets another day, and would be on the card twice.
    forIds(accountIds, some =>
      rnFetchAll(() =>
        client
          .from('rn_visits')
          .select('id, account_id, visit_date, week_ending, status')
          .eq('source', 'app')
          .not('visited_by', 'is', null)
          .gte('visit_date', from)
          .in('account_id', some)
          .order('visit_date'),
      ),
    ),
  ])
  const noOf = new Map(
    dataOrThrow(accountNumbers).map(({ account_id, account_no }) => [account_id, withoutZeros(account_no)]),
  )
  const lines = dataOrThrow(
    await forIds(
      dataOrThrow(calls).map(({ id }) => id),
      some =>
        rnFetchAll(() =>
          client
            .from('rn_visit_lines')
            .select('id, visit_id, part_no, counted, ordered, delivered')
            .in('visit_id', some),
        ),
    ),
  )
  /** The calls by their ids. */
  const visits = new Map(
    calls.data.map(call => [call.id, { ...call, lines: [] as Visit['lines'], waiting: [] as string[] }]),
  )
  for (const { visit_id, part_no, counted, ordered, delivered } of lines) {
    const visit = visits.get(visit_id)
    // The card gets what went onto the shelf. Parts that are still to be delivered are written by a later update, because no cell is written twice.
    if (visit?.status === 'complete' || delivered === null)
      visit?.lines.push({ part_no, counted, ordered: delivered ?? ordered })
    else visit?.waiting.push(part_no)
  }
  return { accts, noOf, visits: [...visits.values()] }
}
