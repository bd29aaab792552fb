// Shows a call's held documents. Without signal they are signed, printed and discarded here, and finished with Submit.
import {
  rnOutbox,
  rnTrueNow,
  rnUnansweredPaper,
  rnWaitingMoney,
  type HeldDocument,
  type HeldDocuments,
  type Row,
} from '../../data/index.ts'
import { client, payFromWaiting, refocus, tell, withViewLocked } from '../../page/index.ts'
import { rnPaperStyle, type Letterhead } from '../../paper/index.ts'
import { rnBookedWeek, rnToday, toCents } from '../../session/index.ts'
import { $, afterPrint, assign, counted, draw, html, type Markup, rnConfirm } from '../../theme/index.ts'
import { mdOf, usd } from '../figures.ts'
import { goToDoc } from '../paper/status.ts'
import { changed, page } from '../state.ts'
import { backToSheet } from '../summary/open.ts'
import { asking, isShowing, show } from '../views.ts'
import {
  correctTimes,
  heldDocsOf,
  heldInvoiceFor,
  heldVisitJob,
  loadHeld,
  sendHeld,
  signedAndPaidWords,
  whetherSent,
} from './jobs.ts'
import { distReads, heldLabel, heldPaperOf, heldTotal } from './paper.ts'

/** The held documents that are on the screen. */
let HELD_JOB: HeldDocuments | null = null
/** Another tab has discarded the documents that are on the screen. */
let isDiscarded = false
/** The distributor's letterhead, with which held documents are drawn; null until it is read. */
let HELD_DIST: Letterhead | null = null
/**
 * Money that was taken on paper that is void now, oldest first. The store's next invoice is paid with it. Without signal, this list may be out of
 * date.
 */
let WAITING: Row<'rn_waiting_money'>[] = []

/** A held document on the screen, by its place there. */
export const heldDoc = (i: number): HeldDocument | undefined => HELD_JOB?.payload.docs?.[i]
/** How the store pays when it signs, by check for instance. Null if it pays later; blank if it says only then whether it pays, and how. */
export const heldPay = (): string | null => HELD_JOB?.payload.pay ?? null

/**
 * The money from void paper (`WAITING`) with which this document can still be paid. The oldest of that money goes to invoices that the store has
 * signed on this device before.
 */
export async function waitingFor({ head }: HeldDocument): Promise<typeof WAITING> {
  if (head.kind !== 'product') return []
  await loadHeld()
  // The money from void paper that is left after the held invoices that the store has signed already.
  let left = WAITING
  for (const doc of heldDocsOf(page.ACCOUNT!.id)) {
    if (!doc.ink || doc.head.kind !== 'product') continue
    left = left.slice(payFromWaiting(toCents(heldTotal(doc) - (doc.payment?.amount ?? 0)), left).brought.length)
  }
  return left
}

/** Whether the screen shows held documents whose last step, Submit, is still to come. */
export const isSigning = (): boolean => isShowing('held') && !!HELD_JOB?.payload.docs?.some(({ submit }) => !submit)

/** Says above the sheet how many documents of this call are held. */
export async function sayHeldDocs(): Promise<void> {
  await loadHeld()
  const n = (!page.READONLY && heldInvoiceFor(page.VISIT?.id ?? null)?.payload.docs?.length) || 0
  $('heldDocsLine').hidden = !n
  draw(
    $('heldDocsLine'),
    html`<span class="pill gold">held</span> ${counted(n, 'document')} for this call ${n === 1 ? 'is' : 'are'} on this device, not sent yet.
    <a href="#" class="toHeld">Open ${n === 1 ? 'it' : 'them'}</a>`,
  )
}

async function toSheet(): Promise<void> {
  // The sheet is drawn again, because lost sales may have come off the order.
  backToSheet()
  await sayHeldDocs()
}

/** For instance "3 lines · $120.00". */
const sizeOf = (doc: HeldDocument): string =>
  `${counted(doc.lines.length, 'line')}${doc.head.kind === 'oem' ? '' : ` · ${usd(heldTotal(doc))}`}`

const stateOf = ({ ink, submit }: HeldDocument): Markup =>
  submit
    ? html`<span class="pill good">submitted</span> commits once it is sent`
    : ink
      ? html`<span class="pill gold">signed</span> Submit commits it`
      : html`<span class="pill gold">not signed</span>`

function docCard(doc: HeldDocument, i: number): Markup {
  const button = (act: string, words: string, cls = '') =>
    html`<button type="button" class="btn ${cls}" data-act="${act}" data-doc="${i}">${words}</button>`
  return html`<article class="card">
    <div class="head"><h2>${heldLabel(doc.head)}</h2> <small class="muted">${sizeOf(doc)}</small> <span>${stateOf(doc)}</span> <span class="spacer"></span>
      ${button('print', 'Print')}
      ${!doc.ink && button('sign', 'Capture signature', 'go')}
      ${doc.ink && !doc.submit && html`${button('clear', 'Clear signature')}${button('submit', 'Submit', 'go')}`}
    </div>
    <div class="paper"><div class="rnPdf">${heldPaperOf(doc, HELD_DIST ?? {})}</div></div>
  </article>`
}

