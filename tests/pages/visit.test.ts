import type { Page } from 'playwright-core'
import { beforeEach, expect, test } from 'vitest'
import type { Login } from '../backend/kit.ts'
import { aCall, aDocument, aGrant, aRow, aVan, type Row } from '../backend/make.ts'
import { frame, translate, words as wordsOn } from './frame.ts'
import { signOnPaper } from './held.ts'
import { fillStorage, loginOf, quiet, settles, tablet } from './kit.ts'
import { gate, holding, late, losing, refusing } from './line.ts'
import { aRoute } from './route.ts'

const { site, open } = frame()
let territory: Row
let store: Row
let rep: Login
let page: Page

beforeEach(async () => {
  const goods = [
    { part_no: '002310', par: 6, price: 20, incentive: 1.25 },
    { part_no: '109', par: 3, price: 20, incentive: 1.25 },
    { part_no: '500', par: 12, case_qty: 12 },
  ]
  ;({ territory, store, rep } = await aRoute(site.backend, goods, { call_frequency_weeks: 2 }))
})

async function begin(address = '', device = {}): Promise<void> {
  page = await open(`visit.html${address}`, { who: rep, now: '2026-10-13T10:00', ...device })
  await page.locator(address ? '#v-sheet.on' : '#v-pick.on').waitFor()
}

/** A call with what it counted and ordered of each part. */
async function called(
  visit_date: string,
  lines: Record<string, [counted: number | null, ordered: number | null]>,
  values: Row = {},
): Promise<Row> {
  const visit = await aCall(site.backend, store, { visit_date, week_ending: '2026-10-16', ...values })
  for (const [sort, [part_no, [counted, ordered]]] of Object.entries(lines).entries()) {
    await aRow(site.backend, 'rn_visit_lines', {
      distributor_id: territory.distributor_id,
      visit_id: visit.id,
      part_no,
      counted,
      ordered,
      sort,
    })
  }
  return visit
}

const openStore = async () => {
  await page.locator('#pickRows b', { hasText: 'Main St. Motors' }).locator('xpath=ancestor::tr/td[2]').click()
  await page.locator('#v-sheet.on').waitFor()
}
const row = (part: string) => page.locator('#sheetRows tr', { hasText: part })
const box = (part: string, what: 'par' | 'count' | 'order') => row(part).locator(`[data-box=${what}]`)
const order = (part: string) => box(part, 'order').inputValue()
const words = (selector: string) => wordsOn(page, selector)
const said = () => words('#sheetMsg')
const save = async (says: RegExp) => {
  await page.locator('#saveVisit').click()
  // While the save runs, the message may be that of the one before.
  await page.locator('#saveVisit:enabled').waitFor({ state: 'attached' })
  await settles(said).toMatch(says)
}
const toList = async () => {
  await page.locator('.view.on .toPick').click()
  await page.locator('#v-pick.on').waitFor()
}
const stored = () =>
  site.backend.sql(
    'select v.status, l.part_no, l.counted::float, l.ordered::float from rn_visits v join rn_visit_lines l on l.visit_id = v.id where v.account_id = $1 order by l.sort, v.id',
    [store.id],
  )

test('a count proposes what fills the shelf, of OEM parts whole cases that the store will sell', async () => {
  for (const [date, counted, ordered] of [
    ['2026-09-01', 10, 6],
    ['2026-09-15', 8, 0],
    ['2026-09-29', 5, 0],
  ] as const) {
    await called(date, { 500: [counted, ordered] }, { status: 'complete', week_ending: null })
  }
  await begin()
  await openStore()
  expect([await words('#sheetHead'), await words('#sheetRows tr:last-child td:nth-child(6)')]).toEqual([
    'Part Stock level Count Fill Order 9/29 9/15 9/1',
    '5 0',
  ])
  await box('002310', 'count').click()
  await page.keyboard.type('2.5')
  await page.keyboard.press('Enter')
  await page.keyboard.type('2.5')
  expect([
    await words('[data-line="0"] .fill'),
    await order('002310'),
    await words('[data-line="1"] .fill'),
    await order('109'),
  ]).toEqual(['3.5', '4', '0.5', '1'])
  await box('500', 'count').fill('8')
  expect([await order('500'), await words('[data-line="2"] .notes')]).toEqual([
    '0',
    'sells about 5.5 a call — a case of 12 is 2 calls of stock',
  ])
  await box('500', 'count').fill('5')
  expect([await order('500'), await row('500').locator('.notes').innerText()]).toEqual(['12', ''])
  expect(await words('#v-sheet .figures')).toBe(
    '3 of 3 counted 17 items to order 3 lines $106.25 sale $100.00 without spiffs',
  )
  await box('500', 'order').fill('20')
  await box('500', 'order').blur()
  expect([await order('500'), await said()]).toEqual([
    '24',
    '500 is OEM — ordered in whole cases, so 20 became 24 (2 × 12).',
  ])
  await save(/^Saved \d/)
  await page.reload()
  await settles(() => order('500')).toBe('24')
  await box('500', 'count').fill('11')
  expect(await order('500')).toBe('24')
})

test('on a long sheet each line shows as soon as somebody gets there', async () => {
  await site.backend.sql(
    `insert into rn_account_products (distributor_id, account_id, part_no, par, sort)
    select $1, $2, 'L' || n, 1, 10 + n from generate_series(1, 150) n`,
    [territory.distributor_id, store.id],
  )
  await begin()
  await openStore()
  const shown = () =>
    page.evaluate(() => {
      const { left, top, bottom } = document.getElementById('sheetBox')!.getBoundingClientRect()
      return [top + 60, bottom - 30].map(
        y =>
          document
            .elementFromPoint(left + 20, y)
            ?.closest('tr')
            ?.querySelector('b')?.textContent,
      )
    })
  const scroll = (to: number) => page.locator('#sheetBox').evaluate((box, top) => box.scrollTo(0, top), to)
  // The last rows may not be drawn yet.
  await settles(() => scroll(1e6).then(shown)).toEqual([expect.stringMatching(/^L14/), 'L150'])
  await scroll(4000)
  await settles(shown).toEqual([expect.stringMatching(/^L[5-9]/), expect.stringMatching(/^L[5-9]/)])
  await scroll(0)
  await settles(shown).toEqual(['002310', expect.stringMatching(/^L/)])
  await box('L77', 'count').fill('2')
  expect(await words('#totCounted')).toBe('1 of 153 counted')
}, 60_000)

test('a sheet does not wait for the catalogue that its device has, and goes by what has changed of it since', async () => {
  await begin()
  await openStore()
  await site.backend.sql(`update rn_products set case_qty = 10 where part_no = '500'`)
  const catalogue = late(site.line, '/rn_products')
  await page.reload()
  const cases = async () => {
    await box('500', 'order').fill('13')
    await box('500', 'order').blur()
    return order('500')
  }
  expect(await cases()).toBe('12')
  await catalogue.asked
  catalogue.land()
  await settles(cases).toBe('10')
})

