// What is done to a document wherever somebody has it in hand, and how its signature is put into words.
import { html, type Markup } from '../theme/index.ts'
import { client } from './client.ts'
import { refusal } from './written.ts'

const table = () => client.from('rn_invoices')

/** Answers why the customer's purchase order is not on file; null when it is. */
export async function writePo(id: string, po: string | null): Promise<string | null> {
  const answer = await table().update({ customer_po: po }).eq('id', id).select('id')
  if (answer.status) return refusal(answer)
  // It may have landed all the same.
  const { data } = await table().select('customer_po').eq('id', id).maybeSingle()
  return data && data.customer_po === po ? null : refusal(answer)
}

/** Prints what shows. The printer needs no signal, so the record of it is not waited for long. */
export async function printDocument(id: string): Promise<void> {
  const stamp = table().update({ printed_at: new Date().toISOString() }).eq('id', id)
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
