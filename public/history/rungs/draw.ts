// The report, drawn anew from what is chosen and what was read.
import { $, draw, html, rnMakeCollapsible, rnShutSet } from '../../theme/index.ts'
import { changed, whenChanged } from '../changed.ts'
import { reportOf } from '../report.ts'
import { chosen, isStorePage, page } from '../state.ts'
import { cardsOf, type Line } from './cards.ts'
import { drawHead } from './head.ts'

export function wireDrawing(): void {
  whenChanged(['report'], drawReport)
}

async function drawReport(): Promise<void> {
  // Prices and months may arrive before the history, or for a store that has none.
  if (!page.YEARS.length || (isStorePage() && !page.MINE)) return
  if (!page.YEARS.includes(chosen.year)) chosen.year = page.YEARS[0]!
  // Only test documents told of it, and they don't count any more.
  if (!page.DEALERS.has(chosen.dealer ?? '')) chosen.dealer = null
  const report = reportOf()
  const goOn = keepFocus()
  drawHead(report)
  draw($('body'), html`${cardsOf(report).map(line)}`)
  foldCards()
  goOn()
  await changed('drawn')
}

const line = (cards: Line) => (Array.isArray(cards) ? html`<div class="pair">${cards}</div>` : cards)

/** A control that is drawn again keeps the keyboard. */
function keepFocus(): () => void {
  const holder = document.activeElement
  const card = holder?.closest('#body .card')
  if (!holder || !card) return () => {}
  return () => {
    const same = [...document.querySelectorAll<HTMLElement>(`#${card.id} ${holder.localName}`)]
    same.find(({ textContent }) => textContent === holder.textContent)?.focus({ preventScroll: true })
  }
}

/** Those that were on the page before stay as the reader left them. */
let seen = new Set<string>()

/** Cards begin open. A store's page is short enough to stand as it is. */
function foldCards(): void {
  if (page.VIEW !== 'report') return
  window.RN_CARD_SCREENS = true
  const cards = [$('headCard'), ...$('body').querySelectorAll<HTMLElement>('.card')]
  for (const card of cards) {
    if (!seen.has(card.id)) rnShutSet().add(`!${card.id}`)
    seen.add(card.id)
    rnMakeCollapsible(card)
  }
}
