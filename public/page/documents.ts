// What several pages do with a document: write its purchase order, print it, and put its signature into words.
import { amendRow, isUnsure, sayValueNow, tellsOutcome, type Row } from '../data/index.ts'
import { isInked } from '../session/index.ts'
import { html, type Markup } from '../theme/index.ts'
import { client } from './client.ts'
import { refusal } from './write-outcome.ts'

/** The view through which drivers and the warehouse read and write a delivery. The document itself tells what it is worth, which some may not see. */
export const DELIVERY = 'rn_delivery_queue' as 'rn_invoices'

/** Whether a purchase order number was sent for this document and had no answer. The box then has to be saved again, whatever it says. */
export const isPoUnsure = (id: string, table: 'rn_invoices' = 'rn_invoices'): boolean =>
  isUnsure(table, { id }, 'customer_po')

/** Saves the customer's purchase order number. Answers why it is not on file, or null. `known`: the number that was there before. */
export async function writePo(
  id: string,
  customer_po: string | null,
  known: string | null,
  table: 'rn_invoices' = 'rn_invoices',
): Promise<string | null> {
  const row = { key: { id }, now: { customer_po }, known: { customer_po: known } }
  const save = () => amendRow(client, table, row, (_, stands) => sayValueNow('it', stands))
  const answer = await save()
  // Without an answer, the purchase order number is sent once more: it may have been saved after all, and the connection may be back.
  return refusal(tellsOutcome(answer) ? answer : await save())
}

/** Prints the page. That works without signal, so the note of it (`printed_at`) is not waited for long. */
export async function printDocument(id: string, table: 'rn_invoices' = 'rn_invoices'): Promise<void> {
  const notePrinted = client.from(table).update({ printed_at: new Date().toISOString() }).eq('id', id)
  await Promise.race([notePrinted, new Promise(done => setTimeout(done, 2000))])
  window.print()
}

/** A warning where a line has more than 500 machines, else "". Each machine becomes a row of its own, and the database refuses so many. */
export function manyMachinesWarning(machines: { qty: number }[]): string {
  const largestQty = Math.floor(Math.max(0, ...machines.map(({ qty }) => Number(qty))))
  return largestQty > 500 ? `${largestQty} machines on one line? Check the quantity.` : ''
}

/** Marks what a document lacks, for somebody about to complete it. They may go on all the same. */
export const missingMark = (words: string): Markup => html`<span class="gold">${words}</span>`

/** Who has signed and how, in words. What is missing is marked. */
export function signedBy({
  received_by,
  signed_on_paper,
}: {
  received_by: string | null
  signed_on_paper: boolean | null
}): Markup | string {
  if (received_by) return `${received_by} — ${signed_on_paper ? 'on paper' : 'signed on the pad'}`
  return signed_on_paper ? html`signed on paper, ${missingMark('no name recorded')}` : missingMark('nobody named')
}

/**
 * The words that follow the state of a delivery which the store has signed for, and which nobody has completed yet. Until then, its call stays open, and
 * its goods stay on the warehouse's books. False for any other document.
 */
export const signedMark = (
  doc: Pick<Row<'rn_invoice_summary'>, 'status' | 'signed_at' | 'signed_on_paper'>,
): Markup | false => doc.status === 'ordered' && isInked(doc) && html` <span class="gold">signed, not completed</span>`
