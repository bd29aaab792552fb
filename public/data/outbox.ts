// Work done on the device that the backend has not seen.
import { device } from '../theme/index.ts'
import { rnIsToCome, rnTrueNow } from './clock.ts'
import { rnKeepStorage, rnTx } from './device.ts'
import { listHeld, tellGone, unlistHeld } from './held-list.ts'
import type { DocumentsJob, VisitJob } from './replay.ts'

interface JobState {
  id: string
  /** When the work was done, in milliseconds. */
  at: number
  status: 'held' | 'failed'
  /** Refusals so far. */
  attempts: number
  lastError: string | null
  /** The login that did the work, where it is known. */
  by?: string | null
  /** What the login could do when the work was last refused (`rn_rights`): once that has changed, it is tried again. */
  refusedTo?: string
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
  /** Somebody has said that it was on its day, though that is still to come. */
  isSure?: boolean
  /** Since when it waits for somebody to say so. */
  asksSince?: number
}
export type HeldDocuments = JobState & { kind: 'invoice'; label: DocumentsLabel; payload: DocumentsJob }
export type Job = HeldVisit | HeldDocuments

export interface OutboxSummary {
  held: number
  oldest: number | null
  failed: number
  /** Dated on a day that is still to come. */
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

/** A clock that was ahead has dated the call on a day that is still to come: whoever sends it is asked which day it was. */
export const rnAsksItsDay = (job: Job): job is HeldVisit =>
  job.kind === 'visit-save' && !job.isSure && rnIsToCome(job.payload.head?.visit_date ?? '')

/** Nobody has signed today's paper yet. Gone from here it could not be signed without signal, so it stays until it is, or somebody sends it. */
export const rnAwaitsInk = ({ kind, payload, at }: Job): boolean =>
  kind === 'invoice' &&
  !!payload.docs?.every(({ ink }) => !ink) &&
  new Date(at).toDateString() === new Date().toDateString()

/** How long a call waits for that: better on a wrong day than lost with its device. */
const daysPatience = 3 * 86_400_000

// Every page of the device says what is held, so every page hears of a change.
let pages: BroadcastChannel | undefined
const say = (elsewhere: boolean, discarded?: string) =>
  window.dispatchEvent(new CustomEvent('rn-outbox-changed', { detail: { elsewhere, discarded } }))

function changed(what: 'held' | 'settled' | { discarded?: string }): void {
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

export const rnOutbox = {
  /** Answers the new job, or nothing when the device did not take it: then nothing is held. */
  add<K extends Job['kind']>(
    kind: K,
    label: Extract<Job, { kind: K }>['label'],
    payload: Extract<Job, { kind: K }>['payload'],
  ): Promise<Job | undefined> {
    return rnOutbox.update({
      id: crypto.randomUUID(),
      at: Date.now(),
      kind,
      label,
      payload,
      status: 'held',
      attempts: 0,
      lastError: null,
    } as Job)
  },
  all: async (): Promise<Job[]> => (await rnTx<Job[]>('outbox', 'readonly', store => store.index('at').getAll())) ?? [],
  get: (id: string) => rnTx<Job | undefined>('outbox', 'readonly', store => store.get(id)),
  /** Answers the job, or nothing when the device did not take it. */
  async update(job: Job): Promise<Job | undefined> {
    rnKeepStorage()
    const taken = await rnTx('outbox', 'readwrite', store => store.put({ ...job, by: whoIsIn() ?? job.by }))
    if (taken !== undefined) listHeld(job)
    changed('held')
    return taken === undefined ? undefined : job
  },
  /** Nobody wants it any more. */
  async remove(id: string): Promise<void> {
    const job = await rnOutbox.get(id)
    unlistHeld(id)
    await rnTx('outbox', 'readwrite', store => store.delete(id))
    changed({ discarded: job?.kind === 'visit-save' ? job.payload.head.id : undefined })
  },
  count: async () => (await rnTx('outbox', 'readonly', store => store.count())) ?? 0,
  async summary(): Promise<OutboxSummary> {
    const jobs = await rnOutbox.all()
    return {
      held: jobs.length,
      oldest: jobs[0]?.at ?? null,
      failed: jobs.filter(job => job.status === 'failed').length,
      asks: jobs.filter(rnAsksItsDay).length,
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
      return { ...stored, attempts, lastError: message, status, refusedTo: rights }
    }),
  /** The same for one that was set aside, and is not to blame. */
  passedOver: (job: Job, rights?: string) => settle(job, stored => ({ ...stored, refusedTo: rights })),
  /** Whether a call still waits for somebody to say which day it was. */
  async waitsForDay(job: HeldVisit): Promise<boolean> {
    const now = rnTrueNow()
    if (!job.asksSince) await settle(job, stored => ({ ...stored, asksSince: now }) as HeldVisit)
    return now - (job.asksSince ?? now) < daysPatience
  },
}

/** `heldElsewhere` hears when another page has left work on the device. */
export function setUpOutbox(heldElsewhere: () => void): void {
  window.rnOutbox = rnOutbox
  void tellGone()
  pages = new BroadcastChannel('rn-outbox')
  pages.addEventListener('message', ({ data }) => {
    say(true, (data as { discarded?: string }).discarded)
    if (data === 'held') heldElsewhere()
  })
}
