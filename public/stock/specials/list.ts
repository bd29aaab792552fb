// Every special order of the territory's stores, and what has become of it.
import { rnFetchAll } from '../../data/index.ts'
import { client, newest, tell, turnDown } from '../../page/index.ts'
import { isHanded, RN_REQ_WORDS, rnEditSpecialOrder, rnIsAdmin, rnToday } from '../../session/index.ts'
import { $, draw, html, type Markup } from '../../theme/index.ts'
import { tidy } from '../figures.ts'
import { isOemPart, keyOf } from '../parts.ts'
import { page } from '../state.ts'
import { sayUnread, SO_NAMES, SO_ROWS, so, type SpecialOrder } from './state.ts'

/** Reads the special orders, but not those of retired stores, and the names of the people who asked for them. */
async function read() {
  const { data: orders, error } = await rnFetchAll(() =>
    client
      .from('rn_special_orders')
      .select(
        `*, accounts!inner(name), rn_invoices(document_no, signed_at, signed_on_paper, delivered_at),
        rn_special_order_turndowns(status)`,
      )
      .eq('accounts.territory_id', page.TERR!.id)
      .is('accounts.archived_at', null)
      .order('requested_at', { ascending: false }),
  )
  // The ids of those who have requested or entered an order.
  const people = new Set(orders.flatMap(({ requested_by, raised_by }) => [requested_by, raised_by]))
  await Promise.all(
    [...people].map(async id => {
      if (!id || id === page.ME!.id || SO_NAMES.has(id)) return
      const { data, error } = await client.rpc('rn_person_name', { p_id: id })
      if (!error) SO_NAMES.set(id, data || null)
    }),
  )
  return { orders, error }
}

/** What the list calls a person. */
const nameOf = (id: string | null) => (id === page.ME!.id ? 'you' : (SO_NAMES.get(id ?? '') ?? '—'))

/** A day as 10/02/2026. */
const soDate = (date: string | null): string => date?.replace(/^(\d+)-(\d+)-(\d+)$/, '$2/$3/$1') ?? '—'

/** Whether the person who is signed in has requested or entered the order, or is an admin. */
const isMineToChange = ({ requested_by, raised_by }: SpecialOrder) =>
  [requested_by, raised_by].includes(page.ME!.id!) || rnIsAdmin(page.ME!.role)
/** Whether the person who is signed in can still change or withdraw the order. */
const soMayChange = (order: SpecialOrder): boolean => order.status === 'requested' && isMineToChange(order)

/** Whether somebody has turned the order down, and that waits for approval. */
const isAskedToClose = ({ rn_special_order_turndowns: asked }: SpecialOrder) =>
  asked.some(({ status }) => status === 'requested')
/**
 * Whether an order can be turned down in this list: it has arrived, and is on no document yet. If it is on one, the rep takes its line off that
 * document instead.
 */
const mayTurnDown = (order: SpecialOrder): boolean =>
  order.status === 'fulfilled' && !order.refused_at && !order.invoiced_at && !isAskedToClose(order)

/** What the list says after the status of an order: where its goods are, or that the store doesn't want them. */
function whereItIs(order: SpecialOrder): string {
  const { status, refused_at, invoiced_at, loaded_at, van_id, stock_order_id, rn_invoices: paper } = order
  if (status === 'approved') return stock_order_id ? ' · ordered from the supplier' : ''
  if (status !== 'fulfilled') return ''
  if (refused_at) return ' · turned down by the customer'
  if (isAskedToClose(order)) return ' · turned down, waiting for approval in Requests'
  if (invoiced_at)
    return paper && isHanded(paper) ? ' · signed for' : ` · on invoice ${paper?.document_no ?? ''}, not signed yet`
  const whose = rnIsAdmin(page.ME!.role) ? "the rep's" : 'your'
  if (van_id) return van_id === page.LOC?.id ? ` · on ${whose} van` : ' · on another van'
  return loaded_at ? ` · on ${whose} load ticket` : ' · in the warehouse, to deliver'
}

/** The color of each status, as a class. */
const tones: Record<string, string> = { requested: ' gold', approved: ' good', declined: ' bad', revoked: ' bad' }

function row(order: SpecialOrder): Markup {
  const {
    id,
    accounts: store,
    part_no,
    description,
    qty,
    needed_by,
    requested_at,
    visit_id,
    requested_by,
    raised_by,
    status,
  } = order
  return html`<tr>
    <td>${store.name}</td>
    <td><span class="mono">${part_no}</span>${description && html`<small>${description}</small>`}</td>
    <td class="n">${tidy(qty)}</td>
    <td class="below" data-label="by">${soDate(needed_by)}</td>
    <td class="asked">${soDate(rnToday(requested_at))}${visit_id && html`<small>from a call</small>`}</td>
    <td class="asked">${nameOf(requested_by)}${raised_by && raised_by !== requested_by && html`<small>entered by ${nameOf(raised_by)}</small>`}</td>
    <td class="below"><span class="pill${tones[status]}">${RN_REQ_WORDS[status] ?? status}</span>${whereItIs(order)}${
      soMayChange(order) &&
      html`
      <button type="button" class="btn sm" value="${id}"
        title="Change how many, when it is needed, or the note -- or withdraw it -- while it waits for approval">Change…</button>`
    }${
      mayTurnDown(order) &&
      html`
      <button type="button" class="btn sm" value="${id}" title="The customer does not want it: the order closes once approved">Turn down…</button>`
    }</td></tr>`
}

