// Merges a call that was worked on in two places at once, in two tabs or on two devices. Each save carries what was changed on its own count sheet.
import { rnTrueNow } from './clock.ts'
import { stateFields, typedClashNames, typedFields, type TypedField } from './head.ts'
import { inDoubt, possibleValues } from './save-rows.ts'
import { clashNames, emptyFigures, hasFigures, missingOnShelf, type Figure } from './line.ts'
import type { VisitJob } from './replay.ts'

/**
 * The time for a save that follows the one made at `saved`: now, or later if that one came from a device whose clock is ahead. A save with the same
 * time as the one on file would be taken for it, so random microseconds keep two tabs apart.
 */
export function momentAfter(saved: string | null | undefined, now = rnTrueNow()): string {
  const randomMicros = () => Math.floor(Math.random() * 1000)
  const moment = new Date(Math.max(now, saved ? Date.parse(saved) + 1 + randomMicros() : 0))
  return moment.toISOString().replace('Z', `${String(randomMicros()).padStart(3, '0')}Z`)
}

/** When the latest of these rows was saved. */
export const latestOf = (rows: { updated_at: string | null }[]): string | undefined =>
  rows
    .map(({ updated_at }) => updated_at ?? '')
    .sort()
    .at(-1)

/** The fields of a row, by column. */
type Fields = Record<string, unknown>

/** A call as its count sheet last had it from the backend. */
export interface KnownCall {
  /** The time of the save that the count sheet has read; null when nobody can tell which save is on file. */
  at: string | null
  /** The fields of the call itself. */
  head: Fields
  /** The fields of each of the call's lines. */
  rows: Fields[]
  /** Parts whose lines were sent without an answer, and may not be on file. */
  unsure?: string[]
  /** What a held save of the call changes on the store's shelf. */
  shelf?: ShelfChange[]
}

/** What a call changes about a part on the store's shelf: its stock level (`par`), or whether the store still carries it (`active`). */
interface ShelfChange {
  part_no: string
  par?: number | null
  active?: boolean
}

/** A call (`head`) and its lines (`rows`), as they were at one time. */
export interface CallState {
  head: Fields
  rows: Fields[]
}

const lineOfPart = (rows: Fields[], { part_no }: Fields) => rows.find(row => row.part_no === part_no)
const isSame = (a: unknown, b: unknown) => (a ?? null) === (b ?? null)
/** Whether the value on file (`there`) is still the one that the count sheet has read. */
const isAsRead = (there: unknown, known: unknown) => possibleValues(known).some(one => isSame(there, one))

/**
 * Whether the value on the count sheet (`own`) counts, because it was changed there. `late`: the sheet's save is older than the state on file, so a
 * value that was changed in both stays as it is on file.
 */
const isChangedHere = (own: unknown, onFile: unknown, known: unknown, late: boolean): boolean =>
  !isSame(own, known) && !(late && !isAsRead(onFile, known))

/** For each field, the count sheet's value (`own`) if it was changed there, otherwise the one on file. */
const mergedFields = (
  own: Fields,
  onFile: Fields,
  known: Fields,
  late: boolean,
  names: string[] = Object.keys(own),
): Fields =>
  Object.fromEntries(
    names.map(name => [
      name,
      isChangedHere(own[name], onFile[name], known[name], late) ? own[name] : (onFile[name] ?? null),
    ]),
  )

/** Whether these whole lines are among the notes. A longer line that begins the same way is another note. */
const hasLines = (notes: string, lines: string) => `\n${notes}\n`.includes(`\n${lines}\n`)

/**
 * Merges a call's notes. What is typed here replaces only the notes that this count sheet has read; what somebody else has added since then stays.
 */
