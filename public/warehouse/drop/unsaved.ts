// Signatures and purchase order numbers that aren't saved yet come back when the browser has dropped the page and loads it again. A driver in a dead
// spot looks at a map, for instance, while a signature waits for the signal.
import { keepUnsaved } from '../../page/index.ts'
import { $, isCovered, rnSay } from '../../theme/index.ts'
import { page, whenChanged } from '../state.ts'
import { isShowing } from '../views.ts'
import { openDrop, say, unreadWords } from './open.ts'
import { putPosBack, unsavedPos } from './po.ts'
import { keepWaiting, putSignatureBack, takeWaiting, unsavedSignature, waitingIds } from './sign.ts'

/** The delivery that was on the screen when the browser dropped the page; null once it is there again, or is gone. */
let openBefore: string | null = null

const unsaved = keepUnsaved(
  () => (page.ME?.id ? `${page.ME.id} deliveries` : null),
  () => {
    const [pos, signature] = [unsavedPos(), unsavedSignature()]
    const open = (isShowing('drop') && page.DROP?.id) || openBefore
    return pos.length || signature || openBefore ? { open, pos, signature } : null
  },
)

/** Whether a signature waits until its delivery can be read. */
export const isSignatureKept = (): boolean => waitingIds().length > 0

/** Takes over what the tab has kept. Call it before anything can be typed or signed, or the tab would keep that in its place. */
export function takeUnsaved(): void {
  const work = unsaved.take()
  if (!work) return
  openBefore = work.open
  putPosBack(work.pos)
  if (work.signature) keepWaiting(work.signature)
}

/** Deliveries that were opened since the signal was last back. Those that could not be read don't open by themselves until it is back again. */
const tried = new Set<string>()

/**
 * Puts back what waits for the delivery on the screen. If that could not be read, the work waits for its next reading. While the driver is typing or
 * doing something else, a signature isn't put in between: it comes back when he presses the button for a signature.
 */
function putBack(): void {
  const id = page.DROP?.id
  if (!id || !isShowing('drop')) return
  tried.add(id)
  if (page.DROP_UNREAD || isAway() || $('v-drop').inert || $('dropPo').matches(':focus')) return
  const wasOpen = openBefore === id
  if (wasOpen) openBefore = null
  const signature = takeWaiting(id)
  if (signature) void putSignatureBack(signature)
  else if (wasOpen && unsavedPos().some(([one]) => one === id))
    say(id, 'The PO that you typed is back. It isn’t saved yet.', 'busy')
}

/** Whether a dialog is open, or the page is in the background: if the browser drops it there, nothing keeps a signature that has just come back. */
const isAway = () => isCovered() || document.hidden

/** Whether the list of deliveries has been drawn. Before that, the page is still being opened, and would show the list over a delivery. */
let isListDrawn = false
/** Whether `openAgain` is at work: if the delivery is gone, the list is read again meanwhile. */
let isOpening = false

/** Opens the delivery again that was open before or, after that, one whose signature waits. */
async function openAgain(): Promise<void> {
  if (!isListDrawn || isOpening || page.ROUND_UNREAD || !isShowing('queue')) return
  // `inert`: the driver has just opened another delivery, which is being read.
  if (isAway() || $('v-queue').inert) return
  // The driver has to read first what became of another delivery, for instance that it was voided. Opening a delivery removes that message.
  if (!['', unreadWords()].includes($('roundMsg').textContent)) return
  const id = [openBefore, ...waitingIds()].find(one => one && !tried.has(one))
  if (!id) return
  isOpening = true
  tried.add(id)
  await openDrop(id)
  const isGone = !page.DROP && !page.DROP_UNREAD
  if (isGone) {
    if (openBefore === id) openBefore = null
    const name = page.GONE.find(one => one.id === id)?.ship_to_name
    if (takeWaiting(id))
      await rnSay(
        'Not signed',
        `The delivery${name ? ` to ${name}` : ''} is no longer on your round. Nothing of its signature was kept.`,
      )
  }
  isOpening = false
}

export function wireUnsaved(): void {
  whenChanged(['round'], () => {
    isListDrawn = true
    void openAgain()
  })
  whenChanged(['drop'], putBack)
  // Back leads to the list, for instance from another delivery. If that one could not be read, the others can't be read either.
  addEventListener('popstate', () => {
    if (!page.DROP_UNREAD) void openAgain()
  })
  addEventListener('rn-data-again', () => {
    tried.clear()
    void openAgain()
  })
  document.addEventListener('visibilitychange', () => {
    putBack()
    void openAgain()
  })
}
