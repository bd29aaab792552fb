// What a line of a call says of its part, in one list: the sheet, its draft, a save and the merge of two saves go by it. What paper takes of that
// is named in `visit/paper/build.ts`.
import type { Row } from './types.ts'

const numberOf = (figure: unknown) => (figure === null || figure === undefined ? null : Number(figure))
const textOf = (words: unknown) => (typeof words === 'string' ? words.trim() : '') || null

/** Columns that say which line it is, or that follow from others. */
type Rest =
  | 'id'
  | 'distributor_id'
  | 'visit_id'
  | 'account_id'
  | 'part_no'
  | 'product_id'
  | 'suggested'
  | 'sort'
  | 'delivered'
  | 'lost_week'

const figures = {
  par_at_visit: numberOf,
  counted: numberOf,
  ordered: numberOf,
  lost_qty: (qty: unknown) => numberOf(qty) || null,
  lost_unit_value: numberOf,
  note: textOf,
} satisfies Record<Exclude<keyof Row<'rn_visit_lines'>, Rest>, (written: unknown) => number | string | null>

type Figure = keyof typeof figures
export type Figures = { [Name in Figure]: ReturnType<(typeof figures)[Name]> }
type Written = { [Name in Figure]?: unknown }

const reads = Object.entries(figures) as [Figure, (written: unknown) => unknown][]

/** As they are written down, wherever they come from: the database may answer numbers as text. A sheet asks for hundreds of lines at once. */
export function figuresOf(line: Written): Figures {
  const read: Record<string, unknown> = {}
  for (const [name, of] of reads) read[name] = of(line[name])
  return read as Figures
}

/** A line of a call that was saved, on file or on this device. */
export type CallLine = Pick<Row<'rn_visit_lines'>, 'id' | 'part_no' | 'product_id'> & Figures

export const callLine = (row: Written & { id: string; part_no: string; product_id?: string | null }): CallLine => ({
  id: row.id,
  part_no: row.part_no,
  product_id: row.product_id ?? null,
  ...figuresOf(row),
})

/** A line that says nothing: its stock level is the shelf's. */
export const { par_at_visit: _, ...emptied } = figuresOf({})
export const isWritten = (line: Written): boolean =>
  Object.values(figuresOf({ ...line, par_at_visit: null })).some(figure => figure !== null)

type Count = number | null | undefined
/** What fills the shelf up, below nothing when it is over its level. Exact: 2.3 less .8 would fall short of the half that goes up. */
export const fillUp = (par: Count, counted: Count): number | null =>
  par === null || par === undefined || counted === null || counted === undefined
    ? null
    : Number((par - counted).toFixed(3))
