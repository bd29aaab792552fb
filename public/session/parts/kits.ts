// What a kit contains: as the price workbook writes it, and as the rows on file.
import type { Row } from '../../data/index.ts'

/** A part in a kit: its number, how many the kit has of it, and its place among the kit's parts. */
export interface Component {
  part: string
  qty: number
  pos: number
}

/** A count in brackets: (2). */
const countPattern = String.raw`\(\s*(\d+)\s*\)\s*`
/** A whole word such as 115, B5-2 or ABC12: at most three letters, a digit, and at least two more signs. */
const partPattern = String.raw`(?<![\p{L}\d_]-*)[a-z]{0,3}\d[a-z\d-]{2,}(?<!-)(?![\p{L}\d_])`
const countInFront = new RegExp(`^\\s*${countPattern}`)
const partsInText = new RegExp(`(?:${countPattern})?(${partPattern})`, 'giu')
/** A part with its count, as `containsOf` writes it: "(0.5) K7". */
const countedPart = String.raw`\((\d+(?:\.\d+)?)\) ((?=[a-z-]*\d)[a-z\d-]*[a-z\d])`
/**
 * A text that is nothing but a list of two such parts or more. Only there, a number as short as 12 or K7 is known to be a part. "(12) K7" alone may say
 * that K7 comes in twelves.
 */
const partList = new RegExp(`^(?:${countedPart}(?:[\\s,]+|$)){2,}$`, 'i')
const partsInList = new RegExp(countedPart, 'gi')
/** Sizes and grades, such as 12OZ or 5W30, which look like part numbers. */
const sizeOrGrade = /^\d+(OZ|ML|L|GAL|QT|LB|W\d+)$/

/** The parts that were found, with their numbers in capitals, and the count that stands before each of them, if there is one. */
const inCapitals = (found: Iterable<RegExpMatchArray>) =>
  [...found].map(([, qty, part]) => ({ qty, part: part!.toUpperCase() }))

/**
 * Finds the part numbers in a kit's text "Contains" (`raw`), among sizes, grades and other words. A count at the beginning of the text is for every
 * part, a count before a part is for that part alone. `desc`, `pn`: the description and the part number of the kit itself.
 */
export function parseContains(raw: string | null, desc: string | null, pn: string): Component[] {
  const text = (raw ?? '').trim()
  /** The count at the beginning of the text: as it is written there, and its digits alone. */
  const [start = '', all] = countInFront.exec(text) ?? []
  const isList = partList.test(text)
  // "Contains" often repeats names from the description. In a single product they are no parts, and are left out. In a list of parts, and in an
  // assembly, whose number begins with zeros, they are parts.
  const own = new Set(
    isList || pn.trim().startsWith('00') ? [] : inCapitals((desc ?? '').matchAll(partsInText)).map(({ part }) => part),
  )
  const found = isList ? text.matchAll(partsInList) : text.slice(start.length).matchAll(partsInText)
  return inCapitals(found)
    .filter(({ part }) => !sizeOrGrade.test(part) && !own.has(part))
    .map(({ qty, part }, pos) => ({ part, qty: Number(qty) || Number(all) || 1, pos }))
}

/** A part of a kit, as it is on file. `resolved_id`: the product that the part number means, or null. */
export type KitRow = Pick<Row<'rn_product_components'>, 'component_part_no' | 'qty' | 'position' | 'resolved_id'>

/** Groups the rows of several kits by the id of their kit. */
export function byKit<R extends { parent_id: string }>(rows: R[]): Map<string, R[]> {
  const kits = new Map<string, R[]>()
  for (const row of rows) kits.set(row.parent_id, [...(kits.get(row.parent_id) ?? []), row])
  return kits
}

/** What a kit contains, as text: the price workbook's own words, or a list of the parts if somebody has changed them since. */
export function containsOf(
  { part_no, description, contains_raw }: Pick<Row<'rn_products'>, 'part_no' | 'description' | 'contains_raw'>,
  rows: KitRow[],
): string | null {
  const kit = rows.toSorted((a, b) => a.position - b.position)
  /** The parts that the price workbook's words name. */
  const inWords = parseContains(contains_raw, description, part_no)
  const isSame =
    kit.length === inWords.length &&
    inWords.every(({ part, qty }, i) => part === kit[i]!.component_part_no && qty === Number(kit[i]!.qty))
  if (isSame) return contains_raw
  return kit.map(({ qty, component_part_no }) => `(${qty}) ${component_part_no}`).join(' ') || null
}

/**
 * What to write and to delete so that the rows on file become the wanted ones. Rows that differ are written over those at the same position, then the
 * surplus ones are deleted. If that is interrupted, a kit has too many parts, never none. Rows that were added after `onFile` was read stay.
 */
export function kitChanges<Wanted extends KitRow, OnFile extends KitRow & { id: string }>(
  onFile: OnFile[],
  rows: Wanted[],
) {
  /** The rows on file by their position in the kit. */
  const byPlace = new Map(onFile.map(row => [row.position, row]))
  const positions = new Set(rows.map(row => row.position))
  const isOnFile = (row: Wanted) => {
    const old = byPlace.get(row.position)
    return (
      old?.component_part_no === row.component_part_no &&
      Number(old.qty) === Number(row.qty) &&
      old.resolved_id === row.resolved_id
    )
  }
  return { written: rows.filter(row => !isOnFile(row)), surplus: onFile.filter(row => !positions.has(row.position)) }
}
