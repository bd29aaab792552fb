import type { Page } from 'playwright-core'
import { beforeEach, expect, test } from 'vitest'
import type { Login } from '../backend/kit.ts'
import { aDistributor, aDocument, aRow, aStore, aTerritory, aVan, type Row } from '../backend/make.ts'
import { frame, words } from './frame.ts'
import { copied, quiet, settles } from './kit.ts'
import { gate, holding, late, losing, refusing } from './line.ts'

const { site, open: openPage } = frame()
let distributor: Row
let north: Row
let van: Row
let store: Row
let admin: Login
let rep: Login

const add = (table: string, values: Row) => aRow(site.backend, table, { distributor_id: distributor.id, ...values })

beforeEach(async () => {
  const { backend } = site
  distributor = await aDistributor(backend, { name: 'Marsh Supply' })
  north = await aTerritory(backend, distributor.id, { name: 'North' })
  van = await aVan(backend, north)
  store = await aStore(backend, north, { name: 'Alder Ford' })
  await add('rn_account_settings', { account_id: store.id, state: 'co', address: '1 Main St', account_no: '410' })
  const list = await add('rn_price_lists', { name: 'Machines' })
  await add('rn_distributor_settings', { equipment_price_list_id: list.id, document_prefix: 'MS' })
  for (const [part_no, price, description] of [
    ['937', 500, 'Fluid exchanger'],
    ['940', 250, 'Fuel rail tool'],
  ]) {
    const { id: product_id } = await add('rn_products', { part_no, description, kind: 'equipment' })
    await add('rn_price_list_items', { price_list_id: list.id, product_id, effective_from: '1900-01-01', price })
    await add('rn_stock_moves', { location_id: van.id, part_no, product_id, qty: 3, reason: 'count' })
  }
  admin = await backend.login({ role: 'distributor_admin', distributor_id: distributor.id, name: 'Ann' })
  rep = await backend.login({ role: 'fieldhand', distributor_id: distributor.id, territory_id: north.id, name: 'Rae' })
})

/** How many units of a part each movement has put onto the van or taken off it. Counts are left out. */
async function ledger(part_no: string): Promise<number[]> {
  const rows = await site.backend.sql<{ qty: number }>(
    `select qty::float from rn_stock_moves where location_id = $1 and part_no = $2 and reason <> 'count' order by created_at`,
    [van.id, part_no],
  )
  return rows.map(({ qty }) => qty)
}

/** The card of the store's machines. */
async function openCard(who = rep): Promise<Page> {
  const page = await openPage(`accounts.html?t=${north.id}&a=${store.id}#equipment`, { who, now: '2026-10-09T10:00' })
  await page.locator('#cardEquip:not(.shut) #eqAdd').waitFor()
  return page
}
const says = (page: Page, message: string) => settles(() => page.locator('#eqMsg').textContent()).toBe(message)
const press = (page: Page, name: string) =>
  page.locator('#eqLent').getByRole('button', { name, exact: true }).first().click()

/** Draws a line on the pad. */
async function scribble(page: Page): Promise<void> {
  const { x, y } = (await page.locator('#agrPad').boundingBox())!
  await page.mouse.move(x + 40, y + 40)
  await page.mouse.down()
  await page.mouse.move(x + 160, y + 80, { steps: 4 })
  await page.mouse.up()
}

