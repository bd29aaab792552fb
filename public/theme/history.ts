// The history entries that the theme script makes itself, so that Back has something of the page's to take.

/** Entries of a card screen carry `rnScreen`, those of a layer `rnLayer`. */
export const isOurs = (state: unknown): boolean =>
  typeof state === 'object' && state !== null && ('rnScreen' in state || 'rnLayer' in state)

let underWay: (() => void) | null = null
let trips = Promise.resolve()

export function pushOurs(mark: { rnScreen: string } | { rnLayer: 1 }): void {
  // An entry made while the page is on its way to another would land anywhere.
  if (underWay) return void (trips = trips.then(() => pushOurs(mark)))
  try {
    history.pushState({ ...(history.state as object | null), ...mark }, '')
  } catch {
    // Browsers limit how often a page may do this; Back then acts on the page itself.
  }
}

/**
 * Undoes a Back that closed nothing of its own: the entry that it left shows again. Pushing the entry anew would not do:
 * without a touch in between, browsers pass over such entries at the next Back, and the page would be left with its work.
 */
export function giveBack(): Promise<void> {
  return (trips = trips.then(() =>
    window.navigation?.canGoForward === false
      ? undefined
      : new Promise<void>(resolve => {
          underWay = resolve
          history.forward()
        }),
  ))
}

export const isLayer = (state: unknown): boolean => typeof state === 'object' && state !== null && 'rnLayer' in state

/** Takes the entry of a layer away that has closed by itself. No page hears of it. */
export function dropLayer(): Promise<void> {
  return (trips = trips.then(() =>
    isLayer(history.state)
      ? new Promise<void>(resolve => {
          underWay = resolve
          history.back()
        })
      : undefined,
  ))
}

/** Whether a history event only ends such a way. */
export function endsGivingBack(): boolean {
  underWay?.()
  const ended = underWay !== null
  underWay = null
  return ended
}