function renderHeldDocs(): void {
  rnPaperStyle()
  $('heldDocsSub').textContent =
    `${page.ACCOUNT!.name} · ${mdOf(page.VISIT!.visit_date)} — made with no signal. ` +
    'Each document gets its number when it sends; signing and Submit here are kept and sent in order. ' +
    'Once signed they are sent as you go on to another store, or press Send now.'
  draw($('heldDocs'), html`${HELD_JOB!.payload.docs?.map(docCard)}`)
  void changed('work')
}

const notStoredWords = 'This device could not keep that. Do not close this page.'
const discardedElsewhereWords = 'Another tab has discarded these documents. Go back to the count to make new ones.'

/**
 * Changes a held document, or answers why that failed. After a failure the screen still shows what the device holds. If another tab has sent the
 * documents already, they are held once more: what is signed here then lands on the document that the server has.
 */
export async function changeHeldDoc(i: number, change: Partial<HeldDocument>): Promise<string | undefined> {
  if (!HELD_JOB) return notStoredWords
  // The documents as the device holds them now; undefined if it doesn't any more.
  const onDevice = (await rnOutbox.correctDates()).find((job): job is HeldDocuments => job.id === HELD_JOB!.id)
  if (!onDevice) {
    const { visitId } = HELD_JOB.payload
    await loadHeld()
    // Another tab has discarded the documents, and may have made new ones.
    if (isDiscarded || heldInvoiceFor(visitId)) return discardedElsewhereWords
    rnUnansweredPaper.note(visitId)
  }
  const stored = onDevice ?? HELD_JOB
  const docs = stored.payload.docs?.map((doc, at) => (at === i ? { ...doc, ...change } : doc))
  const kept = await rnOutbox.update({ ...stored, payload: { ...stored.payload, docs } })
  if (kept?.kind !== 'invoice') return notStoredWords
  HELD_JOB = kept
  renderHeldDocs()
  return undefined
}

/** Shows the call's held documents. `words`: a message above them. */
export async function openHeldDocs(words = ''): Promise<void> {
  // Tells later whether the rep still waits for the documents, and has asked for no other view.
  const isWanted = asking()
  await loadHeld()
  const job = heldInvoiceFor(page.VISIT?.id ?? null)
  if (!job) return toSheet()
  HELD_JOB = job
  isDiscarded = false
  const [letterhead, waitingMoney] = await Promise.all([
    HELD_DIST?.isUnread === false ? HELD_DIST : distReads().catch(() => ({ isUnread: true })),
    rnWaitingMoney(client, job.payload.account_id),
  ])
  if (!isWanted()) return
  HELD_DIST = letterhead
  WAITING = waitingMoney.data ?? []
  draw(
    $('crumbHeld'),
    html`<a href="app.html">Home</a> › <a href="#" class="toSheet">${page.ACCOUNT!.name}</a> › Held on this device`,
  )
  tell('heldDocMsg', words, 'busy')
  renderHeldDocs()
  show('held')
}

/** Says why the documents have left this device. */
const whyGone = () =>
  isDiscarded
    ? discardedElsewhereWords
    : 'These documents were sent from another tab. To clear a signature or void a document, go to the Invoices tab.'
/** Whether the documents have left this device: they were sent or discarded. */
const isGone = async () => !(await rnOutbox.get(HELD_JOB!.id))

/** Takes the signature and the payment off a document. `i`: the document's place in the view. */
async function clear(i: number): Promise<void> {
  const paid = heldDoc(i)!.payment?.amount
  const paidWords = paid ? `\n\nThe payment of ${usd(paid)} goes, too: enter it again when the store signs.` : ''
  if (!(await rnConfirm(`Clear the signature? Signing again is a fresh act.${paidWords}`))) return
  if (await isGone()) return tell('heldDocMsg', whyGone())
  const { ink, payment, cleared = [] } = heldDoc(i)!
  // If an answer was lost, the server may have the signature and the payment already. It finds them by these ids.
  const clearedIds = { ink_id: ink?.ink_id, payment_id: payment?.id }
  const why = await changeHeldDoc(i, { ink: null, payment: null, cleared: [...cleared, clearedIds] })
  if (why) tell('heldDocMsg', why)
}

/** Runs for Submit, the last step of a signed document: its goods count as handed over now. `i`: the document's place in the view. */
async function submit(i: number): Promise<void> {
  const doc = heldDoc(i)!
  const total = doc.head.kind === 'oem' ? '' : `, ${usd(heldTotal(doc))}`
  const isAgreed = await rnConfirm(
    [
      `Submit this ${heldLabel(doc.head).toLowerCase()}?`,
      `${counted(doc.lines.length, 'line')}${total}, signed by ${doc.ink?.received_by || 'the signer'}.`,
      "It is committed once it is sent — the van's stock moves then.",
    ].join('\n\n'),
  )
  if (!isAgreed) return
  const why = await changeHeldDoc(i, {
    submit: {
      status: 'signed',
      delivered_at: new Date(rnTrueNow()).toISOString(),
      delivered_by: page.ME!.id!,
      doc_date: rnToday(),
      week_ending: rnBookedWeek(),
    },
  })
  if (why) tell('heldDocMsg', why)
  else tell('heldDocMsg', 'Submitted on this device — it is committed once it is sent.', 'ok')
}

