// Writes calls and their paper to the backend, straight from the screen or after they were held. Every row has an id made on the device, and every
// step first asks what exists or names the state it starts from. So a job can be sent any number of times, or cut off anywhere, and the same rows
// land.
import { idFor } from '../theme/index.ts'
import { rnTrueNow } from './clock.ts'
import { clashesOf, mergedIntoNewer, momentAfter, type Clash, type KnownCall } from './merge.ts'
import type { Followed, Raise, Raised } from './raise.ts'
import { asJson, type Client, type Insert, type Row } from './types.ts'
import { rnUnansweredPaper } from './unanswered.ts'

/** The save of a call, as it is sent or held: the call (`head`), its lines (`rows`), and what it changes on the store's shelf. */
export interface VisitJob {
  head: Insert<'rn_visits'> & { id: string }
  rows: (Insert<'rn_visit_lines'> & { id: string })[]
  /** Parts whose stock level (par) the call changes, and parts that it adds to the store's shelf. */
  parRows: Insert<'rn_account_products'>[]
  newShelfRows?: Insert<'rn_account_products'>[]
  /** Whether no save of the call was ever answered. Unless one has landed all the same, nobody but this device knows of the call. */
  born?: boolean
  /**
   * Calls that may be on file by mistake. This call was sent under an id of its own and got no answer, and then took over the id of a held call. The
   * next save deletes the call that was left under the former id.
   */
  strays?: { id: string; updated_at: string }[]
  /** The call as its count sheet has read it, so that other people's changes stay. Without `known` the whole call is written. */
  known?: KnownCall
  /** Whether the save was held on the device: a later save may have changed the same figures in the meantime. */
  waited?: boolean
  /** The saves that this job is made of, oldest first, if there is more than one. */
  saves?: VisitJob[]
}

/** A document made on the device, with all that has happened to it there. */
export interface HeldDocument {
  head: Insert<'rn_invoices'> & { id: string }
  lines: Insert<'rn_invoice_lines'>[]
  /** The signature; null while there is none. */
  ink: {
    ink_id?: string
    /** The drawn signature, as an image in a data URL. */
    signature?: string
    signed_on_paper?: boolean
    signed_at: string
    /** The name of the person who signed. */
    received_by: string | null
    /** The way to pay that the store chose as it signed; null if it wasn't asked. */
    paid_by?: string | null
  } | null
  payment: (Insert<'rn_payments'> & { id: string }) | null
  /** Signatures that were cleared on this device, and the payments made with them. Both may be on file, because an answer may have been lost. */
  cleared?: { ink_id?: string; payment_id?: string }[]
  /** The handover of the goods; null while they aren't handed over. */
  submit: {
    status: 'signed'
    delivered_at: string
    /** The id of the person who handed the goods over. */
    delivered_by: string | null
    /** The day of the handover, and the week that it is booked under; null if that isn't known on the device. */
    doc_date: string
    week_ending?: string | null
  } | null
}

/** The paper of a call, as it is sent after it was made without signal. */
export interface DocumentsJob {
  account_id: string
  visitId: string
  docs?: HeldDocument[]
  /** How many of each part the call ordered when its paper was made. */
  orderSnap?: Record<string, number>
  /** The way in which the store pays when it signs. Null if it pays within 30 days; blank if it says only then whether it pays, and how. */
  pay?: string | null
  /** A key that stands for the van that the goods came from: they come off its stock, even if somebody else sends the paper. */
  seal?: string | null
}

/** The outcome of a send that has told nothing: the work may or may not have landed. */
export interface NoAnswer {
  offline: true
  /** The server answers, but the database had no time for the work, or met an error of its own. */
  busy?: boolean
  /** Never set: only an answer tells whether the work was done. */
  ok?: undefined
}
/** The words before an error that needs no others. */
export const FAILED = 'Failed: '

