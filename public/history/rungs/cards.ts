// Which cards each rung of the report shows, from top to bottom. Two in brackets stand side by side, the wider one first.
import type { Markup } from '../../theme/index.ts'
import { segOn, segPlural, segWords, spanWords, type Ranked } from '../figures.ts'
import { groupCard } from '../groups/card.ts'
import type { Report } from '../report.ts'
import { chosen, page } from '../state.ts'
import { boardCard, storesCard, terrRows, topCard } from './ranked.ts'

type Card = Markup | null | false
export type Line = Card | [Card, Card]

export function cardsOf(report: Report): Line[] {
  if (chosen.product) return productCards(report)
  if (chosen.dealer) return dealerCards(report)
  return setCards(report)
}

const productCards = (_report: Report): Line[] => []

const dealerCards = (_report: Report): Line[] => []

/** A territory, a group, all stores of a login, or the whole organisation. */
const setCards = (report: Report): Line[] => [rankedCard(report)]

/** What the lists of a set are called. */
export function setWord(): string {
  if (page.VIEW === 'stores') return 'Stores'
  if (chosen.group) return 'Group'
  return segOn() ? segWords().title : 'Accounts'
}

function rankedCard(report: Report): Markup {
  if (chosen.terr) return boardCard(setWord(), report)
  if (page.VIEW === 'stores') return storesCard(report)
  return chosen.group ? groupCard(report) : topCard(report)
}

/** How the figure is shared out in a set: a title, a line, the rows, and the word for them. */
export function sharesOf(report: Report): [title: string, sub: string, rows: Ranked[], word: string] {
  const { label, year, upto, rows } = report
  const when = `${year}, ${spanWords(upto)}.`
  if (chosen.terr) {
    const sub = `Each ${segWords().one}'s share of territory ${chosen.terr}, ${when}`
    return [`${label} concentration`, sub, rows, segPlural()]
  }
  if (page.VIEW === 'stores') return [`${label} by store`, `Each store's share, ${when}`, rows, 'stores']
  if (chosen.group) return [`${label} across the group`, `Each member's share, ${when}`, rows, 'members']
  const territories = terrRows(report)
  const sub = `Each territory's share of the ${segPlural()}, ${when}`
  return [`${label} by territory`, sub, territories, territories.length === 1 ? 'territory' : 'territories']
}
