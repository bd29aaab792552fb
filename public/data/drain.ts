// Sends work in order: what is saved on a screen goes at once, held work as soon as something answers, and neither overtakes the other.
import { counted, grouped } from '../theme/index.ts'
import { rnIsWorkedOn } from './at-work.ts'
import { rnKeepSent } from './calls.ts'
import { RN_SB } from './client.ts'
import { rnPaperToCheck } from './paper-to-check.ts'
import { rnIsInDoubt } from './held-day.ts'
import { RN_DATA } from './ledger.ts'
import { withHeldSave, withoutHeldShelf } from './merge.ts'
import {
  rnAwaitsInk,
  rnIsOthers,
  rnIsToBlame,
  rnOutbox,
  rnStoreOf,
  setUpOutbox,
  type Job,
  type Settled,
} from './outbox.ts'
import type { Raise } from './raise.ts'
import {
  FAILED,
  raiseFinished,
  sendDocuments,
  sendVisit,
  type DocumentsJob,
  type DocumentsSent,
  type NoAnswer,
  type Refused,
  type VisitJob,
  type VisitRefused,
  type VisitSent,
} from './replay.ts'
import { rnAnswers, rnProbe } from './signal.ts'
import type { Client } from './types.ts'

/**
 * Lets one page at a time work on `on`, mostly the id of a call, because the later of two saves has to land last. After `patience` milliseconds the
 * work begins all the same: another page may be stuck without signal. `work` is told whether it is the only one.
 */
async function alone<T>(on: string, patience: number, work: (only: boolean) => Promise<T>): Promise<T> {
  /** The work, once it has begun. */
  let begun: Promise<T> | undefined
  const begin = (only: boolean) => (begun ??= work(only))
  const signal = AbortSignal.timeout(patience)
  try {
    return await navigator.locks.request(`rn-call-${on}`, { signal }, () => begin(true))
  } catch {
    return begin(false)
  }
}

/** Lets one page at a time read held work, change it and put it back. If two did so at once, one would undo what the other has just held. */
export const rnChangeHeld = <T>(change: () => Promise<T>): Promise<T> => alone('held', 2000, change)

/** Sends a save of a call, straight from the screen or a held one that somebody sends by hand, and takes the call's held saves out of the outbox. */
export const rnSendVisitJob = (
  client: Client,
  payload: VisitJob,
  raise?: Raise,
): Promise<VisitSent | NoAnswer | VisitRefused> =>
  alone(payload.head.id, 2000, async only => {
    const heldSaves = (await rnOutbox.correctDates()).filter(job => job.kind === 'visit-save')
    /** The held saves of the call that is being sent. */
    const olderSaves = heldSaves.filter(job => job.payload.head?.id === payload.head.id)
    /** Calls that earlier sends may have left on file by mistake. This save deletes them. */
    const strays = [payload, ...olderSaves.map(job => job.payload)].flatMap(state => state.strays ?? [])
    // Another tab may hold a save of the same call, made on its own count sheet. That save is merged into this one.
    const mergedJob = olderSaves.length
      ? olderSaves.reduce((job, held) => (job.known ? withHeldSave(job, held.payload) : job), payload)
      : withoutHeldShelf(payload)
    const sent = await sendVisit(client, { ...mergedJob, strays }, raise)
    if (sent.offline && sent.busy) drainLater(15_000, 'busy')()
    if (!sent.ok) return sent
    // If another page is still sending an older save, that one may land last. So the merged save stays held, and is sent once more.
    for (const job of olderSaves) await rnOutbox.sent(job, only ? undefined : mergedJob)
    return { ...sent, merged: sent.merged || mergedJob !== payload }
  })

/** Makes the paper of a finished call (`head`), and first waits up to two seconds for other pages that send anything of this call. */
export const rnRaiseFinished: typeof raiseFinished = (client, head, ...rest) =>
  alone(head.id, 2000, () => raiseFinished(client, head, ...rest))

/** Sends a call's paper with its signatures, and first waits up to two seconds for other pages that send anything of this call. */
export const rnSendInvoiceJob = (client: Client, payload: DocumentsJob): Promise<DocumentsSent | NoAnswer | Refused> =>
  alone(payload.visitId, 2000, () => sendDocuments(client, payload))

/** What became of held work that was being sent. */
export interface SentDetail {
  /** How many jobs were sent, and how many were refused. */
  sent: number
  refused: number
  /** The names of the stores whose calls were sent. */
  names: string[]
  /** What began the sending, such as “back online”. */
  why: string
  /** How many documents were sent. */
  docs: number
}

