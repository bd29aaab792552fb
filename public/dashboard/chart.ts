// A bar chart of what was sold: the manufacturers' parts (OEM) are on top of the regular sales.
import { html, type Markup } from '../theme/index.ts'
import { usd } from './figures.ts'

/**
 * The drawing's sizes: a column's width, the height, and the room above and below the bars. The drawing is stretched to its card's width, but its
 * text, which is outside of it, is not.
 */
const [column, height, top, bottom] = [100, 150, 10, 22]
/** Where the bars stand, from the top of the drawing. */
const base = height - bottom

export const legend = html`<p class="legend"><span class="regular">Regular</span> <span class="OEM">OEM</span></p>`

/** `regular` and `oem` have an amount for each of `labels`. */
export function chart(labels: string[], regular: number[], oem: number[] = []): Markup {
  const max = Math.max(1, ...regular.map((amount, i) => amount + (oem[i] ?? 0)))
  const width = Math.max(1, labels.length) * column
  const yOf = (amount: number) => top + (base - top) * (1 - amount / max)
  /** The amounts at which a line crosses the chart. */
  const scale = [0, max / 2, max]

  /**
   * The bar for one kind of sales. It stands on `from`, the height of the bar under it. What is below 0, after more credits than sales, is not drawn.
   */
  const bar = (i: number, kind: 'regular' | 'OEM', amount: number, from = 0) => {
    const [low, high] = [Math.max(0, from), from + amount]
    return (
      high > low &&
      html`<rect class="${kind}" x="${i * column + 4}" y="${yOf(high)}" width="${column - 8}" height="${yOf(low) - yOf(high)}">
        <title>${labels[i]}: ${kind} ${usd(amount)}</title></rect>`
    )
  }
  /** With more than 13 columns, only every other one has a label. A phone has room for half of these labels, and hides the others (`spare`). */
  const step = labels.length > 13 ? 2 : 1
  const labelHtml = (label: string, i: number) =>
    i % step === 0 &&
    html`<span class="label${i % (2 * step) !== 0 && ' spare'}" style="left: ${((i + 0.5) * 100) / labels.length}%">${label}</span>`

  return html`<div class="chart" role="img" aria-label="Sales, regular and OEM" style="--scale: ${usd(max).length}ch">
    <svg viewBox="0 0 ${width} ${height}" preserveAspectRatio="none">
      ${scale.map(amount => html`<line x1="0" x2="${width}" y1="${yOf(amount)}" y2="${yOf(amount)}" />`)}
      ${regular.map((amount, i) => html`${bar(i, 'regular', amount)}${bar(i, 'OEM', oem[i] ?? 0, amount)}`)}
    </svg>
    ${scale.map(amount => html`<span class="scale" style="top: ${yOf(amount)}px">${usd(amount)}</span>`)}
    ${labels.map(labelHtml)}
  </div>`
}
