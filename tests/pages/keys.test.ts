// Fast typing in every table of figures, while the page reads and saves on a slow connection. All that was typed must be stored.
import type { Page } from 'playwright-core'
import { beforeAll, beforeEach, test } from 'vitest'
import type { Login } from '../backend/kit.ts'
import { aDistributor, aGrant, aRow, aStore, aTerritory, aVan, aWarehouse, type Row } from '../backend/make.ts'
import { built } from './built.ts'
import { frame } from './frame.ts'
import { settles, tablet } from './kit.ts'

const { site, open } = frame()

let store: Row
/** The load that the warehouse pulls for the van. */
let ticket: Row
const logins = {} as Record<'admin' | 'keeper' | 'manager', Login>
const parts = ['A', 'B', 'C', 'D']
const weeks = ['2026-09-04', '2026-09-11', '2026-09-18', '2026-09-25']

beforeAll(async () => {
  const { backend } = site
  const distributor_id = String((await aDistributor(backend)).id)
  const add = (table: string, values: Row) => aRow(backend, table, { distributor_id, ...values })
  await aGrant(backend, distributor_id, 'warehouse_manager', 'pull_bulk', 'verify', 'build_stock_order')
  await aGrant(backend, distributor_id, 'distributor_admin', 'set_quotas')
  const territory = await aTerritory(backend, distributor_id, { name: '12' })
  const { id: territory_id } = territory
  const { id: location_id } = await aVan(backend, territory)
  const warehouse = await aWarehouse(backend, distributor_id)
  store = await aStore(backend, territory, { name: 'Acme Motors' })
  const ours = { account_id: store.id }
  logins.admin = await backend.login({ role: 'distributor_admin', distributor_id, territory_id, name: 'Ann' })
  logins.keeper = await backend.login({ role: 'warehouse_manager', distributor_id, name: 'Kim' })
  logins.manager = await backend.login({ role: 'manager', distributor_id, dealer_id: store.id, name: 'Pat' })

  const list = await add('rn_price_lists', { name: 'West' })
  await add('rn_account_settings', { ...ours, price_list_id: list.id, labor_rate: 90, markup: 0.6 })
  const load = { kind: 'load', status: 'draft', doc_date: '2026-10-13', created_by: logins.admin.id }
  ticket = await add('rn_stock_docs', { ...load, location_id, counterparty_location_id: warehouse.id })
  await add('rn_territory_counts', { territory_id })
  await add('rn_sales_plans', { territory_id, fiscal_year: 2026, first_week_ending: '2025-11-07', quota: 520_000 })
  await add('rn_account_spiff_columns', { ...ours, staff_group: 'technician', rate: 5 })
  for (const [sort, part_no] of parts.entries()) {
    const { id: product_id } = await add('rn_products', { part_no, description: `Part ${part_no}`, case_qty: 12 })
    const price = { price_list_id: list.id, effective_from: '2026-01-01', price: 20 }
    await add('rn_price_list_items', { ...price, product_id })
    await add('rn_account_products', {
      ...ours,
      part_no,
      product_id,
      par: 6,
      sort,
      size_gallons: 1,
      qts_per_service: 2,
    })
    await add('rn_stock_moves', { location_id, part_no, qty: 5, reason: 'count' })
    await add('rn_stock_doc_lines', { stock_doc_id: ticket.id, part_no, product_id, qty_requested: 300, sort })
    await add('rn_special_orders', {
      ...ours,
      part_no,
      qty: 10,
      approved_at: '2026-09-20',
      requested_by: logins.admin.id,
    })
    await add('rn_account_employees', { ...ours, kind: 'technician', name: part_no, sort })
    await add('rn_sales_weeks', { territory_id, week_ending: weeks[sort], source: 'typed' })
  }
})

/** Takes the special orders off their stock order, because each test orders them again. */
beforeEach(() => site.backend.sql('update rn_special_orders set stock_order_id = null'))

interface Grid {
  page: string
  who?: keyof typeof logins
  /** Opens the part of the page that has the boxes. */
  before?: (page: Page) => Promise<unknown>
  /** Selector of the boxes, one for each part. */
  boxes: string
  /** How many Tabs lead from a part's box to the next part's: 1, unless the rows have several boxes. 0 if Tab doesn't lead there. */
  tabs?: number
  /** Selector of the button that saves all boxes, as often as it is pressed. Without it, each box saves when it is left. */
  save?: string
  /** Selectors of what is pressed at the end. */
  last?: string[]
  /** SQL that reads the saved figures, in the order of the boxes. */
  file: string
}

