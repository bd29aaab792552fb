// Finds the products that the catalogue's list shows: those of one kind, on one price list, or with the words that are searched for.
import type { Price } from '../prices.ts'
import type { Product } from '../state.ts'

interface Wanted {
  /** `all`, only `kits`, or `plain`: only products that are no kits. */
  kind: string
  /** A price list's id, or empty for all. */
  list: string
  search: string
}

/** The text of a product that is searched. */
const words = ({ part_no, part_short, description, category }: Product) =>
  [part_no, part_short, description, category].filter(Boolean).join(' ').toLowerCase()

/** The products that the list shows. A product is on a price list if it has any price there, even one that has yet to begin. */
export function filtered(products: Product[], prices: Map<string, Price[]>, { kind, list, search }: Wanted): Product[] {
  const sought = search.trim().toLowerCase()
  return products.filter(
    product =>
      (kind === 'all' || product.is_kit === (kind === 'kits')) &&
      (!list || !!prices.get(product.id)?.some(row => row.price_list_id === list)) &&
      words(product).includes(sought),
  )
}
