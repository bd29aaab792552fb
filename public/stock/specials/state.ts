// What the special-order card knows: the stores of this territory, what they asked for, and who people are.
import type { Row } from '../../data/index.ts'

export type SpecialOrder = Row<'rn_special_orders'>

/** The stores that are not retired, by name. */
export const SO_ACCTS = new Map<string, { name: string; distributor_id: string }>()
/** Who is behind an id; null where nobody can tell. */
export const SO_NAMES = new Map<string, string | null>()
export const SO_ROWS = new Map<string, SpecialOrder>()

export const so = {
  /** Finished ones are listed, too. */
  SO_SHOW_ALL: false,
}