/** The sending of held work that is under way; null if there is none. It answers how many jobs were sent and refused. */
let rnDraining: Promise<{ sent: number; refused: number }> | null = null

/**
 * Held work, grouped by store. All calls of a store change its shelf, so they are sent one after the other, each call right before its paper. Stores
 * that have signed or paid come first, because the signal may not last for the others.
 */
function inTurn(jobs: Job[]): Job[][] {
  const saves = jobs.filter(job => job.kind === 'visit-save')
  /** The job's place in the order: paper comes right behind the last save of its own call. */
  const turnOf = (job: Job) =>
    job.kind === 'invoice'
      ? saves.findLastIndex(({ payload }) => payload.head?.id === job.payload.visitId) + 0.5
      : saves.indexOf(job)
  const ordered = jobs.toSorted((a, b) => turnOf(a) - turnOf(b))
  /** Whether the job has paper that the store has signed or paid for. */
  const isSigned = ({ kind, payload }: Job) =>
    kind === 'invoice' && !!payload.docs?.some(({ ink, payment }) => ink ?? payment)
  /** The jobs of each store, as one list for each. */
  const stores = [...grouped(ordered, rnStoreOf).values()]
  return stores.sort((a, b) => Number(b.some(isSigned)) - Number(a.some(isSigned)))
}

/**
 * Sends the held work, until something gets no answer. What has to wait stays held, such as paper without its signature. If held work is being sent
 * already, the caller gets the result of that.
 */
export function rnOutboxDrain(why: string): Promise<{ sent: number; refused: number }> {
  rnDraining ??= drain(why).finally(() => {
    rnDraining = null
  })
  return rnDraining
}

/**
 * Sends the held work that this page has kept back while a call was open on it. If other held work is being sent already, this waits for its end,
 * because what was kept back has been skipped there.
 */
export async function rnOutboxDrainNext(why: string): Promise<void> {
  await rnDraining?.catch(() => {})
  await rnOutboxDrain(why)
}

/**
 * What became of a job. `newer`: the rep has changed it while it was being sent, so it stays held. `gone`: it isn't held any more. `skipped`: it
 * waits, or was refused for another reason than the work itself. `busy`: its store is in use, or the database had no time; other jobs can be sent.
 */
type Outcome = 'sent' | 'refused' | 'newer' | 'gone' | 'skipped' | 'busy' | 'no answer' | 'no login'

/** What became of each held job that was tried, in the order of the answers. */
type Outcomes = Map<Job, Outcome>

/** How many milliseconds after a send without an answer the next one may begin. */
const PAUSE = 3000
/** When the last send began that got no answer. It is a time by `performance.now()`, because the device's clock may be set. */
let unansweredFrom = -PAUSE
const pauseLeft = () => unansweredFrom + PAUSE - performance.now()

/** Sends the held work. Only `rnOutboxDrain` calls this, so that it never runs twice at the same time. */
async function drain(why: string): Promise<{ sent: number; refused: number }> {
  const nothing = { sent: 0, refused: 0 }
  const start = performance.now()
  const client = RN_SB
  if (!client) return nothing
  const { session } = (await client.auth.getSession()).data
  // Nothing is sent before the backend has answered: its answer tells what time it is, and so whether a wrong clock has dated the held work.
  if (!(await rnAnswers())) return nothing
  const jobs = await rnOutbox.correctDates()
  // Without a login the database refuses all held work. It is sent once somebody has signed in.
  if (!session) {
    goOnAfterSignIn(client)
    return nothing
  }
  const outcomes = await sendAll(client, jobs)
  if (jobsWith(outcomes, 'no answer').length) unansweredFrom = start
  const detail = sumUp(outcomes, why)
  const { sent, refused } = detail
  if (sent || refused) window.dispatchEvent(new CustomEvent('rn-outbox-sent', { detail }))
  // What the rep has changed while it was being sent is sent again soon. Otherwise it would wait until the signal is lost and back again.
  if (jobsWith(outcomes, 'newer').length) drainLater(1500, why)()
  if (jobsWith(outcomes, 'busy').length) drainLater(60_000, why)()
  return { sent, refused }
}

const jobsWith = (outcomes: Outcomes, wanted: Outcome): Job[] =>
  [...outcomes].flatMap(([job, outcome]) => (outcome === wanted ? job : []))

function sumUp(outcomes: Outcomes, why: string): SentDetail {
  const sent = jobsWith(outcomes, 'sent')
  return {
    sent: sent.length,
    refused: jobsWith(outcomes, 'refused').length,
    names: sent.flatMap(({ kind, label }) => (kind === 'visit-save' && label.account) || []),
    why,
    docs: sent.reduce((sum, { kind, label }) => sum + (kind === 'invoice' ? (label.docs ?? 1) : 0), 0),
  }
}

