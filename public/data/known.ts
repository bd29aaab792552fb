// What a form knows of the rows behind it, and how it saves what was changed there.
import { asJson, type Client, type Insert, type Row, type Tables } from './types.ts'

/** A field that was sent without an answer: any of these may be on file. It differs from whatever is typed, so the next save writes it again. */
interface Doubt {
  oneOf: unknown[]
}

type Fields = Record<string, unknown>

const isFields = (value: unknown): value is Fields =>
  typeof value === 'object' && value !== null && !Array.isArray(value)
const isDoubt = (value: unknown): value is Doubt => isFields(value) && 'oneOf' in value
/** All that a field may hold on file. */
export const possible = (known: unknown): unknown[] => (isDoubt(known) ? known.oneOf : [known])
const isBlank = (value: unknown) => value === null || value === undefined || value === ''
const isSame = (one: unknown, other: unknown) => JSON.stringify(one ?? null) === JSON.stringify(other ?? null)

const isRow = (value: unknown): value is Fields & { id: string } => isFields(value) && 'id' in value
const isList = (value: unknown): value is (Fields & { id: string })[] => Array.isArray(value) && value.every(isRow)

/**
 * What is known once `sent` went out over `known` and nothing says what of it has landed. Lists of rows go by their ids: one that was taken off
 * may still stand, and a new one may stand already.
 */
export const inDoubt = <T>(known: T, sent: T): T => doubted(known, sent) as T

function doubted(known: unknown, sent: unknown): unknown {
  if (isSame(known, sent)) return known
  if (isList(known) && isList(sent)) {
    const gone = known.filter(({ id }) => !sent.some(row => row.id === id))
    return [...sent.map(row => doubted(known.find(({ id }) => id === row.id) ?? { id: row.id }, row)), ...gone]
  }
  if (isFields(known) && !isDoubt(known) && isFields(sent)) {
    const fields = Object.entries(sent).map(([name, value]) => [name, doubted(known[name], value)])
    return { ...known, ...Object.fromEntries(fields) }
  }
  const oneOf = possible(known)
  return { oneOf: oneOf.some(one => isSame(one, sent)) ? oneOf : [...oneOf, sent] } satisfies Doubt
}

/** The fields that were changed here. */
export const changesOf = <F extends object>(now: F, known: Partial<F> = {}): Partial<F> =>
  Object.fromEntries(
    Object.entries(now).filter(([name, value]) => !isSame(value, known[name as keyof F])),
  ) as Partial<F>

/** What has to stand as it was seen while something else of its row is written. */
export const asSeen = <F extends object>(fields: F): F =>
  Object.fromEntries(Object.entries(fields).map(([name, value]) => [name, { oneOf: possible(value) }])) as F

export interface FormRow<Name extends keyof Tables> {
  /** What finds it on file. */
  key: Partial<Insert<Name>>
  /** Its fields as they stand on the form. Null: it was taken off there. */
  now: Partial<Insert<Name>> | null
  /**
   * The same as they are known to stand on file. Null: there is no such row, for all that is known. One of which the form shows anything was
   * there: gone by now, it is made anew only by whoever has been told.
   */
  known?: Partial<Insert<Name>> | null
  /** What goes along when anything was changed. */
  along?: Partial<Insert<Name>>
  /** What it needs besides if it is not on file. Without it none is made. */
  rest?: Partial<Insert<Name>>
}

/**
 * Whether an answer tells what became of a write. A browser sends a request again by itself when its connection breaks: that the second one met a
 * fault says nothing of the first.
 */
export const isHeard = ({ status = 200 }: { status?: number }): boolean => status > 0 && status < 500

/** Nobody heard what became of it. */
export const UNHEARD = 'No answer, so it may or may not have been done. You will see once you are back in signal.'

/** Rows that a login may not touch are left alone without an error. */
export const NOT_ALLOWED = 'this login may not change this'

/** How a field stands on file, for all that was heard of it since its box was filled. */
interface Held {
  /** What the box was filled with. Once it is filled with something else, it was read anew, and nothing older counts. */
  filled: unknown
  /** What stood there when that was last heard: what the box was filled with, or what a colleague has put there since. That was told. */
  stands: unknown
  /** What was sent since without an answer: any of it may have taken its place. */
  sent: unknown[]
}

/** What forms can't know by themselves, by row and field. `THERE` tells whether there is such a row. */
const heard = new Map<string, Map<string, Held>>()
const THERE = ''
const placeOf = (table: string, key: object) => `${table} ${JSON.stringify(key, Object.keys(key).sort())}`

const note = (place: string, field: string, held: Held) =>
  void heard.set(place, (heard.get(place) ?? new Map<string, Held>()).set(field, held))

/** Whether this field was sent, and nothing says what became of it. */
export const isUnsure = (table: keyof Tables, key: object, field: string): boolean =>
  !!heard.get(placeOf(table, key))?.get(field)?.sent.length

interface Box extends Held {
  /** What is to stand on file. */
  means: unknown
  isChanged: boolean
}

