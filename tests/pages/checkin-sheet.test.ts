// A rep fills in a week's cover, saves it and turns it in. It is Wednesday 2026-09-30, and North has turned in the week that ended on 9/25.
import type { Page } from 'playwright-core'
import { beforeEach, describe, expect, test } from 'vitest'
import type { Login } from '../backend/kit.ts'
import { aCall, aDistributor, aDocument, aRow, aStore, aTerritory, type Row } from '../backend/make.ts'
import { frame, words as wordsOn } from './frame.ts'
import { drop, loginOf, putAway, settles, sheetsOf, tablet } from './kit.ts'
import { gate, holding, late, losing, refusing, writes } from './line.ts'

const { site, open } = frame()

const week = '2026-10-02'
let distributor_id: string
let north: Row
let alder: Row
let birch: Row
let rep: Login
let admin: Login
let page: Page

beforeEach(async () => {
  const { backend } = site
  distributor_id = (await aDistributor(backend)).id
  await aRow(backend, 'rn_distributor_settings', { distributor_id, document_prefix: 'VOD' })
  north = await aTerritory(backend, distributor_id, { name: 'North' })
  rep = await backend.login({ role: 'fieldhand', distributor_id, territory_id: north.id, name: 'Rae Lund' })
  admin = await backend.login({ role: 'distributor_admin', distributor_id, name: 'Ann' })
  alder = await aStore(backend, north, { name: 'Alder Ford' })
  birch = await aStore(backend, north, { name: 'Birch Auto' })
  await aRow(backend, 'rn_week_checkins', {
    distributor_id,
    territory_id: north.id,
    week_ending: '2026-09-25',
    submitted_at: '2026-09-25T23:00:00Z',
  })
})

/** Makes an invoice for `amount`, signed and delivered, of which `paid` was paid. */
async function sold(store: Row, amount: number, paid = 0): Promise<Row> {
  const { backend } = site
  const call = await aCall(backend, store, { visit_date: '2026-09-29', week_ending: week })
  const at = '2026-09-29T16:00:00Z'
  const invoice = await aDocument(backend, store, {
    visit_id: call.id,
    doc_date: '2026-09-29',
    week_ending: week,
    status: 'signed',
    signed_on_paper: true,
    signed_at: at,
    delivered_at: at,
  })
  await aRow(backend, 'rn_invoice_lines', {
    distributor_id,
    invoice_id: invoice.id,
    part_no: 'A',
    qty: 1,
    unit_price: amount,
  })
  if (paid) await payment(store, paid, { invoice_id: invoice.id })
  return invoice
}
const payment = (store: Row, amount: number, values: Row = {}) =>
  aRow(site.backend, 'rn_payments', {
    distributor_id,
    account_id: store.id,
    territory_id: north.id,
    method: 'check',
    amount,
    received_on: '2026-09-29',
    week_ending: week,
    ...values,
  })

/** What the three stores bought. */
async function money(): Promise<void> {
  const own = await aStore(site.backend, north, { name: 'North Throw-away' })
  await aRow(site.backend, 'rn_account_settings', { account_id: own.id, distributor_id, internal_kind: 'writeoff' })
  await sold(alder, 800, 300)
  await sold(birch, 50, 60)
  await sold(own, 40)
}

async function payouts(): Promise<void> {
  const run = await aRow(site.backend, 'rn_spiff_runs', {
    distributor_id,
    account_id: alder.id,
    run_date: '2026-09-29',
    week_ending: week,
  })
  const line = { distributor_id, run_id: run.id, account_id: alder.id, payee_name: 'Sam', payout_type: 'Spiff' }
  await aRow(site.backend, 'rn_spiff_lines', { ...line, paid: 88.5, method: 'cash' })
  await aRow(site.backend, 'rn_spiff_lines', { ...line, paid: 200, method: 'card' })
}

const words = (selector: string, from = page) => wordsOn(from, selector)
const says = (line: string, from = page) => settles(() => words(`#${line}`, from))
const box = (id: string, from = page) => from.locator(`#f_${id}`)
const reads = (id: string) => settles(() => box(id).inputValue())
const receipt = (n: number) => page.locator('#miscRows input').nth(2 * n)
const price = (n: number) => page.locator('#miscRows input').nth(2 * n + 1)
const ready = (from = page) => from.locator('#sheet[aria-busy=false]').waitFor()

async function enter(who = rep, now = '2026-09-30T09:00', device = {}): Promise<Page> {
  const entered = await open(`checkin.html?t=${north.id}`, { who, now, ...device })
  await entered.locator('#coverCard').waitFor()
  return entered
}

async function addReceipt(what: string, amount: string): Promise<void> {
  const n = await page.locator('#miscRows .line').count()
  await page.locator('#miscAdd').click()
  await receipt(n).fill(what)
  await price(n).fill(amount)
}

const onFile = async () => {
  const [sheet] = await site.backend.sql(
    'select * from rn_week_checkins where territory_id = $1 and week_ending = $2',
    [north.id, week],
  )
  const items = await site.backend.sql(
    'select description, amount::float, sort from rn_week_checkin_items where checkin_id = $1 order by sort',
    [sheet?.id],
  )
  return { sheet, items }
}
const figure = (value: unknown) => (value === null ? null : Number(value))

