import type { Page } from 'playwright-core'
import { beforeEach, expect, test } from 'vitest'
import type { Login } from '../backend/kit.ts'
import { aDistributor, aRow, aStore, aTerritory, type Row } from '../backend/make.ts'
import { frame, words } from './frame.ts'
import { quiet } from './kit.ts'
import { gate, losing, refusing, type Gate } from './line.ts'
import { mainStreet, runsheetBook, runsheetTabs, serialOf, type BookData } from './runsheet-book.ts'
import { workbook, type Cells } from './workbook.ts'

const { site, open: openPage } = frame()
let territory: Row
let admin: Login
let page: Page

const add = (table: string, values: Row) =>
  aRow(site.backend, table, { distributor_id: territory.distributor_id, ...values })
const stored = (query: string) => site.backend.sql(query, [territory.distributor_id])

beforeEach(async () => {
  const { id: distributor_id } = await aDistributor(site.backend)
  territory = await aTerritory(site.backend, String(distributor_id), { name: 'North' })
  admin = await site.backend.login({ role: 'distributor_admin', distributor_id: String(distributor_id), name: 'Ann' })
  for (const part_no of ['5068', '5070', '003050']) await add('rn_products', { part_no })
  await add('rn_price_lists', { name: 'NMQP Product List' })
})

async function open(who = admin, now = '2026-10-09T10:00'): Promise<void> {
  page = await openPage(`accounts.html?t=${territory.id}`, { who, now })
  await page.locator('#newAccount').click()
  await page.getByRole('button', { name: 'Import runsheets' }).click()
}

const drop = async (files: Record<string, Buffer | string>) => {
  await page
    .locator('#bulkFiles')
    .setInputFiles(
      Object.entries(files).map(([name, content]) => ({ name, mimeType: '', buffer: Buffer.from(content) })),
    )
  await page.locator('#bulkOut > section').first().waitFor()
}
const card = (given: Partial<BookData> = {}) => ({ 'Main Street Motors 2026.xlsx': runsheetBook(given) })
const line = (name: string) => page.locator('#cardRows tr', { hasText: name })

/** Starts the import and waits until the banner shows `title`. Answers the import's log. */
async function imported(title = 'Import complete'): Promise<string> {
  await page.getByRole('button', { name: /^Import \d/ }).click()
  await page.locator('#bulkBanner', { hasText: title }).waitFor()
  return words(page, '#bulkLog')
}

test('a folder becomes accounts with their shelves, calls and people, and the second time nothing doubles', async () => {
  /** A runsheet workbook whose call in that row has no week ending. */
  const withoutWeek = (row: number) => {
    const { Runsheet } = runsheetTabs()
    Runsheet![row - 1]![1] = null
    return { 'Main Street Motors 2026.xlsx': runsheetBook({}, { Runsheet: Runsheet! }) }
  }
  await open()
  await drop({ ...withoutWeek(8), 'Territory summary.xlsx': runsheetBook(), 'Old.numbers': '', 'Broken.xlsx': 'PK' })
  await page.getByText('1 card ready · 3 skipped.').waitFor()
  expect(await words(page, '#cardRows')).toMatch(
    /^Main Street Motors .* creates it .* skipped not a runsheet .* Old.numbers is a Numbers file\. .* could not read — /,
  )
  expect(await line('creates it').locator('select option:checked').innerText()).toBe('NMQP Product List')
  const log = await imported()
  for (const part of [
    '2 shelf lines',
    '4 past visits',
    'calls every week (estimated from 4 calls)',
    '1 advisor, 0 technicians',
  ])
    expect(log).toContain(part)
  expect(await words(page, '#bulkBanner')).toMatch(
    /^Import complete — 1 of 1 card processed\. 1 account created, 0 updated · 3 files skipped before the import\./,
  )

  // Since the import, Amy has got a payout, and an e-mail address from the bank.
  const [amy] = await stored(
    `update rn_account_employees set email = 'amy@bank.example' where distributor_id = $1 returning id, account_id, account_number`,
  )
  expect(amy!.account_number).toBe('4417203958')
  const run = await add('rn_spiff_runs', {
    account_id: amy!.account_id,
    week_ending: '2026-10-09',
    run_date: '2026-10-09',
  })
  await add('rn_spiff_lines', {
    run_id: run.id,
    account_id: amy!.account_id,
    employee_id: amy!.id,
    payee_name: 'Amy Lee',
    earned: 8,
  })
  // Since the import, a device whose clock is fast has saved the shelf.
  await stored(
    `update rn_account_products set labor_time = 9, updated_at = '2026-10-09T23:00Z' where distributor_id = $1 and part_no = '5068'`,
  )
  // A call's date was put right, and a part came onto the shelf at the store.
  await stored(`update rn_visits set visit_date = '2026-01-17' where distributor_id = $1 and visit_date = '2026-01-16'`)
  await add('rn_account_products', { account_id: amy!.account_id, part_no: 'K7-5', source: 'visit', sort: 9 })

  await page.reload()
  await page.locator('#newAccount').click()
  await page.getByRole('button', { name: 'Import runsheets' }).click()
  await drop(withoutWeek(10))
  await line('updates existing').getByText('takes 1 line off the shelf that the card does not list: K7-5').waitFor()
  const again = await imported()
  expect(again).toContain('4 already on file')
  expect(again).toContain('took 1 line off the shelf that the card does not list (K7-5)')
  expect(
    await stored(`select (select count(*)::int from accounts where distributor_id = $1) as accounts,
      (select count(*)::int from rn_visits where distributor_id = $1) as calls,
      (select labor_time::float from rn_account_products where distributor_id = $1 and part_no = '5068') as time,
      (select string_agg(e.email || ' ' || l.earned::float, ',') from rn_account_employees e
        left join rn_spiff_lines l on l.employee_id = e.id where e.distributor_id = $1) as people`),
  ).toEqual([{ accounts: 1, calls: 4, time: 0.5, people: 'amy@bank.example 8' }])
})

