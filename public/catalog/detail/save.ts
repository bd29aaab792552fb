// Saving a product: its details, then its kit contents, then its prices. What was written stays written when a later step fails.
import { asSeen, changesOf, inDoubt, saveRows, sayValueNow, whyNot, type SayValue } from '../../data/index.ts'
import { client, refusal, tell, whyUnreadIn, withButtonOff, type Tone } from '../../page/index.ts'
import { numberIn, partLayers, resolvePart, rnToday } from '../../session/index.ts'
import { assign } from '../../theme/index.ts'
import { addRows, priceRow, type PriceAndSpiffs } from '../prices.ts'
import { changed, page, type Product } from '../state.ts'
import { showColleaguesKit } from './contents.ts'
import { readDetail, showSaved } from './form.ts'
import { refreshPrices, showSavedPrice, typedPrices, type PriceLine } from './prices.ts'
import { columnsOf, kitRows, type ProductForm } from './typed.ts'

/** The timer that takes the message beside the Save button away. */
let clearTimer: number | undefined

/** Shows a message beside the Save button. `lasts`: false to take it away after a moment. */
export function tellSave(message: string, tone: Tone = 'bad', lasts = true): void {
  clearTimeout(clearTimer)
  tell('saveMsg', message, tone)
  if (!lasts) clearTimer = window.setTimeout(() => tellSave(''), 2500)
}

/**
 * Saves the product in the form, and answers whether that worked. While another save is writing it does nothing, so that a double press writes once.
 */
export async function save(): Promise<boolean> {
  if (page.SAVING) return false
  page.SAVING = saveOnce()
  try {
    return await page.SAVING
  } finally {
    page.SAVING = null
  }
}

async function saveOnce(): Promise<boolean> {
  const product = page.SEL
  if (!product || page.FORM_OF !== product.id) {
    tellSave('Still opening this part — nothing was saved. Try again in a moment.')
    return false
  }
  const refused = whyUnreadIn('#form')
  if (refused) {
    tellSave(refused)
    return false
  }
  const typed = readDetail()
  const prices = typedPrices()
  // What may be on file: the form as it was saved last, or as a save without an answer has sent it since.
  const maybeOnFile = [page.DETAIL_SAVED!, ...page.DETAIL_SENT]
  const kitToWrite = contentsToWrite(typed, maybeOnFile)
  page.DETAIL_SENT = [...page.DETAIL_SENT, typed]
  tellSave('Saving…', 'busy')
  const failure = await withButtonOff(
    'save',
    null,
    async () =>
      (await saveDetails(product, typed, maybeOnFile)) ??
      (await saveContents(product, kitToWrite)) ??
      savePrices(product, prices),
  )
  if (failure) {
    tellSave(failure)
    return false
  }
  showSaved(typed)
  if (kitToWrite) void showColleaguesKit(product.id)
  void changed('saved')
  // Whether the product was put on another price list.
  const added = prices.some(({ row, line }) => !row && line.dataset.row)
  if (added) refreshPrices()
  // What the message says if the kit contents could not be read.
  const unread = page.KIT === null && ' The kit contents could not be read, so they were left as they are.'
  tellSave(`${added ? 'Saved — added to the sheet.' : unread ? 'Saved.' : 'Saved'}${unread || ''}`, 'ok', !!unread)
  return true
}

/** The kit contents to be written. Null where nobody has changed them here, or where they could not be read. */
function contentsToWrite({ kit }: ProductForm, maybeOnFile: ProductForm[]) {
  if (!page.KIT || maybeOnFile.every(one => JSON.stringify(one.kit) === JSON.stringify(kit))) return null
  const layers = partLayers(page.PRODUCTS)
  return kitRows(kit).map(row => ({
    ...row,
    resolved_id: resolvePart(layers, row.component_part_no)?.id ?? null,
  }))
}

/** The rows of a kit. `resolved_id`: the product that the part number leads to. */
type KitRows = NonNullable<ReturnType<typeof contentsToWrite>>

async function saveDetails({ id }: Product, typed: ProductForm, maybeOnFile: ProductForm[]): Promise<string | null> {
  const row = { key: { id }, now: columnsOf(typed), known: maybeOnFile.map(columnsOf).reduce(inDoubt) }
  const answer = await saveRows(client, 'rn_products', [row])
  const refused = refusal(answer, 0)
  if (refused) return whyNot('Failed', refused)
  assign(page.SEL!, answer.data![0])
  return null
}

