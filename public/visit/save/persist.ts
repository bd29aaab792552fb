// Saves a call: sends it, or holds it on the device while there is no signal. Every save of a call goes through `persist`.
import {
  afterSending,
  rnChangeHeld,
  rnClashes,
  rnKeepCall,
  rnOutbox,
  rnPaperCopy,
  rnPaperToCheck,
  rnSendVisitJob,
  rnTrueNow,
  withHeldSave,
  withoutHeldShelf,
  type HeldVisit,
  type Raise,
  type Raised,
  type Row,
} from '../../data/index.ts'
import { boxOf, client, tell, type Tone } from '../../page/index.ts'
import { assign } from '../../theme/index.ts'
import { buildJob, labelOf, shelfChangesOf, takeIdsOf, type VisitJob } from '../call/job.ts'
import { renewCopy } from '../call/read.ts'
import { keyOf } from '../catalogue.ts'
import { clashWords } from '../clashes.ts'
import { draftFlush, markSheetSaved, settleDraft, sheetSnapshot } from '../draft.ts'
import { HELD, heldCounts, heldVisitJob, loadHeld, replaceableOn } from '../held/jobs.ts'
import { orderDiffers } from '../held/order.ts'
import { loadAll } from '../list/list.ts'
import { offShelfWords } from '../lines.ts'
import { notNumbers } from '../not-numbers.ts'
import { freePaper } from '../paper/status.ts'
import { paperNoteOf, type PaperNote } from '../paper/save-note.ts'
import { forgetPrices } from '../pricing.ts'
import { redrawRows } from '../sheet/draw.ts'
import { page, type Account, type Line, type Visit } from '../state.ts'
import { isShowing, tellAway } from '../views.ts'

/** What a save has done. `persist` answers null when nothing was saved. */
interface Saved {
  /** The save is on this device only, until the signal is back. */
  isHeld: boolean
  /** What the save has changed on the call's existing paper and on the store's shelf, in words that follow "Saved." */
  paper: PaperNote
  /** The paper that was made in the same request. */
  raised?: Raised
}

/** What else a save does, and what it leaves to its caller. */
interface Options {
  /** The Visits list isn't read again after the save. */
  noReload?: boolean
  /** The caller opens the call again afterwards, which reads it anew, so the save itself doesn't. */
  reopens?: boolean
  /** After the save, the rep stays and reads on this screen what has changed on the paper. Without `tells`, the Visits list says it. */
  tells?: boolean
  /** Paper to make in the same request. The rep is taken to it afterwards. */
  raise?: Raise
}
/** Tells the rep how the save goes. */
type Say = (words: string, tone?: Tone) => void

/** Why a changed order can't be saved. Once all documents are submitted, the call is over, and the store's next visit is a new one. */
const heldPaperWords =
  "This call's documents are held on this device, so its order is fixed until they send. To order more, put it back as it was, have the documents signed and submitted, and start a new visit."

/**
 * The held save that the new one replaces: an earlier save of the same call. For the first save of a call (`isFirst`), it is that of another open
 * call for the same store and day, if that call is on this device only and has no paper. Later saves leave other calls alone: the call's own held
 * save may have been sent or discarded in another tab, and the other call begun since.
 */
function toReplace(job: VisitJob, isFirst: boolean): HeldVisit | undefined {
  const { id, account_id, status, visit_date } = job.head
  return (
    heldCounts(account_id).findLast(({ payload }) => payload.head.id === id) ??
    (isFirst && status === 'open' ? replaceableOn(account_id, visit_date) : undefined)
  )
}