const press =
  (...selectors: string[]) =>
  async (page: Page) => {
    for (const selector of selectors) await page.locator(selector).first().click()
  }

const grids: Record<string, Grid> = {
  'the counts of a call': {
    page: 'visit.html',
    boxes: '#sheetRows [data-box=count]',
    tabs: 2,
    save: '#saveVisit',
    file: `select counted from rn_visit_lines order by part_no`,
  },
  'the order of a call': {
    page: 'visit.html',
    before: async page => {
      await page.locator('#sheetRows [data-box=order]').first().waitFor()
      for (const box of await page.locator('#sheetRows [data-box=order]').all()) await box.fill('1')
      await page.locator('#toSummary').click()
    },
    boxes: '#sumRows input',
    save: '#sumSave',
    file: `select ordered from rn_visit_lines order by part_no`,
  },
  'the stock levels of a van': {
    page: 'stock.html',
    before: press('#handHead'),
    boxes: '#handRows [data-level]',
    file: 'select par from rn_van_par order by part_no',
  },
  'a load ticket': {
    page: 'stock.html',
    before: press('#loadBtn', '[data-pool=all]'),
    boxes: '#lpBody [data-box]',
    save: '#loadSave',
    file: `select qty_requested from rn_stock_doc_lines l join rn_stock_docs d on d.id = stock_doc_id where kind = 'load'
      and d.created_at = (select max(created_at) from rn_stock_docs) order by part_no`,
  },
  'the lines of a load ticket': {
    page: 'stock.html',
    before: async page => {
      await press('#loadBtn', '[data-pool=all]')(page)
      for (const box of await page.locator('#lpBody [data-box]').all()) await box.fill('1')
    },
    boxes: '#loadRows [data-box]',
    save: '#loadSave',
    file: `select qty_requested from rn_stock_doc_lines l join rn_stock_docs d on d.id = stock_doc_id where kind = 'load'
      and d.created_at = (select max(created_at) from rn_stock_docs) order by part_no`,
  },
  'a pull sheet': {
    page: 'warehouse.html',
    who: 'keeper',
    before: async page => {
      await page.locator('#pullCount', { hasText: 'waiting' }).waitFor()
      // On a tablet the card has to be opened first.
      const load = page.locator(`#pullRows [data-load="${ticket.id}"]`)
      if (!(await load.isVisible())) await page.locator('#pullCount').click()
      await load.click()
    },
    boxes: '#sheetRows input',
    save: '#sheetSave',
    file: `select qty_received from rn_stock_doc_lines where qty_requested = 300 order by part_no`,
  },
  "a shelf's stock levels": {
    page: 'accounts.html',
    before: press('#cardShelf h2'),
    boxes: '#shelfList [data-k=par]',
    tabs: 7,
    save: '#cardShelf .saveDetail',
    file: 'select par from rn_account_products order by part_no',
  },
  "a week's incentives": {
    page: 'accounts.html',
    before: press('#cardSpiff h2', '#cardSpiff [data-group=technician] h3 button'),
    boxes: '#cardSpiff [data-group=technician] input.num',
    save: '#spiffSave',
    file: 'select qty from rn_spiff_lines order by payee_name',
  },
  'the count of a van': {
    page: 'stock.html',
    before: press('#countBtn'),
    boxes: '#countRows input',
    last: ['#countPost', '#rnConfYes'],
    file: `select counted from rn_stock_moves where stock_doc_id = (select id from rn_stock_docs order by created_at desc limit 1) order by part_no`,
  },
  'a stock order': {
    page: 'order.html',
    who: 'keeper',
    boxes: '#orderRows input',
    last: ['#orderPlace', '#rnConfYes'],
    file: `select qty_requested from rn_stock_doc_lines where stock_doc_id = (select id from rn_stock_docs order by created_at desc limit 1) order by part_no`,
  },
  'prices of the catalogue': {
    page: 'catalog.html',
    before: press('#rows tr'),
    boxes: '#prices [data-price]',
    tabs: 0,
    file: 'select price from rn_price_list_items join rn_products p on p.id = product_id order by part_no',
  },
  "a store's own prices": {
    page: 'history.html',
    who: 'manager',
    before: press('#shopCard h2', '#shopCard :text-is("Pricing")'),
    boxes: '#shopRows [aria-label^=Retail]',
    tabs: 5,
    file: 'select retail_price from rn_account_products order by part_no',
  },
  "the weeks' sales": {
    page: 'dashboard.html',
    boxes: '[data-week^="2026-09"][data-kind=sales]',
    tabs: 2,
    file: `select sales from rn_sales_weeks order by week_ending`,
  },
}

