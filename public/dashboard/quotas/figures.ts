// How the quota tracker writes its figures.
import { percentOf } from '../../session/index.ts'

const wholeNumber = new Intl.NumberFormat('en-US', { maximumFractionDigits: 0 })

/** -$1,235 */
export const usd = (amount: number): string =>
  `${amount < 0 ? '-' : ''}$${wholeNumber.format(Math.abs(Math.round(amount)))}`

/** 62.4%. Zero, and everything from 99.5% on, is written without a decimal. */
export const pct = (share: number): string => `${(share * 100).toFixed(share >= 0.995 || share === 0 ? 0 : 1)}%`

/** A rate as a number of percent: 0.005 becomes 0.5. */
export const rateOf = (fraction: number): string => percentOf(fraction, 2)
