// What has arrived for the store, and what this call has asked for.
import { isLive, type Row } from '../../data/index.ts'
import { client } from '../../page/index.ts'
import { isHanded } from '../../session/index.ts'
import { assign } from '../../theme/index.ts'
import { keyOf } from '../catalogue.ts'
import { page, type Arrival, type SpecialOrder } from '../state.ts'

const byPart = <T extends { part_no: string }>(rows: T[]): Map<string, T> =>
  new Map([...rows].reverse().map(row => [keyOf(row.part_no), row]))

type Billed = Pick<Row<'rn_invoices'>, 'visit_id' | 'status' | 'signed_at' | 'signed_on_paper' | 'delivered_at'>

/** On a document of this call that can still change. An arrival on another call's paper is billed there. */
const isStillHere = (doc: Billed | null, visit: string | null): boolean =>
  !!doc && !!visit && doc.visit_id === visit && doc.status !== 'void' && !isHanded(doc)

interface Requests {
  arrived: Arrival[]
  requests: SpecialOrder[]
  asked: Map<string, number>
  error: string | null
}

export async function readRequests(account: string, visit: string | null): Promise<Requests> {
  const orders = client
    .from('rn_special_orders')
    .select(
      `id, part_no, description, qty, status, requested_at, requested_by, raised_by, needed_by, note, account_name, visit_id, fulfilled_at,
      refused_at, invoiced_at, invoice_id, rn_invoices(visit_id, status, signed_at, signed_on_paper, delivered_at)`,
    )
    .eq('account_id', account)
    .order('fulfilled_at')
    .order('id')
  const [all, turned] = await Promise.all([
    visit ? orders.or(`status.eq.fulfilled,visit_id.eq.${visit}`) : orders.eq('status', 'fulfilled'),
    client
      .from('rn_special_order_turndowns')
      .select('special_order_id, status')
      .eq('account_id', account)
      .eq('status', 'requested'),
  ])
  const failed = [all, turned].find(answer => !isLive(answer))
  const arrived = (all.data ?? []).filter(
    ({ status, refused_at, invoiced_at, invoice_id, rn_invoices: doc }) =>
      status === 'fulfilled' && !refused_at && (!invoiced_at || !invoice_id || isStillHere(doc, visit)),
  )
  // What is still to be billed comes before what is on this call's paper.
  arrived.sort((a, b) => Number(!!a.invoice_id) - Number(!!b.invoice_id))
  const own = (all.data ?? []).filter(({ visit_id }) => visit && visit_id === visit)
  const asked = new Map<string, number>()
  for (const { part_no, qty, status, rn_invoices: doc } of own) {
    // What has come and gone out with this call is billed on it.
    if (doc?.visit_id === visit) continue
    const isOff = ['declined', 'revoked'].includes(status)
    asked.set(keyOf(part_no), (asked.get(keyOf(part_no)) ?? 0) + (isOff ? Infinity : Number(qty)))
  }
  return {
    arrived: arrived.map(order => ({
      ...order,
      turndown: turned.data?.find(one => one.special_order_id === order.id) ?? null,
    })),
    requests: own.sort((a, b) => b.requested_at.localeCompare(a.requested_at)),
    asked,
    error: failed ? (failed.error?.message ?? 'No signal.') : null,
  }
}

/** What is known stays while it can't be read: an arrived part that was left off the invoice would be ordered again. */
export function keepRequests({ arrived, requests, asked, error }: Requests): void {
  page.REQS_ERROR = error
  if (!error) assign(page, { ARRIVED: byPart(arrived), REQS: byPart(requests), ASKED: asked })
}

export async function loadRequests(): Promise<void> {
  const { ACCOUNT: account, VISIT: visit } = page
  if (!account || !visit) return
  const requests = await readRequests(account.id, visit.id)
  if (page.VISIT === visit) keepRequests(requests)
}
