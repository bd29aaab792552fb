// Money that a store hands over without a document: recorded for the check-in sheet of its week, with a receipt on the spot.
import { whyNot } from '../../data/index.ts'
import type { Client, Insert, Row } from '../../data/index.ts'
import { device, html, type Markup } from '../../theme/index.ts'
import { rnBookedWeek, rnToday } from '../dates/dates.ts'
import { numberIn, toCents, usDay } from '../figures.ts'
import { openDialog, timeLimit } from '../dialogs/overlay.ts'
import { PAY_WAYS, payOptions, type PayWay } from './pay-ways.ts'
import { giveReceipt } from './receipt.ts'

export interface PaymentOptions {
  accountId: string
  accountName?: string | null
  distributorId: string
  /** The id of the store's territory. */
  territoryId?: string | null
  /** The id of the person who records the payment. */
  receivedBy: string
  receivedByName?: string | null
  /** The week of the check-in sheet on which the rep turns the money in, named by its last day. Without it, the current week. */
  week?: string | null
  /** When the money was handed over, as words: “on this call”. */
  from?: string
}

/** The payment that was recorded. `how`: the way to pay. */
export interface PaymentResult {
  amount: number
  how: PayWay
  /** The number of the check, for instance; empty without one. */
  ref: string
  /** The week of the check-in sheet that has the payment, named by its last day. */
  week: string
  /** What the money is for, as it was typed. */
  applied: string
}

type Payment = Row<'rn_payments'>

const unansweredKey = (accountId: string) => `rn.unanswered.payment.${accountId}`

/**
 * The id of a payment whose answer was lost, so that it may be on file. The device keeps the id after the form is closed. Until it is known what
 * became of the payment, the store's next one uses the same id, and the money isn't recorded twice.
 */
export const rnUnansweredPayment = (accountId: string): string | null => device.read(unansweredKey(accountId))

/** Notes that a payment is on file. The store's next one gets an id of its own. */
export function rnNotePayment({ id, account_id }: Pick<Payment, 'id' | 'account_id'>): void {
  if (rnUnansweredPayment(account_id) === id) device.remove(unansweredKey(account_id))
}

/** Puts a payment on file. If its id is there already, an earlier try went through, and the answer is what that try has recorded. */
export async function rnRecordPayment(client: Client, payment: Insert<'rn_payments'> & { id: string }) {
  device.write(unansweredKey(payment.account_id), payment.id)
  const written = await client.from('rn_payments').insert(payment).select().abortSignal(timeLimit()).single()
  const isEarlier = written.error?.code === '23505'
  const answer = isEarlier
    ? await client.from('rn_payments').select().eq('id', payment.id).abortSignal(timeLimit()).single()
    : written
  if (answer.data) rnNotePayment(answer.data)
  return { ...answer, isEarlier }
}

/** What the dialog contains: an explanation and the boxes. */
const form = ({ accountName, from = 'on this call' }: PaymentOptions, week: string | null): Markup => html`
  <p class="sub">Money ${accountName || 'the account'} handed over ${from} that is not against a document.
    It lands on the check-in sheet ${week ? `for the week ending ${usDay(week)}` : 'of its week'}, or on the next one if that is turned in.</p>
  <div class="fields">
    <label class="f">Amount <input name="amount" data-number inputmode="decimal" min="0.01" step="0.01" placeholder="0.00"></label>
    <label class="f">Paid by <select name="method">${payOptions()}</select></label>
    <label class="f wide"><span></span> <input name="reference" autocomplete="off"></label>
    <label class="f wide"><span>Applying to <i>(optional)</i></span>
      <input name="applied" autocomplete="off" placeholder="e.g. invoice RNTEST-000154, or the oldest balance"></label>
  </div>`

