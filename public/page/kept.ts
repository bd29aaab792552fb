// Money that was taken on paper that is void by now. Kept, the store's next invoice is paid with it; else it comes off the check-in.
import { rnWaitingMoney, type Row } from '../data/index.ts'
import { money, spokenWay, toCents, totOf } from '../session/index.ts'
import { listed, rnConfirm } from '../theme/index.ts'
import { client } from './client.ts'
import type { Tone } from './controls.ts'

export type Taken = Pick<Row<'rn_payments'>, 'amount' | 'method' | 'reference'>

const inFull = ({ amount, method, reference }: Taken): string =>
  `${money(amount)} (${[spokenWay(method), reference].filter(Boolean).join(' ')})`

/** What an invoice is paid with once it is signed for: payments move whole, the oldest first, until nothing is due. Below 0 is a credit. */
export function paidWith(due: number, waiting: Taken[]): { brought: Taken[]; due: number } {
  const brought: Taken[] = []
  for (const payment of waiting) {
    if (due <= 0) break
    brought.push(payment)
    due = toCents(due - Number(payment.amount))
  }
  return { brought, due }
}

/** Behind what an invoice comes to, in the window in which it is signed for. `over`: what of it exceeds the invoice. */
export const beforeWords = (payments: Taken[], over: [invoice: string, credit: number][] = []): string =>
  payments.length
    ? ` Taken before: ${payments.map(inFull).join(', ')}.${over
        .map(([invoice, credit]) => ` ${money(credit)} of it stays as a credit on ${invoice}.`)
        .join('')}`
    : ''

type Said = [words: string, tone: Tone]

/** Answers what becomes of it. */
export async function askKept(waiting: Row<'rn_waiting_money'>[]): Promise<Said> {
  const sum = money(totOf(waiting, 'amount'))
  const papers = [...new Set(waiting.map(({ document_no }) => document_no!))]
  const isGone = await rnConfirm(
    `Was the ${sum} kept?\n\nTaken on ${listed(papers)}, now void: ${waiting.map(inFull).join(', ')}.\n\n` +
      "If you still have it, it counts for this store's next invoice. If you gave it back, or never got it, it comes off the check-in.",
    { ok: 'Not kept', cancel: 'Kept', danger: true },
  )
  if (!isGone) return [`${sum} counts for this store's next invoice.`, 'ok']
  const { data, error } = await client.rpc('rn_money_back', { p_ids: waiting.map(({ id }) => id) })
  // Nobody is to be told without signal that it still counts.
  await rnWaitingMoney(client, waiting[0]!.account_id)
  if (error) return [`${sum} may still be on the check-in, where you can say it again: ${error.message}`, 'busy']
  // Somebody has said so before, or signed for an invoice that it is paid with.
  return [
    Number(data) ? `${money(data)} is off the check-in.` : `${sum} waits no more: it was settled meanwhile.`,
    'ok',
  ]
}

/** After documents of a store were voided. What can't be read now waits on the check-in. */
export async function askKeptOn(account: string, documents: string[]): Promise<Said> {
  const { data } = await rnWaitingMoney(client, account)
  const waiting = data?.filter(({ invoice_id }) => documents.includes(invoice_id!)) ?? []
  if (!waiting.length) return ['', 'ok']
  const [words, tone] = await askKept(waiting)
  return [` ${words}`, tone]
}
