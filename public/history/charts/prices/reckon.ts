// What a service costs, from its parts and its labor; or, from its price, what was put on the cost.
import { toCents } from '../../../session/index.ts'

export const boxes = ['cost', 'markup', 'parts', 'hours', 'rate', 'service'] as const
export type Box = (typeof boxes)[number]
export type Figures = Record<Box, number | null>

/** The box that follows from the others, after this one was typed in. Its markup is in per cent. */
export function follow(typed: Box, { cost, markup, parts, hours, rate, service }: Figures): Partial<Figures> {
  const rest = (parts ?? 0) + (hours ?? 0) * (rate ?? 0)
  if (typed === 'service') {
    return cost && service !== null ? { markup: toCents(((service - rest) / cost - 1) * 100) } : {}
  }
  return cost !== null && markup !== null ? { service: toCents(cost * (1 + markup / 100) + rest) } : {}
}
