// The window in which a held document is signed. The signature, the signer's name and the payment are kept until the document is sent.
import { keptSigners, rnTrueNow, type HeldDocument } from '../../data/index.ts'
import {
  boxOf,
  isUnread,
  mayOverpay,
  maySignUnpriced,
  payFromWaiting,
  refocus,
  signBox,
  takenBeforeWords,
  tell,
  typedIn,
  withButtonOff,
  type SignBox,
  type TakenPayment,
} from '../../page/index.ts'
import {
  closeModal,
  money,
  numberIn,
  openModal,
  payOptions,
  rnBookedWeek,
  rnToday,
  shopChoices,
  toCents,
} from '../../session/index.ts'
import { $, draw } from '../../theme/index.ts'
import { isThrowCall, page } from '../state.ts'
import { heldLabel, heldTotal } from './paper.ts'
import { changeHeldDoc, heldDoc, heldPay, waitingFor } from './screen.ts'

/** What the rep is told about lines that have no price yet. */
const LATER =
  "Prices on the store's price list need signal. They are added once the invoice is sent, and the store can sign then."

/** The document that is being signed, by its place among the held ones. */
let HS_DOC = -1
/** What is left to pay for the document, in dollars, and whether the store has paid a part of it before. */
let HS_DUE = { rest: 0, hasPaid: false }
/** The part of the signature window with the pad and the signer's name. */
let signPad: SignBox

/** Whether the rep has to say how the store pays: an independent one is asked each time. */
const isAsked = () => !$('hsPay').hidden && !heldPay()

/** Opens the window in which a document is signed. `i`: the document's place among the held ones. */
export async function openHeldSign(i: number): Promise<void> {
  const doc = heldDoc(i)
  if (!doc) return
  const priceWords = { where: 'on this device', remedy: LATER }
  if (!isThrowCall() && !(await maySignUnpriced([{ ...doc.head, lines: doc.lines }], priceWords))) return
  const waitingMoney = await waitingFor(doc)
  HS_DOC = i
  signPad.begin(null, keptSigners(page.ACCOUNT!.id))
  $('hsWho').textContent = `${heldLabel(doc.head)} — ${page.ACCOUNT!.name}. Sign in the white box.`
  HS_DUE = fillPayment(doc, waitingMoney)
  openModal('mHeldSign', undefined, signPad.mayLeave)
}

/**
 * Fills in how and what the store pays now, as far as that is known, and answers what is left to pay. `waitingMoney`: money that was taken on void
 * paper and can pay for this document.
 */
function fillPayment(doc: HeldDocument, waitingMoney: TakenPayment[]): typeof HS_DUE {
  boxOf('hsRef').value = ''
  const payMethod = heldPay()
  $('hsPay').hidden = payMethod === null || doc.head.kind !== 'product'
  draw($('hsMethod'), payOptions(isAsked() ? [['', 'How did they pay?'], ...shopChoices] : undefined))
  boxOf('hsMethod').value = payMethod ?? 'check'
  // What the document costs, in dollars, rounded to the cent.
  const total = toCents(heldTotal(doc))
  // `brought`: money that was taken before and pays for this document. `due`: what is left to pay; a credit if it is below 0.
  const { brought, due } = payFromWaiting(total, waitingMoney)
  const isPaidAlready = brought.length > 0 && due <= 0
  boxOf('hsAmount').value = isAsked() || isPaidAlready ? '' : due.toFixed(2)
  $('hsBefore').textContent =
    isAsked() || brought.length
      ? `The document totals ${money(total)}.${takenBeforeWords(brought, due < 0 ? [['this invoice', -due]] : [])}`
      : ''
  return { rest: Math.max(0, due), hasPaid: brought.length > 0 }
}

/** Runs when the rep has chosen how the store pays. For an independent store, the amount is filled in only now: it may also be billed. */
function pickMethod(): void {
  const amount = boxOf('hsAmount')
  if (boxOf('hsMethod').value === 'charge') amount.value = ''
  else if (isAsked()) amount.value ||= HS_DUE.rest.toFixed(2)
  tell('hsMsg', '')
}

/** The payment that was typed in the signature window; null if there is none. Its boxes (`hsPay`) are hidden if the store pays nothing now. */
function paymentFor({ head }: HeldDocument): HeldDocument['payment'] {
  const amount = toCents(numberIn(boxOf('hsAmount').value) ?? 0)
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

/** Keeps the signature on the device. `how`: drawn on the pad, or written on the printed document. */
async function save(how: 'pad' | 'paper'): Promise<void> {
  const doc = heldDoc(HS_DOC)
  if (!doc) return
  // The signature from the pad, or the note that the printed document was signed; null if something is missing.
  const drawn = signPad.ink(how)
  if (!drawn) return
  if (!$('hsPay').hidden && isUnread(boxOf('hsAmount'))) return tell('hsMsg', 'How much was handed over?')
  const payment = paymentFor(doc)
  // How the store says that it pays; null if it isn't asked.
  const paid_by = isAsked() ? boxOf('hsMethod').value : null
  // An amount beside "Charge to account" leaves open whether the store has paid.
  if (paid_by === '' || payment?.method === 'charge') return tell('hsMsg', 'How did they pay?')
  if (payment && !(await mayOverpay(boxOf('hsAmount'), HS_DUE.rest, HS_DUE.hasPaid))) return
  // The time of the signature has to be right, even if this device's clock is wrong: by it the server tells whether the goods left the van before or
  // after a count.
  const signed_at = new Date(rnTrueNow()).toISOString()
  const ink = { ...drawn, ink_id: crypto.randomUUID(), signed_at, received_by: signPad.signer(), paid_by }
  const why = await changeHeldDoc(HS_DOC, { ink, payment })
  if (why) return tell('hsMsg', why)
  closeModal('mHeldSign')
  // On a phone, the amount may have been out of sight, and it was filled in already.
  const noted = payment ? ` ${money(payment.amount)} is noted as paid.` : ''
  tell(
    'heldDocMsg',
    `${how === 'paper' ? 'Recorded — signed on the printed copy.' : 'Signed.'} Submit commits it.${noted}`,
    'ok',
  )
  refocus()
}

export function wireHeldSign(): void {
  $('hsMethod').addEventListener('change', pickMethod)
  signPad = signBox($('mHeldSign'), 'Sign in the white box first.')
  $('hsCancel').addEventListener('click', () => {
    void signPad.mayDiscard().then(yes => yes && closeModal('mHeldSign'))
  })
  $('hsPaper').addEventListener('click', () => void withButtonOff('hsPaper', null, () => save('paper')))
  $('hsSave').addEventListener('click', () => void withButtonOff('hsSave', null, () => save('pad')))
}
