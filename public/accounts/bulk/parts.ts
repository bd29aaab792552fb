// Part numbers on the cards that are not in the catalogue: one question for each, however many cards have it.
import { exactPart, normPart } from '../../session/index.ts'
import type { CardLine } from '../../workbook-reader/runsheet/shelf.ts'
import type { Product } from '../state.ts'
import type { ReviewedCard } from './cards.ts'

/** A part number on the cards that the catalogue lacks, and what somebody has answered about it. */
export interface UnknownPart {
  /** The part number as it is written on the first card that has it. */
  spelling: string
  /** How many shelf lines have this part number, and the names of their accounts. */
  lines: number
  accounts: string[]
  /** Whether two products fit this spelling, so that neither is taken. */
  ambiguous: boolean
  /** What becomes of lines with this number: they are imported as they are, get the number of a product (`point`), or are left out. */
  action: 'keep' | 'point' | 'skip'
  /** For the action "point": the typed number of the product that this spelling stands for. */
  target: string
  /** Whether the catalogue is to keep this spelling as the product's short name. */
  alias: boolean
}

/** Finds a product by its part number; null if none fits. */
type FindProduct = (part: string) => Product | null

/**
 * Lists the unknown part numbers on these cards. Answers that were given `before` stay with them. `loose`: products by number without leading zeros;
 * null where several fit.
 */
export function scanUnknownParts(
  cards: Pick<ReviewedCard, 'name' | 'shelf'>[],
  before: Map<string, UnknownPart>,
  resolve: FindProduct,
  loose: Map<string, Product | null>,
): Map<string, UnknownPart> {
  const unknownParts = new Map<string, UnknownPart>()
  for (const { name, shelf } of cards) {
    for (const { part_no } of shelf.ok ? shelf.items : []) {
      const spelling = part_no.trim()
      if (!spelling || resolve(spelling)) continue
      const key = exactPart(spelling)
      // What somebody has answered about this part number already, or else the answers that a new question begins with.
      const { action = 'keep', target = '', alias = false } = before.get(key) ?? {}
      const entry: UnknownPart = unknownParts.get(key) ?? {
        spelling,
        lines: 0,
        accounts: [],
        ambiguous: loose.get(normPart(spelling)) === null,
        action,
        target,
        alias,
      }
      entry.lines += 1
      if (!entry.accounts.includes(name)) entry.accounts.push(name)
      unknownParts.set(key, entry)
    }
  }
  return unknownParts
}

/** The product that somebody has named for an unknown part number. */
export const unknownTarget = ({ action, target }: UnknownPart, resolve: FindProduct): Product | null =>
  action === 'point' && target ? resolve(target) : null

/** The product that has this short name already. The import doesn't give it to a second one. */
export const aliasOwner = (spelling: string, products: Product[]): Product | undefined =>
  products.find(({ part_short }) => exactPart(part_short) === exactPart(spelling))

/** A card's shelf lines, with what was decided about unknown part numbers: some are left out, others get a product's number. */
export const applyPartDecisions = (
  lines: CardLine[],
  unknown: Map<string, UnknownPart>,
  resolve: FindProduct,
): CardLine[] =>
  lines.flatMap(line => {
    const entry = unknown.get(exactPart(line.part_no))
    if (entry?.action === 'skip') return []
    const product = entry && unknownTarget(entry, resolve)
    return product ? { ...line, part_no: product.part_no } : line
  })
