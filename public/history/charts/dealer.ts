// The ring chart on one dealer: what it sold against what it bought or, if one of the two is missing, the chosen figure by quarter.
import { html, type Markup } from '../../theme/index.ts'
import { dMonths, isUnknown, soFar, spanWords, sumTo } from '../figures.ts'
import type { Report } from '../report.ts'
import { card } from '../rungs/frame.ts'
import { chosen, isStorePage } from '../state.ts'
import { donut } from './donut.ts'
import { rankColour, usdK } from './scale.ts'
import { chartWidth } from './width.ts'
import { guide } from './words.ts'

/** A year's amounts by quarter, as a ring chart. `isIncomplete`: some purchases are unknown, so a sum of 0 shows as a dash. */
export function quartersRing(months: readonly number[], year: number, isIncomplete = false): Markup {
  const slices = [0, 1, 2, 3].map(i => ({
    label: `Q${i + 1}`,
    value: sumTo(months.slice(i * 3, i * 3 + 3)),
    colour: rankColour(i),
  }))
  const total = sumTo(months)
  return donut(chartWidth('narrow'), slices, isIncomplete && !total ? '—' : usdK(total), String(year))
}

/** The card with a dealer's ring chart: what it sold against what it bought or, if one of the two is missing, the chosen figure by quarter. */
export function dealerMixCard(report: Report): Markup {
  const { year, upto, figureName, isUnread } = report
  const dealer = chosen.dealer!
  const sold = soFar(dMonths(dealer, year, 'revenue'), upto)
  const bought = soFar(dMonths(dealer, year, 'purchases'), upto)
  if (isUnread || !(sold > 0 && bought > 0)) {
    const ring = quartersRing(dMonths(dealer, year), year, isUnknown(report) || !upto)
    return card('hShare', `${figureName} by quarter`, `${year}.`, ring)
  }
  /** What the sentence in the card calls the dealer: as the one that sold (`who`), and as the one that bought (`whom`). */
  const [who, whom] = isStorePage() ? ['you', 'you'] : ['the account', 'it']
  const slices = [
    { label: 'Kept after purchases', value: Math.max(0, sold - bought), colour: '#34d399' },
    { label: 'Bought from V&O', value: bought, colour: '#f5a623' },
  ]
  return card(
    'hShare',
    html`Sold against bought${guide}`,
    `What ${who} reported selling, ${year}, ${spanWords(upto)}, against what ${whom} bought from V&O in the same months.`,
    donut(chartWidth('narrow'), slices, `${(sold / bought).toFixed(1)}×`, 'sold per $1 bought'),
  )
}
