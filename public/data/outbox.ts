// Holds work on the device until the backend has it.
import { device } from '../theme/index.ts'
import { rnIsSignedOut } from './client.ts'
import { rnTrueNow, type Moment } from './clock.ts'
import { rnKeepStorage, rnTx } from './device.ts'
import {
  clockWhenDated,
  datedOn,
  dayOf,
  rnAsksItsTime,
  rnDaysOf,
  rnIsInDoubt,
  whenHeld,
  withRightDates,
} from './held-day.ts'
import { listHeld, tellLost, unlistHeld } from './held-list.ts'
import type { DocumentsJob, VisitJob } from './replay.ts'
import { rnUnansweredPaper } from './unanswered.ts'

/** What the device notes of each held job, whatever its kind. */
interface JobState {
  id: string
  /** When the work was done, in milliseconds. */
  at: number
  /**
   * The moment when the job got its date, by the device's clock, which may turn out to have been wrong. `day`: the call's date. `signed`: the time of
   * the last signature on its paper.
   */
  made?: Moment & { day: string; signed?: string }
  /** `failed`: the work was refused three times. It waits until a person sends it, or until the login's rights have changed. */
  status: 'held' | 'failed'
  /** How often the work was refused so far. */
  attempts: number
  lastError: string | null
  /** The login that did the work, where it is known. */
  by?: string | null
  /** A fingerprint of what the login could do when the work was last refused (`rn_rights`). Once that has changed, failed work is tried again. */
  refusedTo?: string
  /** Since when the job has waited for somebody to say on which day, or when, the work was done. */
  asksSince?: number
}

/** What lists show of a held call. `account`: the store's name. `lines`: how many lines the call has. */
export interface VisitLabel {
  account: string
  visit_date: string
  lines: number
  visit_id: string
}
/** What lists show of a call's held paper. `account`: the store's name. */
export interface DocumentsLabel {
  account: string
  account_id: string
  visit_date: string
  /** How many documents there are. */
  docs: number
  visit_id: string
}

/** A held save of a call. */
export type HeldVisit = JobState & {
  kind: 'visit-save'
  label: VisitLabel
  payload: VisitJob
  /** Whether somebody has said on which day the call was. */
  isSure?: boolean
}
/** The held paper of a call. */
export type HeldDocuments = JobState & { kind: 'invoice'; label: DocumentsLabel; payload: DocumentsJob }
/** Work that is held on the device. */
export type Job = HeldVisit | HeldDocuments

/** What the status bar tells of held work. */
export interface OutboxSummary {
  /** How many jobs are held, and when the oldest was done. */
  held: number
  oldest: number | null
  /** The time now, by the server's clock: the device's own may be wrong. */
  now: number
  /** How many jobs were refused three times. */
  failed: number
  /** How many calls a wrong clock has dated, so that somebody has to name their day or time. */
  asks: number
  /** How many jobs hold documents. Each may hold several. */
  docs: number
  /** How many jobs aren't sent yet because their paper still has to be signed (`rnAwaitsInk`). */
  unsigned: number
  /** How many jobs aren't sent while their store is open on this page. */
  open: number
  /** Whether nobody is signed in. Nothing is sent until somebody is. */
  isSignedOut: boolean
}

/** After so many refusals a job waits until a person sends it, or until the login's rights have changed. */
const maxAttempts = 3

/** The id of the store that a job is about. */
export const rnStoreOf = ({ kind, payload }: Job): string | undefined =>
  (kind === 'invoice' ? payload : payload.head)?.account_id

/** The id of the person who last signed in on this device. */
const loginHere = () => device.read('rn.lastUid')

/** Whether somebody else did the work on this device. If the login that is signed in now may not send it, the work waits for that person. */
export const rnIsOthers = ({ by }: Job): boolean => !!by && by !== loginHere()

/**
 * Whether a refusal counts: after three that do, work is no longer sent by itself. It doesn't count if somebody else or nobody is signed in, or if
 * the database lacks the function that was called.
 */
export const rnIsToBlame = (job: Job, { status }: { status: number }): boolean =>
  status !== 401 && status !== 404 && !rnIsOthers(job)

/**
 * Whether paper stays on the device because nobody has signed it yet: today's, or that of an evening that has just ended. Once sent, it could not be
 * signed without signal. It is sent, though, if a signature was cleared here that may be on file.
 */
export function rnAwaitsInk({ kind, payload, at }: Job): boolean {
  const now = rnTrueNow()
  /** Whether the work is today's, or that of an evening that has just ended. */
  const isToday = dayOf(at) === dayOf(now) || now - at < 6 * 3_600_000
  if (kind !== 'invoice' || !isToday) return false
  /** Whether the paper was sent without an answer, so that it may be on file. */
  const isUnheard = rnUnansweredPaper.has(payload.visitId)
  return !!payload.docs?.every(({ ink, cleared }) => !ink && !(isUnheard && cleared))
}

