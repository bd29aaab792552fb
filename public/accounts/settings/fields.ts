// The settings of a store, defined once: what the form shows of each column, and what is stored of what was typed.
import { fractionOf, numberIn, PAY_WAYS } from '../../session/index.ts'
import type { Settings } from '../state.ts'

/** A box of the settings form. */
interface Field {
  /** What the box is about: the account, its billing address, or its headcount. */
  group: 'acct' | 'bill' | 'ppl'
  column: keyof Settings
  label: string
  /** What the box takes. For `terms` and `list` it is a list to choose from. */
  kind: 'text' | 'number' | 'notes' | 'terms' | 'list'
  /** A remark beside the box. */
  hint?: string
  /** Whether the box takes a whole line of the form. */
  wide?: boolean
  /** The lowest and the highest number that the box takes. */
  min?: number
  max?: number
  /** With a step the box takes decimals, without one only whole numbers. */
  step?: number
  /** The most characters that the box takes. */
  length?: number
  /** The box shows a percent, which is stored as a fraction. */
  percent?: boolean
  /** Until somebody types in the box, it shows how many people of this kind the store has. */
  counts?: 'advisor' | 'technician'
}

const text = (group: Field['group'], column: Field['column'], label: string, more: Partial<Field> = {}): Field => ({
  group,
  column,
  label,
  kind: 'text',
  ...more,
})
const number = (group: Field['group'], column: Field['column'], label: string, more: Partial<Field>): Field => ({
  group,
  column,
  label,
  kind: 'number',
  ...more,
})

/** The boxes of the settings form, in their order. */
export const FIELDS: Field[] = [
  { group: 'acct', column: 'price_list_id', label: 'Price list', kind: 'list' },
  {
    group: 'acct',
    column: 'account_type_id',
    label: 'Type of account',
    kind: 'list',
    hint: 'how it counts in reporting — not who serves it',
  },
  text('acct', 'account_no', 'Account #'),
  text('acct', 'oem_account_no', 'OEM account #'),
  { group: 'acct', column: 'terms', label: 'Terms', kind: 'terms', hint: 'independents say how they pay' },
  number('acct', 'call_frequency_weeks', 'Call frequency', { hint: 'in weeks', min: 0, max: 52 }),
  number('acct', 'labor_rate', 'Labor rate', { hint: 'per hour', min: 0, step: 0.01 }),
  number('acct', 'markup', 'Parts markup %', {
    hint: 'a percent — 67 means cost x 1.67',
    min: 0,
    step: 0.1,
    percent: true,
  }),
  text('acct', 'manufacturer', 'Manufacturer'),
  text('acct', 'group_name', 'Group'),
  text('acct', 'phone', 'Phone'),
  text('acct', 'address', 'Address', { wide: true }),
  text('acct', 'city', 'City'),
  text('acct', 'state', 'State', { length: 2 }),
  text('acct', 'postal_code', 'ZIP'),
  { group: 'acct', column: 'notes', label: 'Notes', kind: 'notes', wide: true },
  text('bill', 'bill_to_name', 'Made out to', { hint: 'blank uses the account’s own name', wide: true }),
  text('bill', 'bill_to_address', 'Address', { wide: true }),
  text('bill', 'bill_to_city', 'City'),
  text('bill', 'bill_to_state', 'State', { length: 2 }),
  text('bill', 'bill_to_postal_code', 'ZIP'),
  number('ppl', 'advisor_count', 'Advisors', { min: 0, max: 999, counts: 'advisor' }),
  number('ppl', 'technician_count', 'Technicians', { min: 0, max: 999, counts: 'technician' }),
]

/** The tick boxes. `by`: whether one is ticked in a new account. `hint`: a remark behind the label. */
export const CHECKS = [
  { column: 'po_required', label: 'Purchase order required', hint: 'reps aren’t reminded', by: false },
  { column: 'is_delivery', label: 'Delivered', hint: '', by: false },
  { column: 'active', label: 'Active — still on the route', hint: 'only retiring takes it off', by: true },
] as const

/** The boxes for headcounts. */
export const COUNTED = FIELDS.filter(({ counts }) => counts)

/** The payment terms that can be chosen. */
export const TERMS = ['Net 30', 'COD', ...Object.values(PAY_WAYS).map(({ word }) => word)]

/** A fraction as a percent to two places; empty for none. */
export function rnPct(fraction: number | string | null | undefined): string {
  const number = fraction === null || fraction === undefined || fraction === '' ? NaN : Number(fraction)
  return Number.isNaN(number) ? '' : String(Math.round(number * 10_000) / 100)
}

/** What a field's box shows of an account's settings (`row`). */
export const boxText = ({ column, percent }: Field, row: Partial<Settings> | undefined): string =>
  percent ? rnPct(row?.[column] as number | null) : String(row?.[column] ?? '')

/** The value to store for what was typed. */
export function valueToStore({ kind, step, percent }: Field, typed: string): string | number | null {
  if (kind !== 'number') return typed.trim() || null
  const figure = percent ? fractionOf(typed) : numberIn(typed)
  return step || figure === null ? figure : Math.trunc(figure)
}

/** An account's settings as the form holds them, by column. */
export type TypedSettings = Partial<Record<keyof Settings, string | number | boolean | null>>

/** Whether anything was filled in. Tick boxes don't count, because they have defaults. */
export const hasAnything = (typed: TypedSettings): boolean => FIELDS.some(({ column }) => (typed[column] ?? '') !== '')
