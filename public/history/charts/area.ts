// Draws the chosen year as a line with its area filled, and the year before as a dashed line.
import { html, type Markup } from '../../theme/index.ts'
import { MON, pct, pctCell, usd } from '../formats.ts'
import { tipAttr } from '../target.ts'
import { gridLines, lastYearColour, niceMax, px } from './scale.ts'

/** In pixels: the margins at the left, at the right and at the top; how far down the line for 0 is; and the drawing's height. */
const [left, right, top, base, height] = [58, 12, 12, 222, 250]
const accent = 'var(--accent)'

/** Counts the charts, because each has a gradient with an id of its own. */
let chartCount = 0

interface Years {
  year: number
  /** The amounts month by month: of `year`, and of the year before. */
  cur: readonly number[]
  prev: readonly number[]
  /** How many months of the year are drawn. */
  curN: number
  /** How many of the drawn months can be compared with the year before. The months after them are drawn dashed. */
  fairN?: number
}

export function areaChart(width: number, { year, cur, prev, curN, fairN: fair = curN }: Years): Markup {
  /** How many of the drawn months can be compared with the year before. */
  const fairN = Math.min(curN, fair)
  const axisEnd = niceMax(Math.max(1, ...cur.slice(0, curN), ...prev))
  const monthWidth = (width - left - right) / 11
  const x = (i: number) => px(left + i * monthWidth)
  const y = (value: number) => px(base - (value / axisEnd) * (base - top))
  const points = (months: readonly number[], from = 0) =>
    months.map((value, i) => `${x(from + i)},${y(value)}`).join(' ')
  const dot = (value: number, i: number, r: number, colour: string, more?: Markup | false) =>
    html`<circle class="dot" cx="${x(i)}" cy="${y(value)}" r="${r}" stroke="${colour}"${more}/>`
  const dashedAttrs = html` stroke-dasharray="2 2" opacity=".7"`
  const gradientId = `ag${++chartCount}`

  /** The dashed line for the year before. */
  const lastYear =
    prev.some(value => value > 0) &&
    html`<polyline points="${points(prev)}" fill="none" stroke="${lastYearColour}" stroke-width="2" stroke-dasharray="5 4" />
      ${prev.map((value, i) => dot(value, i, 3, lastYearColour))}`
  /** The line for the chosen year, and the filled area below it. */
  const thisYear =
    fairN > 0 &&
    html`<linearGradient id="${gradientId}" x1="0" x2="0" y1="0" y2="1">
        <stop offset="0" stop-color="${accent}" stop-opacity=".42" />
        <stop offset="1" stop-color="${accent}" stop-opacity="0" />
      </linearGradient>
      <polygon points="${x(0)},${base} ${points(cur.slice(0, fairN))} ${x(fairN - 1)},${base}" fill="url(#${gradientId})" />
      <polyline points="${points(cur.slice(0, fairN))}" fill="none" stroke="${accent}" stroke-width="2.5" stroke-linejoin="round" />`
  /** The month at which the line for the chosen year becomes dashed: the last one that can be compared, so that both pieces join. */
  const partialFrom = Math.max(0, fairN - 1)
  /** The dashed piece of the line, for the months that can't be compared with the year before yet. */
  const partial =
    curN > fairN &&
    html`<polyline points="${points(cur.slice(partialFrom, curN), partialFrom)}" fill="none" stroke="${accent}" stroke-width="2" stroke-dasharray="3 4" opacity=".7" />`

  const tipWords = (i: number): Markup => {
    const [now, before] = [cur[i] ?? 0, prev[i] ?? 0]
    const change = !!now && !!before && i < fairN && html` ${pctCell(pct(now, before))}`
    return html`<b>${MON[i]}</b>
      ${i < curN && html`<br>${year}: ${usd(now)}`}
      ${before !== 0 && html`<br><span class="muted">${year - 1}: ${usd(before)}</span>${change}`}
      ${i < curN && i >= fairN && html`<br><span class="gold">${fairN ? 'a partial month, left out of the year to date' : 'not compared yet'}</span>`}`
  }
  const readAloud = (months: readonly number[]) => months.map((value, i) => `${MON[i]} ${usd(value)}`).join(', ')

  return html`<svg class="viz" width="${width}" height="${height}" viewBox="0 0 ${width} ${height}" role="img"
    aria-label="${year}: ${readAloud(cur.slice(0, curN))}. ${year - 1}: ${readAloud(prev)}.">
    ${gridLines(left, width - right, axisEnd, y)}
    ${MON.map((name, i) => html`<text x="${x(i)}" y="${height - 8}" text-anchor="middle">${width < 430 ? name[0] : name}</text>`)}
    ${lastYear}${thisYear}${partial}
    ${cur.slice(0, curN).map((value, i) => dot(value, i, 4.5, accent, i >= fairN && dashedAttrs))}
    ${MON.map(
      (_, i) =>
        (i < curN || !!prev[i]) &&
        html`<rect x="${px(x(i) - monthWidth / 2)}" y="${top}" width="${px(monthWidth)}" height="${base - top}" fill="transparent"${tipAttr(tipWords(i))}/>`,
    )}
  </svg>`
}