test('nor does it wait for what was laid down for its territory, and a van that it has since shows by itself', async () => {
  await site.backend.sql('delete from rn_stock_locations where territory_id = $1', [territory.id])
  await begin()
  await openStore()
  const van = await aVan(site.backend, territory)
  await aRow(site.backend, 'rn_stock_moves', {
    distributor_id: territory.distributor_id,
    location_id: van.id,
    part_no: '109',
    qty: 7,
    reason: 'count',
  })
  const rules = late(site.line, '/rn_stock_locations?select=id&')
  await page.reload()
  const notes = () => row('109').locator('.notes').innerText()
  expect(await notes()).toBe('')
  await rules.asked
  rules.land()
  await settles(notes).toBe('van 7')
})

test('what was laid down since is asked for again where its first answer was lost', async () => {
  await site.backend.sql('delete from rn_stock_locations where territory_id = $1', [territory.id])
  await begin()
  await openStore()
  const van = await aVan(site.backend, territory)
  const { distributor_id } = territory
  await aRow(site.backend, 'rn_stock_moves', {
    distributor_id,
    location_id: van.id,
    part_no: '109',
    qty: 7,
    reason: 'count',
  })
  let lost = 0
  site.line.by(async ({ path }, pass) => (/rn_stock_locations.*territory/.test(path) ? void (lost += 1) : pass()))
  await page.reload()
  const notes = () => row('109').locator('.notes').innerText()
  await settles(() => lost).toBeGreaterThan(0)
  await quiet(page)
  site.line.by()
  await page.clock.runFor(10_000)
  await settles(notes).toBe('van 7')
})

test('a store is counted without signal, twice, opened again, and sent when the signal returns', async () => {
  await begin()
  await openStore()
  await toList()
  await site.line.cut()
  await openStore()
  await box('002310', 'count').fill('1')
  await box('109', 'par').fill('4')
  await save(/^Saved on this device — not sent yet\. It sends by itself when the signal returns\.$/)
  await box('109', 'count').fill('2')
  await save(/^Updated the count already saved on this device — still not sent\./)
  await toList()
  expect(await words('#heldList')).toContain('Main St. Motors · 2026-10-13 · 2 lines')
  await openStore()
  expect([
    await box('002310', 'count').inputValue(),
    await box('109', 'count').inputValue(),
    await box('109', 'par').inputValue(),
  ]).toEqual(['1', '2', '4'])
  await toList()
  await site.line.mend()
  await settles(() => words('#pickMsg')).toBe('Signal is back — sent 1 held visit: Main St. Motors.')
  expect(await stored()).toEqual([
    { status: 'open', part_no: '002310', counted: 1, ordered: 5 },
    { status: 'open', part_no: '109', counted: 2, ordered: 2 },
  ])
  expect(
    await site.backend.sql(`select par::float from rn_account_products where account_id = $1 and part_no = '109'`, [
      store.id,
    ]),
  ).toEqual([{ par: 4 }])
})

test('what is typed while a save runs stays, is asked about, and goes with the next one', async () => {
  await begin(`?a=${store.id}`)
  const writes = gate()
  site.line.by(holding(writes))
  await box('002310', 'count').fill('1')
  await page.locator('#saveVisit').click()
  await settles(said).toBe('Saving…')
  await box('109', 'count').fill('2')
  writes.open()
  await settles(said).toBe('Saved.')
  expect(await box('109', 'count').inputValue()).toBe('2')
  await page.locator('#crumbSheet .toPick').click()
  await page.locator('#mAsk.on').getByRole('button', { name: 'Save and carry on' }).click()
  await page.locator('#v-pick.on').waitFor()
  expect((await stored()).map(({ part_no, counted }) => `${part_no} ${counted}`)).toEqual(['002310 1', '109 2'])
})

test('a page that is left during the first save of a call finds what had not arrived of it, and what was typed since', async () => {
  await begin(`?a=${store.id}`)
  page.on('dialog', dialog => void dialog.accept())
  const cutOff = gate()
  site.line.by(async (call, pass) => {
    if (call.path.includes('rn_visit_save')) await cutOff.opened
    return pass()
  })
  await box('109', 'par').fill('4')
  await box('109', 'count').fill('1')
  const sent = page.waitForRequest(request => request.url().includes('rn_visit_save'))
  await page.locator('#saveVisit').click()
  await sent
  await page.reload()
  await settles(said).toMatch(/^Restored 1 line/)
  cutOff.open()
  await save(/^Saved \d/)
  expect(
    await site.backend.sql(`select par::float from rn_account_products where account_id = $1 and part_no = '109'`, [
      store.id,
    ]),
  ).toEqual([{ par: 4 }])

  await toList()
  await page.locator('#pickRows [data-new]').click()
  await page.locator('#v-sheet.on').waitFor()
  const answer = gate()
  site.line.by(async ({ path }, pass) => {
    const reply = await pass()
    if (path.includes('rn_visit_save')) await answer.opened
    return reply
  })
  await box('109', 'count').fill('2')
  await page.locator('#saveVisit').click()
  await settles(async () => (await stored()).length).toBe(2)
  await box('500', 'count').fill('12')
  await page.reload()
  await page.locator('#mAsk.on').getByRole('button', { name: 'Open the most recent' }).click()
  await settles(said).toMatch(/^Restored/)
  answer.open()
  expect([await box('109', 'count').inputValue(), await box('500', 'count').inputValue()]).toEqual(['2', '12'])
})

test.each([
  ['a desktop', {}],
  ['a tablet', tablet],
])('on %s, a sum is no figure: the part is named, and what was saved stays', async (_, device) => {
  await called('2026-10-13', { '002310': [4, 2] })
  await begin(`?a=${store.id}`, device)
  await box('002310', 'order').fill('')
  await box('002310', 'order').pressSequentially('1+1')
  await box('002310', 'count').fill('5')
  await save(/^Order of 002310 can’t be read/)
  await box('002310', 'order').fill('2')
  await box('002310', 'count').fill('')
  await box('002310', 'count').pressSequentially('12+3')
  await save(/^Count of 002310 can’t be read/)
  expect(await stored()).toMatchObject([{ counted: 4, ordered: 2 }])
  await page.locator('#toSummary').click()
  await settles(said).toMatch(/^Count of 002310 can’t be read/)
  await page.locator('#addPart').fill('002310')
  await page.locator('#addBtn').click()
  await settles(() => words('#addMsg')).toMatch(/^Count of 002310 can’t be read/)
  await box('002310', 'count').fill('5')
  await page.locator('#addQty').fill('6+6')
  await page.locator('#addBtn').click()
  await settles(() => words('#addMsg')).toBe('How many?')
  await page.locator('#toSummary').click()
  await page.locator('#v-sum.on').waitFor()
  await page.locator('#sumRows input').fill('')
  await page.locator('#sumRows input').pressSequentially('1+1')
  await page.locator('#sumSave').click()
  await settles(() => words('#sumMsg')).toMatch(/^Order of 002310 can’t be read/)
  await page.locator('#sumBack').click()
  expect(await box('002310', 'order').inputValue()).toBe('1+1')
  await save(/^Order of 002310 can’t be read/)
  expect(await stored()).toMatchObject([{ counted: 4, ordered: 2 }])
})

