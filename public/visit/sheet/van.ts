// What the van holds of a part, and what the call orders beyond that.
import { html, type Markup } from '../../theme/index.ts'
import { isSpecial, keyOf } from '../catalogue.ts'
import { tidyQty } from '../figures.ts'
import { isOnPaper } from '../paper/standing.ts'
import { page, type Line } from '../state.ts'

/** A part that was never counted on the van is never short, nor one whose stock has left with its document. */
export function shortBy(line: Line): number {
  const onHand = page.AVAIL.get(keyOf(line.part_no))
  const counts = page.STOCK_COUNTED && onHand !== undefined && !isSpecial(line) && (line.ordered ?? 0) > 0 && !isOnPaper(line)
  return counts ? Math.max(0, line.ordered! - onHand) : 0
}

export function availLine(line: Line): Markup {
  if (isSpecial(line)) return html`<span class="gold">special order — not on the van</span>`
  if (!page.STOCK_COUNTED) return html``
  const onHand = page.AVAIL.get(keyOf(line.part_no))
  if (onHand === undefined) return html`<i>not counted</i>`
  const short = shortBy(line)
  return html`van ${tidyQty(onHand)}${short > 0 && html`<span class="gold"> — short ${tidyQty(short)}</span>`}`
}