test('the cover says what was sold and what was handed over, and blank is not zero', async () => {
  await money()
  await payouts()
  page = await open('checkin.html', { who: rep, now: '2026-09-30T09:00' })
  await settles(() => words('#coverSales')).toBe(
    'Sales this week Cash / check $350.00 Charge $540.00 Total invoiced $890.00 ROAs collected $0.00 ' +
      '$10.00 was taken beyond the value of the documents it was paid against — a credit on the account, not sales, so it is not in the split above. ' +
      'Completed invoices only — signed and submitted. Cash / check is what was actually paid, so a part payment splits its own invoice across ' +
      'both lines. The document-by-document breakdown is overleaf.',
  )
  expect(new URL(page.url()).search).toBe(`?t=${north.id}`)
  expect(await page.locator('#roaRows .line').count()).toBe(12)
  expect([await page.locator('#roaRows button').count(), await words('#roaTotal'), await words('#coverState')]).toEqual(
    [0, '$360.00', 'Not turned in yet'],
  )

  expect([await words('#coverAdp'), await box('exp_rings').inputValue()]).toEqual(['$200.00', '88.50'])
  expect(await words('#ringsNote')).toContain(
    "Rings is seeded from this week's cash payouts ($88.50). Blank claims nothing",
  )
  await box('exp_auto').fill('20')
  await box('exp_gas').fill('0')
  await addReceipt('tape', '12.25')
  await page.locator('#miscAdd').click()
  expect(await words('#f_expTotal')).toBe('$120.75')
  await page.locator('#save').click()
  await says('saveMsg').toBe('Saved. 1 empty receipt line dropped.')
  const { sheet, items } = await onFile()
  expect(['rings', 'auto', 'gas', 'travel', 'demo'].map(name => figure(sheet![`exp_${name}`]))).toEqual([
    null,
    20,
    0,
    null,
    null,
  ])
  expect(items).toEqual([{ description: 'tape', amount: 12.25, sort: 0 }])
  await settles(() => page.locator('#miscRows .line').count()).toBe(1)

  // The box "Rings" follows the cash payouts until somebody types another sum. After that, the sheet names the difference.
  await site.backend.sql(`update rn_spiff_lines set paid = 98.5 where method = 'cash' and account_id = $1`, [alder.id])
  await page.reload()
  await reads('exp_rings').toBe('98.50')

  await box('exp_rings').fill('')
  await page.locator('#save').click()
  await says('saveMsg').toBe('Saved.')
  await ready()
  expect([
    await box('exp_rings').inputValue(),
    await words('#coverAdp'),
    figure((await onFile()).sheet!.exp_rings),
  ]).toEqual(['0', '$200.00', 0])
  await says('ringsNote').toBe("This week's cash payouts now come to $98.50, but Rings was saved as $0.00.")
})

test('a payment on account is added and removed beside typed work', async () => {
  page = await enter()
  await box('ending_mileage').fill('41250.5')
  await addReceipt('tape', '12.25')
  await page.locator('#roaAdd').click()
  await says('roaMsg').toBe('Pick an account.')
  await page.locator('#roaAcct').selectOption('Alder Ford')
  await page.locator('#roaAdd').click()
  await says('roaMsg').toBe('How much?')
  await page.locator('#roaAmount').fill('25')
  await page.locator('#roaRef').fill('1107')
  await page.locator('#roaAdd').click()
  await says('roaMsg').toBe('Added $25.00 for Alder Ford.')
  expect(await words('#roaRows .line >> nth=0')).toMatch(/^Alder Ford · 1107 \$25.00/)
  expect(await words('#coverSales')).toContain('ROAs collected $25.00')
  expect([
    await box('ending_mileage').inputValue(),
    await receipt(0).inputValue(),
    await price(0).inputValue(),
  ]).toEqual(['41250.5', 'tape', '12.25'])

  const remove = async (from: Page) => {
    await from.getByRole('button', { name: 'Remove: Alder Ford · 1107, $25.00' }).click()
    await from.locator('#rnConfYes').click()
  }
  await remove(page)
  await says('roaMsg').toBe('Not removed — only a distributor admin can remove a payment. Ask the office.')
  const office = await enter(admin)
  await remove(office)
  await settles(() => office.locator('#roaRows button').count()).toBe(0)
  expect(await site.backend.sql('select id from rn_payments where account_id = $1', [alder.id])).toEqual([])

  // A week that was turned in takes no more payments: they go onto the open one.
  await office.locator('#weekBefore').click()
  await settles(() => office.locator('#week').inputValue()).toBe('2026-09-25')
  await office.locator('#roaAcct').selectOption('Alder Ford')
  await office.locator('#roaAmount').fill('25')
  await office.locator('#roaAdd').click()
  await settles(() => office.locator('#roaMsg').innerText()).toBe(
    'Added $25.00 for Alder Ford to the week ending 10/02/2026: the week on screen is closed.',
  )
  expect(await office.locator('#roaRows button').count()).toBe(0)
  // A message about one week disappears when the next one is shown.
  await office.locator('#weekAfter').click()
  await settles(() => office.locator('#roaMsg').innerText()).toBe('')
})

test('a payment that was typed and not added is not left behind, nor taken to another week', async () => {
  await site.backend.sql('update accounts set archived_at = now() where id = $1', [birch.id])
  page = await enter()
  expect(await page.locator('#roaAcct option').allInnerTexts()).toEqual([
    '— pick —',
    'Alder Ford',
    'Birch Auto (retired)',
  ])
  await page.locator('#roaAcct').selectOption('Alder Ford')
  await page.locator('#roaAmount').fill('25')
  const asked = page.waitForEvent('dialog')
  await page.close({ runBeforeUnload: true })
  await (await asked).dismiss()
  await page.locator('#weekBefore').click()
  await page.locator('#rnConfYes').click()
  await settles(() => words('#coverWeek')).toBe('09/25/2026')
  expect(await page.locator('#roaAmount').inputValue()).toBe('')
})