/** The page reads something all the time, and every answer comes late. */
async function disturb(page: Page): Promise<void> {
  site.line.by(async (_, pass) => {
    const reply = await pass()
    await new Promise(done => setTimeout(done, 400))
    return reply
  })
  await page.evaluate(
    built(`import('./theme.js').then(({ rnLoading }) => {
      setInterval(() => {
        rnLoading(true)
        setTimeout(rnLoading, 250, false)
      }, 350)
    })`),
  )
}

/** `pace`: the milliseconds from one key to the next. */
const devices = {
  'a keyboard': { device: {}, figures: ['123', '134', '145', '48'], pace: 166 },
  'a keyboard, with Tab': { device: {}, figures: ['31', '42', '53', '64'], pace: 45 },
  'the keypad': { device: tablet, figures: ['223', '89', '245', '57'], pace: 166 },
}

const cases = Object.entries(grids).flatMap(([name, grid]) =>
  Object.entries(devices)
    .filter(([on]) => grid.tabs !== 0 || !on.endsWith('Tab'))
    .map(([on, typing]) => [name, on, { ...grid, ...typing }] as const),
)

test.each(cases)(
  '%s, typed on %s',
  async (_, on, { page: address, who = 'admin', before, boxes, tabs = 1, save, last = [], file, ...typing }) => {
    const { device, figures, pace } = typing
    const page = await open(
      `${address}?t=${store.territory_id}${/visit|accounts/.test(address) ? `&a=${store.id}` : ''}`,
      {
        who: logins[who],
        now: '2026-10-13T10:00',
        ...device,
      },
    )
    await before?.(page)
    const first = page.locator(boxes).first()
    await first.waitFor()
    await (on === 'the keypad' ? first.tap() : first.selectText())
    const keys = new Map<string, { x: number; y: number }>()
    for (const key of on === 'the keypad' ? ['0', '1', '2', '3', '4', '5', '6', '7', '8', '9', 'Enter'] : []) {
      const { x, y, width, height } = (await page.locator(`.rn-keypad [data-key="${key}"]`).boundingBox())!
      keys.set(key, { x: x + width / 2, y: y + height / 2 })
    }
    await disturb(page)
    const pressSave = () =>
      save &&
      page
        .locator(save)
        .first()
        .evaluate(button => (button as HTMLElement).click())
    let n = 0
    const toNext = on.endsWith('Tab') ? Array<string>(tabs).fill('Tab') : ['Enter']
    for (const key of figures.flatMap(figure => [...figure.split(''), ...toNext])) {
      const next = new Promise(done => setTimeout(done, pace))
      const place = keys.get(key)
      // A finger taps this place, whatever the page shows there by now.
      await (place ? page.touchscreen.tap(place.x, place.y) : page.keyboard.press(key))
      if (++n % 5 === 2) await pressSave()
      await next
    }
    site.line.by()
    const stands = async () => (await site.backend.sql(file)).map(row => String(Number(Object.values(row)[0])))
    if (save) await settles(() => page.locator(save).first().isEnabled()).toBe(true)
    await pressSave()
    await press(...last)(page)
    await settles(stands).toEqual(figures)
  },
)

test('an added part comes onto the pull sheet, and the cursor stays with whoever has gone on', async () => {
  const page = await open('warehouse.html', { who: logins.keeper, now: '2026-10-13T10:00' })
  await grids['a pull sheet']!.before!(page)
  await page.locator('#extraPart').fill('A')
  await page.locator('#extraQty').fill('3')
  await disturb(page)
  await page.locator('#extraQty').press('Enter')
  const box = page.locator('#sheetRows input').first()
  await box.selectText()
  await box.pressSequentially('4444444444', { delay: 166 })
  await settles(() => page.locator('#addedRows tr').count()).toBe(1)
  await settles(() => box.inputValue()).toBe('4444444444')
})
