// Adds to each store the people whom the store lacks, and whom the bank has paid.
import { batches } from '../../data/index.ts'
import { client } from '../../page/index.ts'
import { idFor } from '../../theme/index.ts'
import { page } from '../state.ts'
import { plain } from '../workbook/cells.ts'
import type { PlanEntry } from './plan.ts'

/**
 * The id of somebody new. It is made from the store and the name, so that nobody is added twice: not by two people who apply the same sheet, nor by a
 * second press after a lost answer. An id may be taken by another person, who was renamed since. Then the next number makes another id.
 */
function idOf({ account, person }: PlanEntry): string {
  const taken = new Set(page.ROSTER.map(({ id }) => id))
  for (let n = 0; ; n++) {
    const id = idFor(`${account} ${plain(person.data.name)} ${n}`)
    if (!taken.has(id)) return id
  }
}

/** The new people as rows for the database. Each comes last on the list of their store. */
function newRows(entries: PlanEntry[]) {
  // The place of the last person on each store's list, by the store's id.
  const lastSort = new Map<string, number>()
  const noteSort = (account: string, sort: number) => lastSort.set(account, Math.max(lastSort.get(account) ?? -1, sort))
  for (const { account_id, sort } of page.ROSTER) noteSort(account_id, sort ?? -1)
  return entries.map(entry => {
    const sort = (lastSort.get(entry.account) ?? -1) + 1
    noteSort(entry.account, sort)
    return {
      id: idOf(entry),
      account_id: entry.account,
      distributor_id: page.ACCTS.find(({ id }) => id === entry.account)!.distributor_id,
      kind: entry.kind,
      sort,
      source: 'bank-sheet',
      active: true,
      employee_id: null,
      ...entry.person.data,
    }
  })
}

/** Adds people in batches. `written` gets the ids of each batch as soon as it is on file. */
export async function addPeople(entries: PlanEntry[], written: (ids: string[]) => void): Promise<void> {
  for (const some of batches(newRows(entries), 200)) {
    const { error } = await client.from('rn_account_employees').upsert(some, { ignoreDuplicates: true }).select('id')
    if (error) throw new Error(error.message)
    written(some.map(({ id }) => id))
  }
}