/** A box that reads as it was filled is nobody's change: it means whatever stands there. */
function boxOf(place: string, field: string, known: unknown, reads: unknown): Box {
  const [filled = null, ...sent] = possible(known)
  const before = heard.get(place)?.get(field)
  const held = before && isSame(before.filled, filled) ? before : { filled, stands: filled, sent }
  const means = isSame(reads, filled) ? held.stands : reads
  // What has to stand as it was seen goes along each time.
  const isSeen = isDoubt(known) && !sent.length
  const isChanged = isSeen || held.sent.length > 0 || !isSame(reads, filled)
  // A row that was taken off its form has no boxes: it may be handed back as it was known.
  return { ...held, means, isChanged: isChanged && !isDoubt(reads) }
}

/** Every state in which these fields may stand on file, for all that is known. */
function statesOf(fields: [string, Held][]): Fields[] {
  const all = fields.map(([field, { stands, sent }]) => [field, [stands, ...sent]] as const)
  const most = Math.max(0, ...all.map(([, values]) => values.length))
  return Array.from({ length: most }, (_, i) =>
    Object.fromEntries(all.map(([field, values]) => [field, values[i < values.length ? i : 0] ?? null])),
  )
}

interface Sent {
  key: Fields
  /** None where it is taken off. */
  changes: Fields | undefined
  seen: Fields[]
  /** Whether the form has shown it. */
  there?: boolean
  gone?: true
  rest?: Fields
}

interface Sending {
  place: string
  row: Sent
  boxes: Map<string, Box>
}

/** Settings hold without a row, and are found by whose they are: of those nobody can say whether there was one. */
const wasThere = (key: object, known: Fields | null | undefined) =>
  ('id' in key || Object.keys(key).length > 1) &&
  Object.entries(known ?? {}).some(([field, value]) => !(field in key) && !isBlank(possible(value)[0]))

function toSend<Name extends keyof Tables>(
  table: Name,
  { key, now, known, along, rest }: FormRow<Name>,
): Sending | undefined {
  const place = placeOf(table, key)
  const [reads, stood] = [now as Fields | null, known as Fields | null | undefined]
  const before = heard.get(place)
  const there = boxOf(place, THERE, known !== null, !!now)
  const fields = reads ?? stood ?? Object.fromEntries(before ?? [])
  const boxes = Object.keys(fields)
    .filter(field => field !== THERE)
    .map((field): [string, Box] => [field, boxOf(place, field, stood?.[field], reads?.[field])])
    .filter(([, { isChanged }]) => !now || isChanged)
  if (!there.isChanged && !(now && boxes.length)) return undefined

  const seen = statesOf(boxes.filter(([field]) => stood === null || field in (stood ?? {}) || before?.has(field)))
  const sending = { place, boxes: new Map([[THERE, there], ...boxes]) }
  if (!now) return { ...sending, row: { key, changes: undefined, seen, gone: true } }
  const changes = { ...Object.fromEntries(boxes.map(([field, { means }]) => [field, means])), ...along }
  const isGone = [there.stands, ...there.sent].includes(false)
  const row = { key, changes, seen, there: !isGone && wasThere(key, stood), ...(rest && { rest: { ...now, ...rest } }) }
  return { ...sending, row }
}

/** It stands as it was sent, and its form knows. */
function forget({ place, boxes }: Sending): void {
  for (const field of boxes.keys()) heard.get(place)?.delete(field)
}

/** What was sent without an answer may have landed; with one it has not. */
function remember({ place, row, boxes }: Sending, answer: { status?: number }): void {
  for (const [field, { filled, stands, sent, means }] of boxes) {
    const isKnown = isHeard(answer) || [stands, ...sent].some(one => isSame(one, means))
    // Of a row that was taken off only that is in doubt.
    if (field === THERE || !row.gone) note(place, field, { filled, stands, sent: isKnown ? sent : [...sent, means] })
  }
}

interface Other {
  key: Fields
  /** Blank where the row is gone, */
  field: string
  /** and this undefined. */
  stands?: unknown
}

/** How a field stands by now, in the words of its form; or that its row is gone. */
export type Telling = (field: string, stands: unknown, key: Fields) => string

/** `name` is what its row is called, where a form has several. */
export function standsNow(field: string, stands: unknown, name = ''): string {
  if (stands === undefined) return `${name || field || 'it'} is gone now`
  const label = name ? `${name}: ${field}` : field
  if (typeof stands === 'boolean') return `${label} is ${stands ? '' : 'not '}ticked now`
  if (typeof stands === 'number' || (typeof stands === 'string' && !/^[\da-f-]{36}$/.test(stands)))
    return `${label} is ${stands === '' ? 'blank' : stands} now`
  return `${label} is ${stands === null ? 'blank' : 'another one'} now`
}

