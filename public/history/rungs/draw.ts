// The report, drawn anew from what is chosen and what was read.
import { $, draw, html, rnMakeCollapsible, rnShutSet } from '../../theme/index.ts'
import { changed, whenChanged } from '../changed.ts'
import { reportOf } from '../report.ts'
import { chosen, isStorePage, page } from '../state.ts'
import { cardsOf, type CardRow } from './cards.ts'
import { drawHead } from './head.ts'

export function wireDrawing(): void {
  whenChanged(['report'], drawReport)
}

async function drawReport(): Promise<void> {
  // There may be nothing to draw: perhaps no purchases or sales were read yet, or the store has none.
  if (!page.YEARS.length || (isStorePage() && !page.MINE)) return
  if (!page.YEARS.includes(chosen.year)) chosen.year = page.YEARS[0]!
  // The chosen dealer may be known from test documents alone. When those aren't counted any more, the dealer is gone from the page.
  if (!page.DEALERS.has(chosen.dealer ?? '')) chosen.dealer = null
  const report = reportOf()
  const restoreFocus = keepFocus()
  drawHead(report)
  draw($('body'), html`${cardsOf(report).map(cardRowHtml)}`)
  foldCards()
  restoreFocus()
  await changed('drawn')
}

const cardRowHtml = (cards: CardRow) => (Array.isArray(cards) ? html`<div class="pair">${cards}</div>` : cards)

/** Answers a function that gives the focus back to the same control after the redraw. */
function keepFocus(): () => void {
  const focused = document.activeElement
  const card = focused?.closest('#body .card')
  if (!focused || !card) return () => {}
  return () => {
    const candidates = [...document.querySelectorAll<HTMLElement>(`#${card.id} ${focused.localName}`)]
    candidates.find(({ textContent }) => textContent === focused.textContent)?.focus({ preventScroll: true })
  }
}

/** The ids of cards that have been on the page: they stay open or folded as the reader left them. */
let seenCards = new Set<string>()

/** Lets the cards fold; they begin open. A store's page is short and needs no folding. */
function foldCards(): void {
  if (page.VIEW !== 'report') return
  window.RN_CARD_SCREENS = true
  const cards = [$('headCard'), ...$('body').querySelectorAll<HTMLElement>('.card')]
  for (const card of cards) {
    if (!seenCards.has(card.id)) rnShutSet().add(`!${card.id}`)
    seenCards.add(card.id)
    rnMakeCollapsible(card)
  }
}