test('a part number nobody knows is asked about once, and remembered for the catalogue', async () => {
  const parts = [{ part_no: '3050X', par: 3 }]
  await open()
  await drop({
    'Main Street.xlsx': runsheetBook({
      name: 'Main Street',
      parts,
      calls: [{ date: '2026-01-02', counted: { '3050X': 1 } }],
    }),
    'Alder.xlsx': runsheetBook({ name: 'Alder', account_no: '7', parts }),
  })
  await page.getByText('1 part number on these cards is not in the catalogue.').waitFor()
  expect(await words(page, '#unknownParts td:first-child')).toBe('3050X 2 lines · Main Street, Alder')
  await page.getByLabel('What to do with 3050X').selectOption('It is this product…')
  const target = page.getByLabel('The product that 3050X is')
  await target.fill('999')
  await page.getByText('No product answers to that.').waitFor()
  await target.fill(' 3050 ')
  await page.getByLabel('also remember 3050X').check()
  // Whoever goes back by mistake is asked, and keeps the answers.
  await page.goBack()
  await page.getByRole('button', { name: 'Keep editing' }).click()
  expect(await imported()).toContain('✓ remembered 1 short name — 3050X → 003050')
  await page.locator('#newCrumb .toList').click()
  await page.locator('#v-list.on').waitFor()
  expect(
    await stored(`select part_no, product_id is not null as known from rn_account_products where distributor_id = $1
      union all select part_no, product_id is not null from rn_visit_lines where distributor_id = $1`),
  ).toEqual([
    { part_no: '003050', known: true },
    { part_no: '003050', known: true },
    { part_no: '3050X', known: true },
  ])
})

test('another rooftop of the same name is a store of its own, unless somebody says otherwise', async () => {
  const alder = await aStore(site.backend, territory, { name: 'Alder Ford', archived_at: '2026-05-01' })
  await add('rn_account_settings', { account_id: alder.id, account_no: '410' })
  await open()
  await drop({ 'Alder Ford West 2026.xlsx': runsheetBook({ name: 'Alder Ford', account_no: '460' }) })
  await line(
    'Alder Ford is already here as 410 and this card says 460, so it is another store: created as Alder Ford West',
  ).waitFor()
  await page.getByRole('button', { name: "update 410's account instead" }).click()
  await line('updates existing').getByText('the account is retired').waitFor()
  await line('updates existing').getByRole('button', { name: 'make it a second store' }).click()
  await line('creates it').waitFor()
  await imported()
  expect(await stored('select name from accounts where distributor_id = $1 order by 1')).toEqual([
    { name: 'Alder Ford' },
    { name: 'Alder Ford West' },
  ])
})

