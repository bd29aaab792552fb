// Forms on a connection that fails, and forms that two people save at once. To test a new form, add it to `forms`.
import type { Page } from 'playwright-core'
import { beforeAll, expect, test } from 'vitest'
import type { Login } from '../backend/kit.ts'
import {
  aDistributor,
  aDocument,
  aGrant,
  aRow,
  aStore,
  aTerritory,
  aVan,
  aWarehouse,
  type Row,
} from '../backend/make.ts'
import { frame } from './frame.ts'
import { quiet, settles } from './kit.ts'
import { gate, writes, type Gate, type Way } from './line.ts'

const { site, open } = frame()

let store: Row
let invoice: Row
const logins = {} as Record<'admin' | 'rep' | 'driver', Login>

beforeAll(async () => {
  const { backend } = site
  const distributor_id = String((await aDistributor(backend)).id)
  const add = (table: string, values: Row) => aRow(backend, table, { distributor_id, ...values })
  const territory = await aTerritory(backend, distributor_id, { name: '12' })
  const { id: territory_id } = territory
  logins.admin = await backend.login({ role: 'distributor_admin', distributor_id, territory_id, name: 'Ann' })
  logins.rep = await backend.login({ role: 'fieldhand', distributor_id, territory_id, name: 'Rae' })
  await aGrant(backend, distributor_id, 'distributor_admin', 'set_quotas', 'approve_term_change', 'pull_bulk')
  logins.driver = await backend.login({ role: 'driver', distributor_id, name: 'Dee' })
  await aGrant(backend, distributor_id, 'driver', 'deliver')
  store = await aStore(backend, territory, { name: 'Acme Motors' })
  const ours = { account_id: store.id }
  await add('rn_account_settings', { ...ours, terms: 'Net 30', phone: '555 0100', po_required: false })
  await add('rn_account_contacts', { ...ours, role_label: 'Owner', name: 'Olga', sort: 0 })
  await add('rn_account_employees', { ...ours, kind: 'advisor', name: 'Ed', account_number: '4711', sort: 0 })
  const product = await add('rn_products', { part_no: 'A', description: 'Grease', is_kit: true })
  await add('rn_product_components', { parent_id: product.id, component_part_no: 'B', qty: 2, position: 0 })
  const list = await add('rn_price_lists', { name: 'West' })
  await add('rn_price_list_items', {
    price_list_id: list.id,
    product_id: product.id,
    price: 9.5,
    effective_from: '2020-01-01',
  })
  await add('rn_account_products', { ...ours, part_no: 'A', product_id: product.id, par: 6, retail_price: 20 })
  await add('rn_account_equipment', { ...ours, part_no: '937', serial_no: 'S1', placed_on: '2026-01-05' })
  const van = await aVan(backend, territory)
  const { id: location_id } = van
  await add('rn_stock_moves', { location_id, part_no: 'A', qty: 5, reason: 'count' })
  await add('rn_van_par', { location_id, part_no: 'A', par: 7 })
  const year = { territory_id, fiscal_year: 2026, first_week_ending: '2025-11-07', quota: 520_000 }
  await add('rn_sales_plans', year)
  await add('rn_sales_weeks', { territory_id, week_ending: '2025-11-14', sales: 950, source: 'typed' })
  await add('rn_calendar_notes', { territory_id, day: '2026-09-29', body: 'Gate 7' })
  await add('rn_week_checkins', { territory_id, week_ending: '2026-10-02', exp_gas: 15 })

  await add('rn_distributor_settings', { document_prefix: 'MS', city: 'Provo', signatory_name: 'Eva' })
  await add('rn_territory_settings', { territory_id, salesperson: 'rfenwick', van_no: '4' })
  await add('role_capabilities', { role: 'distributor_admin', capability: 'manage_users' })
  await add('rn_shop_cards', { slot: 'newsletter', title: 'Wipers' })
  await add('rn_shop_cards', { slot: 'visit_email', title: 'Thank you', body: 'See you soon' })
  const day = '2099-10-05'
  await add('rn_calendar_events', { title: 'Stock count', from_date: day, to_date: day })
  await backend.login({ role: 'sales_manager', distributor_id, name: 'Sam' })

  await add('rn_account_employees', { ...ours, kind: 'technician', name: 'Tim', sort: 1 })
  await add('rn_account_spiff_columns', { ...ours, staff_group: 'technician', label: 'Flush', rate: 5 })
  await add('rn_special_orders', { ...ours, part_no: 'A', qty: 2, requested_by: logins.admin.id })
  const warehouse = await aWarehouse(backend, distributor_id)
  const load = { kind: 'load', status: 'draft', notes: '1 lines requested', created_by: logins.admin.id }
  for (const [part_no, doc_date] of [
    ['A', '2026-09-28'],
    ['B', '2026-09-21'],
  ]) {
    const places = { location_id, counterparty_location_id: warehouse.id }
    const ticket = await add('rn_stock_docs', { ...load, ...places, doc_date })
    await add('rn_stock_doc_lines', { stock_doc_id: ticket.id, part_no, qty_requested: 5, sort: 0 })
  }
  const checkin = await backend.sql('select id from rn_week_checkins')
  await add('rn_week_checkin_items', {
    checkin_id: checkin[0]!.id,
    kind: 'misc',
    description: 'glue',
    amount: 4,
    sort: 0,
  })
  const dates = { doc_date: '2026-09-28', week_ending: '2026-10-02' }
  invoice = await aDocument(backend, store, { ...dates, status: 'draft', customer_po: 'PO-1' })
  const [ordered_at, pulled_at] = ['2026-09-28T15:00Z', '2026-09-28T16:00Z']
  const pulled = { pulled_by: logins.driver.id, pulled_at }
  await aDocument(backend, store, { ...dates, status: 'ordered', ordered_at, ...pulled, customer_po: 'PO-1' })
  const machine = await add('rn_products', { part_no: 'M', kind: 'equipment' })
  const sold = { invoice_id: invoice.id, product_id: machine.id, part_no: 'M', qty: 1, unit_price: 900 }
  await add('rn_invoice_lines', { ...sold, serials: ['S1'] })
})

