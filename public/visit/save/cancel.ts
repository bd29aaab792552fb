// The Cancel button of a call. It leaves a finished call, throws away one that was never saved, and asks what to do with a saved one. A call can't be
// discarded when any of its paper is signed or handed over.
import { rnDropCall, rnKeepDiscarded, type Row } from '../../data/index.ts'
import { askChoice, client, deleteRefusal, tell, withViewLocked, type Choice } from '../../page/index.ts'
import { paymentWords, tidy } from '../../session/index.ts'
import { assign, counted, device, html, parsed, rnConfirm, rnSay, type Markup } from '../../theme/index.ts'
import { drawState } from '../call/head.ts'
import { openAccount } from '../call/open.ts'
import { clearPaper, docNames, visitPaper, type Doc, type VisitPaper } from '../call/papers.ts'
import { draftClear, draftOf, dropDraft, sheetChanged, typistOf } from '../draft.ts'
import { clockOf, mdOf, momentAfterSave } from '../figures.ts'
import { forgetHeld, heldVisitJob } from '../held/jobs.ts'
import { openHeldDocs } from '../held/screen.ts'
import { backToPick, loadAll } from '../list/list.ts'
import { showHistory } from '../list/past.ts'
import { loadPaper } from '../paper/load.ts'
import { goToDoc } from '../paper/status.ts'
import { renderSheet } from '../sheet/draw.ts'
import { accountWith, page } from '../state.ts'
import { asking, tellAway } from '../views.ts'
import { lastSaveOf } from './persist.ts'

/** The call whose button Cancel was pressed. */
interface Cancelled {
  id: string
  account_id: string
  visit_date: string
  /** When the state on screen was saved. */
  updated_at: string | null
}

/**
 * Where the rep has pressed Cancel: on the call's sheet, or on the Visits list. `isThere`: whether that still shows. If not, the screen is left
 * alone.
 */
interface Place {
  fromSheet: boolean
  isThere: () => boolean
}

/** Runs after a call was discarded or finished: removes it from this device, and goes back to the Visits list. */
async function leaveCall({ id, account_id }: Cancelled, { fromSheet, isThere }: Place): Promise<void> {
  dropDraft(account_id, id)
  await rnDropCall(client, account_id, id)
  if (fromSheet && isThere()) assign(page, { VISIT: null, LINES: [] })
  await loadAll()
  if (fromSheet && isThere()) backToPick()
}

/** After a call could not be discarded: reads the Visits list and the call's paper again, because some documents may be void or signed by now. */
async function readAgain({ fromSheet, isThere }: Place): Promise<void> {
  await Promise.all([loadAll(), fromSheet && isThere() ? loadPaper() : null])
  if (!fromSheet || !isThere()) return
  drawState({ isHeld: !!heldVisitJob(page.VISIT?.id ?? null), copyAt: page.OPEN_FROM_COPY })
  renderSheet()
}

/** The name of the call's store. */
const storeOf = ({ account_id }: Cancelled): string => accountWith(account_id)?.name ?? ''

/** Answers a function that tells the rep what went wrong with the call, wherever the rep is by then. */
const messageFor =
  (visit: Cancelled, { fromSheet, isThere }: Place) =>
  (words: string) => {
    if (isThere()) tell(fromSheet ? 'sheetMsg' : 'pickMsg', words)
    else tellAway(storeOf(visit), words)
  }

/** Whether the call is on this device only: no save of it was ever answered, also not in another tab. */
const isOnlyHere = (id: string) => !!heldVisitJob(id)?.payload.born

/**
 * The calls that a rep has begun to discard. If an answer was lost on the way, such a call may still exist with all of its paper void. It can be
 * discarded again, where any other call with void paper can only be completed.
 */
const discarding = {
  all: () => parsed<string[]>(device.read('rn.discarding')) ?? [],
  note: (id: string) =>
    device.write('rn.discarding', JSON.stringify([...discarding.all().filter(one => one !== id), id])),
  forget: (id: string) => device.write('rn.discarding', JSON.stringify(discarding.all().filter(one => one !== id))),
}

