// A folded card opens by itself if work waits in it, but only once: a person who folds it again finds it folded.
import { $, rnScreenWanted, rnShutSet } from '../theme/index.ts'

/** The cards for which `openIfWaiting` was called already. */
const AUTO_OPENED = new Set<string>()

/** Opens a card if `n` loads or deliveries wait in it. Only the first call for each card does that. */
export function openIfWaiting(cardId: string, n: number): void {
  if (AUTO_OPENED.has(cardId)) return
  AUTO_OPENED.add(cardId)
  if (!n || rnScreenWanted()) return
  $(cardId).classList.remove('shut')
  rnShutSet().add(`!${cardId}`)
}
