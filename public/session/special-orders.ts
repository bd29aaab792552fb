// Parts that a store asks for and no van carries: the one way to ask for them, and to change or take back what still waits.
import type { Client, Row } from '../data/index.ts'
import { element, html, rnBackLayer } from '../theme/index.ts'
import { rnCanonRow, rnKeyOf, type CanonRow } from './canon.ts'

type Order = Row<'rn_special_orders'>

/** What a request's status is called, of whatever kind it is. */
export const RN_REQ_WORDS: Record<string, string> = {
  requested: 'waiting for approval',
  approved: 'approved',
  declined: 'declined',
  fulfilled: 'filled',
  revoked: 'approval revoked',
}

export interface SpecialOrderRequest {
  distributor_id: string
  account_id: string
  /** As typed. */
  part_no: string
  qty: number | string
  /** Whose request it is, also when an admin enters it. */
  requested_by: string
  description?: string | null
  needed_by?: string | null
  note?: string | null
  visit_id?: string | null
}

export type OpenOrder = Pick<Order, 'id' | 'part_no' | 'qty' | 'status' | 'visit_id' | 'requested_at'>

export interface Raised {
  ok: boolean
  row?: Order
  /** The catalogue's product, or null where it cannot place the part. */
  product?: CanonRow | null
  /** An open request that covers this one already. */
  dup?: OpenOrder
  /** Nothing answered. A request is never held on the device: it has to be asked for again. */
  offline?: true
  error?: string
}

const text = (typed: string | null | undefined): string | null => typed?.trim() || null

function refusal({ account_id, part_no, qty, requested_by }: SpecialOrderRequest): string | null {
  if (!account_id) return 'An account is needed.'
  if (!text(part_no)) return 'A part number is needed.'
  if (!(Number(qty) > 0)) return 'How many is needed, and it has to be more than none.'
  return requested_by ? null : 'Whose request this is has to be known.'
}

/** Answers every outcome, never throws. The page loads the catalogue's part numbers first. */
export async function rnRaiseSpecialOrder(client: Client, request: SpecialOrderRequest): Promise<Raised> {
  const why = refusal(request)
  if (why) return { ok: false, error: why }
  const { distributor_id, account_id, requested_by } = request
  const visit_id = request.visit_id || null
  const part_no = request.part_no.trim()
  const open = await client.from('rn_special_orders').select('id, part_no, qty, status, visit_id, requested_at')
    .eq('account_id', account_id).in('status', ['requested', 'approved'])
  if (!open.status) return { ok: false, offline: true }
  if (open.error) return { ok: false, error: open.error.message }
  const dup = open.data.find(order => rnKeyOf(order.part_no) === rnKeyOf(part_no) && order.visit_id === visit_id)
  if (dup) return { ok: false, dup }

  const product = rnCanonRow(part_no)
  const { status, error, data: row } = await client.from('rn_special_orders').insert({
    distributor_id, account_id, product_id: product?.id ?? null, part_no, description: text(request.description) ?? product?.description ?? null,
    qty: Number(request.qty), needed_by: request.needed_by || null, note: text(request.note), visit_id, requested_by,
  }).select().single()
  if (!status) return { ok: false, offline: true }
  return error ? { ok: false, error: error.message } : { ok: true, row, product }
}

interface Answer<Written> { status: number, error: { message: string } | null, data: Written[] | null }

export type Adjusted = { saved: Order } | { withdrawn: true } | null

/** Closes the dialog that shows. */
let cancel: (() => void) | null = null
rnBackLayer(() => !!cancel, () => cancel?.(), false)

/** Changes or withdraws a request that still waits; answers null when it was left as it is. */
export function rnEditSpecialOrder(
  client: Client, order: Pick<Order, 'id' | 'part_no' | 'description' | 'qty' | 'needed_by' | 'note' | 'account_name'>,
): Promise<Adjusted> {
  const dialog = element(html`<div id="rnSoEdit" class="modal on noprint" role="dialog" aria-modal="true" aria-labelledby="rnSoTitle">
    <form class="box" novalidate>
      <h2 id="rnSoTitle">Change special order</h2>
      <p class="sub"><b>${order.part_no}</b>${order.description && ` — ${order.description}`}${order.account_name && ` for ${order.account_name}`}.
        Waiting for approval, so it can still be changed. A different part is a new request: withdraw this one and ask again.</p>
      <div class="fields">
        <label class="f">How many <input name="qty" type="number" inputmode="decimal" min="0" step="any" value="${order.qty}"></label>
        <label class="f">Needed by <input name="needed" type="date" value="${order.needed_by}"></label>
        <label class="f wide">Note <input name="note" placeholder="anything the warehouse should know" value="${order.note}"></label>
      </div>
      <p class="msg" role="alert"></p>
      <div class="row">
        <button type="button" name="withdraw" class="btn danger">Withdraw request</button>
        <span class="spacer"></span>
        <button type="button" name="cancel" class="btn">Cancel</button>
        <button name="save" class="btn go">Save</button>
      </div>
    </form>
  </div>`)
  const form = dialog.querySelector('form')!
  const controls = [...form.elements] as (HTMLInputElement | HTMLButtonElement)[]
  const [qty, needed, note] = controls as [HTMLInputElement, HTMLInputElement, HTMLInputElement]
  const [withdraw, leave] = controls.slice(3) as [HTMLButtonElement, HTMLButtonElement]
  const say = (message: string) => { dialog.querySelector('.msg')!.textContent = message }
  const focusBefore = document.activeElement

  return new Promise(answer => {
    const close = (outcome: Adjusted) => {
      cancel = null
      dialog.remove()
      if (focusBefore instanceof HTMLElement) focusBefore.focus({ preventScroll: true })
      answer(outcome)
    }
    /** Holds the dialog still while a write is out, then closes it with the row that came back, or says why there is none. */
    const settle = async <Written>(write: PromiseLike<Answer<Written>>, done: (row: Written) => Adjusted, noSignal: string, noRow: string) => {
      say('')
      for (const control of controls) control.disabled = true
      const { status, error, data } = await write
      for (const control of controls) control.disabled = false
      if (data?.[0]) close(done(data[0]))
      else say(!status ? noSignal : error?.message ?? noRow)
    }
    cancel = () => { if (!leave.disabled) close(null) }
    leave.addEventListener('click', () => cancel?.())
    dialog.addEventListener('keydown', event => {
      if (event.key !== 'Escape') return
      event.stopPropagation()
      cancel?.()
    })
    form.addEventListener('submit', event => {
      event.preventDefault()
      if (!(Number(qty.value) > 0)) return say('How many has to be more than none. To take the request back, withdraw it.')
      void settle(
        client.from('rn_special_orders').update({ qty: Number(qty.value), needed_by: needed.value || null, note: text(note.value) })
          .eq('id', order.id).select(),
        saved => ({ saved }),
        'No signal — nothing was changed. Try again when you are back in signal.',
        'It could not be changed — it may have been decided meanwhile. Reload to see where it stands.')
    })
    let armed = false
    withdraw.addEventListener('click', () => {
      if (!armed) {
        armed = true
        withdraw.textContent = 'Tap again to withdraw'
        return
      }
      void settle(
        client.from('rn_special_orders').delete().eq('id', order.id).select('id'), () => ({ withdrawn: true }),
        'No signal — nothing was withdrawn.',
        'It could not be withdrawn — only the person who asked, before it is decided, or a distributor admin.')
    })
    document.body.append(dialog)
    qty.focus()
  })
}
