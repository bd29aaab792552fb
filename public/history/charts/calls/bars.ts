import { html, type Markup } from '../../../theme/index.ts'
import { num1, usd, usD, usMD } from '../../formats.ts'
import { tipAttr } from '../../target.ts'
import { gridLines, legend, niceMax, px } from '../scale.ts'
import { chartWidth } from '../width.ts'
import type { Call } from './read.ts'

/** In pixels: the margins at the left, at the right and at the top; how far down the line for 0 is; and the drawing's height. */
const [left, right, top, base, height] = [58, 10, 12, 184, 230]
/** The colors for a call on the old runsheets, for one that is known from this system's own documents, and for the incentives on top of either. */
const colours = { sheet: '#3da5ff', app: '#22d3ee', incentive: '#f5a623' }

function tipWords({ date, cost, total, units, documents }: Call): Markup {
  const source = documents
    ? `the app${documents.map(({ no, isTest }) => `${no ? ` · ${no}` : ''}${isTest ? ' · test' : ''}`).join('')}`
    : 'runsheet'
  return html`<b>${usD(date)}</b> <span class="muted">· ${source}</span><br>Purchases ${usd(cost)}
    ${total > cost && html`<br>+ incentive ${usd(total - cost)} = ${usd(total)}`}
    ${!!units && html`<br>${num1(units)} units`}`
}

/** A bar for each call: what the goods cost, and on top of that the incentives. */
export function callBars(calls: Call[], width = chartWidth('full')): Markup {
  const axisEnd = niceMax(Math.max(1, ...calls.map(({ total }) => total)))
  const callWidth = (width - left - right) / calls.length
  const barWidth = Math.max(2, Math.min(callWidth * 0.66, 40))
  const y = (value: number) => base - (value / axisEnd) * (base - top)
  const maxLabels = Math.max(1, Math.floor((width - left) / 30))
  /** With 2, every other call has its date below it: there is no room for all dates. */
  const labelStep = Math.ceil(calls.length / maxLabels)
  /** A piece of a bar, from one amount to another. `x`: the middle of the bar. */
  const block = (x: number, from: number, to: number, colour: string) =>
    to > from &&
    html`<rect x="${px(x - barWidth / 2)}" y="${px(y(to))}" width="${px(barWidth)}" height="${px(y(from) - y(to))}" rx="2" fill="${colour}" />`
  const bar = (call: Call, i: number) => {
    const x = left + callWidth * (i + 0.5)
    const { cost, total, documents, date } = call
    return html`<g${tipAttr(tipWords(call))}>
        <rect x="${px(x - callWidth / 2)}" y="${top}" width="${px(callWidth)}" height="${base - top}" fill="transparent" />
        ${block(x, 0, cost, documents ? colours.app : colours.sheet)}${block(x, Math.max(0, cost), total, colours.incentive)}
      </g>
      ${i % labelStep === 0 && html`<text x="${px(x)}" y="198" text-anchor="end" transform="rotate(-40 ${px(x)} 198)">${usMD(date)}</text>`}`
  }
  const hasDocuments = calls.some(({ documents }) => documents)
  const legendEntries = [
    ['Purchases, runsheet', colours.sheet],
    ...(hasDocuments ? [['Purchases, the app', colours.app]] : []),
    ['Incentive / spiff', colours.incentive],
  ] as [string, string][]
  return html`<svg class="viz" width="${width}" height="${height}" viewBox="0 0 ${width} ${height}" role="img" aria-label="Purchases by visit, listed below">
      ${gridLines(left, width - right, axisEnd, y)}${calls.map(bar)}
    </svg>
    ${legend(...legendEntries)}`
}
