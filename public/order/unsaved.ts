// Quantities that were typed and not ordered come back when the browser has dropped the page and loads it again.
import { backWords, keepUnsaved } from '../page/index.ts'
import { $, element, html } from '../theme/index.ts'
import { linesToOrder } from './leave.ts'
import { page } from './state.ts'
import { noteTakenOff, takenOff } from './suggest.ts'

const unsaved = keepUnsaved(
  () => page.ME?.id ?? null,
  () => {
    const lines = linesToOrder()
    return lines.length || takenOff.size ? { lines, takenOff: [...takenOff], waiting: page.WAITING } : null
  },
)

/**
 * Has the order computed by `suggest`, with the quantities that were typed before. `waitingRead`: the reading of the orders that are on their way. If
 * one was placed since, it may have bought the same.
 */
export async function suggestWithUnsaved(suggest: () => Promise<void>, waitingRead: Promise<void>): Promise<void> {
  if (!unsaved.peek()) return suggest()
  await waitingRead
  const work = page.WAITING && unsaved.take()
  if (!work) return suggest()
  const { lines, waiting } = work
  // A page of version 1.3.3 has kept no `takenOff`.
  const keys = new Set(work.takenOff)
  const wasPlaced = page.WAITING!.some(id => !waiting?.includes(id))
  if (!wasPlaced) page.LINES = lines.map(line => ({ ...line, terr: new Map() }))
  const suggested = suggest()
  if (!wasPlaced) keys.forEach(noteTakenOff)
  await suggested
  // Parts that nobody needs any more are not on the order, whatever was typed.
  const missing = lines.filter(({ key }) => !page.LINES.some(line => line.key === key)).map(({ part_no }) => part_no)
  const words = wasPlaced
    ? 'A stock order was placed since you typed here, so your quantities are not back.'
    : (keys.size > 0 || missing.length < lines.length) && backWords(missing)
  if (words) $('orderMsg').append(element(html`<span> ${words}</span>`))
}