/** Holds a save on the device. Answers false if that failed; the rep was told why. `busy`: the database is busy; else there is no signal. */
async function holdOnDevice(
  account: Account,
  visit: Visit,
  lines: Line[],
  job: VisitJob,
  busy: boolean,
  say: Say,
): Promise<boolean> {
  await loadHeld()
  // The held save that the new one replaces.
  const held = toReplace(job, !visit.id)
  if (held && orderDiffers(held.payload.head.id, job.rows)) {
    say(heldPaperWords)
    return false
  }
  // Whether the held save is an earlier one of this call, and not another call's.
  const isOwn = held?.payload.head.id === job.head.id
  // The call as it was read, and what this save changes on the store's shelf.
  const [{ known }, shelf] = [job, shelfChangesOf(job)]
  if (held) takeIdsOf(job, held.payload, lines)
  else job.parRows = withoutHeldShelf(job).parRows
  visit.known = { at: null, head: job.head, rows: job.rows, shelf }
  job.waited = true
  // The held save may come from another tab, so the new one is merged with it. If it is another call's, and the rep has chosen to begin a new call,
  // the new one replaces it instead.
  if (held && (isOwn || !visit.isAnew)) assign(job, withHeldSave({ ...job, known }, held.payload))
  const label = labelOf(account, job)
  // Whether the device has kept the save.
  const kept = await (held
    ? rnOutbox.update({ ...held, payload: job, label, at: rnTrueNow(), status: 'held', attempts: 0, lastError: null })
    : rnOutbox.add('visit-save', label, job))
  await loadHeld()
  if (!kept) {
    visit.known.shelf = known?.shelf
    say(
      'This device could not keep the visit. Nothing is saved — stay on this page and save again when you have signal.',
    )
    return false
  }
  assign(visit, job.head)
  say(
    `${held ? 'Updated the count already saved on this device — still not sent.' : 'Saved on this device — not sent yet.'} ${busy ? 'The database is busy: it sends by itself in a while.' : 'It sends by itself when the signal returns.'}${
      freePaper() ? ' The delivery paper in the warehouse does not change until then.' : ''
    }`,
    'ok',
  )
  return true
}

/**
 * Takes the marks off lines (`parChanged`, `deactivate`, `newShelf`) whose changes to the shelf this save has written. What was typed after it was
 * sent stays marked for the next save. `shelf`: the parts that have joined the shelf.
 */
function clearShelfMarks(lines: Line[], job: VisitJob, shelf: { id: string; part_no: string }[]): void {
  for (const row of job.parRows) {
    const line = lines.find(({ shelf_id }) => shelf_id === row.id)
    if (line && line.par_at_visit === row.par) line.parChanged = false
    if (line && row.active === false)
      assign(line, line.deactivate ? { deactivate: false, shelf_id: null } : { parChanged: true })
  }
  for (const { id, part_no } of shelf) {
    const line = lines.find(one => one.newShelf && keyOf(one.part_no) === keyOf(part_no))
    if (!line) continue
    assign(line, { shelf_id: id, newShelf: false })
    // The part is on the shelf now, so the store's prices include it, and have to be read again.
    forgetPrices()
  }
}

/** Notes on `visit` what the server has saved. `at`: when that was saved; null when the sheet shows something else, after a merge for instance. */
function noteSaved(visit: Visit, job: VisitJob, saved: Row<'rn_visits'>, at: string | null): void {
  assign(visit, saved, { known: { at, head: job.head, rows: job.rows } })
  if (page.VISIT === visit) page.BORN_HERE = false
}

/** A rep may leave a new call and open it again from its draft before its first save is answered. The reopened sheet learns the call's id here. */
function giveIdToReopened({ id, newId }: Visit, isHeld: boolean): void {
  const reopened = page.VISIT
  if (!reopened || reopened.id || reopened.newId !== newId) return
  reopened.id = id
  page.BORN_HERE &&= isHeld
}

