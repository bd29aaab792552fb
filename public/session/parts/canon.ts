// Finds the catalogue's product for a part number as somebody has written it. Leading zeros can tell two products apart, so the exact spelling is
// tried first. A spelling that could mean two products finds none: a missing product is noticed, but a wrong one would be billed and taken from
// stock.
import { rnFallback, rnKeyFor, type Client, type Row } from '../../data/index.ts'

/** A part number as somebody has written it. */
type Written = string | number | null | undefined

/** A part number as it is compared with others: without white space around it, in capitals. */
export const exactPart = (written: Written): string =>
  String(written ?? '')
    .trim()
    .toUpperCase()

/** A part number in capitals and without its leading zeros. */
export const normPart = (written: Written): string => exactPart(written).replace(/^0+(?=.)/s, '')

/** The key by which the database finds a part: its number without any white space. Numbers that differ in white space alone have the same key. */
export const partKey = (written: Written): string => exactPart(written).replace(/\s+/g, '')

/** A product with the numbers by which it is found. `part_short`: another spelling of its part number, mostly a shorter one. */
interface Spelled {
  part_no: string
  part_short?: string | null
}

/** Products by their part numbers: as they are written (`exact`), and without leading zeros (`loose`), null where several share such a number. */
export interface PartLayers<Product> {
  exact: Map<string, Product>
  loose: Map<string, Product | null>
}

/** Makes the maps by which `resolvePart` finds a product. */
export function partLayers<Product extends Spelled>(products: Product[]): PartLayers<Product> {
  const exact = new Map(products.map(product => [exactPart(product.part_no), product]))
  const loose = new Map<string, Product | null>()
  for (const product of products) {
    const short = exactPart(product.part_short)
    if (!exact.has(short)) exact.set(short, product)
    for (const key of [normPart(product.part_no), normPart(short)]) {
      const holder = loose.get(key)
      loose.set(key, holder === undefined || holder?.part_no === product.part_no ? product : null)
    }
  }
  // An empty text names no product.
  exact.delete('')
  loose.delete('')
  return { exact, loose }
}

/** The product that a written part number means; null if there is none, or if it could mean several. */
export const resolvePart = <Product>({ exact, loose }: PartLayers<Product>, written: Written): Product | null =>
  exact.get(exactPart(written)) ?? loose.get(normPart(written)) ?? null

/** The columns that are read of each product. */
const columns = 'id, part_no, part_short, case_qty, oem, special_order, description, bill_no, kind'

/**
 * A product of the catalogue. `case_qty`: how many pieces are in a case. `bill_no`: the number under which the part is billed, if that is another
 * one.
 */
export type CanonRow = Pick<
  Row<'rn_products'>,
  'id' | 'part_no' | 'part_short' | 'case_qty' | 'oem' | 'special_order' | 'description' | 'bill_no' | 'kind'
>

/** For each spelling of a part number, the catalogue's own number. Null until the catalogue is loaded, like the next two values. */
export let RN_CANON: Map<string, string> | null = null
/** The catalogue's own part number by a spelling without leading zeros; null where several products share that spelling. */
export let RN_CANON_LOOSE: Map<string, string | null> | null = null
/** All products of the catalogue. */
export let RN_CANON_ROWS: CanonRow[] | null = null

/** The catalogue's products by all ways to write their part numbers. */
let layers: PartLayers<CanonRow> = partLayers([])

/** Notes these products as the catalogue that the page works with. */
function storeCatalogue(rows: CanonRow[]): CanonRow[] {
  layers = partLayers(rows)
  RN_CANON = new Map()
  for (const [key, row] of layers.exact) RN_CANON.set(key, row.part_no)
  RN_CANON_LOOSE = new Map()
  for (const [key, row] of layers.loose) RN_CANON_LOOSE.set(key, row && row.part_no)
  return (RN_CANON_ROWS = rows)
}

/** Loads the catalogue once for the page; an empty answer means that nothing could be read, and the next call reads again. */
export async function rnLoadCanon(client: Client): Promise<CanonRow[]> {
  if (RN_CANON_ROWS) return RN_CANON_ROWS
  const rows = await readCatalogue(client)
  return rows.length ? storeCatalogue(rows) : rows
}

/** Loads the catalogue from the device's copy, if that is complete. The caller renews it later (`rnRenewCanon`). */
export async function rnCanonOfDevice(client: Client): Promise<boolean> {
  if (RN_CANON_ROWS) return true
  const rows = await readCatalogue(
    client,
    async page => (await rnFallback(rnKeyFor(page, 'rn_products'))) as CataloguePage | null,
  )
  // The catalogue may have come from the backend by now.
  if (rows.length && !RN_CANON_ROWS) storeCatalogue(rows)
  return !!RN_CANON_ROWS
}

/** Reads the catalogue again. Answers whether it has changed; null when it could not be read. */
export async function rnRenewCanon(client: Client): Promise<boolean | null> {
  const rows = await readCatalogue(client)
  if (!rows.length) return null
  if (JSON.stringify(rows) === JSON.stringify(RN_CANON_ROWS)) return false
  storeCatalogue(rows)
  return true
}

/** One page of the catalogue, as one request answers it: at most a thousand products. */
interface CataloguePage {
  data: CanonRow[] | null
  error?: unknown
}

/** Reads the whole catalogue. If one request fails, the answer is empty: with half a catalogue, spellings would match the wrong products. */
async function readCatalogue(
  client: Client,
  /** Where each page of the catalogue comes from: from the backend, unless the caller looks somewhere else. */
  answer: (asked: PromiseLike<CataloguePage>) => PromiseLike<CataloguePage | null> = asked => asked,
): Promise<CanonRow[]> {
  const rows: CanonRow[] = []
  for (;;) {
    const page = await answer(
      client
        .from('rn_products')
        .select(columns)
        .order('part_no')
        .order('id')
        .range(rows.length, rows.length + 999),
    )
    if (!page?.data || page.error) return []
    rows.push(...page.data)
    if (page.data.length < 1000) return rows
  }
}

/** A key for comparing part numbers: the same for all ways to write the number of one product. */
export const rnKeyOf = (written: Written): string => exactPart(rnCanonRow(written)?.part_no) || normPart(written)

/** The catalogue's product that a written part number means; null if there is none, or if it could mean several. */
export const rnCanonRow = (written: Written): CanonRow | null => resolvePart(layers, written)
