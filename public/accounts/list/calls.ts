// Reads when each store was last called on, and how many of its visits are open. The list of accounts is drawn without waiting for that.
import { batches, rnFetchAll } from '../../data/index.ts'
import { client, newest } from '../../page/index.ts'
import { changed, noteMissing, page } from '../state.ts'

const askLastCalls = (accounts: string[]) =>
  client.from('rn_last_visit').select('account_id, last_visit').in('account_id', accounts)
const askOpenVisits = (accounts: string[]) =>
  rnFetchAll(() => client.from('rn_visits').select('account_id').eq('status', 'open').in('account_id', accounts))

async function askCalls() {
  // The ids of the territory's accounts, in batches.
  const asked = batches(page.ACCTS.map(({ id }) => id))
  const [last, open] = await Promise.all([Promise.all(asked.map(askLastCalls)), Promise.all(asked.map(askOpenVisits))])
  return { last, open }
}

/** Reads the last calls and the open visits. What could not be read stays as it was. */
export const readCalls = newest(askCalls, ({ last, open }) => {
  const isRead = ({ error }: { error: unknown }) => !error
  if (last.every(isRead)) {
    page.LASTCALL = new Map(last.flatMap(({ data }) => data!.map(row => [row.account_id, row.last_visit])))
  }
  if (open.every(isRead)) {
    page.OPENVIS = new Map()
    for (const { account_id } of open.flatMap(({ data }) => data)) {
      page.OPENVIS.set(account_id, (page.OPENVIS.get(account_id) ?? 0) + 1)
    }
  }
  noteMissing('the last calls', !page.LASTCALL)
  noteMissing('the open visits', !page.OPENVIS)
  void changed('calls')
  return [...last, ...open].every(isRead)
})
