// Held work: calls and documents that are on this device only. They stand first on the Visits list, because they would be lost with the device.
import {
  rnAnswers,
  rnAwaitsInk,
  rnIsInDoubt,
  rnIsOthers,
  rnIsWorkedOn,
  rnOutbox,
  rnSendInvoiceJob,
  rnSendVisitJob,
  rnSentWords,
  rnSettleHeld,
  rnSoldSince,
  rnSoldWith,
  rnUnansweredPaper,
  rnUnkept,
  rnWhyRefused,
  type HeldDocument,
  type HeldDocuments,
  type HeldVisit,
  type Job,
} from '../../data/index.ts'
import { client, tell } from '../../page/index.ts'
import { rnToday } from '../../session/index.ts'
import { $, counted, draw, html, rnConfirm, type Markup } from '../../theme/index.ts'
import { keyOf } from '../catalogue.ts'
import { draftClear, strandedDrafts } from '../draft.ts'
import { clockOf, tidyCount, usd } from '../figures.ts'
import { page, type PastVisit } from '../state.ts'
import { isShowing } from '../views.ts'
import { askDay } from './day.ts'
import { readSenders, sendersOf, storeGoneWords } from './senders.ts'

/** All held work, as it was last read from the device. */
export let HELD: Job[] = []

export const loadHeld = async (): Promise<void> => {
  HELD = await rnOutbox.all()
}

/** Whether held work is a save of a call, and not the call's documents. */
const isCount = (job: Job): job is HeldVisit => job.kind === 'visit-save'

/** The newest save of a call at a store that is held on this device. `account`: the store's id. */
export const heldOf = (account: string): HeldVisit | undefined =>
  HELD.filter(isCount).findLast(({ payload }) => payload.head.account_id === account)
/** The saves that are held on this device for a store's calls, one for each call. */
export const heldCounts = (account: string): HeldVisit[] =>
  HELD.filter(isCount).filter(({ payload }) => payload.head.account_id === account)
/** The save of a call that is held on this device, if there is one. `visit`: the call's id. */
export const heldVisitJob = (visit: string | null): HeldVisit | undefined =>
  HELD.filter(isCount).find(({ payload }) => payload.head.id === visit)

/** Whether held work is a call's documents, and not a save of the call. */
const isPaper = (job: Job): job is HeldDocuments => job.kind === 'invoice'
/** All documents that are held here for a call. `visit`: the call's id. */
export const heldInvoiceFor = (visit: string | null): HeldDocuments | undefined =>
  HELD.filter(isPaper).find(({ payload }) => payload.visitId === visit)

/**
 * The held save of a store's open call of `day`, if that call is on this device only and has no paper. Without signal, the first save of another call
 * of that day replaces it.
 */
export const replaceableOn = (account: string, day: string): HeldVisit | undefined =>
  heldCounts(account).findLast(
    ({ payload: { head, born } }) =>
      born && head.status === 'open' && head.visit_date === day && !heldInvoiceFor(head.id),
  )

/**
 * The status of a call, as far as this device knows. A call that was finished here, or whose held documents have all had their last step, Submit,
 * is complete even before the server knows.
 */
export function statusHere({ id, status }: { id: string; status: string }): string {
  const docs = heldInvoiceFor(id)?.payload.docs ?? []
  const isOver = docs.length > 0 && docs.every(({ submit }) => submit)
  return isOver ? 'complete' : (heldVisitJob(id)?.payload.head.status ?? status)
}

/** A store's calls, newest first, each with its status as far as this device knows (`statusHere`). */
export const callsOf = (account: string, known = page.VISITS_BY.get(account) ?? []): PastVisit[] =>
  known.map(visit => ({ ...visit, status: statusHere(visit) }))

/**
 * How many units of a part have been sold from the van since its stock was read: with documents that are held here, except those of `call`, or with
 * documents that were sent since. `account`: counts only what that store has got.
 */
export const soldSinceStock = (key: string, call: string | null, account?: string): number =>
  [
    ...HELD.filter(isPaper)
      .filter(({ payload }) => payload.visitId !== call)
      .flatMap(rnSoldWith),
    ...rnSoldSince.all(),
  ]
    .filter(({ part_no, from, to }) => keyOf(part_no) === key && from === page.TERR?.id && (account ?? to) === to)
    .reduce((sum, { qty }) => sum + qty, 0)