async function saveContents(product: Product, kit: KitRows | null): Promise<string | null> {
  if (!kit) return null
  const { id: parent_id, distributor_id } = product
  // A row of the kit as this page has read it; undefined for a new one.
  const knownAs = (id: string) => {
    const row = page.KIT!.find(row => row.id === id)
    return row && { component_part_no: row.component_part_no, qty: row.qty }
  }
  /**
   * What a save goes by that changes a row to `now`: `known` and, for a new quantity, also the row's part. If an import of the price workbook has put
   * another part there, nothing is written.
   */
  const knownWithPart = (now: { component_part_no: string; qty: number }, known: ReturnType<typeof knownAs>) =>
    known && 'qty' in changesOf(now, known)
      ? { ...known, ...asSeen({ component_part_no: known.component_part_no }) }
      : known
  // The ids of all rows of the kit that may be on file: a save that got no answer may have added some that this page has never read.
  const maybeOnFile = new Set([...page.KIT!, ...page.DETAIL_SENT.flatMap(one => kitRows(one.kit))].map(({ id }) => id))
  const removedIds = [...maybeOnFile].filter(id => !kit.some(row => row.id === id))
  const rows = [
    ...removedIds.map(id => ({ key: { id }, now: null, known: knownAs(id) })),
    ...kit.map(({ id, resolved_id, ...now }) => ({
      key: { id },
      now,
      known: knownWithPart(now, knownAs(id)),
      along: { component_part_no: now.component_part_no, resolved_id },
      rest: { parent_id, distributor_id },
    })),
  ]
  // The part number in a row of the kit, by the id of the row.
  const partOf = (id: unknown) => [...page.KIT!, ...kit].find(row => row.id === id)?.component_part_no
  const answer = await saveRows(client, 'rn_product_components', rows, (field, stands, { id }) =>
    sayValueNow(field === 'qty' ? 'Quantity' : 'Part number', stands, partOf(id)),
  )
  const why = refusal(answer, 0)
  if (why) return whyNot('Failed saving contents', why)
  const written = new Map(answer.data!.map(row => [row.id, row]))
  // `page.KIT` gets only rows that the form has shown, because the next save takes off every row of it that is not on the form.
  const unchanged = page.KIT!.filter(({ id }) => !written.has(id) && kit.some(row => row.id === id))
  page.KIT = [...unchanged, ...written.values()]
  page.SEL!.is_kit = page.KIT.length > 0
  return null
}

async function savePrices(product: Product, lines: PriceLine[]): Promise<string | null> {
  for (const line of lines) {
    const failure = line.row ? await changePrice(product, line) : await addPrice(product, line)
    if (failure) return failure
  }
  return null
}

/** Tells which price or payout on a list somebody else has changed meanwhile. */
const sayValue =
  (list: string): SayValue =>
  (field, stands) =>
    sayValueNow(field === 'price' ? `the price on ${list}` : `a spiff on ${list}`, stands)

/** Saves a price that is on file already. Answers what went wrong, or null. */
async function changePrice(product: Product, line: PriceLine): Promise<string | null> {
  const rowOnFile = page.MEMBERSHIP.get(product.id)!.find(row => row.id === line.row)!
  // `now`: the price as typed. `known`: the one on file. `along`: what is written together with a changed price.
  const now = { price: numberIn(line.price) }
  const known = { price: rowOnFile.price === null ? null : Number(rowOnFile.price) }
  const along = { price_source: now.price === null ? null : 'manual' }
  const row = { key: { id: rowOnFile.id }, now, known, along }
  const answer = await saveRows(client, 'rn_price_list_items', [row], sayValue(line.list.name))
  const refused = refusal(answer, 0)
  if (refused) return whyNot('Failed saving price', refused)
  const [written] = answer.data!
  if (!written) return null
  assign(rowOnFile, { price: written.price, price_source: written.price_source })
  showSavedPrice(line, rowOnFile)
  return null
}

/** Puts the product on a list from today on. A second save writes the same row again, or takes it off if its boxes were emptied. */
async function addPrice(product: Product, line: PriceLine): Promise<string | null> {
  const { list, price, adv, tech } = line
  const row = priceRow(list.id, product, rnToday(), [price, adv, tech].map(numberIn) as PriceAndSpiffs)
  const answer = await saveRows(client, 'rn_price_list_items', [row], sayValue(list.name))
  const why = refusal(answer, 0)
  if (why) return whyNot(`Failed adding to ${list.name}`, why)
  const [written] = answer.data!
  if (!written) return null
  addRows(page.MEMBERSHIP, [written])
  showSavedPrice(line, written)
  return null
}
