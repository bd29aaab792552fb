// Money that stores paid on account, for no particular document. It is added to the week that is shown, and can be removed again.
import { whyNot } from '../../data/index.ts'
import type { Row } from '../../data/index.ts'
import { backWords, boxOf, client, tell, typedIn } from '../../page/index.ts'
import {
  numberIn,
  payOptions,
  rnNotePayment,
  rnRecordPayment,
  rnToday,
  rnUnansweredPayment,
  toCents,
} from '../../session/index.ts'
import { $, draw, rnConfirm } from '../../theme/index.ts'
import { money, usDate } from '../figures.ts'
import { load, runAgreedAct } from '../load.ts'
import { page } from '../state.ts'
import { runAct, runSave } from '../writing.ts'

/** A payment as it is on file. */
type Payment = Row<'rn_payments'>

/** A payment that was sent, or may have been. `words`: what it says (`wordsOf`). */
type Sent = { id: string; words: string } | null

/** A payment that got no answer yet, or that the tab keeps (`unsavedPayment`). As long as the same is typed, it is recorded under this id. */
let unanswered: Sent = null

/** What is typed of a payment. */
const typedPayment = () => ({
  account_id: typedIn('roaAcct'),
  method: typedIn('roaMethod'),
  amount: toCents(numberIn(typedIn('roaAmount')) ?? 0),
  reference: typedIn('roaRef'),
})

/** A payment as one text: it tells whether Add is pressed again for the same payment. */
const wordsOf = (payment: Pick<Payment, 'account_id' | 'method' | 'amount' | 'reference'>) =>
  JSON.stringify([payment.account_id, payment.method, Number(payment.amount), payment.reference ?? ''])

/**
 * Empties the boxes for a payment, but not its method. `added`: the payment that was just added. A box that differs from it is left as it is, because
 * the next payment is being typed. Without `added`, all the others are emptied.
 */
export function emptyPayment(added = typedPayment()): void {
  const typed = typedPayment()
  if (typed.account_id === added.account_id) boxOf('roaAcct').value = ''
  if (typed.amount === added.amount) boxOf('roaAmount').value = ''
  if (typed.reference === added.reference) boxOf('roaRef').value = ''
}

const storeName = (id: string) => page.ACCTS.get(id) ?? 'the account'

function sayAdded({ account_id, amount, week_ending }: Payment): void {
  const elsewhere =
    week_ending !== page.WEEK && ` to the week ending ${usDate(week_ending)}: the week on screen is closed`
  tell('roaMsg', `Added ${money(amount)} for ${storeName(account_id)}${elsewhere || ''}.`, 'ok')
}

async function addRoa(): Promise<void> {
  const typed = typedPayment()
  const { account_id, method, amount, reference } = typed
  if (!account_id) return tell('roaMsg', 'Pick an account.')
  if (!(amount > 0)) return tell('roaMsg', 'How much?')
  tell('roaMsg', 'Adding…', 'busy')
  const words = wordsOf(typed)
  const id = rnUnansweredPayment(account_id) ?? (unanswered?.words === words ? unanswered.id : crypto.randomUUID())
  // Whether Add was pressed again for the same payment.
  const isSameAgain = unanswered?.id === id && unanswered.words === words
  unanswered = { id, words }
  // `isEarlier`: an earlier try has already recorded a payment under this id.
  const { data, error, isEarlier } = await runSave(() =>
    rnRecordPayment(client, {
      id,
      distributor_id: page.ME!.distributor_id!,
      account_id,
      territory_id: page.TERR!.id,
      invoice_id: null,
      method,
      amount,
      reference: reference || null,
      received_on: rnToday(),
      week_ending: page.WEEK,
      received_by: page.ME!.id!,
    }),
  )
  if (!data) return tell('roaMsg', whyNot('', error.message, 'Press Add again: the payment is not recorded twice.'))
  unanswered = null
  // Whether an earlier payment is recorded now, and not the one that was typed.
  const isEarlierPayment = isEarlier && !isSameAgain
  if (!isEarlierPayment) emptyPayment(typed)
  await load(page.WEEK)
  if (!isEarlierPayment) return sayAdded(data)
  tell(
    'roaMsg',
    `An earlier payment went through after all: ${money(data.amount)} for ${storeName(account_id)} is recorded. Press Add only for what came on top of it.`,
  )
}

