// Horizontal bars, one below the other in the order in which they are given.
import { html, type Markup } from '../../theme/index.ts'
import { drillAttr, tipAttr, type Target } from '../target.ts'
import { px } from './scale.ts'

/** A bar with its name before it. `value` decides its length. */
interface Bar {
  label: string
  value: number
  colour: string
  /** The text at the end of the bar. */
  text: string
  /** Where a press on the bar leads. */
  to?: Target | null
  /** The bar's tooltip. */
  tip?: Markup
}

const rowHeight = 28

export function ranking(width: number, bars: Bar[]): Markup {
  if (!bars.length) return html`<p class="empty">Nothing to rank for this year yet.</p>`
  /** The room for the names, in pixels. */
  const left = Math.min(210, Math.max(104, Math.round(width * 0.34)))
  const maxBarLength = Math.max(40, width - left - 104)
  const highest = Math.max(1, ...bars.map(({ value }) => value))
  const maxLetters = Math.max(8, Math.floor(left / 7.2))
  const height = rowHeight * bars.length + 4
  const bar = ({ label, value, colour, text, to, tip }: Bar, i: number) => {
    const y = 2 + i * rowHeight
    const barLength = px(Math.max(1, (value / highest) * maxBarLength))
    return html`<g${to && html` class="click"${drillAttr(to)}`}${tip && tipAttr(tip)}>
      <rect x="0" y="${y}" width="${width}" height="${rowHeight}" fill="transparent" />
      <text class="name" x="${left - 8}" y="${y + 18}" text-anchor="end">${label.length > maxLetters ? `${label.slice(0, maxLetters - 1)}…` : label}</text>
      <rect x="${left}" y="${y + 5}" width="${barLength}" height="18" rx="3" fill="${colour}" opacity=".9" />
      <text x="${px(left + barLength + 6)}" y="${y + 18}">${text}</text>
    </g>`
  }
  return html`<svg class="viz" width="${width}" height="${height}" viewBox="0 0 ${width} ${height}" aria-hidden="true">${bars.map(bar)}</svg>`
}