test('one machine goes out and comes back, and the ledger follows each step', async () => {
  const page = await openCard()
  await page.locator('#eqAdd').click()
  const box = (name: string) => page.locator(`#eqLent [data-id=new] [name=${name}]`)
  const price = late(site.line, 'rn_current_prices')
  await box('part').fill('937')
  await box('serial').fill('S1')
  await box('cost').click()
  price.land()
  await says(page, '937 is $500.00 on Machines today — that is what it goes out at.')
  expect([await box('description').inputValue(), await box('cost').inputValue()]).toEqual(['Fluid exchanger', '500.00'])
  // The price came into a box in use, and what is typed there replaces it.
  await page.keyboard.type('450')
  expect(await box('cost').inputValue()).toBe('450')
  // A cost that is typed before the part number stays.
  await box('part').fill('')
  await box('cost').fill('450')
  await box('part').fill('937')
  await box('part').press('Tab')
  await says(page, '937 is $500.00 on Machines today.')
  await box('cost').fill('500.00')
  // The next part's figures replace those that nobody typed. Enter adds the machine before its price has appeared.
  await box('part').fill('940')
  await box('part').press('Enter')
  await says(page, 'Added — 1 × 940 off the territory North van.')
  expect(await words(page, '#eqSub')).toBe('1 machine on loan · $250.00 at cost')

  // The row for new machines stays open, and keeps what is typed there while another machine is returned.
  await box('part').fill('937')
  // The question appears where the button was. The second half of a double press must not answer it.
  await page.getByRole('button', { name: 'Returned', exact: true }).dblclick()
  await press(page, 'Confirm')
  await says(page, 'Marked returned. Back on the territory North van.')
  expect(await box('part').inputValue()).toBe('937')
  await page.locator('#eqShow').click()
  await press(page, 'Undo')
  await says(page, 'Back on site. Off the territory North van again.')

  const serial = page.locator('#eqLent [name=serial_no]')
  await serial.fill('S2')
  await serial.press('Enter')
  await says(page, 'Serial saved for 940.')
  await press(page, 'Delete')
  await page.locator('#removeOk').click()
  await says(page, 'Deleted, and its stock put back.')
  expect(await ledger('940')).toEqual([-1, 1, -1, 1])
  expect(await site.backend.sql('select from rn_account_equipment where account_id = $1', [store.id])).toEqual([])
})

test('several machines of one part are typed in a row, each with its description and cost', async () => {
  // The first one is typed before the page has read the catalogue.
  const catalogue = late(site.line, 'rn_products')
  const page = await openCard()
  await page.locator('#eqAdd').click()
  for (let i = 0; i < 2; i++) {
    await page.locator('#eqLent [data-id=new] [name=part]').fill('937')
    await page.keyboard.press('Enter')
    catalogue.land()
    await says(page, 'Added — 1 × 937 off the territory North van.')
  }
  // Somebody types a serial number while the next machine is being added.
  const adding = gate()
  site.line.by(holding(adding))
  await page.locator('#eqLent [data-id=new] [name=part]').fill('940')
  await page.keyboard.press('Enter')
  await page.locator('#eqLent [name=serial_no]').first().click()
  await page.keyboard.type('S')
  adding.open()
  await says(page, 'Added — 1 × 940 off the territory North van.')
  await page.keyboard.type('1')
  expect(await page.locator('#eqLent [name=serial_no]:focus').inputValue()).toBe('S1')
  const machine = { description: 'Fluid exchanger', cost: 500 }
  expect(
    await site.backend.sql(
      `select description, cost::float from rn_account_equipment where account_id = $1 and part_no = '937'`,
      [store.id],
    ),
  ).toEqual([machine, machine])
})

