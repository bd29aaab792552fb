// The window in which a store signs for all paper of a call at once, with boxes for its purchase orders and its payment.
import { rnSign, type CallPaper, type PaperView, type Signature, type Signed } from '../../data/index.ts'
import {
  client,
  manyMachinesWarning,
  maySignUnpriced,
  refocus,
  signBox,
  tell,
  withButtonOff,
  withDialogLocked,
  type SignBox,
} from '../../page/index.ts'
import {
  closeModal,
  hasUnsavedInput,
  isInked,
  money,
  openModal,
  rnKindLabel,
  rnVoid,
  totOf,
  usDate,
} from '../../session/index.ts'
import { $, html, rnSay } from '../../theme/index.ts'
import { sayGone } from '../doc/gone.ts'
import { openDoc, say, showPaper, withDocLocked } from '../doc/open.ts'
import { hasLetterhead } from '../letterhead.ts'
import { page } from '../state.ts'
import { finishSubmit, remarkHtml, type Remarks } from '../submit/after.ts'
import { submit } from '../submit/send.ts'
import { askSerials, machinesSold, serialsMissing } from '../submit/serials.ts'
import { notEnoughWords } from '../submit/van.ts'
import { clearSign } from './clear.ts'
import { drawSignDocs, enterDocs, enteredDocs, lockChosen, signDocsChosen, type Chosen } from './papers.ts'
import {
  agreesToAmount,
  coverPayment,
  drawPayment,
  enteredPayment,
  enterPayment,
  paidBy,
  paidNow,
  payProblem,
  wirePayment,
} from './payment.ts'

/**
 * A signature that is being given. Its ids stay the same while the window is open, so that a second press after a lost answer sends the same
 * signature.
 */
interface Signing {
  /** The document that the window was opened on, as the store has seen it. */
  paper: PaperView
  /** The id of the signature. */
  ink_id: string
  /** For each document, the id of the payment that it may get. */
  payment_ids: Map<string, string>
  /** For each document, the purchase order numbers that were sent and got no answer: any of them may be on file. */
  unansweredPos: Map<string, (string | null)[]>
}

/** The signature that is being given; null while the window is closed. */
let SIGNING: Signing | null = null
/** The signature pad, and the boxes for who signs. */
let box: SignBox

const CHANGED_WORDS = 'This document changed under you — reloading.'
const SIGNED_WORDS = 'Signed. Submit commits it.'

/** The documents that are signed for: those that are ticked in the window. */
const coveredPapers = () => signDocsChosen().map(({ paper }) => paper)

/** Fills the window for a signature. `signer`: the name in its box. */
function drawWindow({ paper }: Signing, signer: string | null): void {
  const { kind, document_no, doc_date } = paper.doc
  box.begin(signer, paper.signers)
  $('signSub').textContent = `${rnKindLabel(kind)} ${document_no ?? usDate(doc_date)} — sign in the white box.`
  drawSignDocs(paper)
  drawPayment(paper, coveredPapers())
}

/**
 * Opens the signature window for the document as it is on the screen, because that is what the store signs. The document is only read again if the
 * van had too little for it.
 */
async function openSign(): Promise<void> {
  if (!(await hasLetterhead())) return
  const { id } = page.SHOWING!
  /** The lines that sell machines. */
  const machines = machinesSold()
  /** A warning if a line has more machines than anybody can have meant. */
  const mistyped = manyMachinesWarning(machines)
  if (mistyped) return say(mistyped)
  if (serialsMissing(machines)) await askSerials(machines)
  // If the van had too little for this document when it was read, the document is read again: the van may have been filled since.
  if (page.PAPER?.stops) await openDoc(id)
  const paper = page.PAPER
  if (paper?.doc.id !== id) return
  const { doc } = paper
  if (isInked(doc) || !['draft', 'issued', 'ordered'].includes(doc.status)) return say(CHANGED_WORDS)
  if (paper.stops) return say(notEnoughWords(paper))
  SIGNING = {
    paper,
    ink_id: crypto.randomUUID(),
    payment_ids: new Map(paper.call.map(({ id }) => [id, crypto.randomUUID()])),
    unansweredPos: new Map(),
  }
  drawWindow(SIGNING, doc.received_by)
  /** What the rep can do about lines without a price. */
  const remedy =
    doc.visit_id && !doc.again ? "Have the price added to the store's price list, then save the visit again." : ''
  if (!paper.store?.internal_kind && !(await maySignUnpriced(coveredPapers(), { remedy }))) return void (SIGNING = null)
  openModal('mSign', undefined, box.mayLeave)
}

function closeSign(): void {
  closeModal('mSign')
  SIGNING = null
}

