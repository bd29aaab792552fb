// Adds up the tokens for which reps have paid cash, in the pairs of colors that the manufacturer's form has.
import { sum } from '../../session/index.ts'
import { sumPaid } from '../bank/rows.ts'
import type { CashClaim } from '../state.ts'

/** The pairs of token colors, by their words on the manufacturer's form. */
const pairColours = { 'Blk/Plat': ['black', 'platinum'], 'Org/Grn': ['orange', 'green'] }

/** How many tokens of two colors were paid for in cash, and how many dollars that was. */
export interface Pair {
  label: string
  count: number
  value: number
}

export const pairsOf = (lines: CashClaim[]): Pair[] =>
  Object.entries(pairColours)
    .map(([label, colours]) => {
      const own = lines.filter(({ colour }) => colours.includes(colour ?? ''))
      return { label, count: sum(own.map(({ qty }) => qty)), value: sumPaid(own) }
    })
    .filter(({ count }) => count)