test('a payment whose answer was lost is not taken twice, and the next one is another', async () => {
  page = await enter()
  await page.locator('#roaAcct').selectOption('Alder Ford')
  await page.locator('#roaMethod').selectOption('cash')
  await page.locator('#roaAmount').fill('25')
  site.line.by(losing('rn_payments'))
  await page.locator('#roaAdd').click()
  await says('roaMsg').toBe(
    'No answer, so it may or may not have gone through. Press Add again: the payment is not recorded twice.',
  )
  site.line.by()
  await page.locator('#roaAdd').click()
  await says('roaMsg').toBe('Added $25.00 for Alder Ford.')
  await page.locator('#roaAmount').fill('25')
  await page.locator('#roaAdd').click()
  await says('roaMsg').toBe('Pick an account.')

  await page.locator('#roaAcct').selectOption('Alder Ford')
  const answer = gate()
  site.line.by(holding(answer))
  await page.locator('#roaAdd').click()
  await page.locator('#roaAcct').selectOption('Birch Auto')
  await page.locator('#roaAmount').fill('40')
  answer.open()
  await says('roaMsg').toBe('Added $25.00 for Alder Ford.')
  await page.locator('#roaAdd').click()
  await says('roaMsg').toBe('Added $40.00 for Birch Auto.')
  const recorded = await site.backend.sql(
    'select account_id, method, amount::float from rn_payments where distributor_id = $1 order by created_at',
    [distributor_id],
  )
  expect(recorded).toEqual([
    { account_id: alder.id, method: 'cash', amount: 25 },
    { account_id: alder.id, method: 'cash', amount: 25 },
    { account_id: birch.id, method: 'cash', amount: 40 },
  ])
})

test('a typed payment comes back when an iPad has dropped the page, and is never taken twice', async () => {
  page = await enter()
  const type = async (amount: string, store: string) => {
    await page.locator('#roaAcct').selectOption(store)
    await page.locator('#roaAmount').fill(amount)
    await page.locator('#roaRef').fill('1107')
  }
  const typed = () =>
    Promise.all(['Acct', 'Method', 'Amount', 'Ref'].map(part => page.locator(`#roa${part}`).inputValue()))
  await type('25', 'Alder Ford')
  await page.locator('#roaMethod').selectOption('cash')
  const before = await typed()
  await drop(page)
  await says('roaMsg').toBe('What you typed here before is back. It isn’t saved yet. Drop it')
  expect([await typed(), await words('#saveMsg')]).toEqual([before, ''])
  await page.locator('#roaAdd').click()
  await says('roaMsg').toBe('Added $25.00 for Alder Ford.')

  // The page ends in the background: once before it hears that the payment is recorded, once just after that, before the tab has noted it.
  for (const [amount, store, isHeard] of [
    ['30', 'Alder Ford', false],
    ['40', 'Alder Ford', true],
  ] as const) {
    await type(amount, store)
    const [recorded, heard] = [gate(), gate()]
    site.line.by(async (call, pass) => {
      const reply = await pass()
      if (!writes(call, 'rn_payments')) return reply
      recorded.open()
      await heard.opened
      return isHeard ? reply : undefined
    })
    await page.locator('#roaAdd').click()
    await recorded.opened
    await putAway(page)
    if (isHeard) {
      await page.evaluate(() =>
        Object.defineProperty(window, 'sessionStorage', { value: { setItem() {}, removeItem() {}, getItem() {} } }),
      )
      heard.open()
      await says('roaMsg').toBe(`Added $${amount}.00 for ${store}.`)
    }
    site.line.by()
    await drop(page)
    heard.open()
    await says('roaMsg').toBe(`Added $${amount}.00 for ${store}.`)
    expect(await page.locator('#roaAmount').inputValue()).toBe('')
  }
  await settles(() => words('#roaTotal')).toBe('$95.00')

  // An earlier payment of this store had no answer, and the device remembers that.
  await page.evaluate(
    id => localStorage.setItem(`rn.unanswered.payment.${id}`, crypto.randomUUID()),
    alder.id as string,
  )
  await type('50', 'Alder Ford')
  await drop(page)
  await says('roaMsg').toMatch(/^What you typed here before is back/)
  expect((await typed()).slice(0, 3)).toEqual([alder.id, 'check', '50'])
})

test('a typed payment comes back, too, when the page is dropped once more before it is there', async () => {
  page = await enter()
  await page.locator('#roaAcct').selectOption('Alder Ford')
  await page.locator('#roaAmount').fill('25')
  const [asked, held] = [gate(), gate()]
  site.line.by(async (call, pass) => {
    if (/rn_payments\?.*&id=eq/.test(call.path)) {
      asked.open()
      await held.opened
    }
    return pass()
  })
  await drop(page)
  await asked.opened
  await drop(page)
  held.open()
  await says('roaMsg').toMatch(/^What you typed here before is back/)
  expect(await page.locator('#roaAmount').inputValue()).toBe('25')
})

test.each([
  ['a desktop', {}],
  ['a tablet', tablet],
])('on %s, a sheet that was saved before the dropped page heard of it is not said to be unsaved', async (_, device) => {
  page = await enter(rep, '2026-09-30T09:00', device)
  await box('exp_gas').fill('12.5')
  await box('exp_auto').fill('30.00')
  await box('notes').fill('Two days at Alder ')
  const [saved, held] = [gate(), gate()]
  site.line.by(async (call, pass) => {
    const reply = await pass()
    if (!writes(call, 'rn_week_checkins')) return reply
    saved.open()
    await held.opened
    return undefined
  })
  await page.locator('#save').click()
  await saved.opened
  await drop(page)
  held.open()
  await ready()
  expect([await box('exp_gas').inputValue(), await box('exp_auto').inputValue(), await words('#saveMsg')]).toEqual([
    '12.50',
    '30',
    '',
  ])
})

test('a receipt that somebody else has taken off while it was corrected here is made again only after a word', async () => {
  const owner = { distributor_id, territory_id: north.id }
  const { id: checkin_id } = await aRow(site.backend, 'rn_week_checkins', { ...owner, week_ending: week })
  for (const description of ['tape', 'rope'])
    await aRow(site.backend, 'rn_week_checkin_items', { distributor_id, checkin_id, description, amount: 12 })
  page = await enter()
  await page.getByRole('textbox', { name: 'What it was for' }).nth(0).fill('glue')
  await site.backend.sql('delete from rn_week_checkin_items where checkin_id = $1', [checkin_id])
  await drop(page)
  await says('saveMsg').toMatch(/^What you typed here before is back/)
  await page.locator('#save').click()
  await says('saveMsg').toContain('a receipt is gone now. Save again to put yours in its place.')
  await page.locator('#save').click()
  await says('saveMsg').toBe('Saved.')
  expect((await onFile()).items).toMatchObject([{ description: 'glue', amount: 12 }])
})

