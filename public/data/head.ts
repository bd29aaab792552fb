// The fields of a call itself, as one list, like that of its lines' figures in `line.ts`. The boxes around the count sheet, drafts, saves, merges and
// the message about what two people have changed all use it.
import type { Row } from './types.ts'

type Call = Row<'rn_visits'>

/** Columns that aren't fields: they say which call it is, or the database or the save fills them in. */
type OtherColumns =
  | 'id'
  | 'distributor_id'
  | 'account_id'
  | 'account_name'
  | 'territory_id'
  | 'source'
  | 'carried_by_rep'
  | 'merged'
  | 'unread'
  | 'created_at'
  | 'updated_at'
  | 'heard_until'

/** How far the call has come, and how it went. Of two saves, the later one counts. */
export const stateFields = ['status', 'outcome', 'outcome_reason', 'visited_by'] as const
type StateField = (typeof stateFields)[number]

/**
 * What people type about the call as a whole, by column. `clashName`: what the field is called when two people are told that both have changed it;
 * null for a field that they aren't told of.
 */
const typed = {
  visit_date: { clashName: 'date' },
  // The last day of the week in which the call counts.
  week_ending: { clashName: null },
  // The notes of two people are joined.
  notes: { clashName: null },
} satisfies Record<Exclude<keyof Call, OtherColumns | StateField>, { clashName: string | null }>

/** The column of a field that people type, such as `notes`. */
export type TypedField = keyof typeof typed
/** The fields of a call, by their columns. */
export type CallHead = Pick<Call, TypedField | StateField>

export const typedFields = Object.keys(typed) as TypedField[]
/** The fields that two people are told of when both have changed them, each with its name in that message. */
export const typedClashNames = new Map<TypedField, string>(
  typedFields.flatMap(name => (typed[name].clashName ? [[name, typed[name].clashName]] : [])),
)

/** Only what people have typed about the call. What is missing is null. */
export const typedOf = (call: Partial<CallHead>): Pick<Call, TypedField> =>
  Object.fromEntries(typedFields.map(name => [name, call[name] ?? null])) as Pick<Call, TypedField>
