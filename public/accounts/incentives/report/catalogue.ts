// Finds the products that a commission report names. Stores write one part in many ways, with signs, blanks and prefixes of their own.
import type { Product } from '../../state.ts'
import { oemBrand } from '../makers.ts'

/** The key by which part numbers of commission reports are compared: A-12-B, A*12*B and A12B are one part. Only reports are matched so loosely. */
const partKey = (written: string | null | undefined): string => (written ?? '').toUpperCase().replace(/[^A-Z0-9]/g, '')

const withoutZeros = (key: string) => key.replace(/^0+(?=.)/, '')
/** The key without the KX that some stores write before a part number. */
const withoutPrefix = (key: string) => key.replace(/^KX(?=.)/, '')

/** A part's number and name, as the store's commission report writes them. */
interface WrittenPart {
  part_no: string
  name: string
}

export interface ReportCatalogue {
  /** The car maker that pays for a line; null for the ordinary spiff. */
  brandOf: (line: WrittenPart) => string | null
  /** The product that a line of the commission report names; null if no product fits, or several do. */
  productOf: (line: WrittenPart) => Product | null
}

/** The car maker that pays for a product's incentive; null for the ordinary spiff. */
const brandOfProduct = ({ oem }: Product) => (oem ? oemBrand(oem) : null)

/** The car maker that a service's name mentions; null if it names none. */
function brandInName(name: string): string | null {
  if (/MOTORCRAFT/i.test(name)) return 'Ford'
  return /AC\s*-?\s*DELCO/i.test(name) ? 'GM' : null
}

/**
 * Finds the products that the lines of a commission report name. `resolve`: finds a product by its number as it is written. It decides where several
 * products differ only in signs, such as dashes.
 */
export function catalogueOf(products: Product[], resolve: (part: string) => Product | null): ReportCatalogue {
  // The products of the catalogue by `partKey`, with and without leading zeros.
  const productsByKey = new Map<string, Set<Product>>()
  for (const product of products) {
    for (const key of [product.part_no, product.part_short].map(partKey).flatMap(key => [key, withoutZeros(key)])) {
      if (key) productsByKey.set(key, (productsByKey.get(key) ?? new Set()).add(product))
    }
  }
  /**
   * The products that a commission report's part number may mean. Some stores write KX before the number, but a product's own number may begin with
   * KX, too. So the number is looked up as it is written first, and then without KX and without leading zeros. Each way that finds any products gives
   * a list.
   */
  const possibleProducts = (part: string) => {
    const key = partKey(part)
    const keys = [key, withoutPrefix(key), withoutZeros(key), withoutZeros(withoutPrefix(key))]
    return keys.flatMap(one => (productsByKey.has(one) ? [[...productsByKey.get(one)!]] : []))
  }
  const productOf = ({ part_no }: WrittenPart) =>
    possibleProducts(part_no).find(some => some.length === 1)?.[0] ?? (part_no ? resolve(part_no) : null)
  return {
    productOf,
    brandOf(line) {
      const product = productOf(line)
      const [brand, ...others] = new Set(
        (product ? [product] : (possibleProducts(line.part_no)[0] ?? [])).map(brandOfProduct),
      )
      return (others.length ? null : brand) ?? brandInName(line.name)
    },
  }
}