test('what could not be read is not written over, and a sheet that is short is not turned in', async () => {
  await payouts()
  const { id } = await aRow(site.backend, 'rn_week_checkins', {
    distributor_id,
    territory_id: north.id,
    week_ending: week,
    exp_gas: 15,
  })
  await aRow(site.backend, 'rn_week_checkin_items', {
    distributor_id,
    checkin_id: id,
    description: 'tape',
    amount: 12.25,
  })
  const before = await onFile()
  page = await enter(rep, '2026-10-03T09:00')
  await page.locator('#weekBefore').click()
  await settles(() => words('#coverWeek')).toBe('09/25/2026')
  site.line.by(refusing('rn_week_checkins'))
  await page.locator('#weekAfter').click()
  await says('unread').toBe('Could not read this week’s sheet, so the sheet can’t be saved yet.')
  expect([
    await page.locator('#save').isDisabled(),
    await page.locator('#turnIn').count(),
    await words('#coverState'),
  ]).toEqual([true, 0, ''])
  site.line.by(refusing('rpc/rn_checkin_sheet'))
  await page.evaluate(() => dispatchEvent(new Event('rn-data-again')))
  await says('unread').toBe(
    'Could not read the documents, the payouts, the payments, the calls and the equipment agreements, so these figures are short.',
  )
  await reads('exp_gas').toBe('15')
  expect([await receipt(0).inputValue(), await onFile()]).toEqual(['tape', before])

  expect(await page.locator('#turnIn').isDisabled()).toBe(true)
  await box('exp_gas').fill('16')
  await page.locator('#save').click()
  await says('saveMsg').toBe('Saved.')
  await ready()
  expect([figure((await onFile()).sheet!.exp_gas), await page.locator('#turnIn').isDisabled()]).toEqual([16, true])
  site.line.by()
  await page.evaluate(() => dispatchEvent(new Event('rn-data-again')))
  await settles(() => page.locator('#turnIn').isEnabled()).toBe(true)
})

describe('a save that breaks off', () => {
  test.each([
    ['rn_territory_settings', 'Van: ', { gas: undefined, items: 0 }],
    ['rn_week_checkins', 'The van number saved but the sheet did not: ', { gas: undefined, items: 0 }],
    ['rn_week_checkin_items', 'The sheet saved but the receipts did not: ', { gas: 15, items: 0 }],
  ])('at %s says so, keeps what is typed, and is finished by the next press', async (table, first, left) => {
    page = await enter()
    await box('van').fill('V7')
    await box('exp_gas').fill('15')
    await addReceipt('tape', '12.25')
    site.line.by(refusing(table, 'POST'))
    await page.locator('#save').click()
    await says('saveMsg').toBe(`${first}out of order`)
    const broken = await onFile()
    expect([broken.sheet && figure(broken.sheet.exp_gas), broken.items.length]).toEqual([left.gas, left.items])

    // The save arrives, but its answer is lost.
    site.line.by(losing(table))
    await page.locator('#save').click()
    await says('saveMsg').toMatch(/No answer, so (it|the rest) may or may not have gone through\./)
    site.line.by()
    // Everything is typed back to how it was before. That must also undo what the lost save has written.
    await box('van').fill('')
    await box('exp_gas').fill('')
    await price(0).fill('12')
    await page.locator('#save').click()
    await says('saveMsg').toBe('Saved.')
    const { sheet, items } = await onFile()
    expect([sheet!.exp_gas, items]).toEqual([null, [{ description: 'tape', amount: 12, sort: 0 }]])
    expect(
      await site.backend.sql('select van_no from rn_territory_settings where territory_id = $1', [north.id]),
    ).toEqual([{ van_no: null }])
  })
})

test('what is typed while a save runs is still unsaved after it, and another week is not entered without a word', async () => {
  page = await enter()
  await box('exp_gas').fill('15')
  await addReceipt('tape', '12.25')
  const held = gate()
  site.line.by(holding(held))
  await page.locator('#save').click()
  await says('saveMsg').toBe('Saving…')
  await box('exp_gas').fill('150')
  await price(0).click()
  await page.keyboard.press('End')
  await page.keyboard.type('9')
  await page.locator('#miscAdd').click()
  await page.keyboard.type('glue')
  held.open()
  await says('saveMsg').toBe('Saved.')
  await ready()
  await page.keyboard.type(' and string')
  expect([await box('exp_gas').inputValue(), await receipt(1).inputValue()]).toEqual(['150', 'glue and string'])
  expect([figure((await onFile()).sheet!.exp_gas), (await onFile()).items]).toEqual([
    15,
    [{ description: 'tape', amount: 12.25, sort: 0 }],
  ])

  await page.locator('#weekBefore').click()
  expect(await words('#rnConfirm .box')).toContain(
    'Leave this week without saving? What you typed for the week ending 10/02/2026 is not saved.',
  )
  await page.locator('#rnConfNo').click()
  expect([await page.locator('#week').inputValue(), await box('exp_gas').inputValue()]).toEqual([week, '150'])
  await page.locator('#weekBefore').click()
  await page.locator('#rnConfYes').click()
  await settles(() => words('#coverWeek')).toBe('09/25/2026')
  expect([await box('exp_gas').inputValue(), await page.locator('#miscRows .line').count()]).toEqual(['', 0])
  await page.locator('#miscAdd').click()
  await price(0).fill('12+3')
  await page.locator('#weekBefore').click()
  await page.locator('#rnConfNo').click()
  expect(await price(0).inputValue()).toBe('12+3')
})

test('whoever goes on while a save runs is asked nothing, and leaves nothing behind', async () => {
  page = await enter()
  await box('exp_gas').fill('15')
  const held = gate()
  site.line.by(holding(held))
  await page.locator('#save').click()
  await says('saveMsg').toBe('Saving…')
  await page.locator('#weekBefore').click()
  held.open()
  await settles(() => words('#coverWeek')).toBe('09/25/2026')
  expect([figure((await onFile()).sheet!.exp_gas), await box('exp_gas').inputValue(), await words('#saveMsg')]).toEqual(
    [15, '', ''],
  )
})

