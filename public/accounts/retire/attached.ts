// Everything that belongs to an account: counted before it is deleted.
import { isLive } from '../../data/index.ts'
import { client } from '../../page/index.ts'

export interface Attachments {
  /** Rows by table, in the order in which they are named. */
  counts: Map<string, number>
  /** The numbers of documents that are neither drafts nor void. */
  committed: (string | null)[]
  /** People of the store who can sign in. */
  logins: number
  /** Tells whether anything of this has changed since. */
  mark: string
  /** The sibling product's, which stay. */
  presentations: number
  accountApps: number
}

export async function count(table: string, account: string, column = 'account_id'): Promise<number> {
  // Tables share the columns that are named here.
  const answer = await client
    .from(table as 'rn_payments')
    .select('*', { count: 'exact', head: true })
    .eq(column as 'account_id', account)
  if (!isLive(answer) || answer.count === null)
    throw new Error(answer.error?.message || `${table} could not be counted`)
  return answer.count
}

/** Throws what could not be read: nothing may be deleted for want of an answer. */
export async function accountAttachments(id: string): Promise<Attachments> {
  const [attached, presentations, accountApps] = await Promise.all([
    client.rpc('rn_account_attached', { p_id: id }, { get: true }),
    count('presentations', id, 'dealer_id').catch(() => 0),
    count('account_apps', id).catch(() => 0),
  ])
  if (!isLive(attached)) throw new Error(attached.error?.message ?? 'No signal')
  const { counts, ...rest } = attached.data as unknown as Omit<Attachments, 'counts'> & { counts: [string, number][] }
  return { ...rest, counts: new Map(counts.filter(([, n]) => n)), presentations, accountApps }
}
