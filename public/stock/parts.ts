// Finds the product that a part number means, with its name, billing number and case size. The ledger has many spellings of one number.
import { rnFetchAll, type ReadError, type Row } from '../data/index.ts'
import { client } from '../page/index.ts'
import { exactPart, normPart, partLayers, resolvePart } from '../session/index.ts'

interface Product {
  id: string
  part_no: string
  /** A shorter number for the same part; '' if it has none. */
  part_short: string
  /** The catalogue's description of the part, or else its category. */
  name: string
  /** What is in the package or the kit, in the catalogue's words. */
  contains: string
  /** The number under which the part is billed. */
  bill: string
  /** How many units are in a case; null if the catalogue doesn't say. */
  caseQty: number | null
  /** The manufacturer that bills the part; null if the distributor does. */
  oem: string | null
  /** Whether the part comes as a special order: no van carries it, and it is ordered only for a store that has asked for it. */
  isSpecial: boolean
}

/** A product as the catalogue has it. */
type ProductRow = Pick<
  Row<'rn_products'>,
  | 'id'
  | 'part_no'
  | 'part_short'
  | 'description'
  | 'category'
  | 'contains_raw'
  | 'bill_no'
  | 'case_qty'
  | 'oem'
  | 'special_order'
>

/** The products, by the spellings of their numbers. */
let layers = partLayers<Product>([])
/** What stores' shelves call a part, by normalized part number (`keyOf`). It is shown only for parts that have no name in the catalogue. */
export const LABEL = new Map<string, string>()

const productOf = ({
  id,
  part_no,
  part_short,
  description,
  category,
  contains_raw,
  bill_no,
  case_qty,
  oem,
  special_order,
}: ProductRow): Product => ({
  id,
  part_no,
  part_short: part_short ?? '',
  name: description || category || '',
  contains: contains_raw ?? '',
  bill: bill_no || part_no,
  caseQty: Number(case_qty) > 0 ? Number(case_qty) : null,
  oem: oem?.trim() || null,
  isSpecial: !!special_order,
})

/** The reading of the catalogue; null before the first one, and after one that failed. */
let reading: Promise<ReadError | null> | null = null

/** Reads the catalogue, once for all callers. It is read whole: if products were missing, a spelling could match the wrong one. */
export const loadProducts = (): Promise<ReadError | null> =>
  (reading ??= (async () => {
    const { data, error } = await rnFetchAll(() =>
      client
        .from('rn_products')
        .select('id, part_no, part_short, description, category, contains_raw, bill_no, case_qty, oem, special_order')
        .order('part_no'),
    )
    if (error) reading = null
    else layers = partLayers(data.map(productOf))
    return error
  })())

/** The product that a part number means, however it is spelled. */
export const prodOf = (part: string): Product | null => resolvePart(layers, part)
/** Whether several products match the number once its leading zeros are off. */
export const isAmbiguous = (part: string): boolean => layers.loose.get(normPart(part)) === null
/** The part number as the catalogue spells it. It is always saved in this spelling. */
export const canonOf = (part: string): string => prodOf(part)?.part_no ?? part
/** The normalized part number: the same for all spellings of one product. */
export const keyOf = (part: string): string => {
  const product = prodOf(part)
  return product ? exactPart(product.part_no) : normPart(part)
}
/** The billing number, to show and to sort by. It is never saved. */
export const billOf = (part: string): string => prodOf(part)?.bill ?? part
/** What the part is called; '' if nobody has named it. */
export const nameOf = (part: string): string => prodOf(part)?.name || LABEL.get(keyOf(part)) || ''
export const containsOf = (part: string): string => prodOf(part)?.contains ?? ''
/** How many units are in a case. */
export const caseOf = (part: string): number | null => prodOf(part)?.caseQty ?? null
/** The manufacturer that bills the part; null if the distributor does. */
export const oemOf = (part: string): string | null => prodOf(part)?.oem ?? null
export const isOemPart = (part: string): boolean => !!oemOf(part)

/** Rounds a quantity up to whole cases, and to one case at least: OEM parts are loaded in no other way. */
export const oemCaseSnap = (qty: number, caseQty: number | null): number =>
  caseQty && caseQty >= 2 ? Math.max(1, Math.ceil(qty / caseQty)) * caseQty : qty

/** Sorts parts by billing number, as text: the last digits are a container's size, and a product's sizes belong together. */
export const byBill = (a: { part_no: string }, b: { part_no: string }): number => {
  const [one, other] = [billOf(a.part_no), billOf(b.part_no)]
  return one < other ? -1 : one > other ? 1 : 0
}

/** Every product once, however many spellings of its part number there are. */
export const allProducts = (): Product[] => [
  ...new Map([...layers.exact.values()].map(product => [product.id, product])).values(),
]