test("two people on one sheet keep each other's work, from the first save on", async () => {
  await payouts()
  page = await enter()
  const office = await enter(admin)
  await box('exp_rings').fill('')
  await addReceipt('tape', '12.25')
  await addReceipt('glue', '3')
  await page.locator('#save').click()
  await says('saveMsg').toBe('Saved.')
  await box('exp_auto', office).fill('20')
  await office.locator('#save').click()
  await says('saveMsg', office).toBe('Saved.')
  expect((await onFile()).sheet).toMatchObject({ exp_rings: '0.00', exp_auto: '20.00' })
  await settles(() => office.locator('#miscRows .line').count()).toBe(2)

  await box('exp_gas').fill('15')
  await page.locator('#miscRows button').first().click()
  await addReceipt('string', '4')
  await page.locator('#save').click()
  await settles(async () => (await onFile()).items.map(({ description }) => description)).toEqual(['glue', 'string'])
  await box('exp_auto', office).fill('21')
  await office.locator('#save').click()
  await settles(() => box('exp_gas', office).inputValue()).toBe('15')
  const { sheet, items } = await onFile()
  expect(sheet).toMatchObject({ exp_gas: '15.00', exp_auto: '21.00', exp_rings: '0.00' })
  expect(items.map(({ description }) => description)).toEqual(['glue', 'string'])
})

test('whoever comes back to the page sees what was paid out meanwhile', async () => {
  page = await enter()
  await payouts()
  await page.evaluate(() => dispatchEvent(new PageTransitionEvent('pageshow', { persisted: true })))
  await reads('exp_rings').toBe('88.50')
})

test('what was typed comes back when an iPad has dropped the page, until it is saved or given up', async () => {
  page = await enter()
  await box('exp_gas').fill('5')
  // This browser asks before the page goes. From the next page on, it asks as little as an iPad.
  await page.addInitScript(() =>
    addEventListener('beforeunload', event => event.isTrusted && event.stopImmediatePropagation()),
  )
  await page.reload()
  await ready()
  expect(await box('exp_gas').inputValue()).toBe('')
  await page.locator('#weekAfter').click()
  await settles(() => words('#coverWeek')).toBe('10/09/2026')
  await box('van').fill('V7')
  await box('exp_gas').fill('15')
  await box('notes').fill('New tire')
  await addReceipt('tape', '12.25')
  const later = { distributor_id, territory_id: north.id, week_ending: '2026-10-09' }
  await aRow(site.backend, 'rn_week_checkins', { ...later, exp_auto: 20, notes: 'Two tanks' })
  await aRow(site.backend, 'rn_territory_settings', { distributor_id, territory_id: north.id, van_no: 'V6' })

  await page.reload()
  const back = 'What you typed here before is back. It isn’t saved yet. Drop it'
  await says('saveMsg').toBe(back)
  expect([
    await words('#coverWeek'),
    await words('#f_expTotal'),
    await box('notes').inputValue(),
    await receipt(0).inputValue(),
  ]).toEqual(['10/09/2026', '$47.25', 'New tire', 'tape'])
  // The page knows what somebody else has saved meanwhile, and asks before it is replaced.
  await page.locator('#save').click()
  await says('saveMsg').toBe(
    'Van: This has changed since you opened it: it is V6 now. Save again to put yours in its place.',
  )
  await page.locator('#save').click()
  await says('saveMsg').toMatch(/Notes \/ comments is Two tanks now\. Save again/)
  await page.locator('#save').click()
  await says('saveMsg').toBe('Saved.')
  await ready()
  await page.reload()
  await settles(() => words('#coverWeek')).toBe('10/02/2026')
  expect(await words('#saveMsg')).toBe('')

  await box('exp_gas').fill('30')
  // Nobody else finds it, not even in the same tab.
  for (const [who, gas] of [
    [admin, ''],
    [rep, '30'],
  ] as const) {
    await page.evaluate(login => Object.assign(localStorage, login), loginOf(who))
    await page.reload()
    await settles(() => words('#who')).toContain(who.email)
    await ready()
    expect(await box('exp_gas').inputValue()).toBe(gas)
  }
  await says('saveMsg').toBe(back)
  await page.locator('#saveMsg a').click()
  await page.locator('#rnConfYes').click()
  await reads('exp_gas').toBe('')

  // Another sheet has claimed the week meanwhile, and locked its expenses.
  await box('exp_gas').fill('30')
  await box('notes').fill('New tire')
  await aRow(site.backend, 'rn_week_checkins', { ...later, week_ending: week, exp_auto: 20, claim_week: '2026-10-09' })
  await page.reload()
  await says('saveMsg').toBe(back.replace('back', 'back, except for Gas'))
  expect([await box('exp_gas').inputValue(), await box('notes').inputValue()]).toEqual(['', 'New tire'])

  // Whoever signs out without saving has given it up.
  const sheet = page.url()
  await page.locator('#signout').click()
  await page.locator('#rnConfYes').click()
  await page.waitForURL(/app\.html/)
  await page.evaluate(login => Object.assign(localStorage, login), loginOf(rep))
  await page.goto(sheet)
  await ready()
  expect([await box('notes').inputValue(), await words('#saveMsg')]).toEqual(['', ''])
})

test('a first save that never arrived takes nothing from the sheet that somebody else saved since', async () => {
  page = await enter()
  await box('ending_mileage').fill('41250.5')
  site.line.by(async (call, pass) => (writes(call, 'rn_week_checkins') ? undefined : await pass()))
  await page.locator('#save').click()
  await says('saveMsg').toBe(
    'No answer, so it may or may not have gone through. Press again when you are back in signal: nothing is written twice.',
  )
  site.line.by()
  await aRow(site.backend, 'rn_week_checkins', {
    distributor_id,
    territory_id: north.id,
    week_ending: week,
    exp_gas: 20,
    notes: 'Two tanks',
  })
  await page.locator('#save').click()
  await says('saveMsg').toBe('Saved.')
  expect((await onFile()).sheet).toMatchObject({ ending_mileage: '41250.5', exp_gas: '20.00', notes: 'Two tanks' })
})