/** All documents that this device holds for a store, in the order in which they are sent. */
export const heldDocsOf = (account: string): HeldDocument[] =>
  HELD.filter(isPaper)
    .filter(({ payload }) => payload.account_id === account)
    .flatMap(({ payload }) => payload.docs ?? [])

/** Removes a call's held save from the device, and its held documents if `withPaper`. Answers whether there was a save. */
export async function forgetHeld(visit: string, withPaper = false): Promise<boolean> {
  await loadHeld()
  const gone = HELD.filter(job => (isCount(job) ? job.payload.head.id : withPaper && job.payload.visitId) === visit)
  for (const { id } of gone) await rnOutbox.remove(id)
  await loadHeld()
  return gone.some(isCount)
}

/** Why held work is still on this device, one line for each reason. */
const whyHere = (job: Job): Markup[] =>
  [
    job.lastError !== null && html`<span class="msg">Would not send: ${job.lastError}</span>`,
    sendersOf(job),
    rnIsInDoubt(job) &&
      `${job.label.visit_date > rnToday() ? 'That day is still to come' : "This device's clock was wrong then"}. Press Send and say ${isCount(job) ? 'which day it was' : 'when the store signed'}.`,
    rnAwaitsInk(job) &&
      'Not signed yet: it stays here until tomorrow, or until you press Send. After that, signing needs signal.',
  ]
    .filter(Boolean)
    .map(line => html`<br>${line}`)

/** An unsaved count at a store that is no longer on the Visits list. */
type StrandedDraft = ReturnType<typeof strandedDrafts>[number]

/** Shows an unsaved count whose store is no longer on the Visits list. */
function strandedRow(draft: StrandedDraft): Markup {
  const { head, rows, label } = draft
  const figures = rows.map(({ part_no, counted: count, ordered }) => {
    const of = [count !== null && `${tidyCount(count)} counted`, ordered && `${ordered} ordered`].filter(Boolean)
    return `${part_no}: ${of.join(', ')}`
  })
  return html`<li>
    <span class="words"><b>${label?.account ?? '(account)'}</b> · ${head.visit_date} · typed here and never saved
      <br>${storeGoneWords(draft)}<br>${figures.join(' · ')}</span>
    <button type="button" class="btn" data-forget="${head.account_id}">Discard</button>
  </li>`
}

/** For instance "3 lines", or "2 documents". */
const jobSize = (job: Job) => (isCount(job) ? counted(job.label.lines, 'line') : counted(job.label.docs, 'document'))

/** For instance "3 visits and 4 documents are". */
function heldWords(): string {
  const visits = HELD.filter(isCount).length
  const docs = HELD.filter(isPaper).reduce((all, { label }) => all + label.docs, 0)
  if (visits + docs === 1) return `One ${visits ? 'visit' : 'document'} is`
  return `${[visits && counted(visits, 'visit'), docs && counted(docs, 'document')].filter(Boolean).join(' and ')} are`
}

/** True from a press on Send until every job was tried. Meanwhile the message line isn't overwritten when the list is drawn. */
let isSending = false
/** The held jobs at the time of the last message on sending. The message stays until they change. */
let jobsAtMessage: string | null = null
/** The held jobs and their states, as text to compare. */
const jobsNow = () => HELD.map(({ id, status }) => `${id} ${status}`).join()

/** Draws the list of held work. `keepsMessage`: the message line tells the result of sending, and isn't overwritten. */
export function renderHeld(keepsMessage = isSending || jobsAtMessage === jobsNow()): void {
  const stranded = strandedDrafts()
  $('heldCard').hidden = !HELD.length && !stranded.length
  $('heldSub').hidden = $('sendHeld').hidden = !HELD.length
  const failed = HELD.filter(({ status }) => status === 'failed').length
  if (!keepsMessage) tell('heldMsg', failed ? `${failed} would not send.` : '')
  // Work that was refused three times doesn't send by itself, and neither do today's unsigned documents.
  const next = failed
    ? 'Press Send all to try again.'
    : HELD.every(rnAwaitsInk)
      ? 'Resume the visit, and the store can sign.'
      : 'They send by themselves when the signal returns — or press Send all.'
  $('heldSub').textContent = `${heldWords()} on this device only. ${next}`
  draw(
    $('heldList'),
    html`${HELD.map(
      job => html`<li>
    <span class="words"><b>${job.label.account || '(account)'}</b> · ${job.label.visit_date} · ${jobSize(job)} · saved here ${clockOf(job.at)}
      ${whyHere(job)}</span>
    <button type="button" class="btn" data-discard="${job.id}">Discard</button>
    <button type="button" class="btn" data-send="${job.id}">Send</button>
  </li>`,
    )}${stranded.map(strandedRow)}`,
  )
  $('heldUnkept').hidden = !rnUnkept.isNew()
  void readSenders(HELD, stranded, renderHeld)
}

