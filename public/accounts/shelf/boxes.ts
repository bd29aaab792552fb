// What the boxes of a shelf line show: the typed value, the calculated figure in grey, the tooltip, and whether they can be typed into.
import { rnPct } from '../settings/fields.ts'
import type { Figures } from './figures.ts'
import type { Line } from './lines.ts'
import { fixed, num } from './pricing.ts'

/** What a box shows, as properties of its element. */
export interface BoxState {
  readOnly: boolean
  value: string
  placeholder: string
  title: string
}

const percent = (fraction: number | null) => (fraction === null ? '' : `${(fraction * 100).toFixed(1)}%`)
const asText = (figure: number | null | undefined) => String(figure ?? '')

/** Whether a figure is held as text, because it is no number, such as 60+5. Its box stays open until it is corrected. */
const isNoNumber = (figure: unknown) => typeof figure === 'string'

/**
 * Once somebody has typed a retail price, the markup box is read-only and shows the markup that this price amounts to. `rateState` does the same with
 * typed labor dollars and the hourly rate.
 */
export function markupState(line: Line, { price }: Figures): BoxState {
  if (price.retailIsManual && !isNoNumber(line.markup)) {
    return {
      readOnly: true,
      value: rnPct(price.markup),
      placeholder: '',
      title: `What the retail you typed works out to — ${percent(price.markup)} over cost. Clear Retail to set a markup instead.`,
    }
  }
  return {
    readOnly: false,
    value: rnPct(line.markup) || asText(line.markup),
    placeholder: rnPct(price.markupForBasis),
    title: `This line's markup as a percent over cost — ${percent(price.markupForBasis)} today. Empty follows the account.`,
  }
}

export function rateState(line: Line, { labor }: Figures): BoxState {
  if (labor.isManual && !isNoNumber(line.labor_rate)) {
    return {
      readOnly: true,
      value: fixed(labor.rateInForce),
      placeholder: '',
      title: 'What the Labor $ you typed works out to per hour. Clear Labor $ to set a rate instead.',
    }
  }
  return {
    readOnly: false,
    value: asText(line.labor_rate),
    placeholder: fixed(labor.rateForTime),
    title: "This line's own hourly rate. Empty follows the account.",
  }
}

/** The columns whose figure is calculated until somebody types another one. */
export const OVERRIDES = ['retail_price', 'container_incentive', 'labor_price'] as const

/** The calculated figure, which applies while the box is empty. The box shows it in grey. */
export const calculatedText = (key: (typeof OVERRIDES)[number], { price, labor }: Figures): string =>
  fixed({ retail_price: price.computedRetail, container_incentive: price.incCalc, labor_price: labor.computed }[key])

/** The size of a line's container, such as "55 gal" or "2 qt"; blank for a part that is sold as a unit. */
export const sizeOf = (line: Line): string => {
  const gallons = num(line.size_gallons) ?? 0
  if (gallons <= 0) return ''
  return gallons >= 1 ? `${gallons} gal` : `${Math.round(gallons * 400) / 100} qt`
}
