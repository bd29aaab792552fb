// What is done to a document wherever somebody has it in hand, and how its signature is put into words.
import { amendRow, isHeard, isUnsure, standsNow } from '../data/index.ts'
import { html, type Markup } from '../theme/index.ts'
import { client } from './client.ts'
import { refusal } from './written.ts'

/** Whoever works no store writes to a delivery through the view that they read it by: the document itself says what it is worth. */
export const DELIVERY = 'rn_delivery_queue' as 'rn_invoices'

/** Whether a purchase order of this document was sent and nobody knows whether it landed: then what its box says is to be written, whatever that is. */
export const isPoOpen = (id: string, on: 'rn_invoices' = 'rn_invoices'): boolean => isUnsure(on, { id }, 'customer_po')

/** Answers why the customer's purchase order is not on file; null when it is. `known` is the one that was. */
export async function writePo(
  id: string,
  customer_po: string | null,
  known: string | null,
  on: 'rn_invoices' = 'rn_invoices',
): Promise<string | null> {
  const row = { key: { id }, now: { customer_po }, known: { customer_po: known } }
  const save = () => amendRow(client, on, row, (_, stands) => standsNow('it', stands))
  const answer = await save()
  // It may have landed all the same, and the line be back.
  return refusal(isHeard(answer) ? answer : await save())
}

/** Prints what shows. The printer needs no signal, so the record of it is not waited for long. */
export async function printDocument(id: string, on: 'rn_invoices' = 'rn_invoices'): Promise<void> {
  const stamp = client.from(on).update({ printed_at: new Date().toISOString() }).eq('id', id)
  await Promise.race([stamp, new Promise(done => setTimeout(done, 2000))])
  window.print()
}

/** Each machine becomes a row of the store's own, and of so many the database takes none. Answers what there is to say. */
export function mistypedMachines(machines: { qty: number }[]): string {
  const most = Math.floor(Math.max(0, ...machines.map(({ qty }) => Number(qty))))
  return most > 500 ? `${most} machines on one line? Check the quantity.` : ''
}

/** In what somebody reads before the last step: it is not there, and that keeps nobody. */
export const missing = (words: string): Markup => html`<span class="gold">${words}</span>`

export function signedBy({
  received_by,
  signed_on_paper,
}: {
  received_by: string | null
  signed_on_paper: boolean | null
}): Markup | string {
  if (received_by) return `${received_by} — ${signed_on_paper ? 'on paper' : 'signed on the pad'}`
  return signed_on_paper ? html`signed on paper, ${missing('no name recorded')}` : missing('nobody named')
}