test('an agreement whose raise failed, or whose answer was lost, is raised once', async () => {
  const terms = { jurisdiction: 'CO', title: 'Loan', body: 'Clause one.' }
  await add('rn_equipment_terms', terms)
  for (const part_no of ['900', '901'])
    await add('rn_account_equipment', { account_id: store.id, part_no, placed_on: '2024-01-02' })
  const page = await openCard()
  await page.locator('#eqAgree').click()
  const message = page.locator('#agreeMsg')
  await page.locator('#agreeShowOld').click()
  for (const old of await page.locator('#agreePick input').all()) await old.check()
  await page.locator('#agreeNew [name=serial]').fill('S-1')
  await page.locator('#agreeRaise').click()
  await settles(() => message.textContent()).toMatch(/^Type the machine's part number/)
  await page.locator('#agreeNew [name=part]').fill('940')

  site.line.by(refusing('rpc/rn_equipment_place', 'POST'))
  await page.locator('#agreeRaise').click()
  await settles(() => message.textContent()).toBe('Could not raise it: out of order')
  site.line.by(losing('rpc/rn_equipment_place'))
  await page.locator('#agreeRaise').click()
  await settles(() => message.textContent()).toMatch(/nothing is written twice/)
  site.line.by()
  // Somebody else has found that one of the machines was never there, and has deleted it.
  await site.backend.sql(`delete from rn_account_equipment where part_no = '901' and account_id = $1`, [store.id])
  await page.locator('#agreeRaise').click()
  await page.locator('#mPaper.on').waitFor()
  await says(page, 'Agreement raised for 2 machines. 1 off the territory North van.')

  expect(await ledger('940')).toEqual([-1])
  const machines = await site.backend.sql(
    `select part_no from rn_account_equipment join rn_equipment_agreements a on a.id = agreement_id order by part_no`,
  )
  expect(machines).toEqual([{ part_no: '900' }, { part_no: '940' }])
})

test('a receipt says how machines came back, and is signed, cleared and signed again', async () => {
  await add('rn_account_equipment', { account_id: store.id, part_no: '937', territory_id: north.id })
  const page = await openCard()
  await page.locator('#eqReturn').click()
  await page.locator('#returnPick [name=back]').check()
  await page.locator('#returnRaise').click()
  const message = (id: string) => settles(() => page.locator(`#${id}`).textContent())
  await message('returnMsg').toBe('How did 937 come back? Condition is what the receipt is for.')
  await page.locator('#returnPick [value=needs_work]').check()
  await message('returnMsg').toBe('')
  await page.locator('#returnRaise').click()
  await page.locator('#mPaper.on').waitFor()
  await says(page, '1 machine collected. Back on the territory North van.')
  expect(await words(page, '#paperHost .lines')).toBe('Items Serial No. Condition Fittings 937 — Needs work not said')

  await page.locator('#paperSign').click()
  expect(await page.locator('#agrSignWho').textContent()).toBe('Alder Ford — 1 machine collected.')
  await page.locator('#agrSignSave').click()
  await message('agrSignMsg').toBe('Nothing signed yet.')
  await scribble(page)
  await page.locator('#agrSignSave').click()
  await message('agrSignMsg').toBe('Who signed it? The scribble rarely reads — this is the name that prints under it.')
  await page.locator('#agrSignName').fill('Sam')
  await page.locator('#agrSignPaper').click()
  await message('agrSignMsg').toBe('There is a signature on the pad. Save it, or press “Start over” first.')
  // The first answer is lost, but the signature was saved: the second press finds it.
  site.line.by(losing('rpc/rn_equipment_sign'))
  await page.locator('#agrSignSave').click()
  await message('agrSignMsg').toMatch(/^No answer, so it may or may not have gone through/)
  site.line.by()
  await page.locator('#agrSignSave').click()
  await message('paperMsg').toBe('Receipt signed.')
  expect(await page.locator('#paperHost .sigimg').count()).toBe(1)

  await page.locator('#paperClear').click()
  await page.locator('#removeOk').click()
  await page.locator('#paperSign').click()
  expect(await page.locator('#agrSignName').inputValue()).toBe('Sam')
  await page.locator('#agrSignPaper').click()
  await message('paperMsg').toBe('Receipt signed.')
  await page.locator('#paperClose').click()
  expect(await words(page, '#retList')).toBe('Collected (1) 2026-10-09 · 1 machine signed · Sam Open')
})

test('what is typed of machines and not on file looks so, and is left only with a word', async () => {
  await add('rn_account_equipment', { account_id: store.id, part_no: '900' })
  const page = await openPage(`accounts.html?t=${north.id}`, { who: rep, now: '2026-10-09T10:00' })
  await page.getByRole('link', { name: 'Alder Ford' }).click()
  await page.locator('#cardEquip').getByRole('heading').click()
  await copied(page)
  const serial = page.locator('#eqLent [name=serial_no]')
  const stored = async () =>
    (await site.backend.sql('select serial_no from rn_account_equipment where account_id = $1', [store.id]))[0]!
      .serial_no
  const question = page.locator('#rnConfirm.on')
  const keep = async () => {
    await question.getByRole('button', { name: 'Keep editing' }).click()
    await page.locator('#v-detail.on').waitFor()
  }

  await site.line.cut()
  await serial.fill('S1')
  await page.goBack()
  await keep()
  expect([await serial.getAttribute('class'), await serial.inputValue(), await stored()]).toEqual([
    'unsaved',
    'S1',
    null,
  ])
  await site.line.mend()
  await says(page, 'Serial saved for 900.')
  expect([await serial.getAttribute('class'), await stored()]).toEqual(['', 'S1'])

  await page.locator('#eqAdd').click()
  await page.locator('#eqLent [data-id=new] [name=part]').fill('937')
  for (const way of [() => page.goBack(), () => page.locator('#backBtn').click()]) {
    await way()
    await keep()
  }
  expect(await page.locator('#eqLent [data-id=new] [name=part]').inputValue()).toBe('937')
  await page.goBack()
  await page.locator('#rnConfYes').click()
  await page.locator('#v-list.on').waitFor()
})

test('a signature comes off though the answer to that was lost, and nobody signs for nothing', async () => {
  const paper = await add('rn_equipment_returns', {
    account_id: store.id,
    return_date: '2026-10-09',
    signed_on_paper: true,
    signed_name: 'Sam',
  })
  await add('rn_account_equipment', {
    account_id: store.id,
    part_no: '900',
    return_id: paper.id,
    removed_on: '2026-10-09',
  })
  const page = await openCard()
  const show = () => page.locator('#retList').getByRole('button', { name: 'Open' }).click()
  await show()
  site.line.by(losing('rn_equipment_returns', 'PATCH'))
  await page.locator('#paperClear').click()
  await page.locator('#removeOk').click()
  await page.locator('#paperSign').waitFor()
  expect(await page.locator('#paperMsg').textContent()).toBe('')
  site.line.by()
  await page.locator('#paperClose').click()

  // The machine did not come back after all, so its receipt goes.
  await page.locator('#eqShow').click()
  await press(page, 'Undo')
  await says(page, 'Back on site.')
  expect(await words(page, '#retList')).toBe('')
})

test('a store signs for the machines that are still there', async () => {
  const own = { account_id: store.id }
  const paper = await add('rn_equipment_agreements', {
    ...own,
    bill_to_name: 'Alder Ford',
    jurisdiction: 'CO',
    terms_title: 'Loan',
    terms_body: 'Clause one.',
    agreement_date: '2026-10-02',
    signed_name: 'Sam',
  })
  const lent = { ...own, agreement_id: paper.id, placed_on: '2026-10-02' }
  await add('rn_account_equipment', { ...lent, part_no: '937', cost: 500 })
  await add('rn_account_equipment', { ...lent, part_no: '940', cost: 250, removed_on: '2026-10-08' })
  const page = await openCard()
  await settles(() => words(page, '#agrList li')).toContain('1 machine')
  await page.locator('#agrList').getByRole('button', { name: 'Open' }).click()
  await page.locator('#paperSign').click()
  expect(await page.locator('#agrSignWho').textContent()).toBe('Alder Ford — $500.00 of equipment.')
  await page.locator('#agrSignPaper').click()
  await says(page, 'Agreement signed.')
  expect(await words(page, '#paperHost')).toMatch(/937.*Total value of equipment: \$500\.00/)
})

test('machines are signed for now, whatever the clock of the device shows', async () => {
  const own = { account_id: store.id }
  const paper = await add('rn_equipment_returns', { ...own, return_date: '2026-10-09', signed_name: 'Sam' })
  await add('rn_account_equipment', { ...own, part_no: '900', return_id: paper.id, removed_on: '2026-10-09' })
  const address = `accounts.html?t=${north.id}&a=${store.id}#equipment`
  const page = await openPage(address, { who: rep, now: '1969-12-31T18:00', isWrong: true })
  await page.locator('#retList').getByRole('button', { name: 'Open' }).click()
  await page.locator('#paperSign').click()
  await page.locator('#agrSignPaper').click()
  await settles(() => page.locator('#paperMsg').textContent()).toBe('Receipt signed.')
  const [row] = await site.backend.sql('select signed_at from rn_equipment_returns where id = $1', [paper.id])
  expect(Math.abs(Date.now() - Date.parse(row!.signed_at))).toBeLessThan(60_000)
})

test('what the shop bought is its own: no stock moves, and it goes with its invoice', async () => {
  await aStore(site.backend, north, { name: 'Birch Auto' })
  const [product] = await site.backend.sql(`select id from rn_products where distributor_id = $1 and part_no = '937'`, [
    distributor.id,
  ])
  const invoice = await aDocument(site.backend, store, { status: 'issued' })
  const sold = { part_no: '937', product_id: product!.id, qty: 1, unit_price: 600, serials: ['S9'] }
  await add('rn_invoice_lines', { invoice_id: invoice.id, ...sold })
  const turn = (status: string) =>
    site.backend.sql('update rn_invoices set status = $2 where id = $1', [invoice.id, status])
  await turn('signed')

  const page = await openCard()
  const row = page.locator('#eqOwned tbody tr')
  expect(await row.locator('a').textContent()).toMatch(/^MS-/)
  expect(await row.locator('[name=serial_no]').inputValue()).toBe('S9')
  expect(await row.getByRole('button').allTextContents()).toEqual(['Gone'])
  expect(await words(page, '#eqSub')).toBe('Nothing on loan · 1 owned by the shop')
  await row.getByRole('button', { name: 'Gone' }).click()
  await says(page, 'Marked gone — nothing moved on stock, since it was the shop’s.')
  expect(await ledger('937')).toEqual([])
  await turn('void')
  await page.reload()
  await settles(() => page.locator('#eqSub').textContent()).toBe('Nothing recorded yet.')

  await page.locator('#eqAdd').click()
  await page.locator('#eqFrom').selectOption('owned')
  for (let i = 0; i < 2; i++) {
    await page.locator('#eqLent [data-id=new] [name=part]').fill('937')
    await press(page, 'Add')
    await settles(() => page.locator('#eqOwned tbody tr').count()).toBe(i + 1)
  }
  await page.locator('.toList').click()
  await page.getByText('Birch Auto').click()
  await page.locator('#cardEquip h2').click()
  await page.locator('#eqAdd').click()
  await settles(() => page.locator('#eqFrom').inputValue()).toBe(van.id)
})

test('an agreement from nothing: its wording, its machines, its signature, and the old text stands', async () => {
  const account = await openCard()
  await account.locator('#eqAgree').click()
  const noWording = 'No CO agreement wording yet. A distributor admin sets it on Home, under Equipment.'
  await says(account, noWording)

  const org = await openPage('app.html?v=orgequip', { who: admin })
  const said = (words: string) => settles(() => org.locator('#equipMsg').textContent()).toBe(words)
  const box = (name: string) => org.locator(`#equip [name=${name}]`)
  await org.locator('#equipSave:enabled').waitFor()
  await box('body').fill('FIRST.\n\n  The machine stays ours.')
  await org.locator('#eqAddState').click()
  await org.locator('#eqNewState').fill('co')
  await org.locator('#eqNewState').press('Enter')
  await said('CO has no wording yet. Type it in and Save.')
  expect([await box('title').inputValue(), await box('body').inputValue()]).toEqual([
    'EQUIPMENT LOAN AGREEMENT',
    'FIRST.\n\n  The machine stays ours.',
  ])
  await box('title').fill('')
  await org.locator('#equipSave').click()
  await said('Signatory saved. Give the agreement a heading — it prints at the top of the terms.')
  await account.locator('#eqAgree').click()
  await says(account, noWording)
  await box('title').fill('Loan')
  await box('signatory_name').fill('Ann Whitlow')
  await org.locator('#equipSave').click()
  await said('Saved. CO agreements raised from now on carry this wording.')

  await account.locator('#eqAgree').click()
  const part = account.locator('#agreeNew [name=part]')
  await part.fill('937')
  await account.locator('#agreeAddRow').click()
  await part.nth(1).fill('940')
  await account.locator('#agreeRaise').click()
  await says(account, 'Agreement raised for 2 machines. 2 off the territory North van.')
  const paper = () => words(account, '#paperHost')
  expect(await paper()).toMatch(
    /Alder Ford 1 Main St CO .*Total value of equipment: \$750\.00 Loan FIRST\. .*Name: Ann Whitlow/,
  )
  await account.locator('#paperPrint').click()
  const told = settles(() => account.locator('#paperMsg').textContent())
  await told.toBe('Printed. The agreement is issued and its terms are now fixed.')
  // The dialog's message is not printed.
  await account.emulateMedia({ media: 'print' })
  expect([await account.locator('#paperMsg').isVisible(), await account.locator('#paperHost').isVisible()]).toEqual([
    false,
    true,
  ])
  await account.emulateMedia({ media: null })
  await account.locator('#paperSign').click()
  expect(await account.locator('#agrSignWho').textContent()).toBe('Alder Ford — $750.00 of equipment.')
  await scribble(account)
  await account.locator('#agrSignName').fill('Sam')
  await account.locator('#agrSignSave').click()
  await says(account, 'Agreement signed.')

  await box('body').fill('')
  await org.locator('#equipSave').click()
  await said('Signatory saved. CO keeps its wording: you can change it, but not leave it blank.')
  await box('body').fill('SECOND.')
  await org.locator('#equipSave').click()
  await settles(() =>
    site.backend.sql('select from rn_equipment_terms where distributor_id = $1', [distributor.id]),
  ).toHaveLength(2)
  await account.reload()
  await account.locator('#agrList').getByRole('button', { name: 'Open' }).click()
  await settles(paper).toMatch(/FIRST/)
})

test('an agreement that is slow to open doesn’t come up over the next store', async () => {
  const own = { account_id: store.id }
  const terms = { jurisdiction: 'CO', terms_title: 'Loan', terms_body: 'Clause one.' }
  const { id: agreement_id } = await add('rn_equipment_agreements', { ...own, ...terms, agreement_date: '2026-10-02' })
  await add('rn_account_equipment', { ...own, agreement_id, placed_on: '2026-10-02', part_no: '937' })
  await aStore(site.backend, north, { name: 'Birch Auto' })
  const page = await openCard()
  const letterhead = late(site.line, '/distributors?')
  await page.locator('#agrList').getByRole('button', { name: 'Open' }).click()
  await letterhead.asked
  await page.locator('.toList').click()
  await page.getByText('Birch Auto').click()
  await settles(() => page.locator('#eqSub').textContent()).toBe('Nothing recorded yet.')
  letterhead.land()
  await quiet(page)
  expect(await page.locator('#mPaper.on').count()).toBe(0)
})

test('the office reads which machines have an agreement that nobody has signed', async () => {
  const own = { account_id: store.id }
  const terms = { jurisdiction: 'CO', terms_title: 'Loan', terms_body: 'Clause one.' }
  const { id: agreement_id } = await add('rn_equipment_agreements', { ...own, ...terms, agreement_date: '2026-10-02' })
  await add('rn_account_equipment', { ...own, agreement_id, placed_on: '2026-10-02', part_no: '937' })
  const org = await openPage('app.html?v=orgequip', { who: admin })
  const agreement = () => org.locator('#eqTree td').last().textContent()
  await settles(agreement).toBe('agreement not signed')
  await site.backend.sql('update rn_equipment_agreements set signed_on_paper = true where id = $1', [agreement_id])
  await org.reload()
  await settles(agreement).toBe('agreement on file')
})

test('machines stay with the territory that lent them when their store has moved', async () => {
  const south = await aTerritory(site.backend, distributor.id, { name: 'South' })
  const lent = { account_id: store.id, part_no: '937', placed_on: '2026-01-02', cost: 500 }
  await add('rn_account_equipment', lent)
  await site.backend.sql('update accounts set territory_id = $1 where id = $2', [south.id, store.id])
  const org = await openPage('app.html?v=orgequip', { who: admin })
  await org.locator('#eqExpand').click()
  expect(await words(org, '#eqTree .territory')).toMatch(
    /^Territory North Print 1 account · 1 machine · \$500\.00 Alder Ford open account › Print 1 machine · \$500\.00/,
  )
  await org.locator('#eqTree [data-print=all]').click()
  await settles(() => org.locator('#eqPrintMsg').textContent()).toMatch(/^1 account — on site only, as of /)
  // The state is printed as on the agreement, in capitals, though it was typed as "co".
  expect(await words(org, '#eqSheets .parties')).toBe('Equipment placed with: Alder Ford 1 Main St CO')
  await org.locator('#eqPrintClose').click()

  await org.getByRole('link', { name: 'open account ›' }).click()
  await org.locator('#cardEquip:not(.shut) #eqAdd').waitFor()
  await press(org, 'Returned')
  await press(org, 'Confirm')
  await says(org, 'Marked returned. Back on the territory North van.')
  expect(await ledger('937')).toEqual([1])
})

test('a machine whose price could not be looked up is asked about again, and goes out at it', async () => {
  await add('rn_equipment_terms', { jurisdiction: 'CO', title: 'Loan', body: 'Clause one.' })
  const page = await openCard()
  const unread = 'Could not look up what 937 costs — type the cost it goes out at.'
  const box = page.locator('#eqLent [data-id=new] [name=part]')
  await page.locator('#eqAdd').click()
  site.line.by(refusing('rn_current_prices'))
  await box.fill('937')
  await box.press('Tab')
  await says(page, unread)
  await box.press('Enter')
  await settles(() => page.evaluate(() => (document.activeElement as HTMLInputElement).name)).toBe('cost')
  await says(page, unread)
  site.line.by()
  await box.press('Enter')
  await says(page, 'Added — 1 × 937 off the territory North van.')

  await page.locator('#eqAgree').click()
  site.line.by(refusing('rn_current_prices'))
  await page.locator('#agreeNew [name=part]').fill('937')
  await page.locator('#agreeRaise').click()
  await settles(() => page.locator('#agreeMsg').textContent()).toBe(unread)
  site.line.by()
  await page.locator('#agreeRaise').click()
  await page.locator('#mPaper.on').waitFor()
  const costs = await site.backend.sql('select cost::float from rn_account_equipment where account_id = $1', [store.id])
  expect(costs).toEqual([{ cost: 500 }, { cost: 500 }])
})
