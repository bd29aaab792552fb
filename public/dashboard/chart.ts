// Bars of what was sold: the manufacturers' parts stand on the regular sales.
import { html, type Markup } from '../theme/index.ts'
import { usd } from './figures.ts'

const [width, height, left, right, top, bottom] = [900, 150, 56, 8, 10, 22]
const base = height - bottom

export function chart(labels: string[], regular: number[], oem: number[] = []): Markup {
  const max = Math.max(1, ...regular.map((amount, i) => amount + (oem[i] ?? 0)))
  const column = (width - left - right) / labels.length
  const at = (amount: number) => top + (base - top) * (1 - amount / max)
  /** What lies under the base, after more credits than sales, is not drawn. */
  const bar = (i: number, kind: 'regular' | 'OEM', amount: number, from = 0) => {
    const [low, high] = [Math.max(0, from), from + amount]
    return (
      high > low &&
      html`<rect class="${kind}" x="${left + i * column + 3}" y="${at(high)}" width="${column - 6}" height="${at(low) - at(high)}">
        <title>${labels[i]}: ${kind} ${usd(amount)}</title></rect>`
    )
  }
  const isTight = labels.length > 13
  return html`<div class="chart" role="img" aria-label="Sales by week, regular and OEM">
    <svg viewBox="0 0 ${width} ${height}" preserveAspectRatio="none">
      ${[0, max / 2, max].map(amount => html`<line x1="${left}" x2="${width - right}" y1="${at(amount)}" y2="${at(amount)}" />`)}
      ${regular.map((amount, i) => html`${bar(i, 'regular', amount)}${bar(i, 'OEM', oem[i] ?? 0, amount)}`)}
    </svg>
    ${[0, max / 2, max].map(amount => html`<span class="scale" style="top: ${at(amount)}px">${usd(amount)}</span>`)}
    ${labels.map((label, i) => (!isTight || i % 2 === 0) && html`<span class="label" style="left: ${((left + (i + 0.5) * column) / width) * 100}%">${label}</span>`)}
  </div>`
}
