// A store's signature and the purchase order numbers that aren't saved yet come back when the browser has dropped the page and loads it again. A driver
// in a dead spot looks at a map, for instance, while the signature waits for the signal.
import { keepUnsaved } from '../../page/index.ts'
import { page, whenChanged } from '../state.ts'
import { isShowing } from '../views.ts'
import { openDrop, say } from './open.ts'
import { putPosBack, unsavedPos } from './po.ts'
import { putSignatureBack, unsavedSignature } from './sign.ts'

const unsaved = keepUnsaved(
  () => (page.ME?.id ? `${page.ME.id} deliveries` : null),
  () => {
    // A signature that waits until its delivery can be read again stays, whatever is typed or signed on others meanwhile.
    if (isSignatureKept()) return null
    const [pos, signature] = [unsavedPos(), unsavedSignature()]
    return pos.length || signature ? { open: isShowing('drop') ? page.DROP!.id : null, pos, signature } : null
  },
)

/** Whether a signature waits until its delivery can be read again. */
export const isSignatureKept = (): boolean => !!unsaved.peek()?.signature

/** Puts the work back if the delivery that was open is on the screen, or is gone. If it could not be read, the work waits for its next reading. */
function putBack(): void {
  const work = unsaved.peek()
  if (!work || (work.open && (page.DROP_UNREAD || (page.DROP && page.DROP.id !== work.open)))) return
  unsaved.take()
  if (!page.DROP) return
  if (work.signature) void putSignatureBack(work.signature)
  else if (unsavedPos().some(([id]) => id === work.open))
    say(page.DROP.id, 'The PO that you typed is back. It isn’t saved yet.', 'busy')
}

/** Whether `openAgain` is at work: if the delivery is gone, the list is read again meanwhile. */
let isOpening = false

/** Opens the delivery again that was open before. */
async function openAgain(): Promise<void> {
  const work = unsaved.peek()
  if (!work || isOpening || page.ROUND_UNREAD || !isShowing('queue')) return
  isOpening = true
  putPosBack(work.pos)
  if (work.open) await openDrop(work.open)
  isOpening = false
  putBack()
}

export function wireUnsaved(): void {
  whenChanged(['round'], () => void openAgain())
  whenChanged(['drop'], () => {
    if (isShowing('drop')) putBack()
  })
}
