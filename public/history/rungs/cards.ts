// Which cards each rung of the report shows, from top to bottom. Two in brackets stand side by side.
import type { Markup } from '../../theme/index.ts'
import { segOn, segWords } from '../figures.ts'
import { groupCard } from '../groups/card.ts'
import type { Report } from '../report.ts'
import { chosen, page } from '../state.ts'
import { boardCard, storesCard, topCard } from './ranked.ts'

type Card = Markup | null | false
export type Line = Card | [Card, Card]

export function cardsOf(report: Report): Line[] {
  if (chosen.product) return []
  if (chosen.dealer) return []
  return setCards(report)
}

/** A territory, a group, all stores of a login, or the whole organisation. */
function setCards(report: Report): Line[] {
  const what = segOn() ? segWords().title : 'Accounts'
  if (chosen.terr) return [boardCard(what, report)]
  if (page.VIEW === 'stores') return [storesCard(report)]
  if (chosen.group) return [groupCard(report)]
  return [topCard(report)]
}
