// Which products the list shows.
import type { Price } from '../prices.ts'
import type { Product } from '../state.ts'

interface Wanted {
  /** `all`, `kits` only, or `plain` products only. */
  kind: string
  /** A price list's id, or empty for all. */
  list: string
  search: string
}

/** The text of a product that is searched. */
const words = ({ part_no, part_short, description, category }: Product) =>
  [part_no, part_short, description, category].filter(Boolean).join(' ').toLowerCase()

/** A product belongs to a price list by any price there, also one that has yet to start. */
export function filtered(products: Product[], prices: Map<string, Price[]>, { kind, list, search }: Wanted): Product[] {
  const sought = search.trim().toLowerCase()
  return products.filter(
    product =>
      (kind === 'all' || product.is_kit === (kind === 'kits')) &&
      (!list || !!prices.get(product.id)?.some(row => row.price_list_id === list)) &&
      words(product).includes(sought),
  )
}
