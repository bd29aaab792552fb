// Which calls an account has open, and what the sheet of one is drawn from. Work that this device holds belongs to them: the server may never have seen it.
import { isLive, rnOpenCalls, rnOutbox, type CallLine, type HeldVisit } from '../../data/index.ts'
import { client, early } from '../../page/index.ts'
import { rnToday } from '../../session/index.ts'
import { draftOf, isOf } from '../draft.ts'
import { heldCounts, loadHeld, statusHere } from '../held/jobs.ts'
import { lastNoteOf, readHistory } from '../history.ts'
import { linesOf, linesOfJob } from '../lines.ts'
import { listed, readShelf } from '../list/load.ts'
import { readPaper } from '../paper/load.ts'
import { isPriced, readPricing } from '../pricing.ts'
import { readRequests } from '../requests/load.ts'
import { page, type Line, type Visit } from '../state.ts'
import { readLines } from './lines.ts'

export const readOpenVisits = (account: string) => rnOpenCalls(client, account)
const askOpenVisits = early((account: string) => Promise.resolve(readOpenVisits(account)))

/** After a save: the device's copy would else bring the older count back, once there is no signal. */
export const freshenCopy = (account: string, visit: string) =>
  Promise.all([readOpenVisits(account), readLines(visit), readPaper(visit)])

export interface OpenCall {
  visit: Visit & { id: string }
  held: HeldVisit | null
}

const headOf = ({ payload: { head } }: HeldVisit): OpenCall['visit'] => ({
  id: head.id,
  account_id: head.account_id,
  visit_date: head.visit_date,
  week_ending: head.week_ending ?? null,
  status: head.status ?? 'open',
  notes: head.notes ?? null,
  outcome: head.outcome ?? null,
  outcome_reason: head.outcome_reason ?? null,
  source: head.source ?? 'app',
  carried_by_rep: false,
  updated_at: head.updated_at ?? null,
  heard_until: head.heard_until ?? null,
  created_at: head.updated_at ?? null,
})

const newestFirst = ({ visit: a }: OpenCall, { visit: b }: OpenCall) =>
  b.visit_date.localeCompare(a.visit_date) ||
  new Date(b.created_at ?? 0).getTime() - new Date(a.created_at ?? 0).getTime()

interface OpenCalls {
  /** Newest first. */
  calls: OpenCall[]
  /** When the device's copy was made that told of them, or true where it does not say. */
  copyAt: number | true | null
  isLive: boolean
  /** Why the backend does not tell them, although it answers. */
  refused: string | null
}

/** What was typed today on a call that is over on this device alone is shown there once more. */
function isTypedOn(visit: OpenCall['visit']): boolean {
  const draft = draftOf(visit.account_id)
  return !!draft && isOf(draft, visit) && rnToday(draft.head.updated_at) === rnToday()
}

export async function openCalls(account: string): Promise<OpenCalls> {
  const [answer] = await Promise.all([askOpenVisits(account), loadHeld()])
  const calls = new Map<string, OpenCall>((answer.data ?? []).map(visit => [visit.id, { visit, held: null }]))
  for (const job of heldCounts(account)) {
    const visit = headOf(job)
    const known = calls.get(visit.id)
    calls.set(visit.id, {
      visit: {
        ...visit,
        ...(known && {
          created_at: known.visit.created_at,
          carried_by_rep: known.visit.carried_by_rep,
          merged: known.visit.merged,
        }),
      },
      held: job,
    })
  }
  for (const [id, { visit }] of calls) if (statusHere(visit) !== 'open' && !isTypedOn(visit)) calls.delete(id)
  const isCopy = answer.statusText === 'cached' && !!answer.data?.length
  return {
    calls: [...calls.values()].sort(newestFirst),
    copyAt: isCopy ? ((answer as { cachedAt?: number }).cachedAt ?? true) : null,
    isLive: isLive(answer),
    refused: answer.status ? (answer.error?.message ?? null) : null,
  }
}

/** Whichever call is open: its lines are laid onto the store's shelf as it is by now. */
const readStore = early((account: string) =>
  Promise.all([readShelf(account), isPriced(account) ? null : readPricing(account)]),
)

/** All that the sheet of a call is drawn from leaves at once, the longest answers first: a browser asks for six at a time. */
export const readSheet = early(async (account: string, call: string | null) => {
  const [[unshelved, pricing], lines, history, paper, requests, note] = await Promise.all([
    readStore(account),
    call ? readLines(call) : null,
    listed.then(() => readHistory(account, call)),
    readPaper(call),
    readRequests(account, call),
    lastNoteOf(account, call),
  ])
  return { lines, paper, requests, note, history, pricing, unshelved }
})

/** The sheet of the store that the address names is read beside the list. */
export async function beginSheet(account: string): Promise<void> {
  askOpenVisits.begin(account)
  const asked = askOpenVisits.begun()
  // Work that leaves the device just now would be missing in these answers, and here by the time that the sheet is drawn.
  if (await rnOutbox.count()) return askOpenVisits.forget()
  readStore.begin(account)
  const open = await asked
  if (open?.data) readSheet.begin(account, open.data[0]?.id ?? null)
}

interface CallLines {
  lines: Line[]
  /** Of two lines of one part the one that gives way: it goes with the next save. */
  spare: CallLine[]
}

/** The call's lines on the store's shelf, as they were read, or as this device holds them. */
export function linesOfCall({ visit, held }: OpenCall, rows: CallLine[]): CallLines {
  if (held) return { lines: linesOfJob(visit.account_id, held.payload), spare: [] }
  const lines = linesOf(page.SHELVES.get(visit.account_id) ?? [], rows)
  const shown = new Set(lines.map(({ id }) => id))
  return { lines, spare: rows.filter(({ id }) => !shown.has(id)) }
}
