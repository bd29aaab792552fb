// Imports a store's past calls from workbooks, each call only once.
import { batches, isLive, NO_SIGNAL, rnFetchAll, type Insert } from '../../data/index.ts'
import { client, refusal } from '../../page/index.ts'
import { grouped, idFor } from '../../theme/index.ts'
import { addCounts, type CardVisit } from '../../workbook-reader/runsheet/visits.ts'
import { keyOf, resolveProduct } from '../shelf/lines.ts'
import { accountWith, page } from '../state.ts'

export interface Imported {
  /** How many calls were new. */
  added: number
  /** How many calls on file lacked something that the workbook has, and have it now. */
  repaired: number
  /** How many calls were on file already, and stay as they were. */
  skipped: number
  /** How many lines were written. */
  lines: number
  /** Why the import failed; missing if it has worked. */
  error?: string
}

/** The day of a call, and the week that it is booked for. */
type CallDates = Pick<CardVisit, 'visit_date' | 'week_ending'>

/** What tells a store's calls apart. The date alone doesn't: one day may have two calls, one of them booked for a later week. */
const visitKey = ({ visit_date, week_ending }: CallDates): string => `${visit_date}|${week_ending ?? ''}`

/** Whether two calls may be the same. Either may lack its week. */
const mayBeSame = (one: CallDates, other: CallDates): boolean =>
  one.visit_date === other.visit_date &&
  (!one.week_ending || !other.week_ending || one.week_ending === other.week_ending)

/**
 * A workbook may have several calls for one date and week, because the store was counted in several places. Joins them into one call, and adds up
 * their counts.
 */
export function joinSameCalls(visits: CardVisit[]): CardVisit[] {
  const callsByKey = new Map<string, CardVisit>()
  for (const visit of visits) {
    const call = callsByKey.get(visitKey(visit))
    if (!call) {
      callsByKey.set(visitKey(visit), structuredClone(visit))
      continue
    }
    for (const line of visit.lines) {
      const same = call.lines.find(({ part_no }) => keyOf(part_no) === keyOf(line.part_no))
      if (same) addCounts(same, line)
      else call.lines.push({ ...line, sort: call.lines.length })
    }
  }
  return [...callsByKey.values()]
}

/** A part on a call: how many were counted on the shelf, and how many were ordered. */
type Line = Pick<CardVisit['lines'][0], 'part_no' | 'counted' | 'ordered'>

/** A call that the database has. `source`: `import` if a workbook has brought it. */
interface CallOnFile extends CallDates {
  id: string
  source: string
  lines: Line[]
}

/** The lines and figures that a call on file lacks: at an earlier import, the workbook's cells could not be read. What is on file stays. */
export function missingLines(linesOnFile: Line[], lines: CardVisit['lines']): CardVisit['lines'] {
  const lineByPart = new Map(linesOnFile.map(line => [keyOf(line.part_no), line]))
  return lines.flatMap(line => {
    const same = lineByPart.get(keyOf(line.part_no))
    if (!same) return line
    const [counted, ordered] = [same.counted ?? line.counted, same.ordered ?? line.ordered]
    if (counted === same.counted && ordered === same.ordered) return []
    const filled = { ...line, part_no: same.part_no, counted: null, ordered: null, suggested: null }
    addCounts(filled, { counted, ordered })
    return filled
  })
}

/**
 * For each call of a workbook, finds the same calls on file: those with its date and week. If there are none, the date is enough where either of the
 * two has no week. Each call on file is found for one call of the workbook only.
 */
export function callsOnFile<C extends CallDates, V extends CallDates>(calls: C[], onFile: V[]): Map<C, V[]> {
  const found = new Map(calls.map(call => [call, onFile.filter(visit => visitKey(visit) === visitKey(call))]))
  const taken = new Set([...found.values()].flat())
  for (const [call, exact] of found) {
    if (exact.length) continue
    const same = onFile.filter(visit => !taken.has(visit) && mayBeSame(visit, call))
    for (const visit of same) taken.add(visit)
    found.set(call, same)
  }
  return found
}

/** Reads all calls that the database has of an account, with their lines. */
async function readOnFile(account: string): Promise<CallOnFile[] | { error: string }> {
  const visitsAnswer = await rnFetchAll(() =>
    client.from('rn_visits').select('id, visit_date, week_ending, source').eq('account_id', account),
  )
  if (!isLive(visitsAnswer)) return { error: visitsAnswer.error?.message ?? NO_SIGNAL }
  const visitIds = visitsAnswer.data.map(({ id }) => id)
  const allLines: (Line & { visit_id: string })[] = []
  for (const some of batches(visitIds)) {
    const lines = await rnFetchAll(() =>
      client.from('rn_visit_lines').select('id, visit_id, part_no, counted, ordered').in('visit_id', some),
    )
    if (!isLive(lines)) return { error: lines.error?.message ?? NO_SIGNAL }
    allLines.push(...lines.data)
  }
  const byVisit = grouped(allLines, ({ visit_id }) => visit_id)
  return visitsAnswer.data.map(visit => ({ ...visit, lines: byVisit.get(visit.id) ?? [] }))
}

