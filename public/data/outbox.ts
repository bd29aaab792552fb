// Work done on the device that the backend has not seen, and its way there.
import { RN_SB } from './client.ts'
import { rnTx } from './device.ts'
import { rnSendInvoiceJob, rnSendVisitJob, type DocumentsJob, type NoAnswer, type Refused, type VisitJob } from './replay.ts'

interface JobState {
  id: string
  /** When the work was done, in milliseconds; the oldest goes first. */
  at: number
  status: 'held' | 'failed'
  /** Refusals so far. */
  attempts: number
  lastError: string | null
}

export interface VisitLabel { account: string, visit_date: string, lines: number, visit_id: string }
export interface DocumentsLabel { account: string, account_id: string, visit_date: string, docs: number, visit_id: string }

export type HeldVisit = JobState & { kind: 'visit-save', label: VisitLabel, payload: VisitJob }
export type HeldDocuments = JobState & { kind: 'invoice', label: DocumentsLabel, payload: DocumentsJob }
export type Job = HeldVisit | HeldDocuments

const patience = 3

const changed = () => window.dispatchEvent(new Event('rn-outbox-changed'))

/**
 * Writes over a job, or removes it, only while the stored one is still `seen`: a rep may have saved the same call again,
 * or signed its paper, while the earlier state was on its way. Answers whether it was; nothing when the device failed.
 */
async function settle(seen: Job, next: Job | null): Promise<boolean | undefined> {
  const outcome = await rnTx('outbox', 'readwrite', store => {
    const result = { still: false }
    const now = store.get(seen.id)
    now.onsuccess = () => {
      if (JSON.stringify(now.result) !== JSON.stringify(seen)) return
      result.still = true
      if (next) store.put(next)
      else store.delete(seen.id)
    }
    return result
  })
  changed()
  return outcome?.still
}

export const rnOutbox = {
  /** Answers the new job, or nothing when the device did not take it: then nothing is held. */
  add<K extends Job['kind']>(kind: K, label: Extract<Job, { kind: K }>['label'], payload: Extract<Job, { kind: K }>['payload']): Promise<Job | undefined> {
    return rnOutbox.update({ id: crypto.randomUUID(), at: Date.now(), kind, label, payload, status: 'held', attempts: 0, lastError: null } as Job)
  },
  all: async (): Promise<Job[]> => await rnTx<Job[]>('outbox', 'readonly', store => store.index('at').getAll()) ?? [],
  get: (id: string) => rnTx<Job | undefined>('outbox', 'readonly', store => store.get(id)),
  /** Answers the job, or nothing when the device did not take it. */
  async update(job: Job): Promise<Job | undefined> {
    const taken = await rnTx('outbox', 'readwrite', store => store.put(job))
    changed()
    return taken === undefined ? undefined : job
  },
  async remove(id: string): Promise<void> {
    await rnTx('outbox', 'readwrite', store => store.delete(id))
    changed()
  },
  count: async () => await rnTx('outbox', 'readonly', store => store.count()) ?? 0,
  async summary() {
    const jobs = await rnOutbox.all()
    return {
      held: jobs.length,
      oldest: jobs[0]?.at ?? null,
      failed: jobs.filter(job => job.status === 'failed').length,
      docs: jobs.filter(job => job.kind === 'invoice').length,
    }
  },
  /** Takes a sent job off; a newer state of it stays held. */
  sent: (job: Job) => settle(job, null),
  /** Counts a refusal against a job; the third sets it aside for a person to look at. */
  refused(job: Job, message: string): Promise<boolean | undefined> {
    const attempts = job.attempts + 1
    return settle(job, { ...job, attempts, lastError: message, status: attempts >= patience ? 'failed' : 'held' })
  },
}

export interface SentDetail { sent: number, refused: number, names: string[], why: string, docs: number }

let rnDraining: Promise<{ sent: number, refused: number }> | null = null

/** Sends what is held, oldest first, until something gets no answer. One pass at a time; a second caller shares it. */
export function rnOutboxDrain(why: string): Promise<{ sent: number, refused: number }> {
  rnDraining ??= drain(why).finally(() => { rnDraining = null })
  return rnDraining
}

async function drain(why: string): Promise<{ sent: number, refused: number }> {
  const client = RN_SB
  // The database refuses whoever is not signed in: that would set good work aside.
  if (!client || !(await client.auth.getSession()).data.session) return { sent: 0, refused: 0 }
  const done: SentDetail = { sent: 0, refused: 0, names: [], why, docs: 0 }
  const jobs = await rnOutbox.all()
  /** Calls whose count has not landed yet: their documents point at its lines. */
  const waiting = new Map(jobs.filter(job => job.kind === 'visit-save').map(job => [job.id, job.payload.head?.id]))

  for (const { id, kind, status, payload } of jobs) {
    if ((kind !== 'visit-save' && kind !== 'invoice') || status === 'failed') continue
    if (kind === 'invoice' && [...waiting.values()].includes(payload.visitId)) continue
    const job = await rnOutbox.get(id)
    if (!job) {
      waiting.delete(id)
      continue
    }
    if (window.rnOutboxSkip?.(job)) continue
    const outcome = await send(client, job)
    if (outcome.offline || (!outcome.ok && outcome.status === 401)) break
    if (!outcome.ok) {
      if (await rnOutbox.refused(job, outcome.error)) done.refused += 1
      continue
    }
    if (await rnOutbox.sent(job) === false) {
      // Saved again meanwhile: the newer state goes too, at the end of this pass.
      jobs.push(job)
      continue
    }
    waiting.delete(id)
    done.sent += 1
    if (job.kind === 'invoice') done.docs += job.label.docs ?? 1
    else if (job.label.account) done.names.push(job.label.account)
  }
  if (done.sent || done.refused) window.dispatchEvent(new CustomEvent('rn-outbox-sent', { detail: done }))
  return { sent: done.sent, refused: done.refused }
}

async function send(client: NonNullable<typeof RN_SB>, job: Job): Promise<{ ok: true, offline?: undefined } | NoAnswer | Refused> {
  try {
    const outcome = job.kind === 'invoice' ? await rnSendInvoiceJob(client, job.payload) : await rnSendVisitJob(client, job.payload)
    return outcome
  } catch (error) {
    return { ok: false, error: error instanceof Error ? error.message : String(error), status: 0 }
  }
}

const counted = (n: number, thing: string) => `${n} ${thing}${n === 1 ? '' : 's'}`

/** What a pass sent, in words. */
export function rnSentWords({ sent, names, docs }: Pick<SentDetail, 'sent' | 'names'> & { docs?: number }): string {
  const parts = [names.length && counted(names.length, 'held visit'), docs && counted(docs, 'document')].filter(Boolean)
  return parts.join(' and ') || counted(sent, 'held item')
}

const later = (ms: number, why: string, first: () => Promise<boolean> = async () => true) => () =>
  setTimeout(() => void first().then(go => (go ? rnOutboxDrain(why) : null)).catch(() => {}), ms)

window.addEventListener('rn-data-online', later(1500, 'back online'))
window.addEventListener('online', later(2500, 'online'))
const opened = later(4000, 'opened', async () => await rnOutbox.count() > 0)
if (document.readyState === 'complete') opened()
else window.addEventListener('load', opened)
