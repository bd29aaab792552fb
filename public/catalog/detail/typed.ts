// The product's form as text, and as the columns that are written from it.
import { exactPart, numberIn } from '../../session/index.ts'

/** One part of a kit, as it is typed. */
export interface KitLine {
  /** Made together with the line, so that a line that is sent twice is still one row of the database. */
  id: string
  part: string
  qty: string
}

/** What is typed on a product's form. */
export interface ProductForm {
  /** The short part number. */
  part_short: string
  description: string
  category: string
  size: string
  /** The size in ounces. */
  size_oz: string
  /** How many units are in a case. */
  case_qty: string
  special_order: boolean
  /** `product`, `equipment` or `promo`. */
  kind: string
  /** The name under which reports list the product. */
  report_as: string
  kit: KitLine[]
}

/**
 * The form as one text, to tell whether there is unsaved work. The product's kind, its name in reports and its prices are left out: if only these
 * were changed, nobody is asked before the changes are lost.
 */
export function detailSnapshot({
  part_short,
  description,
  category,
  size,
  size_oz,
  case_qty,
  special_order,
  kit,
}: ProductForm): string {
  const parts = kit.map(({ part, qty }) => [part.trim(), qty])
  return JSON.stringify([part_short, description, category, size, size_oz, case_qty, special_order, parts])
}

export const textOrNull = (typed: string): string | null => typed.trim() || null

/** Units in a case, rounded to a whole number. Null, for unknown, if nothing was typed, or if that number is below one. */
export const caseSize = (typed: string): number | null => Math.max(0, Math.round(numberIn(typed) ?? 0)) || null

/** The columns of the product, from what is typed. Blank text is null. */
export const columnsOf = (typed: ProductForm) => ({
  part_short: textOrNull(typed.part_short),
  description: textOrNull(typed.description),
  category: textOrNull(typed.category),
  size: textOrNull(typed.size),
  size_oz: numberIn(typed.size_oz),
  case_qty: caseSize(typed.case_qty),
  special_order: typed.special_order,
  kind: typed.kind || 'product',
  report_as: textOrNull(typed.report_as),
})

/** The kit's lines as rows for the database. Lines without a part are left out. */
export const kitRows = (kit: KitLine[]) =>
  kit
    .map(({ id, part, qty }) => ({ id, component_part_no: exactPart(part), qty: Math.max(0, numberIn(qty) ?? 0) || 1 }))
    .filter(row => row.component_part_no)
