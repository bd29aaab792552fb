// Reads one workbook that somebody imports. This runs on a thread of its own, so that the page stays usable. What it has to know of the catalogue
// comes as `Known`.
import {
  exactPart,
  normPart,
  openWorkbook,
  partLayers,
  resolvePart,
  rnSetWeekEnd,
  rnVisitDateCheck,
  withCellTexts,
} from '../session/index.ts'
import { isEquipmentBook, parseEquipmentBook, type EquipmentBook } from './equipment.ts'
import { cardName, parseCard, type Card } from './runsheet/card.ts'
import { unreadIn, type KeyOf, type Unread, type WorkBook } from './runsheet/cells.ts'
import { peopleAndAge } from './runsheet/people.ts'
import { applyPricing, markupFromPricing, parsePricing, type Priced } from './runsheet/pricing.ts'
import type { Age } from './runsheet/identity.ts'
import { parseShelf } from './runsheet/shelf.ts'
import { storeBooks, type StoreBook } from './runsheet/stores.ts'
import { parseVisits } from './runsheet/visits.ts'

/** What the reader has to know before it reads a workbook: the catalogue, the day on which payout weeks end, and today. */
export interface Known {
  products: { part_no: string; part_short: string | null }[]
  weekEndsOn: number
  today: string
}

/** What was read of one store's card, the workbook in which the store was kept. */
export interface CardReading {
  /** The store's own tab, in a workbook that a chain keeps for several stores; null in any other. */
  store: string | null
  /** The store's name, as the workbook has it. */
  name: string
  /** How old the workbook is. */
  age: Age
  /** What the workbook says of the store itself. */
  card: Card
  /** Whether the workbook has a "Set Up Sheet". */
  su: boolean
  /** Whether the workbook has an "Info Sheet". */
  info: boolean
  /** Who earns incentives at the store. */
  spiff: ReturnType<typeof peopleAndAge>['spiff']
  /** The parts that the store carries. */
  shelf: ReturnType<typeof parseShelf>
  /** How well the "Pricing" tab and the shelf fit together. */
  priced: Priced
  /** Why nothing was read from the "Pricing" tab; null if something was. */
  unpriced: string | null
  /** The store's past calls. */
  visits: ReturnType<typeof parseVisits>
  /** Cells that can't be read, by tab and row. */
  unread: string[]
}

/** What was read of a file: the cards of one store or several, or the machines that are lent to the stores. */
export interface FileReading {
  cards: CardReading[]
  /** The lent machines, if the file is a workbook of these. */
  equipment?: EquipmentBook
  /** Why nothing, or nothing further, was read from the file. */
  skip?: string
}

const messageOf = (error: unknown) => (error instanceof Error && error.message) || String(error)

function readCard({ wb, over }: StoreBook, file: string, keyOf: KeyOf, today: string): CardReading | Unread {
  const read = parseCard(wb)
  if (!read.ok) return { ok: false, why: 'no Set Up Sheet or Info Sheet' }
  const card = { ...read.card, ...over?.card }
  const [shelf, pricing] = [parseShelf(wb, keyOf), parsePricing(wb, keyOf)]
  markupFromPricing(card, pricing)
  /** How well the "Pricing" tab and the shelf fit together. */
  const priced = applyPricing(shelf, pricing, card.markup, keyOf)
  const visits = parseVisits(wb, shelf.ok ? shelf.items : [], keyOf, (date, week) =>
    rnVisitDateCheck(date, week, today),
  )
  /** `spiff`: the people on the workbook's spiff tab. `age`: how old the workbook is. */
  const { spiff, age } = peopleAndAge(wb, visits, file, Number(today.slice(0, 4)))
  return {
    store: over?.tab ?? null,
    name: over?.name ?? cardName(card, file),
    age,
    card,
    su: read.su,
    info: read.info,
    spiff,
    shelf,
    priced,
    unpriced: pricing.ok ? null : pricing.why,
    visits,
    unread: unreadIn(read, shelf, pricing, spiff, visits),
  }
}

/** What the page sends to the thread that reads workbooks, and what it gets back. `says`: how far the reading is, in words. */
export type ToReader = { known: Known } | { file: File }
export type FromReader = { says: string } | { reading: FileReading }

/** Reads a workbook. `say` is told in words how far it is. */
export type ReadFile = (file: File, say: (words: string) => void) => Promise<FileReading>

export function fileReader({ products, weekEndsOn, today }: Known): ReadFile {
  rnSetWeekEnd(weekEndsOn)
  const productsBySpelling = partLayers(products)
  /** The keys that were found so far, by part number as written. All spellings of a product have the same key. */
  const keys = new Map<string, string>()
  // A key is asked for at every cell of a runsheet, so known ones are kept.
  const keyOf = (part: string) => {
    const known = keys.get(part)
    if (known !== undefined) return known
    const key = exactPart(resolvePart(productsBySpelling, part)?.part_no) || normPart(part)
    keys.set(part, key)
    return key
  }

  return async (file, say) => {
    say(`Opening ${file.name}…`)
    let book: WorkBook
    try {
      book = await openWorkbook(file, withCellTexts)
    } catch (error) {
      return { cards: [], skip: `could not read — ${messageOf(error)}` }
    }
    const cards: CardReading[] = []
    try {
      say(`${file.name}: ${book.SheetNames.length} tabs — working out what kind of workbook it is…`)
      if (isEquipmentBook(book)) return { cards, equipment: parseEquipmentBook(book, say) }
      say(`${file.name}: reading the card…`)
      const stores = storeBooks(book, file.name, keyOf)
      if (stores.length > 1)
        say(`${file.name}: ${stores.length} stores, one tab each — reading each as its own account…`)
      for (const store of stores) {
        const card = readCard(store, file.name, keyOf, today)
        if ('why' in card) return { cards, skip: card.why }
        cards.push(card)
      }
      return { cards }
    } catch (error) {
      return { cards, skip: `failed while reading — ${messageOf(error)}` }
    }
  }
}