/** Deletes a call with its paper, or says why that isn't possible. */
async function discardVisit(visit: Cancelled, place: Place, { removable, savedAt }: VisitPaper): Promise<void> {
  const { id, visit_date } = visit
  const say = messageFor(visit, place)
  if (removable.length) discarding.note(id)
  // What was deleted or voided, and what was not, in words.
  const { gone, kept } = await clearPaper(removable)
  if (kept) {
    await readAgain(place)
    return say(
      `Not discarded — this paper could not be cleared: ${kept.replace(/\.$/, '')}.${gone.length ? ` Already done: ${gone.join(', ')}.` : ''}`,
    )
  }
  const onlyHere = isOnlyHere(id)
  const table = () => client.from('rn_visits')
  // oxlint-disable-next-line fieldhand/one-way -- discards a call that nobody has saved since the rep was asked
  const deletion = table().delete().eq('id', id)
  const answer = await (savedAt ? deletion.eq('updated_at', savedAt) : deletion).select('id')
  // Why the call could not be deleted; null if it is gone.
  const refused = await deleteRefusal(answer, onlyHere ? 0 : 1, () => table().select('id').eq('id', id))
  const problem = refused && savedAt && answer.data ? 'The call has changed since you opened it.' : refused
  if (problem && !(onlyHere && !answer.status)) {
    await readAgain(place)
    return say(
      `Could not discard the visit${gone.length ? `, though its paper was cleared: ${gone.join(', ')}. ` : ': '}${problem}`,
    )
  }
  discarding.forget(id)
  await rnKeepDiscarded(client, id)
  // The held save is removed last, because it is the newest state of the call until the server has deleted the call.
  const wasHeld = await forgetHeld(id, true)
  await leaveCall(visit, place)
  tell(
    'pickMsg',
    `${storeOf(visit)}: Discarded the visit of ${visit_date}.${gone.length ? ` ${gone.join(', ')}.` : ''}${
      wasHeld ? ' The count held on this device went with it.' : ''
    }`,
    'ok',
  )
}

/** The call with this id, if the Visits list knows it. */
const visitWith = (id: string) => [...page.VISITS_BY.values()].flat().find(visit => visit.id === id)

/** Finishes a call whose documents are all void. */
async function completeVisit(visit: Cancelled, place: Place): Promise<void> {
  const { id } = visit
  const table = () => client.from('rn_visits')
  const answer = await table()
    .update({ status: 'complete', updated_at: momentAfterSave(visitWith(id)?.updated_at) })
    .eq('id', id)
    .eq('status', 'open')
    .select('status')
  const problem =
    (await deleteRefusal(answer, 1, () => table().select('id').eq('id', id).eq('status', 'open'))) ??
    // If somebody has made paper for the call meanwhile, the database keeps it open.
    (answer.data?.some(({ status }) => status === 'open') ? 'The call has changed since you opened it.' : null)
  if (problem) {
    void rnSay('Could not complete it', problem)
    return loadAll()
  }
  await forgetHeld(id)
  await leaveCall(visit, place)
}

const stayChoice: Choice<'stay'> = { answer: 'stay', words: 'Leave it in progress', cls: 'go' }
const openChoice = (cls?: 'go'): Choice<'open'> => ({ answer: 'open', words: 'Open the documents', cls })

const isOrAre = (docs: Doc[]) => (docs.length === 1 ? 'is' : 'are')

/** Says what happens to a call's special orders when the call is discarded. */
function requestWords(asked: VisitPaper['requested']): string {
  const partsOf = (status: string) =>
    asked
      .filter(one => one.status === status)
      .map(({ part_no, qty }) => `${tidy(Number(qty))} × ${part_no}`)
      .join(', ')
  const [waiting, approved] = [partsOf('requested'), partsOf('approved')]
  const goes = waiting && ` Its special order request is deleted, too: ${waiting}.`
  return goes + (approved && ` The special order is approved, and still comes for this store: ${approved}.`)
}

type Payment = Pick<Row<'rn_payments'>, 'invoice_id' | 'amount' | 'method' | 'reference' | 'moved_from'>

/** Reads what the store has paid on documents of the call. A document can be paid and unsigned, because somebody may have cleared its signature. */
async function readPayments(docs: Doc[]): Promise<{ data: Payment[] | null; error: { message: string } | null }> {
  // A document that is held on this device loses its payment together with its signature.
  const ids = docs.filter(({ isHeld }) => !isHeld).map(({ id }) => id)
  if (!ids.length) return { data: [], error: null }
  return client
    .from('rn_payments')
    .select('invoice_id, amount, method, reference, moved_from')
    .in('invoice_id', ids)
    .order('created_at')
}

