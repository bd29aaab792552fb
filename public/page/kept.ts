// Money that was taken on a document that is now void. If it was kept, it pays the store's next invoice; if not, it comes off the check-in sheet.
import { rnWaitingMoney, type Row } from '../data/index.ts'
import { money, spokenWay, toCents, totOf } from '../session/index.ts'
import { rnConfirm, withAnd } from '../theme/index.ts'
import { client } from './client.ts'
import type { Tone } from './controls.ts'

/** A payment that a store has made before it signs. */
export type TakenPayment = Pick<Row<'rn_payments'>, 'amount' | 'method' | 'reference'>

/** For instance “$120.00 (check 1045)”. */
const paymentWords = ({ amount, method, reference }: TakenPayment): string =>
  `${money(amount)} (${[spokenWay(method), reference].filter(Boolean).join(' ')})`

/**
 * The payments out of `waiting` that an invoice gets once it is signed: whole ones, the oldest first, until nothing is due. A `due` below 0 is a
 * credit.
 */
export function payFromWaiting(due: number, waiting: TakenPayment[]): { brought: TakenPayment[]; due: number } {
  const brought: TakenPayment[] = []
  for (const payment of waiting) {
    if (due <= 0) break
    brought.push(payment)
    due = toCents(due - Number(payment.amount))
  }
  return { brought, due }
}

/**
 * The words that follow the invoice's total when a store signs: the money that was taken before. `over`: the invoices that this money exceeds, each
 * with its credit.
 */
export const takenBeforeWords = (payments: TakenPayment[], over: [invoice: string, credit: number][] = []): string =>
  payments.length
    ? ` Taken before: ${payments.map(paymentWords).join(', ')}.${over
        .map(([invoice, credit]) => ` ${money(credit)} of it stays as a credit on ${invoice}.`)
        .join('')}`
    : ''

/** What to tell the person, and how it looks. */
type Message = [words: string, tone: Tone]

/** Asks whether the money that was taken on these void documents was kept. Answers a message that says what becomes of it. */
export async function askKept(waiting: Row<'rn_waiting_money'>[]): Promise<Message> {
  const sumText = money(totOf(waiting, 'amount'))
  // The numbers of the void documents.
  const papers = [...new Set(waiting.map(({ document_no }) => document_no!))]
  const wasNotKept = await rnConfirm(
    `Was the ${sumText} kept?\n\nTaken on ${withAnd(papers)}, now void: ${waiting.map(paymentWords).join(', ')}.\n\n` +
      "If you still have it, it counts for this store's next invoice. If you gave it back, or never got it, it comes off the check-in. " +
      "If it is another store's money, press Not kept, and enter it for that store.",
    { ok: 'Not kept', cancel: 'Kept', danger: true },
  )
  if (!wasNotKept) return [`${sumText} counts for this store's next invoice.`, 'ok']
  const { data, error } = await client.rpc('rn_money_back', { p_ids: waiting.map(({ id }) => id) })
  // Read again to update the device's copy: without signal, money that was not kept would otherwise still count.
  await rnWaitingMoney(client, waiting[0]!.account_id)
  if (error) return [`${sumText} may still be on the check-in, where you can say it again: ${error.message}`, 'busy']
  // The answer is 0 if somebody has already said that the money was not kept, or if it has paid an invoice meanwhile.
  return [Number(data) ? `${money(data)} is off the check-in.` : `${sumText} was already settled.`, 'ok']
}

/**
 * Asks whether the money was kept that had been taken on documents which were just voided. If the payments can't be read now, the check-in page will
 * ask. Answers a message; an empty one if there was nothing to ask.
 */
export async function askKeptOn(account: string, documents: string[]): Promise<Message> {
  const { data } = await rnWaitingMoney(client, account)
  const waiting = data?.filter(({ invoice_id }) => documents.includes(invoice_id!)) ?? []
  if (!waiting.length) return ['', 'ok']
  const [words, tone] = await askKept(waiting)
  return [` ${words}`, tone]
}
