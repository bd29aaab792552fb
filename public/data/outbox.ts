// Work done on the device that the backend has not seen.
import { device } from '../theme/index.ts'
import { rnTrueNow, type Moment } from './clock.ts'
import { rnKeepStorage, rnTx } from './device.ts'
import { asKnownNow, datedOn, dayOf, madeNow, rnAsksItsTime, rnDaysOf, rnIsInDoubt, whenHeld } from './held-day.ts'
import { listHeld, tellGone, unlistHeld } from './held-list.ts'
import type { DocumentsJob, VisitJob } from './replay.ts'
import { rnUnheardPaper } from './unheard.ts'

interface JobState {
  id: string
  /** When the work was done, in milliseconds. */
  at: number
  /** When it was dated, by the device's clock, which may turn out to have been wrong: a call with its `day`, paper with its last signature. */
  made?: Moment & { day: string; signed?: string }
  status: 'held' | 'failed'
  /** Refusals so far. */
  attempts: number
  lastError: string | null
  /** The login that did the work, where it is known. */
  by?: string | null
  /** What the login could do when the work was last refused (`rn_rights`): once that has changed, it is tried again. */
  refusedTo?: string
  /** Since when it waits for somebody to say when it was. */
  asksSince?: number
}

export interface VisitLabel {
  account: string
  visit_date: string
  lines: number
  visit_id: string
}
export interface DocumentsLabel {
  account: string
  account_id: string
  visit_date: string
  docs: number
  visit_id: string
}

export type HeldVisit = JobState & {
  kind: 'visit-save'
  label: VisitLabel
  payload: VisitJob
  /** Somebody has said which day it was. */
  isSure?: boolean
}
export type HeldDocuments = JobState & { kind: 'invoice'; label: DocumentsLabel; payload: DocumentsJob }
export type Job = HeldVisit | HeldDocuments

export interface OutboxSummary {
  held: number
  oldest: number | null
  /** By the clock that `oldest` goes by. */
  now: number
  failed: number
  /** Dated on a day that can't be. */
  asks: number
  docs: number
  /** Waits for a signature. */
  unsigned: number
  /** Waits for its call to be closed on this page. */
  open: number
}

const patience = 3

export const rnStoreOf = ({ kind, payload }: Job): string | undefined =>
  (kind === 'invoice' ? payload : payload.head)?.account_id

const whoIsIn = () => device.read('rn.lastUid')

/** Somebody else did it on this device: it waits for them where this login may not send it. */
export const rnIsOthers = ({ by }: Job): boolean => !!by && by !== whoIsIn()

/** Whether a refusal is about the work. Else it costs no try: another login is in, or none, or the database has no such function yet. */
export const rnIsToBlame = (job: Job, { status }: { status: number }): boolean =>
  status !== 401 && status !== 404 && !rnIsOthers(job)

/**
 * Nobody has signed today's paper yet, or that of an evening that has just ended. Gone from here it could not be signed without signal, so it stays
 * until it is, or somebody sends it. Ink that was cleared goes, where it may be on file.
 */
export function rnAwaitsInk({ kind, payload, at }: Job): boolean {
  const now = rnTrueNow()
  const isToday = dayOf(at) === dayOf(now) || now - at < 6 * 3_600_000
  if (kind !== 'invoice' || !isToday) return false
  const isUnheard = rnUnheardPaper.has(payload.visitId)
  return !!payload.docs?.every(({ ink, cleared }) => !ink && !(isUnheard && cleared))
}

/** How long a call waits for that: better on a wrong day than lost with its device. */
const daysPatience = 3 * 86_400_000

// Every page of the device says what is held, so every page hears of a change.
let pages: BroadcastChannel | undefined
const say = (elsewhere: boolean, discarded?: Job) =>
  window.dispatchEvent(new CustomEvent('rn-outbox-changed', { detail: { elsewhere, discarded } }))

function changed(what: 'held' | 'settled' | { discarded?: Job }): void {
  say(false)
  pages?.postMessage(what)
}

/** What became of a job after its sending: `newer` when the rep has changed it meanwhile, `gone` when it was taken off. */
export type Settled = 'settled' | 'newer' | 'gone'

/**
 * Removes or rewrites a job that was sent, but only while the stored one still holds what was sent: a rep may have saved the
 * same call again, or signed its paper, in the meantime. Answers nothing when the device failed.
 */
async function settle(sent: Job, next: (stored: Job) => Job | null): Promise<Settled | undefined> {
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
  changed('settled')
  return outcome
}

