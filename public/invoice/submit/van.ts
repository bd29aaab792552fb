// Messages for when the van lacks what an invoice takes off it.
import type { ShortLine, VanCheck } from '../../data/index.ts'
import { counted } from '../../theme/index.ts'

/** Says of which parts the van lacks more than is allowed. `allowed`: by how many units the distributor lets a part go below zero. */
export function notEnoughWords({ short = [], allowed = 0 }: Partial<VanCheck>): string {
  /** The lines that lack more than is allowed. */
  const over = short.filter(({ by }) => by > allowed)
  return (
    `Not enough on hand for ${counted(over.length, 'line')}: ${over.map(({ part, by }) => `${part} (short ${by})`).join(', ')}` +
    ` — more than the ${allowed} the distributor allows. Count the inventory first, or the distributor can allow negative stock.`
  )
}

export const belowZeroQuestion = (short: ShortLine[]): string =>
  `This takes the inventory below zero on ${counted(short.length, 'line')}:\n\n${short
    .map(({ part, by }) => `  ${part} — short ${by}`)
    .join('\n')}\n\nSubmit it anyway?`
