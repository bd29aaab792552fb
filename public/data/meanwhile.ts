// A call that was worked on in two places at once: in two tabs, or on two devices. Each save carries what its own sheet changed.
import { rnTrueNow } from './clock.ts'
import { inDoubt, possible } from './known.ts'
import { emptied, fillUp, isWritten, toldAs, type Figure } from './line.ts'
import type { VisitJob } from './replay.ts'

/**
 * The moment of a save that follows this one: now, unless another device's clock is ahead. Two tabs may follow the same one at once, and a
 * save that bears the moment of one on file passes for that one: so it is told to the microsecond, which no clock here knows.
 */
export function momentAfter(saved: string | null | undefined, now = rnTrueNow()): string {
  const some = () => Math.floor(Math.random() * 1000)
  const moment = new Date(Math.max(now, saved ? Date.parse(saved) + 1 + some() : 0))
  return moment.toISOString().replace('Z', `${String(some()).padStart(3, '0')}Z`)
}

/** When the latest of these rows was saved. */
export const latestOf = (rows: { updated_at: string | null }[]): string | undefined =>
  rows
    .map(({ updated_at }) => updated_at ?? '')
    .sort()
    .at(-1)

type Fields = Record<string, unknown>

/** The call as a sheet had it from the backend. */
export interface KnownCall {
  /** When that state was saved; null where the sheet can't be sure. */
  at: string | null
  head: Fields
  rows: Fields[]
  /** Parts that were sent without an answer, and may stand nowhere. */
  unsure?: string[]
  /** What its held saves change of the shelf. */
  shelf?: ShelfChange[]
}

interface ShelfChange {
  part_no: string
  par?: number | null
  active?: boolean
}

export interface Stand {
  head: Fields
  rows: Fields[]
}

/** What sheets change of a call's head. The rest says how it stands, and goes with the later save. */
const typed = ['visit_date', 'week_ending', 'notes']
const state = ['status', 'outcome', 'outcome_reason', 'visited_by']
const partOf = (rows: Fields[], { part_no }: Fields) => rows.find(row => row.part_no === part_no)
const isSame = (a: unknown, b: unknown) => (a ?? null) === (b ?? null)
/** Nobody else has changed it. */
const isKnown = (there: unknown, known: unknown) => possible(known).some(one => isSame(there, one))

/** Whether a figure was changed here, and is to stand. Where it was changed there, too, `late` leaves that. */
const isOwn = (own: unknown, stands: unknown, known: unknown, late: boolean): boolean =>
  !isSame(own, known) && !(late && !isKnown(stands, known))

/** Of each figure the one that was changed here, else the one that stands. */
const fieldsOf = (own: Fields, stands: Fields, known: Fields, late: boolean, names = Object.keys(own)): Fields =>
  Object.fromEntries(
    names.map(name => [name, isOwn(own[name], stands[name], known[name], late) ? own[name] : (stands[name] ?? null)]),
  )

/** A longer line that begins alike says something else. */
const hasLines = (notes: string, lines: string) => `\n${notes}\n`.includes(`\n${lines}\n`)

/** What somebody else has noted meanwhile stays: what is typed here takes the place of what was known here, and of no more. */
function notesOf(own: Fields, stands: Fields, known: Fields): Fields {
  const [typedHere, there] = [own, stands].map(({ notes }) => (notes ?? '') as string) as [string, string]
  if (isSame(own.notes, known.notes) || isKnown(stands.notes, known.notes)) return {}
  const was = (possible(known.notes).find(notes => notes && hasLines(there, notes as string)) ?? '') as string
  const instead = (words: string) => `\n${there}\n`.replace(`\n${was}\n`, () => `\n${words}`).trim()
  // It landed before.
  if (hasLines(there, typedHere) && !hasLines(was, typedHere))
    return { notes: was && !hasLines(typedHere, was) ? instead('') : there }
  if (was) return { notes: instead(`${typedHere}\n`) }
  // What was known here and is gone there doesn't come back with what is new.
  const isOld = (line: string) => possible(known.notes).every(notes => hasLines((notes ?? '') as string, line))
  const added = typedHere.split('\n').filter(line => !line || !isOld(line))
  const isThere = hasLines(there, added.join('\n').trim())
  return { notes: (isThere ? there : `${added.join('\n')}\n${there}`).trim() }
}

const withFill = (row: Fields): Fields => ({
  ...row,
  suggested: fillUp(row.par_at_visit as number | null, row.counted as number | null),
})

function rowsOf(own: Fields[], stands: Fields[], { rows: known, unsure }: KnownCall, late: boolean): Fields[] {
  const merged = stands.flatMap((there): Fields[] => {
    const [here, was] = [partOf(own, there), partOf(known, there)]
    if (here) return [withFill({ ...fieldsOf(here, there, was ?? {}, late), id: there.id, visit_id: here.visit_id })]
    if (!was) return [there]
    // Emptied here: what somebody put into it there stays.
    const rest = withFill({ ...there, ...fieldsOf(emptied, there, was, late) })
    return isWritten(rest) ? [rest] : []
  })
  const added = own.flatMap((here): Fields[] => {
    if (partOf(stands, here)) return []
    const was = partOf(known, here)
    if (!was || unsure?.includes(String(here.part_no))) return [here]
    // It was taken off there, or went onto another call, which keeps it. Back comes what was changed here, and nothing else of it.
    const back = withFill({
      ...here,
      ...fieldsOf(here, emptied, was, late, Object.keys(emptied)),
      id: crypto.randomUUID(),
    })
    return isWritten(back) ? [back] : []
  })
  return [...merged, ...added]
}

