// What the import of prices reads from the database. If only the device's older copy can be had, that counts as an error: an import has to know what
// is on file now.
import { isLive, NO_SIGNAL, rnFetchAll, type ReadResult } from '../data/index.ts'
import { client } from '../page/index.ts'

/** Answers an error if the device has answered with an older copy. */
async function onlyLive<A extends ReadResult>(reading: Promise<A>): Promise<A> {
  const answer = await reading
  return answer.error || isLive(answer) ? answer : { ...answer, error: { message: NO_SIGNAL } }
}

/** Answers a request's data, or throws its error. */
export function dataOrThrow<T>({ data, error }: { data: T | null; error: { message: string } | null }): T {
  if (error) throw new Error(error.message)
  return data as T
}

export const readLists = (distributor: string) =>
  onlyLive(rnFetchAll(() => client.from('rn_price_lists').select('id, name, oem').eq('distributor_id', distributor)))

const readSpelled = () => client.from('rn_products').select('id, part_no, part_short, description, oem')

/** Reads the part numbers of the catalogue, and what is needed to recognize a part that is spelled otherwise. */
export const readSpellings = (distributor: string) =>
  onlyLive(rnFetchAll(() => readSpelled().eq('distributor_id', distributor).order('part_no')))

const productColumns =
  'id, part_no, part_short, description, category, size, size_oz, treat_gallons, case_qty, contains_raw, is_kit, oem'

export const readCatalogue = (distributor: string) =>
  onlyLive(
    rnFetchAll(() =>
      client.from('rn_products').select(productColumns).eq('distributor_id', distributor).order('part_no'),
    ),
  )

const contentColumns = 'id, parent_id, component_part_no, qty, position, resolved_id'

export const readContents = (distributor: string) =>
  onlyLive(
    rnFetchAll(() => client.from('rn_product_components').select(contentColumns).eq('distributor_id', distributor)),
  )

const priceColumns =
  'price_list_id, product_id, effective_from, price, price_source, advisor_spiff, tech_spiff, incentive'

/**
 * The prices in force on a day: of each product on each list, the latest one that has begun. With `andLater`, also all prices that begin after that day,
 * the earliest first.
 */
export async function readPrices(day: string, { andLater = false } = {}) {
  const prices = () => {
    const all = client.from('rn_price_list_items').select(priceColumns).order('effective_from')
    return andLater ? all : all.lte('effective_from', day)
  }
  const { data, ...answer } = await onlyLive(rnFetchAll(prices))
  /** A key that prices of a product on a list share if they have begun by `day`: only the latest of them is kept. */
  const keyOf = ({ price_list_id, product_id, effective_from }: (typeof data)[number]) =>
    [price_list_id, product_id, effective_from > day && effective_from].join(' ')
  return { ...answer, data: [...new Map(data.map(row => [keyOf(row), row])).values()] }
}
