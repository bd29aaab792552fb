// Everything that belongs to an account: counted before it is deleted.
import { isLive, rnFetchAll } from '../../data/index.ts'
import { client } from '../../page/index.ts'

/** What goes with an account, in the order in which it is named. */
export const ACCOUNT_CHILDREN = [
  'rn_account_products',
  'rn_account_contacts',
  'rn_account_employees',
  'rn_account_spiff_columns',
  'rn_spiff_lines',
  'rn_spiff_runs',
  'rn_spiff_rates',
  'rn_account_equipment',
  'rn_equipment_returns',
  'rn_equipment_agreements',
  'rn_planned_calls',
  'rn_payments',
  'rn_account_settings',
] as const
type Child = (typeof ACCOUNT_CHILDREN)[number]

export interface Attachments {
  /** Documents that are neither drafts nor void. */
  committed: { document_no: string | null }[]
  documents: number
  visits: number
  /** People of the store who can sign in. */
  logins: number
  /** The sibling product's, which stay. */
  presentations: number
  accountApps: number
  counts: Record<Child, number>
}

/** Tables share the columns that are named here. */
const from = (table: string) => client.from(table as 'rn_payments')

export async function count(table: string, account: string, column = 'account_id'): Promise<number> {
  const answer = await from(table)
    .select('*', { count: 'exact', head: true })
    .eq(column as 'account_id', account)
  if (!isLive(answer) || answer.count === null)
    throw new Error(answer.error?.message || `${table} could not be counted`)
  return answer.count
}

/** Throws what could not be read: nothing may be deleted for want of an answer. */
export async function accountAttachments(id: string): Promise<Attachments> {
  const theirs = (table: string) =>
    count(table, id, table === 'account_apps' ? 'account_id' : 'dealer_id').catch(() => 0)
  const [documents, visits, logins, presentations, accountApps, ...counts] = await Promise.all([
    rnFetchAll(() => client.from('rn_invoices').select('id, status, document_no').eq('account_id', id)),
    count('rn_visits', id),
    count('profiles', id, 'dealer_id'),
    theirs('presentations'),
    theirs('account_apps'),
    ...ACCOUNT_CHILDREN.map(table => count(table, id)),
  ])
  if (!isLive(documents)) throw new Error(documents.error?.message ?? 'No signal')
  return {
    committed: documents.data.filter(({ status }) => status !== 'draft' && status !== 'void'),
    documents: documents.data.length,
    visits,
    logins,
    presentations,
    accountApps,
    counts: Object.fromEntries(ACCOUNT_CHILDREN.map((table, i) => [table, counts[i]!])) as Record<Child, number>,
  }
}
