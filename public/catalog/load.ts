// What the page reads: the list stands at once, the prices fill in behind it.
import { RN_DATA, rnFetchAll } from '../data/index.ts'
import { $, draw, html, rnSay } from '../theme/index.ts'
import { pricesCame, render } from './list.ts'
import { drawPrices } from './price-section.ts'
import { addRows, priceColumns } from './prices.ts'
import { client, page, wordsOf } from './state.ts'

export function fillListFilter(): void {
  const filter = $<HTMLSelectElement>('listFilter')
  const chosen = filter.value
  draw(filter, html`<option value="">All price lists</option>${page.LISTS.map(({ id, name }) => html`<option value="${id}">${name}</option>`)}`)
  filter.value = page.LISTS.some(({ id }) => id === chosen) ? chosen : ''
}

export async function loadAll(): Promise<void> {
  await readCatalogue()
  void readPrices()
}

let reading: Promise<void> | null = null

/** Lists and products. Whoever asks while they are being read gets that answer. */
export const readCatalogue = (): Promise<void> => reading ??= readOnce().finally(() => { reading = null })

async function readOnce(): Promise<void> {
  const copies = RN_DATA.fromCache
  const [lists, products] = await Promise.all([
    client.from('rn_price_lists').select('id, name, oem').order('name'),
    rnFetchAll(() => client.from('rn_products').select('*').order('part_no')),
  ])
  const error = lists.error ?? products.error
  page.UNREAD = error ? wordsOf(error) : RN_DATA.fromCache > copies ? 'No signal' : null
  if (lists.data) page.LISTS = lists.data
  if (!products.error) page.PRODUCTS = products.data
  page.SEL = page.PRODUCTS.find(({ id }) => id === page.SEL?.id) ?? page.SEL
  fillListFilter()
  render()
}

/** New names are compared with those on file, so whatever is made waits for all of them, fresh. */
export async function isWhole(): Promise<boolean> {
  if (page.UNREAD !== null) await readCatalogue()
  if (page.UNREAD !== null) void rnSay('The catalogue could not be read', `${page.UNREAD}\n\nTry again in a moment.`)
  return page.UNREAD === null
}

async function readPrices(): Promise<void> {
  page.PRICES = 'loading'
  const { data, error } = await rnFetchAll(() => client.from('rn_price_list_items').select(priceColumns).order('effective_from'))
  page.PRICES = error ? { failed: wordsOf(error) } : 'read'
  if (!error) addRows(page.MEMBERSHIP, data)
  pricesCame()
  drawPrices()
}

/** Reads again what could not be read without signal. The prices are drawn by the lists, so these come first. */
export async function whenBack(): Promise<void> {
  if (page.UNREAD !== null) await readCatalogue()
  if (typeof page.PRICES === 'object') void readPrices()
}