const inFull: Telling = (field, stands) => standsNow(field.replaceAll('_', ' '), stands)
const SAVE_AGAIN = 'Save again to put yours in its place.'
/** For boxes that are saved as they are left: they show what the other one has put there. */
export const TYPE_AGAIN = 'Type yours again to put it in its place.'
/** For what is taken off by itself. */
export const REMOVE_AGAIN = 'Press again to take it off all the same.'

/** What somebody else has put there is what stands from now on: the next save goes over it, or leaves it. */
function tell(table: string, sent: Sending[], others: Other[], telling: Telling, again: string): string {
  for (const { key, field, stands } of others) {
    const place = placeOf(table, key)
    const boxes = sent.find(one => one.place === place)!.boxes
    const isThere = stands !== undefined
    note(place, THERE, { filled: boxes.get(THERE)!.filled, stands: isThere, sent: [] })
    if (isThere) note(place, field, { filled: boxes.get(field)!.filled, stands, sent: [] })
  }
  const fields = [...new Set(others.map(({ key, field, stands }) => telling(field, stands, key)))]
  return `This has changed since you opened it: ${fields.join(', ')}. ${again}`
}

interface Saved<Name extends keyof Tables> {
  /** The rows that were written, as they stand now. */
  data: Row<Name>[] | null
  error: { message: string; code?: string } | null
  status: number
  /** What somebody else has changed, where that kept the save from being made. */
  others?: Other[]
}

/** Whoever saves it has seen it. */
export const DELETED = 'This has been deleted meanwhile.'

/**
 * The one way for a form to write. It writes what was changed there, takes off what was taken off, and leaves the rest as others have made it.
 * Where somebody else has changed the same field meanwhile nothing is written, and the error says so. What had no answer is written again by the
 * next save; a form that tells its unsaved work goes on from `inDoubt`.
 */
export async function saveRows<Name extends keyof Tables>(
  client: Client,
  table: Name,
  rows: FormRow<Name>[],
  telling: Telling = inFull,
  again = SAVE_AGAIN,
): Promise<Saved<Name>> {
  const sent = rows.flatMap(row => toSend(table, row) ?? [])
  if (!sent.length) return { data: [], error: null, status: 200 }
  const answer = await client.rpc('rn_rows_save', { p_table: table, p_rows: asJson(sent.map(({ row }) => row)) })
  const { error, status } = answer
  const said = answer.data as unknown as { rows?: Row<Name>[]; refused?: boolean; others?: Other[]; deleted?: true }
  for (const one of sent) (said?.rows ? forget : remember)(one, answer)
  if (error) return { data: null, error, status }
  const { others, rows: written = null, refused, deleted } = said
  if (others) return { data: null, error: { message: tell(table, sent, others, telling, again) }, status, others }
  if (deleted) return { data: null, error: { message: DELETED, code: 'deleted' }, status }
  return { data: written, error: refused ? { message: NOT_ALLOWED } : null, status }
}

const textOf = (value: unknown) => (typeof value === 'object' ? JSON.stringify(value) : `${value as string | number}`)
const isAlike = (one: unknown, other: unknown) => (isBlank(one) ? isBlank(other) : textOf(one) === textOf(other))

/**
 * The same for one row that has a status: it is written while `key`, which names that status, too, finds it. Answers no row and no error when it
 * has moved on.
 */
export async function amendRow<Name extends keyof Tables>(
  client: Client,
  table: Name,
  row: FormRow<Name>,
  telling: Telling = inFull,
  again = SAVE_AGAIN,
): Promise<Saved<Name>> {
  const sent = toSend(table, row)
  const rows = () => client.from(table as 'accounts')
  // A document carries its ink, which nobody needs back.
  const columns = Object.keys({ ...row.key, ...row.now }).join()
  const reading = () => rows().select(columns).match(row.key) as unknown as PromiseLike<Saved<Name>>
  if (!sent?.row.changes) return reading()
  const { changes, seen } = sent.row
  let write = rows()
    .update(changes as Partial<Insert<'accounts'>>)
    .match(row.key)
  for (const field of Object.keys(seen[0] ?? {})) {
    const stood = seen.map(one =>
      isBlank(one[field]) ? `${field}.is.null` : `${field}.eq.${JSON.stringify(textOf(one[field]))}`,
    )
    write = write.or([...new Set(stood)].join())
  }
  const answer = (await write.select(columns)) as unknown as Saved<Name>
  if (answer.data?.length) forget(sent)
  else remember(sent, answer)
  if (answer.error || answer.data!.length) return answer
  const there = await reading()
  const stands = there.data?.[0] as Fields | undefined
  if (!stands) return there
  const differing = Object.keys(row.now!).filter(field => field in changes && !isAlike(stands[field], changes[field]))
  const others = differing
    .filter(field => !seen.some(one => isAlike(one[field], stands[field])))
    .map(field => ({ key: row.key, field, stands: stands[field] }))
  if (others.length)
    return { ...there, data: null, error: { message: tell(table, [sent], others, telling, again) }, others }
  if (differing.length) return { ...there, data: null, error: { message: NOT_ALLOWED } }
  // Sent twice by the browser, it has landed before.
  forget(sent)
  return there
}
