// Which cards each rung of the report (all territories, one, a dealer, a product) shows, from top to bottom. Two in brackets are side by side.
import { html, type Markup } from '../../theme/index.ts'
import { callsCard } from '../charts/calls/card.ts'
import { dealerMixCard } from '../charts/dealer.ts'
import { productBlock } from '../charts/products/block.ts'
import { lineCard, monthsCard, productCard, productShareCard } from '../charts/products/one.ts'
import { leadCard, moversCard, shareCard } from '../charts/sets.ts'
import { trendCard } from '../charts/trend.ts'
import { activeMonths, isUnknown, segOn, segPlural, segWords, spanWords } from '../figures.ts'
import { groupCard } from '../groups/card.ts'
import type { Report } from '../report.ts'
import { chosen, isStorePage, page } from '../state.ts'
import { boardCard, storesCard, terrRows, topCard } from './ranked.ts'

/** A card of the report. Null and false stand for none. */
type Card = Markup | null | false
/** A card by itself, or two side by side. */
export type CardRow = Card | [Card, Card]

export function cardsOf(report: Report): CardRow[] {
  // Products are always shown by what was reported sold, whichever figure is chosen.
  const sales = { ...report, upto: activeMonths(report.year, 'revenue') }
  if (chosen.product) return [[trendCard(sales), productShareCard(sales)], productCard(sales), lineCard(sales)]
  const productCards = isStorePage() ? [] : page.SOLD.isRead ? productBlock(sales) : [salesPendingWords()]
  if (chosen.dealer)
    return [[trendCard(report), dealerMixCard(sales)], callsCard(report), monthsCard(report), ...productCards]
  // If all purchases of the year are on documents that were not read, the charts would be empty, so they are left out.
  if (isUnknown(report) && !report.rows.some(({ ytd }) => ytd)) return [rankedCard(report), ...productCards]
  return [
    [trendCard(report), sharesOf(report)],
    [leadCard(report), moversCard(report)],
    rankedCard(report),
    ...productCards,
  ]
}

/** Shown in place of the products until they are read. */
const salesPendingWords = (): Markup =>
  html`<p class="card muted">${
    page.SOLD.error === null
      ? 'Reading what the dealers reported selling…'
      : `What the dealers reported selling could not be read: ${page.SOLD.error}`
  }</p>`

/** The ranked list: of a territory, of a group, of all stores of a login, or of the whole organization. */
function rankedCard(report: Report): Markup {
  if (chosen.terr) return boardCard(segOn() ? segWords().title : 'Accounts', report)
  if (page.VIEW === 'stores') return storesCard(report)
  return chosen.group ? groupCard(report) : topCard(report)
}

/** The card with the shares of the total: of each territory or, within a territory, a group or a login's stores, of each dealer. */
function sharesOf(report: Report): Markup {
  const { rows, figureName, year, upto } = report
  const whenWords = `${year}, ${spanWords(upto)}.`
  if (chosen.terr) {
    const sub = `Each ${segWords().one}'s share of territory ${chosen.terr}, ${whenWords}`
    return shareCard(`${figureName} concentration`, sub, rows, segWords().one, segPlural())
  }
  if (page.VIEW === 'stores')
    return shareCard(`${figureName} by store`, `Each store's share, ${whenWords}`, rows, 'store')
  if (chosen.group)
    return shareCard(`${figureName} across the group`, `Each member's share, ${whenWords}`, rows, 'member')
  return shareCard(
    `${figureName} by territory`,
    `Each territory's share of the ${segPlural()}, ${whenWords}`,
    terrRows(report),
    'territory',
    'territories',
  )
}
