// What a form knows of the rows behind it, and how it saves what was changed there.
import { NO_SIGNAL } from './paged.ts'
import { asJson, type Client, type Insert, type Row, type Tables } from './types.ts'

/** A field whose save got no answer: any of these values may be on file. It equals nothing that is typed, so the next save writes the field again. */
interface Doubt {
  oneOf: unknown[]
}

/** The fields of a row, by column. */
type Fields = Record<string, unknown>

const isFields = (value: unknown): value is Fields =>
  typeof value === 'object' && value !== null && !Array.isArray(value)
const isDoubt = (value: unknown): value is Doubt => isFields(value) && 'oneOf' in value
/** All values that a field may have on file: several if a save of it got no answer. */
export const possibleValues = (known: unknown): unknown[] => (isDoubt(known) ? known.oneOf : [known])
const isBlank = (value: unknown) => value === null || value === undefined || value === ''
const isSame = (one: unknown, other: unknown) => JSON.stringify(one ?? null) === JSON.stringify(other ?? null)

const isRow = (value: unknown): value is Fields & { id: string } => isFields(value) && 'id' in value
const isList = (value: unknown): value is (Fields & { id: string })[] => Array.isArray(value) && value.every(isRow)

/**
 * What a form knows after it has sent `sent` in place of `known` and got no answer. Rows in lists are matched by their ids: a deleted one may still
 * be on file, and a new one may be there already.
 */
export const inDoubt = <T>(known: T, sent: T): T => doubted(known, sent) as T

/** What is known of a field, a row or a list of rows after `sent` was sent in place of `known` and got no answer. */
function doubted(known: unknown, sent: unknown): unknown {
  if (isSame(known, sent)) return known
  if (isList(known) && isList(sent)) {
    /** The rows that were deleted on the form. */
    const gone = known.filter(({ id }) => !sent.some(row => row.id === id))
    return [...sent.map(row => doubted(known.find(({ id }) => id === row.id) ?? { id: row.id }, row)), ...gone]
  }
  if (isFields(known) && !isDoubt(known) && isFields(sent)) {
    const fields = Object.entries(sent).map(([name, value]) => [name, doubted(known[name], value)])
    return { ...known, ...Object.fromEntries(fields) }
  }
  const oneOf = possibleValues(known)
  return { oneOf: oneOf.some(one => isSame(one, sent)) ? oneOf : [...oneOf, sent] } satisfies Doubt
}

/** The fields of `now` that have another value than in `known`. */
export const changesOf = <F extends object>(now: F, known: Partial<F> = {}): Partial<F> =>
  Object.fromEntries(
    Object.entries(now).filter(([name, value]) => !isSame(value, known[name as keyof F])),
  ) as Partial<F>

/** Marks fields that a save of their row depends on: if somebody has changed one of them since the form showed it, nothing is written. */
export const asSeen = <F extends object>(fields: F): F =>
  Object.fromEntries(Object.entries(fields).map(([name, value]) => [name, { oneOf: possibleValues(value) }])) as F

/** A row behind a form, to be saved or deleted. */
export interface FormRow<Name extends keyof Tables> {
  /** The columns that find the row on file. */
  key: Partial<Insert<Name>>
  /** The row's fields as they are on the form; null when the row was deleted there. */
  now: Partial<Insert<Name>> | null
  /**
   * The row's fields as they are on file, as far as the form knows; null when it knows of no such row. If the form has shown anything of a row that
   * is deleted by now, the row is only made again after the person has been told.
   */
  known?: Partial<Insert<Name>> | null
  /** Fields to write whenever another one was changed. */
  along?: Partial<Insert<Name>>
  /** What a new row needs beside the fields of the form. Without `rest`, a row that isn't on file is not made. */
  rest?: Partial<Insert<Name>>
}

/**
 * Whether an answer tells what became of a write. An error of the server (5xx) doesn't: the browser sends a request again by itself when its
 * connection breaks, and the first one may have been carried out.
 */
export const tellsOutcome = ({ status = 200 }: { status?: number }): boolean => status > 0 && status < 500