test('what is typed while the device keeps a count stays, too', async () => {
  await begin()
  await openStore()
  await box('109', 'count').fill('1')
  await site.line.cut()
  await page.evaluate(() => {
    const outbox = window.rnOutbox!
    const add = outbox.add.bind(outbox) as (...job: unknown[]) => Promise<unknown>
    Object.assign(outbox, {
      async add(...job: unknown[]) {
        document.body.dataset.keeping = ''
        await new Promise(go => addEventListener('go-on', go, { once: true }))
        return add(...job)
      },
    })
  })
  await page.locator('#saveVisit').click()
  await page.locator('body[data-keeping]').waitFor()
  await box('109', 'count').fill('2')
  await page.evaluate(() => dispatchEvent(new Event('go-on')))
  await settles(said).toMatch(/^Saved on this device/)
  await page.reload()
  await page.locator('#v-sheet.on').waitFor()
  expect(await box('109', 'count').inputValue()).toBe('2')
})

test('what was saved last with signal is what stands there without', async () => {
  await begin(`?a=${store.id}`)
  await box('002310', 'count').fill('1')
  await save(/^Saved \d/)
  await box('109', 'count').fill('2')
  await page.locator('#crumbSheet .toPick').click()
  await page.locator('#mAsk.on').getByRole('button', { name: 'Save and carry on' }).click()
  await page.locator('#v-pick.on').waitFor()
  await site.line.cut()
  await openStore()
  expect([await box('002310', 'count').inputValue(), await box('109', 'count').inputValue()]).toEqual(['1', '2'])
})

test('a call in two tabs holds what either of them saved, with signal and without', async () => {
  await called('2026-10-13', { '002310': [9, 9] })
  await begin()
  const [first, second] = [page, await open(`visit.html?a=${store.id}`, page.context())]
  await second.locator('#v-sheet.on').waitFor()
  await openStore()
  await box('002310', 'count').fill('1')
  await page.locator('#visitNotes').fill('ask for Pat')
  await save(/^Saved \d/)
  page = second
  await box('109', 'count').fill('2')
  await save(/^Saved \d/)
  const both = ['002310 1 9', '109 2 1']
  const lines = async () => (await stored()).map(({ part_no, counted, ordered }) => `${part_no} ${counted} ${ordered}`)
  expect(await lines()).toEqual(both)
  expect([await box('002310', 'count').inputValue(), await page.locator('#visitNotes').inputValue()]).toEqual([
    '1',
    'ask for Pat',
  ])

  await site.line.cut()
  await box('109', 'order').fill('7')
  await save(/^Saved on this device/)
  page = first
  await box('500', 'count').fill('12')
  await save(/^Updated the count already saved on this device/)
  await site.line.mend()
  await box('002310', 'count').fill('')
  await save(/^Saved \d/)
  expect(await lines()).toEqual(['002310 null 9', '109 2 7', '500 12 0'])
})

test('what was typed on a sheet that is older than the last save comes back beside it', async () => {
  await called('2026-10-13', { '002310': [9, 9] }, { updated_at: '2026-10-13T09:00-06:00' })
  await begin()
  const [first, second] = [page, await open(`visit.html?a=${store.id}`, page.context())]
  await second.locator('#v-sheet.on').waitFor()
  await openStore()
  await box('002310', 'order').fill('3')
  await save(/^Saved \d/)
  page = second
  await box('002310', 'count').fill('4')
  // The page asks whether to leave.
  page.on('dialog', dialog => void dialog.accept())
  await page.reload()
  await settles(said).toMatch(/^Restored 1 line/)
  expect([await box('002310', 'count').inputValue(), await order('002310')]).toEqual(['4', '3'])
  await first.close()
})

test('what was typed before another device saved the call comes back, but where that has written into the same box', async () => {
  const { id } = await called('2026-10-13', { '002310': [9, 9] }, { updated_at: '2026-10-13T09:00-06:00' })
  await begin(`?a=${store.id}`)
  await box('109', 'count').fill('4')
  await box('109', 'par').fill('8')
  await box('002310', 'count').fill('5')
  await page.clock.runFor(1000)
  await site.backend.sql('update rn_visit_lines set counted = 7 where visit_id = $1', [id])
  await site.backend.sql(`update rn_visits set updated_at = '2026-10-13T10:04-06:00' where id = $1`, [id])
  page.on('dialog', dialog => void dialog.accept())
  await page.reload()
  await settles(said).toMatch(/^Restored 1 line/)
  const shown = [box('109', 'count'), box('109', 'par'), box('002310', 'count')]
  expect(await Promise.all(shown.map(one => one.inputValue()))).toEqual(['4', '8', '7'])
})

test('the older of two open calls can be chosen, and after a reload the focus is on the one with unsaved counts', async () => {
  await called('2026-10-08', { 109: [1, 2] }, { week_ending: '2026-10-09' })
  await called('2026-10-13', { 109: [5, 0] })
  await begin()
  await page.goto(`visit.html?a=${store.id}`)
  const ask = page.locator('#mAsk.on')
  await ask.getByRole('button', { name: 'Open the visit of 2026-10-08' }).click()
  await box('109', 'count').fill('2')
  await page.reload()
  await ask.waitFor()
  await page.keyboard.press('Enter')
  await settles(said).toMatch(/^Restored 1 line/)
  expect(await box('109', 'count').inputValue()).toBe('2')
})

test('of several open calls of one day, each says when it was saved', async () => {
  for (const [hour, counted] of [
    [13, 1],
    [14, 5],
    [15, 7],
  ] as const) {
    const at = `2026-10-13T${hour}:00:00Z`
    await called('2026-10-13', { 109: [counted, 0] }, { created_at: at, updated_at: at })
  }
  page = await open(`visit.html?a=${store.id}`, { who: rep, now: '2026-10-13T10:00' })
  await page.getByRole('button', { name: 'Open the visit of 2026-10-13, saved 10/13, 8:00 AM' }).click()
  await settles(() => box('109', 'count').inputValue()).toBe('5')
  await box('109', 'count').fill('6')
  await page.reload()
  await settles(() => words('#askBody')).toContain('You will find it on the visit of 2026-10-13, saved 10/13, 8:00 AM.')
})

test('whoever saves a call that was discarded meanwhile is told that it is back, without its paper', async () => {
  const { id } = await called('2026-10-13', { 109: [1, 2] })
  const paper = await aDocument(site.backend, store, { visit_id: id, status: 'issued' })
  await begin(`?a=${store.id}`)
  await site.backend.sql(`update rn_invoices set status = 'void' where id = $1`, [paper.id])
  await site.backend.sql('delete from rn_visits where id = $1', [id])
  await box('109', 'count').fill('2')
  await save(/^Saved \d.* This call had been discarded meanwhile\. It is back now, but not its paper\.$/)
  await box('109', 'count').fill('3')
  await save(/^Saved \d+:\d\d [AP]M\.$/)
})

