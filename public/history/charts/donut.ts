// A ring chart: the shares of a whole, with a list of them beside or below the ring.
import { html, type Markup } from '../../theme/index.ts'
import { usd } from '../formats.ts'
import { drillAttr, tipAttr, type Target } from '../target.ts'
import { px, usdK } from './scale.ts'

/** A part of the ring, and its line in the list beside the ring. */
export interface Slice {
  label: string
  /** How large the part is: in dollars, or as a number of dealers. */
  value: number
  colour: string
  /** Where a press on the slice leads. */
  to?: Target | null
  /** The tooltip, if it says more than the slice's amount and share. */
  tip?: Markup
  /** What the list beside the ring says of the slice, instead of its amount and share. */
  text?: string
  /** Whether the lists below the chart are narrowed to this slice. */
  isOn?: boolean
}

/** In pixels: the list's width, its distance from the ring, and the ring's smallest and largest size. Where both don't fit, the list goes below. */
const [listWidth, gap, smallest, largest] = [224, 16, 150, 210]

/** `centre` is written large in the middle of the ring, and `caption` small below it. */
export function donut(width: number, slices: Slice[], centre: string, caption: string): Markup {
  const total = slices.reduce((sum, { value }) => sum + Math.max(0, value), 0)
  const shown = slices.filter(({ value }) => value > 0)
  const roomBeside = width - listWidth - gap
  const size = Math.min(largest, Math.max(smallest, roomBeside < smallest ? width : roomBeside))
  return html`<div class="donut">
    ${ring(size, shown, total, centre, caption)}
    <ul>
      ${shown.map(slice => entry(slice, total))}
    </ul>
  </div>`
}

function ring(size: number, slices: Slice[], total: number, centre: string, caption: string): Markup {
  const middle = size / 2
  const outer = middle - 4
  const inner = outer * 0.62
  /** A place on a circle of radius `r`. `part`: how much of the way round, from 0 to 1. */
  const pointAt = (part: number, r: number) =>
    `${px(middle + r * Math.sin(part * 2 * Math.PI))} ${px(middle - r * Math.cos(part * 2 * Math.PI))}`
  const fullRing = (colour: string, more?: Markup) =>
    html`<circle cx="${middle}" cy="${middle}" r="${px((outer + inner) / 2)}" fill="none" stroke="${colour}" stroke-width="${px(outer - inner)}"${more}/>`
  // A long text in the middle is broken into two lines.
  const breakAt = caption.length > 14 ? caption.indexOf(' ', caption.length / 2 - 4) : -1
  const lines = breakAt < 0 ? [caption] : [caption.slice(0, breakAt), caption.slice(breakAt + 1)]
  /** Where the next part of the ring begins: 0 at the top, 0.5 at the bottom. */
  let from = 0
  const sector = ({ label, value, colour, to, tip }: Slice) => {
    const part = value / total
    const [start, end] = [from, (from += part)]
    const words = tip ?? html`<b>${label}</b><br>${usd(value)} · ${Math.round(part * 1000) / 10}%`
    const more = html`${to && html` class="click"${drillAttr(to)}`}${tipAttr(words)}`
    if (part > 0.9999) return fullRing(colour, more)
    const largeArc = part > 0.5 ? 1 : 0
    return html`<path d="M${pointAt(start, outer)}A${px(outer)} ${px(outer)} 0 ${largeArc} 1 ${pointAt(end, outer)}L${pointAt(end, inner)}A${px(inner)} ${px(inner)} 0 ${largeArc} 0 ${pointAt(start, inner)}Z"
      fill="${colour}" stroke="var(--panel)" stroke-width="1.5"${more}/>`
  }
  return html`<svg class="viz" width="${size}" height="${size}" viewBox="0 0 ${size} ${size}" role="img" aria-label="${centre} ${caption}">
    ${slices.length ? slices.map(sector) : fullRing('var(--line)')}
    <text class="centre" x="${middle}" y="${middle + 8 - lines.length * 6}" text-anchor="middle">${centre}</text>
    ${lines.map((line, i) => html`<text x="${middle}" y="${middle + 26 - lines.length * 6 + i * 13}" text-anchor="middle">${line}</text>`)}
  </svg>`
}

/** A slice's line in the list beside the ring chart. */
function entry({ label, value, colour, to, text, isOn }: Slice, total: number): Markup {
  const figure = text ?? `${usdK(value)} · ${Math.round((value / total) * 100)}%`
  // Only a slice that narrows the lists below is a button. The other slices lead to the same places as the tables below, which can be used by
  // keyboard, too.
  const name =
    isOn === undefined
      ? html`<span class="name">${label}</span>`
      : html`<button type="button" aria-pressed="${String(isOn)}">${label}</button>`
  return html`<li title="${label}"${to && html` class="click${isOn && ' on'}"${drillAttr(to)}`}><i style="--of:${colour}"></i>${name}<span class="figure">${figure}</span></li>`
}
