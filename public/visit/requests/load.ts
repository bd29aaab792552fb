// Reads which special orders have arrived for the store, and which ones this call has requested.
import { isLive } from '../../data/index.ts'
import { client } from '../../page/index.ts'
import { isHanded } from '../../session/index.ts'
import { assign } from '../../theme/index.ts'
import { isSpecial, keyOf } from '../catalogue.ts'
import { markSheetSaved, sheetChanged } from '../draft.ts'
import { page, type Arrival, type SpecialOrder } from '../state.ts'
import { takeOffUnwanted } from './fill.ts'
import { isTurnDownApproved, wasTurnedDownSince } from './arrivals.ts'

/** The first row of each part, by the part's key. */
const byPart = <T extends { part_no: string }>(rows: T[]): Map<string, T> =>
  new Map([...rows].reverse().map(row => [keyOf(row.part_no), row]))

/** The special orders that matter to one call of a store. */
interface Requests {
  /** Special orders that have arrived for the store, also those that another call has billed. */
  arrived: Arrival[]
  /** Special orders that this call has requested, latest first. */
  requests: SpecialOrder[]
  /** The units that this call has requested. A declined request counts as infinitely many, so that the part isn't requested again. */
  asked: Pick<SpecialOrder, 'id' | 'part_no' | 'qty'>[]
  /** When the store last turned a special order down, by the database's clock. `NEVER` if it hasn't; null when that could not be read. */
  lastTurndown: string | null
  /** Why the server did not tell the special orders; null when it did. */
  error: string | null
}

/** Stands for the time of the last turn-down at a store that has never turned anything down. */
const NEVER = '1970-01-01T00:00:00Z'

/** Reads a store's special orders for one of its calls. `visit`: the call's id; null for a new one. */
export async function readRequests(account: string, visit: string | null): Promise<Requests> {
  const query = client
    .from('rn_special_orders')
    .select(
      `id, part_no, description, qty, status, requested_at, requested_by, raised_by, needed_by, note, account_name, visit_id, fulfilled_at,
      refused_at, loaded_at, van_id, invoice_id, invoiced_at, rn_invoices(visit_id, status, signed_at, signed_on_paper, delivered_at),
      rn_special_order_turndowns(status, requested_at)`,
    )
    .eq('account_id', account)
    .in('rn_special_order_turndowns.status', ['requested', 'approved'])
    .order('fulfilled_at')
    .order('id')
  const answer = await (visit ? query.or(`status.eq.fulfilled,visit_id.eq.${visit}`) : query.eq('status', 'fulfilled'))
  const arrived = (answer.data ?? []).filter(
    ({ status, refused_at, rn_special_order_turndowns: turndowns }) =>
      status === 'fulfilled' && (!refused_at || turndowns.length),
  )
  const turndownTimes = answer.data?.flatMap(order =>
    order.rn_special_order_turndowns.map(({ requested_at }) => requested_at),
  )
  // What this call has requested.
  const own = (answer.data ?? []).filter(({ visit_id, refused_at }) => visit && visit_id === visit && !refused_at)
  return {
    arrived: arrived.map(({ rn_invoices: doc, rn_special_order_turndowns: turndowns, invoiced_at, ...order }) => {
      const isElsewhere = !!doc && doc.visit_id !== visit
      return {
        ...order,
        invoice_id: isElsewhere ? null : order.invoice_id,
        isHanded: !!doc && !isElsewhere && isHanded(doc),
        billedElsewhere: isElsewhere ? invoiced_at : null,
        turndown: turndowns[0] ?? null,
      }
    }),
    requests: own.sort((a, b) => b.requested_at.localeCompare(a.requested_at)),
    asked: own.map(({ id, part_no, qty, status }) => ({
      id,
      part_no,
      qty: ['declined', 'revoked'].includes(status) ? Infinity : qty,
    })),
    lastTurndown: turndownTimes ? (turndownTimes.sort().at(-1) ?? NEVER) : null,
    error: isLive(answer) ? null : (answer.error?.message ?? 'No signal.'),
  }
}

/**
 * Whether an arrived special order matters to the open call. If another call has billed the goods, it matters only to a finished call that was last
 * saved before that: new paper for that call would request the goods again.
 */
const concernsCall = (one: Arrival): boolean =>
  !one.billedElsewhere ||
  (page.READONLY && isSpecial(one) && Date.parse(one.billedElsewhere) > Date.parse(page.VISIT!.updated_at!))

/**
 * Puts the store's special orders onto `page`. If they could not be read, the arrivals that `page` knows stay. Without them, an arrived part would be
 * left off the invoice and requested again. Only what the store has turned down is taken from the device's copy.
 */
export function keepRequests({ arrived, requests, asked, lastTurndown, error }: Requests): void {
  page.REQS_ERROR = error
  page.HEARD_UNTIL = lastTurndown ?? page.HEARD_UNTIL
  const known = new Set(page.ARRIVED.map(({ id }) => id))
  // Approved turn-downs are left out, except those that the call's last save didn't know of, and those that this page lists already.
  const mentioned = arrived.filter(
    one => concernsCall(one) && (!isTurnDownApproved(one) || wasTurnedDownSince(one) || known.has(one.id)),
  )
  if (!error) return void assign(page, { ARRIVED: mentioned, REQS: byPart(requests), ASKED: asked })
  // The special orders that the store has turned down, by their ids.
  const unwanted = new Map(mentioned.flatMap(one => (one.turndown ? [[one.id, one]] : [])))
  page.ARRIVED = [...page.ARRIVED.filter(({ id }) => !unwanted.has(id)), ...unwanted.values()]
}

/** Reads the special orders of the open store again, and takes goods off the order that the store has turned down meanwhile. */
export async function loadRequests(): Promise<void> {
  const { ACCOUNT: account, VISIT: visit } = page
  if (!account || !visit) return
  const specialOrders = await readRequests(account.id, visit.id)
  if (page.VISIT !== visit) return
  // For each arrived special order that the page knew, by its id: whether the store still wanted it, as far as the page knew.
  const wanted = new Map(page.ARRIVED.map(({ id, turndown }) => [id, !turndown]))
  keepRequests(specialOrders)
  if (page.READONLY) return
  // Goods that come off the order here are no change by the rep. So if nothing was unsaved before, the sheet still counts as saved.
  const isSaved = !sheetChanged()
  // If the special orders could not be read when the call was opened, the page didn't know them. Then those come off that were turned down since the
  // call was saved.
  takeOffUnwanted(page.ARRIVED.filter(one => one.turndown && (wanted.get(one.id) ?? wasTurnedDownSince(one))))
  if (isSaved) markSheetSaved()
}