/** Prints one document, for a customer who signs on paper. */
function print(i: number): void {
  if (HELD_DIST?.isUnread)
    return tell('heldDocMsg', 'Your letterhead is not on this device, so this would not say who it is from.')
  draw($('heldPrintHost'), html`<div class="rnPdf">${heldPaperOf(heldDoc(i)!, HELD_DIST ?? {})}</div>`)
  document.body.classList.add('rnPrintSheet')
  afterPrint(() => document.body.classList.remove('rnPrintSheet'))
  window.print()
}

/**
 * Runs after held documents may have been sent. If the call's held save has left the device, some of them may be on the server. No new ones are made
 * then before the page has read the call's documents from the server.
 */
async function noteSentCount({ visitId }: HeldDocuments['payload']): Promise<void> {
  await loadHeld()
  if (!heldVisitJob(visitId)) assign(page, { PAPER_LIVE_EMPTY: false, BORN_HERE: false })
}

/** Discards all held documents of the call. The call's held save stays. */
async function discard(): Promise<void> {
  // The documents as the device holds them now: the store may have signed them in another tab.
  const job = heldInvoiceFor(HELD_JOB?.payload.visitId ?? null) ?? HELD_JOB
  if (
    !job ||
    !(await rnConfirm(
      'Discard the documents held for this call?\n\n' +
        `${signedAndPaidWords(job)}${whetherSent(job.payload.visitId)} The count stays, and the order can be changed again.`,
    ))
  )
    return
  if (await isGone()) return tell('heldDocMsg', whyGone())
  // If the documents were never sent, the server can't have them. New ones may then be made without signal, unless the call has other paper.
  if (rnUnansweredPaper.has(job.payload.visitId)) await noteSentCount(job.payload)
  else page.PAPER_LIVE_EMPTY = !page.PAPER.length
  await rnOutbox.remove(job.id)
  HELD_JOB = null
  await toSheet()
  tell('sheetMsg', 'Held documents discarded.', 'ok')
}

/** Sends the call's held save, and then its held documents. */
async function sendNow(): Promise<void> {
  if (!HELD_JOB) return
  const { id, payload } = HELD_JOB
  tell('heldDocMsg', 'Sending…', 'busy')
  // The id of the first document that was sent.
  let document = ''
  await correctTimes()
  const outcome = await sendHeld(id, sent => {
    document = sent
  })
  await noteSentCount(payload)
  if (outcome === 'undated') return tell('heldDocMsg', '')
  if (outcome === 'gone') return tell('heldDocMsg', whyGone())
  if (outcome === 'offline') return tell('heldDocMsg', 'Still no signal — they are safe here.')
  if (outcome !== 'sent') return tell('heldDocMsg', 'It would not send — see Visits for the reason.')
  HELD_JOB = null
  // The rep may have gone to another store meanwhile, with the browser's Back for instance.
  if (page.ACCOUNT?.id !== payload.account_id) return
  if (document) goToDoc(document, 'Sent — this is the document as the server holds it, with its number.')
  else await toSheet()
}

/** Makes the buttons work in the view of a call's held documents. `sign`: opens the signature pad for a document. */
export function wireHeldDocs(sign: (i: number) => void): void {
  addEventListener('rn-outbox-changed', ({ detail }) => {
    if (HELD_JOB && detail?.discarded?.id === HELD_JOB.id) isDiscarded = true
  })
  // What the buttons of a document do, by their `data-act`.
  const acts: Record<string, (i: number) => unknown> = { sign, clear, submit, print }
  $('heldDocs').addEventListener('click', ({ target }) => {
    const button = (target as Element).closest<HTMLElement>('[data-act]')
    if (!button) return
    // The button that was pressed is gone: the focus goes to the one for the next step.
    void Promise.resolve(acts[button.dataset.act!]!(Number(button.dataset.doc))).then(() => refocus())
  })
  for (const id of ['heldDocsLine', 'crumbHeld']) {
    $(id).addEventListener('click', event => {
      const link = (event.target as Element).closest('.toHeld, .toSheet')
      if (!link) return
      event.preventDefault()
      void (link.matches('.toHeld') ? openHeldDocs() : toSheet())
    })
  }
  $('heldBack').addEventListener('click', () => void toSheet())
  $('heldDiscard').addEventListener('click', () => void discard())
  // The view is locked until the answer comes: nobody may sign or discard documents that are being sent.
  $('heldSendNow').addEventListener('click', () => void withViewLocked('v-held', sendNow))
}
