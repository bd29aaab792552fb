// The part of the signature window where the rep enters what the store pays, and corrects a payment that is recorded already.
import type { CallPaper, PaperView, Signature } from '../../data/index.ts'
import { boxOf, client, isUnread, mayOverpay, takenBeforeWords, tell, type TakenPayment } from '../../page/index.ts'
import {
  money,
  numberIn,
  PAY_WAYS,
  payOptions,
  rnAddDays,
  rnBookedWeek,
  rnIsAdmin,
  rnToday,
  shopChoices,
  toCents,
  totOf,
  usDate,
  type PayWay,
} from '../../session/index.ts'
import { $, draw, element, html, type Markup } from '../../theme/index.ts'
import { page } from '../state.ts'
import { termsOf, totalOf, type Due, type Terms } from './terms.ts'

/** How an independent store pays: it is billed (`charge`), or pays at once in one of the usual ways. */
type Choice = 'charge' | PayWay

const blankHint = 'Leave the amount blank if nothing was handed over.'

/** How an independent store pays: the rep asks it each time, and `choice` is null until then. For other stores, all of this is null. */
let PAY_PICK: { choice: Choice | null } | null = null
/** The invoices that are signed for. */
let DUES: Due[] = []
/** The total of the invoices that are signed for. If there are none, the total of the document on screen. */
let total = 0
/** Earlier payments that can't be corrected any more, and money from void documents that pays for the invoices now. */
let BEFORE: TakenPayment[] = []
/** The invoices for which money from void documents is more than enough, each with the credit that remains. */
let OVER: Terms['over'] = []
/** Says on which check-in sheet a correction of a recorded payment shows. */
let correctionNote = ''
/** What is due on the invoices that are signed for. Earlier payments are taken off, except those that can still be corrected. */
const restDue = () => toCents(totOf(DUES, 'rest'))

function totalWords(): string {
  if (!total) return ''
  /** Whether only the document on screen is signed for. */
  const isOwn = DUES.every(({ id }) => id === page.SHOWING?.id)
  const what = isOwn ? 'The document totals' : DUES.length > 1 ? 'The invoices total' : 'The invoice totals'
  return `${what} ${money(total)}.${takenBeforeWords(BEFORE, OVER)}${correctionNote}`
}
/** The amount of one payment for all invoices that are signed for: the sum of what each of them gets of it (`share`). */
const shareDue = () => toCents(DUES.reduce((sum, { share }) => sum + share, 0))
const sayHow = (words: Markup | string) => draw($('payHow'), html`${words}`)
const sayNote = (words: string) => {
  $('payNote').textContent = words
}
const okWords = (words: string) => html`<span class="msg ok">${words}</span>`

function sayPayRef(): void {
  boxOf('payRef').placeholder = PAY_WAYS[boxOf('payMethod').value as PayWay].hint
}

/** Shows the boxes for a payment, filled with these values. An amount that is no number, such as 60+5, shows as it was typed. */
function openFields(method: string, amount: number | string, reference = ''): void {
  const figure = numberIn(String(amount))
  $('payFields').hidden = false
  boxOf('payMethod').value = method
  boxOf('payAmount').value = figure === null ? String(amount) : figure ? figure.toFixed(2) : ''
  boxOf('payRef').value = reference
  sayPayRef()
}

/**
 * Draws what the store has to pay, and the boxes for it. `covered`: the documents that are signed for. The one that the window was opened on comes
 * first.
 */
