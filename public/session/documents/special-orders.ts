// Special orders: asks the distributor for parts that no van carries, and changes or withdraws requests that still wait.
import { amendRow, noAnswer, sayValueNow, type Client, type Row } from '../../data/index.ts'
import { html } from '../../theme/index.ts'
import { numberIn } from '../figures.ts'
import { rnCanonRow, rnKeyOf, type CanonRow } from '../parts/canon.ts'
import { openDialog, timeLimit } from '../dialogs/overlay.ts'

type Order = Row<'rn_special_orders'>

/** What the status of a request is called, for requests of every kind. */
export const RN_REQ_WORDS: Record<string, string> = {
  requested: 'waiting for approval',
  approved: 'approved',
  declined: 'declined',
  fulfilled: 'filled',
  revoked: 'approval revoked',
}

/** What `rnRaiseSpecialOrder` needs to request a special order. */
export interface SpecialOrderRequest {
  distributor_id: string
  account_id: string
  /** The part number as somebody has typed it. */
  part_no: string
  qty: number | string
  /** The id of the person whose request it is. An admin may enter it for them. */
  requested_by: string
  description?: string | null
  /** The day by which the store needs the part. */
  needed_by?: string | null
  note?: string | null
  /** The id of the call that the request belongs to, if there is one. */
  visit_id?: string | null
}

/** A special order that waits for approval, or is approved and hasn't been filled. */
export type OpenOrder = Pick<Order, 'id' | 'part_no' | 'qty' | 'status' | 'visit_id' | 'requested_at'>

export interface SpecialOrderAnswer {
  ok: boolean
  /** The request as it is on file now. */
  row?: Order
  /** The product that the part number means; null if the catalogue has none, or several that it could be. */
  product?: CanonRow | null
  /** The store's open special order of the same part for the same call. If there is one, nothing more is requested, whatever its quantity. */
  dup?: OpenOrder
  /** True if the backend didn't answer. The device never holds such a request, so the person has to make it again. */
  offline?: true
  error?: string
}

const textOrNull = (typed: string | null | undefined): string | null => typed?.trim() || null

/** What to say of a quantity of a million or more: somebody has scanned a part number into the wrong box. Null for any other quantity. */
const quantityProblem = (qty: number | string): string | null =>
  Number(qty) >= 1_000_000 ? `${qty} on one order? Check the quantity.` : null

function requestProblem({ account_id, part_no, qty, requested_by }: SpecialOrderRequest): string | null {
  if (!account_id) return 'An account is needed.'
  if (!textOrNull(part_no)) return 'A part number is needed.'
  if (!(Number(qty) > 0)) return 'How many is needed, and it has to be more than none.'
  return quantityProblem(qty) ?? (requested_by ? null : 'Whose request this is has to be known.')
}

/** Requests a special order. Never throws: a failure is part of the answer. The page has to load the catalogue first, to know the part numbers. */
export async function rnRaiseSpecialOrder(client: Client, request: SpecialOrderRequest): Promise<SpecialOrderAnswer> {
  const why = requestProblem(request)
  if (why) return { ok: false, error: why }
  const { distributor_id, account_id, requested_by } = request
  const visit_id = request.visit_id || null
  const part_no = request.part_no.trim()
  /** The store's open special orders. */
  const open = await client
    .from('rn_special_orders')
    .select('id, part_no, qty, status, visit_id, requested_at')
    .eq('account_id', account_id)
    .in('status', ['requested', 'approved'])
    .abortSignal(timeLimit())
  if (!open.status) return { ok: false, offline: true }
  if (open.error) return { ok: false, error: open.error.message }
  /** An open order of the same part for the same call. */
  const dup = open.data.find(order => rnKeyOf(order.part_no) === rnKeyOf(part_no) && order.visit_id === visit_id)
  if (dup) return { ok: false, dup }

  const product = rnCanonRow(part_no)
  const id = crypto.randomUUID()
  const ordersTable = () => client.from('rn_special_orders')
  const insertAnswer = await ordersTable()
    .insert({
      id,
      distributor_id,
      account_id,
      product_id: product?.id ?? null,
      part_no,
      description: textOrNull(request.description) ?? product?.description ?? null,
      qty: Number(request.qty),
      needed_by: request.needed_by || null,
      note: textOrNull(request.note),
      visit_id,
      requested_by,
    })
    .select()
    .abortSignal(timeLimit())
    .single()
  // Browsers send a request again by themselves when its connection breaks. If the id is taken then, the first request has landed, and its row is
  // read.
  const {
    status,
    error,
    data: row,
  } = insertAnswer.error?.code === '23505'
    ? await ordersTable().select().eq('id', id).abortSignal(timeLimit()).single()
    : insertAnswer
  if (!status) return { ok: false, offline: true }
  return error ? { ok: false, error: error.message } : { ok: true, row, product }
}

