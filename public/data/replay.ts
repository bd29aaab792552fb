// Writes held work to the backend. Every row carries an id made on the device and every step first asks what exists or
// names the state it moves from, so a job can be sent any number of times, and cut off anywhere, and lands the same rows.
import { laidOnto, momentAfter, type KnownCall } from './meanwhile.ts'
import type { Raise, Raised, RaiseAnswer } from './raise.ts'
import { rnLoadSigners, rnRememberSigner } from './signers.ts'
import type { Json } from './database.ts'
import type { Client, Insert, Row } from './types.ts'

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
}

export interface HeldDocument {
  head: Insert<'rn_invoices'> & { id: string }
  lines: Insert<'rn_invoice_lines'>[]
  ink: { signature?: string; signed_on_paper?: boolean; signed_at: string; received_by: string | null } | null
  payment: (Insert<'rn_payments'> & { id: string }) | null
  submit: {
    status: 'signed'
    delivered_at: string
    delivered_by: string | null
    doc_date: string
    week_ending?: string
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
}

export interface NoAnswer {
  offline: true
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
  /** The call as it stands. */
  saved: Row<'rn_visits'>
  /** Somebody else had saved the call since it was opened: what stands is more than its sheet shows. */
  merged: boolean
  shelf: { id: string; part_no: string }[]
  /** What became of the paper that was raised with it. */
  raised?: Raised
  offline?: undefined
}
export type DocumentsSent = { ok: true; numbers: string[]; firstId: string | null; offline?: undefined }

/** Ends a send from within a step. */
const stopped = (outcome: NoAnswer | Refused) => Object.assign(new Error('The send stopped.'), { outcome })

/** A function's argument, as its type has it. */
const asJson = (value: object) => value as Json & object

interface Answer {
  error: { message: string; code?: string } | null
  status: number
  statusText: string
}

/** The id exists: the row landed before, from another page or with an answer that got lost. */
const landed = ({ error }: Answer) => error?.code === '23505'

/** The answer, when there is one; a refused step stops the send when it has words for it. A copy does not know what is on file. */
async function step<A extends Answer>(request: PromiseLike<A>, where?: string): Promise<A> {
  const answer = await request
  if (!answer.status || answer.statusText === 'cached') throw stopped({ offline: true })
  if (answer.error && (where !== undefined || answer.status === 401)) throw refusal(answer, where)
  return answer
}

const refusal = ({ error, status }: Answer, where = '') =>
  stopped({ ok: false, where, error: error?.message ?? '', status })

/** A new row with an id of the device's making: that it exists already is as good as writing it. */
async function insert<A extends Answer>(request: PromiseLike<A>, where: string): Promise<A> {
  const answer = await step(request)
  if (answer.error && !landed(answer)) throw refusal(answer, where)
  return answer
}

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
  /** Where paper was raised with it. */
  with?: RaiseAnswer
}
interface CallMerged extends CallSaved {
  merged: boolean
}

const goneOf = ({ rows, known }: VisitJob) =>
  known?.rows.map(({ id }) => String(id)).filter(id => !rows.some(row => row.id === id))

/** At once, or something of an older save that is still on its way could land among the lines of this one. */
async function saveCall(client: Client, job: VisitJob): Promise<CallSaved> {
  const { head, rows, known } = job
  const { data } = await step(
    client.rpc('rn_visit_save', {
      p_visit: head,
      p_lines: rows,
      ...(known && { p_seen: known.at ?? '-infinity', p_gone: goneOf(job) }),
    }),
    'Failed: ',
  )
  return data as unknown as CallSaved
}

async function saveAndRaise(client: Client, job: VisitJob, { paperOf, beside, requests }: Raise): Promise<CallSaved> {
  const { head, rows, known, parRows, newShelfRows = [] } = job
  const { data } = await step(
    client.rpc('rn_paper_raise', {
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
    }),
    'Failed: ',
  )
  const answer = data as unknown as CallSaved & RaiseAnswer
  return { ...answer, with: answer }
}

/** What somebody else has saved of the call since it was opened stays, and this comes on top of it. */
async function saveOnTop(client: Client, job: VisitJob, raise?: Raise): Promise<CallMerged> {
  const send = () => (raise ? saveAndRaise(client, job, raise) : saveCall(client, job))
  let answer = await send()
  let merged = false
  while (answer.newer && job.known) {
    const { visit, newer } = answer
    const isLate = !!job.waited && Date.parse(job.head.updated_at!) < Date.parse(visit.updated_at)
    job = laidOnto(job, { head: visit, rows: newer }, { at: visit.updated_at, head: visit, rows: newer }, isLate)
    job.head.updated_at = momentAfter(visit.updated_at, Date.parse(job.head.updated_at!))
    merged = true
    answer = await send()
  }
  return { ...answer, merged }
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
    return sendRest(client, job, call)
  })
  return call && sent.ok === false ? { ...sent, saved: call.visit } : sent
}

const refusedShelf = {
  levels: 'Visit saved, but the stock level changes failed: ',
  joining: 'Visit saved, but the new product could not join the account’s list: ',
}

