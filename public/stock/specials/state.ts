// What the special-order card knows: the stores of this territory, what they asked for, and people's names.
import type { Row } from '../../data/index.ts'
import { tell } from '../../page/index.ts'
import { assign } from '../../theme/index.ts'

/** The document that bills a special order. */
type Paper = Pick<Row<'rn_invoices'>, 'document_no' | 'signed_at' | 'signed_on_paper' | 'delivered_at'>

/** A special order, with the present name of its store, the document that bills it, and the requests to turn it down. */
export type SpecialOrder = Row<'rn_special_orders'> & {
  accounts: { name: string }
  rn_invoices: Paper | null
  rn_special_order_turndowns: { status: string }[]
}

/** The territory's stores that are not retired, by id. */
export const SO_ACCTS = new Map<string, { name: string; distributor_id: string }>()
/** People's names, by id; null where there is none. */
export const SO_NAMES = new Map<string, string | null>()
/** The special orders, by id. */
export const SO_ROWS = new Map<string, SpecialOrder>()

/** What the person has chosen on the card with the special orders. */
export const so = {
  /** Whether finished orders are listed, too. */
  SO_SHOW_ALL: false,
}

/** Why the special orders (`list`) or the stores to choose from could not be read; '' if they were. */
const unread = { list: '', stores: '' }
/** Notes why the special orders or the stores could not be read, or '' if they were, and shows or removes the message about that. */
export function sayUnread(now: Partial<typeof unread>): void {
  const why = Object.values(assign(unread, now)).find(Boolean)
  tell('soUnread', why ? `Could not read the special orders: ${why}` : '')
}
