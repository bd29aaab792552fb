// How a card stands on a territory's sheet.
import { $, draw, html, type Markup } from '../theme/index.ts'
import type { PeriodReading } from './period/reading.ts'
import { page, whenChanged } from './state.ts'

/** Draws a card into its place whenever its week was read. Where it has nothing to say, the place stays empty and does not show. */
export const sheetCard = (id: string, card: (data: PeriodReading, week: string) => Markup | null): void =>
  whenChanged(['sheet'], () => draw($(id), html`${page.DATA && card(page.DATA, page.WEEK)}`))

/** A territory without accounts has no sheet. Whether it has none, or only others may see them, this login can't tell everywhere. */
export const wireNone = (): void =>
  whenChanged(['sheet'], () => {
    $('none').hidden = !!page.DATA || page.UNREAD.includes('accounts')
    $('none').textContent = page.MYTERRS.some(({ id }) => id === page.TERR?.id)
      ? 'This territory has no accounts yet.'
      : 'Your login sees no accounts of this territory.'
  })
