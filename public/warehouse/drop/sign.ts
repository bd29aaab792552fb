// The customer signs, on the screen or on the printed copy. The delivery stays open until it is completed.
import { rnSign } from '../../data/index.ts'
import { client, maySignUnpriced, signBox, withDialogLocked, type SignBox } from '../../page/index.ts'
import { closeModal, openModal } from '../../session/index.ts'
import { $, counted, parsed, tab } from '../../theme/index.ts'
import { page } from '../state.ts'
import { isToSign } from './draw.ts'
import { noteSaved, readAfterAct, say, sayChanged, unreadWords, withDropLocked } from './open.ts'
import { savePo } from './po.ts'

const CHANGED_WORDS = 'This order changed under you — reloading.'

/** The pad and the signer's name in the dialog. */
let signArea: SignBox
/**
 * The delivery that is being signed. `mark` stands for the state of it that the customer sees. `ink_id` stays the same until there is an answer, so
 * that a signature that is sent again counts once.
 */
let signing = { id: '', mark: '', ink_id: '' }
/** Whether a signature was sent and has no answer: the delivery behind the dialog may then be signed already. */
let mayBeSigned = false

export async function openSign(): Promise<void> {
  const { id } = page.DROP!
  if (!(await withDropLocked(savePo))) return
  const delivery = page.DROP
  if (delivery?.id !== id) return
  if (page.DROP_UNREAD) return say(id, unreadWords())
  if (!isToSign(delivery)) return sayChanged(id, CHANGED_WORDS)
  // With an empty pad, the store would have to sign again.
  const waiting = takeWaiting(id)
  if (waiting) return putSignatureBack(waiting)
  if (delivery.may_see_prices !== false && !(await maySignUnpriced([{ ...delivery, lines: page.DROPLINES }]))) return
  mayBeSigned &&= signing.id === id
  signing = { id, mark: delivery.mark!, ink_id: mayBeSigned ? signing.ink_id : crypto.randomUUID() }
  showDialog(delivery.received_by)
}

/** Opens the dialog for the delivery that is on the screen. `signer`: the name in its box. */
function showDialog(signer: string | null): void {
  signArea.begin(signer)
  $('signSub').textContent =
    `${page.DROP!.ship_to_name} — ${counted(page.DROPLINES.length, 'line')}. Sign in the white box.`
  openModal('mSign', undefined, signArea.mayLeave)
}

/** A signature that isn't saved yet, with what it was given for. */
export interface UnsavedSignature {
  drawing: string
  signer: string | null
  signing: typeof signing
  mayBeSigned: boolean
}

/**
 * The key under which the tab keeps a signature from before the page was loaded, until its delivery can be read. Each delivery has a key of its own,
 * because the driver may have others signed meanwhile. Without `id`: how all these keys begin.
 */
const waitingKey = (id = '') => `rn.unsigned ${page.ME?.id} ${id}`

/** The deliveries for which a signature waits. */
export const waitingIds = (): string[] =>
  tab.keys().flatMap(key => (key.startsWith(waitingKey()) ? key.slice(waitingKey().length) : []))

/** Has the tab keep a signature until its delivery can be read. */
export const keepWaiting = (signature: UnsavedSignature): void =>
  void tab.write(waitingKey(signature.signing.id), JSON.stringify(signature))

/** Answers the signature that waits for a delivery, once. */
export function takeWaiting(id: string): UnsavedSignature | null {
  const signature = parsed<UnsavedSignature>(tab.read(waitingKey(id)))
  tab.remove(waitingKey(id))
  return signature
}

/** The signature that is drawn and not saved yet; null if there is none. */
export function unsavedSignature(): UnsavedSignature | null {
  const drawing = signArea.unsaved()
  return drawing === null ? null : { drawing, signer: signArea.signer(), signing, mayBeSigned }
}

/** Shows a signature again that was drawn on this delivery before the page was loaded again. */
export async function putSignatureBack(before: UnsavedSignature): Promise<void> {
  const { id, signed, mark } = page.DROP!
  // The signature has landed, and only the answer was lost.
  if (signed) return
  // The mark also changes when a signature is cleared, so one that had landed doesn't come back.
  if (mark !== before.signing.mark || !isToSign(page.DROP!))
    return say(id, 'This order has changed since: have it signed again.')
  ;({ signing, mayBeSigned } = before)
  showDialog(before.signer)
  await signArea.putBack(before.drawing, mayBeSigned)
}

/** Saves the signature: the one drawn on the `pad`, or a note that the printed copy (`paper`) was signed. */
async function takeInk(how: 'pad' | 'paper'): Promise<void> {
  // The drawing, or the note that the printed copy was signed; null if nothing is drawn, or the name of the person who signed the copy is missing.
  const drawn = signArea.ink(how)
  if (!drawn) return
  // `mark` stands for the state that the customer sees. `ink_id` is the id of the signature.
  const { id, mark, ink_id } = signing
  const received_by = signArea.signer()
  const signed_at = new Date().toISOString()
  const mightBeSigned = mayBeSigned
  mayBeSigned = true
  // `data`: whether the delivery has changed since it was shown (`moved`), and its state after the signature.
  const { data, error, status } = await withDialogLocked('mSign', () =>
    rnSign(client, { docs: [{ id, mark }], ink: { ...drawn, ink_id, signed_at, received_by } }),
  )
  if (!data) {
    mayBeSigned = mightBeSigned || !status
    return signArea.refuse(error!.message, status)
  }
  mayBeSigned = false
  closeModal('mSign')
  if (data.moved.length) {
    await readAfterAct(id)
    // The signature was not taken, so this message doesn't fade. If the delivery is gone, `readAfterAct` has said why.
    if (page.DROP) say(id, CHANGED_WORDS)
    return
  }
  if (page.DROP?.id === id) page.DROP.mark = data.paper?.mark ?? null
  await noteSaved(id, { signed: true, signed_on_paper: how === 'paper', signed_at, received_by })
  await readAfterAct(id)
  say(id, `${how === 'pad' ? 'Signed.' : 'Signed on the printed copy.'} Complete delivery records the handover.`, 'ok')
}

async function cancelSigning(): Promise<void> {
  if (!(await signArea.mayDiscard())) return
  closeModal('mSign')
  if (mayBeSigned) await readAfterAct(signing.id)
}

export function wireSign(): void {
  signArea = signBox($('mSign'))
  $('signCancel').addEventListener('click', () => void cancelSigning())
  $('signPaper').addEventListener('click', () => void takeInk('paper'))
  $('signSave').addEventListener('click', () => void takeInk('pad'))
}
