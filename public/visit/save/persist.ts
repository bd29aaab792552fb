// The one way in which a call is saved.
import {
  afterSending,
  rnChangeHeld,
  rnClashes,
  rnFixedPaper,
  rnKeepCall,
  rnOutbox,
  rnPaperCopy,
  rnSendVisitJob,
  rnTrueNow,
  withHeld,
  withoutGone,
  type HeldVisit,
  type Raise,
  type Raised,
  type Row,
} from '../../data/index.ts'
import { boxOf, client, tell, type Tone } from '../../page/index.ts'
import { assign } from '../../theme/index.ts'
import { adopt, buildJob, labelOf, shelfOf, type VisitJob } from '../call/job.ts'
import { freshenCopy } from '../call/read.ts'
import { keyOf } from '../catalogue.ts'
import { metWords } from '../clashes.ts'
import { draftFlush, markSheetSaved, settleDraft, sheetSnapshot } from '../draft.ts'
import { HELD, heldCounts, heldInvoiceFor, loadHeld } from '../held/jobs.ts'
import { orderDiffers } from '../held/order.ts'
import { loadAll } from '../list/list.ts'
import { freePaper } from '../paper/standing.ts'
import { wordsOf, type Synced } from '../paper/sync.ts'
import { forgetPrices } from '../pricing.ts'
import { redrawRows } from '../sheet/draw.ts'
import { page, type Account, type Line, type Visit } from '../state.ts'
import { isShowing, tellAway } from '../views.ts'

/** What a save came to; null when nothing was saved. */
interface Saved {
  /** On this device only, until the signal is back. */
  isHeld: boolean
  /** What became of the call's paper, to be said after the save's own words. */
  paper: Synced
  /** And of that which was raised with the save. */
  raised?: Raised
}

interface Options {
  noReload?: boolean
  /** The call is opened again behind the save, which reads the same anew. */
  reopens?: boolean
  /** Whoever pressed stays, and reads what became of the paper. */
  tells?: boolean
  /** Its paper is raised with it, and the page left for that. */
  raise?: Raise
}
type Say = (words: string, tone?: Tone) => void

const heldPaper =
  "This call's documents are held on this device, so its order is fixed until they send. To change it, open the held documents and discard them first."

/**
 * Which count that waits on this device the new one replaces. That of the same call, if there is one. Else, where this call was begun without
 * signal, the other one that was begun so for this store and day, unless it has paper. A call that was closed without a sale neither replaces
 * another one nor gives way to it.
 */
function toReplace(job: VisitJob): HeldVisit | undefined {
  const counts = heldCounts(job.head.account_id)
  return (
    counts.findLast(({ payload }) => payload.head.id === job.head.id) ??
    (job.born && job.head.status === 'open'
      ? counts.findLast(
          ({ payload: { head, born } }) =>
            born && head.status === 'open' && head.visit_date === job.head.visit_date && !heldInvoiceFor(head.id),
        )
      : undefined)
  )
}

async function hold(
  account: Account,
  visit: Visit,
  lines: Line[],
  job: VisitJob,
  busy: boolean,
  say: Say,
): Promise<boolean> {
  await loadHeld()
  const held = toReplace(job)
  if (held && orderDiffers(held.payload.head.id, lines)) {
    say(heldPaper)
    return false
  }
  const isOwn = held?.payload.head.id === job.head.id
  const [{ known }, shelf] = [job, shelfOf(job)]
  if (held) adopt(job, held.payload, lines)
  else job.parRows = withoutGone(job).parRows
  visit.known = { at: null, head: job.head, rows: job.rows, shelf }
  job.waited = true
  // From another tab, perhaps. Only whoever began anew beside it wants it replaced.
  if (held && (isOwn || !visit.isAnew)) assign(job, withHeld({ ...job, known }, held.payload))
  const label = labelOf(account, job)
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

/** The shelf has what was sent of it; what was typed since keeps its mark. */
function settleShelf(lines: Line[], job: VisitJob, shelf: { id: string; part_no: string }[]): void {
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
    // A part has its price here since it stands on the shelf.
    forgetPrices()
  }
}

/** The call is on file. `at`: the state that its sheet shows; none where others have made more of it. */
function landed(visit: Visit, job: VisitJob, saved: Row<'rn_visits'>, at: string | null): void {
  assign(visit, saved, { known: { at, head: job.head, rows: job.rows } })
  if (page.VISIT === visit) page.BORN_HERE = false
}