/** Saves the open call. `msg`: the id of the line that tells the rep what happened. */
async function save(
  status: 'open' | 'complete',
  msg: string,
  { noReload = false, reopens = false, tells = false, raise }: Options,
): Promise<Saved | null> {
  // The call is kept here, because `page` may hold another one by the time of the answer.
  const { ACCOUNT: account, VISIT: visit, LINES: lines } = page
  if (!account || !visit) return null
  const refused = boxOf('visitDate').value ? notNumbers() : 'A date of call is needed.'
  if (refused) {
    tell(msg, refused)
    return null
  }
  // All that is saved is read here, before the first wait: afterwards the boxes may hold later keys, or another call.
  // The time, as text, of the draft that this save sends; undefined if there is none.
  const draftTime = draftFlush()
  // How the sheet read when it was saved (`sheetSnapshot`).
  let sentSheet = sheetSnapshot()
  const shelfNote = offShelfWords(lines)
  const job = buildJob(account, visit, lines, status)
  // Whether the page still has this call open.
  const isHere = () => page.VISIT === visit
  // A rep who has left the call is told only what went wrong.
  const say: Say = (words, tone = 'bad') => {
    if (isHere() && !isShowing('pick') && !isShowing('history')) tell(msg, words, tone)
    else if (tone === 'bad') tellAway(account.name, words)
  }
  await loadHeld()
  // Another tab has sent the call's held save, so the server knows the call by now.
  if (visit.id && !heldVisitJob(visit.id)) {
    job.born = false
    if (isHere()) page.BORN_HERE = false
  }
  if (HELD.length && orderDiffers(visit.id, job.rows)) {
    say(heldPaperWords)
    return null
  }
  say('Saving…', 'busy')
  // If the rep saves again before the answer comes, the second save has to count as the later one.
  assign(visit, { known: afterSending(job), updated_at: job.head.updated_at })
  const answer = await rnSendVisitJob(client, job, raise)
  if (!answer.offline && !answer.ok) {
    if (answer.saved) noteSaved(visit, job, answer.saved, null)
    say(`${answer.where ?? ''}${answer.error}`)
    return null
  }
  // What the save has changed on the call's paper, in words.
  let paper: PaperNote = { note: '', failed: false }
  if (answer.offline) {
    if (!(await rnChangeHeld(() => holdOnDevice(account, visit, lines, job, !!answer.busy, say)))) return null
  } else {
    // A call on file keeps its `created_at`. If the saved one has another, somebody had discarded the call, and this save has made it anew.
    const { id, created_at } = answer.saved
    const { created_at: before } = visit
    const isBack = !!job.known?.at && id === visit.id && !!before && Date.parse(created_at) !== Date.parse(before)
    noteSaved(visit, job, answer.saved, answer.merged ? null : answer.saved.updated_at)
    // If the rep has typed nothing since the save was sent, the sheet counts as saved, also after `clearShelfMarks` has changed its lines.
    const isUntouched = isHere() && sheetSnapshot() === sentSheet
    clearShelfMarks(lines, job, answer.shelf)
    if (isUntouched) sentSheet = sheetSnapshot()
    if (!answer.raised?.docs?.length) paper = paperNoteOf(answer.followed)
    if (isBack) {
      const paperWords = isHere() && page.PAPER.length ? ', but not its paper' : ''
      paper = {
        note: ` This call had been discarded meanwhile. It is back now${paperWords}.${paper.note}`,
        failed: true,
      }
    }
    // Whether the rep reads on this screen what happened to the paper. If not, the Visits list will say it.
    const isTold = isHere() && (tells || !!answer.raised?.docs?.length)
    rnPaperToCheck.note(answer.saved, isTold ? null : answer.followed)
    paper.note += shelfNote
    if (isHere() && tells) paper.note += clashWords(answer.clashes)
    else rnClashes.note(answer.saved, answer.clashes)
  }
  giveIdToReopened(visit, !!answer.offline)
  for (const line of lines) line.arrivedFill = 0
  if (isHere()) markSheetSaved(sentSheet)
  settleDraft(visit, draftTime)
  if (isHere() && isShowing('sheet')) redrawRows()
  if (answer.offline) return { isHeld: true, paper }
  const { saved: call, rows, followed } = answer
  // The device's copy is updated before anything is read again. If the signal went now, an old copy would bring back old figures with the next save.
  await rnKeepCall(client, call, rows)
  say(`${visit.status === 'complete' ? 'Completed.' : 'Saved.'}${paper.note}`, paper.failed ? 'bad' : 'ok')
  if (raise) await rnPaperCopy.follow(call.id, followed)
  else if (!reopens) await readInBackground(visit, noReload)
  return { isHeld: false, paper, raised: answer.raised }
}

/** After a save, reads the call again for the device's copy, and the Visits list unless `noReload`. */
export const readInBackground = ({ account_id, id }: Visit, noReload = false): Promise<unknown> =>
  Promise.all([renewCopy(account_id, id!), noReload || loadAll()])

/** The last save of any call. The next one waits for it. */
let lastSave: Promise<unknown> = Promise.resolve()
/** The last save at each store, by the store's id. */
const lastSaves = new Map<string, Promise<unknown>>()

/** The store's last save, which may be under way. A call is discarded only after it: a save that arrived later would bring the call back. */
export const lastSaveOf = (account: string): Promise<unknown> | undefined => lastSaves.get(account)

/**
 * Saves the open call. Saves run one after another, so that the newest state of a call arrives last. `msg`: the id of the line that tells the rep
 * what happened.
 */
export function persist(status: 'open' | 'complete', msg = 'sheetMsg', options: Options = {}): Promise<Saved | null> {
  const { ACCOUNT: account, VISIT: visit } = page
  // `save` takes the call that is open. If the rep has opened another one while this save waited, nothing is saved.
  const next = lastSave.then(() =>
    page.ACCOUNT === account && page.VISIT === visit ? save(status, msg, options) : null,
  )
  lastSave = next.catch(() => {})
  if (account) lastSaves.set(account.id, lastSave)
  return next
}
