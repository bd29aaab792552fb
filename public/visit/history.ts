// Reads a store's past calls: what each of them counted and ordered, and the last note.
import { batches, NO_SIGNAL, rnFetchAll, type Row } from '../data/index.ts'
import { client } from '../page/index.ts'
import { $, assign, device } from '../theme/index.ts'
import { readLines } from './call/lines.ts'
import { keyOf, loadCanon } from './catalogue.ts'
import { mdOf } from './figures.ts'
import { accountWith, HISTORY_STEP, page, type PastVisit } from './state.ts'

/** What is read of each past call. */
const columns = 'id, account_id, visit_date, week_ending, status, updated_at, unread'

type VisitLine = Pick<Row<'rn_visit_lines'>, 'visit_id' | 'part_no' | 'counted' | 'ordered' | 'delivered'>

/** What was read of a store's past calls. */
interface History {
  /** The past calls that were read, newest first. */
  past: PastVisit[]
  /** How many past calls the store has, including those that weren't read. */
  total: number
  /** By the part's key (`keyOf`), one entry for each past call, newest first: what it counted, and what the store got of its order (`ordered`). */
  byPart: typeof page.HISTORY
  /** False when there was no signal and no copy on the device. */
  isAnswered: boolean
}

/** How many calls a store has in all. `visits`: those that are known, maybe only the latest. */
export const totalOf = (visits: PastVisit[]): number => visits[0]?.calls ?? visits.length

/** A store's calls, newest first. The Visits list has read the latest ones; `all` reads the rest, too. */
export async function visitsOf(account: string, all = page.HISTORY_DEPTH > HISTORY_STEP): Promise<PastVisit[]> {
  const isListed = page.VISITS_LOADED && !!accountWith(account)
  const known = (isListed && page.VISITS_BY.get(account)) || []
  if (isListed && (!all || known.length === totalOf(known))) return known
  const { data, error } = await rnFetchAll(() =>
    client.from('rn_visits').select(columns).eq('account_id', account).order('visit_date', { ascending: false }),
  )
  if (error) return known
  if (isListed) page.VISITS_BY.set(account, data)
  return data
}

/** Adds two figures of which either may be missing. Null if both are. */
const addUp = (one: number | null, other: number | null): number | null =>
  one === null || other === null ? (one ?? other) : one + other

/**
 * Reads the past calls that show beside the lines of a sheet, without the sheet's own call (`except`). `warm.ts` sends the same requests ahead, so
 * that the device's copy can answer them without signal.
 */
export async function readHistory(account: string, except: string | null): Promise<History> {
  const all = await visitsOf(account)
  const others = all.filter(({ id }) => id !== except)
  // If the store has two open calls, the sheet of each shows the other among the past calls. The other's lines are read by a request of their own,
  // the same as on its own sheet. So the device's copy can answer all requests of both sheets.
  const open = others.find(({ status }) => status === 'open')
  // The past calls, in groups that are read with one request each.
  const steps = batches(others.filter(visit => visit !== open).slice(0, page.HISTORY_DEPTH), HISTORY_STEP)
  const openLines = open && readLines(open.id)
  // The calls are read in steps: when the rep wants to see more past calls or fewer, the first requests stay the same, and the device has copies of
  // their answers.
  const answers = await Promise.all(
    steps.map(some =>
      rnFetchAll(() =>
        client
          .from('rn_visit_lines')
          .select('visit_id, part_no, counted, ordered, delivered')
          .in(
            'visit_id',
            some.map(({ id }) => id),
          ),
      ),
    ),
  )
  // If one request fails, all older calls are left out, too: otherwise some would be missing between those that show.
  const failed = answers.findIndex(({ error }) => error)
  const readSteps: { data: VisitLine[] }[] = answers.slice(0, failed < 0 ? undefined : failed)
  // The calls whose lines were read.
  const shown = new Set(steps.slice(0, readSteps.length).flat())
  // `keyOf` needs the catalogue.
  const [lines] = await Promise.all([openLines, loadCanon()])
  if (lines && !lines.error) {
    readSteps.push(lines)
    shown.add(open!)
  }
  const past = others.filter(visit => shown.has(visit)).slice(0, page.HISTORY_DEPTH)
  const byPart: History['byPart'] = new Map()
  // The place of each call in `past`, by the call's id.
  const placeById = new Map(past.map(({ id }, i) => [id, i]))
  for (const { visit_id, part_no, counted, ordered, delivered } of readSteps.flatMap(({ data }) => data)) {
    const place = placeById.get(visit_id)
    if (place === undefined) continue
    const key = keyOf(part_no)
    // What each past call counted of the part, and what the store got of the order; null for a call without the part.
    const slots = byPart.get(key) ?? past.map(() => null)
    const slot = (slots[place] ??= { counted: null, ordered: null })
    // A call may list one part under two spellings: both lines are added up.
    slot.counted = addUp(slot.counted, counted)
    // What the store got: `delivered` is set only if that differs from the order.
    slot.ordered = addUp(slot.ordered, delivered ?? ordered)
    byPart.set(key, slots)
  }
  return {
    past,
    total: totalOf(all) - (all.length - others.length),
    byPart,
    isAnswered: answers.every(({ error }) => error?.message !== NO_SIGNAL),
  }
}

