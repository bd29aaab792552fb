// Saving a product: its details, then its kit contents, then its prices. What was written stays written when a later step fails.
import { client, pressed, refusal, removal, tell, type Tone } from '../../page/index.ts'
import { kitChanges, partLayers, resolvePart, rnToday, type KitRow } from '../../session/index.ts'
import { $ } from '../../theme/index.ts'
import { addRows, priceColumns } from '../prices.ts'
import { changed, page, type Product } from '../state.ts'
import { readDetail, showSaved } from './form.ts'
import { settlePrices, showWritten, typedPrices, type PriceLine } from './prices.ts'
import { changedColumns, kitRows, numberOrNull, type Typed } from './typed.ts'

let clearing: number | undefined

export function sayOfSave(message: string, tone: Tone = 'bad', lasts = true): void {
  clearTimeout(clearing)
  tell('saveMsg', message, tone)
  if (!lasts) clearing = window.setTimeout(() => sayOfSave(''), 2500)
}

/** Refuses while another save is writing, so that a double press writes once. */
export async function save(): Promise<boolean> {
  if (page.SAVING) return false
  page.SAVING = saveOnce()
  try {
    return await page.SAVING
  } finally {
    page.SAVING = null
  }
}

/** A box that the keypad took is a text box, and lets anything in. */
const isNoNumber = ({ validity, dataset, value }: HTMLInputElement) =>
  validity.badInput || (dataset.rnKeypad !== undefined && Number.isNaN(Number(value)))

async function saveOnce(): Promise<boolean> {
  const product = page.SEL
  if (!product || page.FORM_OF !== product.id) {
    sayOfSave('Still opening this part — nothing was saved. Try again in a moment.')
    return false
  }
  if ([...$('form').querySelectorAll('input')].some(isNoNumber)) {
    sayOfSave('One of the figures is not a number — nothing was saved.')
    return false
  }
  const typed = readDetail()
  const prices = typedPrices()
  const kit = contentsToWrite(typed)
  sayOfSave('Saving…', 'busy')
  const failure = await pressed(
    'save',
    null,
    async () =>
      (await saveDetails(product, typed, kit)) ?? (await saveContents(product, kit)) ?? savePrices(product, prices),
  )
  if (failure) {
    sayOfSave(failure)
    return false
  }
  showSaved(typed)
  void changed('saved')
  const added = prices.some(({ row, line }) => !row && line.dataset.row)
  if (added) settlePrices()
  const unread = page.KIT === null && ' The kit contents could not be read, so they were left as they are.'
  sayOfSave(`${added ? 'Saved — added to the sheet.' : unread ? 'Saved.' : 'Saved'}${unread || ''}`, 'ok', !!unread)
  return true
}

/** Null leaves the contents as they are by now: nobody touched them here, or they could not be read. */
function contentsToWrite(typed: Typed): KitRow[] | null {
  if (!page.KIT || JSON.stringify(typed.kit) === JSON.stringify(page.DETAIL_SAVED!.kit)) return null
  const layers = partLayers(page.PRODUCTS)
  return kitRows(typed.kit).map(row => ({
    ...row,
    resolved_id: resolvePart(layers, row.component_part_no)?.id ?? null,
  }))
}

/** Only what was changed here is written. */
async function saveDetails({ id }: Product, typed: Typed, kit: KitRow[] | null): Promise<string | null> {
  const changes = { ...changedColumns(page.DETAIL_SAVED!, typed), ...(kit && { is_kit: kit.length > 0 }) }
  if (!Object.keys(changes).length) return null
  const updated = { ...changes, updated_at: new Date().toISOString() }
  const refused = refusal(await client.from('rn_products').update(updated).eq('id', id).select('id'))
  if (refused) return `Failed: ${refused}`
  Object.assign(page.SEL!, updated)
  return null
}

async function saveContents({ id: parent_id, distributor_id }: Product, kit: KitRow[] | null): Promise<string | null> {
  if (!kit) return null
  const { written, surplus } = kitChanges(page.KIT!, kit)
  if (written.length) {
    const rows = written.map(row => ({ ...row, distributor_id, parent_id }))
    const { data, error } = await client
      .from('rn_product_components')
      .upsert(rows, { onConflict: 'parent_id,position' })
      .select()
    if (error) return `Failed saving contents: ${error.message}`
    page.KIT = [...page.KIT!.filter(old => !data.some(row => row.position === old.position)), ...data]
  }
  if (surplus.length) {
    const ids = surplus.map(row => row.id)
    const left = () => client.from('rn_product_components').select('id').in('id', ids)
    const refused = await removal(
      await client.from('rn_product_components').delete().in('id', ids).select('id'),
      ids.length,
      left,
    )
    if (refused) return `Failed clearing contents: ${refused}`
    page.KIT = page.KIT!.filter(row => !ids.includes(row.id))
  }
  return null
}

async function savePrices(product: Product, lines: PriceLine[]): Promise<string | null> {
  for (const line of lines) {
    const failure = line.row ? await changePrice(product, line) : await addPrice(product, line)
    if (failure) return failure
  }
  return null
}

async function changePrice(product: Product, line: PriceLine): Promise<string | null> {
  const held = page.MEMBERSHIP.get(product.id)!.find(row => row.id === line.row)!
  const price = numberOrNull(line.price)
  if (price === (held.price === null ? null : Number(held.price))) return null
  const changes = { price, price_source: price === null ? null : 'manual' }
  const refused = refusal(
    await client
      .from('rn_price_list_items')
      .update({ ...changes, updated_at: new Date().toISOString() })
      .eq('id', held.id)
      .select('id'),
  )
  if (refused) return `Failed saving price: ${refused}`
  Object.assign(held, changes)
  showWritten(line, held)
  return null
}

/** Puts the product on a list from today on. */
async function addPrice(product: Product, line: PriceLine): Promise<string | null> {
  const { list, price, adv, tech } = line
  if (![price, adv, tech].some(typed => typed.trim())) return null
  const row = {
    id: line.newId,
    distributor_id: product.distributor_id,
    price_list_id: list.id,
    product_id: product.id,
    effective_from: rnToday(),
    price: numberOrNull(price),
    price_source: price.trim() ? 'manual' : null,
    advisor_spiff: numberOrNull(adv),
    tech_spiff: numberOrNull(tech),
  }
  // By its id, because an earlier press may have landed without its answer.
  const { data, error } = await client.from('rn_price_list_items').upsert(row).select(priceColumns).single()
  if (error) return `Failed adding to ${list.name}: ${error.message}`
  addRows(page.MEMBERSHIP, [data])
  showWritten(line, data)
  return null
}
