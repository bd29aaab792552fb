// What an import of a price workbook writes, as rows for each table. Which columns it writes is decided once for the whole workbook: if only some
// rows of a bulk write had a column, the write would empty that column in the others.
import type { Insert, Row } from '../../data/index.ts'
import { containsOf, type KitRow } from '../../session/index.ts'
import { assign } from '../../theme/index.ts'
import { inForceBy, isUnchanged, memberAfter, type InForce, type PricePlan } from '../forecast.ts'
import { BASELINE_FROM, type Parsed, type Product } from '../workbook/read.ts'

/** Product columns by the heading that fills them. */
const FILLS = {
  part_short: 'part_short',
  description: 'description',
  category: 'category',
  size: 'size',
  size_oz: 'size_oz',
  treat: 'treat_gallons',
  case_qty: 'case_qty',
} as const

/** A column of the catalogue that an import may write. */
type Column = Exclude<keyof Product, 'part_no' | 'components'>

/** What an import writes of each product. */
export interface Columns {
  /** The columns of the catalogue that the workbook fills. */
  SHEET_HAS: Column[]
  /** The columns that a blank cell in the workbook never empties. */
  KEEP_COLS: Column[]
  /**
   * Whether kit contents are written at all. The column of contents may only repeat a product's description. Without a column of descriptions nobody
   * can tell, so the contents on file stay.
   */
  judgesKits: boolean
}

export function columnsToWrite({ seenCols, oem }: Parsed): Columns {
  /** The columns of the catalogue for which the workbook has a heading. */
  const filled = Object.entries(FILLS).flatMap(([key, column]) =>
    seenCols.has(key as keyof typeof FILLS) ? [column] : [],
  )
  const judgesKits = seenCols.has('contains') && seenCols.has('description')
  return {
    SHEET_HAS: [...filled, ...(oem.size ? (['oem'] as const) : [])],
    KEEP_COLS: filled.filter(column => column !== 'part_short'),
    judgesKits,
  }
}

/** What a product has in the columns that an import may write. */
type Values = Partial<Pick<Product, Column>>

/** A product of the catalogue. `contains_raw`: what the last import's workbook said about its contents. */
type KitOnFile = Pick<Row<'rn_products'>, 'part_no' | 'description' | 'contains_raw' | 'is_kit'>

/** A product as the catalogue has it, in the columns that are written. */
type OnFile = Values & { part_no: string }

/**
 * The products whose kit contents stay as they are, by part number. The workbook says of them what it said the last time, or what an export of the
 * catalogue would say, or nothing that can be read.
 */
export function unchangedKits(
  { products }: Parsed,
  onFile: (KitOnFile & { id: string })[],
  kits: Map<string, KitRow[]>,
): Map<string, KitRow[]> {
  return new Map(
    onFile.flatMap(known => {
      const rows = kits.get(known.id) ?? []
      const product = products.get(known.part_no)
      if (!product) return []
      const isUnread = product.contains_raw === undefined
      // A kit without contents has lost them to an import that broke off, and gets them again.
      const isSaidAgain = product.contains_raw === known.contains_raw && (rows.length > 0 || !known.is_kit)
      // If the workbook's words for the contents name no part, the kit contents on file stay, because somebody has entered them by hand.
      const isUnclear = !!product.contains_raw && !product.is_kit && rows.length > 0
      return isUnread || isSaidAgain || isUnclear || product.contains_raw === containsOf(known, rows)
        ? [[known.part_no, rows]]
        : []
    }),
  )
}

export interface Kept {
  /** How many values on file stay, although their cell in the workbook is blank. */
  values: number
  /** The case sizes on file that stay, although the workbook (`sheet`) has others. */
  cases: { part: string; kept: number; sheet: number }[]
  /** The short names that somebody has given, and that stay, although the workbook has others. */
  shorts: { part: string; kept: string }[]
}

const isBlank = (value: unknown) =>
  value === null || value === undefined || (typeof value === 'string' && !value.trim())
const lowerCased = (text: string | null | undefined) => (text ?? '').trim().toLowerCase()

/**
 * The products to be written, and which values of the catalogue stay in place of the workbook's (`kept`). A part that the manufacturer bills stays
 * marked as such, even if the workbook's tab of these parts lacks it, unless somebody has ticked that stores are billed for it (`untags`).
 */
export function productRows(
  { products, untags }: Parsed,
  { SHEET_HAS, KEEP_COLS }: Columns,
  onFile: OnFile[],
  distributor_id: string,
) {
  /** The products on file, by part number. */
  const catalogue = new Map(onFile.map(product => [product.part_no, product]))
  const kept: Kept = { values: 0, cases: [], shorts: [] }
  const rows = [...products.values()].map(product => {
    const part = product.part_no
    const productOnFile = catalogue.get(part)
    const keepsOnFile = (column: Column) =>
      product[column] === undefined || (column === 'oem' && !product.oem && !untags)
    const values: Values = Object.fromEntries(
      SHEET_HAS.map(column => [column, keepsOnFile(column) ? (productOnFile?.[column] ?? null) : product[column]]),
    )
    for (const column of KEEP_COLS) {
      if (!isBlank(values[column]) || isBlank(productOnFile?.[column])) continue
      assign(values, { [column]: productOnFile![column] })
      kept.values += 1
    }
    if (values.case_qty && productOnFile?.case_qty && productOnFile.case_qty !== values.case_qty) {
      kept.cases.push({ part, kept: productOnFile.case_qty, sheet: values.case_qty })
      values.case_qty = productOnFile.case_qty
    }
    // A short name that differs from the part number was given by somebody, and stays.
    const short = productOnFile?.part_short?.trim()
    const isCurated =
      short && lowerCased(short) !== lowerCased(part) && lowerCased(short) !== lowerCased(values.part_short)
    if (isCurated && SHEET_HAS.includes('part_short')) {
      kept.shorts.push({ part, kept: short })
      values.part_short = productOnFile!.part_short
    }
    return { distributor_id, part_no: part, ...values }
  })
  return { rows, kept }
}