test('what was typed on one call outlives a look at another', async () => {
  await begin()
  await openStore()
  await box('109', 'count').fill('2')
  await page.locator('#crumbSheet .toPick').click()
  await page.locator('#mAsk.on').getByRole('button', { name: 'Leave without saving' }).click()
  const { id } = await called('2026-10-13', { '002310': [9, 9] })
  await Promise.all([
    openStore(),
    page.locator('#mAsk.on').getByRole('button', { name: 'Open the most recent' }).click(),
  ])
  expect(await box('109', 'count').inputValue()).toBe('')
  // When the signal is back, the open sheet is computed anew and kept on the device. That must not replace what was typed on the other call.
  await page.evaluate(() => {
    dispatchEvent(new Event('rn-data-again'))
  })
  await page.clock.runFor(1000)
  await toList()
  await site.backend.sql('delete from rn_visits where id = $1', [id])
  await openStore()
  await settles(said).toMatch(/^Restored 1 line/)
  expect(await box('109', 'count').inputValue()).toBe('2')
})

test('counts that were thrown away stay so, though a price list answers late', async () => {
  const { backend, line } = site
  await backend.sql(`delete from rn_account_products where part_no = '109' and account_id = $1`, [store.id])
  const { id } = await called('2026-10-13', { 109: [1, 2] })
  await backend.sql(
    `update rn_visit_lines l set product_id = p.id from rn_products p where visit_id = $1 and p.part_no = l.part_no and p.distributor_id = l.distributor_id`,
    [id],
  )
  const prices = late(line, '/rn_current_prices')
  await begin(`?a=${store.id}`)
  await prices.asked
  await box('002310', 'count').fill('4')
  await page.locator('#crumbSheet .toPick').click()
  await page.locator('#mAsk.on').getByRole('button', { name: 'Leave without saving' }).click()
  await page.locator('#openList [data-cancel]').click()
  await page.locator('#mAsk.on').getByRole('button', { name: 'Discard the visit' }).click()
  await settles(() => words('#pickMsg')).toMatch(/: Discarded/)
  prices.land()
  await quiet(page)
  await page.clock.runFor(1000)
  await openStore()
  expect([await said(), await box('002310', 'count').inputValue()]).toEqual(['', ''])
})

test('a box that is left in one tab writes over nothing that another one has saved since', async () => {
  await begin(`?a=${store.id}`)
  const first = page
  await box('109', 'count').fill('5')
  await first.clock.runFor(1000)
  page = await open(`visit.html?a=${store.id}`, first.context())
  await settles(said).toMatch(/^Restored 1 line/)
  await box('109', 'count').fill('7')
  await save(/^Saved \d/)
  await first.locator('#visitNotes').focus()
  await first.clock.runFor(1000)
  await first.close({ runBeforeUnload: false })
  await page.reload()
  await page.locator('#v-sheet.on').waitFor()
  expect([await said(), await box('109', 'count').inputValue()]).toEqual(['', '7'])
})

test('whoever leaves without saving finds what they typed, though another tab has begun anew', async () => {
  await begin(`?a=${store.id}`)
  const first = page
  await box('109', 'count').fill('5')
  await first.clock.runFor(1000)
  page = await open(`visit.html?a=${store.id}`, first.context())
  await page.locator('#sheetMsg a', { hasText: 'Start clean instead' }).click()
  await page.locator('#rnConfYes').click()
  await settles(said).toBe('')
  page = first
  await page.locator('#crumbSheet .toPick').click()
  await page.locator('#mAsk.on').getByRole('button', { name: 'Leave without saving' }).click()
  await page.locator('#v-pick.on').waitFor()
  await openStore()
  await settles(said).toMatch(/^Restored 1 line/)
  expect(await box('109', 'count').inputValue()).toBe('5')
})

test('a count that a colleague has typed on this device is not called one’s own', async () => {
  await begin(`?a=${store.id}`)
  await box('109', 'count').fill('5')
  await page.clock.runFor(1000)
  const { distributor_id, id: territory_id } = territory
  const colleague = await site.backend.login({ role: 'fieldhand', distributor_id, territory_id, name: 'Bo' })
  await page.evaluate(login => Object.assign(localStorage, login), loginOf(colleague))
  page = await open(`visit.html?a=${store.id}`, page.context())
  await settles(said).toMatch(/^Restored 1 line Rae typed here on /)
  await page.locator('#cancelVisit').click()
  await settles(() => words('#rnConfirm')).toContain('and what Rae typed here is thrown away.')
})

test('a device without room promises nothing back, and whoever is told so may stay', async () => {
  await begin()
  await openStore()
  await fillStorage(page)
  await box('109', 'count').fill('2')
  await settles(said).toBe(
    'This device is out of storage, so what you type is not being kept. Save before you close this page.',
  )
  const question = page.locator('#mAsk.on')
  for (const leave of [() => page.goBack(), () => page.goBack(), () => page.locator('#crumbSheet .toPick').click()]) {
    await leave()
    expect(await question.innerText()).toContain('If you leave without saving, it is gone.')
    await question.getByRole('button', { name: 'Stay here' }).click()
    await question.waitFor({ state: 'hidden' })
    expect(await box('109', 'count').inputValue()).toBe('2')
  }
  await page.goBack()
  await question.getByRole('button', { name: 'Save and carry on' }).click()
  await page.locator('#v-pick.on').waitFor()
  expect((await stored()).find(({ part_no }) => part_no === '109')).toMatchObject({ counted: 2 })
})

test('a draft brings back what was typed, an emptied box too, and leaves what another tab has saved since', async () => {
  await called(
    '2026-10-13',
    { '002310': [9, 9], 109: [2, 2] },
    { updated_at: '2026-10-13T09:00-06:00', notes: 'ask for Pat' },
  )
  await begin()
  const [first, second] = [page, await open(`visit.html?a=${store.id}`, page.context())]
  await second.locator('#v-sheet.on').waitFor()
  await openStore()
  await page.locator('#visitNotes').fill('ask for Sue')
  await page.locator('#visitDate').fill('2026-10-12')
  await save(/^Saved \d/)
  page = second
  for (const what of ['count', 'order'] as const) await box('002310', what).fill('')
  page.on('dialog', dialog => void dialog.accept())
  await page.reload()
  await settles(said).toMatch(/^Restored/)
  expect([await page.locator('#visitNotes').inputValue(), await page.locator('#visitDate').inputValue()]).toEqual([
    'ask for Sue',
    '2026-10-12',
  ])
  await save(/^Saved \d/)
  expect((await stored()).map(({ part_no }) => part_no)).toEqual(['109'])
  await first.close()
})

test('a page that the browser brings back as it was left is read anew once something was written, unless something is typed on it', async () => {
  await begin(`?t=${territory.id}&a=${store.id}`)
  let loads = 0
  page.on('load', () => (loads += 1))
  const comeBack = () => page.evaluate(() => dispatchEvent(new PageTransitionEvent('pageshow', { persisted: true })))
  await comeBack()
  await box('002310', 'count').fill('5')
  await save(/^Saved \d/)
  await box('109', 'count').fill('1')
  await comeBack()
  expect(await order('109')).toBe('2')
  await page.locator('#saveVisit').click()
  await settles(async () => (await stored()).length).toBe(2)
  expect(loads).toBe(0)
  await settles(async () => {
    await comeBack()
    return loads
  }).toBe(1)
  await settles(() => order('109')).toBe('2')
})

