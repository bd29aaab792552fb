import { $ } from '../../theme/index.ts'

/** `full`: a card by itself. `wide`, `narrow`: the two cards of a pair, which stand one above the other in a small window. */
type Slot = 'full' | 'wide' | 'narrow'

/** How many pixels a card's border and padding take. */
const frame = 42
/** The room between the two cards of a pair, in pixels. */
const gap = 16

/**
 * The width of a chart in its card, in pixels. Charts are drawn for it and not scaled, so that their text has the usual size. `column`: the page's
 * width.
 */
export function widthIn(slot: Slot, column: number, isOneToARow: boolean): number {
  const whole = Math.max(300, column || 900)
  const shares = { full: whole, wide: ((whole - gap) * 1.55) / 2.55, narrow: (whole - gap) / 2.55 }
  return Math.max(240, Math.floor(shares[isOneToARow ? 'full' : slot] - frame))
}

export const chartWidth = (slot: Slot): number => widthIn(slot, $('main').clientWidth, innerWidth <= 900)