interface Form {
  page: string
  /** Opens the part of the page that has the box. */
  before?: (page: Page) => Promise<unknown>
  box: string
  typed: string
  /** Selector of the button that saves. Without it, the form saves when the box is left. */
  save?: string
  /** Selector of the message that says whether the form was saved. */
  said: string
  /** Selector of a dialog that closes once the form is saved. */
  closes?: string
  /** Selector of a dialog that opens once the form is saved. */
  opens?: string
  stands: string
  /** What a colleague saves in the same field while the form is open. Ticks have none, because there is no third value. */
  theirs?: string
  who?: keyof typeof logins
}

const press =
  (...selectors: string[]) =>
  async (page: Page) => {
    for (const selector of selectors) await page.locator(selector).first().click()
  }

const record = { page: 'accounts.html', save: '.saveDetail:visible', said: '#cardSettings .saveMsg' }
const settings = { ...record, before: press('#cardSettings h2') }
const ofStore = (column: string) => `select ${column} from rn_account_settings`
const catalogue = {
  page: 'catalog.html',
  // A part can be saved once its kit contents have come.
  before: (page: Page) => press('#rows tr')(page).then(() => quiet(page)),
  save: '#save',
  said: '#saveMsg',
}

const ofDistributor = (column: string) => `select ${column} from rn_distributor_settings`
const rules = { page: 'app.html?v=orgsettings', save: '#rulesSave', said: '#rulesMsg' }
const manage = '#terrRows [data-act=manage]'
const ofTerritory = {
  page: 'app.html?v=orgterr',
  before: press(manage),
  save: '#editSave',
  said: '#editMsg',
  closes: '#mEdit',
}