export function drawPayment(paper: PaperView, covered: CallPaper[]): void {
  /**
   * `cod`: whether the store pays at the handover. `billed`: a billed store's terms. `shop`: set for an independent store. `dues`: the invoices with
   * what is due on each. `before`: earlier payments. `over`: invoices that money from void documents more than pays.
   */
  const { method, cod, billed, shop, dues, before, over } = termsOf(paper, covered)
  /** `product` if any invoice is signed for; else the kind of the document on screen. */
  const kind = dues.length ? 'product' : paper.doc.kind
  PAY_PICK = null
  agreedAmount = 0
  correctionNote = ''
  DUES = dues
  BEFORE = before
  OVER = over
  total = totalOf(dues.length ? covered.filter(one => dues.some(({ id }) => id === one.id)) : [paper])
  $('payWrap').hidden = kind === 'oem'
  $('payFields').hidden = $('payPick').hidden = true
  $('payCard').hidden = kind !== 'product' || !!shop || method !== 'card'
  sayNote('')
  if (kind === 'oem') return
  if (kind === 'credit')
    return sayHow(
      html`${okWords('Credit memo — nothing is collected.')} ${money(Math.abs(total))} is credited to the account.`,
    )
  /** Whether a payment is recorded already that can still be corrected. */
  const isTaken = dues.some(({ taken }) => taken)
  if (shop) askPayPick(shop.last as Choice | null)
  else if (method === 'net30') sayBilled(billed, !isTaken)
  else {
    sayHow(
      `${cod ? 'This account is COD — collect at signature.' : `This account pays by ${PAY_WAYS[method].spoken}.`} ${blankHint}`,
    )
    openFields(method, restDue())
    sayNote(totalWords())
  }
  if (isTaken) correctPayment()
}

/** What is entered about the payment. `isOpen`: whether the boxes for it show. */
export const enteredPayment = () => ({
  choice: PAY_PICK?.choice,
  isOpen: !$('payFields').hidden,
  method: boxOf('payMethod').value,
  amount: boxOf('payAmount').value,
  reference: boxOf('payRef').value,
})

/** Enters a payment again, after `drawPayment`. */
export function enterPayment({ choice, isOpen, method, amount, reference }: ReturnType<typeof enteredPayment>): void {
  if (choice && PAY_PICK) pickPay(choice)
  if (!isOpen || !DUES.length) return
  $('payHow').querySelector('button')?.click()
  openFields(method, amount, reference)
}

/** Runs when the rep ticks other documents. What was typed stays, but an amount that was exactly what was due becomes the new amount due. */
export function coverPayment(paper: PaperView, covered: CallPaper[]): void {
  const entered = enteredPayment()
  const wasDue = !isUnread(boxOf('payAmount')) && typedAmount() === shareDue()
  drawPayment(paper, covered)
  enterPayment({ ...entered, amount: wasDue ? String(shareDue()) : entered.amount })
}

/** Says that the store is billed, and offers to record a payment all the same. */
function sayBilled(terms: string, offersToPay: boolean): void {
  // Without terms on file, nobody knows whether the store is billed or pays at once, so the message names both.
  if (!terms) sayHow('This account has no terms on file: it is billed, unless it pays now. ')
  else
    sayHow(
      html`${okWords(`Billed — this account is ${terms}.`)}${offersToPay && ' Nothing is collected at signature. '}`,
    )
  if (BEFORE.length) sayNote(totalWords())
  if (!offersToPay) return
  const button = element(html`<button type="button" class="btn sm">Paid now instead…</button>`)
  button.addEventListener('click', () => {
    button.remove()
    openFields('card', restDue())
    sayNote(total ? `${totalWords()} ${blankHint}` : '')
  })
  $('payHow').append(button)
}

/** Fills the boxes so that a recorded payment can be corrected. The amount is the sum for all invoices that are signed for. */
function correctPayment(): void {
  const [first] = DUES.flatMap(({ taken }) => taken ?? []) as [NonNullable<Due['taken']>]
  if (PAY_PICK) pickPay(first.method as Choice)
  openFields(first.method, shareDue(), first.reference ?? '')
  sayNote(totalWords())
  if (rnIsAdmin(page.ME?.role)) void sayTurnedIn(first)
}

/** Admins may correct a payment whose week is turned in already. This tells them on which check-in sheet the correction will show. */
async function sayTurnedIn({ territory_id, week_ending }: NonNullable<Due['taken']>): Promise<void> {
  /** The invoices that are signed for at this moment. When the answer comes, the rep may have ticked others. */
  const dues = DUES
  const { data } = await client
    .from('rn_week_checkins')
    .select('week_ending')
    .eq('territory_id', territory_id!)
    .not('submitted_at', 'is', null)
    .gte('week_ending', rnAddDays(week_ending!, -3))
    .lte('covers_since', week_ending)
    .order('week_ending')
    .limit(1)
  if (!data?.length || dues !== DUES) return
  correctionNote = ` It is turned in with the week ending ${usDate(data[0]!.week_ending)}: that sheet shows a correction once it is reopened.`
  sayNote(totalWords())
}