/** A payment that was typed and not added. */
interface UnsavedPayment {
  typed: ReturnType<typeof typedPayment>
  /** The text in the box for the amount. */
  amountText: string
  unanswered: Sent
}

/** The payment that `typePaymentAgain` is about to put back. */
let comingBack: UnsavedPayment | null = null

/** The payment that is typed and not added, to be put back by `typePaymentAgain`; null if there is none. */
export function unsavedPayment(): UnsavedPayment | null {
  const amountText = typedIn('roaAmount')
  if (!amountText) return comingBack
  const typed = typedPayment()
  const words = wordsOf(typed)
  // The payment gets its id now. If it is added after all, and the page goes before it hears of that, the id tells that the money was taken.
  if (unanswered?.words !== words && !rnUnansweredPayment(typed.account_id))
    unanswered = { id: crypto.randomUUID(), words }
  return { typed, amountText, unanswered }
}

/** Puts back a payment that was typed before the page was loaded again, unless it is recorded by now. */
export async function typePaymentAgain(before: UnsavedPayment): Promise<void> {
  const { typed } = before
  const { WEEK: week } = page
  comingBack = before
  const { data } = before.unanswered
    ? await client.from('rn_payments').select().eq('id', before.unanswered.id).maybeSingle()
    : { data: null }
  comingBack = null
  if (page.WEEK !== week || typedIn('roaAmount')) return
  if (data && wordsOf(data) === wordsOf(typed)) {
    rnNotePayment(data)
    return sayAdded(data)
  }
  unanswered = before.unanswered
  boxOf('roaAcct').value = typed.account_id
  boxOf('roaMethod').value = typed.method
  boxOf('roaAmount').value = before.amountText
  boxOf('roaRef').value = typed.reference
  tell('roaMsg', backWords(), 'busy')
}

async function removePayment(id: string): Promise<void> {
  const payments = () => client.from('rn_payments')
  // oxlint-disable-next-line fieldhand/one-way -- deletes a payment after a question
  const { data, error } = await runSave(() => payments().delete().eq('id', id).select('id'))
  if (error) return tell('roaMsg', error.message)
  if (!data.length) {
    // Nothing was deleted. If the payment is gone, it was removed before: on another device, or by a press whose answer was lost.
    const left = await payments().select('id').eq('id', id)
    if (left.error) return tell('roaMsg', left.error.message)
    if (left.data.length)
      return tell('roaMsg', 'Not removed — only a distributor admin can remove a payment. Ask the office.')
  }
  tell('roaMsg', '')
  await load(page.WEEK)
}

async function askRemove({ remove: id, gone }: DOMStringMap): Promise<void> {
  const words =
    gone === undefined
      ? 'Remove this ROA?\n\nIt is a record of money received — remove it only if it was entered by mistake.'
      : 'Remove this payment?\n\nIt was taken at signing on a document that has since been deleted, so it settles nothing. ' +
        'Remove it if the money was not really received.'
  if (await rnConfirm(words, { ok: 'Remove', danger: true })) await runAgreedAct(() => removePayment(id!))
}

export function wireRoa(): void {
  draw($('roaMethod'), payOptions())
  $('roaAdd').addEventListener('click', () => void runAct(addRoa))
  $('roaRows').addEventListener('click', ({ target }) => {
    const button = (target as Element).closest<HTMLElement>('[data-remove]')
    if (button) void askRemove(button.dataset)
  })
}
