// Puts people onto accounts that lack them.
import { lots } from '../../data/index.ts'
import { client } from '../../page/index.ts'
import { page } from '../state.ts'
import { plain } from '../workbook/cells.ts'
import type { Entry } from './plan.ts'

/**
 * Somebody new has the same id on every device that adds them to this account: two that apply one sheet at once, or a press whose answer was
 * lost, add nobody twice. Whoever has that id already goes by another name now, and is somebody else.
 */
async function idOf({ account, person }: Entry): Promise<string> {
  const taken = new Set(page.ROSTER.map(({ id }) => id))
  for (let n = 0; ; n++) {
    const who = new TextEncoder().encode(`${account} ${plain(person.data.name)} ${n}`)
    const bytes = new Uint8Array(await crypto.subtle.digest('SHA-256', who))
    // The two places that say which kind of id it is.
    bytes[6] = (bytes[6]! & 15) | 128
    bytes[8] = (bytes[8]! & 63) | 128
    const digits = Array.from(bytes.slice(0, 16), byte => byte.toString(16).padStart(2, '0')).join('')
    const id = digits.replace(/^(.{8})(.{4})(.{4})(.{4})/, '$1-$2-$3-$4-')
    if (!taken.has(id)) return id
  }
}

function rowsOf(entries: Entry[]) {
  const last = new Map<string, number>()
  const raise = (account: string, sort: number) => last.set(account, Math.max(last.get(account) ?? -1, sort))
  for (const { account_id, sort } of page.ROSTER) raise(account_id, sort ?? -1)
  return Promise.all(
    entries.map(async entry => {
      const sort = (last.get(entry.account) ?? -1) + 1
      raise(entry.account, sort)
      return {
        id: await idOf(entry),
        account_id: entry.account,
        distributor_id: page.ACCTS.find(({ id }) => id === entry.account)!.distributor_id,
        kind: entry.kind,
        sort,
        source: 'bank-sheet',
        active: true,
        employee_id: null,
        ...entry.person.data,
      }
    }),
  )
}

/** Hands over the ids of each lot as soon as it is written. */
export async function addPeople(entries: Entry[], written: (ids: string[]) => void): Promise<void> {
  for (const some of lots(await rowsOf(entries), 200)) {
    const { error } = await client.from('rn_account_employees').upsert(some, { ignoreDuplicates: true }).select('id')
    if (error) throw new Error(error.message)
    written(some.map(({ id }) => id))
  }
}