function mergedNotes(own: Fields, onFile: Fields, known: Fields): Fields {
  /** The notes as this count sheet has them, and those on file. */
  const [typedHere, there] = [own, onFile].map(({ notes }) => (notes ?? '') as string) as [string, string]
  if (isSame(own.notes, known.notes) || isAsRead(onFile.notes, known.notes)) return {}
  /**
   * The notes that this count sheet has read, as far as they are still on file; otherwise empty. If a save of them got no answer, several may be on
   * file, and the longest of these counts.
   */
  const was = possibleValues(known.notes)
    .map(notes => (notes ?? '') as string)
    .filter(notes => hasLines(there, notes))
    .reduce((longest, notes) => (notes.length > longest.length ? notes : longest), '')
  /** The notes on file, with these words in place of the notes that this count sheet has read. */
  const notesWith = (words: string) => `\n${there}\n`.replace(`\n${was}\n`, () => `\n${words}`).trim()
  // What is typed here is already on file, from an earlier sending.
  if (hasLines(there, typedHere) && !hasLines(was, typedHere))
    return { notes: was && !hasLines(typedHere, was) ? notesWith('') : there }
  if (was) return { notes: notesWith(`${typedHere}\n`) }
  // If somebody else has deleted the notes that this count sheet had read, they don't come back: only what is new here is added.
  const isOld = (line: string) => possibleValues(known.notes).every(notes => hasLines((notes ?? '') as string, line))
  /** The lines of the notes that were typed on this count sheet and are new. */
  const added = typedHere.split('\n').filter(line => !line || !isOld(line))
  const isThere = hasLines(there, added.join('\n').trim())
  return { notes: (isThere ? there : `${added.join('\n')}\n${there}`).trim() }
}

/** Works out anew what is missing on the shelf (`suggested`), because the merge may have changed the figures that it follows from. */
const withSuggested = (row: Fields): Fields => ({
  ...row,
  suggested: missingOnShelf(row.par_at_visit as number | null, row.counted as number | null),
})

/** Merges the lines of a call, part by part. `own`: the lines of this count sheet. `known`: the lines that it has read. */
function mergedRows(own: Fields[], onFile: Fields[], { rows: known, unsure }: KnownCall, late: boolean): Fields[] {
  /** The lines on file, with what was changed on this count sheet. */
  const merged = onFile.flatMap((there): Fields[] => {
    const [here, was] = [lineOfPart(own, there), lineOfPart(known, there)]
    if (here)
      return [withSuggested({ ...mergedFields(here, there, was ?? {}, late), id: there.id, visit_id: here.visit_id })]
    if (!was) return [there]
    // The line was emptied on this count sheet. Figures that somebody else has put into it stay.
    const rest = withSuggested({ ...there, ...mergedFields(emptyFigures, there, was, late) })
    return hasFigures(rest) ? [rest] : []
  })
  /** The lines that only this count sheet has. */
  const added = own.flatMap((here): Fields[] => {
    if (lineOfPart(onFile, here)) return []
    /** The line as this count sheet has read it; undefined if it is new here. */
    const was = lineOfPart(known, here)
    if (!was || unsure?.includes(String(here.part_no))) return [here]
    // Somebody else has removed the line, or has moved it to another call, where it stays. This call gets a new line, with only the figures that were
    // changed here.
    const replacement = withSuggested({
      ...here,
      ...mergedFields(here, emptyFigures, was, late, Object.keys(emptyFigures)),
      id: crypto.randomUUID(),
    })
    return hasFigures(replacement) ? [replacement] : []
  })
  return [...merged, ...added]
}

/** Applies what a job changes to the state that is on file. `late`: the job is older than that state. */
export function mergedInto(job: VisitJob, onFile: CallState, known: KnownCall, late = false): VisitJob {
  /** What the job's own count sheet has read of the call. */
  const was = job.known ?? known
  return {
    ...job,
    known,
    head: {
      ...job.head,
      ...mergedFields(job.head, onFile.head, was.head, late, late ? [...typedFields, ...stateFields] : typedFields),
      ...mergedNotes(job.head, onFile.head, was.head),
    },
    rows: mergedRows(job.rows, onFile.rows, was, late) as VisitJob['rows'],
  }
}

