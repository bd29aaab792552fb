// A store's open calls, the lines of one and the money that waits there, as every page asks for them: the device's copy answers only the very
// same request.
import { rnAmendCopy, rnReads } from './device.ts'
import type { Job } from './outbox.ts'
import type { Followed } from './raise.ts'
import type { DocumentsSent, VisitJob, VisitSent } from './replay.ts'
import { rnSoldSince } from './sold.ts'
import type { Client, Insert, Row } from './types.ts'

export const rnOpenCalls = (client: Client, account: string) =>
  client
    .from('rn_visits')
    .select('*')
    .eq('account_id', account)
    .eq('status', 'open')
    .order('visit_date', { ascending: false })
    .order('created_at', { ascending: false })

/** With the moment of the state that they belong to: a head that is read beside them may be a later one. */
export const rnCallLines = (client: Client, call: string) =>
  client.from('rn_visit_lines').select('*, rn_visits (updated_at)').eq('visit_id', call).order('sort')

/** What was taken on paper that is void by now, and the store's next invoice is paid with first. */
export const rnWaitingMoney = (client: Client, account: string) =>
  client.from('rn_waiting_money').select('*').eq('account_id', account).order('created_at')

/** That invoice may be signed for without signal. */
export const rnKeepWaiting = (client: Client, account: string, waiting: Row<'rn_waiting_money'>[]): Promise<void> =>
  rnAmendCopy(rnWaitingMoney(client, account), 'rn_waiting_money', () => waiting, [])

/** A call that has ended or is gone would else be gone on with, once there is no signal. */
export const rnDropCall = (client: Client, account: string, call: string): Promise<void> =>
  rnAmendCopy(rnOpenCalls(client, account), 'rn_visits', open => open.filter(({ id }) => id !== call))

/** Whether a call is on file, or over. */
export const rnCallOnFile = (client: Client, call: string) => client.from('rn_visits').select('id').eq('id', call)

/** It was thrown away here: what another tab types on its sheet of it is for the next call, also without signal. */
export const rnKeepGone = (client: Client, call: string): Promise<void> =>
  rnAmendCopy(rnCallOnFile(client, call), 'rn_visits', () => [], [])

/** What a save has written is in the copies without a reading: the page may be left with it, or the signal gone. */
export async function rnKeepCall(client: Client, call: Row<'rn_visits'>, rows: VisitJob['rows']): Promise<void> {
  if (call.status !== 'open') return rnDropCall(client, call.account_id, call.id)
  await rnAmendCopy(rnOpenCalls(client, call.account_id), 'rn_visits', open => [
    call,
    ...open.filter(({ id }) => id !== call.id),
  ])
  await rnAmendCopy(
    rnCallLines(client, call.id).order('id', { ascending: true }).range(0, 999),
    'rn_visit_lines',
    known => rows.map(row => ({ ...known.find(({ id }) => id === row.id)!, ...(row as Row<'rn_visit_lines'>) })),
    [],
  )
}

const paperKey = (call: string) => `paper of ${call}`

type PaperLine = Pick<Insert<'rn_invoice_lines'>, 'invoice_id'>
interface KnownPaper {
  all: { id: string; invoice_total?: number | null }[]
  lines: PaperLine[]
}

/** What a call's paper was when it was read last. Nothing is decided by that, so it is no copy of a table's: it tells without signal what there is. */
export const rnPaperCopy = {
  keep: (call: string, paper: unknown) => rnReads.put(paperKey(call), { data: paper, count: null }),
  /**
   * After some was raised or has landed: the signal may be gone before anybody reads it. That tells little of each document, so of those that were
   * left as they are the rest stays known. `landed`: the lines of what has come from this device.
   */
  async follow(call: string, followed?: Followed | null, landed: PaperLine[] = []): Promise<void> {
    if (followed === undefined || followed?.refused) return
    const { all: known = [], lines = [] } = ((await rnPaperCopy.of(call)) as Partial<KnownPaper> | undefined) ?? {}
    const docs = followed?.docs ?? []
    const all = docs.map(doc => {
      const { invoice_total = null, ...before } = known.find(({ id }) => id === doc.id) ?? {}
      return { ...before, ...doc, line_count: doc.lines, invoice_total: doc.changes?.length ? null : invoice_total }
    })
    const isNew = ({ invoice_id }: PaperLine) => !lines.some(line => line.invoice_id === invoice_id)
    const stays = ({ invoice_id }: PaperLine) => docs.some(({ id, changes }) => id === invoice_id && !changes?.length)
    await rnPaperCopy.keep(call, { all, lines: [...lines, ...landed.filter(isNew)].filter(stays) })
  },
  of: async (call: string): Promise<unknown> => (await rnReads.get(paperKey(call)))?.v.data,
}

/** The same for a job that was held. With all of its paper handed over a call has ended. */
export async function rnKeepSent(client: Client, job: Job, answer: VisitSent | DocumentsSent): Promise<void> {
  if (job.kind === 'visit-save') {
    if (!('saved' in answer)) return
    await rnKeepCall(client, answer.saved, answer.rows)
    return rnPaperCopy.follow(answer.saved.id, answer.followed)
  }
  rnSoldSince.sent(job)
  const { account_id, visitId, docs = [] } = job.payload
  const lines = docs.flatMap(doc => doc.lines)
  await rnPaperCopy.follow(visitId, answer.followed, lines)
  // Its invoice was paid with some of it.
  if ('waiting' in answer && answer.waiting) await rnKeepWaiting(client, account_id, answer.waiting)
  if (docs.every(({ submit }) => submit)) await rnDropCall(client, account_id, visitId)
}
