// The figures of a call's line, as one list. The count sheet, its draft, saves, merges and the message about figures that two people have changed all
// use it. `visit/paper/build.ts` names the figures that paper shows.
import type { Row } from './types.ts'

const numberOf = (figure: unknown) => (figure === null || figure === undefined ? null : Number(figure))
const textOf = (words: unknown) => (typeof words === 'string' ? words.trim() : '') || null

/** Columns that aren't figures: they say which line it is, or follow from other columns. */
type OtherColumns =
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

/** How a figure is read, and what people know it as. */
interface FigureKind {
  /** Brings the figure into one form, whether it was typed or comes from the database. */
  read: (written: unknown) => number | string | null
  /** What the figure is called when two people are told that both have changed it; null for a figure that they aren't told of. */
  clashName: string | null
}

/** The figures by their columns. `par_at_visit`: the part's stock level at the time of the call. */
const figures = {
  par_at_visit: { read: numberOf, clashName: null },
  counted: { read: numberOf, clashName: 'count' },
  ordered: { read: numberOf, clashName: 'order' },
  /** Lost sales: how many units the store wanted and the van didn't have, and the price of one. */
  lost_qty: { read: (qty: unknown) => numberOf(qty) || null, clashName: 'lost' },
  lost_unit_value: { read: numberOf, clashName: null },
  note: { read: textOf, clashName: 'note' },
} satisfies Record<Exclude<keyof Row<'rn_visit_lines'>, OtherColumns>, FigureKind>

/** The column of a figure, such as `ordered`. */
export type Figure = keyof typeof figures
/** All figures of one line, by their columns. */
export type Figures = { [Name in Figure]: ReturnType<(typeof figures)[Name]['read']> }
/** A line's figures as they were typed, or as the database has answered them. */
type RawFigures = { [Name in Figure]?: unknown }

const figureKinds = Object.entries(figures) as [Figure, FigureKind][]
/** The figures that two people are told of when both have changed them, each with its name in that message. */
export const clashNames = new Map(
  figureKinds.flatMap(([name, { clashName }]) => (clashName ? [[name, clashName] as const] : [])),
)

/** A line's figures in one form: the database may answer numbers as text. This has to be fast: a count sheet asks for hundreds of lines at once. */
export function figuresOf(line: RawFigures): Figures {
  const read: Record<string, unknown> = {}
  for (const [name, kind] of figureKinds) read[name] = kind.read(line[name])
  return read as Figures
}

/** A line of a call that was saved, on file or on this device. */
export type CallLine = Pick<Row<'rn_visit_lines'>, 'id' | 'part_no' | 'product_id'> & Figures

export const callLine = (row: RawFigures & { id: string; part_no: string; product_id?: string | null }): CallLine => ({
  id: row.id,
  part_no: row.part_no,
  product_id: row.product_id ?? null,
  ...figuresOf(row),
})

/** The figures of an empty line. The stock level isn't one of them, because it comes from the shelf. */
export const { par_at_visit: _, ...emptyFigures } = figuresOf({})
/** Whether a line has any figure besides its stock level. */
export const hasFigures = (line: RawFigures): boolean =>
  Object.values(figuresOf({ ...line, par_at_visit: null })).some(figure => figure !== null)

type Quantity = number | null | undefined
/**
 * What is missing on the shelf, negative when it holds too much. Rounded to thousandths: 2.3 − 0.8 comes out slightly below 1.5, and would later be
 * rounded down instead of up.
 */
export const missingOnShelf = (par: Quantity, counted: Quantity): number | null =>
  par === null || par === undefined || counted === null || counted === undefined
    ? null
    : Number((par - counted).toFixed(3))
