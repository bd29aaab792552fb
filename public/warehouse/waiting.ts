// A folded card of the page opens by itself if work waits in it, but only once: a person who folds it again finds it folded.
import { $, rnScreenWanted, rnShutSet } from '../theme/index.ts'

/** The ids of the cards for which `openIfWaiting` was called already. */
const AUTO_OPENED = new Set<string>()

/** Opens a folded card of the page if loads or deliveries wait in it (`n`). Only the first call for each card does that. */
export function openIfWaiting(cardId: string, n: number): void {
  if (AUTO_OPENED.has(cardId)) return
  AUTO_OPENED.add(cardId)
  if (!n || rnScreenWanted()) return
  $(cardId).classList.remove('shut')
  rnShutSet().add(`!${cardId}`)
}