/** Opens the dialog for money that a store hands over without a document. Answers the payment that was recorded, or null. */
export function rnRoaDialog(client: Client, options: PaymentOptions): Promise<PaymentResult | null> {
  const { accountId, distributorId, territoryId, receivedBy } = options
  const week = options.week || rnBookedWeek()
  const earlierId = rnUnansweredPayment(accountId)
  /** The id under which the next payment is recorded. */
  let id = earlierId ?? crypto.randomUUID()
  const dialog = openDialog<PaymentResult | null>('rnRoa', {
    title: 'Payment on account',
    result: null,
    content: form(options, week),
    buttons: html`<button type="button" class="btn" name="cancel">Cancel</button><button type="button" class="btn go" name="record">Record</button>`,
  })
  const { part, say } = dialog
  /** The form's boxes. `applied`: what the payment is for. */
  const [amount, method, reference, applied] = [
    part('amount'),
    part<HTMLSelectElement>('method'),
    part('reference'),
    part('applied'),
  ]

  /** Labels the box for the reference by the chosen way to pay, for instance “Check number”. */
  function nameReference(): void {
    const { label, hint } = PAY_WAYS[method.value as PayWay]
    reference.previousElementSibling!.textContent = label
    reference.placeholder = method.value === 'check' ? 'check number, if a check' : hint
  }

  /** Notes that the payment is on file. The next one gets an id of its own. */
  function noteRecorded(payment: Payment): void {
    rnNotePayment(payment)
    id = crypto.randomUUID()
    const { amount, method, reference, notes, week_ending } = payment
    dialog.result = {
      amount: Number(amount),
      how: method as PayWay,
      ref: reference ?? '',
      week: week_ending ?? '',
      applied: notes ?? '',
    }
  }

  async function write(sum: number): Promise<{ payment: Payment } | { why: string }> {
    const { data, error } = await rnRecordPayment(client, {
      id,
      distributor_id: distributorId,
      account_id: accountId,
      territory_id: territoryId || null,
      invoice_id: null,
      method: method.value,
      amount: sum,
      reference: reference.value.trim() || null,
      notes: applied.value.trim() || null,
      received_on: rnToday(),
      week_ending: week,
      received_by: receivedBy,
    })
    if (data) return { payment: data }
    return {
      why: whyNot('', error.message, 'Press Record again when you are back in signal: the payment counts only once.'),
    }
  }

  async function record(): Promise<void> {
    const sum = toCents(numberIn(amount.value) ?? 0)
    if (!(sum > 0)) return say('How much was handed over?')
    say('')
    const answer = await dialog.whileSaving(() => write(sum))
    if ('why' in answer) return say(answer.why)
    const { payment } = answer
    noteRecorded(payment)
    if (!window.rnPaperHtml) return dialog.close()
    // If an earlier try went through after all, what was changed in the form since then came too late.
    const firstTryNote =
      Number(payment.amount) === sum
        ? ''
        : `The first try went through after all: ${dollars(payment)} is what is recorded.`
    await giveReceipt(dialog, window.rnPaperHtml, client, payment, options, firstTryNote)
  }

  /** Finds out what became of an earlier payment without an answer, when somebody opens the form again. */
  async function lookForEarlier(): Promise<void> {
    const recordButton = part<HTMLButtonElement>('record')
    recordButton.disabled = true
    const { data: payment, error } = await client
      .from('rn_payments')
      .select()
      .eq('id', id)
      .abortSignal(timeLimit())
      .maybeSingle()
    if (!dialog.isOpen()) return
    recordButton.disabled = false
    if (error)
      return say('The earlier payment may or may not be recorded. If you record it again, it still counts only once.')
    if (!payment) return
    noteRecorded(payment)
    const paper = window.rnPaperHtml
    say(html`The earlier payment went through after all: ${dollars(payment)} is recorded. Record only what came on top of it.
      ${paper && html`<button type="button" class="btn sm" name="receipt">Its receipt</button>`}`)
    if (paper)
      part('receipt').addEventListener('click', () => void giveReceipt(dialog, paper, client, payment, options))
  }

  method.addEventListener('change', nameReference)
  nameReference()
  part('record').addEventListener('click', () => void record())
  amount.focus()
  if (earlierId) void lookForEarlier()
  return dialog.closed
}

const dollars = (payment: Payment) => `$${Number(payment.amount).toFixed(2)}`
