// Draws the receipt for a payment that belongs to no document.
import { html, type Markup } from '../theme/index.ts'
import { cityLine, framed, mono, party, type Letterhead } from './letterhead.ts'
import { rnpDate, rnpMoney, rnpPayWord } from './words.ts'

type Text = string | null | undefined

/** A payment that a store made on its account, and not for a certain document. */
export interface Receipt {
  kind: 'payment'
  method: string
  amount: number | string
  /** The number of a check, for instance. */
  reference?: Text
  /** What the payment is applied to. */
  notes?: Text
  received_on: string
  /** The name of the rep who took the money. */
  received_by_name?: Text
  customer_no?: Text
  bill_to_name?: Text
  bill_to_address?: Text
  bill_to_city?: Text
  bill_to_state?: Text
  bill_to_postal_code?: Text
}

export function receipt(payment: Receipt, dist: Letterhead): Markup {
  const { method, reference, notes, bill_to_name, bill_to_address, bill_to_city, bill_to_state, bill_to_postal_code } =
    payment
  const amount = rnpMoney(payment.amount)
  return framed(
    {
      title: 'PAYMENT RECEIPT',
      fields: [
        ['Date Received', rnpDate(payment.received_on)],
        ['Customer No', mono(payment.customer_no, 'not recorded')],
        ...(method === 'check' ? [['Check No', mono(reference)] as [string, Markup]] : []),
        ['Received by', payment.received_by_name],
      ],
      parties: [
        party('Received from', [
          bill_to_name,
          bill_to_address,
          cityLine(bill_to_city, bill_to_state, bill_to_postal_code),
        ]),
      ],
    },
    dist,
    html`
    <table>
      <thead><tr><th>Payment</th><th>Applied to</th><th class="num">Amount</th></tr></thead>
      <tbody><tr><td>${rnpPayWord(method, reference)}</td><td>${notes || 'the account'}</td><td class="num">${amount}</td></tr></tbody>
    </table>
    <table class="foot"><tbody><tr><td class="lbl">Amount received:</td><td class="num">${amount}</td></tr></tbody></table>
    <div class="terms"><b>PAYMENT ON ACCOUNT</b><br>
      Received with thanks and applied to the account${notes && ' as shown above'}. Keep this receipt for your records.</div>`,
  )
}
