// Finds out whether the name of a new price list, or the number of a new product, is taken already or too close to another one.
import { exactPart, norm, normPart, partKey } from '../../session/index.ts'
import type { Product } from '../state.ts'

/** Whether two price lists have the same name. Capitals and extra blanks don't count, because imports ignore them when they look for a list. */
export const sameName = (one: string, other: string): boolean => norm(one) === norm(other)

type Named = Pick<Product, 'id' | 'part_no' | 'part_short'>

/** The product that has this part number already. Capitals and blanks make no difference, but leading zeros do. */
export const takenBy = <P extends Named>(products: P[], part: string): P | undefined =>
  products.find(product => partKey(product.part_no) === partKey(part))

/** Products with this part number, leading zeros aside. */
export const twinsOf = <P extends Named>(products: P[], part: string): P[] =>
  products.filter(product => normPart(product.part_no) === normPart(part))

/** The product that a short number already leads to: one with the same short number or else one with the same part number. */
export const productMeantBy = <P extends Named>(products: P[], short: string): P | undefined =>
  products.find(product => product.part_short && exactPart(product.part_short) === exactPart(short)) ??
  takenBy(products, short)

/** Two products of this catalogue whose part numbers differ only in leading zeros; null if there are none. */
export function anyTwins<P extends Named>(products: P[]): [P, P] | null {
  const seen = new Map<string, P>()
  for (const product of products) {
    const twin = seen.get(normPart(product.part_no))
    if (twin) return [twin, product]
    seen.set(normPart(product.part_no), product)
  }
  return null
}
