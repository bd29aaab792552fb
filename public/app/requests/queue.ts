// Reads what reps have requested, special orders and time off for instance: what waits for a decision, and what was decided lately.
import { isLive, rnFetchAll, type ReadResult, type Row } from '../../data/index.ts'
import { client, newest, tell } from '../../page/index.ts'
import { rnLoading } from '../../theme/index.ts'
import type { HomeCard } from '../card.ts'
import { changed, page, whenChanged } from '../state.ts'
import { REQ_CAP, REQ_KIND, REQ_TABLE, type Kind, type Request } from './words.ts'

type ReadError = ReadResult['error']

/** The requests as they were read last. A reading that fails leaves them as they are. */
export const queue = {
  /** Requests of all kinds that wait for a decision, as the view `rn_open_requests` has them. */
  waiting: [] as Row<'rn_open_requests'>[],
  /** The latest requests of each kind, waiting or decided, as their own table has them. */
  byKind: new Map<Kind, Request[]>(),
  /** Names of people whose login was deleted, by its id. */
  gone: {} as Record<string, string>,
  /** The error, if the requests that wait for a decision could not be read last time. */
  waitingUnread: null as ReadError,
  /** The error, if the latest requests of some kind, waiting or decided (`byKind`), could not be read last time. */
  decidedUnread: null as ReadError,
}

/** By name, whether the signed-in person has each right that approvals need. Rights that the server has not answered for are missing. */
const mayApprove = new Map<string, boolean>()
const capabilities = [...new Set(Object.values(REQ_CAP))]

export const isKind = (kind: string | null | undefined): kind is Kind => !!kind && Object.hasOwn(REQ_KIND, kind)
export const mayDecide = (kind: string | null): boolean => isKind(kind) && !!mayApprove.get(REQ_CAP[kind])
/** Whether this login may decide no request of any kind. False until the server has answered for all kinds. */
export const mayDecideNothing = (): boolean =>
  mayApprove.size === capabilities.length && ![...mayApprove.values()].includes(true)

/** Asks the server which capabilities the signed-in person has. Those without an answer count as missing, and are asked for again later. */
const askCapabilities = () =>
  Promise.all(
    capabilities
      .filter(cap => !mayApprove.has(cap))
      .map(async cap => {
        const { data, error } = await client.rpc('rn_can', { cap }, { get: true })
        if (!error) mayApprove.set(cap, data === true)
      }),
  )

/** The table of one kind of request. All kinds are read and decided in the same way, so one table's type does for all. */
export const tableOf = (kind: Kind) => client.from(REQ_TABLE[kind] as 'rn_time_off')

async function readKind(kind: Kind) {
  const read = await tableOf(kind).select('*').order('updated_at', { ascending: false }).limit(200)
  return { ...read, kind, rows: read.data?.map(row => ({ ...row, kind }) as unknown as Request) }
}

const readQueue = () =>
  Promise.all([
    rnFetchAll(() => client.from('rn_open_requests').select('*'), ['requested_at', 'id']),
    Promise.all((Object.keys(REQ_KIND) as Kind[]).map(readKind)),
    client.rpc('rn_gone_names', {}, { get: true }),
    askCapabilities(),
  ])

/** Whether a decision on a request got no answer, so that nobody knows yet if it was saved. */
let isOutcomeUnknown = false

/** Reads all requests again. The message about the last decision stays, because it may show a new login's password. */
const readAgain = newest(readQueue, async ([open, kinds, gone]) => {
  if (gone.data) queue.gone = gone.data as Record<string, string>
  if (!open.error) {
    queue.waiting = open.data
    page.WAITING = open.data.length
    countRequests.outdate()
  }
  for (const { kind, rows } of kinds) if (rows) queue.byKind.set(kind, rows)
  queue.waitingUnread = open.error
  queue.decidedUnread = kinds.find(({ error }) => error)?.error ?? null
  const isRead = [open, ...kinds].every(isLive)
  if (isOutcomeUnknown && isRead) tell('reqMsg', '')
  if (isRead) isOutcomeUnknown = false
  await changed('requests', 'waiting')
  return isRead
})

/** Reads the requests again, and clears the message about the last decision. */
export function loadRequests(): Promise<void> {
  isOutcomeUnknown = false
  tell('reqMsg', '')
  return readAgain()
}

/** For a decision without an answer: reads the requests as soon as there is signal, which shows what became of it. */
export function readWithSignal(): void {
  isOutcomeUnknown = true
  readAgain.later()
}

const readCount = async () => client.from('rn_open_requests').select('*', { count: 'exact', head: true })

/** Counts the requests that wait, for the tile on the distributor's Home. */
const countRequests = newest(readCount, async answer => {
  if (!answer.error) page.WAITING = answer.count ?? 0
  await changed('waiting')
  return isLive(answer)
})

/** Reads the requests when their view opens. Before that, they are only counted. */
export const requestQueue: HomeCard = {
  view: 'orgreq',
  load: loadRequests,
  wire() {
    whenChanged(['distributor'], () => {
      rnLoading(true)
      void countRequests().finally(() => rnLoading(false))
    })
  },
}