test.each([
  ['in its own box', {}],
  ['by way of the keypad', tablet],
])('a figure that is none is not saved as nothing: %s', async (_, device) => {
  page = await open(`checkin.html?t=${north.id}`, { who: rep, now: '2026-09-30T09:00', ...device })
  await page.locator('#coverCard').waitFor()
  await box('exp_gas').click()
  await page.keyboard.type('12-')
  await page.locator('#save').click()
  await says('saveMsg').toBe('Gas can’t be read. Type it again, or empty its box.')
  expect((await onFile()).sheet).toBe(undefined)
})

test('a receipt that could not be taken off is still there, and Rings are not lost for want of an answer', async () => {
  await payouts()
  site.line.by(refusing('rpc/rn_checkin_sheet'))
  page = await enter()
  await addReceipt('tape', '12.25')
  await page.locator('#save').click()
  await says('saveMsg').toBe('Saved.')
  site.line.by()
  await page.evaluate(() => dispatchEvent(new Event('rn-data-again')))
  await reads('exp_rings').toBe('88.50')
  await page.locator('#save').click()
  await says('saveMsg').toBe('Saved.')
  await ready()
  await page.locator('#miscRows button').click()
  site.line.by(refusing('rn_week_checkin_items', 'POST'))
  await page.locator('#save').click()
  await says('saveMsg').toBe('The sheet saved but the receipts did not: out of order')
  site.line.by()
  // Somebody else corrects the receipt. With the payment, the sheet is read again.
  await site.backend.sql('update rn_week_checkin_items set amount = 13 where distributor_id = $1', [distributor_id])
  await page.locator('#roaAcct').selectOption('Alder Ford')
  await page.locator('#roaAmount').fill('25')
  await page.locator('#roaAdd').click()
  await says('roaMsg').toBe('Added $25.00 for Alder Ford.')
  await page.locator('#save').click()
  await says('saveMsg').toContain('a receipt’s amount is 13 now. Save again')
  await page.locator('#save').click()
  await says('saveMsg').toBe('Saved.')
  expect((await onFile()).items).toEqual([])
})

describe('turning in', () => {
  const bar = (from = page) => settles(() => words('#closeCard', from))

  test('saves the sheet, closes its period, and can be taken back', async () => {
    page = await enter()
    await bar().toBe(
      'This week has not finished — 10/02/2026 is still to come, so there is nothing to turn in yet. The last one that ended was 09/25/2026.',
    )
    page = await enter(rep, '2026-10-03T09:00')
    await bar().toBe(
      'Turning this in closes 09/26/2026 – 10/02/2026 and opens the next period on 10/03/2026. Turn in and close the period',
    )
    await box('exp_gas').fill('15')
    await page.locator('#turnIn').click()
    await says('saveMsg').toBe('Closed. The next period began 10/03/2026.')
    await bar().toMatch(/^Turned in [\d/]+ — this period is closed, and the next one began 10\/03\/2026\. Reopen it$/)
    expect(await words('#coverState')).toMatch(/^Turned in [\d/]+ · Paid already\? Put new expenses on the next one\.$/)
    expect((await onFile()).sheet).toMatchObject({ exp_gas: '15.00', submitted_by: rep.id })
    await box('exp_gas').fill('16')
    await page.locator('#save').click()
    await says('saveMsg').toBe('Saved.')
    expect((await onFile()).sheet).toMatchObject({ exp_gas: '16.00', submitted_by: rep.id })

    await page.locator('#reopen').click()
    expect(await words('#rnConfirm .box')).toContain('Reopen this period?')
    await page.locator('#rnConfYes').click()
    await says('closeMsg').toBe('Reopened — these weeks are back in the open period.')
    expect((await onFile()).sheet).toMatchObject({ submitted_at: null, submitted_by: null })
  })

  test('what was saved for an earlier week is claimed once, with the sheet that it is turned in for', async () => {
    await payouts()
    page = await enter(rep, '2026-10-10T09:00')
    const show = async (wanted: string, on = page) => {
      await on.locator('#week').fill(wanted)
      await settles(() => words('#coverWeek', on)).toBe(`${wanted.slice(5, 7)}/${wanted.slice(8)}/2026`)
      await ready(on)
    }
    await show(week)
    await reads('exp_rings').toBe('88.50')
    await box('exp_gas').fill('20')
    await addReceipt('tape', '12')
    await page.locator('#turnIn').click()
    await says('saveMsg').toBe('Closed. The next period began 10/03/2026.')
    // Cash payouts that are entered from now on belong to the next sheet.
    await payouts()
    const office = await enter(admin, '2026-10-10T09:00')
    await show(week, office)
    expect(await words('#coverName', office)).toBe('Rae Lund')
    expect(await words('#ringsNote', office)).toContain('cash payouts ($88.50)')
    await office.close()
    await page.locator('#reopen').click()
    await page.locator('#rnConfYes').click()
    await says('closeMsg').toBe('Reopened — these weeks are back in the open period.')

    await show('2026-10-09')
    expect(await words('#carried')).toBe('Week ending 10/02/2026: Gas $20.00, Misc $12.00 $32.00')
    await reads('exp_rings').toBe('177.00')
    await box('exp_rings').fill('88.50+88.50')
    await page.locator('#turnIn').click()
    await says('closeMsg').toBe(
      'Nothing was closed. The sheet can’t be saved: Rings can’t be read. Type it again, or empty its box.',
    )
    await box('exp_rings').fill('177.00')
    await says('f_expTotal').toBe('$209.00')
    await page.locator('#turnIn').click()
    await says('saveMsg').toBe('Closed. The next period began 10/10/2026.')
    await says('f_expTotal').toBe('$209.00')
    await show(week)
    expect(await words('#coverState')).toBe('Turned in with the week ending 10/09/2026')
    await bar().toMatch(/^This week was already turned in with the week ending 10\/09\/2026\./)
  })

  test('closes nothing unless the sheet was saved, and once where the answer was lost', async () => {
    page = await enter(rep, '2026-10-03T09:00')
    await box('exp_gas').fill('15')
    site.line.by(refusing('rn_week_checkins', 'POST'))
    await page.locator('#turnIn').click()
    await says('closeMsg').toBe('Nothing was closed. The sheet can’t be saved: out of order')
    site.line.by(refusing('rpc/rn_sheet_turn_in', 'POST'))
    await page.locator('#turnIn').click()
    await says('closeMsg').toBe('out of order')
    expect((await onFile()).sheet).toMatchObject({ exp_gas: '15.00', submitted_at: null })
    site.line.by(losing('rpc/rn_sheet_turn_in'))
    await page.locator('#turnIn').click()
    await says('saveMsg').toBe('Closed. The next period began 10/03/2026.')
  })

  test('waits for a save, and notices what others turned in meanwhile', async () => {
    page = await enter(rep, '2026-10-10T09:00')
    await page.locator('#week').fill('2026-10-09')
    await bar().toContain('closes 09/26/2026 – 10/09/2026 (2 weeks)')
    const held = gate()
    site.line.by(holding(held))
    await page.locator('#save').click()
    await settles(() => page.locator('#turnIn').isDisabled()).toBe(true)
    held.open()
    await settles(() => page.locator('#turnIn').isEnabled()).toBe(true)
    site.line.by()

    const office = await enter(admin, '2026-10-10T09:00')
    await office.locator('#week').fill(week)
    await bar(office).toContain('closes 09/26/2026 – 10/02/2026')
    await office.locator('#turnIn').click()
    await says('saveMsg', office).toBe('Closed. The next period began 10/03/2026.')
    await page.locator('#turnIn').click()
    await says('closeMsg').toBe(
      'Somebody has turned in or reopened another week, so this sheet covers other days now. Check it, then turn it in again.',
    )
    await bar().toContain('closes 10/03/2026 – 10/09/2026 and')

    await office.locator('#week').fill('2026-10-09')
    await bar(office).toContain('closes 10/03/2026 – 10/09/2026')
    await page.locator('#turnIn').click()
    await says('saveMsg').toBe('Closed. The next period began 10/10/2026.')
    await office.locator('#turnIn').click()
    await says('saveMsg', office).toBe('Somebody else has turned this week in. What you typed is saved on it.')
    const sheets = await site.backend.sql(
      'select submitted_by from rn_week_checkins where territory_id = $1 and week_ending = $2',
      [north.id, '2026-10-09'],
    )
    expect(sheets).toEqual([{ submitted_by: rep.id }])
  })
})

