// The cards on products: a ranking of those that sold most, the share of each, and the list of all.
import { counted, html, type Markup } from '../../../theme/index.ts'
import { segPlural, spanWords } from '../../figures.ts'
import type { Report } from '../../report.ts'
import { card } from '../../rungs/frame.ts'
import { chosen, page } from '../../state.ts'
import { donut } from '../donut.ts'
import { ranking } from '../ranking.ts'
import { rankColour, usdK } from '../scale.ts'
import { slicesOf } from '../sets.ts'
import { chartWidth } from '../width.ts'
import { barText, comparison, guide } from '../words.ts'
import { productSums, type ProductSum } from './sums.ts'
import { productsCard } from './table.ts'

const nameOf = ({ name, code }: ProductSum): string => name || code || '?'

/** The cards on products, from top to bottom. Two in brackets are side by side. */
export function productBlock(report: Report): (Markup | null | [Markup, Markup])[] {
  const products = productSums(report)
  if (!products.length) return []
  const sold = products.filter(({ ytd }) => ytd > 0)
  return [[topProductsCard(report, sold), mixCard(report, sold)], productsCard(report, products)]
}

function topProductsCard(report: Report, sold: ProductSum[]): Markup {
  const { year, upto } = report
  /** Words for the text above the bars: who sold the products, and what a tap on a product shows. */
  const [who, next] = chosen.dealer
    ? ['this account', 'its months']
    : chosen.terr
      ? ['the territory', "the territory's accounts"]
      : [`the ${segPlural()}`, page.VIEW === 'stores' ? 'them' : 'the territories']
  const bars = sold.slice(0, 15).map((product, i) => ({
    label: nameOf(product),
    value: product.ytd,
    colour: rankColour(i),
    to: product.data,
    text: barText(product),
    tip: html`<b>${nameOf(product)}</b> <span class="muted">${product.code}</span>${comparison(product, report)}`,
  }))
  const sub = `What ${who} reported selling, ${year}, ${spanWords(upto)}. Tap a product to see it across ${next}.`
  return card('hTopProd', html`Top products${guide}`, sub, ranking(chartWidth('wide'), bars))
}

function mixCard({ year, upto }: Report, sold: ProductSum[]): Markup {
  const total = sold.reduce((sum, { ytd }) => sum + ytd, 0)
  const slices = slicesOf(
    sold.map(product => ({ ...product, name: nameOf(product) })),
    7,
    'more products',
  )
  const sub = `Each product's share of what was reported sold, ${year}, ${spanWords(upto)}.`
  const ring = donut(chartWidth('narrow'), slices, usdK(total), counted(sold.length, 'product'))
  return card('hMix', html`Product mix${guide}`, sub, ring)
}