/** Says what happens to the store's payments when the call is discarded with the documents `removable`. */
function moneyWords(payments: Payment[], removable: Doc[]): string {
  const drafts = removable.filter(({ status }) => status === 'draft').map(({ id }) => id)
  // A payment is deleted with its draft. If it was taken on a document that is void by then, it waits for the store's next invoice.
  const isDeleted = ({ invoice_id, moved_from }: Payment) => !moved_from && drafts.includes(invoice_id!)
  const gone = paymentWords(payments.filter(isDeleted))
  const kept = paymentWords(payments.filter(payment => !isDeleted(payment)))
  return (
    (gone && ` So is what the store paid at signing: ${gone}. It comes off the check-in.`) +
    (kept && ` The check-in keeps ${kept}, for this store's next invoice.`)
  )
}

/** Says why a call stays in progress although its goods were handed over. */
function whyInProgress({ docs, removable, owes }: VisitPaper): Markup {
  // `owes` comes from the server. It doesn't know held documents, so `owes` may name goods that these bill.
  if (removable.length || !owes.length || docs.some(({ isHeld }) => isHeld))
    return html`The visit stays in progress until every document is signed — or voided from its own page, if it was raised in error.`
  const parts = owes.map(({ part_no, qty }) => `${part_no} × ${tidy(Math.abs(qty))}`).join(', ')
  return html`<b>${parts}</b> ${owes.length === 1 ? 'is' : 'are'} on no document yet: the visit stays in progress until that is invoiced, or taken
    off the order.`
}

/** Says what stays on the store's shelf when the call is discarded: each save that has reached the server has written there, and that isn't undone. */
const shelfWords = ({ savedAt }: VisitPaper): string | false =>
  !!savedAt && ' Changes that the visit saved to the account’s shelf stay: stock levels, and parts added or taken off.'

/** Asks what to do with a saved call. The answers to choose from depend on its paper. `payments`: what the store has paid on documents that can go. */
function askAbout(visit: Cancelled, fromSheet: boolean, paper: VisitPaper, payments: Payment[]) {
  // `removable`: documents that go with the call. `final`: those that stay, because they are signed or handed over.
  const { docs, removable, final, requested, lines, savedAt } = paper
  const { updated_at: shownSavedAt } = visit
  const isNewer = shownSavedAt && savedAt && Date.parse(savedAt) !== Date.parse(shownSavedAt)
  // On the Visits list, the rep may have pressed Cancel in another store's row.
  const store = !fromSheet && html`<b>${storeOf(visit)}</b> · `
  const remarks = html`${requestWords(requested)}${isNewer && html` <b>It was saved again on ${clockOf(savedAt)}</b>, after what you see here.`}`
  if (final.length) {
    return askChoice(
      'This call has paper on it',
      html`${store}<b>${docNames(final)}</b> ${isOrAre(final)} signed for or delivered — the goods changed hands, so this
      visit cannot be discarded. ${removable.length > 0 && html`<b>${docNames(removable)}</b> ${isOrAre(removable)} still open. `}${whyInProgress(paper)}`,
      [openChoice('go')],
    )
  }
  if (removable.length) {
    return askChoice(
      'This call has paper on it',
      html`${store}Nobody has signed for it: <b>${docNames(removable)}</b>. Discarding this visit
      ${removable.length === 1 ? 'voids that document' : 'voids those documents'} with it — ${removable.some(({ status }) => status === 'draft') && 'a draft is deleted, '}a
      submitted one is voided and leaves the warehouse queue, and a void cannot be undone. <b>The visit and everything counted on it are deleted too.</b>${moneyWords(payments, removable)}${remarks}${shelfWords(paper)}`,
      [
        ...(fromSheet ? [stayChoice] : []),
        openChoice(),
        { answer: 'discard', words: 'Discard the visit and void its paper', cls: 'danger' },
      ],
    )
  }
  if (docs.length && !discarding.all().includes(visit.id)) {
    const owed = (fromSheet ? page.LINES : lines)
      .filter(line => line.ordered)
      .map(line => `${line.part_no} × ${tidy(line.ordered)}`)
      .join(', ')
    return askChoice(
      owed ? 'This call still has an order' : 'Nothing is outstanding on this call',
      html`${store}${counted(docs.length, 'document')} on file, all voided — ${owed ? html`and nothing bills <b>${owed}</b>` : 'nothing is waiting'}. The paper stays on
      file either way; marking the visit complete just takes it out of In progress.`,
      [
        ...(owed && fromSheet ? [stayChoice] : []),
        { answer: 'complete', words: 'Mark the visit complete', ...(owed ? { isCostly: true } : { cls: 'go' }) },
      ],
    )
  }
  return askChoice(
    fromSheet ? 'Leave this visit?' : 'Discard this visit?',
    html`${store}Started ${mdOf(visit.visit_date)}${savedAt && `, last saved ${clockOf(savedAt)}`}. Nothing
    has been invoiced off it. ${fromSheet && 'Leaving keeps it in In progress so you can come back to it. '}<b>Discarding deletes the visit and everything
    counted on it</b>, and cannot be undone.${remarks}${shelfWords(paper)}`,
    [...(fromSheet ? [stayChoice] : []), { answer: 'discard', words: 'Discard the visit', cls: 'danger' }],
  )
}

