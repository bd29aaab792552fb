// Writes calls and their paper to the backend, straight from the screen or after they were held. Every row carries an id made on the device and every
// step first asks what exists or names the state it moves from, so a job can be sent any number of times, and cut off anywhere, and lands the same rows.
import { rnTrueNow } from './clock.ts'
import { clashesOf, laidOntoNewer, momentAfter, type Clash, type KnownCall } from './meanwhile.ts'
import type { Followed, Raise, Raised } from './raise.ts'
import { asJson, type Client, type Insert, type Row } from './types.ts'
import { rnUnheardPaper } from './unheard.ts'

export interface VisitJob {
  head: Insert<'rn_visits'> & { id: string }
  rows: (Insert<'rn_visit_lines'> & { id: string })[]
  parRows: Insert<'rn_account_products'>[]
  newShelfRows?: Insert<'rn_account_products'>[]
  /** No save of the call was ever answered: nobody but this device can know of it. */
  born?: boolean
  /** What an unanswered save may have left on file, before its call took the id of one already held. */
  strays?: { id: string; updated_at: string }[]
  /** The call as its sheet had it. What is the same as then leaves what others have made of it; without this the call is written whole. */
  known?: KnownCall
  /** It was held: by now a later save may have changed the same figures. */
  waited?: boolean
  /** The saves that it is made of, oldest first, where there is more than one. */
  saves?: VisitJob[]
}

export interface HeldDocument {
  head: Insert<'rn_invoices'> & { id: string }
  lines: Insert<'rn_invoice_lines'>[]
  ink: {
    ink_id?: string
    signature?: string
    signed_on_paper?: boolean
    signed_at: string
    received_by: string | null
  } | null
  payment: (Insert<'rn_payments'> & { id: string }) | null
  /** Signatures that were taken back here, with their money: an answer may have been lost, and both be on file. */
  cleared?: { ink_id?: string; payment_id?: string }[]
  submit: {
    status: 'signed'
    delivered_at: string
    delivered_by: string | null
    doc_date: string
    week_ending?: string | null
  } | null
}

export interface DocumentsJob {
  account_id: string
  visitId: string
  docs?: HeldDocument[]
  /** What the call ordered when its paper was made, by the part's key. */
  orderSnap?: Record<string, number>
  /** How the store pays when it signs; null where it is billed. */
  pay?: string | null
  /** Of the van that has given the goods, whoever sends this. */
  seal?: string | null
}

export interface NoAnswer {
  offline: true
  /** Something answers, but the database had no time for it, or met an error of its own. */
  busy?: boolean
  ok?: undefined
}
/** `status` tells a lost login from a refusal. */
export interface Refused {
  ok: false
  error: string
  where?: string
  status: number
  offline?: undefined
}
/** `saved`: the call is on file all the same, without what was refused. */
export interface VisitRefused extends Refused {
  saved?: Row<'rn_visits'>
}
export interface VisitSent {
  ok: true
  /** The call as it stands, with its lines. */
  saved: Row<'rn_visits'>
  rows: VisitJob['rows']
  /** Somebody else had saved the call since it was opened: what stands is more than its sheet shows. */
  merged: boolean
  /** What that save and this one say differently. */
  clashes?: Clash[]
  shelf: { id: string; part_no: string }[]
  /** What became of the paper that stood; null where there is none. */
  followed?: Followed | null
  /** What became of the paper that was raised with it. */
  raised?: Raised
  offline?: undefined
}
/** `firstId`: the first document that carries what was sent, if it still bills anything. `waiting`: the money that the store's next invoice is paid with. */
export interface DocumentsSent {
  ok: true
  firstId: string | null
  followed?: Followed | null
  waiting?: Row<'rn_waiting_money'>[]
  offline?: undefined
}

/** Ends a send from within a step. */
const stopped = (outcome: NoAnswer | Refused) => Object.assign(new Error('The send stopped.'), { outcome })

interface Answer {
  error: { message: string; code?: string } | null
  status: number
  statusText: string
}

/** The answer, when there is one; a refused step stops the send when it has words for it. A copy does not know what is on file. */
async function step<A extends Answer>(request: PromiseLike<A>, where?: string): Promise<A> {
  const answer = await request
  if (!answer.status || answer.statusText === 'cached') throw stopped({ offline: true })
  if (answer.status >= 500) throw stopped({ offline: true, busy: true })
  if (answer.error && (where !== undefined || answer.status === 401)) throw refusal(answer, where)
  return answer
}

