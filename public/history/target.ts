import { html, type Markup } from '../theme/index.ts'
import type { Direction } from './state.ts'

/**
 * Where a press on a row, a bar or a slice leads: to the report on a territory, a dealer or a product. `dir` narrows the lists instead, to the
 * growing dealers for instance.
 */
export interface Target {
  terr?: string | null
  dealer?: string | null
  product?: string | null
  dir?: Direction | null
}

/** The attributes by which a press on an element leads to `target`. The element needs the class `click`. */
export const drillAttr = (target: Target): Markup =>
  html`${Object.entries(target).map(([what, value]) => value && html` data-${what}="${value}"`)}`

/** The words that a part of a chart shows beside the pointer. They are markup already, and drawn as such. */
export const tipAttr = ({ markup }: Markup): Markup => html` data-tip="${markup}"`