test('two saved calls become one, unless their weeks differ', async () => {
  const older = await called('2026-10-12', { '002310': [9, 9], X1: [1, 1], X2: [2, 2] })
  await called('2026-10-13', { '002310': [1, 5], 109: [1, 2], 500: [12, 0] })
  await begin()
  await page.locator('#openList [data-open]').first().click()
  const ask = page.locator('#mAsk.on')
  await ask.waitFor()
  expect(await words('#mAsk')).toContain(
    'Main St. Motors has 2 visits saved 2026-10-13 → week ending 2026-10-16 — 3 lines',
  )
  await ask.getByRole('button', { name: 'Go back' }).click()
  // The call was not opened after all, so the page has gone back: its address names no store any more.
  await settles(() => page.evaluate(() => [location.search.includes('a='), navigation.canGoForward])).toEqual([
    false,
    true,
  ])
  await site.backend.sql(`update rn_visits set week_ending = '2026-10-09' where id = $1`, [older.id])
  await page.locator('#openList [data-open]').first().click()
  await ask.getByText('These cannot be merged').waitFor()
  expect(await ask.getByRole('button', { name: /Merge/ }).count()).toBe(0)
  await ask.getByRole('button', { name: 'Go back' }).click()
  await site.backend.sql(`update rn_visits set week_ending = '2026-10-16' where id = $1`, [older.id])
  await page.locator('#openList [data-open]').first().click()
  await ask.getByRole('button', { name: 'Merge the 2 into one' }).click()
  await settles(said).toBe(
    "Merged 2 saved visits into one — 2 lines carried across, 1 where both had the part and this visit's figure was kept.",
  )
  expect((await stored()).map(({ part_no, counted }) => `${part_no} ${counted}`).sort()).toEqual([
    '002310 1',
    '109 1',
    '500 12',
    'X1 1',
    'X2 2',
  ])
})

test('a visit with paper is left apart, until paper that was raised in error is gone', async () => {
  const older = await called('2026-10-12', { X1: [1, 1] })
  await called('2026-10-13', { X2: [2, 2] })
  const paper = await aDocument(site.backend, store, { visit_id: older.id })
  await begin()
  const merge = async () => {
    await page.locator('#openList [data-open]').first().click()
    await page.locator('#mAsk.on').getByRole('button', { name: 'Merge the 2 into one' }).click()
  }
  await merge()
  await settles(said).toBe(
    `the visit of 2026-10-12 carries invoice (draft) — nothing was merged. ` +
      'Leave the visits apart, unless this paper was raised in error: then delete or void it first.',
  )
  await rep.client.from('rn_invoices').delete().eq('id', String(paper.id))
  await page.goBack()
  await merge()
  await settles(said).toMatch(/^Merged 2 saved visits into one/)
})

test('a note that was typed over stays gone, though its save landed without an answer', async () => {
  await begin(`?a=${store.id}`)
  const notes = page.locator('#visitNotes')
  const busy = {
    status: 500,
    headers: { 'content-type': 'application/json', 'access-control-allow-origin': '*' },
    body: Buffer.from('{"message":"out of order","code":"XX000"}'),
  }
  await box('002310', 'count').fill('1')
  await save(/^Saved/)
  // This save never arrives, and is held.
  site.line.by(async ({ path }, pass) => (path.includes('rn_visit_save') ? busy : pass()))
  await notes.fill('first')
  await save(/^Saved on this device/)
  // This one lands, and its last answer is lost.
  site.line.by(async ({ path }, pass) => {
    const reply = await pass()
    if (!path.includes('rn_visit_save') || (JSON.parse(String(reply.body)) as { newer: unknown }).newer) return reply
    return busy
  })
  await notes.fill('second')
  await save(/on this device/)
  site.line.by()
  await notes.fill('third')
  await save(/^Saved/)
  expect(await site.backend.sql('select notes from rn_visits where account_id = $1', [store.id])).toEqual([
    { notes: 'third' },
  ])
})

test('a rep who has gone into the notes while a save runs can type there after it', async () => {
  await begin(`?a=${store.id}`)
  const writes = gate()
  site.line.by(holding(writes))
  await box('002310', 'count').fill('1')
  await page.locator('#saveVisit').click()
  await settles(said).toBe('Saving…')
  await page.locator('#visitNotes').click()
  writes.open()
  await settles(said).toMatch(/^Saved/)
  await page.keyboard.type('hello')
  expect(await page.locator('#visitNotes').inputValue()).toBe('hello')
})

test('a note that was written over stays so where the signal went with the save of the first', async () => {
  await called('2026-10-13', { 109: [1, 2] })
  await begin(`?a=${store.id}`)
  const notes = page.locator('#visitNotes')
  site.line.by(async ({ path }, pass) => (path.includes('rpc/rn_visit_save') ? pass() : undefined))
  await notes.fill('closed on Monday')
  await save(/^Saved/)
  await site.line.cut()
  await page.reload()
  await page.locator('#v-sheet.on').waitFor()
  expect(await notes.inputValue()).toBe('closed on Monday')
  await notes.fill('closed on Tuesday')
  await save(/not sent yet/)
  site.line.by()
  await site.line.mend()
  await toList()
  await allSent()
  expect(await site.backend.sql('select notes from rn_visits where account_id = $1', [store.id])).toEqual([
    { notes: 'closed on Tuesday' },
  ])
})

test('where the signal goes with a save, its call opens with what a colleague had saved before', async () => {
  await called('2026-10-13', { 109: [1, 2] })
  await begin(`?a=${store.id}`)
  await site.backend.sql('update rn_visit_lines set counted = 4 where account_id = $1', [store.id])
  await site.backend.sql(`update rn_visits set updated_at = updated_at + interval '1 minute' where account_id = $1`, [
    store.id,
  ])
  site.line.by(async ({ path }, pass) => (path.includes('rpc/rn_visit_save') ? pass() : undefined))
  await box('002310', 'count').fill('3')
  await save(/^Saved/)
  await quiet(page)
  await toList()
  await openStore()
  expect([await box('109', 'count').inputValue(), await box('002310', 'count').inputValue()]).toEqual(['4', '3'])
})

test.each([
  ['that went well', 'Merged 2 saved visits into one', 'msg busy'],
  ['without signal', 'No signal, so they may not be merged yet.', 'msg'],
])('a merge %s also says that what was never saved is back on its call', async (_, told, tone) => {
  await called('2026-10-12', { X1: [1, 1] })
  await called('2026-10-13', { 109: [1, 2] })
  await begin()
  const resume = (answer: string) =>
    page
      .locator('#openList [data-open]')
      .first()
      .click()
      .then(() => page.locator('#mAsk.on').getByRole('button', { name: answer }).click())
  await resume('Open the most recent')
  await box('109', 'count').fill('4')
  await page.locator('#crumbSheet .toPick').click()
  await page.getByRole('button', { name: 'Leave without saving' }).click()
  if (tone === 'msg') site.line.by(async ({ path }, pass) => (path.includes('rpc/rn_visit_merge') ? undefined : pass()))
  await resume('Merge the 2 into one')
  await settles(said).toMatch(/^Restored 1 line you typed here .* Start clean instead\. /)
  expect(await said()).toContain(told)
  expect(await page.locator('#sheetMsg').getAttribute('class')).toBe(tone)
  expect(await box('109', 'count').inputValue()).toBe('4')
})