/** The signature that isn't saved yet, with all that is entered for it; null if there is none. */
export function unsavedSignature() {
  const drawing = box.unsaved()
  if (!SIGNING || !(drawing || SIGNING.unansweredPos.size || hasUnsavedInput('mSign'))) return null
  const { payment_ids, unansweredPos } = SIGNING
  return {
    signing: { ...SIGNING, payment_ids: [...payment_ids], unansweredPos: [...unansweredPos] },
    drawing,
    signer: box.signer(),
    docs: enteredDocs(),
    payment: enteredPayment(),
  }
}
export type UnsavedSignature = NonNullable<ReturnType<typeof unsavedSignature>>

/**
 * Opens the window again for a signature that wasn't saved when the browser dropped the page. `before.signing.paper` is what the store has seen. It is
 * used again, and not what was just read: else a purchase order number that somebody has changed since would count as changed back by the rep.
 */
export async function putSignatureBack(before: UnsavedSignature): Promise<void> {
  const { signing, drawing, signer, docs, payment } = before
  const now = page.PAPER!
  // The signature has landed, and only the answer was lost.
  if (now.doc.ink_id === signing.ink_id) return
  if (isInked(now.doc))
    return rnSay('Not saved', 'The document has another signature by now. Check its purchase order and its payment.')
  if (rnVoid(now.doc)) return rnSay('Not signed', 'The document was voided. Nothing of this signature was kept.')
  // The mark also changes when a signature is cleared, so one that had landed doesn't come back. Of the call's other documents, those that have changed
  // are left out when the signature is saved.
  if (now.mark !== signing.paper.mark) return rnSay('Not signed', 'The paper has changed since: have it signed again.')
  SIGNING = { ...signing, payment_ids: new Map(signing.payment_ids), unansweredPos: new Map(signing.unansweredPos) }
  const wasSent = SIGNING.unansweredPos.size > 0
  drawWindow(SIGNING, signer)
  // No box gets the focus: somebody who is just typing in the list's search would go on in the box of a purchase order.
  openModal('mSign', $('mSign').querySelector<HTMLElement>('.box')!, box.mayLeave)
  enterDocs(docs)
  if (wasSent) lockChosen()
  drawPayment(signing.paper, coveredPapers())
  enterPayment(payment)
  await box.putBack(drawing, wasSent)
}

/** The signature with all that is saved together with it, as it is sent. */
function signatureOf(
  { ink_id, payment_ids, unansweredPos }: Signing,
  chosen: Chosen[],
  ink: Signature['ink'],
): Signature {
  return {
    docs: chosen.map(({ paper: { id, mark, customer_po }, po }) => {
      const before = unansweredPos.get(id) ?? []
      const isChanged = [...before, po].some(one => one !== (customer_po || null))
      return { id, mark, ...(isChanged && { customer_po: po, unheard: before }) }
    }),
    ink: { ...ink!, ink_id, paid_by: paidBy() },
    payments: paidNow(payment_ids),
  }
}

/** Says why a signature was refused. `details` names the step that failed, and `hint` the id of the document. */
function refusalWords(
  { message, details, hint }: { message: string; details?: string; hint?: string },
  chosen: Chosen[],
) {
  /** The document that was refused. It is only named if several were signed for. */
  const refused = chosen.length > 1 && chosen.find(({ paper }) => paper.id === hint)?.paper
  if (details === 'po') return `PO not saved${refused ? ` on ${refused.document_no || 'a document'}` : ''}: ${message}`
  return `${details === 'submit' ? 'Could not submit' : 'Could not save'}: ${message}`
}

/**
 * Names the money that is on file for documents: the amount was filled in already, and on a phone it may have been out of sight. `ids`: the documents'
 * ids. `named`: an amount that another sentence names, so that it isn't named twice.
 */
function paidWords(call: CallPaper[], ids: string[], named?: number | null): string {
  const payments = call.flatMap(({ id, payment }) => (payment && ids.includes(id) ? payment : []))
  const paid = totOf(payments, 'amount')
  return paid > 0 && paid !== named ? `${money(paid)} is noted as paid.` : ''
}

/** What else to tell the rep after a signature was saved: what was paid (`paid`), and what was not done as expected (`warning`). */
function remarksOn({ moved, recorded, paper }: Signed, { docs, payments }: Signature): Remarks {
  const signed = docs.map(({ id }) => id).filter(id => !moved.includes(id))
  const warning = [
    recorded &&
      `A payment of ${money(recorded)} is already recorded against this document, so nothing was taken again.`,
    recorded &&
      payments?.every(({ amount }) => amount === null) &&
      'If it never came, void the invoice, press Not kept, and raise it again.',
    moved.length > 0 && 'One of the other documents changed under you — open it and sign it there.',
  ]
  return { paid: paidWords(paper?.call ?? [], signed, recorded), warning: warning.filter(Boolean).join(' ') }
}