/** The saves that a job is made of. Mostly that is only the job itself. */
const savesOf = (job: VisitJob): VisitJob[] => job.saves ?? [job]

/**
 * Whether the state on file is newer than a save. A state whose time lies more than five minutes ahead isn't newer: a device with a wrong clock has
 * saved it. `private.is_overtaken` judges in the same way.
 */
const isOvertaken = (sent: number, onFile: number, now: number) => sent < onFile && onFile <= now + 5 * 60_000

/**
 * Applies a job to a state that somebody else has saved since the job's count sheet was read. If the job is made of several saves, the held ones that
 * are older than that state are merged apart from the others. `at`: when that state was saved. `now`: the time by the database's clock. `ahead`: how
 * far this device's clock is ahead of that.
 */
export function mergedIntoNewer(
  job: VisitJob,
  { at, ...onFile }: CallState & { at: string },
  now = rnTrueNow(),
  ahead = 0,
): VisitJob {
  /** The state on file. From now on it counts as what the job's count sheet has read. */
  const known = { at, ...onFile }
  /** Whether a save was held on the device, and the state on file is newer than that save. */
  const isLate = ({ waited, head }: VisitJob) =>
    !!waited && isOvertaken(Date.parse(head.updated_at!) - ahead, Date.parse(at), now)
  /** Applies to the state `there` only the held saves that are older than what is on file (`late`), or only the others. */
  const mergeSaves = (late: boolean, there: CallState): CallState => {
    const saves = savesOf(job).filter(save => isLate(save) === late)
    if (!saves.length) return there
    /** The chosen saves, merged into one. */
    const whole = saves.reduce((held, save) => mergedInto(save, held, afterSending(held)))
    return mergedInto(whole, there, known, late)
  }
  const { head, rows } = mergeSaves(false, mergeSaves(true, onFile)) as VisitJob
  // The notes of all saves are merged at once. An older save by itself would bring back notes that the next save has replaced.
  const { notes } = mergedInto(job, onFile, known).head
  return { ...job, head: { ...head, notes }, rows, known, saves: undefined }
}

/** A figure, or a field of the call itself, that two saves have changed without knowing of each other. */
export interface Clash {
  /** The part whose line has the figure; null for a field of the call itself. */
  part_no: string | null
  /** The figure's column, such as `ordered`. */
  of: Figure | TypedField
  /** The figure as it was sent, and the one that was on file at the time. */
  sent: number | string | null
  met: number | string | null
  /** Which of the two figures counts from now on: the one that was sent, or the one that was on file. */
  stands: number | string | null
  /** For the person who is told that two saves have changed the figure: the name of the other person. Null when one person made both saves. */
  by: string | null
  /** Who is told that two saves have changed the figure: the login whose save was on file. Missing when it is the person who sent the other save. */
  to?: string
}

/**
 * The figures that both `job` and the save on file have changed since the job's count sheet read them, each to another value. `by`: who made the save
 * on file. `merged`: the result of the merge.
 */
export function clashesOf(job: VisitJob, met: CallState, merged: VisitJob, by: string | null): Clash[] {
  /** The call as it was sent, as it was on file, as the job's count sheet had read it, and as it is after the merge. */
  const states: CallState[] = [job, met, job.known ?? { head: {}, rows: [] }, merged]
  /** Compares the figures `names` of one line, or of the call itself. `fields`: the line or the call in each of the states. */
  const compare = (part_no: string | null, names: Iterable<Clash['of']>, fields: (Fields | undefined)[]): Clash[] =>
    [...names].flatMap(of => {
      const [sent, there, known, stands] = fields.map(one => (one?.[of] ?? null) as Clash['sent'])
      if (isSame(sent, there) || isSame(sent, known) || isAsRead(there, known)) return []
      return [{ part_no, of, sent: sent!, met: there!, stands: stands!, by }]
    })
  const partNumbers = new Set([...job.rows, ...met.rows].map(row => String(row.part_no)))
  return [
    ...compare(
      null,
      typedClashNames.keys(),
      states.map(({ head }) => head),
    ),
    ...[...partNumbers].flatMap(part_no =>
      compare(
        part_no,
        clashNames.keys(),
        states.map(({ rows }) => lineOfPart(rows, { part_no })),
      ),
    ),
  ]
}

