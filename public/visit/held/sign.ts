// Signs a document that waits on this device: the ink, who held the pen, and what was paid, kept for when it is sent.
import { rnLoadSigners, rnSignerNames } from '../../data/index.ts'
import { boxOf, client, mayDropInk, pressed, tell, typedIn } from '../../page/index.ts'
import {
  closeModal,
  openModal,
  rnBookedWeek,
  rnSignerChips,
  rnSignPad,
  rnToday,
  toCents,
  type SignPad,
} from '../../session/index.ts'
import { $ } from '../../theme/index.ts'
import { page } from '../state.ts'
import { heldLabel, heldTotal } from './paper.ts'
import { changeHeld, heldDoc, heldPay, type Held } from './screen.ts'

let HS_DOC = -1
let pad: SignPad

async function showSigners(): Promise<void> {
  const i = HS_DOC
  rnSignerChips($('hsChips'), boxOf('hsBy'), [])
  const roster = await rnLoadSigners(client, page.ACCOUNT!.id)
  if (i === HS_DOC && $('mHeldSign').matches('.on')) rnSignerChips($('hsChips'), boxOf('hsBy'), rnSignerNames(roster))
}

export function openHeldSign(i: number): void {
  const doc = heldDoc(i)
  if (!doc) return
  HS_DOC = i
  pad.wipe()
  $('hsWho').textContent = `${heldLabel(doc.head)} — ${page.ACCOUNT!.name}. Sign in the white box.`
  boxOf('hsBy').value = boxOf('hsRef').value = ''
  void showSigners()
  const pays = heldPay()
  $('hsPay').hidden = !pays || doc.head.kind !== 'product'
  boxOf('hsMethod').value = pays ?? 'check'
  boxOf('hsAmount').value = heldTotal(doc).toFixed(2)
  tell('hsMsg', '')
  openModal('mHeldSign')
}

function paymentFor({ head }: Held): Held['payment'] {
  const amount = toCents(Number(boxOf('hsAmount').value))
  if ($('hsPay').hidden || !(amount > 0)) return null
  return {
    id: crypto.randomUUID(),
    distributor_id: page.ME!.distributor_id!,
    account_id: page.ACCOUNT!.id,
    territory_id: head.territory_id ?? page.TERR?.id ?? null,
    invoice_id: head.id,
    method: boxOf('hsMethod').value,
    amount,
    reference: typedIn('hsRef') || null,
    received_on: rnToday(),
    week_ending: rnBookedWeek(),
    received_by: page.ME!.id!,
  }
}

async function save(onPaper: boolean): Promise<void> {
  const doc = heldDoc(HS_DOC)
  if (!doc) return
  const received_by = typedIn('hsBy') || null
  if (onPaper && !received_by) {
    boxOf('hsBy').focus()
    return tell('hsMsg', 'Who signed it? The paper is the evidence — this records who held the pen.')
  }
  if (!onPaper && !pad.isInked()) return tell('hsMsg', 'Sign in the white box first.')
  const ink = {
    ink_id: crypto.randomUUID(),
    ...(onPaper ? { signed_on_paper: true } : { signature: pad.image() }),
    signed_at: new Date().toISOString(),
    received_by,
  }
  if (!(await changeHeld(HS_DOC, { ink, payment: paymentFor(doc) }))) {
    return tell('hsMsg', 'This device could not keep the signature. Do not close this page.')
  }
  closeModal('mHeldSign')
  tell('heldDocMsg', `${onPaper ? 'Recorded — signed on the printed copy.' : 'Signed.'} Submit commits it.`, 'ok')
}

export function wireHeldSign(): void {
  pad = rnSignPad($<HTMLCanvasElement>('hsPad'))
  $('hsClear').addEventListener('click', () => pad.wipe())
  $('hsCancel').addEventListener(
    'click',
    event =>
      void mayDropInk(pad, event).then(goes => {
        if (goes) closeModal('mHeldSign')
      }),
  )
  $('hsPaper').addEventListener('click', () => void pressed('hsPaper', null, () => save(true)))
  $('hsSave').addEventListener('click', () => void pressed('hsSave', null, () => save(false)))
}
