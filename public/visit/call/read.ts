// Reads which calls a store has open, and all that the sheet of one is drawn from. That includes work that is held on this device: the server may not
// know of it.
import { isLive, rnOpenCalls, rnOutbox, typedOf, type CallLine, type HeldVisit } from '../../data/index.ts'
import { client, early } from '../../page/index.ts'
import { rnToday } from '../../session/index.ts'
import { draftOf, isDraftOf } from '../draft.ts'
import { heldCounts, loadHeld, statusHere } from '../held/jobs.ts'
import { lastNoteOf, readHistory } from '../history.ts'
import { linesOf, linesOfJob } from '../lines.ts'
import { readShelf, storesRead } from '../list/load.ts'
import { readPaper } from '../paper/load.ts'
import { isPriced, readPricing } from '../pricing.ts'
import { readRequests } from '../requests/load.ts'
import { page, type Line, type Visit } from '../state.ts'
import { readLines } from './lines.ts'

/** Reads a store's open calls. `account`: the store's id. */
export const readOpenVisits = (account: string) => rnOpenCalls(client, account)
/** Reads a store's open calls. If the page has sent the request ahead (`beginSheet`), that answer is used. */
const askOpenVisits = early((account: string) => Promise.resolve(readOpenVisits(account)))

/** Reads a call again for the device's copy, after a save. Without signal, an older copy would bring back the older count. */
export const renewCopy = (account: string, visit: string) =>
  Promise.all([readOpenVisits(account), readLines(visit), readPaper(visit)])

/** An open call of a store. `held`: the save of it that waits on this device, or null. */
export interface OpenCall {
  visit: Visit & { id: string }
  held: HeldVisit | null
}

/** A held call in the form in which the server would answer it. */
const headOf = ({ payload: { head } }: HeldVisit): OpenCall['visit'] => ({
  id: head.id,
  account_id: head.account_id,
  ...typedOf(head),
  status: head.status ?? 'open',
  outcome: head.outcome ?? null,
  outcome_reason: head.outcome_reason ?? null,
  visited_by: head.visited_by ?? null,
  source: head.source ?? 'app',
  carried_by_rep: false,
  updated_at: head.updated_at ?? null,
  heard_until: head.heard_until ?? null,
  created_at: head.updated_at ?? null,
})

const newestFirst = ({ visit: a }: OpenCall, { visit: b }: OpenCall) =>
  b.visit_date.localeCompare(a.visit_date) ||
  new Date(b.created_at ?? 0).getTime() - new Date(a.created_at ?? 0).getTime()

/** The open calls of one store. */
interface OpenCalls {
  /** The open calls, newest first. */
  calls: OpenCall[]
  /** If the calls come from the device's copy: when that was made, or true if that isn't known. Else null, also if the copy has no calls. */
  copiedAt: number | true | null
  /** The server has answered, and not the device's copy. */
  isLive: boolean
  /** Why the server refused to list the calls; null when it didn't. */
  refused: string | null
}

/**
 * Whether the rep has typed on a call today and not saved it. Such a call opens even if it was finished on this device, so that the typed figures
 * come back.
 */
function isTypedOn(visit: OpenCall['visit']): boolean {
  const draft = draftOf(visit.account_id)
  return !!draft && isDraftOf(draft, visit) && rnToday(draft.head.updated_at) === rnToday()
}

/** Finds a store's open calls: those on the server, and those that are held on this device. */
export async function findOpenCalls(account: string): Promise<OpenCalls> {
  const [answer] = await Promise.all([askOpenVisits(account), loadHeld()])
  // The store's open calls, by their ids.
  const calls = new Map<string, OpenCall>((answer.data ?? []).map(visit => [visit.id, { visit, held: null }]))
  for (const job of heldCounts(account)) {
    const visit = headOf(job)
    // The held call as the server has it; undefined if the server doesn't know it.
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
    copiedAt: isCopy ? ((answer as { cachedAt?: number }).cachedAt ?? true) : null,
    isLive: isLive(answer),
    refused: answer.status ? (answer.error?.message ?? null) : null,
  }
}

/** What the sheet of any call at a store needs: the shelf and the prices. */
const readStore = early((account: string) =>
  Promise.all([readShelf(account), isPriced(account) ? null : readPricing(account)]),
)

/** Reads all that a call's sheet is drawn from. The slowest requests come first, because a browser sends only six at a time. */
export const readSheet = early(async (account: string, call: string | null) => {
  // `whyNoShelf`: why the shelf isn't known, or null. `pricing`: null if the store's prices are on `page` already.
  const [[whyNoShelf, pricing], lines, history, paper, requests, note] = await Promise.all([
    readStore(account),
    call ? readLines(call) : null,
    storesRead.then(() => readHistory(account, call)),
    readPaper(call),
    readRequests(account, call),
    lastNoteOf(account, call),
  ])
  return { lines, paper, requests, note, history, pricing, whyNoShelf }
})

/** Begins to read the sheet of the store that the page's address names, while the Visits list is being read. */
export async function beginSheet(account: string): Promise<void> {
  askOpenVisits.begin(account)
  const asked = askOpenVisits.begun()
  // If work is held here, it may be sent while the store's open calls are being read. It would then be missing both in the answer and on the device,
  // so the answer isn't used.
  if (await rnOutbox.count()) return askOpenVisits.forget()
  readStore.begin(account)
  const open = await asked
  if (open?.data) readSheet.begin(account, open.data[0]?.id ?? null)
}

/** The lines of a call's sheet, and saved lines that have no place on it. */
interface CallLines {
  lines: Line[]
  /** Saved lines that the sheet doesn't show, because their part has another line. The next save deletes them. */
  unshown: CallLine[]
}

/** The lines of a call's sheet, from `rows` as they were read, or from the save that is held on this device. */
export function linesOfCall({ visit, held }: OpenCall, rows: CallLine[]): CallLines {
  if (held) return { lines: linesOfJob(visit.account_id, held.payload), unshown: [] }
  const lines = linesOf(page.SHELVES.get(visit.account_id) ?? [], rows)
  const shown = new Set(lines.map(({ id }) => id))
  return { lines, unshown: rows.filter(({ id }) => !shown.has(id)) }
}