/** Puts a store's past calls onto `page`. */
export const keepHistory = ({ past, total, byPart }: History): void =>
  void assign(page, { PAST: past, HISTORY_TOTAL: total, HISTORY: byPart })

/** The number of the latest request for past calls. Answers to earlier ones are ignored. */
let lastRequest = 0

/** Shows more past calls, or fewer, by `step`. Answers false when they could not be read: then the columns stay as they were. */
export async function showMoreHistory(step: number): Promise<boolean> {
  const { ACCOUNT, VISIT, HISTORY_DEPTH } = page
  const request = ++lastRequest
  page.HISTORY_DEPTH = Math.max(HISTORY_STEP, HISTORY_DEPTH + step)
  // A new call that was saved since it was opened has an id now, and must not show as a past call.
  const history = await readHistory(ACCOUNT!.id, VISIT?.id ?? null)
  // Meanwhile the rep may have opened another call, or asked for more past calls: then this answer isn't shown.
  if (lastRequest !== request || page.VISIT !== VISIT) return true
  const isIncomplete = !history.past.length || history.past.length < Math.min(page.HISTORY_DEPTH, history.total)
  if (isIncomplete) page.HISTORY_DEPTH = HISTORY_DEPTH
  if (!isIncomplete || history.past.length >= page.PAST.length) keepHistory(history)
  if (isIncomplete) return false
  device.write('rn.historyDepth', String(page.HISTORY_DEPTH))
  return true
}

/** How the notes begin that an import has written. */
const importNote = 'imported from the runsheet'

/** The note on a call. `id`: the call's. */
interface Note {
  id: string
  visit_date: string
  notes: string | null
}

/** The last note on the store's other calls, because reps mostly write it for the next call. Notes by an import are left out. */
export async function lastNoteOf(account: string, except: string | null): Promise<Note | null> {
  const { data } = await client
    .from('rn_visits')
    .select('id, visit_date, notes')
    .eq('account_id', account)
    .not('notes', 'is', null)
    .not('notes', 'ilike', `${importNote}%`)
    .order('visit_date', { ascending: false })
    .order('updated_at', { ascending: false })
    .limit(3)
  return (
    data?.find(
      ({ id, notes }) => id !== except && notes?.trim() && !notes.trim().toLowerCase().startsWith(importNote),
    ) ?? null
  )
}

/** Shows above the sheet the last note on the store's other calls. */
export function paintLastNote(note: Note | null): void {
  $('lastNote').hidden = !note || page.READONLY
  $('lastNoteHead').textContent = note ? `Note from the ${mdOf(note.visit_date)} call` : ''
  $('lastNoteText').textContent = note?.notes?.trim() ?? ''
}
