// The queries for a store's open calls, for a call's lines, and for money that a store paid on documents that are void now. Every page uses these,
// because the device finds its copy of an answer only by the very same request.
import { rnAmendCopy, rnReads } from './device.ts'
import type { Job } from './outbox.ts'
import { pageOf } from './paged.ts'
import type { Followed } from './raise.ts'
import type { DocumentsSent, VisitJob, VisitSent } from './replay.ts'
import { rnSoldSince } from './sold.ts'
import type { Client, Insert, Row } from './types.ts'

/** A condition for `or`: leaves out calls that the database has opened for arrived goods, and that nobody has begun. */
export const RN_BEGUN = 'visited_by.not.is.null,source.neq.app'

/** The open calls of a store, latest first. `account`: the id of the store. */
export const rnOpenCalls = (client: Client, account: string) =>
  client
    .from('rn_visits')
    .select('*')
    .eq('account_id', account)
    .eq('status', 'open')
    .order('visit_date', { ascending: false })
    .order('created_at', { ascending: false })

/**
 * The lines of a call, each with the call's own `updated_at`: it tells whether the lines are from the same save as the call, which another request
 * reads.
 */
export const rnCallLines = (client: Client, call: string) =>
  client.from('rn_visit_lines').select('*, rn_visits (updated_at)').eq('visit_id', call).order('sort')

/** Money that was taken on a document which is void now. It pays the store's next invoice first. */
export const rnWaitingMoney = (client: Client, account: string) =>
  client.from('rn_waiting_money').select('*').eq('account_id', account).order('created_at')

/** Updates the device's copy of money that was taken on void documents: it pays the store's next invoice, which may be signed without signal. */
export const rnKeepWaitingMoney = (
  client: Client,
  account: string,
  waiting: Row<'rn_waiting_money'>[],
): Promise<void> => rnAmendCopy(rnWaitingMoney(client, account), 'rn_waiting_money', () => waiting, [])

/**
 * Takes a call that is complete or deleted out of the device's copy of the store's open calls. Otherwise a rep without signal could go on with it.
 */
export const rnDropCall = (client: Client, account: string, call: string): Promise<void> =>
  rnAmendCopy(rnOpenCalls(client, account), 'rn_visits', open => open.filter(({ id }) => id !== call))

/** Finds a call that is on file, whatever its status. */
export const rnCallOnFile = (client: Client, call: string) => client.from('rn_visits').select('id').eq('id', call)

/** Notes on the device that a call was discarded. What another tab still types on its count sheet then goes into a new call, also without signal. */
export const rnKeepDiscarded = (client: Client, call: string): Promise<void> =>
  rnAmendCopy(rnCallOnFile(client, call), 'rn_visits', () => [], [])

/**
 * Updates the device's copies by a saved call without reading it again: the page may be left, or the signal lost, before an answer comes. A call that
 * is no longer open is taken out of them.
 */
export async function rnKeepCall(client: Client, call: Row<'rn_visits'>, rows: VisitJob['rows']): Promise<void> {
  if (call.status !== 'open') return rnDropCall(client, call.account_id, call.id)
  await rnAmendCopy(rnOpenCalls(client, call.account_id), 'rn_visits', open => [
    call,
    ...open.filter(({ id }) => id !== call.id),
  ])
  await rnAmendCopy(
    pageOf(rnCallLines(client, call.id)),
    'rn_visit_lines',
    known => rows.map(row => ({ ...known.find(({ id }) => id === row.id)!, ...(row as Row<'rn_visit_lines'>) })),
    [],
  )
}

/** The key under which the device keeps a call's paper. `call`: the id of the call. */
const paperKey = (call: string) => `paper of ${call}`

/** The line of a document. Here it only matters which document it belongs to (`invoice_id`). */
type PaperLine = Pick<Insert<'rn_invoice_lines'>, 'invoice_id'>
/** A call's paper as the device keeps it. */
interface KnownPaper {
  /** The call's documents, and their lines. `invoice_total` is null after a change, until the paper is read again. */
  all: { id: string; invoice_total?: number | null }[]
  lines: PaperLine[]
}

/** A call's paper as it was last read, to show without signal. Pages only show this copy, and decide nothing by it. */
export const rnPaperCopy = {
  keep: (call: string, paper: unknown) => rnReads.put(paperKey(call), { data: paper, count: null }),
  /**
   * Updates the device's copy of a call's paper after paper was made, or held paper has landed: the signal may be lost before the paper is read
   * again. `followed`: what the answer says of the call's documents, a few fields of each. The copy keeps the other fields, but drops the total and
   * the lines of a document that has changed. `landed`: the lines of the documents that this device has just sent.
   */
  async follow(call: string, followed?: Followed | null, landed: PaperLine[] = []): Promise<void> {
    if (followed === undefined || followed?.refused) return
    /** The documents in the device's copy, and their lines. */
    const { all: known = [], lines = [] } = ((await rnPaperCopy.of(call)) as Partial<KnownPaper> | undefined) ?? {}
    /** The call's documents as they are now. */
    const currentDocs = followed?.docs ?? []
    const all = currentDocs.map(doc => {
      const { invoice_total = null, ...before } = known.find(({ id }) => id === doc.id) ?? {}
      return { ...before, ...doc, line_count: doc.lines, invoice_total: doc.changes?.length ? null : invoice_total }
    })
    /** Whether the device's copy has no line yet of the document that this line belongs to. */
    const isNew = ({ invoice_id }: PaperLine) => !lines.some(line => line.invoice_id === invoice_id)
    /** Whether the line's document still exists and has kept its lines. */
    const stays = ({ invoice_id }: PaperLine) =>
      currentDocs.some(({ id, changes }) => id === invoice_id && !changes?.length)
    await rnPaperCopy.keep(call, { all, lines: [...lines, ...landed.filter(isNew)].filter(stays) })
  },
  of: async (call: string): Promise<unknown> => (await rnReads.get(paperKey(call)))?.v.data,
}

/** Updates the device's copies after a held job was sent. A call whose paper is all handed over is complete, and no longer one of the open calls. */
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
  // Money that the store paid on void documents may have paid the invoice, so the device's copy of that money is updated, too.
  if ('waiting' in answer && answer.waiting) await rnKeepWaitingMoney(client, account_id, answer.waiting)
  if (docs.every(({ submit }) => submit)) await rnDropCall(client, account_id, visitId)
}
