// A call whose paper stands as drafts: an invoice and an OEM slip, for a van that holds the goods. The day is Wednesday 2026-10-14.
import type { BrowserContext, Page } from 'playwright-core'
import type { Login } from '../backend/kit.ts'
import { aCall, aDistributor, aDocument, aGrant, aRow, aStore, aTerritory, aVan, type Row } from '../backend/make.ts'
import type { TestSite } from './kit.ts'

export interface PaperCall {
  distributor_id: string
  territory: Row
  van: Row
  store: Row
  call: Row
  /** VOD-000001: six of 002310, $127.50. */
  invoice: Row
  /** VOD-000002: a case of 500. */
  slip: Row
  rep: Login
}

/** Makes a call with two drafts of documents. `settings` are columns of the distributor's settings, `account` of the store's. */
export async function paperCall(
  { backend }: TestSite,
  { settings = {}, account = {} }: { settings?: Row; account?: Row } = {},
): Promise<PaperCall> {
  const distributor_id = String((await aDistributor(backend, { name: 'Vale of Dee' })).id)
  await aRow(backend, 'rn_distributor_settings', {
    distributor_id,
    document_prefix: 'VOD',
    short_van_allowance: 2,
    legal_name: 'Vale of Dee Supply LLC',
    address: '1 Depot Road',
    city: 'Laramie',
    state: 'WY',
    postal_code: '82070',
    ...settings,
  })
  await aGrant(backend, distributor_id, 'fieldhand', 'invoice')
  const territory = await aTerritory(backend, distributor_id, { name: 'North' })
  const van = await aVan(backend, territory)
  const store = await aStore(backend, territory, { name: 'Main St. Motors' })
  await aRow(backend, 'rn_account_settings', { distributor_id, account_id: store.id, account_no: '4410', ...account })
  const rep = await backend.login({ role: 'fieldhand', distributor_id, territory_id: territory.id, name: 'Rae' })
  const call = await aCall(backend, store, { visit_date: '2026-10-14', week_ending: '2026-10-16', visited_by: rep.id })

  /** A document with the one line that the call ordered of this part. */
  async function ordered(kind: string, part_no: string, qty: number, line: Row): Promise<Row> {
    const product = await aRow(backend, 'rn_products', {
      distributor_id,
      part_no,
      description: `Part ${part_no}`,
      oem: kind === 'oem' ? 'Northfield' : null,
    })
    const counted = await aRow(backend, 'rn_visit_lines', {
      distributor_id,
      visit_id: call.id,
      part_no,
      product_id: product.id,
      ordered: qty,
    })
    const doc = await aDocument(backend, store, {
      kind,
      visit_id: call.id,
      raised_by: rep.id,
      doc_date: '2026-10-14',
      week_ending: '2026-10-16',
      customer_no: '4410',
      bill_to_name: store.name,
      ship_to_name: store.name,
    })
    await aRow(backend, 'rn_invoice_lines', {
      distributor_id,
      invoice_id: doc.id,
      visit_line_id: counted.id,
      product_id: product.id,
      part_no,
      description: product.description,
      qty,
      ...line,
    })
    return doc
  }
  const invoice = await ordered('product', '002310', 6, { unit_price: 20, unit_incentive: 1.25 })
  const slip = await ordered('oem', '500', 12, { oem: true })
  await aRow(backend, 'rn_stock_moves', {
    distributor_id,
    location_id: van.id,
    part_no: '002310',
    product_id: null,
    qty: 10,
    reason: 'count',
  })
  return { distributor_id, territory, van, store, call, invoice, slip, rep }
}

/** When the call was made: in the evening, when it is tomorrow in Greenwich. */
export const THE_DAY = '2026-10-14T19:30'

export async function openInvoice(device: BrowserContext, address: string): Promise<Page> {
  const page = await device.newPage()
  await page.goto(`invoice.html${address}`)
  await page.locator('.view.on').waitFor()
  return page
}