test('what comes onto a call by merging outlives a sheet that had it open before', async () => {
  await called('2026-10-12', { 109: [7, 7] }, { notes: 'ask for Pat' })
  await called('2026-10-13', { '002310': [9, 9] }, { notes: 'closed on Monday' })
  await begin()
  const [first, second] = [page, await open(`visit.html?a=${store.id}`, page.context())]
  await second.locator('#mAsk.on').getByRole('button', { name: 'Open the most recent' }).click()
  await second.locator('#v-sheet.on').waitFor()
  await page.locator('#openList [data-open]').first().click()
  await page.locator('#mAsk.on').getByRole('button', { name: 'Merge the 2 into one' }).click()
  await settles(said).toMatch(/^Merged/)
  expect(await page.locator('#visitNotes').inputValue()).toBe('closed on Monday\nask for Pat')
  page = second
  await box('500', 'count').fill('12')
  await save(/^Saved \d/)
  expect((await stored()).map(({ part_no, ordered }) => `${part_no} ${ordered}`).sort()).toEqual([
    '002310 9',
    '109 7',
    '500 0',
  ])
  expect(await page.locator('#visitNotes').inputValue()).toBe('closed on Monday\nask for Pat')
  await first.close()
})

test('a stop where nothing was sold is closed with its reason and what the van lacked', async () => {
  const { backend } = site
  const { distributor_id } = territory
  // Part 777 is on no shelf, so it is billed at the price of the store's list.
  const product = await aRow(backend, 'rn_products', { distributor_id, part_no: '777' })
  const [list] = await backend.sql('select price_list_id from rn_account_settings where account_id = $1', [store.id])
  const price = { ...list, product_id: product.id, price: 18.2, effective_from: '2026-01-01' }
  await aRow(backend, 'rn_price_list_items', price)
  await begin(`?a=${store.id}`)
  await box('002310', 'order').fill('6')
  await page.locator('#noSaleBtn').click()
  await settles(said).toContain('This call has an order on it.')
  await box('002310', 'order').fill('-2')
  await page.locator('#noSaleBtn').click()
  await settles(() => words('#askBody')).toMatch(/^002310 × 2 is coming back/)
  await page.keyboard.press('Enter')
  await settles(() => page.locator('#sumInvoice').innerText()).toBe('Generate credit memo (1 line)')
  await page.locator('#sumBack').click()
  await box('002310', 'order').fill('6+6')
  await page.locator('#noSaleBtn').click()
  await settles(said).toMatch(/^Order of 002310 can’t be read/)
  await box('002310', 'order').fill('')
  await page.locator('#noSaleBtn').click()
  const dialog = page.locator('#mLost.on')
  await dialog.locator('#saveLost').click()
  await settles(() => words('#lostMsg')).toBe('Say why nothing was sold.')
  await dialog.locator('#lostWhy').selectOption('Store closed')
  site.line.by(refusing('rpc/rn_visit_save', 'POST', 400))
  await dialog.locator('#saveLost').click()
  await settles(() => words('#lostMsg')).toContain('out of order')
  site.line.by()
  await dialog.locator('#lostCancel').click()
  await page.locator('#visitNotes').fill('back at noon')
  await save(/^Saved \d/)
  expect(await site.backend.sql('select outcome from rn_visits where account_id = $1', [store.id])).toEqual([
    { outcome: null },
  ])
  await page.locator('#noSaleBtn').click()
  await translate(page)
  await dialog.locator('#lostWhy').selectOption('Store closed')
  await dialog.locator('#lostMore').click()
  await dialog.locator('#lostMore').click()
  for (const [i, [part, qty]] of [
    ['002310', '2'],
    ['002310', '3'],
    ['777', '1'],
  ].entries()) {
    await dialog.locator('[data-part]').nth(i).fill(part!)
    await dialog.locator('[data-qty]').nth(i).fill(qty!)
  }
  for (const leave of [() => page.keyboard.press('Escape'), () => page.goBack()]) {
    await leave()
    await settles(() => words('#rnConfirm h2')).toBe('Discard what you changed here?')
    await page.keyboard.press('Enter')
  }
  await dialog.locator('#saveLost').click()
  await settles(() => words('#pickMsg')).toBe(
    'Main St. Motors: no sale recorded and the call closed. Lost: 6 units, $124.45.',
  )
  expect(
    await site.backend.sql(
      'select status, outcome, outcome_reason, lost_qty::float, lost_unit_value::float from rn_visits v join rn_visit_lines l on l.visit_id = v.id where v.account_id = $1 order by lost_qty desc',
      [store.id],
    ),
  ).toEqual([
    { status: 'complete', outcome: 'no_sale', outcome_reason: 'Store closed', lost_qty: 5, lost_unit_value: 21.25 },
    { status: 'complete', outcome: 'no_sale', outcome_reason: 'Store closed', lost_qty: 1, lost_unit_value: 18.2 },
  ])
})

test('without signal, a stop where nothing was sold is not in progress any more', async () => {
  await called('2026-10-13', { 109: [1, null] })
  await begin()
  await page.locator('#openList [data-open]').click()
  await page.locator('#v-sheet.on').waitFor()
  await site.line.cut()
  await page.locator('#noSaleBtn').click()
  await page.locator('#lostWhy').selectOption('Store closed')
  await page.locator('#saveLost').click()
  await settles(() => words('#pickMsg')).toContain('no sale recorded and the call closed on this device')
  expect([await page.locator('#openCard').isVisible(), await words('#pickRows button')]).toEqual([
    false,
    'Start a visit',
  ])
})

test('a new visit that the address asks for begins once: counts outlast Back and a reload', async () => {
  await begin()
  await page.goto(`visit.html?t=${territory.id}&a=${store.id}&new=1`)
  await page.locator('#v-sheet.on').waitFor()
  await box('109', 'count').click()
  await page.keyboard.type('7')
  page.on('dialog', dialog => void dialog.accept())
  await page.goBack()
  await page.reload()
  await page.goto(`visit.html?a=${store.id}`)
  await page.locator('#v-sheet.on').waitFor()
  expect(await box('109', 'count').inputValue()).toBe('7')
})

