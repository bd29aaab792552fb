import { html, type Markup } from '../theme/index.ts'
import type { Direction } from './state.ts'

/** Where a press on a row, a bar or a slice leads: down to one of these, or to the dealers of one direction. */
export interface Target {
  terr?: string | null
  dealer?: string | null
  product?: string | null
  dir?: Direction | null
}

/** For an element of class `click`. */
export const drillAttr = (target: Target): Markup =>
  html`${Object.entries(target).map(([what, value]) => value && html` data-${what}="${value}"`)}`

/** The reading of a part of a drawing. It is markup already, and shows as it was made. */
export const tipAttr = ({ markup }: Markup): Markup => html` data-tip="${markup}"`