/**
 * What a count sheet knows of its call after a job was sent and nothing has answered: wherever the job changed a value, the old or the new one may be
 * on file.
 */
export function afterSending({ head, rows, known }: VisitJob): KnownCall {
  /** The fields of a row, each with both the old and the new value. */
  const doubt = (now: Fields, was: Fields = {}, names: string[] = Object.keys(now)) =>
    Object.fromEntries(names.map(name => [name, inDoubt(was[name] ?? null, now[name] ?? null)]))
  /** Lines that were removed on the job's count sheet. They may still be on file. */
  const gone = known?.rows.filter(was => !lineOfPart(rows, was)) ?? []
  /** Whether the job has added the line, so that it may be missing on file. */
  const isNew = (row: Fields) => !known || !lineOfPart(known.rows, row) || known.unsure?.includes(String(row.part_no))
  return {
    at: null,
    unsure: rows.filter(isNew).map(row => String(row.part_no)),
    head: doubt(head, known?.head, typedFields),
    rows: [
      ...rows.map(row => ({ ...doubt(row, known && lineOfPart(known.rows, row)), id: row.id, part_no: row.part_no })),
      ...gone,
    ],
  }
}

const changeOfPart = (rows: ShelfChange[] = [], { part_no }: ShelfChange) => rows.find(row => row.part_no === part_no)

/**
 * Whether the count sheet has this shelf change from a held save, and hasn't altered it since. If that save is still held, what it says now counts
 * instead.
 */
function isFromHeldSave({ known }: VisitJob, row: ShelfChange): boolean {
  const was = changeOfPart(known?.shelf, row)
  return !!was && isSame(was.par, row.par) && isSame(was.active, row.active)
}

/**
 * Leaves out the stock levels that the count sheet has only taken over from a held save. Either that save was sent since, or `withHeldShelf` adds its
 * changes as they are held now.
 */
export function withoutHeldShelf(job: VisitJob): VisitJob {
  /** The stock levels that were changed on this count sheet itself. */
  const parRows = job.parRows.filter(row => !isFromHeldSave(job, row))
  return parRows.length < job.parRows.length ? { ...job, parRows } : job
}

/**
 * Adds the shelf changes of a held save to the job, except for parts that the held save adds to the shelf and that this count sheet has taken off
 * again.
 */
export function withHeldShelf(job: VisitJob, held: VisitJob): VisitJob {
  /** Whether this count sheet has only taken the change over from the held save. */
  const isOld = (row: ShelfChange) => isFromHeldSave(job, row)
  /** The shelf changes of both saves. For a part that both have changed, this count sheet's own change counts. */
  const both = <T extends ShelfChange>(own: T[], others: T[] = []) => [
    ...others.filter(row => !changeOfPart(own, row)),
    ...own,
  ]
  /** The parts that the held save adds to the shelf, without those that this count sheet has taken off again. */
  const joining = held.newShelfRows?.filter(row => changeOfPart(job.newShelfRows, row) || !isOld(row))
  /** The parts that only this count sheet adds to the shelf. */
  const added = job.newShelfRows?.filter(row => !(isOld(row) && changeOfPart(joining, row))) ?? []
  return { ...job, parRows: both(withoutHeldShelf(job).parRows, held.parRows), newShelfRows: both(added, joining) }
}

/** Merges a held save into `job`, the next save of the same call. The held save may have been made on another count sheet. */
export const withHeldSave = (job: VisitJob, held: VisitJob): VisitJob => ({
  ...mergedInto(withHeldShelf(job, held), held, afterSending(held)),
  saves: [...savesOf(held), ...savesOf(job)],
})