test('without signal, a stop where nothing was sold leaves the count that another tab holds', async () => {
  await begin(`?a=${store.id}`)
  const second = await open(`visit.html?a=${store.id}`, page.context())
  await second.locator('#v-sheet.on').waitFor()
  await site.line.cut()
  await box('002310', 'count').fill('1')
  await save(/^Saved on this device/)
  await toList()
  page = second
  await box('500', 'count').fill('12')
  await page.locator('#noSaleBtn').click()
  await page.locator('#lostWhy').selectOption('Store closed')
  await page.locator('#saveLost').click()
  await settles(() => words('#pickMsg')).toContain('no sale recorded and the call closed on this device')
  await site.line.mend()
  await expect.poll(() => page.evaluate(() => window.rnOutbox!.count()), { timeout: 60_000 }).toBe(0)
  expect((await stored()).map(({ status, part_no, counted }) => `${status} ${part_no} ${counted}`).sort()).toEqual([
    'complete 500 12',
    'open 002310 1',
  ])
})

test('a call begun anew without signal leaves the one that is on file', async () => {
  await called('2026-10-13', { '002310': [9, 9] })
  await begin()
  await openStore()
  await toList()
  await site.line.cut()
  await openStore()
  await box('109', 'count').fill('2')
  await save(/^Saved on this device/)
  await toList()
  await page.locator('#pickRows [data-new]').click()
  await page.locator('#v-sheet.on').waitFor()
  await box('500', 'count').fill('12')
  await save(/^Saved on this device/)
  await toList()
  await site.line.mend()
  await expect.poll(() => page.evaluate(() => window.rnOutbox!.count()), { timeout: 60_000 }).toBe(0)
  expect((await stored()).map(({ part_no, counted }) => `${part_no} ${counted}`).sort()).toEqual([
    '002310 9',
    '109 2',
    '500 12',
  ])
})

const shelf = () =>
  site.backend
    .sql('select part_no, par::float, active from rn_account_products where account_id = $1 order by part_no', [
      store.id,
    ])
    .then(rows => rows.map(row => Object.values(row).join(' ')))
const allSent = () => expect.poll(() => page.evaluate(() => window.rnOutbox!.count()), { timeout: 60_000 }).toBe(0)

test('a part that was taken off the shelf or put onto it without signal can be put back before it is sent', async () => {
  await aRow(site.backend, 'rn_products', { distributor_id: territory.distributor_id, part_no: '777' })
  await begin()
  await openStore()
  await toList()
  await site.line.cut()
  await openStore()
  await row('109').locator('[data-drop]').click()
  await page.locator('#addPart').fill('777')
  await page.locator('#addBtn').click()
  await box('002310', 'count').fill('1')
  await save(/^Saved on this device/)
  await toList()
  await openStore()
  await box('002310', 'order').fill('6+6')
  for (const part of ['109', '777']) await row(part).locator('[data-drop]').click()
  expect([await row('777').count(), await box('002310', 'order').inputValue()]).toEqual([0, '6+6'])
  await box('002310', 'order').fill('5')
  await save(/^Updated the count already saved on this device/)
  await toList()
  await site.line.mend()
  await allSent()
  expect(await shelf()).toEqual(['002310 6 true', '109 3 true', '500 12 true'])
})

test('without signal two tabs that began with a blank sheet keep each other’s count', async () => {
  await begin()
  const [first, second] = [page, await open(`visit.html?a=${store.id}`, page.context())]
  await second.locator('#v-sheet.on').waitFor()
  await openStore()
  await site.line.cut()
  await box('002310', 'count').fill('1')
  await save(/^Saved on this device/)
  page = second
  for (const count of ['12', '11']) {
    await box('500', 'count').fill(count)
    await save(/^Updated the count already saved on this device/)
  }
  page = first
  await box('002310', 'count').fill('2')
  await save(/^Updated the count already saved on this device/)
  await toList()
  await site.line.mend()
  await allSent()
  expect((await stored()).map(({ part_no, counted }) => `${part_no} ${counted}`)).toEqual(['002310 2', '500 11'])
  await second.close()
})

/** The count of the part with exactly this number, which may also be the end of another one. */
const countOf = (part: string) => page.locator(`#sheetRows [data-box=count][aria-label$=" ${part}"]`)

test('without signal a part that the shelf lists in two spellings is counted under one, and later under the other', async () => {
  const { distributor_id } = territory
  await aRow(site.backend, 'rn_account_products', { distributor_id, account_id: store.id, part_no: '0109', sort: 9 })
  await begin()
  await openStore()
  await site.line.cut()
  await countOf('0109').fill('1')
  await save(/^Saved on this device/)
  await countOf('109').fill('2')
  await save(/^Updated the count already saved on this device/)
  await toList()
  await site.line.mend()
  await allSent()
  expect((await stored()).map(({ part_no, counted }) => `${part_no} ${counted}`)).toEqual(['109 2', '0109 1'])
})

test('a held call whose lines have one id, as 1.3.0 could leave it, is sent with all of them, and its signed invoice bills each once', async () => {
  const { backend, line } = site
  const { distributor_id } = territory
  await aRow(backend, 'rn_account_products', { distributor_id, account_id: store.id, part_no: '0109', sort: 9 })
  await aRow(backend, 'rn_distributor_settings', { distributor_id, document_prefix: 'VOD' })
  await aGrant(backend, distributor_id, 'fieldhand', 'invoice')
  const [van] = await backend.sql('select id from rn_stock_locations where territory_id = $1', [territory.id])
  const onVan = { location_id: van!.id, part_no: '109', qty: 9, reason: 'count' }
  await aRow(backend, 'rn_stock_moves', { distributor_id, ...onVan })
  await begin()
  await settles(() => words('#warmMsg')).toBe('1 of 1 ready for no signal')
  await line.cut()
  await openStore()
  for (const [i, part] of ['109', '0109'].entries())
    await page.locator(`#sheetRows [data-box=order][aria-label$=" ${part}"]`).fill(String(i + 1))
  await page.locator('#toSummary').click()
  await page.locator('#sumInvoice').click()
  await signOnPaper(page)
  await page.evaluate(async () => {
    for (const job of await window.rnOutbox!.all()) {
      const lines = job.kind === 'invoice' ? job.payload.docs![0]!.lines : job.payload.rows
      const { id, visit_line_id } = lines[0] as { id: string; visit_line_id?: string }
      for (const one of lines) Object.assign(one, { id, ...(visit_line_id && { visit_line_id }) })
      await window.rnOutbox!.update(job)
    }
  })
  await page.locator('#heldBack').click()
  await toList()
  const billed = () =>
    backend.sql(
      `select received_by, l.part_no, l.qty::float, v.part_no as of, v.ordered::float from rn_invoices i join rn_invoice_lines l on l.invoice_id = i.id
      left join rn_visit_lines v on v.id = l.visit_line_id where i.account_id = $1 order by l.sort`,
      [store.id],
    )
  const signed = [
    { received_by: 'Pat', part_no: '109', qty: 1, of: '109', ordered: 1 },
    { received_by: 'Pat', part_no: '0109', qty: 2, of: '0109', ordered: 2 },
  ]
  // The answer is lost, so the invoice is sent twice.
  line.by(losing('rpc/rn_paper_land'))
  await line.mend()
  await settles(billed).toEqual(signed)
  line.by()
  await allSent()
  expect(await billed()).toEqual(signed)
})

