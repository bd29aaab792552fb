// Works out the price of a service from the cost of its goods, the markup, additional parts and labor; or, from a typed price, the markup.
import { toCents } from '../../../session/index.ts'

/**
 * What a service's price is made of: the goods' cost, the markup on it in percent, additional parts, hours of labor and their rate. `service` is the
 * price.
 */
export const boxes = ['cost', 'markup', 'parts', 'hours', 'rate', 'service'] as const
export type Box = (typeof boxes)[number]
export type Figures = Record<Box, number | null>

/** What changes after somebody has typed in one of the boxes: the service's price or, if that was typed, the markup in percent. */
export function otherFigures(typed: Box, { cost, markup, parts, hours, rate, service }: Figures): Partial<Figures> {
  /** What the price has besides the goods: additional parts and labor. */
  const rest = (parts ?? 0) + (hours ?? 0) * (rate ?? 0)
  if (typed === 'service') {
    return cost && service !== null ? { markup: toCents(((service - rest) / cost - 1) * 100) } : {}
  }
  return cost !== null && markup !== null ? { service: toCents(cost * (1 + markup / 100) + rest) } : {}
}