function askPayPick(last: Choice | null): void {
  PAY_PICK = { choice: null }
  draw(
    $('payPick'),
    html`<p>How did they pay?${!last && ' Tap one — this shop has no earlier answer.'}</p>
    ${shopChoices.map(
      ([choice, words]) =>
        html`<button type="button" class="btn" data-pay="${choice}" aria-pressed="false">${words}${choice === last && ' · last time'}</button>`,
    )}`,
  )
  $('payPick').hidden = false
  boxOf('payAmount').value = boxOf('payRef').value = ''
  sayHow('')
  sayNote(totalWords())
  if (last) pickPay(last)
}

function pickPay(choice: Choice): void {
  PAY_PICK = { choice }
  for (const button of $('payPick').querySelectorAll<HTMLElement>('[data-pay]'))
    button.ariaPressed = String(button.dataset.pay === choice)
  if (choice === 'charge') {
    $('payFields').hidden = true
    sayHow('Charged to the account — nothing is collected at signature.')
  } else {
    openFields(choice, boxOf('payAmount').value || restDue(), boxOf('payRef').value)
    sayHow(blankHint)
  }
  sayNote(totalWords())
  tell('signMsg', '')
}

/** Says what is missing about the payment. Null when nothing is. */
export function payProblem(): string | null {
  if (PAY_PICK && !PAY_PICK.choice) {
    $('payPick').scrollIntoView({ block: 'nearest' })
    const words = shopChoices.map(([, word]) => word)
    return `How did they pay? Tap ${words.slice(0, -1).join(', ')} or ${words.at(-1)}.`
  }
  return !$('payFields').hidden && isUnread(boxOf('payAmount')) ? 'How much was handed over?' : null
}

const typedAmount = () => toCents(numberIn(boxOf('payAmount').value) ?? 0)

/** The amount that isn't asked about again: it is no more than what is due, or the rep has confirmed it. */
let agreedAmount = 0

/** Asks once if the amount is more than what is due. */
export async function agreesToAmount(): Promise<boolean> {
  const amount = typedAmount()
  if ($('payFields').hidden || amount === agreedAmount) return true
  if (!(await mayOverpay(boxOf('payAmount'), restDue(), BEFORE.length > 0))) return false
  agreedAmount = amount
  return true
}

/** How an independent store says it pays. Null for other stores. */
export const paidBy = (): string | null => PAY_PICK?.choice ?? null

/**
 * The payments that are sent with the signature, one for each invoice that is signed for. A payment's amount is null if nothing was handed over for
 * the invoice. The list is empty if the boxes for a payment are hidden, unless an independent store has just chosen how it pays. `ids`: the ids for
 * new payments, by invoice.
 */
export function paidNow(ids: Map<string, string>): Signature['payments'] {
  if ($('payWrap').hidden || ($('payFields').hidden && !PAY_PICK)) return []
  /** How much of the money that was handed over is left for the invoices that follow. */
  let left = $('payFields').hidden ? 0 : typedAmount()
  return DUES.map(({ id, share, taken }, i) => {
    const amount = i === DUES.length - 1 ? left : Math.min(left, share)
    left = toCents(left - amount)
    return {
      id: taken?.id ?? ids.get(id)!,
      invoice_id: id,
      method: boxOf('payMethod').value,
      amount: amount > 0 ? amount : null,
      reference: boxOf('payRef').value.trim() || null,
      received_on: rnToday(),
      week_ending: rnBookedWeek(),
    }
  })
}

export function wirePayment(): void {
  draw($('payMethod'), payOptions())
  $('payMethod').addEventListener('change', () => {
    if (PAY_PICK) pickPay(boxOf('payMethod').value as Choice)
    else sayPayRef()
  })
  $('payPick').addEventListener('click', event => {
    const choice = (event.target as Element).closest<HTMLElement>('[data-pay]')?.dataset.pay
    if (choice) pickPay(choice as Choice)
  })
}