/** A call from a workbook, with the id that it has or gets in the database. */
type CallWithId = CardVisit & { id: string }

/** The rows to write for the lines of a call. */
const linesOf = ({ id: visit_id, lines }: CallWithId): Insert<'rn_visit_lines'>[] =>
  lines.map(line => ({
    ...line,
    visit_id,
    distributor_id: page.ME!.distributor_id!,
    product_id: resolveProduct(line.part_no)?.id ?? null,
  }))

/** Divides the lines into requests of about 400. A call is never divided: if its second half failed, it would pass for complete. */
export function intoRequests<Line>(calls: Line[][]): Line[][] {
  const requests: Line[][] = []
  for (const lines of calls) {
    const last = requests.at(-1)
    if (last && last.length + lines.length <= 400) last.push(...lines)
    else requests.push([...lines])
  }
  return requests
}

const callRow = (account_id: string, { id, visit_date, week_ending }: CallWithId): Insert<'rn_visits'> => ({
  id,
  account_id,
  distributor_id: page.ME!.distributor_id!,
  // Workbooks name no territory, so past calls get the store's present one.
  territory_id: accountWith(account_id)?.territory_id ?? page.TERR?.id ?? null,
  visit_date,
  week_ending,
  source: 'import',
  status: 'complete',
  notes: 'imported from the runsheet',
})

/**
 * Writes calls with their lines: new ones (`fresh`), those that are on file without any line (`refilled`), and those of an earlier import that lacked
 * some lines or figures (`corrected`). Returns why that failed, or null.
 */
async function writeCalls(
  account: string,
  fresh: CallWithId[],
  refilled: CallWithId[],
  corrected: CallWithId[],
): Promise<string | null> {
  const rows = fresh.map(call => callRow(account, call))
  const newCalls = rows.length
    ? await client.from('rn_visits').upsert(rows, { ignoreDuplicates: true }).select('id')
    : { data: [], error: null }
  let why = refusal(newCalls, 0)
  // Somebody may import the same workbook at this moment. Both write the same ids, so each call and line is saved once.
  for (const [calls, ignoreDuplicates] of [
    [[...fresh, ...refilled], true],
    [corrected, false],
  ] as const) {
    for (const some of intoRequests(calls.map(linesOf))) {
      const lines = client.from('rn_visit_lines')
      // oxlint-disable-next-line fieldhand/one-way -- completes calls of an earlier import
      why ??= refusal(await lines.upsert(some, { onConflict: 'visit_id,part_no', ignoreDuplicates }), 0)
    }
  }
  // After a failure, the calls that this import has just made are deleted again. Those that somebody else's import has made meanwhile stay.
  const own = why === null ? [] : (newCalls.data ?? []).map(({ id }) => id)
  // oxlint-disable-next-line fieldhand/one-way -- takes back what this import has just made
  for (const some of batches(own)) await client.from('rn_visits').delete().in('id', some)
  return why
}

/** Imports past calls. It never throws: `error` in the answer says what failed. */
export async function importVisits(account: string, visits: CardVisit[]): Promise<Imported> {
  const calls = joinSameCalls(visits).map(call => ({ ...call, id: idFor(`${account} ${visitKey(call)}`) }))
  const nothingImported: Imported = { added: 0, repaired: 0, skipped: 0, lines: 0 }
  const onFile = await readOnFile(account)
  if ('error' in onFile) return { ...nothingImported, error: onFile.error }

  const onFileByCall = callsOnFile(calls, onFile)
  // Calls that are on file without any line.
  const refilled = [...onFileByCall].flatMap(([call, same]) =>
    same.length && !same.some(({ lines }) => lines.length) ? { ...call, id: same[0]!.id } : [],
  )
  // Only imported calls are corrected: one that somebody counted here is complete.
  const corrected = [...onFileByCall].flatMap(([call, same]) => {
    const known = same.flatMap(({ lines }) => lines)
    const lines = known.length && same[0]!.source === 'import' ? missingLines(known, call.lines) : []
    return lines.length ? { ...call, id: same[0]!.id, lines } : []
  })
  // A call whose date was corrected after an earlier import still has its old id, and isn't imported again.
  const fresh = calls.filter(call => !onFileByCall.get(call)!.length && !onFile.some(({ id }) => id === call.id))
  const error = await writeCalls(account, fresh, refilled, corrected)
  if (error !== null) return { ...nothingImported, error }
  const written = [...fresh, ...refilled, ...corrected]
  return {
    added: fresh.length,
    repaired: refilled.length + corrected.length,
    skipped: calls.length - written.length,
    lines: written.reduce((sum, { lines }) => sum + lines.length, 0),
  }
}