/** The outcome of a send that was refused. */
export interface Refused {
  ok: false
  error: string
  /** The words that go before the error, such as `FAILED`. */
  where?: string
  /** The HTTP status. It tells a lost login (401) from a refusal of the work. */
  status: number
  /** Never set: only the outcome without an answer (`NoAnswer`) is `offline`. */
  offline?: undefined
}
/** The outcome of a call's save that was refused. With `saved`, the call is on file all the same, without what was refused. */
export interface VisitRefused extends Refused {
  saved?: Row<'rn_visits'>
}
/** The outcome of a call that was saved. */
export interface VisitSent {
  ok: true
  /** The call as it is on file now. */
  saved: Row<'rn_visits'>
  /** The call's lines as they are on file now. */
  rows: VisitJob['rows']
  /** Whether somebody else had saved the call since it was opened, so that more is on file than its count sheet shows. */
  merged: boolean
  /** The figures that somebody else had changed as well, each to another value. */
  clashes?: Clash[]
  /** Parts that the save has added to the store's shelf. */
  shelf: { id: string; part_no: string }[]
  /** What became of the call's existing paper; null where there is none. */
  followed?: Followed | null
  /** What became of the paper that was made together with the save. */
  raised?: Raised
  /** Never set: only the outcome without an answer (`NoAnswer`) is `offline`. */
  offline?: undefined
}
/** The outcome of sending a call's paper. */
export interface DocumentsSent {
  ok: true
  /** Of the documents that now bill the goods of the sent paper, the id of the first that still exists; null if all were withdrawn. */
  firstId: string | null
  /** What became of all the call's documents. */
  followed?: Followed | null
  /** Money that the store paid on documents that are void now. It pays the store's next invoice. */
  waiting?: Row<'rn_waiting_money'>[]
  /** Never set: only the outcome without an answer (`NoAnswer`) is `offline`. */
  offline?: undefined
}

/** An error that ends a send with this outcome. */
const stoppedWith = (outcome: NoAnswer | Refused) => Object.assign(new Error('The send stopped.'), { outcome })

interface Answer {
  error: { message: string; code?: string } | null
  status: number
  statusText: string
}

/**
 * Waits for the backend's answer; the device's copy doesn't count as one. Throws, and so ends the send, if nothing answers or if nobody is signed in
 * any more. With `where`, it throws after every refusal. `where`: the words to put before the backend's own.
 */
async function answerOrStop<A extends Answer>(request: PromiseLike<A>, where?: string): Promise<A> {
  const answer = await request
  if (!answer.status || answer.statusText === 'cached') throw stoppedWith({ offline: true })
  if (answer.status >= 500) throw stoppedWith({ offline: true, busy: true })
  if (answer.error && (where !== undefined || answer.status === 401)) throw refusal(answer, where)
  return answer
}

/** The error that ends a send because the backend has refused it. `where`: the words before the backend's own. */
const refusal = ({ error, status }: Answer, where = '') =>
  stoppedWith({ ok: false, where, error: error?.message ?? '', status })

/** Runs a send, and answers its outcome, also if `stoppedWith` has ended it. */
async function outcomeOf<T>(send: () => Promise<T>): Promise<T | NoAnswer | Refused> {
  try {
    return await send()
  } catch (error) {
    if (error instanceof Error && 'outcome' in error) return error.outcome as NoAnswer | Refused
    throw error
  }
}

/**
 * The database's answer to the save of a call. `newer`: the lines on file, if somebody else has saved the call since. Then this save wrote nothing.
 */
interface CallSaved {
  /** The call as it is on file now. */
  visit: VisitSent['saved']
  newer: Row<'rn_visit_lines'>[] | null
  /** The name of the person whose later save is on file; null when it is the person who is sending now. `now`: the time by the database's clock. */
  by?: string | null
  now?: string
  /** Parts that the save has added to the store's shelf. */
  shelf?: { id: string; part_no: string }[]
  /** Which change of the store's shelf was refused: the stock levels, or the parts that would join it. The call itself is saved. */
  unshelved?: { of: 'levels' | 'joining'; why: string }
  /** What became of the call's existing paper; null where there is none. */
  followed?: Followed | null
  /** What became of the paper that was made with the save. */
  with?: Raised
}
/** A call that was saved, after any merges. `rows`: its lines as they are on file. */
interface CallMerged extends CallSaved {
  rows: VisitJob['rows']
  /** Whether somebody else had saved the call, too, and both saves were merged. */
  merged: boolean
  /** The figures that both saves have changed. */
  clashes: Clash[]
}

/** The ids of the lines that the count sheet has read, and that were removed there. */
const removedLines = ({ rows, known }: VisitJob) =>
  known?.rows.map(({ id }) => String(id)).filter(id => !rows.some(row => row.id === id))

/** Saves a call in a single request. If it took several, lines of an older save that is still on its way could land among the new ones. */
async function saveCall(client: Client, job: VisitJob): Promise<CallSaved> {
  /** The call (`head`) and its lines, also as the count sheet has read them (`known`). `parRows`: changed stock levels. `newShelfRows`: new parts. */
  const { head, rows, known, parRows, newShelfRows = [] } = job
  const { data } = await answerOrStop(
    client.rpc('rn_visit_save', {
      p_visit: head,
      p_lines: rows,
      p_levels: asJson(parRows),
      p_joining: asJson(newShelfRows),
      ...(known && { p_seen: known.at ?? '-infinity', p_gone: removedLines(job) }),
    }),
    FAILED,
  )
  return data as unknown as CallSaved
}

