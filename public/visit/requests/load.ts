// What has arrived for the store, and what this call has asked for.
import { isLive } from '../../data/index.ts'
import { client } from '../../page/index.ts'
import { isHanded } from '../../session/index.ts'
import { assign } from '../../theme/index.ts'
import { keyOf } from '../catalogue.ts'
import { page, type Arrival, type SpecialOrder } from '../state.ts'

const byPart = <T extends { part_no: string }>(rows: T[]): Map<string, T> =>
  new Map([...rows].reverse().map(row => [keyOf(row.part_no), row]))

interface Requests {
  arrived: Arrival[]
  requests: SpecialOrder[]
  asked: Pick<SpecialOrder, 'id' | 'part_no' | 'qty'>[]
  error: string | null
}

export async function readRequests(account: string, visit: string | null): Promise<Requests> {
  const orders = client
    .from('rn_special_orders')
    .select(
      `id, part_no, description, qty, status, requested_at, requested_by, raised_by, needed_by, note, account_name, visit_id, fulfilled_at,
      refused_at, loaded_at, van_id, invoice_id, rn_invoices(visit_id, status, signed_at, signed_on_paper, delivered_at),
      rn_special_order_turndowns(status)`,
    )
    .eq('account_id', account)
    .eq('rn_special_order_turndowns.status', 'requested')
    .order('fulfilled_at')
    .order('id')
  const all = await (visit ? orders.or(`status.eq.fulfilled,visit_id.eq.${visit}`) : orders.eq('status', 'fulfilled'))
  // An arrival on another call's paper is billed there.
  const arrived = (all.data ?? []).filter(
    ({ status, refused_at, rn_invoices: doc }) =>
      status === 'fulfilled' && !refused_at && (!doc || doc.visit_id === visit),
  )
  const own = (all.data ?? []).filter(({ visit_id }) => visit && visit_id === visit)
  return {
    arrived: arrived.map(({ rn_invoices: doc, rn_special_order_turndowns: turndowns, ...order }) => ({
      ...order,
      isHanded: !!doc && isHanded(doc),
      turndown: turndowns[0] ?? null,
    })),
    requests: own.sort((a, b) => b.requested_at.localeCompare(a.requested_at)),
    asked: own.map(({ id, part_no, qty, status }) => ({
      id,
      part_no,
      qty: ['declined', 'revoked'].includes(status) ? Infinity : qty,
    })),
    error: isLive(all) ? null : (all.error?.message ?? 'No signal.'),
  }
}

/** What is known stays while it can't be read: an arrived part that was left off the invoice would be ordered again. */
export function keepRequests({ arrived, requests, asked, error }: Requests): void {
  page.REQS_ERROR = error
  if (!error) assign(page, { ARRIVED: arrived, REQS: byPart(requests), ASKED: asked })
}

export async function loadRequests(): Promise<void> {
  const { ACCOUNT: account, VISIT: visit } = page
  if (!account || !visit) return
  const requests = await readRequests(account.id, visit.id)
  if (page.VISIT === visit) keepRequests(requests)
}