/** The call may have been opened once more from its draft, before its save had an answer. */
function nameReopened({ id, newId }: Visit, isHeld: boolean): void {
  const again = page.VISIT
  if (!again || again.id || again.newId !== newId) return
  again.id = id
  page.BORN_HERE &&= isHeld
}

async function save(
  status: 'open' | 'complete',
  msg: string,
  { noReload = false, reopens = false, tells = false, raise }: Options,
): Promise<Saved | null> {
  // A rep may be somewhere else by the time of the answer.
  const { ACCOUNT: account, VISIT: visit, LINES: lines } = page
  if (!account || !visit) return null
  if (!boxOf('visitDate').value) {
    tell(msg, 'A date of call is needed.')
    return null
  }
  await loadHeld()
  if (HELD.length && orderDiffers(visit.id, lines)) {
    tell(msg, heldPaper)
    return null
  }
  const isHere = () => page.VISIT === visit
  const say: Say = (words, tone = 'bad') => {
    if (isHere() && !isShowing('pick') && !isShowing('history')) tell(msg, words, tone)
    else if (tone === 'bad') tellAway(account.name, words)
  }
  say('Saving…', 'busy')
  const taken = draftFlush()
  let saved = sheetSnapshot()
  const job = buildJob(account, visit, lines, status)
  const sentAt = job.head.updated_at!
  // What is typed from now on is newer than this save.
  assign(visit, { known: afterSending(job), updated_at: sentAt })
  const answer = await rnSendVisitJob(client, job, raise)
  if (!answer.offline && !answer.ok) {
    if (answer.saved) landed(visit, job, answer.saved, null)
    say(`${answer.where ?? ''}${answer.error}`)
    return null
  }
  let paper: Synced = { note: '', failed: false }
  if (answer.offline) {
    if (!(await rnChangeHeld(() => hold(account, visit, lines, job, !!answer.busy, say)))) return null
  } else {
    landed(visit, job, answer.saved, answer.merged ? null : answer.saved.updated_at)
    // Counted on meanwhile: the next save carries that.
    const isSame = isHere() && sheetSnapshot() === saved
    settleShelf(lines, job, answer.shelf)
    if (isSame) saved = sheetSnapshot()
    if (!answer.raised?.docs?.length) paper = wordsOf(answer.followed)
    // Who has gone on, or reads other words, finds it on the list.
    const isTold = isHere() && (tells || !!answer.raised?.docs?.length)
    rnFixedPaper.note(answer.saved, isTold ? null : answer.followed)
    if (isHere() && tells) paper.note += metWords(answer.clashes)
    else rnClashes.note(answer.saved, answer.clashes)
  }
  nameReopened(visit, !!answer.offline)
  if (isHere()) markSheetSaved(saved)
  settleDraft(visit, taken)
  if (isHere() && isShowing('sheet')) redrawRows()
  if (answer.offline) return { isHeld: true, paper }
  const { saved: call, rows, followed } = answer
  // Before it is read: the signal may be gone by then, and what was written over would come back with the next save.
  await rnKeepCall(client, call, rows)
  say(`${visit.status === 'complete' ? 'Completed.' : 'Saved.'}${paper.note}`, paper.failed ? 'bad' : 'ok')
  if (raise) await rnPaperCopy.follow(call.id, followed)
  else if (!reopens) await readBehind(visit, noReload)
  return { isHeld: false, paper, raised: answer.raised }
}

/** The device's copy of the call, and the list that tells of it, follow a save. */
export const readBehind = ({ account_id, id }: Visit, noReload = false): Promise<unknown> =>
  Promise.all([freshenCopy(account_id, id!), noReload || loadAll()])

let last: Promise<unknown> = Promise.resolve()
const saves = new Map<string, Promise<unknown>>()

/** Whoever throws a call away waits for its save: it would bring the call back. Another store's is none of theirs. */
export const saving = (account: string): Promise<unknown> | undefined => saves.get(account)

/** One after another: of two states of a call the later must land last. */
export function persist(status: 'open' | 'complete', msg = 'sheetMsg', options: Options = {}): Promise<Saved | null> {
  const { ACCOUNT: account, VISIT: visit } = page
  // Whoever has gone to another call while this one waited does not mean that one.
  const next = last.then(() => (page.ACCOUNT === account && page.VISIT === visit ? save(status, msg, options) : null))
  last = next.catch(() => {})
  if (account) saves.set(account.id, last)
  return next
}