/** Sends jobs until one gets no answer, or nobody is signed in any more. */
async function sendAll(client: Client, jobs: Job[]): Promise<Outcomes> {
  const outcomes: Outcomes = new Map()
  /** Whether any job has had this outcome so far. */
  const has = (outcome: Outcome) => jobsWith(outcomes, outcome).length > 0
  /** Whether no more jobs are to be sent now: one got no answer, or nobody is signed in any more. */
  const isOver = () => has('no answer') || has('no login')
  /** A fingerprint of what the person who is signed in may do; undefined if that is unknown. It is asked for only if work was refused too often. */
  const rights = jobs.some(({ status }) => status === 'failed') ? await rightsNow(client) : undefined
  /** Whether a job was refused too often, and isn't tried again because the login's rights are still the same, or unknown. */
  const isSetAside = ({ status, refusedTo }: Job) => status === 'failed' && (!rights || refusedTo === rights)
  /** Whether a job was sent just now, or isn't held any more. */
  const hasLanded = (job: Job) => ['sent', 'gone'].includes(outcomes.get(job) ?? '')
  // Documents refer to the lines of their call, so they wait until the call itself has been saved.
  const waitsForCall = ({ kind, payload }: Job) =>
    kind === 'invoice' &&
    jobs.some(job => job.kind === 'visit-save' && job.payload.head?.id === payload.visitId && !hasLanded(job))

  const sendOne = async (job: Job): Promise<void> => {
    if (isSetAside(job) || waitsForCall(job)) return
    if (rnIsInDoubt(job) && (await rnOutbox.waitsForDay(job))) return
    /** The id of the job's call. */
    const call = job.kind === 'invoice' ? job.payload.visitId : job.payload.head?.id
    const outcome = await alone(call, 20_000, () => sendHeldJob(client, job.id))
    outcomes.set(job, outcome)
    noteAnswer(job, outcome)
  }
  /** The jobs that are still to be sent, as one list for each store. */
  const stores = unansweredLast(inTurn(jobs))
  /** Sends the jobs store by store, until `isEnough`. The next call goes on where this one has stopped. */
  const sendUntil = async (isEnough: () => boolean): Promise<void> => {
    while (stores.length && !isEnough()) {
      const store = stores.shift()!
      while (store.length && !isEnough()) await sendOne(store.shift()!)
      if (store.length) stores.unshift(store)
    }
  }
  // Work of three stores is sent at a time, but only once a first job has arrived: with a very weak signal, three at once would always come too late.
  await sendUntil(() => isOver() || has('sent'))
  await Promise.all([sendUntil(isOver), sendUntil(isOver), sendUntil(isOver)])
  return outcomes
}

/**
 * The ids of stores whose work got no answer, the latest last. Their work is sent after that of all other stores, because something between the
 * device and the backend may stop only theirs.
 */
const unanswered = new Set<string | undefined>()

function unansweredLast(stores: Job[][]): Job[][] {
  const unansweredStores = [...unanswered]
  const turnOf = ([job]: Job[]) => unansweredStores.indexOf(rnStoreOf(job!))
  return stores.sort((a, b) => turnOf(a) - turnOf(b))
}

function noteAnswer(job: Job, outcome: Outcome): void {
  unanswered.delete(rnStoreOf(job))
  if (outcome === 'no answer') unanswered.add(rnStoreOf(job))
  // Something was sent, so the signal is good enough again, and the stores whose work got no answer needn't come last any more.
  if (outcome === 'sent') unanswered.clear()
}

/** A fingerprint of all that this login may do; undefined when the backend doesn't tell. */
const rightsNow = async (client: Client): Promise<string | undefined> =>
  (await client.rpc('rn_rights', {}, { get: true })).data ?? undefined

/** Notes that work was refused, and what the login could do then. Once that has changed, work that was refused too often is tried again. */
async function noteRefusal(client: Client, job: Job, answer: Refused): Promise<Settled | undefined> {
  if (rnIsToBlame(job, answer)) return rnOutbox.refused(job, rnWhyRefused(answer), await rightsNow(client))
  if (job.status === 'failed' && rnIsOthers(job)) await rnOutbox.noteRights(job, await rightsNow(client))
  return undefined
}

/** Updates the outbox and the device's copies by the answer to held work, whether it was sent by itself or by hand. */
export async function rnSettleHeld(
  client: Client,
  job: Job,
  answer: VisitSent | DocumentsSent | Refused,
): Promise<Settled | undefined> {
  if (!answer.ok) return noteRefusal(client, job, answer)
  rnPaperToCheck.sent(job, answer)
  await rnKeepSent(client, job, answer)
  return rnOutbox.sent(job)
}

