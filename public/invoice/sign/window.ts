// The window in which a store signs: for the call's paper at once, with its purchase orders before the ink and its money after.
import {
  isOwnInk,
  landInk,
  mistypedMachines,
  pressed,
  refocus,
  signBox,
  still,
  tell,
  type Ink,
  type SignBox,
} from '../../page/index.ts'
import { closeModal, openModal, rnKindLabel, usDate, isInked } from '../../session/index.ts'
import { $, html } from '../../theme/index.ts'
import { acting, again, openDoc, say } from '../doc/open.ts'
import { changed, page, type Doc } from '../state.ts'
import { submitAll } from '../submit/after.ts'
import { askSerials, equipLinesOf, serialsMissing } from '../submit/serials.ts'
import { clearSign } from './clear.ts'
import { drawSignDocs, signDocsChosen, signPoFirst } from './papers.ts'
import { drawPayment, paidNow, payProblem, wirePayment, withPaidBy, type Paid } from './payment.ts'
import { owed, recordPayment, takingOf, type Taking, type Unpaid } from './record.ts'
import { readTerms } from './terms.ts'

let SIGN_FOR: Doc | null = null
let box: SignBox
/** Something may have been written: the document behind the window no longer shows what is on file. */
let isBehind = false

const MOVED = 'This document changed under you — reloading.'

export async function openSign(seen: Doc): Promise<void> {
  // Whoever signs does so for what is on file by now.
  const [terms] = await Promise.all([readTerms(seen), openDoc(seen.id)])
  const { SHOWING: doc, LINES: lines } = page
  if (doc?.id !== seen.id) return
  if (isInked(doc) || !['draft', 'issued', 'ordered'].includes(doc.status)) return say(MOVED)
  const machines = await equipLinesOf(doc, lines)
  const mistyped = mistypedMachines(machines)
  if (mistyped) return say(mistyped)
  if (serialsMissing(machines)) await askSerials(machines)
  if (page.SHOWING?.id !== doc.id) return
  SIGN_FOR = doc
  isBehind = false
  box.begin(doc.received_by, doc.account_id)
  $('signSub').textContent =
    `${rnKindLabel(doc.kind)} ${doc.document_no ?? usDate(doc.doc_date)} — sign in the white box.`
  void drawSignDocs(doc)
  drawPayment(
    doc,
    lines.reduce((sum, { amount }) => sum + Number(amount ?? 0), 0),
    terms,
  )
  openModal('mSign', undefined, box.mayLeave)
}

function close(): void {
  closeModal('mSign')
  SIGN_FOR = null
}

interface Signed {
  doc: Doc
  /** What was signed, the window's own document first. */
  ids: string[]
  words: string
  taking: Taking | null
  unpaid: Unpaid | null
  /** What else the rep has to know. */
  remark: string
}

/** Null when something kept the signature from landing: the window says what, and the next press does what is still to be done. */
async function sign(doc: Doc, drawn: Ink): Promise<Signed | null> {
  const refused = (words: string) => {
    tell('signMsg', words)
    return null
  }
  const chosen = signDocsChosen()
  const name = box.signer()
  const paid = paidNow()
  isBehind = true
  const why = await signPoFirst(chosen)
  if (why) return refused(why)

  const others = chosen.filter(({ main }) => !main).map(({ id }) => id)
  const along = others.length ? await landInk(others, drawn, name) : { landed: [] }
  if ('why' in along) return refused(`Could not sign the other documents: ${along.why}`)
  const own = await landInk([doc.id], withPaidBy(drawn), name)
  if ('why' in own) return refused(`Could not save: ${own.why}`)
  const [landed] = own.landed
  if (!landed) {
    close()
    await again(doc)
    say(MOVED)
    return null
  }

  // Even if it can't be read again just now, it is known to be signed.
  Object.assign(doc, drawn, { signed_at: landed.signed_at, received_by: name })
  const taking = paid && takingOf(paid)
  const [unpaid, added] = await Promise.all([
    taking && recordPayment(doc, taking),
    name ? box.remember(doc.account_id, doc.distributor_id ?? page.ME!.distributor_id, name) : '',
  ])
  const saved = drawn.signature ? 'Signed.' : 'Recorded — signed on the printed copy.'
  return {
    doc,
    taking,
    unpaid,
    ids: [doc.id, ...others.filter(id => along.landed.some(one => one.id === id))],
    words: `${saved} Submit commits it.${added && ` ${added}`}`,
    remark:
      along.landed.length < others.length
        ? 'One of the other documents changed under you — open it and sign it there.'
        : '',
  }
}

/** Submits it, or says what stands. With money missing nobody is led away: it can be recorded first. */
async function goOn(signed: Signed, submit: boolean): Promise<void> {
  const { doc, ids, words, unpaid, remark } = signed
  if (unpaid?.again) owed.set(doc.id, signed.taking!)
  else owed.delete(doc.id)
  await again(doc)
  if (page.SHOWING === doc) await changed('doc')
  const remarks = [unpaid?.why, remark].filter(Boolean).join(' ')
  if (submit && !unpaid?.again) return submitAll(ids, remarks)
  say(
    html`${unpaid ? 'Signed.' : words}${remarks && html` <span class="gold">${remarks}</span>`}${
      unpaid?.again && html` <button type="button" id="payAgain" class="btn sm">Try again</button>`
    }`,
    'ok',
  )
  refocus()
  document.getElementById('payAgain')?.addEventListener('click', () => void payAgain(signed, submit), { once: true })
}

async function payAgain(signed: Signed, submit: boolean): Promise<void> {
  signed.unpaid = await acting(() => recordPayment(signed.doc, signed.taking!))
  await goOn(signed, submit)
}

async function save(how: 'pad' | 'paper', submit = false): Promise<void> {
  const doc = SIGN_FOR
  if (!doc) return
  const ink = box.ink(how)
  if (!ink) return
  const problem = payProblem()
  if (problem) return tell('signMsg', problem)
  const signed = await still('mSign', () => sign(doc, ink))
  if (!signed) return
  close()
  await goOn(signed, submit)
}

async function cancel(): Promise<void> {
  const [doc, paid] = [SIGN_FOR, paidNow()]
  close()
  if (isBehind && doc) await lookAfter(doc, paid)
}

/** The window was left without knowing what was written: the signature may have landed, and its money would be forgotten. */
async function lookAfter(doc: Doc, paid: Paid | null): Promise<void> {
  const before = page.SHOWING
  if (before?.id !== doc.id) return
  await again(doc)
  const now = page.SHOWING
  if (now === before) return addEventListener('rn-data-again', () => void lookAfter(doc, paid), { once: true })
  if (now?.id !== doc.id || !isOwnInk(now)) return
  const unpaid = paid && { why: 'The signature saved but the payment did not.', again: true }
  await goOn(
    {
      doc: now,
      ids: [now.id],
      words: 'Signed. Submit commits it.',
      taking: paid && takingOf(paid),
      unpaid,
      remark: '',
    },
    false,
  )
}

export function wireSign(): void {
  wirePayment()
  $('signDoc').addEventListener('click', () => void pressed('signDoc', null, () => openSign(page.SHOWING!)))
  $('signClear').addEventListener('click', () => void pressed('signClear', null, () => clearSign(page.SHOWING!)))
  box = signBox($('mSign'))
  $('signCancel').addEventListener('click', () => void cancel())
  $('signPaper').addEventListener('click', () => void save('paper'))
  $('signSave').addEventListener('click', () => void save('pad'))
  $('signSubmit').addEventListener('click', () => void save('pad', true))
}