/** How long a call waits for somebody to name its day. After that it is sent with the likeliest one, before it gets lost with its device. */
const maxWaitForDay = 3 * 86_400_000

// All open pages of the device show what is held, so each of them is told of a change.
let otherPages: BroadcastChannel | undefined
/** Tells this page that the outbox has changed. `elsewhere`: another page has changed it. `discarded`: the job that somebody has thrown away. */
const announce = (elsewhere: boolean, discarded?: Job) =>
  window.dispatchEvent(new CustomEvent('rn-outbox-changed', { detail: { elsewhere, discarded } }))

function tellPages(what: 'held' | 'settled' | { discarded?: Job }): void {
  announce(false)
  otherPages?.postMessage(what)
}

/**
 * What became of a job after it was sent: `settled` when the answer was noted in the outbox, `newer` when the rep has changed the job since, `gone`
 * when it isn't held any more.
 */
export type Settled = 'settled' | 'newer' | 'gone'

/**
 * Removes or rewrites a job that was sent, but only while the stored one still holds what was sent: a rep may have saved the same call again, or
 * signed its paper, in the meantime. `next`: what stays held in place of the job; null if nothing does. Answers undefined when the device failed.
 */
async function settleJob(sent: Job, next: (stored: Job) => Job | null): Promise<Settled | undefined> {
  let outcome: Settled | undefined
  await rnTx('outbox', 'readwrite', store => {
    const read: IDBRequest<Job | undefined> = store.get(sent.id)
    read.onsuccess = () => {
      const stored = read.result
      outcome = !stored ? 'gone' : JSON.stringify(stored.payload) === JSON.stringify(sent.payload) ? 'settled' : 'newer'
      if (!stored || outcome === 'newer') return
      const left = next(stored)
      if (left) return void store.put(left)
      unlistHeld(sent.id)
      store.delete(sent.id)
    }
  })
  tellPages('settled')
  return outcome
}

/** Stores a job on the device. Answers undefined if the device could not store it. */
async function storeJob(job: Job): Promise<Job | undefined> {
  rnKeepStorage()
  const taken = await rnTx('outbox', 'readwrite', store => store.put({ ...job, made: clockWhenDated(job) }))
  if (taken !== undefined) listHeld(job)
  tellPages('held')
  return taken === undefined ? undefined : job
}

/** All held work as it is stored, oldest first. */
const storedJobs = async () => (await rnTx<Job[]>('outbox', 'readonly', store => store.index('at').getAll())) ?? []

