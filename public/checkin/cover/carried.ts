// What a sheet claims beside its own expenses: the cash that the rep paid out, and the expenses of earlier weeks that are turned in with it.
import { isFiledBy, type SheetPayout } from '../../session/index.ts'
import { html, type Markup } from '../../theme/index.ts'
import { money, sum, totOf, usDate } from '../figures.ts'
import { cashOf } from '../period/sums.ts'
import { page, type Receipt, type Sheet } from '../state.ts'

/** The words for the expenses, by the sheet's columns. */
const expenseNames = {
  exp_rings: 'Rings',
  exp_auto: 'Auto',
  exp_travel: 'Travel',
  exp_gas: 'Gas',
  exp_demo: 'Demo',
} as const

/** The expenses of an earlier week that this week's sheet claims. */
export interface Carried {
  /** The last day of an earlier week, whose expenses a later sheet claims. */
  week: string
  /** The amount in the box "Rings" on the earlier week's sheet: it claims back cash payouts. */
  rings: number
  /** All expenses of the earlier week, "Rings" among them: the name and the amount of each. */
  claims: [what: string, amount: number][]
}

/**
 * The week whose sheet claims the expenses of the given sheet: a later week that has claimed them, or the sheet's own week while it is open. Null if
 * the sheet was turned in with its own expenses.
 */
const claimingWeek = ({ claim_week, submitted_at, week_ending }: Sheet): string | null =>
  claim_week ?? (submitted_at ? null : week_ending)

/**
 * The earlier sheets whose expenses this week's sheet has claimed or, while it is open, will claim when it is turned in. `first`: the first day that
 * counts in the sheet's check-in period. The database works by the same rule.
 */
export function takenAlong(sheets: Sheet[], week: string, first: string): Sheet[] {
  const ownSheet = sheets.find(({ week_ending }) => week_ending === week)
  const isOpen = !ownSheet || claimingWeek(ownSheet) === week
  const turnedIn = new Set(sheets.flatMap(({ week_ending, submitted_at }) => (submitted_at ? week_ending : [])))
  return sheets.filter(sheet => {
    const claimedOn = claimingWeek(sheet)
    return (
      sheet.claim_week === week ||
      (isOpen && claimedOn !== null && claimedOn >= first && claimedOn < week && !turnedIn.has(claimedOn))
    )
  })
}

/** The expenses that were saved on a sheet, with its receipts as one sum. */
export function carriedFrom(sheet: Sheet, receipts: Receipt[]): Carried {
  const claims: Carried['claims'] = [
    ...Object.entries(expenseNames).map(([column, name]): [string, number] => [
      name,
      Number(sheet[column as keyof typeof expenseNames]),
    ]),
    ['Misc', totOf(receipts, 'amount')],
  ]
  return { week: sheet.week_ending, rings: Number(sheet.exp_rings), claims: claims.filter(([, amount]) => amount) }
}

/** All expenses of a week together. */
const amountOf = ({ claims }: Carried): number => sum(claims.map(([, amount]) => amount))

/** Expenses that were saved on this sheet, but claimed with a later one. */
const leftToLater = (): number => (page.SHEET?.claim_week ? amountOf(carriedFrom(page.SHEET, page.ITEMS)) : 0)

/** What the earlier weeks add to this sheet's claim, less the expenses of this sheet that a later one has claimed. */
export const carriedTotal = (): number => sum([...page.CARRIED.map(amountOf), -leftToLater()])

const lineHtml = (words: string, amount: number) =>
  html`<p class="line"><span>${words}</span> <b>${money(amount)}</b></p>`

export const carriedHtml = (): (Markup | false)[] => [
  ...page.CARRIED.filter(amountOf).map(one =>
    lineHtml(
      `Week ending ${usDate(one.week)}: ${one.claims.map(([what, amount]) => `${what} ${money(amount)}`).join(', ')}`,
      amountOf(one),
    ),
  ),
  leftToLater() !== 0 && lineHtml(`Claimed with the week ending ${usDate(page.SHEET!.claim_week)}`, -leftToLater()),
]

/** The cash payouts that this sheet has claimed or, while it is open, that no sheet has claimed yet. */
export function ownCash(spiff: SheetPayout[]): number {
  const { SHEET, WEEK } = page
  const isOwn = ({ claimed_on, filed }: SheetPayout) =>
    SHEET?.submitted_at ? claimed_on === SHEET.id : !SHEET?.claim_week && !claimed_on && isFiledBy(filed, WEEK)
  return cashOf({ spiff: spiff.filter(isOwn) })
}

/**
 * The amount for the box "Rings": the cash payouts, less what that box says on the earlier sheets whose expenses this sheet claims, too. Below 0 if
 * that is more than was paid out.
 */
export const ringsDue = (spiff: SheetPayout[]): number =>
  sum([ownCash(spiff), ...page.CARRIED.map(({ rings }) => -rings)])
