// The ways to pay, with all that is said of each. The database accepts the same ones: `tests/backend/money.test.ts` compares both lists.
import { html, type Markup } from '../../theme/index.ts'
import { money } from '../figures.ts'

interface PayWords {
  /** What the way to pay is called on paper, and in the list to choose from. */
  word: string
  /** What the way to pay is called in the middle of a sentence. */
  spoken: string
  /** The label of the box for the payment's reference. */
  label: string
  /** The hint in the box for the payment's reference. */
  hint: string
}

export const PAY_WAYS = {
  check: { word: 'Check', spoken: 'check', label: 'Check number', hint: 'check number, or the name on it' },
  cash: { word: 'Cash', spoken: 'cash', label: 'Reference', hint: 'optional' },
  card: {
    word: 'Credit Card',
    spoken: 'card',
    label: 'Card reference',
    hint: 'last 4 digits or approval code (optional)',
  },
} satisfies Record<string, PayWords>

export type PayWay = keyof typeof PAY_WAYS
/** How an account pays: in one of the ways of `PAY_WAYS` when it gets its paper, or within 30 days (`net30`). */
export type PayMethod = 'net30' | PayWay

/** The word for a way to pay. A way that this page is too old to know goes by its own name. */
export const spokenWay = (way: string): string => PAY_WAYS[way as PayWay]?.spoken ?? way

/** Payments in words: how each was made, how much it was, and its number. */
export const paymentWords = (payments: { method: string; amount: number; reference: string | null }[]): string =>
  payments
    .map(
      ({ amount, method, reference }) =>
        `the ${spokenWay(method)} for ${money(amount)}${reference ? ` (${reference})` : ''}`,
    )
    .join(' and ')

/** The ways to pay, each with its words. */
const payChoices = Object.entries(PAY_WAYS).map(([way, { word }]) => [way, word])
/** What an independent store chooses from: it is billed (`charge`), or pays at once in one of the usual ways. */
export const shopChoices = [['charge', 'Charge to account'], ...payChoices]

/** The ways to pay, as the options of a select. */
export const payOptions = (choices = payChoices): Markup =>
  html`${choices.map(([way, words]) => html`<option value="${way}">${words}</option>`)}`

/** How an account pays by the payment terms in its settings, such as COD. All other terms mean within 30 days. */
const methodOfTerms = new Map<string, PayMethod>([
  ['COD', 'check'],
  ...Object.entries(PAY_WAYS).map(([way, { word }]) => [word.toUpperCase(), way as PayWay] as const),
])

/** How an account pays. A way that somebody chose beats what its terms say, except `net30`: then the terms decide. */
export function rnPayMethodOf(
  settings: { pay_method?: string | null; terms?: string | null } | null | undefined,
): PayMethod {
  const { pay_method, terms } = settings ?? {}
  return pay_method && pay_method !== 'net30'
    ? (pay_method as PayMethod)
    : (methodOfTerms.get((terms ?? '').trim().toUpperCase()) ?? 'net30')
}