/** What the call changes beside itself. */
async function sendRest(
  client: Client,
  job: VisitJob,
  { visit: saved, newer, merged, with: raised }: CallMerged,
): Promise<VisitSent> {
  const { parRows, newShelfRows, strays = [] } = job
  // Only as it was left: a rep may have found it and worked on.
  for (const { id, updated_at } of strays)
    await step(client.from('rn_visits').delete().eq('id', id).eq('updated_at', updated_at))
  if (newer) return { ok: true, saved, merged, shelf: [] }
  if (raised?.unshelved) {
    const { of, why } = raised.unshelved
    throw stopped({ ok: false, where: refusedShelf[of], error: why, status: 400 })
  }
  if (raised) return { ok: true, saved, merged, shelf: raised.shelf, raised }
  if (parRows.length) await step(client.from('rn_account_products').upsert(parRows), refusedShelf.levels)
  let shelf: VisitSent['shelf'] = []
  if (newShelfRows?.length) {
    const joined = await step(
      client
        .from('rn_account_products')
        .upsert(newShelfRows, { onConflict: 'account_id,part_no' })
        .select('id, part_no'),
      refusedShelf.joining,
    )
    shelf = joined.data ?? []
  }
  return { ok: true, saved, merged, shelf }
}

/** The paper of a finished call, which is not saved: only what the van could not give comes off its order. */
export const raiseFinished = (
  client: Client,
  head: VisitJob['head'],
  rows: VisitJob['rows'],
  lost: VisitJob['rows'],
  { paperOf, beside, requests }: Raise,
): Promise<VisitSent | NoAnswer | Refused> =>
  outcomeOf<VisitSent>(async () => {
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
    const answer = data as unknown as CallSaved & RaiseAnswer
    return { ok: true, saved: answer.visit, merged: !!answer.newer, shelf: [], raised: answer }
  })

const nameOf = (kind: string | null | undefined) =>
  kind === 'oem' ? 'the OEM slip' : kind === 'credit' ? 'the credit memo' : 'the invoice'

const asked = 'id, status, signature, signed_on_paper, signed_at, document_no'
type Standing = Pick<
  Row<'rn_invoices'>,
  'id' | 'status' | 'signature' | 'signed_on_paper' | 'signed_at' | 'document_no'
>

export async function sendDocuments(
  client: Client,
  { docs = [] }: DocumentsJob,
): Promise<DocumentsSent | NoAnswer | Refused> {
  const sent = await outcomeOf<DocumentsSent>(async () => {
    const numbers: string[] = []
    for (const doc of docs) numbers.push((await sendDocument(client, doc)).document_no ?? '')
    return { ok: true, numbers, firstId: docs[0]?.head.id ?? null }
  })
  if (sent.offline) return sent
  if (!sent.ok) return { ...sent, error: (sent.where ?? '') + sent.error, where: undefined }
  await rememberSigners(client, docs)
  return sent
}

async function sendDocument(client: Client, { head, lines, ink, payment, submit }: HeldDocument): Promise<Standing> {
  const name = nameOf(head.kind)
  const table = () => client.from('rn_invoices')
  const stands = async () => (await step(table().select(asked).eq('id', head.id).maybeSingle(), '')).data
  let doc = (await stands()) ?? (await raise())

  const { count } = await step(
    client.from('rn_invoice_lines').select('id', { count: 'exact', head: true }).eq('invoice_id', head.id),
  )
  if (!count && lines.length)
    await insert(client.from('rn_invoice_lines').insert(lines), `the lines of ${name} were refused: `)

  const move = async (change: Partial<Insert<'rn_invoices'>>, from: string[], where: string) => {
    if (!from.includes(doc.status)) return
    const moved = await step(
      table().update(change).eq('id', head.id).in('status', from).select(asked).maybeSingle(),
      where,
    )
    // No row: it moved before, perhaps by this very request, which browsers repeat when a connection breaks.
    doc = moved.data ?? (await stands()) ?? doc
  }
  const inked = () => !!doc.signature || doc.signed_on_paper

  // What was signed last stands: an earlier signature makes way, and its payment takes on the new figures.
  const refusedInk = `the signature on ${name} was refused: `
  if (ink && inked() && Date.parse(doc.signed_at ?? '') < Date.parse(ink.signed_at)) {
    await move({ signature: null, signed_on_paper: false }, ['draft', 'issued', 'ordered', 'signed'], refusedInk)
  }
  const signs = ink && !inked() && doc.status !== 'void'
  const refusedMoney = `the payment on ${name} was refused: `
  const payments = () => client.from('rn_payments')
  const paid =
    payment &&
    (await step(payments().select('id').or(`id.eq.${payment.id},invoice_id.eq.${head.id}`).order('created_at')))
      .data?.[0]
  if (signs && paid) {
    const { method, amount, reference = null, notes = null } = payment
    await step(payments().update({ method, amount, reference, notes }).eq('id', paid.id), refusedMoney)
  }
  if (signs) await move(ink, ['draft', 'issued', 'ordered'], refusedInk)
  if (payment && !paid) await insert(payments().insert(payment), refusedMoney)
  if (submit && inked()) {
    // Two moves, as the screens make them: the van's stock moves on the first.
    await move({ status: 'issued' }, ['draft'], `Submit on ${name} was refused: `)
    await move(submit, ['issued', 'ordered'], `marking ${name} signed was refused: `)
  }
  return doc

  async function raise(): Promise<Standing> {
    const where = `${name} was refused: `
    const made = await insert(table().insert(head).select(asked).single(), where)
    const raised = made.data ?? (await stands())
    if (!raised) throw refusal(made, where)
    return raised
  }
}

/** Who signed joins the store's parts people, as when signing with signal. The paper is sent whatever comes of it. */
async function rememberSigners(client: Client, docs: HeldDocument[]): Promise<void> {
  const [first] = docs
  const names = docs.map(doc => doc.ink?.received_by).filter(name => !!name)
  if (!first || !names.length) return
  try {
    const roster = await rnLoadSigners(client, first.head.account_id)
    for (const name of names)
      await rnRememberSigner(client, roster, first.head.account_id, first.head.distributor_id, name)
  } catch {
    // The next signature offers the name again.
  }
}