async function saveSignature(how: 'pad' | 'paper', submits = false): Promise<void> {
  /** The signature that the window is open for now. While a question shows, the window may be closed, and opened for another one. */
  const signing = SIGNING
  if (!signing) return
  /** The signature from the pad, or the note that the printed copy was signed; null if something is missing. */
  const drawn = box.ink(how)
  if (!drawn) return
  const problem = payProblem()
  if (problem) return tell('signMsg', problem)
  if (!(await agreesToAmount()) || signing !== SIGNING) return

  const received_by = box.signer()
  const chosen = signDocsChosen()
  const signature = signatureOf(signing, chosen, { ...drawn, signed_at: new Date().toISOString(), received_by })
  /** The documents as they are once they are signed. */
  const papers = chosen.map(({ paper, po }) => ({
    ...paper,
    customer_po: po,
    received_by,
    signed_on_paper: how === 'paper',
  }))
  const answer = await withDialogLocked('mSign', () =>
    withDocLocked(() => (submits ? submit(papers, signature) : rnSign(client, signature))),
  )
  // `answer` is null if the rep has gone back from the question before Submit. Then the signature window is still open.
  if (!answer) return
  /** What became of the signature; null if it got no answer or was refused. */
  const { data: result, error, status } = answer
  if (!result) {
    const { unansweredPos } = signing
    if (!status)
      for (const { paper, po } of chosen) unansweredPos.set(paper.id, [...(unansweredPos.get(paper.id) ?? []), po])
    if (unansweredPos.size) lockChosen()
    return box.refuse(refusalWords(error!, chosen), status)
  }
  if (result.stops) return tell('signMsg', notEnoughWords(result))
  closeSign()
  const { id } = signing.paper.doc
  if (result.moved.includes(id)) {
    await showPaper(result.paper)
    if (result.paper) return say(CHANGED_WORDS)
    return sayGone(signing.paper.doc, 'signed')
  }
  const remarks = remarksOn(result, signature)
  if (submits)
    return finishSubmit(
      result,
      chosen.map(({ paper }) => paper.id),
      remarks,
    )
  await showPaper(result.paper)
  /** What became of adding the signer to the store's people, in words. */
  const added = result.signer === '' ? `${received_by} is now on this account's parts people.` : result.signer
  say(
    html`${how === 'pad' ? 'Signed.' : 'Recorded — signed on the printed copy.'} Submit commits it.${added && ` ${added}`}${remarkHtml(remarks)}`,
    'ok',
  )
  refocus()
}

async function cancel(): Promise<void> {
  /** The signature that was being given. Closing the window forgets it. */
  const signing = SIGNING
  if (!(await box.mayDiscard())) return
  closeSign()
  if (signing?.unansweredPos.size) await checkIfSigned(signing)
}

/** Called when the signature window was closed after a signature was sent and got no answer. Finds out whether it has landed. */
async function checkIfSigned(signing: Signing): Promise<void> {
  const { id } = signing.paper.doc
  if (page.SHOWING?.id !== id) return
  /** The document as it was read before this check. If `now` is the same record, the document could not be read again. */
  const before = page.PAPER
  await openDoc(id)
  const now = page.PAPER
  if (now && now === before) return addEventListener('rn-data-again', () => void checkIfSigned(signing), { once: true })
  if (now?.doc.id !== id || now.doc.ink_id !== signing.ink_id) return
  const paid = paidWords(now.call, [...signing.unansweredPos.keys()])
  say(`${now.doc.status === 'signed' ? 'Submitted and signed.' : SIGNED_WORDS}${paid && ` ${paid}`}`, 'ok')
}

export function wireSign(): void {
  wirePayment()
  $('signDoc').addEventListener('click', () => void withButtonOff('signDoc', null, openSign))
  $('signClear').addEventListener('click', () => void withButtonOff('signClear', null, () => clearSign(page.SHOWING!)))
  box = signBox($('mSign'))
  $('signDocs').addEventListener('change', ({ target }) => {
    if (SIGNING && (target as Element).matches('[type=checkbox]')) coverPayment(SIGNING.paper, coveredPapers())
  })
  $('signCancel').addEventListener('click', () => void cancel())
  $('signPaper').addEventListener('click', () => void saveSignature('paper'))
  $('signSave').addEventListener('click', () => void saveSignature('pad'))
  $('signSubmit').addEventListener('click', () => void saveSignature('pad', true))
}