/** Saves a call and makes its paper, both in a single request. */
async function saveAndRaise(client: Client, job: VisitJob, { paperOf, beside, requests }: Raise): Promise<CallSaved> {
  /** The call (`head`) and its lines, also as the count sheet has read them (`known`). `parRows`: changed stock levels. `newShelfRows`: new parts. */
  const { head, rows, known, parRows, newShelfRows = [] } = job
  const request = client.rpc('rn_paper_raise', {
    p_visit: head.id,
    p_docs: asJson(paperOf(job)),
    p_beside: beside,
    p_save: asJson({
      visit: head,
      lines: rows,
      seen: known?.at ?? '-infinity',
      gone: removedLines(job) ?? null,
      levels: parRows,
      joining: newShelfRows,
    }),
    p_requests: asJson(requests),
  })
  const { data } = await answerOrStop(rnUnansweredPaper.send(head.id, request), FAILED)
  const answer = data as unknown as CallSaved & Raised
  return { ...answer, with: answer }
}

/**
 * The lines with separate ids in `column`. Up to version 1.3.0, a part in two spellings could be held as two lines with one id, on the call and on its
 * paper. The database refuses these, so they would never be sent. The held job itself stays as it is: by that, the outbox knows that it was sent. The
 * new ids follow from the old one, so the paper names the lines of its call, and a second send makes no others.
 */
function withSeparateIds<Column extends string, Line extends { [column in Column]?: string | null }>(
  lines: Line[],
  column: Column,
): Line[] {
  /** How many lines had an id so far. */
  const times = new Map<string, number>()
  return lines.map(line => {
    const id = line[column]
    if (!id) return line
    const before = times.get(id) ?? 0
    times.set(id, before + 1)
    return before ? { ...line, [column]: idFor(`${id} ${before}`) } : line
  })
}

/** Saves a call. What somebody else has saved since it was opened stays, and the changes made here are applied to that. */
async function saveMerged(client: Client, job: VisitJob, raise?: Raise): Promise<CallMerged> {
  const send = () => {
    job = { ...job, rows: withSeparateIds(job.rows, 'id') }
    return raise ? saveAndRaise(client, job, raise) : saveCall(client, job)
  }
  let answer = await send()
  let merged = false
  const clashes: Clash[] = []
  while (answer.newer && job.known) {
    /** The call and its lines as somebody else has saved them, and that person's name. */
    const { visit, newer, by = null } = answer
    /** What is on file now: the call as somebody else has saved it. */
    const met = { at: visit.updated_at, head: visit, rows: newer }
    const serverNow = answer.now ? Date.parse(answer.now) : rnTrueNow()
    const mergedJob = mergedIntoNewer(job, met, serverNow, Math.max(0, rnTrueNow() - serverNow))
    clashes.push(...clashesOf(job, met, mergedJob, by))
    job = mergedJob
    // The database keeps this list with the call. From it, the person who made the other save learns which figures both have changed.
    if (clashes.length) job.head.unread = asJson(clashes)
    // The answer may name another call: the one that this call was merged into.
    job.head.id = visit.id
    job.head.updated_at = momentAfter(visit.updated_at, Date.parse(job.head.updated_at!))
    merged = true
    answer = await send()
  }
  return { ...answer, rows: answer.newer ?? job.rows, merged, clashes }
}

/** Sends a call. `raise`: the paper to make in the same request. */
export async function sendVisit(
  client: Client,
  job: VisitJob,
  raise?: Raise,
): Promise<VisitSent | NoAnswer | VisitRefused> {
  let call: CallMerged | undefined
  const sent = await outcomeOf(async () => {
    call = await saveMerged(client, job, raise)
    return finish(client, job, call)
  })
  return call && sent.ok === false ? { ...sent, saved: call.visit } : sent
}

/** What people are told if the call was saved but a change of the shelf was refused. */
const refusedShelf = {
  levels: 'Visit saved, but the stock level changes failed: ',
  joining: 'Visit saved, but the new product could not join the account’s list: ',
}

/** Deletes the calls that earlier requests may have left on file by mistake, and answers the outcome of the save. */
async function finish(
  client: Client,
  { strays = [] }: VisitJob,
  { visit: saved, rows, newer, merged, clashes, followed, shelf = [], unshelved, with: raised }: CallMerged,
): Promise<VisitSent> {
  // A call that an earlier request has left behind is deleted only if nobody has changed it: a rep may have found it and worked on.
  for (const { id, updated_at } of strays)
    // oxlint-disable-next-line fieldhand/one-way -- a call that an earlier request left behind
    await answerOrStop(client.from('rn_visits').delete().eq('id', id).eq('updated_at', updated_at))
  if (newer) return { ok: true, saved, rows, merged, shelf }
  if (unshelved) throw stoppedWith({ ok: false, where: refusedShelf[unshelved.of], error: unshelved.why, status: 400 })
  return { ok: true, saved, rows, merged, clashes, followed, shelf, raised }
}