test('each step fails alone and is named, and pressed again the import does what is missing', async () => {
  await open()
  const machines = workbook({ Index: [['All']], Alder: [['Alder'], [], [], [], ['Equipment'], ['937']] })
  await drop({
    ...card(),
    'Alder.xlsx': runsheetBook({ name: 'Alder', account_no: '7' }),
    'Alder again.xlsx': runsheetBook({ name: 'ALDER', account_no: '', calls: [] }),
    'Alder West.xlsx': runsheetBook({ name: 'Alder', account_no: '8', calls: [] }),
    'Machines.xlsx': machines,
  })
  await page.getByText('0 machines will be written').waitFor()
  await line('Alder.xlsx').getByLabel('Account number').first().fill('77')
  site.line.by(refusing('rn_visit_lines', 'POST'))
  const log = await imported('Import finished — some accounts are incomplete')
  expect(log).toContain(
    '· Alder again.xlsx — another file in this import already created ALDER, so this one updates it',
  )
  expect(log).toContain(
    '· Alder West.xlsx — its number is not that of Alder, so it is another store: created as Alder West',
  )
  // The import has created the account Alder, so the machine there can be written now.
  await page.getByText('1 machine will be written').waitFor()
  expect(log).toMatch(/! Main Street Motors — NOT FULLY IMPORTED: visit history: .+ \(imported: 2 shelf lines; /)
  // The next saves arrive, and only their answers are lost.
  site.line.by(losing('rn_account_settings'))
  await imported('Import finished with failures')
  site.line.by()
  await imported()
  expect(await page.getByRole('button', { name: 'Import 0 accounts' }).isDisabled()).toBe(true)
  expect(
    await stored(`select a.name, s.account_no, (select count(*)::int from rn_visits where account_id = a.id) as calls
      from accounts a join rn_account_settings s on s.account_id = a.id where a.distributor_id = $1 order by 1`),
  ).toEqual([
    { name: 'Alder', account_no: '77', calls: 4 },
    { name: 'Alder West', account_no: '8', calls: 0 },
    { name: 'Main Street Motors', account_no: '00412', calls: 4 },
  ])
})

test('a store whose settings did not land takes the card’s terms at the next try, and nobody is said to be asked', async () => {
  await open()
  await drop(card())
  const [refuse, held] = [refusing('rn_account_settings', 'POST'), gate()]
  site.line.by(async (call, pass) => {
    if (call.method !== 'GET') await held.opened
    return refuse(call, pass)
  })
  await page.getByRole('button', { name: 'Import 1 account' }).click()
  // What became of the import is still there for somebody who was on the list when it ended.
  await page.locator('#newCrumb .toList').click()
  await page.locator('#v-list.on').waitFor()
  held.open()
  await quiet(page)
  await page.locator('#newAccount').click()
  await page.locator('#bulkBanner', { hasText: 'Import finished with failures' }).waitFor()
  site.line.by()
  await line('updates existing').waitFor()
  expect(await words(page, '#cardRows')).not.toContain('asks for approval')
  await imported()
  expect(await stored('select terms from rn_account_settings where distributor_id = $1')).toEqual([{ terms: 'Net 30' }])
})

test('two who import the same workbook at once write each call and person once', async () => {
  await aStore(site.backend, territory, { name: 'Main Street Motors' })
  const pages: Page[] = []
  for (let i = 0; i < 2; i++) {
    await open()
    await drop(card())
    pages.push(page)
  }
  // Both imports read what is stored before either of them writes.
  const alone = new Map<string, Gate>()
  site.line.by(async (call, pass) => {
    const reply = await pass()
    if (call.method !== 'GET' || !/rn_visits\?select=id%2Cvisit_date|rn_account_(employees|products)/.test(call.path))
      return reply
    const other = alone.get(call.path)
    if (other) other.open()
    else {
      const mine = gate()
      alone.set(call.path, mine)
      await mine.opened
    }
    alone.delete(call.path)
    return reply
  })
  await Promise.all(pages.map(one => one.getByRole('button', { name: 'Import 1 account' }).click()))
  for (const one of pages) await one.locator('#bulkMsg', { hasText: /^0 created, 1 updated$/ }).waitFor()
  site.line.by()
  expect(
    await stored(`select (select count(*)::int from rn_visits where distributor_id = $1) as calls,
      (select count(*)::int from rn_account_employees where distributor_id = $1) as people`),
  ).toEqual([{ calls: 4, people: 1 }])
})

test('a rep asks for an account without a number, and keeps the terms of one on file', async () => {
  const known = await aStore(site.backend, territory, { name: 'Main Street Motors' })
  await add('rn_account_settings', { account_id: known.id, terms: 'COD', phone: '1' })
  await open(
    await site.backend.login({
      role: 'fieldhand',
      distributor_id: territory.distributor_id,
      territory_id: territory.id,
      name: 'Rae',
    }),
  )
  const alone = runsheetBook({ name: 'Alder', account_no: '' })
  const last = runsheetBook({ name: 'Alder', account_no: '', calls: [{ date: '2025-12-05', counted: { 5068: 2 } }] })
  await drop({ ...card(), 'Alder 2025.xlsx': last, 'Alder.xlsx': alone })
  await page.getByRole('button', { name: "use the card's" }).click()
  await line("replaces phone with the card's").getByText('keeps terms as set on the account').waitFor()
  await line('asks for approval of its terms: Net 30').waitFor()
  const log = await imported()
  expect(log).toContain('kept terms as set on the account')
  expect(log).toContain('Terms change to Net 30 sent for approval — the account keeps COD until it is approved')
  expect(log).toContain('→ Alder — no account number on the card, so it was sent to the distributor for approval.')
  expect(log).toContain('· Alder 2025.xlsx — its calls are imported once Alder.xlsx has created the account Alder')
  expect(await stored('select terms, phone from rn_account_settings where distributor_id = $1')).toEqual([
    { terms: 'COD', phone: mainStreet.phone },
  ])
  // The account Alder was only requested, so nothing is reported as missing there.
  expect(await words(page, '#bulkBanner')).not.toContain('still missing')
  expect(await stored('select name, note from rn_account_requests where distributor_id = $1')).toEqual([
    { name: 'Alder', note: 'from the runsheet Alder.xlsx' },
  ])

  // The office approves the request while the page is open.
  const alder = await aStore(site.backend, territory, { name: 'Alder' })
  await stored(`update rn_account_requests set status = 'approved' where distributor_id = $1`)
  // Until the import has read the accounts again, it takes no other files.
  await quiet(page)
  await drop({ 'Alder.xlsx': alone })
  await line('updates existing').waitFor()
  expect(await imported()).toContain('4 past visits')
  expect(await site.backend.sql('select count(*)::int from rn_visits where account_id = $1', [alder.id])).toEqual([
    { count: 4 },
  ])
})

test('the terms of a store that has none are asked for, and the store can be taken off the route', async () => {
  const known = await aStore(site.backend, territory, { name: 'Main Street Motors' })
  await add('rn_account_settings', { account_id: known.id, phone: '1' })
  const rep = { role: 'fieldhand', distributor_id: territory.distributor_id, territory_id: territory.id }
  await open(await site.backend.login(rep))
  await drop(card({ terms: 'COD' }))
  await line('asks for approval of its terms: COD').waitFor()
  expect(await imported()).toContain('Terms change to COD sent for approval — the account keeps no terms until')
  const asked = () => stored('select account_id, new_terms, status from rn_term_changes where distributor_id = $1')
  expect(await asked()).toEqual([{ account_id: known.id, new_terms: 'COD', status: 'requested' }])
  expect(await stored('select terms from rn_account_settings where distributor_id = $1')).toEqual([{ terms: null }])

  await quiet(page)
  await page.goto(`accounts.html?a=${String(known.id)}`)
  await page.locator('#cardSettings.shut h2').click()
  await page.locator('#f_active').uncheck()
  await page.locator('#cardSettings .saveDetail').click()
  await page.locator('#cardSettings .saveMsg', { hasText: 'Saved.' }).waitFor()
  expect(await stored('select active from rn_account_settings where distributor_id = $1')).toEqual([{ active: false }])
  expect((await asked()).length).toBe(1)
})

test('a rep imports the rest of a card whose price list the territory does not carry', async () => {
  const [known, territory_id] = [await aStore(site.backend, territory, { name: 'Main Street Motors' }), territory.id]
  const { id: price_list_id } = await add('rn_price_lists', { name: 'Carried' })
  await add('rn_territory_price_lists', { territory_id, price_list_id })
  await open(await site.backend.login({ role: 'fieldhand', distributor_id: territory.distributor_id, territory_id }))
  await drop(card())
  await line('which this territory does not carry').waitFor()
  expect(await imported()).toContain('4 past visits')

  // The same card, dropped onto the open account.
  await quiet(page)
  await page.goto(`accounts.html?a=${String(known.id)}`)
  await page.locator('#cardSettings.shut h2').click()
  await page
    .locator('#cardFile')
    .setInputFiles({ name: 'Main Street Motors 2026.xlsx', mimeType: '', buffer: runsheetBook() })
  await page.locator('#cardRead').getByText('This territory does not carry').waitFor()
  await page.locator('#f_notes').fill('Gate code 7')
  await page.locator('#cardSettings .saveDetail').click()
  await page.locator('#cardSettings .saveMsg', { hasText: 'Saved.' }).waitFor()
  expect(await stored('select phone, notes, price_list_id from rn_account_settings where distributor_id = $1')).toEqual(
    [{ phone: mainStreet.phone, notes: 'Gate code 7', price_list_id: null }],
  )
})

test('an admin who may not decide on terms imports the rest, also onto a store made since the review', async () => {
  await open()
  await drop(card())
  await line('creates it').waitFor()
  const known = await aStore(site.backend, territory, { name: 'Main Street Motors' })
  await add('rn_account_settings', { account_id: known.id, phone: '1' })
  const log = await imported()
  for (const part of ['2 shelf lines', '4 past visits', 'kept phone as set on the account']) expect(log).toContain(part)
  expect(await stored('select terms, phone from rn_account_settings where distributor_id = $1')).toEqual([
    { terms: null, phone: '1' },
  ])
})

test('a card is laid onto its store as that stands at its turn, and the log names what it leaves', async () => {
  const known = await aStore(site.backend, territory, { name: 'Main Street Motors' })
  await add('rn_account_settings', { account_id: known.id, phone: '1', city: 'Provo' })
  await open()
  await drop({ 'Alder.xlsx': runsheetBook({ name: 'Alder', account_no: '7' }), ...card() })
  await page.getByRole('button', { name: "use the card's" }).click()
  const [reached, go] = [gate(), gate()]
  site.line.by(async ({ method, path }, pass) => {
    if (method === 'POST' && path.includes('/accounts')) {
      reached.open()
      await go.opened
    }
    return pass()
  })
  const log = imported()
  await reached.opened
  // Whoever follows a link while the import writes is asked first.
  await page.locator('nav a').first().click()
  await page.getByRole('button', { name: 'Keep working' }).click()
  await stored(
    `update rn_account_settings set phone = '555', manufacturer = 'Kia', markup = 0.4 where distributor_id = $1`,
  )
  go.open()
  expect(await log).toContain('kept manufacturer, phone, markup as set on the account')
  expect(
    await stored(
      `select phone, manufacturer, markup::float, city from rn_account_settings where distributor_id = $1 and account_id = '${String(known.id)}'`,
    ),
  ).toEqual([{ phone: '555', manufacturer: 'Kia', markup: 0.4, city: 'Albuquerque' }])
})

test('one customer number under two names is said before it makes a second store', async () => {
  const alder = await aStore(site.backend, territory, { name: 'Alder Ford' })
  await add('rn_account_settings', { account_id: alder.id, account_no: '0410-02' })
  await open()
  await drop({ 'New.xlsx': runsheetBook({ name: 'Alder Motors', account_no: '410' }) })
  await line('creates it')
    .getByText('Alder Ford has this customer number, too: this makes a second store under it')
    .waitFor()
  await page.getByRole('button', { name: 'update that one instead' }).click()
  await line('updates existing').getByText('Alder Ford has the same customer number, but another name').waitFor()
  await page.getByRole('button', { name: 'make it a second store' }).click()
  await line('creates it').waitFor()
  expect(await imported()).toContain('Alder Ford has its customer number, too')
})

test('counts kept as text are read, and what nobody can read is named in place of a green tick', async () => {
  const tabs = runsheetTabs()
  const [counts, fills] = [tabs['Runsheet']![7]!, tabs['Runsheet']![8]!]
  tabs['Runsheet']![7] = [...counts.slice(0, 6), '4', 'n/a']
  tabs['Runsheet']![8] = [...fills.slice(0, 6), { t: 'n', f: 'G6-G8' } as never, 3]
  tabs['Runsheet']!.splice(13, 1, [null, null, null, '13/45/26', null, null, 7])
  tabs['Runsheet']!.splice(15, 1, ['Q1 Total', serialOf('2026-01-16'), null, null, null, null, 20, 7])
  tabs['Pricing']![3]![1] = '3,75'
  tabs['Pricing']![4]![1] = '3,7,5'
  await open()
  await drop({ 'Main Street Motors 2026.xlsx': workbook(tabs) })
  const unread =
    "3 cells can't be read, Pricing row 5: 3,7,5; Runsheet row 9: a formula without its result; Runsheet row 8: n/a"
  await line('creates it').getByText(unread).waitFor()
  const odd = '1 card row left out, because the date is unclear — correct it on the card: row 14 (13/45/26)'
  await line('creates it').getByText(odd).waitFor()
  await line('creates it').getByText('not read as calls: row 16 (Q1 Total)').waitFor()
  expect(await imported()).toMatch(new RegExp(`^! Main Street Motors — .*${unread} .* — left out`))
  expect(await words(page, '#bulkBanner')).toContain('Something on 1 card could not be read and was left out')
  expect(
    await stored(`select l.part_no, counted::float, ordered::float, advisor_incentive::float as pays from rn_visit_lines l
      join rn_account_products p on p.distributor_id = l.distributor_id and p.part_no = l.part_no
      join rn_visits v on v.id = visit_id where l.distributor_id = $1 and visit_date = '2026-01-02' order by 1`),
  ).toEqual([
    { part_no: '5068', counted: 4, ordered: null, pays: 3.75 },
    { part_no: '5070', counted: null, ordered: 3, pays: null },
  ])
})

test('the newest workbook says how a store stands, and what is corrected on it arrives', async () => {
  const last = runsheetBook({
    labor_rate: 120,
    parts: [{ ...mainStreet.parts[0]!, advisor: 2 }],
    advisors: [{ name: 'Amy Lee', account: '1111222233' }],
    calls: [{ date: '2025-12-05', counted: { 5068: 2 } }],
  })
  const tabs = runsheetTabs()
  tabs['Runsheet']![7]![6] = '1 case'
  await open()
  await drop({ 'Main Street Motors 2026.xlsx': workbook(tabs), 'Main Street Motors 2025.xlsx': last })
  await line('2025.xlsx').getByText('imports only its calls: Main Street Motors 2026.xlsx is newer').waitFor()
  // While the newer workbook is imported, too, an account number typed beside the older one would be ignored.
  const numbers = page.getByLabel('Account number of Main Street Motors')
  const areOpen = () => numbers.evaluateAll(boxes => boxes.map(box => !(box as HTMLInputElement).disabled))
  const newer = page.getByLabel('Import Main Street Motors').first()
  expect(await areOpen()).toEqual([true, false])
  await newer.press('Space')
  expect(await areOpen()).toEqual([true, true])
  await newer.press('Space')
  expect(await areOpen()).toEqual([true, false])
  expect(await imported()).toContain('only its calls, because Main Street Motors 2026.xlsx is newer; 1 past visit')
  const stand = () =>
    stored(`select labor_rate::float, account_number, (select array_agg(counted::float order by visit_date)
        from rn_visit_lines l join rn_visits v on v.id = visit_id where l.distributor_id = $1 and part_no = '5068') as counted
      from rn_account_settings join rn_account_employees using (account_id) where rn_account_settings.distributor_id = $1`)
  expect(await stand()).toEqual([{ labor_rate: 150, account_number: '4417203958', counted: [2, null, 6, 3, 7] }])

  await open()
  await drop(card({ advisors: [{ name: 'Amy Lee', account: '5555666677' }] }))
  const payout = page.getByLabel('change 1 payout account: Amy Lee (••••3958 → ••••6677)')
  expect(await payout.isChecked()).toBe(true)
  expect(await imported()).toContain('1 refilled, 3 already on file')
  expect(await stand()).toEqual([{ labor_rate: 150, account_number: '5555666677', counted: [2, 4, 6, 3, 7] }])

  // When last year's workbook is imported alone, it changes the store's prices and people only if its box is ticked.
  const pays = () =>
    stored(
      `select advisor_incentive::float as pays from rn_account_products where distributor_id = $1 and part_no = '5068'`,
    )
  for (const [isTicked, said, account_number, paid] of [
    [false, 'only its calls, because it is from 2025; 1 already on file', '5555666677', 8],
    [true, 'changed 1 payout account: Amy Lee (••••6677 → ••••2233)', '1111222233', 2],
  ] as const) {
    await open()
    await drop({ 'Main Street Motors (1).xlsx': last })
    const whole = page.getByLabel('take its prices, shelf and people, too, though it is from 2025')
    expect(await whole.isChecked()).toBe(false)
    if (isTicked) await whole.check()
    expect(await imported()).toContain(said)
    expect(await stand()).toMatchObject([{ account_number }])
    expect(await pays()).toEqual([{ pays: paid }])
  }
})

test('last year’s workbook brings its calls alone, also while nobody can read what stands on the store’s shelf', async () => {
  const store = await aStore(site.backend, territory, { name: 'Main Street Motors' })
  await add('rn_account_settings', { account_id: store.id, account_no: '412' })
  await add('rn_account_products', { account_id: store.id, part_no: '5068', advisor_incentive: 8 })
  site.line.by((call, pass) => refusing(/rn_account_(products|employees)/.exec(call.path)?.[0] ?? '')(call, pass))
  await open()
  await drop({ 'Main Street Motors.xlsx': runsheetBook({ calls: [{ date: '2025-12-05', counted: { 5068: 2 } }] }) })
  site.line.by()
  expect(await imported()).toContain('only its calls, because it is from 2025; 1 past visit')
})

test('in January last year’s cards are taken whole by one tick, or by one each', async () => {
  const names = ['Alder', 'Birch', 'Cedar']
  const cards = (labor_rate: number) =>
    Object.fromEntries(
      names.map((name, i) => [`${name}.xlsx`, runsheetBook({ name, account_no: `4${i}`, labor_rate, price_list: '' })]),
    )
  const rates = async () =>
    (
      await stored(
        'select labor_rate::float as rate from rn_account_settings where distributor_id = $1 order by account_no',
      )
    ).map(({ rate }) => rate)
  await open()
  await drop(cards(150))
  await imported()

  await open(admin, '2027-01-08T10:00')
  await drop(cards(160))
  const all = page.getByLabel('3 cards are from earlier years · take their prices, shelves and people, too')
  const each = page.locator('#cardRows [data-whole]')
  const number = page.getByLabel('Account number of Alder')
  // While only calls are imported, nothing asks for account numbers and price lists: they would be ignored.
  expect([await number.isDisabled(), await page.locator('#noLists').isHidden()]).toEqual([true, true])
  await all.press('Space')
  expect(await each.evaluateAll(boxes => boxes.map(box => (box as HTMLInputElement).checked))).toEqual([
    true,
    true,
    true,
  ])
  expect([await number.isDisabled(), await page.locator('#noLists').isHidden()]).toEqual([false, false])
  expect(await page.evaluate(() => document.activeElement?.id)).toBe('allWhole')
  await each.nth(1).press('Space')
  expect(await all.evaluate((box: HTMLInputElement) => [box.checked, box.indeterminate])).toEqual([false, true])
  await line('Alder').getByRole('button', { name: "use the card's" }).click()
  await line('Cedar').getByRole('button', { name: "use the card's" }).click()
  expect(await imported()).toContain('Birch — only its calls, because it is from 2026')
  expect(await rates()).toEqual([160, 150, 160])
})

/** Drops folders on the page, in the shape in which browsers hand them over. */
const dropFolders = async (folders: Record<string, Buffer>) => {
  await page.locator('#bulkDrop').evaluate(
    (area, given) => {
      const items = given.map(([folder, content]) => {
        const file = new File([Uint8Array.from(atob(content), each => each.charCodeAt(0))], 'Main Street Motors.xlsx')
        const entry: object = { isFile: true, name: file.name, file: (done: (one: File) => void) => done(file) }
        const inFolder = (inside: object, name: string) => {
          const lots = [[inside], []]
          const createReader = () => ({ readEntries: (done: (some: object[]) => void) => done(lots.shift()!) })
          return { isDirectory: true, name, createReader }
        }
        return { webkitGetAsEntry: () => folder.split('/').reduceRight(inFolder, entry) }
      })
      const event = Object.assign(new Event('drop', { bubbles: true }), { dataTransfer: { items, files: [] } })
      area.dispatchEvent(event)
    },
    Object.entries(folders).map(([folder, content]) => [folder, content.toString('base64')] as const),
  )
  await page.locator('#bulkOut > section').first().waitFor()
}

test('of a workbook without calls its folder says the year', async () => {
  const { 'Spiffs 2026': people, ...tabs } = runsheetTabs({ calls: [], labor_rate: 160 })
  const blank = workbook({ ...tabs, Spiffs: people! })
  for (const [folder, rate] of [
    ['2025', 150],
    ['Cards 2027', 160],
    ['2027/North', 160],
  ] as const) {
    await open(admin, '2027-01-08T10:00')
    await dropFolders({ [folder]: blank, '2026': runsheetBook() })
    await imported()
    expect(await stored('select labor_rate::int from rn_account_settings where distributor_id = $1')).toEqual([
      { labor_rate: rate },
    ])
    await stored('delete from rn_account_settings where distributor_id = $1')
  }
})

test('whoever has left goes with this year’s workbook, unless somebody says otherwise', async () => {
  const [amy, bo] = [{ name: 'Amy Lee' }, { name: 'Bo Tan' }]
  const people = () => stored('select name from rn_account_employees where distributor_id = $1 order by name')
  await open()
  await drop(card({ advisors: [amy, bo] }))
  await imported()
  for (const [isTicked, said, left] of [
    [false, 'kept', [amy, bo]],
    [true, 'took off', [amy]],
  ] as const) {
    await open()
    await drop(card({ advisors: [amy] }))
    await page.getByLabel('take off 1 person the spiff tab does not list: Bo Tan').setChecked(isTicked)
    expect(await imported()).toContain(`${said} 1 person the tab no longer lists (Bo Tan)`)
    expect(await people()).toEqual(left)
  }
})

test('a workbook is what its names and rows say, and is left alone where they name two stores', async () => {
  for (const name of ['Main Street Motors', 'Alder Ford']) await aStore(site.backend, territory, { name })
  const [old, tabs] = [
    runsheetTabs({ calls: [{ date: '2025-12-05', counted: { 5068: 2 } }] }),
    runsheetTabs({ name: 'Birch Auto' }),
  ]
  const thru = { t: 'n' as const, v: serialOf('2026-01-23'), z: 'm/d/yyyy' }
  const birch = {
    ...tabs,
    Runsheet: old['Runsheet']!,
    'Runsheet 2026': tabs['Runsheet']!.with(15, ['YTD', thru, null, null, null, null, 20, 7]),
    'Spiffs 2025': [
      ['Service Writer', 'Account Number'],
      ['Amy Lee', '1111222233'],
    ],
  }
  const cedar = runsheetTabs({ name: 'Cedar Honda' })
  for (const [i, date] of ['23/1/2026', '6/2/2026', '13/2/2026', '6/3/2026'].entries())
    cedar['Runsheet']![7 + 2 * i]!.splice(1, 5, null, null, date, null, null)
  await open()
  await drop({
    ...card({ name: 'Alder Ford' }),
    'Birch Auto 2026.xlsx': workbook(birch),
    'Cedar Honda 2026.xlsx': workbook(cedar),
  })
  await line('skipped')
    .getByText('its file name says Main Street Motors: correct the file name, or its Info Sheet')
    .waitFor()
  const log = await imported()
  expect(log).toContain('Birch Auto — 2 shelf lines; 2 priced from the Pricing tab; 5 past visits')
  expect(log).toMatch(/Cedar Honda .* no visit history — .* \(4 rows with an impossible date: row 8 \(23\/1\/2026\), /)
  expect(
    await stored(`select a.name, e.account_number, (select count(*)::int from rn_visits where account_id = a.id) as calls
      from accounts a left join rn_account_employees e on e.account_id = a.id where a.distributor_id = $1 order by 1`),
  ).toEqual([
    { name: 'Alder Ford', account_number: null, calls: 0 },
    { name: 'Birch Auto', account_number: '4417203958', calls: 5 },
    { name: 'Cedar Honda', account_number: '4417203958', calls: 0 },
    { name: 'Main Street Motors', account_number: null, calls: 0 },
  ])
})

test('lent machines are written once, however often the import breaks', async () => {
  const town = await aStore(site.backend, territory, { name: 'Town Motors' })
  const tab = (lines: Cells) => [['Town Motors - GM'], [], [], [], ['Equipment'], ...lines, [null, null, 'Total']]
  const machines = (lines: Cells, name = 'Town Motors - GM') => ({
    'Machines.xlsx': workbook({ Index: [['All']], [name]: tab(lines) }),
  })
  const onFile = () =>
    site.backend.sql(
      `select part_no, serial_no, placed_on::text, cost::float, count(*)::int from rn_account_equipment where account_id = $1
        group by 1, 2, 3, 4 order by 2`,
      [town.id],
    )
  const press = () => page.getByRole('button', { name: 'Import equipment' }).click()
  await open()
  await drop(machines([['(2) 937', 'S1 / S2', 44927, 1000]]))
  expect(await words(page, '#equipReview tbody')).toMatch(
    /^Town Motors - GM OEM cust — name Town Motors .* 2 \$1,000\.00$/,
  )
  await page.getByText('2 machines will be written').waitFor()
  await press()
  await page.getByText('2 machines imported.').waitFor()
  await press()
  await page.getByText('These machines are imported already.').waitFor()
  const two = ['S1', 'S2'].map(serial_no => ({
    part_no: '937',
    serial_no,
    placed_on: '2023-01-01',
    cost: 500,
    count: 1,
  }))
  expect(await onFile()).toEqual(two)
  // Somebody has corrected the workbook since the import.
  await drop(machines([['(2) 937', 'S1 / S2', 44928, 1100]]))
  await page.getByText('2 machines will be written').waitFor()
  await press()
  await page.getByText('0 machines imported. 2 were on file already.').waitFor()
  expect(await onFile()).toEqual(two)
  // The same machines, on a renamed tab and with serial numbers spelled differently. The total below them is no machine.
  const again = [
    ['(2) 937', 's-1 / 0S2', 44928, 1100],
    ['Total', null, null, 1100],
  ]
  await drop(machines(again, 'Town GM'))
  await page.getByText('2 machines will be written').waitFor()
  await press()
  await page.getByText('0 machines imported. 2 were on file already.').waitFor()
  expect(await onFile()).toEqual(two)

  await drop(machines([['(250) 940']]))
  await page.getByText('250 machines will be written').waitFor()
  let batches = 0
  const refuse = refusing('rn_account_equipment', 'POST')
  site.line.by((call, pass) =>
    call.method === 'POST' && call.path.includes('rn_account_equipment') && ++batches === 2
      ? refuse(call, pass)
      : pass(),
  )
  await press()
  await page.getByText('Failed after 200: ').waitFor()
  // After 200 machines the import failed. The page is closed, and the workbook is dropped again.
  await page.context().close()
  await open()
  await drop(machines([['(250) 940']]))
  await press()
  await page.getByText('50 machines imported. 200 were on file already.').waitFor()
  expect((await onFile()).at(-1)).toMatchObject({ part_no: '940', count: 250 })

  // Another machine with the same part number comes later, and stands above the first one in the workbook.
  const first = ['941', null, 45000, 400]
  await drop(machines([first]))
  await page.getByText('1 machine will be written').waitFor()
  await press()
  await page.getByText('1 machine imported.').waitFor()
  await drop(machines([['941', null, 45300, 500], first]))
  await page.getByText('2 machines will be written').waitFor()
  await press()
  await page.getByText('1 machine imported. 1 was on file already.').waitFor()
  expect(new Set((await onFile()).flatMap(({ part_no, cost }) => (part_no === '941' ? cost : [])))).toEqual(
    new Set([400, 500]),
  )

  // By now the workbook has a serial number for one of the two machines, and a third machine that came with it.
  const three = machines([
    ['941', 'S7', 45000, 400],
    ['941', 'S8', 45000, 450],
    ['941', null, 45300, 500],
  ])
  await drop(three)
  await page.getByText('3 machines will be written').waitFor()
  await press()
  await page.getByText('1 machine imported. 2 were on file already.').waitFor()
  // A machine that has left the store isn't imported again.
  await stored(`update rn_account_equipment set removed_on = '2026-10-01' where distributor_id = $1 and cost = 400`)
  await drop(three)
  await page.getByText('3 machines will be written').waitFor()
  await press()
  await page.getByText('0 machines imported. 3 were on file already.').waitFor()
})
