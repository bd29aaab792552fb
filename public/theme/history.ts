// The entries that this script itself adds to the browser's history, so that Back closes a card or a dialog before it leaves the page.

/** Whether this script has made a history entry. The entry of a card that fills the screen has `rnScreen`, that of an overlay `rnLayer`. */
export const isOwnEntry = (state: unknown): boolean =>
  typeof state === 'object' && state !== null && ('rnScreen' in state || 'rnLayer' in state)

/** Ends the step through the history that is under way. `stepsDone` resolves when all steps are done. */
let endStep: (() => void) | null = null
let stepsDone = Promise.resolve()
/** Whether a Back has used up the history entry of a card that may stay open after all. Then the card gets the entry back. */
let isEntryOwed = false

/** Adds an entry to the browser's history, for Back to use up. `mark`: the card or the overlay that this Back closes. */
export function pushEntry(mark: { rnScreen: string } | { rnLayer: 1 }): void {
  // A Back has used up the history entry of the card below this overlay. The card gets it back first. Otherwise one Back would close the overlay, and
  // the next would leave the page instead of closing the card.
  if (isEntryOwed) return void settleOwedEntry(false).then(() => pushEntry(mark))
  // During a step through the history, the new entry waits until the step is done. Otherwise it could end up anywhere.
  if (endStep) return void (stepsDone = stepsDone.then(() => pushEntry(mark)))
  try {
    history.pushState({ ...(history.state as object | null), ...mark }, '')
  } catch {
    // Some browsers throw an error when a page adds too many entries in a short time. The card or overlay then has no entry, and Back may leave the
    // page.
  }
}

/**
 * Undoes a Back that has closed nothing, by going forward to the entry that it left. A new entry would not do: browsers skip entries that a page adds
 * without a touch in between, so the next Back would leave the page and lose its work.
 */
export function undoBack(): Promise<void> {
  return (stepsDone = stepsDone.then(() =>
    window.navigation?.canGoForward === false
      ? undefined
      : new Promise<void>(resolve => {
          endStep = resolve
          history.forward()
        }),
  ))
}

/** Call it when a Back has used up the history entry of a card that may stay open after all. */
export const oweEntry = (): void => void (isEntryOwed = true)

/**
 * Brings back the history entry of a card after a Back has used it up. Does nothing if the card closes (`closes`), or if the entry is already back
 * because a question has opened over the card.
 */
export function settleOwedEntry(closes: boolean): Promise<void> {
  const isDue = isEntryOwed && !closes
  isEntryOwed = false
  return isDue ? undoBack() : stepsDone
}

/** Whether a history entry belongs to an overlay. */
export const isLayer = (state: unknown): boolean => typeof state === 'object' && state !== null && 'rnLayer' in state

/** Goes one step back in the browser's history, and resolves when that is done. */
const stepBack = () =>
  new Promise<void>(resolve => {
    endStep = resolve
    history.back()
  })

/** Removes the history entry of an overlay that was closed by anything else than Back. Nothing on the page reacts to this step back. */
export const dropLayerEntry = (): Promise<void> =>
  (stepsDone = stepsDone.then(() => (isLayer(history.state) ? stepBack() : undefined)))

/** Removes the history entries that this script has added before a reload: the cards and overlays that they would close are no longer open. */
export function dropOldEntries(): void {
  stepsDone = stepsDone.then(async () => {
    while (isOwnEntry(history.state) && window.navigation?.canGoBack !== false) await stepBack()
  })
}

/** Whether a `popstate` event comes from a step back or forward that this file has made by itself. Nothing else may react to such an event. */
export function endsOwnStep(): boolean {
  endStep?.()
  const ended = endStep !== null
  endStep = null
  return ended
}