const refusal = ({ error, status }: Answer, where = '') =>
  stopped({ ok: false, where, error: error?.message ?? '', status })

async function outcomeOf<T>(send: () => Promise<T>): Promise<T | NoAnswer | Refused> {
  try {
    return await send()
  } catch (error) {
    if (error instanceof Error && 'outcome' in error) return error.outcome as NoAnswer | Refused
    throw error
  }
}

interface CallSaved {
  visit: VisitSent['saved']
  newer: Row<'rn_visit_lines'>[] | null
  /** Who has saved that, unless it was the same person; and the database's moment. */
  by?: string | null
  now?: string
  /** Parts that have joined the store's list. */
  shelf?: { id: string; part_no: string }[]
  /** What was refused of the shelf; the call is saved. */
  unshelved?: { of: 'levels' | 'joining'; why: string }
  followed?: Followed | null
  /** Where paper was raised with it. */
  with?: Raised
}
interface CallMerged extends CallSaved {
  rows: VisitJob['rows']
  merged: boolean
  clashes: Clash[]
}

const goneOf = ({ rows, known }: VisitJob) =>
  known?.rows.map(({ id }) => String(id)).filter(id => !rows.some(row => row.id === id))

/** At once, or something of an older save that is still on its way could land among the lines of this one. */
async function saveCall(client: Client, job: VisitJob): Promise<CallSaved> {
  const { head, rows, known, parRows, newShelfRows = [] } = job
  const { data } = await step(
    client.rpc('rn_visit_save', {
      p_visit: head,
      p_lines: rows,
      p_levels: asJson(parRows),
      p_joining: asJson(newShelfRows),
      ...(known && { p_seen: known.at ?? '-infinity', p_gone: goneOf(job) }),
    }),
    'Failed: ',
  )
  return data as unknown as CallSaved
}

async function saveAndRaise(client: Client, job: VisitJob, { paperOf, beside, requests }: Raise): Promise<CallSaved> {
  const { head, rows, known, parRows, newShelfRows = [] } = job
  const press = client.rpc('rn_paper_raise', {
    p_visit: head.id,
    p_docs: asJson(paperOf(job)),
    p_beside: beside,
    p_save: asJson({
      visit: head,
      lines: rows,
      seen: known?.at ?? '-infinity',
      gone: goneOf(job) ?? null,
      levels: parRows,
      joining: newShelfRows,
    }),
    p_requests: asJson(requests),
  })
  const { data } = await step(rnUnheardPaper.send(head.id, press), 'Failed: ')
  const answer = data as unknown as CallSaved & Raised
  return { ...answer, with: answer }
}

/** What somebody else has saved of the call since it was opened stays, and this comes on top of it. */
async function saveOnTop(client: Client, job: VisitJob, raise?: Raise): Promise<CallMerged> {
  const send = () => (raise ? saveAndRaise(client, job, raise) : saveCall(client, job))
  let answer = await send()
  let merged = false
  const clashes: Clash[] = []
  while (answer.newer && job.known) {
    const { visit, newer, by = null } = answer
    const met = { at: visit.updated_at, head: visit, rows: newer }
    const now = answer.now ? Date.parse(answer.now) : rnTrueNow()
    const laid = laidOntoNewer(job, met, now, Math.max(0, rnTrueNow() - now))
    clashes.push(...clashesOf(job, met, laid, by))
    job = laid
    // Whoever has saved it before is told by the database.
    if (clashes.length) job.head.unread = asJson(clashes)
    // The one that it was merged into, perhaps.
    job.head.id = visit.id
    job.head.updated_at = momentAfter(visit.updated_at, Date.parse(job.head.updated_at!))
    merged = true
    answer = await send()
  }
  return { ...answer, rows: answer.newer ?? job.rows, merged, clashes }
}

/** `raise`: its paper is raised with it, as one act. */
export async function sendVisit(
  client: Client,
  job: VisitJob,
  raise?: Raise,
): Promise<VisitSent | NoAnswer | VisitRefused> {
  let call: CallMerged | undefined
  const sent = await outcomeOf(async () => {
    call = await saveOnTop(client, job, raise)
    return finish(client, job, call)
  })
  return call && sent.ok === false ? { ...sent, saved: call.visit } : sent
}

const refusedShelf = {
  levels: 'Visit saved, but the stock level changes failed: ',
  joining: 'Visit saved, but the new product could not join the account’s list: ',
}

