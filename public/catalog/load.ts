// Reads what the catalogue shows: price lists and products first, then the prices, which take longer.
import { isLive, NO_SIGNAL, rnFetchAll } from '../data/index.ts'
import { client, newest } from '../page/index.ts'
import { rnSay } from '../theme/index.ts'
import { addRows, priceColumns } from './prices.ts'
import { changed, page } from './state.ts'

const readLists = () =>
  Promise.all([
    client.from('rn_price_lists').select('id, name, oem').order('name'),
    rnFetchAll(() => client.from('rn_products').select('*').order('part_no')),
  ])

/** Reads the price lists and the products. */
export const readCatalogue = newest(readLists, async ([lists, products]) => {
  const error = lists.error ?? products.error
  page.UNREAD = error ? error.message : isLive(lists) && isLive(products) ? null : NO_SIGNAL
  // The device's copy is only taken while the page has nothing: it may lack what was just made here.
  if (lists.data && (isLive(lists) || !page.LISTS.length)) page.LISTS = lists.data
  if (!products.error && (isLive(products) || !page.PRODUCTS.length)) page.PRODUCTS = products.data
  page.SEL = page.PRODUCTS.find(({ id }) => id === page.SEL?.id) ?? page.SEL
  await changed('lists', 'products')
  return page.UNREAD === null
})

function readAllPrices() {
  page.PRICES = 'loading'
  return rnFetchAll(() => client.from('rn_price_list_items').select(priceColumns).order('effective_from'))
}

const readPrices = newest(readAllPrices, async ({ data, error }) => {
  page.PRICES = error ? { failed: error.message } : 'read'
  if (!error) addRows(page.MEMBERSHIP, data)
  await changed('prices')
  return !error
})

export async function loadAll(): Promise<void> {
  await readCatalogue()
  void readPrices()
}

/**
 * Whether the whole catalogue was read, and not from the device's copy. A new product or list needs that, because its name is compared with all
 * others.
 */
export async function isCatalogueWhole(): Promise<boolean> {
  if (page.UNREAD !== null) await readCatalogue()
  if (page.UNREAD !== null) void rnSay('The catalogue could not be read', `${page.UNREAD}\n\nTry again in a moment.`)
  return page.UNREAD === null
}