async function hold(job: Job): Promise<Job | undefined> {
  rnKeepStorage()
  const taken = await rnTx('outbox', 'readwrite', store => store.put({ ...job, made: madeNow(job) }))
  if (taken !== undefined) listHeld(job)
  changed('held')
  return taken === undefined ? undefined : job
}

const stored = async () => (await rnTx<Job[]>('outbox', 'readonly', store => store.index('at').getAll())) ?? []

export const rnOutbox = {
  /** Answers the new job, or nothing when the device did not take it: then nothing is held. */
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
  /** For whoever shows it, on its right day: nothing is written. */
  all: async (): Promise<Job[]> => asKnownNow(await stored()),
  /**
   * For whoever sends or changes it: what a wrong clock has dated is put right on the device, as soon as an answer has told what time it is.
   * What was sent has to be what is stored, and a day that is still to come would pass for right once it has come.
   */
  async putRight(): Promise<Job[]> {
    const held = await stored()
    if (asKnownNow(held).every(job => held.includes(job))) return held
    await rnTx('outbox', 'readwrite', store => {
      const read: IDBRequest<Job[]> = store.getAll()
      read.onsuccess = () => {
        for (const job of asKnownNow(read.result)) if (!read.result.includes(job)) store.put(job)
      }
    })
    // Nobody is told: whoever shows it has shown it so before.
    return rnOutbox.all()
  },
  /** As it is stored: `putRight` comes before. */
  get: (id: string) => rnTx<Job | undefined>('outbox', 'readonly', store => store.get(id)),
  /** Answers the job, or nothing when the device did not take it. */
  update: (job: Job) => hold({ ...job, by: whoIsIn() ?? job.by }),
  /** Nobody wants it any more. */
  async remove(id: string): Promise<void> {
    const job = await rnOutbox.get(id)
    unlistHeld(id)
    await rnTx('outbox', 'readwrite', store => store.delete(id))
    changed({ discarded: job })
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
    }
  },
  /** Takes a sent job off, or puts a newer state of it in its place. */
  sent: (job: Job, newer?: VisitJob) => settle(job, stored => (newer ? ({ ...stored, payload: newer } as Job) : null)),
  /** Counts a refusal against a job; the third sets it aside until a person sends it, or `rights` have changed. */
  refused: (job: Job, message: string, rights = job.refusedTo) =>
    settle(job, stored => {
      const attempts = stored.attempts + 1
      const status = attempts >= patience ? 'failed' : 'held'
      const refused = { ...stored, attempts, lastError: message, status, refusedTo: rights } as Job
      // It may be for the day that somebody has named: one that can't be is asked for again.
      return refused.kind === 'visit-save' ? { ...refused, isSure: false } : refused
    }),
  /** The same for one that was set aside, and is not to blame. */
  passedOver: (job: Job, rights?: string) => settle(job, stored => ({ ...stored, refusedTo: rights })),
  /**
   * Puts a call onto its day, and with it whatever was made of it, each still whoever's it was; or paper alone, whose call has its day. `time` is when
   * the store has signed. Answers false where the device did not take it.
   */
  async date({ kind, label: { visit_id: visit } }: Job, day: string, time?: number): Promise<boolean> {
    // Another tab may have changed either meanwhile.
    const jobs = (await rnOutbox.all()).filter(({ label }) => label.visit_id === visit)
    const call = jobs.find((job): job is HeldVisit => job.kind === 'visit-save' && job.kind === kind)
    // The paper first: cut off in between, the call asks again.
    for (const job of jobs)
      if (job.kind === 'invoice' && (call ?? rnAsksItsTime(job)) && !(await hold(datedOn(job, call, day, time))))
        return false
    return call ? !!(await hold({ ...datedOn(call, call, day, time), isSure: true })) : jobs.length > 0
  },
  /** Whether it still waits for somebody to say when it was. After a while it goes as the likeliest. */
  async waitsForDay(job: Job): Promise<boolean> {
    const now = rnTrueNow()
    if (!job.asksSince) await settle(job, stored => ({ ...stored, asksSince: now }))
    if (now - (job.asksSince ?? now) < daysPatience) return true
    return !(await rnOutbox.date(job, rnDaysOf(job)[0]!, whenHeld(job).to))
  },
}

/** `heldElsewhere` hears when another page has left work on the device. */
export function setUpOutbox(heldElsewhere: () => void): void {
  window.rnOutbox = rnOutbox
  void tellGone()
  pages = new BroadcastChannel('rn-outbox')
  pages.addEventListener('message', ({ data }) => {
    say(true, (data as { discarded?: Job }).discarded)
    if (data === 'held') heldElsewhere()
  })
}
