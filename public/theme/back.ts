// Lets the browser's Back close what is drawn over a page, one thing at a time, before it changes the page itself.
import { dropLayerEntry, dropOldEntries, endsOwnStep, isLayer, pushEntry, undoBack } from './history.ts'
import { backOnScreen } from './screens.ts'

/** Something drawn over the page, which Back closes. `close` answers false when it stays open for now. */
interface Layer {
  isOpen: () => boolean
  close: () => boolean | void
  /** Whether the overlay adds an entry to the browser's history when it opens. */
  hasEntry: boolean
}

/** All overlays that were registered (`rnBackLayer`), open or not. */
const layers: Layer[] = []

/**
 * Lets Back close an overlay, such as a dialog. Called once for each. Of several open ones, the one that was registered first closes first.
 * `hasEntry` is false for an overlay that adds no entry to the browser's history: the Back that closes it uses up an entry of the page, which is then
 * restored.
 */
export function rnBackLayer(isOpen: Layer['isOpen'], close: Layer['close'], hasEntry = true): void {
  layers.push({ isOpen, close, hasEntry })
}

/** Call it when an overlay has opened: Back then closes the overlay. */
export const rnBackLayerOpened = (): void => pushEntry({ rnLayer: 1 })

/**
 * Call it when an overlay was closed by anything else than Back. It removes the overlay's entry from the browser's history, so that the next Back
 * acts on the page again.
 */
export const rnBackLayerLeft = dropLayerEntry

/** Closes an overlay whose own close button was pressed. */
export function rnBackLayerDone(): void {
  if (isLayer(history.state)) history.back()
  else for (const layer of layers) if (layer.isOpen()) layer.close()
}

/** Lets Back close the first overlay that is open. Answers whether there was one. */
function closeFirstLayer(): boolean {
  const layer = layers.find(({ isOpen }) => isOpen())
  if (!layer) return false
  if (!layer.hasEntry) void undoBack()
  if (layer.close() === false) void undoBack()
  return true
}

export function setUpBack(): void {
  addEventListener(
    'popstate',
    event => {
      if (endsOwnStep() || closeFirstLayer() || backOnScreen()) event.stopImmediatePropagation()
    },
    true,
  )
  dropOldEntries()
}