describe('turning in from a sheet that is behind', () => {
  const last = '2026-10-09'
  const other = (week_ending: string) =>
    aRow(site.backend, 'rn_week_checkins', {
      distributor_id,
      territory_id: north.id,
      week_ending,
      submitted_at: '2026-10-10T15:00:00Z',
    })
  const isClosed = async (week_ending: string) => {
    const [sheet] = await site.backend.sql(
      'select submitted_at from rn_week_checkins where territory_id = $1 and week_ending = $2',
      [north.id, week_ending],
    )
    return !!sheet?.submitted_at
  }
  const moved =
    'Somebody has turned in or reopened another week, so this sheet covers other days now. Check it, then turn it in again.'

  beforeEach(async () => {
    await payouts()
    page = await enter(rep, '2026-10-10T09:00')
  })
  async function show(wanted: string, covers: string): Promise<void> {
    await page.locator('#week').fill(wanted)
    await settles(() => words('#closeCard')).toContain(covers)
    await ready()
  }

  test('the cash of a week that somebody else has turned in is not claimed again', async () => {
    await show(last, '09/26/2026 – 10/09/2026 (2 weeks)')
    await reads('exp_rings').toBe('88.50')
    await other(week)
    await page.locator('#turnIn').click()
    await says('closeMsg').toBe(moved)
    await reads('exp_rings').toBe('')
    expect(await isClosed(last)).toBe(false)
  })

  test('a week that lies in a longer period by now is looked over first', async () => {
    await show(week, '09/26/2026 – 10/02/2026 and')
    await other(last)
    await page.locator('#turnIn').click()
    await says('closeMsg').toBe(moved)
    await settles(() => words('#sub')).toContain('(09/26/2026 – 10/09/2026)')
    expect(await isClosed(week)).toBe(false)
  })

  test('nothing is closed while nobody knows what else is', async () => {
    await aRow(site.backend, 'rn_week_checkins', { distributor_id, territory_id: north.id, week_ending: last })
    await show(week, '10/02/2026 and')
    await show(last, '(2 weeks)')
    await other(week)
    site.line.by((call, pass) =>
      call.path.includes('covers_since&') ? refusing('rn_week_checkins')(call, pass) : pass(),
    )
    await page.locator('#turnIn').click()
    await says('closeMsg').toBe('The sheet is saved, but could not be read again in full, so nothing was closed.')
    expect(await isClosed(last)).toBe(false)
  })

  test('what is typed while it is saved is not left out', async () => {
    await show(week, '09/26/2026 – 10/02/2026 and')
    await box('exp_gas').fill('15')
    const held = gate()
    site.line.by(holding(held))
    const saving = page.waitForRequest(request => request.method() === 'POST')
    await page.locator('#turnIn').click()
    await saving
    await box('exp_gas').fill('150')
    held.open()
    await says('closeMsg').toBe('What you just typed is not saved yet, so nothing was closed. Turn it in again.')
    expect(await isClosed(week)).toBe(false)
    await page.locator('#turnIn').click()
    await says('saveMsg').toBe('Closed. The next period began 10/03/2026.')
    expect((await onFile()).sheet).toMatchObject({ exp_gas: '150.00' })
  })

  test('a yes counts also where the sheet was being read again behind the question', async () => {
    await page.locator('#week').fill('2026-09-25')
    await page.locator('#reopen').click()
    const held = gate()
    site.line.by(async (_, pass) => held.opened.then(pass))
    await page.evaluate(() => dispatchEvent(new PageTransitionEvent('pageshow', { persisted: true })))
    await page.locator('#sheet[aria-busy=true]').waitFor()
    await page.locator('#rnConfYes').click()
    held.open()
    await says('closeMsg').toBe('Reopened — these weeks are back in the open period.')
  })

  test('a week that was turned in anew behind the question is looked over first', async () => {
    await page.locator('#week').fill('2026-09-25')
    await page.locator('#reopen').click()
    await site.backend.sql(
      'update rn_week_checkins set submitted_at = now() where territory_id = $1 and week_ending = $2',
      [north.id, '2026-09-25'],
    )
    await page.locator('#rnConfYes').click()
    await says('saveMsg').toBe('Somebody has turned this week in again. Check it before you reopen it.')
    expect(await isClosed('2026-09-25')).toBe(true)
  })

  test('a reopening that was refused is not taken for done where the sheet could not be read again', async () => {
    await page.locator('#week').fill('2026-09-25')
    await page.locator('#reopen').click()
    site.line.by((call, pass) =>
      call.path.includes('select=*')
        ? refusing('rn_week_checkins')(call, pass)
        : refusing('rpc/rn_sheet_reopen', 'POST')(call, pass),
    )
    await page.locator('#rnConfYes').click()
    await says('saveMsg').toBe('out of order')
    expect(await isClosed('2026-09-25')).toBe(true)
  })

  test('a reopening that changed nothing says so', async () => {
    await page.locator('#week').fill('2026-09-25')
    await page.locator('#reopen').click()
    site.line.by((call, pass) => {
      // An unknown sheet is refused in the same words as one that this login may no longer reopen.
      if (call.path.includes('rn_sheet_reopen'))
        call.body = Buffer.from(String(call.body).replace(/(?<="p_sheet":")[^"]+/, crypto.randomUUID()))
      return pass()
    })
    await page.locator('#rnConfYes').click()
    await says('saveMsg').toBe('this login may not change this')
    expect(await isClosed('2026-09-25')).toBe(true)
  })
})