/** What to do about a write that got no answer, if people have pressed a button for it. */
const PRESS_AGAIN = 'Press again when you are back in signal: nothing is written twice.'
/** The same for a box that is saved when somebody leaves it. */
export const SEE_LATER = 'You will see once you are back in signal.'

/** The message for a write that got no answer. `next`: what to do about it. `what`: what may or may not be done. */
export const noAnswer = (next = PRESS_AGAIN, what = 'it'): string =>
  `No answer, so ${what} may or may not have gone through. ${next}`

/**
 * The message for a write that failed: `failed`, and the reason (`why`), which may also be a sentence that ends with it. If nothing answered, the write
 * may have been done all the same. Then the message says only that, and what was done before: “Saved” of “Saved, but the people failed”.
 */
export function whyNot(failed: string, why: string, next?: string): string {
  const words = [failed, why].filter(Boolean).join(': ')
  if (!words.endsWith(NO_SIGNAL)) return words
  const done = /([^:]+?),? but [^:]*: [^:]*$/.exec(words)?.[1]?.trim()
  return done ? `${done[0]!.toUpperCase()}${done.slice(1)}. ${noAnswer(next, 'the rest')}` : noAnswer(next)
}

/** The message when a login may not change a row. The database then leaves the row as it is, without an error. */
export const NOT_ALLOWED = 'this login may not change this'

/** What is known of a field on file since its box was filled. */
interface FieldState {
  /** What the box was filled with. If it is filled with something else later, the row was read again, and nothing older counts. */
  filled: unknown
  /** The value on file as far as the form knows: what the box was filled with, or what a colleague has put there since and the person was told of. */
  stands: unknown
  /** Values that were sent without an answer since the box was filled: any of them may be on file. */
  sent: unknown[]
}

/** What is known of each row's fields since a form was filled with them, by the row's key (`rowKey`) and the field's name. */
const fieldStates = new Map<string, Map<string, FieldState>>()
/** The name under which `fieldStates` notes whether the row itself exists, as if that were one more field. */
const THERE = ''
/** Under which key `fieldStates` has a row. In this file, such a key is called `place`. */
const rowKey = (table: string, key: object) => `${table} ${JSON.stringify(key, Object.keys(key).sort())}`

const noteState = (place: string, field: string, state: FieldState) =>
  void fieldStates.set(place, (fieldStates.get(place) ?? new Map<string, FieldState>()).set(field, state))

/** Whether this field was sent, and nothing says what became of it. */
export const isUnsure = (table: keyof Tables, key: object, field: string): boolean =>
  !!fieldStates.get(rowKey(table, key))?.get(field)?.sent.length

/** What is known of a field, together with what its box on the form holds now. */
interface Box extends FieldState {
  /** The value that a save puts on file. */
  means: unknown
  /** Whether a save writes the field: somebody has changed it, its last save got no answer, or the save depends on it (`asSeen`). */
  isChanged: boolean
}

/** Compares a box with what is known of its field. A box that still reads as it was filled is no change: it means whatever is on file. */
function boxOf(place: string, field: string, known: unknown, reads: unknown): Box {
  /** What the box was filled with, and what was sent since without an answer. */
  const [filled = null, ...sent] = possibleValues(known)
  /** What earlier saves have noted of the field; undefined if nothing. */
  const before = fieldStates.get(place)?.get(field)
  /** What is known of the field. What earlier saves have noted counts only if the form hasn't been filled with another value since. */
  const state = before && isSame(before.filled, filled) ? before : { filled, stands: filled, sent }
  const means = isSame(reads, filled) ? state.stands : reads
  // A field on which the save depends (`asSeen`) is always sent: it must still be on file as the form showed it.
  const isSeen = isDoubt(known) && !sent.length
  const isChanged = isSeen || state.sent.length > 0 || !isSame(reads, filled)
  // A form without boxes for a row may hand back what it knew of the row, also values that may or may not be on file (`Doubt`). That is no change.
  return { ...state, means, isChanged: isChanged && !isDoubt(reads) }
}