/**
 * The workbook's own text about what each product contains, as rows for the catalogue. Products whose contents stay as they are (`unchanged`) are
 * left out.
 */
export const kitWords = ({ products }: Parsed, distributor_id: string, unchanged: Map<string, KitRow[]>) =>
  [...products.values()]
    .filter(({ part_no }) => !unchanged.has(part_no))
    .map(({ part_no, contains_raw = null, is_kit }) => ({ distributor_id, part_no, contains_raw, is_kit }))

/** Answers the id of the product that a part number means; null if there is none. */
type Resolve = (part: string) => string | null

/** The rows of the kits' contents. `parents` has the products' ids by part number; `resolve` finds the product that a part number in a kit means. */
export function componentRows(
  { products }: Parsed,
  parents: Map<string, string>,
  resolve: Resolve,
  distributor_id: string,
  keptKits = new Map<string, KitRow[]>(),
) {
  /** The places within the kits that have a part already. */
  const taken = new Set<string>()
  /** Parts that are left out, because another part of the kit has the same place. */
  const clashes: string[] = []
  const rows: (KitRow & { parent_id: string; distributor_id: string })[] = []
  for (const { part_no, components } of products.values()) {
    const parent_id = parents.get(part_no)
    if (!parent_id) continue
    const kitInWorkbook = components.map(({ part, qty, pos }) => ({
      component_part_no: part,
      qty,
      position: pos,
      resolved_id: null,
    }))
    for (const { component_part_no, qty, position, resolved_id } of keptKits.get(part_no) ?? kitInWorkbook) {
      const slot = `${parent_id} ${position}`
      if (taken.has(slot)) clashes.push(`${part_no} → ${component_part_no}`)
      else {
        const found = resolved_id ?? resolve(component_part_no)
        rows.push({ parent_id, distributor_id, component_part_no, qty, position, resolved_id: found })
      }
      taken.add(slot)
    }
  }
  return { rows, clashes }
}

/** Whether the imported prices have a start date. Then they are added beside those in force, and only where something changes. */
export const isDated = ({ withPricing, priceFrom }: Parsed): boolean => withPricing && priceFrom !== BASELINE_FROM

/** The rows that say which products are on which lists, with their prices. `plan`: how many are new, change or stay as they are. */
export function membershipRows(
  parsed: Parsed,
  lists: Map<string, string>,
  productIds: Map<string, string>,
  prices: InForce[],
  distributor_id: string,
): { rows: Insert<'rn_price_list_items'>[]; plan: Pick<PricePlan, 'changed' | 'brandNew' | 'unchanged'> } {
  const { withPricing, priceFrom } = parsed
  const dated = isDated(parsed)
  // A price without a start date is written over the earlier price without one, even if a dated price has replaced that since.
  const overwrites = withPricing && !dated
  /** Finds the price in force of a product on a list. */
  const inForce = inForceBy(prices)
  const upper = (part: string) => part.trim().toUpperCase()
  // The parts with prices on the tab "OEM Master". Each gets a row with the import's start date on all its lists, even if nothing changes, because
  // `writeOemPrices` only updates rows that exist.
  const corporatePrices = new Map(
    [...parsed.oem].flatMap(([part, prices]) => [upper(part), productIds.get(part)].map(key => [key, prices] as const)),
  )
  /** How many prices replace one that is in force, how many parts are new on a list, and how many prices stay as they are. */
  const plan = { changed: 0, brandNew: 0, unchanged: 0 }
  const rows: Insert<'rn_price_list_items'>[] = []
  for (const [listName, members] of parsed.lists) {
    const price_list_id = lists.get(listName)
    for (const [part, member] of members) {
      const product_id = productIds.get(part)
      if (!price_list_id || !product_id) continue
      /** The price in force, with which the new one is compared. */
      const current = overwrites ? undefined : inForce(price_list_id, product_id)
      /** The part's price on the tab "OEM Master", which counts on all lists. */
      const oem = withPricing ? (corporatePrices.get(upper(part)) ?? corporatePrices.get(product_id)) : undefined
      // If the price on the tab "OEM Master" can't be read, the price in force stays, and the list's own price doesn't replace it.
      const newMember = oem && oem.price === undefined ? { ...member, price: undefined } : member
      const afterImport = memberAfter(newMember, current)
      if (current && !oem && isUnchanged(afterImport, current)) {
        plan.unchanged += 1
        continue
      }
      plan[current ? 'changed' : 'brandNew'] += 1
      // A price with a start date is a new row, so all its columns are written. Without a date, the row may be on file already, and gets only what
      // the workbook says.
      const { advi, tech, price } = dated ? afterImport : newMember
      /** Says that the price comes from the master workbook; null if there is no price. */
      const master = price === null ? null : 'master'
      rows.push({
        price_list_id,
        product_id,
        distributor_id,
        // An import without prices supersedes nothing: its spiffs are written onto the row in force, if there is one.
        effective_from: dated ? priceFrom : (current?.effective_from ?? priceFrom),
        ...(advi !== undefined && { advisor_spiff: advi }),
        ...(tech !== undefined && { tech_spiff: tech }),
        ...(price !== undefined && {
          price,
          price_source: newMember.price === undefined ? (current?.price_source ?? null) : master,
        }),
        ...(dated && { incentive: current?.incentive ?? null }),
      })
    }
  }
  return { rows, plan }
}
