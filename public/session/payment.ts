// Money that a store hands over without a document: recorded for the check-in sheet of its week, with a receipt on the spot.
import type { Client, Row } from '../data/index.ts'
import { draw, html, type Markup } from '../theme/index.ts'
import { rnPayWeek, rnToday } from './dates.ts'
import { toCents, usDay } from './figures.ts'
import { openDialog, patience } from './overlay.ts'

export interface PaymentOptions {
  accountId: string
  accountName?: string | null
  distributorId: string
  territoryId?: string | null
  /** The profile of whoever records it. */
  receivedBy: string
  receivedByName?: string | null
  /** The week ending that it is handed in under. */
  week?: string | null
  /** When it was handed over. */
  from?: string
}

export interface PaymentResult { amount: number, how: string, ref: string, week: string, applied: string }

type Payment = Row<'rn_payments'>

const methods: Record<string, { word: string, label: string, hint: string }> = {
  check: { word: 'Check', label: 'Check number', hint: 'check number, if a check' },
  cash: { word: 'Cash', label: 'Reference', hint: 'optional' },
  card: { word: 'Credit Card', label: 'Card reference', hint: 'last 4 digits or approval code (optional)' },
}

/** Answers null when nothing was recorded. */
export function rnRoaDialog(client: Client, options: PaymentOptions): Promise<PaymentResult | null> {
  const { accountId, accountName, distributorId, territoryId, receivedBy, receivedByName, from = 'on this call' } = options
  const week = options.week || rnPayWeek()
  // One for the whole form: when only the answer to a payment is lost, the next press finds it there instead of taking the money twice.
  const id = crypto.randomUUID()
  const dialog = openDialog<PaymentResult | null>('rnRoa', { title: 'Payment on account', result: null, content: html`
    <p class="sub">Money ${accountName || 'the account'} handed over ${from} that is not against a document.
      It lands on the check-in sheet for the week ending ${usDay(week)}.</p>
    <div class="fields">
      <label class="f">Amount <input name="amount" type="number" inputmode="decimal" min="0.01" step="0.01" placeholder="0.00"></label>
      <label class="f">Paid by <select name="method">
        ${Object.entries(methods).map(([method, { word }]) => html`<option value="${method}">${word}</option>`)}
      </select></label>
      <label class="f wide"><span></span> <input name="reference" autocomplete="off"></label>
      <label class="f wide"><span>Applying to <i>(optional)</i></span>
        <input name="applied" autocomplete="off" placeholder="e.g. invoice RNTEST-000154, or the oldest balance"></label>
    </div>`,
    buttons: html`<button type="button" class="btn" name="cancel">Cancel</button><button type="button" class="btn go" name="record">Record</button>`,
  })
  const { box, overlay, part, say } = dialog
  const [amount, method, reference, applied] = [part('amount'), part<HTMLSelectElement>('method'), part('reference'), part('applied')]

  function nameReference(): void {
    const { label, hint } = methods[method.value]!
    reference.previousElementSibling!.textContent = label
    reference.placeholder = hint
  }

  async function write(sum: number): Promise<{ payment: Payment } | { why: string }> {
    const written = await client.from('rn_payments').insert({
      id, distributor_id: distributorId, account_id: accountId, territory_id: territoryId || null, invoice_id: null,
      method: method.value, amount: sum, reference: reference.value.trim() || null, notes: applied.value.trim() || null,
      received_on: rnToday(), week_ending: week, received_by: receivedBy,
    }).select().abortSignal(patience()).single()
    const landed = written.error?.code === '23505'
    const { data, error, status } = landed ? await client.from('rn_payments').select().eq('id', id).abortSignal(patience()).single() : written
    if (data) return { payment: data }
    return { why: status ? error.message : 'No signal -- nothing was recorded. Try again when you are back in signal.' }
  }

  async function record(): Promise<void> {
    const sum = toCents(Number(amount.value))
    if (!(sum > 0)) return say('How much was handed over?')
    say('')
    const answer = await dialog.hold(() => write(sum))
    if ('why' in answer) return say(answer.why)
    const { payment } = answer
    dialog.result = { amount: Number(payment.amount), how: payment.method, ref: payment.reference ?? '', week, applied: payment.notes ?? '' }
    if (!window.rnPaperHtml) return dialog.close()
    const [account, letterhead] = await dialog.hold(() => Promise.all([
      client.from('rn_account_settings').select().eq('account_id', accountId).abortSignal(patience(5)).maybeSingle(),
      client.from('rn_distributor_settings').select().eq('distributor_id', distributorId).abortSignal(patience(5)).maybeSingle(),
    ]))
    // What was changed in the form after an answer was lost came too late.
    const early = Number(payment.amount) !== sum && `The first try went through after all: $${Number(payment.amount).toFixed(2)} is what is recorded.`
    showReceipt(early, window.rnPaperHtml({
      ...payment, ...billTo(account.data, accountName),
      kind: 'payment', customer_no: account.data?.account_no ?? null, received_by_name: receivedByName ?? '',
    }, [], letterhead.data ?? {}))
  }

  function showReceipt(early: string | false, sheet: Markup): void {
    window.rnPaperStyle?.()
    overlay.classList.add('rnSheetHost')
    draw(box, html`
      <h2 id="rnRoaTitle" class="only-heard noprint">Receipt</h2>
      <div class="rnPdf">${sheet}</div>
      <div class="acts noprint"><p class="msg">${early}</p><div class="row end">
        <p class="msg ok">Recorded — on the check-in sheet for the week ending ${usDay(week)}.</p>
        <button type="button" class="btn" name="done">Done</button><button type="button" class="btn go" name="print">Print receipt</button>
      </div></div>`)
    part('done').addEventListener('click', dialog.close)
    part('print').addEventListener('click', () => {
      // It stays until the dialog closes: the tablet lays the page out again while it prints, and never says that it is done.
      document.body.classList.add('rnPrintSheet')
      window.print()
    })
    part('print').focus()
  }

  void dialog.closed.then(() => {
    document.body.classList.remove('rnPrintSheet')
    overlay.classList.remove('rnSheetHost')
  })
  method.addEventListener('change', nameReference)
  nameReference()
  part('record').addEventListener('click', () => void record())
  amount.focus()
  return dialog.closed
}

/** Whom the receipt is for: the store, or whoever pays its bills. */
function billTo(settings: Row<'rn_account_settings'> | null, accountName: string | null | undefined) {
  const { bill_to_name, bill_to_address, bill_to_city, bill_to_state, bill_to_postal_code, address, city, state, postal_code } = settings ?? {}
  return bill_to_name || bill_to_address
    ? { bill_to_name: bill_to_name || accountName, bill_to_address, bill_to_city, bill_to_state, bill_to_postal_code }
    : { bill_to_name: accountName, bill_to_address: address, bill_to_city: city, bill_to_state: state, bill_to_postal_code: postal_code }
}
