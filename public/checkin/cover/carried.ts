// What was saved for earlier weeks of a period: they are turned in with this sheet, so it claims that for them.
import type { SheetPayout } from '../../session/index.ts'
import { html, type Markup } from '../../theme/index.ts'
import { money, sum, totOf, usDate } from '../figures.ts'
import { cashOf } from '../period/sums.ts'
import { page, type Receipt, type Sheet } from '../state.ts'

const names = { exp_rings: 'Rings', exp_auto: 'Auto', exp_travel: 'Travel', exp_gas: 'Gas', exp_demo: 'Demo' } as const

export interface Carried {
  week: string
  rings: number
  claims: [what: string, amount: number][]
}

export function carriedFrom(sheet: Sheet, receipts: Receipt[]): Carried {
  const claims: Carried['claims'] = [
    ...Object.entries(names).map(([column, name]): [string, number] => [
      name,
      Number(sheet[column as keyof typeof names]),
    ]),
    ['Misc', totOf(receipts, 'amount')],
  ]
  return { week: sheet.week_ending, rings: Number(sheet.exp_rings), claims: claims.filter(([, amount]) => amount) }
}

const amountOf = ({ claims }: Carried): number => sum(claims.map(([, amount]) => amount))

export const carriedTotal = (): number => sum(page.CARRIED.map(amountOf))

export const carriedHtml = (): Markup[] =>
  page.CARRIED.filter(amountOf).map(
    one =>
      html`<p class="line"><span>Week ending ${usDate(one.week)}: ${one.claims
        .map(([what, amount]) => `${what} ${money(amount)}`)
        .join(', ')}</span> <b>${money(amountOf(one))}</b></p>`,
  )

/** The cash that is this sheet's to claim: no other one that was turned in has done so. */
export const ownCash = (spiff: SheetPayout[]): number =>
  cashOf({ spiff: spiff.filter(({ claimed_on }) => !claimed_on || claimed_on === page.SHEET?.id) })

/** What Rings is to say of it, beside the sheets of other weeks that are saved. */
export const ringsDue = (spiff: SheetPayout[]): number =>
  page.IS_AHEAD ? 0 : Math.max(0, sum([ownCash(spiff), ...page.CARRIED.map(({ rings }) => -rings)]))