describe('printing', () => {
  /** Prints as in the Android app, which never tells when it has printed. */
  const printsAlone = async () => {
    await page.evaluate(() => {
      window.RNPrintBridge = { print: () => document.body.classList.add('sent') }
    })
    await page.locator('#print').click()
    await page.locator('#printMenu').getByText('The check-in sheet on its own').click()
    await page.locator('body.sent').waitFor()
  }

  test('the cover fits on a page, its figures are money, and what is short says so', async () => {
    await payouts()
    site.line.by(refusing('rn_waiting_money'))
    page = await enter()
    await addReceipt('tape', '12.5')
    await settles(() => words('#unread')).not.toBe('')
    const notes = Array.from({ length: 14 }, (_, i) => `Line ${i}`).join('\n')
    await page.fill('#f_notes', notes)
    await page.emulateMedia({ media: 'print' })
    // Not every browser lets a box grow with its text, so the notes are printed as text, too.
    expect(await page.locator('#f_notes + .twin').innerText()).toBe(notes)
    expect(await words('.money')).toBe(
      'Reimbursable expenses Rings $88.50 Auto expense Travel (hotel/airfare) Gas Demo/training Misc $12.50 tape $12.50 Total $101.00',
    )
    expect(await words('#head')).toBe('Could not read the payments, so these figures are short.')
    await page.emulateMedia({ media: null })
    await printsAlone()
    const paper = (await page.pdf({ format: 'Letter' })).toString('latin1')
    expect(paper.match(/\/Type \/Page\b/g)).toHaveLength(1)
  })

  test('every sheet says whose it is, and of which week', async () => {
    page = await enter()
    await settles(() => page.locator('#everySheet').textContent()).toMatch(
      / · Route .+ · Week ending \d\d\/\d\d\/2026$/,
    )
    const { sheets, on } = await sheetsOf(page, '#everySheet')
    expect(sheets).toBeGreaterThan(1)
    expect(on).toEqual([Array.from({ length: sheets }, (_, i) => i + 1)])
  })

  test('one card alone keeps its marks until the page was printed, or somebody goes on', async () => {
    page = await enter()
    await printsAlone()
    await page.emulateMedia({ media: 'print' })
    const printed = () =>
      page
        .locator('#sheet > .card')
        .evaluateAll(cards => cards.filter(card => card.getClientRects().length).map(({ id }) => id))
    expect(await printed()).toEqual(['coverCard'])
    await page.keyboard.press('Shift')
    expect(await page.locator('.printOne').count()).toBe(1)
    await page.clock.fastForward(1000)
    await page.keyboard.press('Shift')
    expect(await page.locator('.rnPrintOne, .printOne').count()).toBe(0)
  })

  test('all invoices go to a tab of their own, as the sheet lists them', async () => {
    const second = await sold(birch, 50)
    const first = await sold(alder, 800)
    const { land } = late(site.line, 'rn_week_checkins')
    page = await open(`checkin.html?t=${north.id}`, { who: rep, now: '2026-09-30T09:00' })
    await page.locator('#print:disabled').waitFor()
    land()
    await page.locator('#print').click()
    const opening = page.context().waitForEvent('page')
    await page.locator('#printMenu').getByText('All invoices (2)').click()
    const pack = await opening
    await settles(() => words('#what', pack)).toBe('Week ending 10/02/2026 · North · 2 documents')
    await settles(() => pack.locator('.sheet').count()).toBe(2)
    const listed = await page.locator('#salesTbl tbody a').allInnerTexts()
    expect(new Set(listed)).toEqual(new Set([first.document_no, second.document_no]))
    const printed = await pack.locator('.sheet').allInnerTexts()
    expect(printed.map(text => listed.findIndex(no => text.includes(no)))).toEqual([0, 1])
    await page.clock.setSystemTime('2026-10-07T09:00-06:00')
    await pack.locator('#back').click()
    await settles(() => words('#sub', pack)).toContain('10/02/2026')
  })
})
