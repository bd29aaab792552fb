// Messages for when the van lacks what an invoice takes off it.
import type { ShortLine, VanCheck } from '../../data/index.ts'
import { rnIsAdmin } from '../../session/index.ts'
import { counted } from '../../theme/index.ts'
import { page } from '../state.ts'

/**
 * Says of which parts the van lacks more than is allowed, and what to do. `allowed`: by how many units the distributor lets a part go below zero.
 * `isSigned`: the invoice is signed already, and keeps its lines until the signature is cleared.
 */
export function notEnoughWords({ short = [], allowed = 0 }: Partial<VanCheck>, isSigned = false): string {
  /** The lines that lack more than is allowed. */
  const over = short.filter(({ by }) => by > allowed)
  /** How to get a count. This page doesn't know whether one is open already. */
  const openCount = rnIsAdmin(page.ME?.role) ? 'Open one under Home › Inventory' : 'Ask your distributor for one'
  return (
    `Not enough on hand for ${counted(over.length, 'line')}: ${over.map(({ part, by }) => `${part} (short ${by})`).join(', ')}` +
    ` — more than the ${allowed} the distributor allows. ${isSigned ? 'Clear the signature and order' : 'Order'} less on the visit, or count the van. No count is open? ${openCount}.`
  )
}

export const belowZeroQuestion = (short: ShortLine[]): string =>
  `This takes the inventory below zero on ${counted(short.length, 'line')}:\n\n${short
    .map(({ part, by }) => `  ${part} — short ${by}`)
    .join('\n')}\n\nSubmit it anyway?`