/** Reads and draws the list of special orders. */
export const renderSpecialOrders = newest(read, ({ orders, error }) => {
  sayUnread({ list: error?.message ?? '' })
  if (error) return false
  SO_ROWS.clear()
  for (const order of orders) SO_ROWS.set(order.id, order)
  // A special order that has arrived is finished once the store has signed for the goods, has got them, or has turned them down.
  const isDone = ({ refused_at, rn_invoices: paper }: SpecialOrder) => !!refused_at || (!!paper && isHanded(paper))
  const isOpen = (order: SpecialOrder) =>
    ['requested', 'approved'].includes(order.status) || (order.status === 'fulfilled' && !isDone(order))
  const open = orders.filter(isOpen)
  const finished = orders.filter(order => !isOpen(order))
  const shown = so.SO_SHOW_ALL ? [...open, ...finished] : open
  $('soHead').textContent = `Special orders${open.length ? ` · ${open.length} open` : ''}`
  $('soAll').textContent = so.SO_SHOW_ALL
    ? 'Show only what is outstanding'
    : `Show finished and declined too${finished.length ? ` (${finished.length})` : ''}`
  $('soAllLine').hidden = !finished.length && !so.SO_SHOW_ALL
  $('soEmpty').hidden = shown.length > 0
  $('soEmpty').textContent = orders.length
    ? 'Nothing outstanding — every special order here has been signed for, declined or taken back.'
    : 'Nothing has been asked for on this territory yet.'
  $('soTable').hidden = !shown.length
  draw($('soRows'), html`${shown.map(order => row(order))}`)
  return true
})

/**
 * Whether the call of a withdrawn request still orders the part, so that it would be requested again, and the part can be taken off there. It can't once
 * somebody else relies on the delivery for such parts.
 */
async function canTakeOffCall({ visit_id, part_no }: SpecialOrder): Promise<boolean> {
  if (!visit_id) return false
  const [owes, fixed] = await Promise.all([
    client.rpc('rn_call_owes', { p_visit: visit_id }, { get: true }),
    client
      .from('rn_invoices')
      .select('id')
      .eq('visit_id', visit_id)
      .eq('kind', isOemPart(part_no) ? 'oem' : 'product')
      .neq('status', 'void')
      .not('ordered_at', 'is', null)
      .or(
        `pulled_by.neq.${page.ME!.id},signed_at.not.is.null,warehouse_confirmed_at.not.is.null,delivered_at.not.is.null`,
      ),
  ])
  const owed = (owes.data ?? []) as { part_no: string }[]
  return owed.some(one => keyOf(one.part_no) === keyOf(part_no)) && fixed.data?.length === 0
}

async function changeOrder(order: SpecialOrder): Promise<void> {
  const outcome = await rnEditSpecialOrder(client, {
    ...order,
    account_name: order.accounts.name,
  })
  if (!outcome) return
  const [isOnCall] = await Promise.all(['withdrawn' in outcome && canTakeOffCall(order), renderSpecialOrders()])
  tell(
    'soMsg',
    'withdrawn' in outcome
      ? `Withdrawn — the request for ${order.part_no} is gone.${isOnCall ? ` Its visit still orders ${order.part_no}: take it off there, too, or it is requested again.` : ''}`
      : `Changed — ${tidy(outcome.saved.qty)} × ${order.part_no}, still waiting for approval.`,
    'ok',
  )
}

/** Requests that an order be closed whose store doesn't want the goods any more. */
async function askTurnDown({ id, part_no, qty, account_id, distributor_id, accounts }: SpecialOrder): Promise<void> {
  const turndown = await turnDown({ ids: [id], part_no, qty, account_id, distributor_id }, page.ME!.id!)
  if (!turndown) return
  await renderSpecialOrders()
  const what = `${tidy(qty)} × ${part_no} for ${accounts.name}`
  tell(
    'soMsg',
    turndown.status === 'approved'
      ? `Turned down — ${what} is closed.`
      : `Turn-down asked — ${what} closes when it is approved in Requests.`,
    'ok',
  )
}

export function wireList(): void {
  $('soAll').addEventListener('click', event => {
    event.preventDefault()
    so.SO_SHOW_ALL = !so.SO_SHOW_ALL
    void renderSpecialOrders()
  })
  $('soRows').addEventListener('click', event => {
    const order = SO_ROWS.get((event.target as Element).closest('button')?.value ?? '')
    if (order) void (order.status === 'requested' ? changeOrder : askTurnDown)(order)
  })
}
