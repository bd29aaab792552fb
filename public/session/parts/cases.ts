// Rounds a quantity to whole cases, up or down, and draws the two buttons beside it that offer these quantities.
import { html, type Markup } from '../../theme/index.ts'

/** A quantity, or a text that should be one. */
type Figure = number | string | null | undefined

/** The next quantity in whole cases, above `qty` (1) or below it (-1), and never `qty` itself; null when there is none to offer. */
export function roundToCase(qty: Figure, caseQty: Figure, dir: 1 | -1): number | null {
  /** How many pieces are in a case. */
  const size = Number(caseQty)
  if (!(size > 0)) return null
  const from = Number(qty) || 0
  // Adding 0 takes the sign off a negative zero.
  const boundary = (dir > 0 ? Math.ceil(from / size) : Math.floor(from / size)) * size + 0
  if (boundary !== from) return boundary
  const next = from + dir * size
  return next < 0 ? null : next
}

/**
 * The buttons for the next whole cases, down and up; nothing if there are none. `glow`: highlights the nearer button if its quantity is close, but
 * never a button for 0.
 */
export function rnCaseChips(qty: Figure, caseQty: Figure, { glow = false } = {}): Markup | '' {
  /** How many pieces are in a case. */
  const size = Number(caseQty)
  const quantity = Number(qty) || 0
  const caseBelow = roundToCase(quantity, size, -1)
  const caseAbove = roundToCase(quantity, size, 1)
  if (caseBelow === null && caseAbove === null) return ''
  /** A button is highlighted only if its quantity is at most so many pieces away; -1 if none is ever highlighted. */
  const near = glow ? Math.max(1, Math.round((size * 15) / 100)) : -1
  /** How many pieces away the next quantities in whole cases are: the one below, and the one above. */
  const below = caseBelow === null ? Infinity : quantity - caseBelow
  const above = caseAbove === null ? Infinity : caseAbove - quantity
  const upGlows = above <= near && above <= below
  const downGlows = !upGlows && below <= near && caseBelow !== 0
  const cases = (to: number) => `${to / size} case${to === size ? '' : 's'}`
  const chip = (to: number, arrow: string, title: string, glows: boolean) =>
    html`<button type="button" class="btn sm${glows && ' near'}" data-rn-case="${to}" title="${title}">${arrow} ${to}</button>`
  const less =
    caseBelow !== null &&
    chip(
      caseBelow,
      '▼',
      caseBelow === 0 ? 'Down to nothing — takes the line off' : `Down to ${cases(caseBelow)}`,
      downGlows,
    )
  const more = caseAbove !== null && chip(caseAbove, '▲', `Up to ${cases(caseAbove)}`, upGlows)
  return html`${less}${less && more && ' '}${more}`
}
