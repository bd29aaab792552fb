// Back closes what is drawn over a page, one thing at a time, before it changes the page itself.
import { dropLayer, dropOld, endsGivingBack, giveBack, isLayer, pushOurs } from './history.ts'
import { backOnScreen } from './screens.ts'

/** `close` may answer that the overlay stays, for now. */
interface Layer {
  isOpen: () => boolean
  close: () => boolean | void
  hasEntry: boolean
}

const layers: Layer[] = []

/**
 * Registers an overlay, once; of several open ones the first registered closes first. One that pushes no history entry
 * says so: the entry that a Back spends on it is the page's own, and is given back.
 */
export function rnBackLayer(isOpen: Layer['isOpen'], close: Layer['close'], hasEntry = true): void {
  layers.push({ isOpen, close, hasEntry })
}

/** For an overlay that has just opened. */
export const rnBackLayerOpened = (): void => pushOurs({ rnLayer: 1 })

/** For an overlay that has closed by itself: the next Back is the page's again. */
export const rnBackLayerLeft = dropLayer

/** For an overlay's own close button. */
export function rnBackLayerDone(): void {
  if (isLayer(history.state)) history.back()
  else for (const layer of layers) if (layer.isOpen()) layer.close()
}

function closeFirstLayer(): boolean {
  const layer = layers.find(({ isOpen }) => isOpen())
  if (!layer) return false
  if (!layer.hasEntry) void giveBack()
  if (layer.close() === false) void giveBack()
  return true
}

export function setUpBack(): void {
  addEventListener(
    'popstate',
    event => {
      if (endsGivingBack() || closeFirstLayer() || backOnScreen()) event.stopImmediatePropagation()
    },
    true,
  )
  dropOld()
}
