// Counts what belongs to an account, before somebody retires or deletes the account.
import { isLive } from '../../data/index.ts'
import { client } from '../../page/index.ts'
import { counted } from '../../theme/index.ts'

/** What belongs to an account, and would be lost or left behind without it. */
export interface Attachments {
  /** How many rows each table has for this account, in the order in which messages name them. */
  counts: Map<string, number>
  /** The numbers of documents that are neither drafts nor void. */
  committed: (string | null)[]
  /** What would be lost with the account and keeps it from being deleted, such as payments and open orders: how many rows, by table. */
  needed: [table: string, rows: number][]
  /** How much is not finished at the account: calls, unsigned documents, deliveries to come, and lent machines. */
  open: Record<'calls' | 'unsigned' | 'deliveries' | 'machines', number>
  /** How many people of the store can sign in. */
  logins: number
  /** A mark that changes with every write to a counted row. If it has changed since the person was asked, the account is not deleted. */
  mark: string
  /** How many presentations Servatra, the program that shares this database, has saved for the account. They are not deleted. */
  presentations: number
  /** How many activation records Servatra has for the account. They are not deleted. */
  accountApps: number
}

async function countRows(table: string, account: string, column = 'account_id'): Promise<number> {
  // To the compiler every table is `rn_payments`: they share the columns that are used here.
  const answer = await client
    .from(table as 'rn_payments')
    .select('*', { count: 'exact', head: true })
    .eq(column as 'account_id', account)
  if (!isLive(answer) || answer.count === null)
    throw new Error(answer.error?.message || `${table} could not be counted`)
  return answer.count
}

/** Reads what belongs to an account. Throws when that fails: without an answer nothing may be deleted. */
export async function attachedTo(id: string): Promise<Omit<Attachments, 'presentations' | 'accountApps'>> {
  const answer = await client.rpc('rn_account_attached', { p_id: id }, { get: true })
  if (!isLive(answer)) throw new Error(answer.error?.message ?? 'No signal')
  const { counts, ...rest } = answer.data as unknown as Omit<Attachments, 'counts'> & { counts: [string, number][] }
  return { ...rest, counts: new Map(counts.filter(([, n]) => n)) }
}

/** Reads what belongs to an account, also in Servatra, the program that shares this database. */
export async function accountAttachments(id: string): Promise<Attachments> {
  const [attached, presentations, accountApps] = await Promise.all([
    attachedTo(id),
    countRows('presentations', id, 'dealer_id').catch(() => 0),
    countRows('account_apps', id).catch(() => 0),
  ])
  return { ...attached, presentations, accountApps }
}

/** What messages call one row of a table. */
const tableNames: Record<string, string> = {
  rn_account_products: 'shelf line',
  rn_account_contacts: 'contact',
  rn_account_employees: 'employee',
  rn_account_spiff_columns: 'incentive column',
  rn_spiff_rates: 'token value',
  rn_payments: 'payment',
  rn_spiff_runs: 'incentive payout run',
  rn_account_equipment: 'machine',
  rn_equipment_agreements: 'loan agreement',
  rn_equipment_returns: 'return receipt',
  rn_shop_cpro: 'repair-order count',
}

/** A table's name as words for a message. Only a name that would say nothing to anybody is replaced. */
export const tableWords = (table: string): string =>
  table === 'rn_shop_cpro' ? 'repair-order counts' : table.replace('rn_', '').replaceAll('_', ' ')

/** Counts in words, such as "1 payment" and "2 special orders". A table that is missing in `tableNames` is called by its own name. */
export const countsInWords = (needed: Attachments['needed']): string[] =>
  needed.map(([table, n]) => counted(n, tableNames[table] ?? table.replace(/^rn_|s$/g, '').replaceAll('_', ' ')))

const onEquipmentCard = 'on this account’s Equipment card'
/** Where people can settle what keeps an account from being deleted: payments, open orders or machines, for instance. */
const whereToSettle: Record<string, string> = {
  rn_payments: 'in the check-in of their week',
  turned_in_sales: 'in the check-in of their week',
  signed_drafts: 'on the Invoices page',
  open_orders: 'on the Visits page',
  rn_spiff_runs: 'on this account’s Incentives card',
  rn_account_equipment: onEquipmentCard,
  rn_equipment_agreements: onEquipmentCard,
  rn_equipment_returns: onEquipmentCard,
}

/** Where people can settle what `needed` counts, such as "on the Visits page". Tables that are missing in `whereToSettle` hold requests. */
export const placesOf = (needed: Attachments['needed']): string =>
  [...new Set(needed.map(([table]) => whereToSettle[table] ?? 'under Requests on the home page'))].join(' and ')

/** Whether the page "Test data" can clear all rows that `needed` counts. */
export const areClearable = (needed: Attachments['needed']): boolean =>
  needed.every(([table]) =>
    ['rn_payments', 'rn_spiff_runs', 'signed_drafts', 'open_orders', 'turned_in_sales'].includes(table),
  )

/** What is not finished at an account, as counts in words: open calls, unsigned documents and lent machines, for instance. */
export const stillOpenWords = ({ open, needed }: Pick<Attachments, 'open' | 'needed'>): string[] => [
  ...[
    open.calls && counted(open.calls, 'call'),
    open.unsigned && counted(open.unsigned, 'unsigned document'),
    open.deliveries && counted(open.deliveries, 'delivery', 'deliveries'),
    open.machines && counted(open.machines, 'machine'),
  ].filter(item => typeof item === 'string'),
  ...countsInWords(needed.filter(([table]) => table === 'rn_special_orders')),
]