/** The states in which these fields may be on file: several if saves got no answer. Each possible value of a field is in at least one of them. */
function statesOf(fields: [string, FieldState][]): Fields[] {
  /** Each field with all the values that it may have on file. */
  const all = fields.map(([field, { stands, sent }]) => [field, [stands, ...sent]] as const)
  /** How many possible values the least certain field has. */
  const most = Math.max(0, ...all.map(([, values]) => values.length))
  return Array.from({ length: most }, (_, i) =>
    Object.fromEntries(all.map(([field, values]) => [field, values[i < values.length ? i : 0] ?? null])),
  )
}

/** A row as the database's function `rn_rows_save` takes it. */
interface SentRow {
  /** The columns that find the row on file. */
  key: Fields
  /** The fields to write; undefined when the row is to be deleted. */
  changes: Fields | undefined
  /**
   * The states in which the row may be on file: several if a save got no answer. In any other, somebody else has changed it, and nothing is written.
   */
  seen: Fields[]
  /** Whether the form has shown the row. */
  there?: boolean
  /** Whether the row is to be deleted. */
  gone?: true
  /** All fields of the row, to make it if it isn't on file. Without `rest`, no row is made. */
  rest?: Fields
}

/** A row to send, with its key in `fieldStates` (`place`), and what is known of its fields (`boxes`). */
interface RowToSend {
  place: string
  row: SentRow
  boxes: Map<string, Box>
}

/**
 * Whether a form has shown a row that was on file. The answer for settings is always no: a form shows them even without a row, so nobody can tell.
 */
const wasThere = (key: object, known: Fields | null | undefined) =>
  ('id' in key || Object.keys(key).length > 1) &&
  Object.entries(known ?? {}).some(([field, value]) => !(field in key) && !isBlank(possibleValues(value)[0]))

/** Prepares a row for `saveRows`. Undefined if nothing was changed in it. */
function rowToSend<Name extends keyof Tables>(
  table: Name,
  { key, now, known, along, rest }: FormRow<Name>,
): RowToSend | undefined {
  const place = rowKey(table, key)
  const [typedFields, knownFields] = [now as Fields | null, known as Fields | null | undefined]
  /** What earlier saves have noted of the row's fields; undefined if nothing. */
  const before = fieldStates.get(place)
  /** Whether the row exists is treated as one more field, whose box is ticked until the row is deleted on the form. */
  const there = boxOf(place, THERE, known !== null, !!now)
  /** The form's fields. For a deleted row: those that the form knew of it, or else those that earlier saves have noted. */
  const fields = typedFields ?? knownFields ?? Object.fromEntries(before ?? [])
  /** The fields to write. For a deleted row, these are all that the form has shown. */
  const boxes = Object.keys(fields)
    .filter(field => field !== THERE)
    .map((field): [string, Box] => [field, boxOf(place, field, knownFields?.[field], typedFields?.[field])])
    .filter(([, { isChanged }]) => !now || isChanged)
  if (!there.isChanged && !(now && boxes.length)) return undefined

  /** The states in which the row may be on file: several if an earlier save got no answer. In any other, somebody else has changed it. */
  const seen = statesOf(
    boxes.filter(([field]) => knownFields === null || field in (knownFields ?? {}) || before?.has(field)),
  )
  /** What is needed of the row once the answer has come: its key in `fieldStates`, and its boxes. */
  const sending = { place, boxes: new Map([[THERE, there], ...boxes]) }
  if (!now) return { ...sending, row: { key, changes: undefined, seen, gone: true } }
  const changes = { ...Object.fromEntries(boxes.map(([field, { means }]) => [field, means])), ...along }
  /** Whether the row may be missing on file. */
  const isGone = [there.stands, ...there.sent].includes(false)
  const row = {
    key,
    changes,
    seen,
    there: !isGone && wasThere(key, knownFields),
    ...(rest && { rest: { ...now, ...rest } }),
  }
  return { ...sending, row }
}

/** Forgets what was noted of a row before this save: the row is now on file as it was sent, and its form knows that. */
function forget({ place, boxes }: RowToSend): void {
  for (const field of boxes.keys()) fieldStates.get(place)?.delete(field)
}

