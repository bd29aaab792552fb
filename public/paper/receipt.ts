// The receipt for money that is not against a document.
import { html, type Markup } from '../theme/index.ts'
import { cityLine, gap, header, inLines, remitTo, templateOf, type Letterhead } from './letterhead.ts'
import { rnpDate, rnpMoney, rnpPayWord } from './words.ts'

type Text = string | null | undefined

export interface Receipt {
  kind: 'payment'
  method: string
  amount: number | string
  reference?: Text
  /** What it is applied to. */
  notes?: Text
  received_on: string
  received_by_name?: Text
  customer_no?: Text
  bill_to_name?: Text
  bill_to_address?: Text
  bill_to_city?: Text
  bill_to_state?: Text
  bill_to_postal_code?: Text
}

export function receipt(paid: Receipt, dist: Letterhead): Markup {
  const payer = inLines([paid.bill_to_name, paid.bill_to_address, cityLine(paid.bill_to_city, paid.bill_to_state, paid.bill_to_postal_code)])
  const amount = rnpMoney(paid.amount)
  return html`<div class="${window.RN_PAPER_SCOPED ? 'rnsheet' : 'sheet'} t-${templateOf(dist)}">
    ${header('PAYMENT RECEIPT', dist)}
    <div class="meta">
      ${remitTo(dist)}
      <div class="docfields">
        <b>Date Received:</b><span>${rnpDate(paid.received_on)}</span>
        <b>Customer No:</b><span class="mono">${paid.customer_no || gap('not recorded')}</span>
        ${paid.method === 'check' && html`<b>Check No:</b><span class="mono">${paid.reference}</span>`}
        <b>Received by:</b><span>${paid.received_by_name}</span>
      </div>
    </div>
    <div class="parties"><div><b>Received from:</b>${payer.length ? payer : gap('[not recorded]')}</div></div>
    <table>
      <thead><tr><th>Payment</th><th>Applied to</th><th class="num">Amount</th></tr></thead>
      <tbody><tr><td>${rnpPayWord(paid.method, paid.reference)}</td><td>${paid.notes || 'the account'}</td><td class="num">${amount}</td></tr></tbody>
    </table>
    <table class="foot"><tbody><tr><td class="lbl">Amount received:</td><td class="num">${amount}</td></tr></tbody></table>
    <div class="terms"><b>PAYMENT ON ACCOUNT</b><br>
      Received with thanks and applied to the account${paid.notes && ' as shown above'}. Keep this receipt for your records.</div>
  </div>`
}
