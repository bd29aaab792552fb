// What all charts of the report share: their axis, short figures, and colors.
import { html, type Markup } from '../../theme/index.ts'

/** An axis ends at one of these, times a power of ten. */
const roundFigures = [1, 1.2, 1.5, 2, 2.5, 3, 4, 5, 6, 8]

/** The round figure that an axis ends at. */
export function niceMax(most: number): number {
  if (!(most > 0)) return 1
  const power = 10 ** Math.floor(Math.log10(most))
  return (roundFigures.find(step => most <= step * power + 1e-9) ?? 10) * power
}

/** Money where there is little room: $950, $1.2k, $12k, $1.2M. */
export function usdK(n: unknown): string {
  const amount = Math.abs(Number(n) || 0)
  const short = () => {
    if (amount >= 1e7) return `${(amount / 1e6).toFixed()}M`
    if (amount >= 1e6) return `${(amount / 1e6).toFixed(1)}M`
    if (amount >= 1e4) return `${(amount / 1e3).toFixed()}k`
    if (amount >= 1e3) return `${(amount / 1e3).toFixed(1)}k`
    return amount.toFixed()
  }
  return `${Number(n) < 0 ? '-' : ''}$${short()}`
}

/** The color of an item, by its place in a ranking. */
export const rankColour = (i: number): string => palette[i % palette.length]!
const palette = [
  '#3da5ff',
  '#34d399',
  '#f5a623',
  '#a78bfa',
  '#f472b6',
  '#22d3ee',
  '#fbbf24',
  '#60a5fa',
  '#4ade80',
  '#fb7185',
  '#c084fc',
  '#2dd4bf',
]
/** The color of the one slice that stands for all items without a slice of their own. */
export const othersColour = '#5b6b82'
/** The color of the year before the chosen one. */
export const lastYearColour = '#8a98ad'

/** Rounds a position in a drawing to a tenth of a pixel. */
export const px = (n: number): number => Math.round(n * 10) / 10

/** Five lines across a drawing, each with its amount, from 0 to `top`, where the axis ends. `y` answers the position of an amount. */
export const gridLines = (left: number, right: number, top: number, y: (value: number) => number): Markup =>
  html`${[0, 0.25, 0.5, 0.75, 1].map(
    part =>
      html`<line class="grid" x1="${left}" x2="${right}" y1="${px(y(part * top))}" y2="${px(y(part * top))}" />
        <text x="${left - 8}" y="${px(y(part * top)) + 4}" text-anchor="end">${usdK(part * top)}</text>`,
  )}`

/** Says which color stands for what. */
export const legend = (...entries: (readonly [words: string, colour: string, isDashed?: boolean])[]): Markup =>
  html`<p class="legend">
    ${entries.map(
      ([words, colour, isDashed]) =>
        html`<span><i class="${isDashed ? 'dashed' : ''}" style="--of:${colour}"></i>${words}</span> `,
    )}
  </p>`
