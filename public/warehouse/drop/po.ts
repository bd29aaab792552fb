// The purchase order that the customer hands to the driver. Nobody signs for it, so it may come after the ink.
import { afterPress, boxOf, DELIVERY, isPoOpen, typedIn, writePo } from '../../page/index.ts'
import { page, whenChanged } from '../state.ts'
import { known, say } from './open.ts'

/** Which delivery the box was drawn for, and the number that is on file for it. */
let drawn = { id: '', po: '' }

/** Numbers that are not on file yet, by their deliveries: other ones are opened in between. */
const TYPED = new Map<string, string>()

function drawPo(): void {
  const drop = page.DROP
  if (!drop) return
  const [box, typed] = [boxOf('dropPo'), typedIn('dropPo')]
  if (typed === drawn.po) TYPED.delete(drawn.id)
  else TYPED.set(drawn.id, typed)
  const isInUse = drawn.id === drop.id && TYPED.has(drop.id)
  drawn = { id: drop.id, po: drop.customer_po ?? '' }
  box.disabled = drop.status === 'signed' || !page.CAN.deliver
  if (box.disabled) TYPED.delete(drop.id)
  if (box.disabled || !isInUse) box.value = TYPED.get(drop.id) ?? drawn.po
}

async function write(id: string, po: string): Promise<boolean> {
  if (drawn.id === id && po === drawn.po && !isPoOpen(id, DELIVERY)) return true
  say(id, '')
  const why = await writePo(id, po || null, (drawn.id === id ? drawn.po : page.DROP?.customer_po) || null, DELIVERY)
  if (why) {
    say(id, `PO not saved: ${why}`)
    return false
  }
  if (TYPED.get(id) === po) TYPED.delete(id)
  if (drawn.id === id) drawn.po = po
  await known(id, { customer_po: po || null })
  return true
}

interface Saving {
  id: string
  po: string
  done: Promise<boolean>
}
let saving: Saving | null = null

/**
 * Answers whether what stands in the box is on file. Leaving the box saves, and so does the button that was pressed for it. Both are one save: a
 * second one would go over what the first has just found there.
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