/**
 * Makes the paper of a finished call. The call itself isn't saved, except for lost sales: what the van could not give comes off the order. `lost`:
 * the lines with lost sales.
 */
export const raiseFinished = (
  client: Client,
  head: VisitJob['head'],
  rows: VisitJob['rows'],
  lost: VisitJob['rows'],
  { paperOf, beside, requests }: Raise,
): Promise<Omit<VisitSent, 'rows'> | NoAnswer | Refused> =>
  outcomeOf<Omit<VisitSent, 'rows'>>(async () => {
    const { data } = await answerOrStop(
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
      FAILED,
    )
    const answer = data as unknown as CallSaved & Raised
    return { ok: true, saved: answer.visit, merged: !!answer.newer, shelf: [], raised: answer }
  })

const kindWithArticle = (kind: string | null | undefined) =>
  kind === 'oem' ? 'the OEM slip' : kind === 'credit' ? 'the credit memo' : 'the invoice'

/** Sends all of a call's paper together with its signatures, so that nobody can change what the store has signed for in between. */
export async function sendDocuments(
  client: Client,
  { visitId, docs = [], pay = null, seal }: DocumentsJob,
): Promise<DocumentsSent | NoAnswer | Refused> {
  const outcome = await outcomeOf<DocumentsSent>(async () => {
    const p_docs = docs.map(doc => ({
      ...doc,
      lines: withSeparateIds(withSeparateIds(doc.lines, 'id'), 'visit_line_id'),
      payment: doc.payment ?? emptyPayment(doc, pay),
    }))
    const answer = await answerOrStop(
      rnUnansweredPaper.send(
        visitId,
        client.rpc('rn_paper_land', { p_visit: visitId, p_docs: asJson(p_docs), ...(seal && { p_seal: seal }) }),
      ),
      `${kindWithArticle(docs[0]?.head.kind)} was refused: `,
    )
    /**
     * `landed`: for each document that was sent, the one that bills its goods now. `followed`: what became of all the call's documents. `waiting`:
     * money that was paid on void ones. `cleared`: the ids of those whose signature somebody has cleared. `refused`: the one that was refused.
     */
    const { docs: landed = [], followed, waiting, cleared = [], refused } = answer.data as unknown as Landed
    for (const doc of followed?.docs ?? []) {
      doc.isCleared = cleared.includes(doc.id) && !doc.signed_at
      // `followed` was put together before the documents were signed, so the time of the signature is added here.
      if (!doc.isCleared) doc.signed_at ??= docs[landed.findIndex(({ id }) => id === doc.id)]?.ink?.signed_at ?? null
    }
    if (refused) {
      const { kind, step: at, why } = refused
      const what = at === undefined ? '' : (refusedSteps[at] ?? 'the signature on ')
      throw stoppedWith({ ok: false, where: `${what}${kindWithArticle(kind)} was refused: `, error: why, status: 400 })
    }
    const firstStanding = landed.find(({ id }) => !followed?.gone.some(doc => doc.id === id))
    return { ok: true, firstId: firstStanding?.id ?? null, followed, waiting }
  })
  return outcome.ok === false ? { ...outcome, error: (outcome.where ?? '') + outcome.error, where: undefined } : outcome
}

/** What the database answers when a call's paper was sent. */
interface Landed {
  /** For each document that was sent, the one that now bills its goods: the document itself, or one that somebody else had made before. */
  docs?: { id: string }[]
  /** What became of all the call's documents. */
  followed?: Followed | null
  /** Money that the store paid on documents that are void now. It pays the store's next invoice. */
  waiting?: Row<'rn_waiting_money'>[]
  /**
   * Ids of documents whose signature had landed earlier, though the answer was lost, and that somebody has cleared since. Such a signature isn't put
   * back.
   */
  cleared?: string[]
  /**
   * The document that was refused: its kind, and why. Without `step`, none of the paper has landed. With it, all of it has, but this document and
   * those after it aren't signed.
   */
  refused?: { kind: string; step?: string; why: string }
}

/** Which step on a document was refused, in words. A step that is missing here is the signature. */
const refusedSteps: Record<string, string> = { payment: 'the payment on ', submit: 'Submit on ' }

/**
 * A payment without an amount, for an invoice that was signed after the store was asked for money and gave none. It deletes the payment that the same
 * person (`received_by`) may have put on file with an earlier signature.
 */
const emptyPayment = ({ head, ink, submit }: HeldDocument, pay: string | null) =>
  ink && (pay || ink.paid_by) && head.kind === 'product'
    ? { id: crypto.randomUUID(), amount: null, received_by: submit?.delivered_by ?? head.raised_by }
    : null
