// The buttons of a delivery. While the act of one button runs, further presses do nothing, because the act may change the delivery.
import { DELIVERY, printDocument } from '../../page/index.ts'
import { $, noteButtonSwap } from '../../theme/index.ts'
import { page } from '../state.ts'
import { backToQueue } from '../views.ts'
import { completeDrop } from './complete.ts'
import { wireDraw } from './draw.ts'
import { say, unreadWords, withDropLocked } from './open.ts'
import { savePo, wirePo } from './po.ts'
import { pullDelivery, shortPick } from './pull.ts'
import { openSign, wireSign } from './sign.ts'
import { wireUnsaved } from './unsaved.ts'

/** Prints the delivery, after saving the purchase order number that was typed just now. */
async function print(): Promise<void> {
  const { id } = page.DROP!
  await withDropLocked(savePo)
  // A delivery whose lines could not be read isn't printed: it would pass for an empty one.
  if (page.DROP_UNREAD && !page.DROPLINES.length) return say(id, unreadWords())
  await printDocument(id, DELIVERY)
}

/** What each button does, by the button's id. */
const acts: Record<string, () => Promise<void>> = {
  dropPull: pullDelivery,
  dropShort: shortPick,
  dropPrint: print,
  dropSign: openSign,
  dropDone: completeDrop,
}

export function wireDrop(): void {
  wireDraw()
  wirePo()
  wireSign()
  wireUnsaved()
  let isBusy = false
  for (const [button, act] of Object.entries(acts)) {
    $(button).addEventListener('click', () => {
      if (isBusy) return
      isBusy = true
      void act().finally(() => {
        isBusy = false
        // The same button may undo the act now: the second half of a double press must not do that.
        noteButtonSwap()
      })
    })
  }
  $('dropBack').addEventListener('click', backToQueue)
  $('crumbDrop').addEventListener('click', event => {
    if (!(event.target as Element).closest('a')) return
    event.preventDefault()
    backToQueue()
  })
}