/**
 * How sending a held job has ended. `gone`: the job isn't on this device any more. `undated`: it isn't certain on which day the call was or when the
 * store signed, and the rep was asked, but hasn't said it.
 */
type Outcome = 'sent' | 'offline' | 'error' | 'gone' | 'undated'

/** Tries to reach the server, whose answers tell the right time, and corrects the dates of held work that this device has dated by a wrong clock. */
export async function correctTimes(): Promise<void> {
  await rnAnswers()
  HELD = await rnOutbox.correctDates()
}

/** Sends a held job, the save of a call before its documents. `sentTo` gets the id under which the first document is on the server. */
export async function sendHeld(id: string, sentTo?: (document: string) => void): Promise<Outcome> {
  let job = await rnOutbox.get(id)
  if (job?.kind === 'invoice') {
    // Documents refer to the lines of their call's save, and are dated with it, so the save goes first.
    const count = heldVisitJob(job.payload.visitId)
    const countOutcome = count ? await sendHeld(count.id) : 'sent'
    if (countOutcome !== 'sent') return countOutcome
    job = await rnOutbox.get(id)
  }
  if (job && rnIsInDoubt(job)) {
    if (!(await askDay(job, heldInvoiceFor(job.label.visit_id)))) return 'undated'
    job = await rnOutbox.get(id)
  }
  if (!job) return 'gone'
  tell('heldMsg', 'Sending…', 'busy')
  const answer = await (isCount(job) ? rnSendVisitJob(client, job.payload) : rnSendInvoiceJob(client, job.payload))
  if (answer.ok && 'firstId' in answer && answer.firstId) sentTo?.(answer.firstId)
  if (!answer.offline) await rnSettleHeld(client, job, answer)
  await loadHeld()
  jobsAtMessage = jobsNow()
  renderHeld(true)
  if (answer.offline)
    tell('heldMsg', `${answer.busy ? 'The database is busy' : 'Still no signal'} — it is safe where it is.`)
  else if (answer.ok) tell('heldMsg', 'Sent.', 'ok')
  else if (rnIsOthers(job)) tell('heldMsg', 'Saved here under another login, and yours may not send it.')
  else tell('heldMsg', `Refused: ${rnWhyRefused(answer)}`)
  return answer.offline ? 'offline' : answer.ok ? 'sent' : 'error'
}

/** Says whether a call's held documents may be on the server already, for the question before they are discarded. */
export const whetherSent = (visit: string): string =>
  rnUnansweredPaper.has(visit)
    ? 'They were sent, but no answer came, so they may exist anyway. If so, you find them on the Invoices tab.'
    : 'They were never sent, so this cannot be undone.'

/** Names the signatures and the money that are lost when held documents are discarded: nobody could bring them back. */
export function signedAndPaidWords({ payload: { docs = [] } }: HeldDocuments): string {
  const signed = docs.filter(({ ink }) => ink).length
  const paid = docs.reduce((sum, { payment }) => sum + Number(payment?.amount ?? 0), 0)
  return signed
    ? `The store has signed for ${counted(signed, 'document')}${paid ? ` and paid ${usd(paid)}` : ''}. `
    : ''
}

/** Asks before held work is discarded. The work is nowhere else, so the question names what is lost. */
async function confirmDiscard(job: Job): Promise<boolean> {
  const { account, visit_date } = job.label
  if (!isCount(job)) {
    return rnConfirm(
      `Discard the ${jobSize(job)} held for ${account} on ${visit_date}?\n\n${signedAndPaidWords(job)}${whetherSent(job.payload.visitId)} The count stays.`,
    )
  }
  const paper = heldInvoiceFor(job.payload.head.id)
  if (
    paper &&
    !(await rnConfirm(
      `This count has documents held with it. Discarding the count discards them too.${signedAndPaidWords(paper) && `\n\n${signedAndPaidWords(paper)}`}`,
      { danger: true },
    ))
  )
    return false
  return rnConfirm(
    `Discard the ${job.label.lines}-line count for ${account} on ${visit_date}?\n\nIt has never reached the server, so this cannot be undone.`,
  )
}