const forms: Record<string, Form> = {
  'a rule of the distributor': {
    ...rules,
    box: '[name=short_van_allowance]',
    typed: '3',
    theirs: '7',
    stands: ofDistributor('coalesce(short_van_allowance, 0) as n'),
  },
  'a rule that is ticked': {
    ...rules,
    box: '[name=spiff_approval]',
    typed: 'on',
    stands: ofDistributor('coalesce(spiff_approval, false) as is'),
  },
  'the letterhead': {
    page: 'app.html?v=orginvoice',
    box: '#letterhead [name=city]',
    typed: 'Orem',
    theirs: 'Lehi',
    save: '#letterheadSave',
    said: '#letterheadMsg',
    stands: ofDistributor('city'),
  },
  'who signs agreements': {
    page: 'app.html?v=orgequip',
    box: '[name=signatory_name]',
    typed: 'Ida',
    theirs: 'Uma',
    save: '#equipSave',
    said: '#equipMsg',
    stands: ofDistributor('signatory_name'),
  },
  'a text for the stores': {
    page: 'app.html?v=orgshop',
    box: '#shop-newsletter [name=title]',
    typed: 'Filters',
    theirs: 'Tyres',
    save: '#shop-newsletterSave',
    said: '#shopMsg',
    stands: `select title from rn_shop_cards where slot = 'newsletter'`,
  },
  'a text for the stores that was cleared': {
    page: 'app.html?v=orgshop',
    box: '#shop-newsletter [name=title]',
    typed: '',
    save: '#shop-newsletterSave',
    said: '#shopMsg',
    stands: `select title from rn_shop_cards where slot = 'newsletter'`,
  },
  'the e-mail after a visit': {
    page: 'app.html?v=orgshop',
    box: '#shop-visit_email [name=title]',
    typed: 'Hello',
    theirs: 'Good day',
    save: '#shop-visit_emailSave',
    said: '#shopMsg',
    stands: `select title from rn_shop_cards where slot = 'visit_email'`,
  },
  'a notice': {
    page: 'app.html?v=orgcal',
    before: press('#noticeRows button'),
    box: '#rnNotice [name=title]',
    typed: 'Sales meeting',
    theirs: 'Closed',
    save: '#rnNotice [name=save]',
    said: '#rnNotice .msg, #noticeMsg',
    stands: 'select title from rn_calendar_events',
  },
  "a territory's name": {
    ...ofTerritory,
    box: '#editName',
    typed: '13',
    theirs: '14',
    stands: 'select name from territories',
  },
  "a territory's salesperson": {
    ...ofTerritory,
    box: '#editSalesperson',
    typed: 'ann',
    theirs: 'uma',
    stands: 'select salesperson from rn_territory_settings',
  },
  "a territory's rep": {
    ...ofTerritory,
    box: '#editReps .person:has-text("Rae") input',
    typed: 'off',
    stands: `select territory_id from profiles where name = 'Rae'`,
  },
  'a territory that a manager covers': {
    page: 'app.html?v=orgusers',
    before: press('#userExpand', '#userTree .node:has-text("Management") [data-person]'),
    box: '#u_coverbox input',
    typed: 'on',
    save: '#u_covsave',
    said: '#u_covmsg',
    stands: 'select scope_id from role_assignments',
  },
  'what a role may do': {
    page: 'app.html?v=orgusers',
    box: '[data-role=driver][data-cap=deliver]',
    typed: 'off',
    said: '#capNote',
    stands: `select capability from rn_role_capabilities where role = 'driver'`,
  },
  "a store's name": {
    ...settings,
    box: '#f_acct_name',
    typed: 'Acme',
    theirs: 'Apex',
    stands: 'select name from accounts',
  },
  "a store's phone": { ...settings, box: '#f_phone', typed: '555 0199', theirs: '555 0155', stands: ofStore('phone') },
  "a store's terms": { ...settings, box: '#f_terms', typed: 'COD', theirs: 'Net 10', stands: ofStore('terms') },
  'terms that have to be asked for': {
    ...settings,
    who: 'rep',
    box: '#f_terms',
    typed: 'COD',
    stands: 'select new_terms from rn_term_changes',
  },
  'a tick of a store': { ...settings, box: '#f_po_required', typed: 'on', stands: ofStore('po_required') },
  'a contact': {
    ...settings,
    box: '#f_people [data-column=name]',
    typed: 'Otto',
    theirs: 'Uma',
    stands: 'select name from rn_account_contacts',
  },
  'where somebody is paid': {
    ...record,
    before: press('#cardPeople h2'),
    box: '#empGroups [data-column=account_number]',
    typed: '4712',
    theirs: '4747',
    stands: `select account_number from rn_account_employees where kind = 'advisor'`,
  },
  'a line of a shelf': {
    ...record,
    before: press('#cardShelf h2'),
    box: '#shelfList [data-k=par]',
    typed: '60',
    theirs: '7',
    stands: 'select par::float from rn_account_products',
  },
  'a machine': {
    ...record,
    before: press('#cardEquip h2'),
    save: undefined,
    said: '#eqMsg',
    box: '#cardEquip [name=serial_no]',
    typed: 'S2',
    theirs: 'S7',
    stands: 'select serial_no from rn_account_equipment',
  },
  'a product': {
    ...catalogue,
    box: '#d_description',
    typed: 'Oil',
    theirs: 'Wax',
    stands: `select description from rn_products where part_no = 'A'`,
  },
  "a kit's contents": {
    ...catalogue,
    box: '#kit [data-qty]',
    typed: '20',
    theirs: '7',
    stands: 'select qty::float from rn_product_components',
  },
  'a price': {
    ...catalogue,
    box: '#prices [data-row] [data-price]',
    typed: '95',
    theirs: '7',
    stands: 'select price::float from rn_price_list_items',
  },
  "a week's figure": {
    page: 'dashboard.html',
    box: '[data-week="2025-11-14"][data-kind=sales]',
    typed: '9500',
    theirs: '777',
    said: '#wkMsg',
    stands: `select sales::float from rn_sales_weeks`,
  },
  "a year's goal": {
    page: 'dashboard.html',
    before: press('#setQuotas'),
    box: '#plan [name=quota]',
    typed: '52000',
    theirs: '777000',
    save: '#mPlan .go',
    said: '#planMsg, #topMsg',
    stands: 'select quota::float from rn_sales_plans',
  },
  "a day's note": {
    page: 'calendar.html',
    before: press('[data-note]'),
    box: '#noteBody',
    typed: 'Gate 8',
    theirs: 'Gate 7b',
    save: '#noteSave',
    said: '#noteMsg, #msg',
    stands: 'select body from rn_calendar_notes',
  },
  'a stock level': {
    page: 'stock.html',
    before: press('#handHead'),
    box: '#handRows [data-part=A] [data-level]',
    typed: '70',
    theirs: '77',
    said: '#levelMsg',
    stands: 'select par::float from rn_van_par',
  },
  'a price list that a territory carries': {
    ...ofTerritory,
    box: '#editLists input',
    typed: 'on',
    stands: 'select price_list_id from rn_territory_price_lists',
  },
  'a called count': {
    page: 'app.html?v=orginv',
    before: press('#countOpen', '#tcNone'),
    box: '#tcList input',
    typed: 'on',
    save: '#tcSave',
    said: '#tcMsg',
    closes: '#mCount',
    stands: 'select territory_id from rn_territory_counts',
  },
  'what a column of incentives pays': {
    page: 'accounts.html',
    before: press('#cardSpiff h2', '#cardSpiff [data-group=technician] h3 button', '#cardSpiff [data-act=column]'),
    box: '#spopRate',
    typed: '50',
    theirs: '7',
    save: '#spopDone',
    said: '#spopMsg',
    closes: '#spiffPop',
    stands: 'select rate::float from rn_account_spiff_columns',
  },
  'a special order': {
    page: 'stock.html',
    before: press('#soHead', '#soRows button'),
    box: '#rnSoEdit [name=qty]',
    typed: '20',
    theirs: '7',
    save: '#rnSoEdit [name=save]',
    said: '#rnSoEdit .msg',
    closes: '#rnSoEdit',
    stands: 'select qty::float from rn_special_orders',
  },
  'a load ticket': {
    page: 'stock.html',
    before: press('#loadsWait li:has-text("2026-09-28") [data-act=open]'),
    box: '#loadRows [data-box]',
    typed: '50',
    theirs: '7',
    save: '#loadSave',
    said: '#loadMsg',
    stands: `select qty_requested::float from rn_stock_doc_lines where part_no = 'A'`,
  },
  'a pull sheet': {
    page: 'warehouse.html',
    before: press('#pullRows [data-load]:has-text("2026-09-21")'),
    box: '#sheetRows input',
    typed: '30',
    theirs: '7',
    save: '#sheetSave',
    said: '#sheetMsg',
    stands: `select coalesce(qty_received, 5)::float as n from rn_stock_doc_lines where part_no = 'B'`,
  },
  "the customer's PO": {
    page: 'invoice.html',
    box: '#poBox',
    typed: 'PO-9',
    theirs: 'PO-7',
    save: '#poSave',
    said: '#docMsg',
    stands: `select customer_po from rn_invoices where status = 'draft'`,
  },
  'the customer’s PO as a driver has it': {
    page: 'warehouse.html',
    who: 'driver',
    before: press('#roundRows [data-drop]'),
    box: '#dropPo',
    typed: 'PO-9',
    theirs: 'PO-7',
    save: '#dropSign',
    said: '#dropMsg',
    opens: '#mSign',
    stands: `select customer_po from rn_invoices where status = 'ordered'`,
  },
  'the serial number of a machine that is sold': {
    page: 'invoice.html',
    before: press('#serialsBtn'),
    box: '#serialRows input',
    typed: 'S9',
    theirs: '{S7}',
    save: '#serialSave',
    said: '#serialMsg',
    closes: '#mSerial',
    stands: 'select serials from rn_invoice_lines',
  },
  'a receipt': {
    page: 'checkin.html',
    box: '#miscRows .what',
    typed: 'tape',
    theirs: 'rope',
    save: '#save',
    said: '#saveMsg',
    stands: 'select description from rn_week_checkin_items',
  },
  "a van's number": {
    page: 'checkin.html',
    box: '#f_van',
    typed: '9',
    theirs: '7',
    save: '#save',
    said: '#saveMsg',
    stands: 'select van_no from rn_territory_settings',
  },
  "a week's expenses": {
    page: 'checkin.html',
    box: '#f_exp_gas',
    typed: '150',
    theirs: '77',
    save: '#save',
    said: '#saveMsg',
    stands: 'select exp_gas::float from rn_week_checkins',
  },
}