/** What columns are called in the message that somebody else has changed them. */
const labels: Record<string, string> = { qty: 'How many', needed_by: 'Needed by', note: 'The note' }

/** What became of a requested special order in the dialog that changes it; null if it was left as it is. */
export type EditedOrder = { saved: Pick<Order, 'qty' | 'needed_by' | 'note'> } | { withdrawn: true } | null

/** A request that nobody has approved or declined yet. */
type WaitingRequest = Pick<Order, 'id' | 'part_no' | 'description' | 'qty' | 'needed_by' | 'note' | 'account_name'>

/** Changes or withdraws a request that still waits; answers null when it was left as it is. */
export function rnEditSpecialOrder(
  client: Client,
  { id, part_no, description, account_name, ...order }: WaitingRequest,
): Promise<EditedOrder> {
  const dialog = openDialog<EditedOrder>('rnSoEdit', {
    title: 'Change special order',
    result: null,
    content: html`
      <p class="sub"><b>${part_no}</b>${description && ` — ${description}`}${account_name && ` for ${account_name}`}.
        Waiting for approval, so it can still be changed. A different part is a new request: withdraw this one and ask again.</p>
      <div class="fields">
        <label class="f">How many <input name="qty" data-number inputmode="decimal" min="0" value="${order.qty}"></label>
        <label class="f">Needed by <input name="needed" type="date" value="${order.needed_by}"></label>
        <label class="f wide">Note <input name="note" placeholder="anything the warehouse should know" value="${order.note}"></label>
      </div>`,
    buttons: html`<button type="button" name="withdraw" class="btn danger">Withdraw request</button><span class="spacer"></span>
      <button type="button" name="cancel" class="btn">Cancel</button><button type="button" name="save" class="btn go">Save</button>`,
  })
  const { part, say, whileSaving } = dialog
  const ordersTable = () => client.from('rn_special_orders')
  /** Closes the dialog with this outcome. */
  const done = (outcome: EditedOrder) => {
    dialog.result = outcome
    dialog.close()
  }

  async function save(): Promise<void> {
    const qty = numberIn(part('qty').value)
    if (!qty || qty < 0) return say('How many has to be more than none. To take the request back, withdraw it.')
    const qtyProblem = quantityProblem(qty)
    if (qtyProblem) return say(qtyProblem)
    say('')
    const row = {
      key: { id, status: 'requested' },
      now: { qty, needed_by: part('needed').value || null, note: textOrNull(part('note').value) },
      known: order,
    }
    const { status, error, data } = await whileSaving(() =>
      amendRow(client, 'rn_special_orders', row, (field, stands) => sayValueNow(labels[field]!, stands)),
    )
    if (data?.[0]) return done({ saved: data[0] })
    say(
      !status
        ? noAnswer()
        : (error?.message ??
            'It could not be changed — it may have been decided meanwhile. Reload to see where it stands.'),
    )
  }

  /** Whether “Withdraw request” was pressed once. The second press withdraws the request. */
  let isConfirming = false
  async function withdraw(): Promise<void> {
    if (!isConfirming) {
      isConfirming = true
      part('withdraw').textContent = 'Tap again to withdraw'
      return
    }
    say('')
    const { status, error, gone } = await whileSaving(async () => {
      // oxlint-disable-next-line fieldhand/one-way -- withdraws a request
      const taken = await ordersTable()
        .delete()
        .match({ id, status: 'requested' })
        .select('id')
        .abortSignal(timeLimit())
      if (taken.error || taken.data.length) return { ...taken, gone: !taken.error }
      // An earlier tap may have withdrawn the request already, with its answer lost.
      const left = await ordersTable().select('id').eq('id', id).abortSignal(timeLimit())
      return { ...left, gone: left.data?.length === 0 }
    })
    if (gone) return done({ withdrawn: true })
    say(
      !status
        ? noAnswer()
        : (error?.message ??
            'It could not be withdrawn — it may have been decided meanwhile. Reload to see where it stands.'),
    )
  }

  part('save').addEventListener('click', () => void save())
  part('withdraw').addEventListener('click', () => void withdraw())
  part('qty').focus()
  return dialog.closed
}