/** Makes the list of held work react to presses and changes. `redraw` draws the whole Visits list, and `reload` reads it again, too. */
export function wireHeld(redraw: () => void, reload: () => Promise<void>): void {
  async function send(button: HTMLButtonElement, ids: string[]): Promise<void> {
    button.disabled = isSending = true
    // How many jobs were held before any of them was sent.
    const before = HELD.length
    // What the first refusal said.
    let why = ''
    await correctTimes()
    for (const id of ids) {
      const outcome = await sendHeld(id)
      // After a job without an answer, the others aren't tried: they would get none, either.
      if (outcome === 'offline') break
      if (outcome === 'error') why ||= $('heldMsg').textContent
    }
    // Shows the first refusal again: later jobs may have replaced it with their "Sent."
    if (why) tell('heldMsg', why)
    button.disabled = false
    // Even after a refusal something may have been sent: the save of a call goes before its documents.
    if (HELD.length < before) await reload()
    isSending = false
    renderHeld(ids.length > 0)
  }
  /** Sends one job. While another tab is at work on its store the rep is asked first, because a customer may be signing there. */
  async function sendOne(button: HTMLButtonElement, id: string): Promise<void> {
    const job = HELD.find(one => one.id === id)
    const goes =
      !job ||
      !(await rnIsWorkedOn(job)) ||
      (await rnConfirm(
        `Send it all the same?\n\n${job.label.account} is in use in another tab. What is typed or signed there is sent later.`,
      ))
    if (goes) await send(button, [id])
  }
  /** Sends all held work, except at stores that are in use in another tab. */
  async function sendAll(): Promise<void> {
    const ids: string[] = []
    // The name of a store that is in use in another tab.
    let busyStore = ''
    for (const job of HELD) {
      if (await rnIsWorkedOn(job)) busyStore = job.label.account
      // The save of a call that has held documents, too, is left out here: `sendHeld` sends it before them.
      else if (!isCount(job) || !heldInvoiceFor(job.payload.head.id)) ids.push(job.id)
    }
    await send($('sendHeld'), ids)
    if (!busyStore) return
    jobsAtMessage = jobsNow()
    tell('heldMsg', `${busyStore} is in use in another tab.`)
  }
  $('sendHeld').addEventListener('click', () => void sendAll())
  $('heldUnkept').addEventListener('click', event => {
    if (!(event.target as Element).closest('button')) return
    rnUnkept.seen()
    renderHeld()
  })
  $('heldList').addEventListener('click', event => {
    const button = (event.target as Element).closest<HTMLButtonElement>('button')
    if (button?.dataset.send) return void sendOne(button, button.dataset.send)
    // The id of the store whose unsaved count the rep discards.
    const { forget } = button?.dataset ?? {}
    if (forget)
      return void rnConfirm('Discard what was typed here?\n\nIt was never saved, so this cannot be undone.').then(
        yes => {
          if (yes) draftClear(forget)
          renderHeld()
        },
      )
    const job = HELD.find(({ id }) => id === button?.dataset.discard)
    if (job) {
      void confirmDiscard(job).then(async goes => {
        if (!goes) return
        if (isCount(job)) await forgetHeld(job.payload.head.id, true)
        else await rnOutbox.remove(job.id)
        await loadHeld()
        redraw()
      })
    }
  })
  let reloadTimer: number | undefined
  addEventListener('rn-outbox-changed', ({ detail }) => {
    void loadHeld().then(() => renderHeld(true))
    if (!detail?.elsewhere) return
    // Another tab has held, sent or discarded work, and may go on: the Visits list is read once that tab has stopped.
    clearTimeout(reloadTimer)
    reloadTimer = window.setTimeout(() => void reload(), 1500)
  })
  addEventListener('rn-outbox-sent', ({ detail }) => {
    const names = detail.names.length ? `: ${detail.names.join(', ')}` : ''
    // The calls that were sent belong on the Visits list now. So it is read again, even if the rep is at another store already.
    void reload().then(() => {
      if (detail.sent && isShowing('pick'))
        tell('pickMsg', `Signal is back — sent ${rnSentWords(detail)}${names}.`, 'ok')
    })
  })
}