test('without signal two tabs that know a part by two spellings, because it was respelled, count it on one line', async () => {
  await begin()
  await openStore()
  const first = page
  await site.backend.sql(`update rn_account_products set part_no = '0109' where part_no = '109' and account_id = $1`, [
    store.id,
  ])
  const second = await open(`visit.html?a=${store.id}`, first.context())
  await second.locator('#v-sheet.on').waitFor()
  await site.line.cut()
  await countOf('109').fill('1')
  await save(/^Saved on this device/)
  page = second
  for (const count of ['2', '3']) {
    await countOf('0109').fill(count)
    await save(/^Updated the count already saved on this device/)
  }
  await toList()
  await site.line.mend()
  await allSent()
  expect((await stored()).map(({ part_no, counted }) => `${part_no} ${counted}`)).toEqual(['109 3'])
  await first.close()
})

test('without signal two tabs that save in the same moment keep each other’s count', async () => {
  await called('2026-10-13', { '002310': [9, 9] })
  await begin()
  const [first, second] = [page, await open(`visit.html?a=${store.id}`, page.context())]
  await second.locator('#v-sheet.on').waitFor()
  await openStore()
  await site.line.cut()
  await box('109', 'count').fill('2')
  await save(/^Saved on this device/)
  // Slows the first tab between reading the held call and writing it, so that the second tab saves in between.
  await page.evaluate(() => {
    const outbox = window.rnOutbox!
    const itself = { ...outbox }
    outbox.update = async job => {
      await new Promise(done => setTimeout(done, 500))
      return itself.update(job)
    }
  })
  await box('109', 'count').fill('3')
  await page.locator('#saveVisit').click()
  page = second
  await box('500', 'count').fill('12')
  await save(/^Updated the count already saved on this device/)
  page = first
  await settles(said).toMatch(/^Updated the count already saved on this device/)
  await toList()
  await site.line.mend()
  await allSent()
  expect((await stored()).map(({ part_no, counted }) => `${part_no} ${counted}`)).toEqual([
    '002310 9',
    '109 3',
    '500 12',
  ])
  await second.close()
})

test('without signal a tab whose call was discarded in another one leaves the call that was begun there since', async () => {
  await begin()
  await openStore()
  await toList()
  await site.line.cut()
  await openStore()
  await box('002310', 'count').fill('1')
  await save(/^Saved on this device/)
  const [first, second] = [page, await open('visit.html', page.context())]
  await second.locator('#heldList [data-discard]').click()
  await second.locator('#rnConfYes').click()
  await second.locator('#heldCard').waitFor({ state: 'hidden' })
  page = await open(`visit.html?a=${store.id}`, first.context())
  await box('002310', 'count').fill('5')
  await save(/^Saved on this device/)
  page = first
  for (const [count, says] of [
    ['2', /^Saved on this device/],
    ['3', /^Updated the count already saved on this device/],
  ] as const) {
    await box('002310', 'count').fill(count)
    await save(says)
  }
  await toList()
  await site.line.mend()
  await allSent()
  expect((await stored()).map(({ part_no, counted }) => `${part_no} ${counted}`).sort()).toEqual([
    '002310 3',
    '002310 5',
  ])
})

test('a stock level that another tab has discarded, and this one shows, goes with its next save', async () => {
  await begin()
  await openStore()
  await toList()
  await site.line.cut()
  await openStore()
  await box('002310', 'par').fill('8')
  await save(/^Saved on this device/)
  const first = page
  await toList()
  page = await open(`visit.html?a=${store.id}`, first.context())
  await page.locator('#v-sheet.on').waitFor()
  await first.locator('#heldList [data-discard]').click()
  await first.locator('#rnConfYes').click()
  await first.locator('#heldCard').waitFor({ state: 'hidden' })
  expect(await box('002310', 'par').inputValue()).toBe('8')
  await box('109', 'count').fill('1')
  await save(/^Saved on this device/)
  await toList()
  await site.line.mend()
  await allSent()
  expect(await shelf()).toEqual(['002310 8 true', '109 3 true', '500 12 true'])
})

test('a call begun anew without signal replaces the one held for that day, but not what that one changed of the shelf', async () => {
  await called('2026-10-12', { 500: [9, 9] })
  await begin()
  await openStore()
  await toList()
  await site.line.cut()
  for (const [part, says] of [
    ['002310', /^Saved on this device/],
    ['500', /^Updated the count already saved on this device/],
  ] as const) {
    await page.locator('#pickRows button').click()
    const question = page.locator('#mAsk', { hasText: "a new visit takes the place of today's" })
    if (part === '500') await question.getByText('Start a new visit alongside').click()
    await page.locator('#v-sheet.on').waitFor()
    await box(part, 'count').fill('1')
    if (part === '002310') await box(part, 'par').fill('8')
    await save(says)
    await toList()
  }
  await site.line.mend()
  await allSent()
  expect((await stored()).map(({ part_no, counted }) => `${part_no} ${counted}`)).toEqual(['500 9', '500 1'])
  expect(await shelf()).toEqual(['002310 8 true', '109 3 true', '500 12 true'])
})

test('Start clean on a count that is only on this device first asks, because the new one would replace that count', async () => {
  await begin()
  await openStore()
  await toList()
  await site.line.cut()
  await openStore()
  await box('002310', 'count').fill('1')
  await save(/^Saved on this device/)
  await box('500', 'count').fill('2')
  await page.clock.runFor(1000)
  await page.goBack()
  await page.locator('#v-pick.on').waitFor()
  await openStore()
  await settles(said).toMatch(/^Restored 1 line/)
  const startClean = async () => {
    await page.locator('#sheetMsg a', { hasText: 'Start clean instead' }).click()
    await page.locator('#rnConfYes').click()
  }
  const question = page.locator('#mAsk', { hasText: "a new visit takes the place of today's" })
  await startClean()
  await question.getByText('Go back').click()
  await settles(() => box('500', 'count').isEditable()).toBe(true)
  expect([await box('500', 'count').inputValue(), await said()]).toEqual([
    '2',
    expect.stringMatching(/^Restored 1 line/),
  ])
  await startClean()
  await question.getByText('Open the most').click()
  await settles(() => box('500', 'count').inputValue()).toBe('')
  await box('109', 'count').fill('3')
  await save(/^Updated the count already saved on this device/)
  await toList()
  await site.line.mend()
  await allSent()
  expect((await stored()).map(({ part_no, counted }) => `${part_no} ${counted}`)).toEqual(['002310 1', '109 3'])
})

test('on a device’s first page a reading that fails turns nobody away, and the page comes later by itself', async () => {
  for (const [table, unread] of [
    ['profiles', 'who you are'],
    ['territories', 'the territories'],
  ]) {
    site.line.by(refusing(table!, 'GET'))
    page = await open('visit.html', { who: rep })
    await settles(() => words('#noAccess')).toContain(`Could not read ${unread}: `)
    site.line.by()
    // When the signal is back, the page reads again what it has shown. It has shown nothing yet, and must still open.
    await page.evaluate(() => dispatchEvent(new Event('rn-data-again')))
    await page.locator('#v-pick.on').waitFor()
  }
})