/** The work that is held on this device. */
export const rnOutbox = {
  /** Holds new work on the device. Answers its job; undefined if the device could not store it, so that nothing is held. */
  add<K extends Job['kind']>(
    kind: K,
    label: Extract<Job, { kind: K }>['label'],
    payload: Extract<Job, { kind: K }>['payload'],
  ): Promise<Job | undefined> {
    return rnOutbox.update({
      id: crypto.randomUUID(),
      at: rnTrueNow(),
      kind,
      label,
      payload,
      status: 'held',
      attempts: 0,
      lastError: null,
    } as Job)
  },
  /** All held work with corrected dates, to be shown. Nothing is written. */
  all: async (): Promise<Job[]> => withRightDates(await storedJobs()),
  /**
   * All held work, to be sent or changed. Once an answer has told what time it is, wrong dates are first corrected in the outbox itself. Otherwise a
   * job that was sent with a corrected date would differ from the stored one, and stay held; and a date in the future would pass for right once that
   * day has come.
   */
  async correctDates(): Promise<Job[]> {
    const heldJobs = await storedJobs()
    if (withRightDates(heldJobs).every(job => heldJobs.includes(job))) return heldJobs
    await rnTx('outbox', 'readwrite', store => {
      const read: IDBRequest<Job[]> = store.getAll()
      read.onsuccess = () => {
        for (const job of withRightDates(read.result)) if (!read.result.includes(job)) store.put(job)
      }
    })
    // Pages aren't told of this write: `all` has given them the corrected dates already, so they have nothing to redraw.
    return rnOutbox.all()
  },
  /** The job as it is stored. A wrong clock may have dated it, so call `correctDates` first. */
  get: (id: string) => rnTx<Job | undefined>('outbox', 'readonly', store => store.get(id)),
  /** Stores a job, in place of its earlier state if there is one. Answers the job; undefined if the device could not store it. */
  update: (job: Job) => storeJob({ ...job, by: loginHere() ?? job.by }),
  /** Deletes work that somebody has discarded. */
  async remove(id: string): Promise<void> {
    const job = await rnOutbox.get(id)
    unlistHeld(id)
    await rnTx('outbox', 'readwrite', store => store.delete(id))
    tellPages({ discarded: job })
  },
  count: async () => (await rnTx('outbox', 'readonly', store => store.count())) ?? 0,
  async summary(): Promise<OutboxSummary> {
    const jobs = await rnOutbox.all()
    return {
      held: jobs.length,
      oldest: jobs[0]?.at ?? null,
      now: rnTrueNow(),
      failed: jobs.filter(job => job.status === 'failed').length,
      asks: new Set(jobs.filter(rnIsInDoubt).map(({ label }) => label.visit_id)).size,
      docs: jobs.filter(job => job.kind === 'invoice').length,
      unsigned: jobs.filter(rnAwaitsInk).length,
      open: jobs.filter(job => window.rnOutboxSkip?.(job)).length,
      isSignedOut: rnIsSignedOut(),
    }
  },
  /** Removes a sent job from the outbox, or puts a newer state of it in its place. */
  sent: (job: Job, newer?: VisitJob) =>
    settleJob(job, stored => (newer ? ({ ...stored, payload: newer } as Job) : null)),
  /**
   * Removes a call's documents that nobody has signed here, if the store has signed one of them on the Invoices page: they had landed, and only the
   * answer was lost. If a signature was cleared here, they stay, because it may be the one on file. `docs`: documents as they are on file.
   */
  async dropSigned(docs: { id: string; signed_at: string | null }[]): Promise<void> {
    const signed = docs.filter(({ signed_at }) => signed_at).map(({ id }) => id)
    for (const job of await rnOutbox.correctDates()) {
      const heldDocs = (job.kind === 'invoice' && job.payload.docs) || []
      const isUntouched = heldDocs.every(({ ink, cleared }) => !ink && !cleared)
      if (isUntouched && heldDocs.some(({ head }) => signed.includes(head.id))) await rnOutbox.sent(job)
    }
  },
  /** Counts a refusal against a job. The third one sets it aside until a person sends it, or until the login's rights (`rights`) have changed. */
  refused: (job: Job, message: string, rights = job.refusedTo) =>
    settleJob(job, stored => {
      const attempts = stored.attempts + 1
      const status = attempts >= maxAttempts ? 'failed' : 'held'
      const refused = { ...stored, attempts, lastError: message, status, refusedTo: rights } as Job
      // The refusal may be due to the day that somebody has named. Without `isSure`, the person is asked again if that day is impossible.
      return refused.kind === 'visit-save' ? { ...refused, isSure: false } : refused
    }),
  /** Notes the rights of a login that could not send another person's work. Until they change, the work isn't sent again by itself. */
  noteRights: (job: Job, rights?: string) => settleJob(job, stored => ({ ...stored, refusedTo: rights })),
  /**
   * Moves a call to the day that somebody has named, and its paper with it; or paper alone, if its call already has its day. Each job still belongs
   * to the login that made it. `time`: when the store signed. Answers false when the device did not store it.
   */
  async moveToDay({ kind, label: { visit_id: visit } }: Job, day: string, time?: number): Promise<boolean> {
    // Read again, because another tab may have changed the call or its paper.
    const jobs = (await rnOutbox.all()).filter(({ label }) => label.visit_id === visit)
    const call = jobs.find((job): job is HeldVisit => job.kind === 'visit-save' && job.kind === kind)
    // The paper gets its day before the call does. If this is interrupted in between, somebody is still asked for the call's day, and all of it is
    // done again.
    for (const job of jobs)
      if (job.kind === 'invoice' && (call ?? rnAsksItsTime(job)) && !(await storeJob(datedOn(job, call, day, time))))
        return false
    return call ? !!(await storeJob({ ...datedOn(call, call, day, time), isSure: true })) : jobs.length > 0
  },
  /** Whether a job still has to wait for somebody to name its day. After `maxWaitForDay` it gets the likeliest one. */
  async waitsForDay(job: Job): Promise<boolean> {
    const now = rnTrueNow()
    if (!job.asksSince) await settleJob(job, stored => ({ ...stored, asksSince: now }))
    if (now - (job.asksSince ?? now) < maxWaitForDay) return true
    return !(await rnOutbox.moveToDay(job, rnDaysOf(job)[0]!, whenHeld(job).to))
  },
}

/** `heldElsewhere` is called when another page has left work on the device. */
export function setUpOutbox(heldElsewhere: () => void): void {
  window.rnOutbox = rnOutbox
  void tellLost()
  otherPages = new BroadcastChannel('rn-outbox')
  otherPages.addEventListener('message', ({ data }) => {
    announce(true, (data as { discarded?: Job }).discarded)
    if (data === 'held') heldElsewhere()
  })
}
