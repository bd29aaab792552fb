// What the catalogue page knows, as one record.
import type { Row } from '../data/index.ts'
import { changes } from '../page/index.ts'
import { rnToday, type Profile } from '../session/index.ts'
import type { ProductForm } from './detail/typed.ts'
import type { Price } from './prices.ts'

export type Product = Row<'rn_products'>
/** One part of a kit. `parent_id`: the id of the kit, which is a product itself. */
export type Component = Row<'rn_product_components'>
/** `oem`: whether the list has payouts of its own for advisors and technicians. */
export type PriceList = Pick<Row<'rn_price_lists'>, 'id' | 'name' | 'oem'>

export const page = {
  /** The signed-in person's profile; null until it was read. */
  ME: null as Partial<Profile> | null,
  /** Whether the signed-in person may change the catalogue: distributor admins only. */
  CANEDIT: false,
  /** All products, sorted by part number. */
  PRODUCTS: [] as Product[],
  LISTS: [] as PriceList[],
  /** Why products or price lists may be missing; null if all were read. */
  UNREAD: 'Nothing was read yet' as string | null,
  /** Each product's prices on every list, of every date. */
  MEMBERSHIP: new Map<string, Price[]>(),
  /** How the reading of the prices has gone: they come seconds after the list, or fail. */
  PRICES: 'loading' as 'loading' | 'read' | { failed: string },
  /** The day that decides which prices are in force. */
  TODAY: rnToday(),
  /** The product that the form shows, or will show in a moment. */
  SEL: null as Product | null,
  /** The product whose kit contents the form shows; empty while they are being read. */
  FORM_OF: '',
  /** The kit contents on file of the product in the form; null when they could not be read. */
  KIT: null as Component[] | null,
  /** What the form held when it was drawn or last saved. */
  DETAIL_SAVED: null as ProductForm | null,
  /** What the form held at saves that have failed or are still under way. Any of it may be on file by now. */
  DETAIL_SENT: [] as ProductForm[],
  /** The save that is under way. It resolves to whether it worked. */
  SAVING: null as Promise<boolean> | null,
  /** Whether Enter was pressed in the form, and the next product is being opened (`detail/walk.ts`). */
  WALKING: false,
}

/**
 * `changed` tells the page what has changed, and `whenChanged` listens for that. `shown`: the form shows another product. `saved`: the product in the
 * form was saved. The others: price lists, products or prices were read or made.
 */
export const { changed, whenChanged } = changes<'lists' | 'products' | 'prices' | 'shown' | 'saved'>()
