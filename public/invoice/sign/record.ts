// Writes the payment after the ink, once: whatever was already taken for the call is looked for first.
import { client, refusal } from '../../page/index.ts'
import { rnPayWeek, rnToday, money } from '../../session/index.ts'
import { readCall } from '../doc/call.ts'
import { page, type Doc } from '../state.ts'
import type { Paid } from './payment.ts'

/** What was handed over for a document, and which rows were written for it: an answer may be lost. */
export interface Taking extends Paid {
  id: string
  written: Set<string>
}

export const takingOf = (paid: Paid): Taking => ({ ...paid, id: crypto.randomUUID(), written: new Set() })

/** `again`: another try may record it; `isUnheard`: nothing answered. */
export interface Unpaid {
  why: string
  again: boolean
  isUnheard?: boolean
}

/** What was handed over for documents and is not on record yet. */
export const owed = new Map<string, Taking>()

/** Null when the payment is on record. */
export async function recordPayment(doc: Doc, taking: Taking, isLast = false): Promise<Unpaid | null> {
  const failed = (message: string, { status }: { status: number }): Unpaid => ({
    why: `The signature saved but the payment did not: ${message}`,
    again: true,
    isUnheard: !status,
  })
  const call = await readCall(doc)
  if (call.error) return failed(call.error.message, call)
  const voided = call.data.filter(({ id, status }) => id !== doc.id && status === 'void').map(({ id }) => id)
  const payments = () => client.from('rn_payments')
  const there = await payments()
    .select('id, invoice_id, amount')
    .in('invoice_id', [doc.id, ...voided])
    .order('created_at', { ascending: false })
  if (there.error) return failed(there.error.message, there)
  const own = there.data.find(({ invoice_id }) => invoice_id === doc.id)
  if (own) {
    return taking.written.has(own.id)
      ? null
      : {
          why: `A payment of ${money(own.amount)} is already recorded against this document, so nothing was taken again.`,
          again: false,
        }
  }

  const [before] = there.data
  const { method, amount, reference } = taking
  const paid = { invoice_id: doc.id, method, amount, reference }
  taking.written.add(before?.id ?? taking.id)
  const answer = before
    ? await payments().update(paid).eq('id', before.id).eq('invoice_id', before.invoice_id!).select('id')
    : await payments()
        .insert({
          ...paid,
          id: taking.id,
          distributor_id: page.ME!.distributor_id!,
          account_id: doc.account_id,
          territory_id: doc.territory_id ?? page.TERR?.id ?? null,
          received_on: rnToday(),
          week_ending: rnPayWeek(),
          received_by: page.ME!.id!,
        })
        .select('id')
  const why = refusal(answer)
  if (!why) return null
  // No answer, or the browser sent it twice: what is on record says whether it landed.
  const isUnsure = !answer.status || !answer.error || answer.error.code === '23505'
  return isUnsure && !isLast ? recordPayment(doc, taking, true) : failed(why, answer)
}
