// Quantities that were typed and not ordered come back when the browser has dropped the page and loads it again.
import { backWords, keepUnsaved } from '../page/index.ts'
import { $, element, html } from '../theme/index.ts'
import { isTyped } from './leave.ts'
import { page } from './state.ts'

const unsaved = keepUnsaved(
  () => page.ME?.id ?? null,
  () => (isTyped() ? { lines: page.LINES.filter(({ own }) => own), waiting: page.WAITING } : null),
)

/**
 * Puts back the typed quantities, for the next suggestion to take them over. To be called once the orders that are on their way could be read. If one
 * was placed since, it may have bought the same. Answers what to say.
 */
function putBack() {
  const work = page.WAITING && unsaved.take()
  if (!work) return ''
  if (page.WAITING!.some(id => !work.waiting?.includes(id)))
    return 'A stock order was placed since you typed here, so your quantities are not back.'
  page.LINES = work.lines.map(line => ({ ...line, terr: new Map() }))
  return backWords()
}

/** Has the order computed by `suggest`, with the quantities that were typed before. `waitingRead`: the reading of the orders that are on their way. */
export async function suggestWithUnsaved(suggest: () => Promise<void>, waitingRead: Promise<void>): Promise<void> {
  if (!unsaved.peek()) return suggest()
  await waitingRead
  const words = putBack()
  await suggest()
  if (words) $('orderMsg').append(element(html`<span> ${words}</span>`))
}