/** Notes a save that wrote nothing, as far as anybody knows. Without an answer its values may be on file; with one they aren't. */
function remember({ place, row, boxes }: RowToSend, answer: { status?: number }): void {
  for (const [field, { filled, stands, sent, means }] of boxes) {
    const isKnown = tellsOutcome(answer) || [stands, ...sent].some(one => isSame(one, means))
    // For a deleted row, the only doubt is whether it is still on file.
    if (field === THERE || !row.gone)
      noteState(place, field, { filled, stands, sent: isKnown ? sent : [...sent, means] })
  }
}

/** A field that somebody else has changed since the form has read it. */
interface OthersChange {
  /** The columns that find the row on file. */
  key: Fields
  /** The column that has changed; empty when the row is gone. */
  field: string
  /** The value on file now; undefined when the row is gone. */
  stands?: unknown
}

/** Says which value a field has now, in the words of its form, or that its row is gone. */
export type SayValue = (field: string, stands: unknown, key: Fields) => string

/** For instance “Quantity is 5 now”. `name`: what the row is called, where a form has several. */
export function sayValueNow(field: string, stands: unknown, name = ''): string {
  if (stands === undefined) return `${name || field || 'it'} is gone now`
  const label = name ? `${name}: ${field}` : field
  if (typeof stands === 'boolean') return `${label} is ${stands ? '' : 'not '}ticked now`
  if (typeof stands === 'number' || (typeof stands === 'string' && !/^[\da-f-]{36}$/.test(stands)))
    return `${label} is ${stands === '' ? 'blank' : stands} now`
  return `${label} is ${stands === null ? 'blank' : 'another one'} now`
}

const sayColumnValue: SayValue = (field, stands) => sayValueNow(field.replaceAll('_', ' '), stands)
/** The usual advice after somebody else's change. */
const SAVE_AGAIN = 'Save again to put yours in its place.'
/**
 * The advice after somebody else's change, for boxes that are saved when a person leaves them. After the refused save such a box shows the other
 * person's value.
 */
export const TYPE_AGAIN = 'Type yours again to put it in its place.'
/** The advice after somebody else's change, for a button that only removes something. */
export const REMOVE_AGAIN = 'Press again to take it off anyway.'

/** Says what somebody else has changed, and notes that the person knows it now: the next save isn't refused for the same change again. */
function noteOthers(
  table: string,
  sent: RowToSend[],
  others: OthersChange[],
  sayValue: SayValue,
  advice: string,
): string {
  for (const { key, field, stands } of others) {
    const place = rowKey(table, key)
    const boxes = sent.find(one => one.place === place)!.boxes
    const isThere = stands !== undefined
    noteState(place, THERE, { filled: boxes.get(THERE)!.filled, stands: isThere, sent: [] })
    if (isThere) noteState(place, field, { filled: boxes.get(field)!.filled, stands, sent: [] })
  }
  /** The changes in words, such as “Quantity is 5 now”. */
  const fields = [...new Set(others.map(({ key, field, stands }) => sayValue(field, stands, key)))]
  return `This has changed since you opened it: ${fields.join(', ')}. ${advice}`
}

/** The outcome of a save. */
interface Saved<Name extends keyof Tables> {
  /** The rows that were written, as they are on file now. */
  data: Row<Name>[] | null
  error: { message: string; code?: string } | null
  status: number
  /** What somebody else has changed, if the save was refused for that. */
  others?: OthersChange[]
}

/** The message when a row that the form has shown is no longer on file. */
export const DELETED = 'Somebody has deleted this.'

/**
 * The one way for a form to write. It writes what was changed there, deletes the rows that were deleted there, and leaves other people's changes
 * alone. If somebody else has changed the same field since the form read it, nothing is written, and the error says so. What got no answer is written
 * again by the next save. A form that tells by itself whether it has unsaved work notes such values with `inDoubt`.
 */
