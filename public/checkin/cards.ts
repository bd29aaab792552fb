// Draws the cards of a territory's check-in sheet.
import { $, draw, html, type Markup } from '../theme/index.ts'
import type { PeriodReading } from './period/reading.ts'
import { page, whenChanged } from './state.ts'

/** Draws a card whenever a week was read. If `card` answers null, the card's place stays empty and hidden. */
export const wireSheetCard = (id: string, card: (data: PeriodReading, week: string) => Markup | null): void =>
  whenChanged(['sheet'], () => draw($(id), html`${page.DATA && card(page.DATA, page.WEEK)}`))

/** Says why there is no sheet: the territory has no stores, or, if it isn't one of this login's, the login may not see them. */
export const wireNone = (): void =>
  whenChanged(['sheet'], () => {
    $('none').hidden = !!page.DATA || page.UNREAD.includes('accounts')
    $('none').textContent = page.MYTERRS.some(({ id }) => id === page.TERR?.id)
      ? 'This territory has no accounts yet.'
      : 'Your login sees no accounts of this territory.'
  })
