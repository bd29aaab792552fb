// A bar chart of three years: each month has a bar for each year.
import { html, type Markup } from '../../theme/index.ts'
import { MON, usd } from '../formats.ts'
import { px } from './scale.ts'

/** One year's amounts, month by month, and the color of its bars. */
interface Series {
  year: number
  months: readonly number[]
  colour: string
}

/**
 * The drawing's width and height, its margin at the top, and the line for 0. The drawing is stretched to its card's width, but its text, which is
 * outside of it, is not.
 */
const [width, height, top, base] = [900, 170, 10, 148]
/** The width of a month, with a bar for each year. */
const slot = width / 12

export function yearBars(series: Series[]): Markup {
  const highest = Math.max(1, ...series.flatMap(({ months }) => months))
  const y = (value: number) => px(top + (base - top) * (1 - value / highest))
  const barWidth = (slot - 6) / series.length
  const axisValues = [0, highest / 2, highest]
  const month = (i: number) =>
    series.map(
      ({ year, months, colour }, s) =>
        months[i]! > 0 &&
        html`<rect x="${px(i * slot + 3 + s * barWidth)}" y="${y(months[i]!)}" width="${px(Math.max(1, barWidth - 1))}"
          height="${px(base - y(months[i]!))}" fill="${colour}"><title>${MON[i]} ${year}: ${usd(months[i])}</title></rect>`,
    )
  const readAloud = series.map(
    ({ year, months }) => `${year}: ${months.map((value, i) => `${MON[i]} ${usd(value)}`).join(', ')}.`,
  )
  return html`<div class="years" role="img" aria-label="${readAloud.join(' ')}">
    <svg class="viz" viewBox="0 0 ${width} ${height}" preserveAspectRatio="none">
      ${axisValues.map(value => html`<line class="grid" x1="0" x2="${width}" y1="${y(value)}" y2="${y(value)}" />`)}
      ${MON.map((_, i) => month(i))}
    </svg>
    ${axisValues.map(value => html`<span class="scale" style="top:${y(value)}px">${usd(value)}</span>`)}
    ${MON.map((name, i) => html`<span class="month" style="left:${px(((i + 0.5) * 100) / 12)}%">${name}</span>`)}
  </div>`
}