/** A connection that breaks at the first write: the write arrives, but from then on no answer comes back. */
function unheard(): Way {
  let isDead = false
  return async ({ method }, pass) => {
    const reply = isDead ? undefined : await pass()
    isDead ||= !['GET', 'HEAD', 'OPTIONS'].includes(method)
    return isDead ? undefined : reply
  }
}

async function put(page: Page, selector: string, value: string): Promise<void> {
  const box = page.locator(selector).first()
  const kind = await box.evaluate(found => (found.matches('select') ? 'list' : (found as HTMLInputElement).type))
  if (kind === 'list') await box.selectOption(value)
  else if (kind === 'checkbox') {
    // As long as the box is disabled, it doesn't show the saved value.
    await settles(() => box.isEnabled()).toBe(true)
    await box.setChecked(value === 'on')
  } else await box.fill(value)
}

const read = (page: Page, selector: string) =>
  page
    .locator(selector)
    .first()
    .evaluate(found => {
      const { type, checked, value } = found as HTMLInputElement
      return type === 'checkbox' ? (checked ? 'on' : 'off') : value
    })

/** Opens a form. Answers its page, the box's first value, and functions that read the database, save, and tell whether that worked. */
async function opened({ page: address, before, box, save, said, closes, opens, stands, who = 'admin' }: Form) {
  const of = { 'accounts.html': `&a=${store.id}`, 'invoice.html': `&i=${invoice.id}` }[address] ?? ''
  const isHome = address.startsWith('app.html')
  const page = await open(isHome ? address : `${address}?t=${store.territory_id}${of}`, {
    who: logins[who],
    // Home has the real time, because a manager covers territories from the database's own date on.
    now: isHome ? undefined : address === 'dashboard.html' ? '2025-12-01T09:00' : '2026-09-29T10:00',
  })
  await before?.(page)
  // The box is disabled until its value has been read, and may be filled long after the page was drawn.
  await settles(() => page.locator(box).first().isEnabled()).toBe(true)
  await settles(() => read(page, box)).not.toBe('')
  return {
    page,
    was: await read(page, box),
    onFile: () => site.backend.sql(stands),
    send: async (value: string) => {
      const told = page.locator('#rnSayOk')
      if (await told.isVisible()) await told.click()
      await put(page, box, value)
      await (save ? page.locator(save).first().click() : page.locator(box).first().press('Tab'))
    },
    /** Whether the page says that the form was saved; null as long as it says neither yes nor no. */
    isSaved: async () =>
      (!!closes && !(await page.locator(closes).isVisible())) ||
      (!!opens && (await page.locator(opens).isVisible())) ||
      page.locator(said).evaluateAll(lines => {
        const line = lines.find(one => one.textContent && !one.matches('.busy, .gold, .sub'))
        return line ? line.matches('.ok') : null
      }),
  }
}

