// Finds the catalogue's part numbers for those of a master price workbook. A matrix, a tab that is priced for one group of dealers, spells them as
// these dealers' systems do. Taken over as they are, such numbers would bring products into the catalogue a second time.

import { exactPart, normPart, partKey } from '../../session/index.ts'
import { grouped } from '../../theme/index.ts'

/** A part of the catalogue. `oem`: if the manufacturer bills it, its brand. */
export interface Spelled {
  part_no: string
  part_short: string | null
  description?: string | null
  oem?: string | null
}

/** Finds the catalogue's part for a number on a matrix, a tab that is priced for one group of dealers. `isNew`: the catalogue lacks it. */
export function foldOnto(catalogue: Spelled[]): (written: string) => { part_no: string; isNew: boolean } {
  /** The catalogue's part numbers. */
  const exact = new Set(catalogue.map(({ part_no }) => part_no))
  /** The catalogue's part numbers, by the same number in capitals. `shorts` has them by the part's short number. */
  const numbers = new Map<string, string | null>()
  const shorts = new Map<string, string | null>()
  // A spelling that several products share gets null, because nobody can tell which of them it means.
  const claim = (spellings: typeof numbers, spelling: string, part_no: string) => {
    const key = spelling.trim().toUpperCase()
    spellings.set(key, spellings.has(key) && spellings.get(key) !== part_no ? null : part_no)
  }
  for (const { part_no, part_short } of catalogue) {
    claim(numbers, part_no, part_no)
    if (part_short) claim(shorts, part_short, part_no)
  }
  return written => {
    const part_no = written.replaceAll('*', '-')
    const key = part_no.toUpperCase()
    /** The catalogue's number for this part. Nothing if there is none, or if several would fit. */
    const owner = exact.has(part_no) ? part_no : numbers.has(key) ? numbers.get(key) : shorts.get(key)
    return { part_no: owner ?? part_no, isNew: !owner }
  }
}

/**
 * Finds the catalogue's part for a short number on a price list or on the tab "OEM Master". `isNew`: the number becomes a part of its own, because
 * several parts have that short number, or because it is listed beside the part itself. Any other number stays as it is written. `listed`: the numbers
 * on the price lists, and those on "OEM Master", by `partKey`. A part may well be on one of them in full, and on the other by its short number.
 */
export function lengthen(catalogue: Spelled[], listed: Set<string>[]): ReturnType<typeof foldOnto> {
  const withoutZeros = (part: string) => normPart(partKey(part))
  /** The catalogue's part numbers, without leading zeros. None of them is taken for a short number: the page asks about lost zeros. */
  const numbers = new Set(catalogue.map(({ part_no }) => withoutZeros(part_no)))
  /** The parts of the catalogue, by their short number. */
  const shorts = grouped(catalogue, ({ part_short }) => partKey(part_short))
  return written => {
    const [part, ...others] = numbers.has(withoutZeros(written)) ? [] : (shorts.get(partKey(written)) ?? [])
    const isBeside = (numbers: Set<string>) => numbers.has(partKey(written)) && numbers.has(partKey(part?.part_no))
    const isNew = !!part && (others.length > 0 || listed.some(isBeside))
    return { part_no: part && !isNew ? part.part_no : written, isNew }
  }
}

/**
 * A part number as the catalogue spells it. A new part gets the spelling that comes first in the workbook. Capitals and blanks make no difference.
 */
export function asSpelled(catalogue: Spelled[]): (written: string) => string {
  /** The catalogue's part numbers. */
  const exact = new Set(catalogue.map(({ part_no }) => part_no))
  /** The spelling that counts for each part number, by the number in capitals and without blanks. */
  const known = new Map(catalogue.map(({ part_no }) => [partKey(part_no), part_no]))
  return written => {
    const key = partKey(written)
    if (!known.has(key)) known.set(key, written)
    return exact.has(written) ? written : known.get(key)!
  }
}

/**
 * Finds the parts on file whose numbers differ from a new one only by leading zeros. The new number may have lost them in a spreadsheet, or mean
 * another part.
 */
export function twinsIn(catalogue: Spelled[]): (written: string) => Spelled[] {
  const onFile = new Set(catalogue.map(({ part_no }) => exactPart(part_no)))
  /** The parts of the catalogue, by their number without leading zeros. */
  const alike = grouped(catalogue, ({ part_no }) => normPart(part_no))
  return written => (onFile.has(exactPart(written)) ? [] : (alike.get(normPart(written)) ?? []))
}
