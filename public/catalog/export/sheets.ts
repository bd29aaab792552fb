// The master price workbook as it is written: an overview, then a tab for each price list, under headings that the import reads.
import type { Row } from '../../data/index.ts'
import { byKit, containsOf, toCents, type Cell, type KitRow, type NewSheet } from '../../session/index.ts'
import type { PriceList, Product } from '../state.ts'

/** A product's price that is in force today on one list, with the payouts for a sale. */
type PriceInForce = Pick<
  Row<'rn_current_prices'>,
  'price_list_id' | 'product_id' | 'price' | 'price_source' | 'advisor_spiff' | 'tech_spiff' | 'effective_from'
>

/** One part of a kit. `parent_id`: the id of the kit, which is a product itself. */
type Contents = KitRow & { parent_id: string }

/** The tabs of the workbook, and how many lists, products and prices are in it. */
interface MasterWorkbook {
  sheets: NewSheet[]
  lists: number
  products: number
  prices: number
}

const money = (amount: number | null | undefined): number | null =>
  amount === null || amount === undefined ? null : toCents(Number(amount))

/** Makes the tabs of the workbook. A price list without any price in force gets none. */
export function masterWorkbook(
  products: Product[],
  lists: PriceList[],
  prices: PriceInForce[],
  contents: Contents[],
): MasterWorkbook {
  // The parts of each kit, by the kit's id.
  const kits = byKit(contents)
  // The price in force of each product, by price list and product.
  const byList = new Map(lists.map(({ id }) => [id, new Map<string | null, PriceInForce>()]))
  for (const price of prices) byList.get(price.price_list_id)?.set(price.product_id, price)
  const exportedLists = lists.filter(({ id }) => byList.get(id)!.size)
  const sorted = products.toSorted((a, b) => a.part_no.localeCompare(b.part_no, 'en', { sensitivity: 'base' }))

  // The rows of the first tab: a product with its price on every list.
  const overview = sorted.flatMap(product => {
    const pricesOnLists = exportedLists.map(({ id }) => money(byList.get(id)!.get(product.id)?.price))
    return pricesOnLists.some(price => price !== null)
      ? [
          [
            product.part_no,
            product.part_short,
            product.description,
            product.category,
            product.case_qty,
            product.oem,
            ...pricesOnLists,
          ],
        ]
      : []
  })
  // A tab for each price list.
  const tabs = exportedLists.map(({ id, name }): NewSheet => ({
    name,
    fractions: '0.00',
    widths: [18, 12, 42, 34, 16, 9, 9, 9, 11, 11, 9],
    rows: [
      [
        'Proper Part Number',
        'Part #',
        null,
        'Contains',
        'Category',
        'Case Qty',
        'Advisor',
        'Tech',
        'Current',
        'Effective',
        'Source',
      ],
      ...sorted.flatMap(product => {
        const row = byList.get(id)!.get(product.id)
        return row ? [rowOf(product, row, kits.get(product.id) ?? [])] : []
      }),
    ],
  }))
  return {
    lists: exportedLists.length,
    products: overview.length,
    prices: tabs.reduce((sum, { rows }) => sum + rows.length - 1, 0),
    sheets: [
      {
        name: 'All sheets',
        fractions: '0.00',
        frozen: true,
        widths: [18, 12, 42, 16, 9, 12, ...exportedLists.map(() => 16)],
        rows: [
          [
            'Part number',
            'Part #',
            'Description',
            'Category',
            'Case Qty',
            'OEM',
            ...exportedLists.map(({ name }) => name),
          ],
          ...overview,
        ],
      },
      ...tabs,
    ],
  }
}

/** A product's row on the tab of one price list. */
const rowOf = (product: Product, row: PriceInForce, kit: KitRow[]): Cell[] => [
  product.part_no,
  product.part_short,
  product.description,
  containsOf(product, kit),
  product.category,
  product.case_qty,
  money(row.advisor_spiff),
  money(row.tech_spiff),
  money(row.price),
  row.effective_from,
  row.price_source,
]