test.each(Object.entries(forms))('%s, typed back after its answer was lost, is written back', async (_, form) => {
  const { page, was, onFile, send, isSaved } = await opened(form)
  const before = await onFile()
  // The page may still be reading with a POST, which `unheard` would take for the save.
  await quiet(page)
  site.line.by(unheard())
  await send(form.typed)
  await settles(isSaved).toBe(false)
  expect((await page.locator(form.said).allTextContents()).join('')).toMatch(
    /^(No answer, so it|\w[^.:]* saved\. No answer, so the rest) may or may not /,
  )
  expect(await onFile()).not.toEqual(before)
  site.line.by()
  await send(was)
  await settles(isSaved).toBe(true)
  expect(await onFile()).toEqual(before)
})

/** Saves a colleague's value in the form's field. Answers a function that puts the old one back. */
async function byColleague({ stands, theirs }: Form): Promise<() => Promise<unknown>> {
  const [, column, rest] = /^select (?:coalesce\()?(\w+).*? from (.*)/.exec(stands)!
  const [table, where = ''] = rest!.split(' where ')
  const set = (value: unknown) =>
    site.backend.sql(`update ${table} set ${column} = $1${where && ` where ${where}`}`, [value])
  const [before] = await site.backend.sql(`select ${column} as it from ${rest}`)
  await set(theirs)
  return () => set(before!.it)
}

const shared = Object.entries(forms).filter(([, { theirs }]) => theirs)
test.each(shared)(
  '%s, saved by a colleague since it was opened, stays theirs until it is saved again',
  async (_, form) => {
    const { page, onFile, send, isSaved } = await opened(form)
    const restore = await byColleague(form)
    const theirs = await onFile()
    await send(form.typed)
    await settles(isSaved).toBe(false)
    expect([await onFile(), (await page.locator(form.said).allTextContents()).join()]).toEqual([
      theirs,
      expect.stringContaining('changed since you opened it'),
    ])
    await send(form.typed)
    await settles(isSaved).toBe(true)
    const stands = Object.values((await onFile())[0]!)[0]
    await restore()
    expect(String(stands)).toBe(form.typed)
  },
)

test.each(shared)('%s, saved by a colleague since it was opened, stays theirs when one gives way', async (_, form) => {
  const { page, was, onFile, send, isSaved } = await opened(form)
  const restore = await byColleague(form)
  const theirs = await onFile()
  await send(form.typed)
  await settles(isSaved).toBe(false)
  if (form.save) {
    await put(page, form.box, was)
    const button = page.locator(form.save).and(page.locator(':enabled')).first()
    // The button disappears once nothing is left to save, perhaps at this very moment.
    if (await button.isVisible()) await button.click({ timeout: 2000 }).catch(() => {})
    await quiet(page)
  }
  // A box that saves when it is left shows the colleague's value by itself.
  else await settles(async () => (await read(page, form.box)).replace('.00', '')).toBe(form.theirs)
  const stands = await onFile()
  await restore()
  expect(stands).toEqual(theirs)
})

/**
 * Finds the tables whose rows can be deleted while a form shows them. Settings are left out, because they work without a row; stores, products and
 * paper, because deleting them deletes more than the form shows.
 */
const lists = /from (?!\w*settings|accounts|territories|profiles|rn_products|rn_invoice|rn_week_checkins\b)(\w+)(.*)/
test.each(shared.filter(([, { stands }]) => lists.test(stands)))(
  '%s, taken off by a colleague since it was opened, does not come back without a word',
  async (_, form) => {
    const { page, onFile, send, isSaved } = await opened(form)
    const [, table, where] = lists.exec(form.stands)!
    const taken = await site.backend.sql(`delete from ${table} t ${where} returning to_jsonb(t) as row`)
    try {
      await send(form.typed)
      await settles(isSaved).toBe(false)
      // Some pages first say that they read again what has changed.
      const said = async () => (await page.locator(form.said).allTextContents()).join()
      await settles(said).toMatch(/is gone now|any more|deleted|taken .* off|removed|decided/)
      expect(await onFile()).toEqual([])
    } finally {
      await site.backend.sql(`delete from ${table} t ${where}`)
      const rows = JSON.stringify(taken.map(({ row }) => row))
      await site.backend.sql(`insert into ${table} select * from jsonb_populate_recordset(null::${table}, $1)`, [rows])
    }
  },
)

/** Holds the first write to a table until the second one has come, so that both arrive at the same moment. */
function together(): Way {
  const waiting = new Map<string, Gate>()
  return async (call, pass) => {
    const table = tables.find(one => writes(call, one))
    if (!table) return pass()
    const other = waiting.get(table)
    if (other) other.open()
    else {
      waiting.set(table, gate())
      await waiting.get(table)!.opened
    }
    return pass()
  }
}
const tables = ['rn_account_settings', 'rn_account_contacts', 'rn_account_employees', 'rn_account_products']

test('two people who save one record at once both keep theirs, and of the same box the second is told', async () => {
  const pages = await Promise.all(
    ['admin', 'rep'].map(async who => {
      const page = await open(`accounts.html?t=${store.territory_id}&a=${store.id}`, { who: logins[who as 'rep'] })
      await press('#cardSettings h2', '#cardPeople h2', '#cardShelf h2')(page)
      return page
    }),
  )
  const save = async (typed: Record<string, string>[]) => {
    for (const [i, page] of pages.entries())
      for (const [box, value] of Object.entries(typed[i]!)) await put(page, box, value)
    await Promise.all(pages.map(page => page.locator('#cardSettings .saveDetail').click()))
    const said = (page: Page) => page.locator('#cardSettings .saveMsg').textContent()
    for (const page of pages) await settles(() => said(page)).toMatch(/^(Saved|Failed)/)
    return Promise.all(pages.map(said))
  }
  site.line.by(together())
  const [contact, person, line] = ['#f_people [data-column=', '#empGroups [data-column=', '#shelfList [data-k=']
  expect(
    await save([
      { '#f_phone': '555 0111', [`${contact}name]`]: 'Ola', [`${person}phone]`]: '555 0112', [`${line}par]`]: '8' },
      {
        '#f_city': 'Reno',
        [`${contact}email]`]: 'o@x.example',
        [`${person}account_number]`]: '99',
        [`${line}service_label]`]: 'Lube',
      },
    ]),
  ).toEqual(['Saved.', 'Saved. Copied for the bank already? Tell the bank the new number.'])
  expect(
    await site.backend
      .sql(`select s.phone, s.city, c.name, c.email, e.phone as cell, e.account_number, p.par::float, p.service_label
      from rn_account_settings s join rn_account_contacts c using (account_id) 
      join (select * from rn_account_employees where kind = 'advisor') e using (account_id)
      join rn_account_products p using (account_id)`),
  ).toEqual([
    {
      phone: '555 0111',
      city: 'Reno',
      name: 'Ola',
      email: 'o@x.example',
      cell: '555 0112',
      account_number: '99',
      par: 8,
      service_label: 'Lube',
    },
  ])

  site.line.by(together())
  // Both forms know the same of this box, so it doesn't matter whose save comes first.
  const said = await save([{ '#f_postal_code': '1' }, { '#f_postal_code': '2' }])
  const first = said.indexOf('Saved.')
  expect(said[1 - first]).toBe(
    `Failed: This has changed since you opened it: ZIP is ${first + 1} now. Save again to put yours in its place.`,
  )
})

test('a rep whom a colleague has moved meanwhile is not moved on without a word', async () => {
  const { backend } = site
  const distributor_id = String(store.distributor_id)
  const [seen, theirs] = [
    await aTerritory(backend, distributor_id, { name: '13' }),
    await aTerritory(backend, distributor_id, { name: '14' }),
  ]
  const move = (id: unknown) => backend.sql('update profiles set territory_id = $1 where id = $2', [id, logins.rep.id])
  const on = async () =>
    (await backend.sql('select territory_id from profiles where id = $1', [logins.rep.id]))[0]!.territory_id
  await move(seen.id)
  const page = await open('app.html?v=orgterr', { who: logins.admin })
  await page.locator(manage).first().click()
  const box = page.locator('#editReps .person', { hasText: 'Rae' }).locator('input')
  await box.waitFor()
  await move(theirs.id)
  await box.check()
  await page.locator('#editSave').click()
  await settles(() => page.locator('#editMsg').textContent()).toContain('Rae is on 14 now. Save again')
  expect(await on()).toBe(theirs.id)
  await page.locator('#editSave').click()
  await settles(on).toBe(store.territory_id)
})
