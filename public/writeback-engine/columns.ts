// Finds the column of a part, even if the part's number and the column's heading are spelled differently.
import type { Heading } from './grid.ts'

/** Turns a part number into the key by which it is compared. */
export type KeyOf = (part: string) => string
/** The number of a part's column, from 1 on; undefined if the part has none. */
export type ColumnOf = (part: string) => number | undefined

/** A part number in capitals, without spaces around it. The name means "upper case", and not the barcode. */
export const upc = (part: string): string => part.trim().toUpperCase()
export const strip0 = (key: string): string => key.replace(/^0+(?=\d)/, '')
/** A part number without case, punctuation and leading zeros. */
export const squash = (part: string) => strip0(upc(part).replace(/[^A-Z0-9]/g, ''))

/**
 * Finds the column of a part. A heading with exactly this spelling goes first. Looser comparisons count only where a single column can be meant, and
 * never a column that the catalogue knows for another product: 12 and 0012 can be two products, and nobody would notice a count in the wrong column.
 * `canon` answers the product's own number, or nothing for a part that the catalogue lacks.
 */
export function colMap(headers: Heading[], canon: KeyOf | null = null): ColumnOf {
  const columnsByPart = new Map(headers.map(({ part, col }) => [upc(part), col]))
  const productOf = canon ?? (() => '')
  /** Ways to compare part numbers less strictly, each with the headings in the form in which it compares them. */
  const looser = [(part: string) => strip0(upc(part)), squash, productOf].map(keyOf => ({
    keyOf,
    headings: headers.map(({ part, col }) => ({ col, key: keyOf(part), product: productOf(part) })),
  }))
  return part => {
    const column = columnsByPart.get(upc(part))
    if (column) return column
    const own = productOf(part)
    for (const { keyOf, headings } of looser) {
      const key = keyOf(part)
      const found = headings.filter(each => key && each.key === key && (!own || !each.product || each.product === own))
      if (new Set(found.map(({ col }) => col)).size === 1) return found[0]!.col
    }
    return undefined
  }
}
