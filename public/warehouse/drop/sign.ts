// The customer signs, on the glass or on the printed copy. The delivery stays open until it is completed.
import { isOwnInk, landInk, signBox, still, tell, type SignBox } from '../../page/index.ts'
import { closeModal, openModal } from '../../session/index.ts'
import { $, counted } from '../../theme/index.ts'
import { page } from '../state.ts'
import { isToSign } from './draw.ts'
import { acting, again, known, moved, reread, say, unread } from './open.ts'
import { savePo } from './po.ts'

const SIGNED = 'Signed. Complete delivery records the handover.'
const MOVED = 'This order changed under you — reloading.'

let box: SignBox
/** Whose ink the window takes. */
let signFor = ''
/** Something may have been written: the delivery behind the window no longer shows what is on file. */
let isBehind = false

export async function openSign(): Promise<void> {
  const { id } = page.DROP!
  if (!(await acting(savePo))) return
  // Whoever signs does so for what is on file by now: a line may have been picked short since.
  await reread(id)
  const drop = page.DROP
  if (drop?.id !== id) return
  if (page.DROP_UNREAD) return say(id, unread())
  if (!isToSign(drop)) return isOwnInk(drop) ? say(id, SIGNED, 'ok') : moved(id, MOVED)
  signFor = id
  isBehind = false
  box.begin(drop.received_by)
  $('signSub').textContent = `${drop.ship_to_name} — ${counted(page.DROPLINES.length, 'line')}. Sign in the white box.`
  openModal('mSign', undefined, box.mayLeave)
}

async function takeInk(how: 'pad' | 'paper'): Promise<void> {
  const ink = box.ink(how)
  if (!ink) return
  const id = signFor
  const received_by = box.signer()
  isBehind = true
  const answer = await still('mSign', () => landInk([id], ink, received_by))
  if ('why' in answer) return tell('signMsg', answer.why)
  closeModal('mSign')
  const [landed] = answer.landed
  if (!landed) return moved(id, MOVED)
  await known(id, { signed: true, signed_on_paper: how === 'paper', signed_at: landed.signed_at, received_by })
  await again(id)
  say(id, how === 'pad' ? SIGNED : 'Signed on the printed copy. Complete delivery records the handover.', 'ok')
}

async function cancel(): Promise<void> {
  closeModal('mSign')
  if (isBehind) await again(signFor)
}

export function wireSign(): void {
  box = signBox($('mSign'))
  $('signCancel').addEventListener('click', () => void cancel())
  $('signPaper').addEventListener('click', () => void takeInk('paper'))
  $('signSave').addEventListener('click', () => void takeInk('pad'))
}
