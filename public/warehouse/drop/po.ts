// The number of the customer's purchase order. The signature doesn't cover it, so it can be added after signing.
import { whyNot } from '../../data/index.ts'
import { afterPress, boxOf, DELIVERY, isPoUnsure, typedIn, writePo } from '../../page/index.ts'
import { page, whenChanged } from '../state.ts'
import { noteSaved, say } from './open.ts'

/** The delivery for which the box of the purchase order number was drawn, and the number that is on file for it. */
let drawnPo = { id: '', po: '' }

/** Purchase order numbers that were typed and not saved yet, by delivery. They are kept while another delivery is open. */
const TYPED = new Map<string, string>()

/** Notes what stands in the box, if that isn't saved yet. */
function noteTyped(): void {
  const typed = typedIn('dropPo')
  if (typed === drawnPo.po) TYPED.delete(drawnPo.id)
  else TYPED.set(drawnPo.id, typed)
}

/** The purchase order numbers that are typed and not saved yet, each with its delivery's id. */
export function unsavedPos(): [string, string][] {
  noteTyped()
  return [...TYPED]
}

/** Puts back numbers that `unsavedPos` has answered before the page was loaded again. Each is in its box once its delivery is opened. */
export function putPosBack(pos: [string, string][]): void {
  for (const [id, po] of pos) TYPED.set(id, po)
}

function drawPo(): void {
  const delivery = page.DROP
  if (!delivery) return
  const box = boxOf('dropPo')
  noteTyped()
  // Whether the box holds something unsaved for this delivery.
  const isInUse = drawnPo.id === delivery.id && TYPED.has(delivery.id)
  drawnPo = { id: delivery.id, po: delivery.customer_po ?? '' }
  box.disabled = delivery.status === 'signed' || !page.CAN.deliver
  if (box.disabled) TYPED.delete(delivery.id)
  if (box.disabled || !isInUse) box.value = TYPED.get(delivery.id) ?? drawnPo.po
}

/** Saves the purchase order number of a delivery, if it isn't on file yet. Answers whether it is on file now. */
async function write(id: string, po: string): Promise<boolean> {
  if (drawnPo.id === id && po === drawnPo.po && !isPoUnsure(id, DELIVERY)) return true
  say(id, '')
  const why = await writePo(id, po || null, (drawnPo.id === id ? drawnPo.po : page.DROP?.customer_po) || null, DELIVERY)
  if (why) {
    say(id, whyNot('PO not saved', why, 'The PO is sent again when you take the signature or complete the delivery.'))
    return false
  }
  if (TYPED.get(id) === po) TYPED.delete(id)
  if (drawnPo.id === id) drawnPo.po = po
  await noteSaved(id, { customer_po: po || null })
  return true
}

/** A save that is under way: of which delivery (`id`), and the number (`po`). `done` answers whether it is on file. */
interface Saving {
  id: string
  po: string
  done: Promise<boolean>
}
/** The last save of a purchase order number; null once it has ended. */
let saving: Saving | null = null

/**
 * Saves the purchase order number in the box, and answers whether it is on file. A press on a button also leaves the box, and both ask for a save.
 * They share one: if somebody else has changed the number, the first save says so, and a second one would overwrite it.
 */
export function savePo(): Promise<boolean> {
  const [{ id }, po] = [page.DROP!, typedIn('dropPo')]
  if (saving?.id === id && saving.po === po) return saving.done
  const mine: Saving = { id, po, done: Promise.resolve(saving?.done).then(() => write(id, po)) }
  saving = mine
  return mine.done.finally(() => {
    if (saving === mine) saving = null
  })
}

export function wirePo(): void {
  whenChanged(['drop'], drawPo)
  const box = boxOf('dropPo')
  box.addEventListener('change', () => afterPress(box, () => void savePo()))
}
