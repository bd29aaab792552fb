// The chosen figure by month, as lines or as bars.
import { device, html, type Markup } from '../../theme/index.ts'
import { inScope, lastDataMonth, monthsOf } from '../figures.ts'
import type { Report } from '../report.ts'
import { card } from '../rungs/frame.ts'
import { chosen, page } from '../state.ts'
import { areaChart } from './area.ts'
import { lastYearColour, legend } from './scale.ts'
import { chartWidth } from './width.ts'
import { guide } from './words.ts'
import { yearBars } from './years.ts'

/** Where the device keeps whether the chart has lines or bars. */
const modeKey = 'rn.histChart'

/** Keeps the choice of lines or bars on this device, for the whole report. */
export const setChartMode = (mode: string): boolean => device.write(modeKey, mode)
const isBars = (): boolean => device.read(modeKey) === 'bars'

const sourceTexts = {
  product:
    "A product is only on the Revenue sheet — the Invoice tab carries a call's total, never its parts — so this is what the dealer reported selling of it, a guide.",
  purchases: 'Invoiced by V&O on each call, off the Invoice tab.',
  revenue: 'What the dealer reported selling to its customers, off the Revenue sheet — a guide, not a figure of ours.',
}

export function trendCard(report: Report): Markup {
  const { year } = report
  // Purchases are not known by product, so a product's chart shows what dealers reported selling.
  const isGuideOnly = !!chosen.product && chosen.metric === 'purchases'
  const [cur, prev, prev2] = isGuideOnly
    ? ([0, 1, 2].map(ago => monthsOf(year - ago, inScope, 'revenue')) as [number[], number[], number[]])
    : [report.cur, report.prev, report.prev2]
  /** Whether the chart shows what dealers reported selling, and not what was invoiced. */
  const isGuide = isGuideOnly || chosen.metric === 'revenue'
  const hasDocuments = !isGuide && page.PURCHASES.some(row => row.isLive && row.year === year && inScope(row))
  /** Whether purchases are missing, because this login can't open the documents of some stores. */
  const isIncomplete = !isGuide && report.isUnread && page.LIVE.isRead
  const sub = html`${sourceTexts[isGuideOnly ? 'product' : chosen.metric]}${
    hasDocuments && " After an account's last runsheet visit, the months are the app's own completed invoices."
  }${isIncomplete && " For stores that your login can't open, only the runsheets count, so the year is not complete."}`
  const modeButton = (mode: string, words: string) =>
    html`<button type="button" value="${mode}" aria-pressed="${String(isBars() === (mode === 'bars'))}">${words}</button>`
  const modeSwitch = html`<div class="switch shutHide noprint" role="group" aria-label="Drawn as" data-chart>
    ${modeButton('line', 'Line')}${modeButton('bars', 'Bars')}
  </div>`
  const series = [
    { year, months: cur, colour: 'var(--accent)' },
    { year: year - 1, months: prev, colour: '#7a8fa8' },
    { year: year - 2, months: prev2, colour: '#4a5a6e' },
  ]
  const months = { ...monthsShown(report, isGuide ? cur : null), ...(isIncomplete && { fairN: 0 }) }
  const drawing = isBars()
    ? html`${yearBars(series)}${legend(...series.map(({ year, colour }) => [String(year), colour] as const))}`
    : html`${areaChart(chartWidth('wide'), { year, cur, prev, ...months })}
      ${legend([String(year), 'var(--accent)'], [String(year - 1), lastYearColour, true])}`
  const title = html`${isGuide ? 'Revenue' : 'Purchases'} by month${isGuide && guide}`
  return card('hTrend', title, sub, drawing, modeSwitch)
}

/**
 * How many months of the year are drawn (`curN`), and how many of these can be compared with the year before (`fairN`). `reported`: the months of
 * reported sales; null for purchases.
 */
function monthsShown(
  { year, upto, isUnread }: Report,
  reported: readonly number[] | null,
): { curN: number; fairN: number } {
  if (year !== page.YEARS[0]) return { curN: 12, fairN: 12 }
  // Dealers report their sales later than their purchases are invoiced. The chart ends with the last month reported: later months are unknown, not 0.
  const reportedMonths = reported ? reported.findLastIndex(month => month !== 0) + 1 : 12
  const last = Math.min(reportedMonths, lastDataMonth(year))
  // If a dealer's documents were not read, nothing is known about the time after the last month with figures, so the chart ends there.
  if (!reported && isUnread && (chosen.dealer || !page.LIVE.isRead)) return { curN: last, fairN: last }
  return { curN: Math.min(reportedMonths, Math.max(upto, last)), fairN: upto }
}