async function finish(
  client: Client,
  { strays = [] }: VisitJob,
  { visit: saved, rows, newer, merged, clashes, followed, shelf = [], unshelved, with: raised }: CallMerged,
): Promise<VisitSent> {
  // Only as it was left: a rep may have found it and worked on.
  for (const { id, updated_at } of strays)
    await step(client.from('rn_visits').delete().eq('id', id).eq('updated_at', updated_at))
  if (newer) return { ok: true, saved, rows, merged, shelf }
  if (unshelved) throw stopped({ ok: false, where: refusedShelf[unshelved.of], error: unshelved.why, status: 400 })
  return { ok: true, saved, rows, merged, clashes, followed, shelf, raised }
}

/** The paper of a finished call, which is not saved: only what the van could not give comes off its order. */
export const raiseFinished = (
  client: Client,
  head: VisitJob['head'],
  rows: VisitJob['rows'],
  lost: VisitJob['rows'],
  { paperOf, beside, requests }: Raise,
): Promise<Omit<VisitSent, 'rows'> | NoAnswer | Refused> =>
  outcomeOf<Omit<VisitSent, 'rows'>>(async () => {
    const { data } = await step(
      client.rpc('rn_paper_raise', {
        p_visit: head.id,
        p_docs: asJson(paperOf({ head, rows })),
        p_beside: beside,
        p_save: asJson({
          seen: head.updated_at,
          lines: lost.map(({ id, ordered, lost_qty, lost_unit_value }) => ({ id, ordered, lost_qty, lost_unit_value })),
        }),
        p_requests: asJson(requests),
      }),
      'Failed: ',
    )
    const answer = data as unknown as CallSaved & Raised
    return { ok: true, saved: answer.visit, merged: !!answer.newer, shelf: [], raised: answer }
  })

const nameOf = (kind: string | null | undefined) =>
  kind === 'oem' ? 'the OEM slip' : kind === 'credit' ? 'the credit memo' : 'the invoice'

/** All of a call's paper with its ink, as one act: nobody changes between the two what the store has signed for. */
export async function sendDocuments(
  client: Client,
  { visitId, docs = [], pay = null, seal }: DocumentsJob,
): Promise<DocumentsSent | NoAnswer | Refused> {
  const sent = await outcomeOf<DocumentsSent>(async () => {
    const p_docs = docs.map(doc => ({ ...doc, payment: doc.payment ?? nothingPaid(doc, pay) }))
    const answer = await step(
      rnUnheardPaper.send(
        visitId,
        client.rpc('rn_paper_land', { p_visit: visitId, p_docs: asJson(p_docs), ...(seal && { p_seal: seal }) }),
      ),
      `${nameOf(docs[0]?.head.kind)} was refused: `,
    )
    const { docs: landed = [], followed, waiting, cleared = [], refused } = answer.data as unknown as Landed
    for (const doc of followed?.docs ?? []) {
      doc.isCleared = cleared.includes(doc.id) && !doc.signed_at
      // Its ink went on after that was told.
      if (!doc.isCleared) doc.signed_at ??= docs[landed.findIndex(({ id }) => id === doc.id)]?.ink?.signed_at ?? null
    }
    if (refused) {
      const { kind, step: at, why } = refused
      const what = at === undefined ? '' : (refusedSteps[at] ?? 'the signature on ')
      throw stopped({ ok: false, where: `${what}${nameOf(kind)} was refused: `, error: why, status: 400 })
    }
    const stands = landed.find(({ id }) => !followed?.gone.some(doc => doc.id === id))
    return { ok: true, firstId: stands?.id ?? null, followed, waiting }
  })
  return sent.ok === false ? { ...sent, error: (sent.where ?? '') + sent.error, where: undefined } : sent
}

interface Landed {
  /** Of each document the one that carries its order now: somebody may have raised it meanwhile. */
  docs?: { id: string }[]
  followed?: Followed | null
  waiting?: Row<'rn_waiting_money'>[]
  /** Documents whose signature was taken off again before this device heard of it. */
  cleared?: string[]
  /** Without a step it is the paper itself, of which nothing landed; else its signature. */
  refused?: { kind: string; step?: string; why: string }
}

const refusedSteps: Record<string, string> = { payment: 'the payment on ', submit: 'Submit on ' }

/** Where the store was asked for money and gave none, an earlier signature's payment goes: that of whoever was there, whoever sends this. */
const nothingPaid = ({ head, ink, submit }: HeldDocument, pay: string | null) =>
  ink && pay && head.kind === 'product'
    ? { id: crypto.randomUUID(), amount: null, received_by: submit?.delivered_by ?? head.raised_by }
    : null