/**
 * Asks the rep what to do with a saved call, and does it. `fromSheet`: the rep has pressed Cancel on the call's sheet, and not on the Visits list.
 */
export async function cancelSavedVisit(visit: Cancelled, fromSheet: boolean): Promise<void> {
  const place = { fromSheet, isThere: asking() }
  await lastSaveOf(visit.account_id)
  const paper = await visitPaper(visit.id)
  // A call with documents that have to stay can't be discarded, so its payments aren't asked about.
  const payments = await readPayments(paper.final.length ? [] : paper.removable)
  // On the sheet, the question doesn't name the store: a rep who has gone elsewhere would take it for one about another call.
  if (!place.isThere()) return
  const sayUnread = (what: string, why: string) =>
    tell(fromSheet ? 'sheetMsg' : 'pickMsg', `Could not read the ${what} of this visit: ${why}`)
  if (paper.error && !isOnlyHere(visit.id)) return sayUnread('documents', paper.error)
  if (payments.error) return sayUnread('payments', payments.error.message)
  const answer = await askAbout(visit, fromSheet, paper, payments.data ?? [])
  if (answer === 'stay') backToPick()
  if (answer === 'open') await openPaper(visit, paper.removable[0] ?? paper.final[0]!)
  const act =
    answer === 'complete'
      ? () => completeVisit(visit, place)
      : answer === 'discard'
        ? () => discardVisit(visit, place, paper)
        : null
  if (act) await (fromSheet ? withViewLocked('v-sheet', act) : act())
}

/** Opens a document of the call: on its own page or, if it is held on this device, in the view of held documents. */
async function openPaper({ id, account_id }: Cancelled, doc: Doc): Promise<void> {
  if (!doc.isHeld) return goToDoc(doc.id, '', account_id)
  if (page.VISIT?.id !== id) await openAccount(account_id)
  if (page.VISIT?.id === id) await openHeldDocs()
}

/** Runs when the rep presses Cancel on the sheet. */
export async function cancelSheet(): Promise<void> {
  const { VISIT: visit, ACCOUNT: account, LINES: lines } = page
  if (page.READONLY) return account ? showHistory(account.id) : backToPick()
  const isThere = asking()
  if (account) await lastSaveOf(account.id)
  if (!visit || !isThere()) return
  const { id, account_id, visit_date } = visit
  if (id) return cancelSavedVisit({ id, account_id, visit_date, updated_at: visit.known?.at ?? null }, true)
  const countedLines = lines.filter(line => line.counted !== null).length
  const ordered = lines.filter(line => line.ordered).length
  const typed = `${counted(countedLines, 'line')} counted${ordered ? `, ${ordered} ordered` : ''}`
  // The rep is also asked if only notes or stock levels were typed, which `sheetChanged` finds.
  if (
    (countedLines || ordered || sheetChanged()) &&
    !(await rnConfirm(
      `${typed}. Leave without saving? Nothing has been written yet, and what ${typistOf(draftOf(account_id))} typed here is thrown away.`,
      { ok: 'Leave without saving', cancel: 'Keep working', danger: true },
    ))
  )
    return
  draftClear(account_id)
  assign(page, { VISIT: null, LINES: [] })
  backToPick()
}
