// The history entries that the theme script makes itself, so that Back has something of the page's to take.

/** Entries of a card screen carry `rnScreen`, those of a layer `rnLayer`. */
export const isOurs = (state: unknown): boolean =>
  typeof state === 'object' && state !== null && ('rnScreen' in state || 'rnLayer' in state)

let underWay: (() => void) | null = null
let trips = Promise.resolve()
/** A Back has spent the entry of something that may stay open after all. */
let isOwed = false

export function pushOurs(mark: { rnScreen: string } | { rnLayer: 1 }): void {
  // What lies upon it may be left by a Back of its own, and that must not lead past it.
  if (isOwed) return void settleOwed(false).then(() => pushOurs(mark))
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

export const owe = (): void => void (isOwed = true)

/** Whoever owes an entry knows by now whether that is still needed. A question may have had it back already, to lie upon it. */
export function settleOwed(closes: boolean): Promise<void> {
  const isDue = isOwed && !closes
  isOwed = false
  return isDue ? giveBack() : trips
}

export const isLayer = (state: unknown): boolean => typeof state === 'object' && state !== null && 'rnLayer' in state

const stepBack = () =>
  new Promise<void>(resolve => {
    underWay = resolve
    history.back()
  })

/** Takes the entry of a layer away that has closed by itself. No page hears of it. */
export const dropLayer = (): Promise<void> =>
  (trips = trips.then(() => (isLayer(history.state) ? stepBack() : undefined)))

/** On a page that has just been loaded nothing is open yet that could take these entries. */
export function dropOld(): void {
  trips = trips.then(async () => {
    while (isOurs(history.state) && window.navigation?.canGoBack !== false) await stepBack()
  })
}

/** Whether a history event only ends such a way. */
export function endsGivingBack(): boolean {
  underWay?.()
  const ended = underWay !== null
  underWay = null
  return ended
}