export async function saveRows<Name extends keyof Tables>(
  client: Client,
  table: Name,
  rows: FormRow<Name>[],
  sayValue: SayValue = sayColumnValue,
  advice = SAVE_AGAIN,
): Promise<Saved<Name>> {
  /** The rows in which something was changed, as they are sent. */
  const sent = rows.flatMap(row => rowToSend(table, row) ?? [])
  if (!sent.length) return { data: [], error: null, status: 200 }
  const answer = await client.rpc('rn_rows_save', { p_table: table, p_rows: asJson(sent.map(({ row }) => row)) })
  const { error, status } = answer
  /** `rows`: what was written. `refused`: this login may not change a row. `others`: what somebody else has changed. `deleted`: a row is gone. */
  const result = answer.data as unknown as {
    rows?: Row<Name>[]
    refused?: boolean
    others?: OthersChange[]
    deleted?: true
  }
  for (const one of sent) (result?.rows ? forget : remember)(one, answer)
  if (error) return { data: null, error, status }
  const { others, rows: written = null, refused, deleted } = result
  if (others)
    return { data: null, error: { message: noteOthers(table, sent, others, sayValue, advice) }, status, others }
  if (deleted) return { data: null, error: { message: DELETED, code: 'deleted' }, status }
  return { data: written, error: refused ? { message: NOT_ALLOWED } : null, status }
}

const textOf = (value: unknown) => (typeof value === 'object' ? JSON.stringify(value) : `${value as string | number}`)
/** Whether two values are the same on file, where one of them may be a number and the other one text. */
const isAlike = (one: unknown, other: unknown) => (isBlank(one) ? isBlank(other) : textOf(one) === textOf(other))

/**
 * Like `saveRows`, for one row that has a status. `key` names the status, too, and the row is written only while it still has that one. Answers no
 * row and no error when the status has changed.
 */
export async function amendRow<Name extends keyof Tables>(
  client: Client,
  table: Name,
  row: FormRow<Name>,
  sayValue: SayValue = sayColumnValue,
  advice = SAVE_AGAIN,
): Promise<Saved<Name>> {
  /** The row as it is sent; undefined if nothing was changed. */
  const sent = rowToSend(table, row)
  const rows = () => client.from(table as 'accounts')
  // Only these columns are read back: a document's signature is large, and nobody needs it here.
  const columns = Object.keys({ ...row.key, ...row.now }).join()
  /** Reads the row, if it still has the status in `key`. */
  const reading = () => rows().select(columns).match(row.key) as unknown as PromiseLike<Saved<Name>>
  // A row that was deleted on the form has no `changes`. It isn't deleted here, only read.
  if (!sent?.row.changes) return reading()
  /** `changes`: the fields to write. `seen`: the states in which the row may be on file, several if an earlier save got no answer. */
  const { changes, seen } = sent.row
  // oxlint-disable-next-line fieldhand/one-way -- this is the one way itself
  let write = rows()
    .update(changes as Partial<Insert<'accounts'>>)
    .match(row.key)
  for (const field of Object.keys(seen[0] ?? {})) {
    /** The values that the field may have on file, each as a condition of the request. */
    const stood = seen.map(one =>
      isBlank(one[field]) ? `${field}.is.null` : `${field}.eq.${JSON.stringify(textOf(one[field]))}`,
    )
    write = write.or([...new Set(stood)].join())
  }
  const answer = (await write.select(columns)) as unknown as Saved<Name>
  if (answer.data?.length) forget(sent)
  else remember(sent, answer)
  if (answer.error || answer.data!.length) return answer
  const answerNow = await reading()
  /** The row as it is on file now. */
  const stands = answerNow.data?.[0] as Fields | undefined
  if (!stands) return answerNow
  /** The changed fields that aren't on file as they were sent. */
  const differing = Object.keys(row.now!).filter(field => field in changes && !isAlike(stands[field], changes[field]))
  /** The fields that somebody else has changed. */
  const others = differing
    .filter(field => !seen.some(one => isAlike(one[field], stands[field])))
    .map(field => ({ key: row.key, field, stands: stands[field] }))
  if (others.length)
    return { ...answerNow, data: null, error: { message: noteOthers(table, [sent], others, sayValue, advice) }, others }
  if (differing.length) return { ...answerNow, data: null, error: { message: NOT_ALLOWED } }
  // All changes are on file, although the answer had no row: the browser has sent the request twice, and the first one was carried out.
  forget(sent)
  return answerNow
}
