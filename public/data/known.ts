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

export interface FormRow<Name extends keyof Tables> {
  /** What finds it on file. */
  key: Partial<Insert<Name>>
  /** Its fields as they stand on the form, and as they are known to stand on file. */
  now: Partial<Insert<Name>>
  known?: Partial<Insert<Name>>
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

/** Rows that a login may not touch are left alone without an error. */
export const NOT_ALLOWED = 'this login may not change this'

/**
 * What fields may hold on file besides what their form knows, by their place: what was sent without an answer, and what somebody else had put there
 * when a save met it. That was told, so the next save goes over it.
 */
const open = new Map<string, unknown[]>()
const placeOf = (table: string, key: Fields, field: string) =>
  `${table} ${JSON.stringify(key, Object.keys(key).sort())} ${field}`

function leaveOpen(place: string, value: unknown): void {
  open.set(place, [...(open.get(place) ?? []), value])
}

/** Every state in which these fields may stand on file, for all that is known. */
function statesOf(fields: [string, unknown[]][]): Fields[] {
  const most = Math.max(0, ...fields.map(([, values]) => values.length))
  return Array.from({ length: most }, (_, i) =>
    Object.fromEntries(fields.map(([field, values]) => [field, values[i < values.length ? i : 0] ?? null])),
  )
}

function toSend<Name extends keyof Tables>(table: Name, { key, now, known, along, rest }: FormRow<Name>) {
  const stood: Fields = { ...known }
  for (const field of Object.keys(now)) {
    const others = open.get(placeOf(table, key, field))
    if (others) stood[field] = { oneOf: [...possible(stood[field]), ...others] } satisfies Doubt
  }
  const changes: Fields = changesOf<Fields>(now, stood)
  if (!Object.keys(changes).length) return []
  const seen = Object.keys(changes).filter(field => field in stood)
  const states = statesOf(seen.map(field => [field, possible(stood[field])]))
  return [{ key, changes: { ...changes, ...along }, seen: states, ...(rest && { rest: { ...now, ...rest } }) }]
}

interface Other {
  key: Fields
  field: string
  stands: unknown
}

/** How a field stands by now, in the words of its form. */
export type Telling = (field: string, stands: unknown, key: Fields) => string

export function standsNow(label: string, stands: unknown): string {
  if (typeof stands === 'boolean') return `${label} is ${stands ? '' : 'not '}ticked now`
  if (typeof stands === 'number' || (typeof stands === 'string' && !/^[\da-f-]{36}$/.test(stands)))
    return `${label} is ${stands || 'blank'} now`
  return `${label} is ${stands === null ? 'blank' : 'another one'} now`
}

function tell(table: string, others: Other[], telling: Telling): string {
  for (const { key, field, stands } of others) leaveOpen(placeOf(table, key, field), stands)
  const fields = [...new Set(others.map(({ key, field, stands }) => telling(field, stands, key)))]
  return `This has changed meanwhile: ${fields.join(', ')}. Save again to put yours in its place.`
}

/**
 * Writes what was changed on a form, and leaves the rest as others have made it. Answers the rows that were written, as they stand now. Where
 * somebody else has changed the same field meanwhile nothing is written, and the error says so. What had no answer is written again by the next
 * save; a form that tells its unsaved work goes on from `inDoubt`.
 */
export async function saveRows<Name extends keyof Tables>(
  client: Client,
  table: Name,
  rows: FormRow<Name>[],
  telling: Telling = (field, stands) => standsNow(field.replaceAll('_', ' '), stands),
): Promise<{ data: Row<Name>[] | null; error: { message: string; code?: string } | null; status: number }> {
  const sent = rows.flatMap(row => toSend(table, row))
  if (!sent.length) return { data: [], error: null, status: 200 }
  const fields = sent.flatMap(({ key, changes }) =>
    Object.entries(changes).map(([field, value]) => ({ place: placeOf(table, key, field), value })),
  )
  const answer = await client.rpc('rn_rows_save', { p_table: table, p_rows: asJson(sent) })
  const { error, status } = answer
  if (!isHeard(answer)) for (const { place, value } of fields) leaveOpen(place, value)
  if (error) return { data: null, error, status }
  const { rows: written = [], others } = answer.data as unknown as { rows?: Row<Name>[]; others?: Other[] }
  if (others) return { data: null, error: { message: tell(table, others, telling) }, status }
  for (const { place } of fields) open.delete(place)
  const isWhole = written.length === sent.length
  return { data: written, error: isWhole ? null : { message: NOT_ALLOWED }, status }
}