/** Why work was refused. `FAILED` is left out, because the line that shows the reason says so already. */
export const rnWhyRefused = ({ where = '', error }: Refused): string => (where === FAILED ? '' : where) + error

/** Sends a job as it is held now, unless the job has to wait, and updates the outbox by the answer. */
async function sendHeldJob(client: Client, id: string): Promise<Outcome> {
  const job = await rnOutbox.get(id)
  if (!job) return 'gone'
  if (rnAwaitsInk(job) || window.rnOutboxSkip?.(job)) return 'skipped'
  // After `busy` the job is tried again in a while: the page that works on the store may be closed without telling anybody.
  if (await rnIsWorkedOn(job)) return 'busy'
  const answer = await sendJob(client, job)
  if (answer.offline) return answer.busy ? 'busy' : 'no answer'
  if (!answer.ok && answer.status === 401) {
    goOnAfterSignIn(client)
    return 'no login'
  }
  const settled = await rnSettleHeld(client, job, answer)
  if (settled === 'newer' || settled === 'gone') return settled
  if (answer.ok) return 'sent'
  return rnIsToBlame(job, answer) ? 'refused' : 'skipped'
}

/** Sends a call or its paper. An error of the program itself counts as a refusal. */
async function sendJob(client: Client, job: Job): Promise<VisitSent | DocumentsSent | NoAnswer | Refused> {
  try {
    return await (job.kind === 'invoice' ? sendDocuments(client, job.payload) : sendVisit(client, job.payload))
  } catch (error) {
    return { ok: false, error: error instanceof Error ? error.message : String(error), status: 0 }
  }
}

/** Whether held work already waits for somebody to sign in. */
let signInAwaited = false

/** Sends the held work as soon as somebody signs in. Without a login it could not be sent. */
function goOnAfterSignIn({ auth }: Client): void {
  if (signInAwaited) return
  signInAwaited = true
  const { data } = auth.onAuthStateChange((event, session) => {
    // The first event, `INITIAL_SESSION`, comes at once, and only tells the login with which the work could not be sent, or that there is none.
    if (!session || event === 'INITIAL_SESSION') return
    data.subscription.unsubscribe()
    signInAwaited = false
    drainLater(1500, 'signed in')()
  })
}

/** The held work that was sent, in words: “2 held visits and 1 document”. */
export function rnSentWords({ sent, names, docs }: Pick<SentDetail, 'sent' | 'names'> & { docs?: number }): string {
  const parts = [names.length && counted(names.length, 'held visit'), docs && counted(docs, 'document')].filter(Boolean)
  return parts.join(' and ') || counted(sent, 'held item')
}

/** Makes a function that waits `ms` milliseconds, then asks `first`, and sends the held work unless the answer is false. */
function drainLater(ms: number, why: string, first: () => Promise<boolean> = async () => true) {
  return () =>
    void setTimeout(
      () =>
        void first()
          .then(go => (go ? rnOutboxDrain(why) : null))
          .catch(() => {}),
      ms,
    )
}

/** Whether held work can be sent now. The signal is tested anew, because what was last known of it may be old. */
async function canSendHeld(): Promise<boolean> {
  if (!(await rnOutbox.count())) return false
  await rnProbe()
  return !RN_DATA.wasOffline
}

export function setUpDrain(): void {
  window.rnSentWords = rnSentWords
  // When another page has just held work, this page tests the signal, too. Otherwise it might not know that the signal is gone, and wouldn't notice
  // its return. The other page may be closed by then.
  setUpOutbox(drainLater(5000, 'held on another page', canSendHeld))
  const afterDraining = async () => {
    // If held work is being sent already, that may have given up just before the signal was back. So this waits for its end, and the work is sent
    // once more.
    await rnDraining
    // Something between the device and the backend may stop only the held work. Every other answer then ends the outage, and without a pause the work
    // would be sent again several times a second.
    while (pauseLeft() > 0) await new Promise(done => setTimeout(done, pauseLeft()))
    return true
  }
  window.addEventListener('rn-data-online', drainLater(0, 'back online', afterDraining))
  window.addEventListener('rn-data-slow', drainLater(0, 'slow line'))
  window.addEventListener('online', drainLater(0, 'online', canSendHeld))
  // Held work is sent a second after the page has opened, so that the page's own reads go first.
  const drainAfterOpening = drainLater(1000, 'opened', canSendHeld)
  if (document.readyState === 'complete') drainAfterOpening()
  else window.addEventListener('load', drainAfterOpening)
}
