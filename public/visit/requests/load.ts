// What has arrived for the store, and what this call has asked for.
import { isLive } from '../../data/index.ts'
import { client } from '../../page/index.ts'
import { keyOf } from '../catalogue.ts'
import { page, type Arrival, type SpecialOrder } from '../state.ts'

const nothing = { data: [], error: null, status: 200, statusText: '' }

const byPart = <T extends { part_no: string }>(rows: T[]): Map<string, T> =>
  new Map([...rows].reverse().map(row => [keyOf(row.part_no), row]))

/** On a document of this call that can still change. An arrival on another call's paper is billed there. */
async function stillHere(
  invoiced: Omit<Arrival, 'turndown'>[],
  visit: string | null,
): Promise<{ rows: typeof invoiced; error: string | null }> {
  const ids = invoiced.flatMap(({ invoice_id }) => invoice_id ?? [])
  if (!visit || !ids.length) return { rows: [], error: null }
  const { data, error } = await client
    .from('rn_invoices')
    .select('id')
    .in('id', ids)
    .eq('visit_id', visit)
    .neq('status', 'void')
    .is('signed_at', null)
    .not('signed_on_paper', 'is', true)
    .is('delivered_at', null)
  return {
    rows: invoiced.filter(({ invoice_id }) => data?.some(({ id }) => id === invoice_id)),
    error: error?.message ?? null,
  }
}

export interface Requests {
  arrived: Arrival[]
  requests: SpecialOrder[]
  error: string | null
}

export async function readRequests(account: string, visit: string | null): Promise<Requests> {
  const orders = () => client.from('rn_special_orders')
  const [filled, asked, turned] = await Promise.all([
    orders()
      .select('id, part_no, description, qty, status, fulfilled_at, invoiced_at, invoice_id')
      .eq('account_id', account)
      .eq('status', 'fulfilled')
      .is('refused_at', null)
      .order('fulfilled_at')
      .order('id'),
    visit
      ? orders()
          .select(
            'id, part_no, description, qty, status, requested_at, requested_by, raised_by, needed_by, note, account_name',
          )
          .eq('visit_id', visit)
          .order('requested_at', { ascending: false })
      : nothing,
    client
      .from('rn_special_order_turndowns')
      .select('special_order_id, status')
      .eq('account_id', account)
      .eq('status', 'requested'),
  ])
  const isSpent = ({ invoiced_at, invoice_id }: Omit<Arrival, 'turndown'>) => !!invoiced_at && !!invoice_id
  const waiting = filled.data?.filter(order => !isSpent(order)) ?? []
  const here = await stillHere(filled.data?.filter(isSpent) ?? [], visit)
  const failed = [filled, asked, turned].find(answer => !isLive(answer))
  return {
    arrived: [...waiting, ...here.rows].map(order => ({
      ...order,
      turndown: turned.data?.find(one => one.special_order_id === order.id) ?? null,
    })),
    requests: asked.data ?? [],
    error: failed ? (failed.error?.message ?? 'No signal.') : here.error,
  }
}

/** What is known stays while it can't be read: an arrived part that was left off the invoice would be ordered again. */
export function keepRequests({ arrived, requests, error }: Requests): void {
  page.REQS_ERROR = error
  if (!error) Object.assign(page, { ARRIVED: byPart(arrived), REQS: byPart(requests) })
}

export async function loadRequests(): Promise<void> {
  const { ACCOUNT: account, VISIT: visit } = page
  if (!account || !visit) return
  const requests = await readRequests(account.id, visit.id)
  if (page.VISIT === visit) keepRequests(requests)
}