/** Lays what a job changes onto the state that it met. */
export function laidOnto(job: VisitJob, stands: Stand, known: KnownCall, late = false): VisitJob {
  const was = job.known ?? known
  return {
    ...job,
    known,
    head: {
      ...job.head,
      ...fieldsOf(job.head, stands.head, was.head, late, late ? [...typed, ...state] : typed),
      ...notesOf(job.head, stands.head, was.head),
    },
    rows: rowsOf(job.rows, stands.rows, was, late) as VisitJob['rows'],
  }
}

const savesOf = (job: VisitJob): VisitJob[] => job.saves ?? [job]

/** As the database judges it (`private.is_overtaken`): nobody's save is older than a state from the future. */
const isOvertaken = (sent: number, stands: number, now: number) => sent < stands && stands <= now + 5 * 60_000

/**
 * The same onto a state that somebody else has saved meanwhile. Of the saves that a job is made of, those that were held may be older than that
 * state, and the last one newer. `now` is the database's moment, and `ahead` how far this device's clock runs before it.
 */
export function laidOntoNewer(
  job: VisitJob,
  { at, ...stands }: Stand & { at: string },
  now = rnTrueNow(),
  ahead = 0,
): VisitJob {
  const known = { at, ...stands }
  const isLate = ({ waited, head }: VisitJob) =>
    !!waited && isOvertaken(Date.parse(head.updated_at!) - ahead, Date.parse(at), now)
  const lay = (late: boolean, there: Stand): Stand => {
    const saves = savesOf(job).filter(save => isLate(save) === late)
    if (!saves.length) return there
    const whole = saves.reduce((held, save) => laidOnto(save, held, afterSending(held)))
    return laidOnto(whole, there, known, late)
  }
  const { head, rows } = lay(false, lay(true, stands)) as VisitJob
  return { ...job, head, rows, known, saves: undefined }
}

/** A figure that two saves have changed without knowing of each other. */
export interface Clash {
  part_no: string
  of: Figure
  /** As it arrived, and as it was on file by then. */
  sent: number | string | null
  met: number | string | null
  /** The one of the two that counts from now on. */
  stands: number | string | null
  /** Whose the other save is; null where it is one's own, from elsewhere. */
  by: string | null
  /** Who is told that theirs was on file; missing where it is the sender. */
  to?: string
}

/** Where `job` and the state that it was laid onto, which `by` has saved, say different things. */
export function clashesOf(job: VisitJob, met: Stand, laid: VisitJob, by: string | null): Clash[] {
  const parts = new Set([...job.rows, ...met.rows].map(row => String(row.part_no)))
  return [...parts].flatMap(part_no =>
    [...toldAs.keys()].flatMap((of): Clash[] => {
      const figure = (rows: Fields[]) => (partOf(rows, { part_no })?.[of] ?? null) as Clash['sent']
      const [sent, there, known, stands] = [job.rows, met.rows, job.known?.rows ?? [], laid.rows].map(figure)
      if (isSame(sent, there) || isSame(sent, known) || isKnown(there, known)) return []
      return [{ part_no, of, sent: sent!, met: there!, stands: stands!, by }]
    }),
  )
}

/** What is known of a call once a job was sent and nothing has answered. */
export function afterSending({ head, rows, known }: VisitJob): KnownCall {
  const doubt = (now: Fields, was: Fields = {}, names = Object.keys(now)) =>
    Object.fromEntries(names.map(name => [name, inDoubt(was[name] ?? null, now[name] ?? null)]))
  const gone = known?.rows.filter(was => !partOf(rows, was)) ?? []
  const isNew = (row: Fields) => !known || !partOf(known.rows, row) || known.unsure?.includes(String(row.part_no))
  return {
    at: null,
    unsure: rows.filter(isNew).map(row => String(row.part_no)),
    head: doubt(head, known?.head, typed),
    rows: [
      ...rows.map(row => ({ ...doubt(row, known && partOf(known.rows, row)), id: row.id, part_no: row.part_no })),
      ...gone,
    ],
  }
}

const has = (rows: ShelfChange[] = [], { part_no }: ShelfChange) => rows.find(row => row.part_no === part_no)

/** A mark stays on its sheet until it is sent: this one was held before, and gives way to what another sheet has made of it. */
function wasHeld({ known }: VisitJob, row: ShelfChange): boolean {
  const was = has(known?.shelf, row)
  return !!was && isSame(was.par, row.par) && isSame(was.active, row.active)
}

/** Marks that were held and wait no more have gone out with another sheet's save. */
export function withoutGone(job: VisitJob): VisitJob {
  const parRows = job.parRows.filter(row => !wasHeld(job, row))
  return parRows.length < job.parRows.length ? { ...job, parRows } : job
}

/** What a held count changes of the shelf goes along, but for a part that this sheet has added itself and taken off again. */
export function withShelf(job: VisitJob, held: VisitJob): VisitJob {
  const isOld = (row: ShelfChange) => wasHeld(job, row)
  const both = <T extends ShelfChange>(own: T[], others: T[] = []) => [...others.filter(row => !has(own, row)), ...own]
  const joining = held.newShelfRows?.filter(row => has(job.newShelfRows, row) || !isOld(row))
  const added = job.newShelfRows?.filter(row => !(isOld(row) && has(joining, row))) ?? []
  return { ...job, parRows: both(withoutGone(job).parRows, held.parRows), newShelfRows: both(added, joining) }
}

/** A count that is held for the same call, from another sheet perhaps, goes along with the next save. */
export const withHeld = (job: VisitJob, held: VisitJob): VisitJob => ({
  ...laidOnto(withShelf(job, held), held, afterSending(held)),
  saves: [...savesOf(held), ...savesOf(job)],
})
