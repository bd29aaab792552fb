// A sale without signal on a tablet whose clock is wrong. The van was counted while there still was signal.
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { rnPayWeek } from '../../public/session/dates/dates.ts'
import { aGrant, aRow, type Row } from '../backend/make.ts'
import { frame, words as wordsOn } from './frame.ts'
import { signOnPaper } from './held.ts'
import { quiet, settles } from './kit.ts'
import { aRoute } from './route.ts'

const { site, device } = frame()

let distributor_id: string
let van: Row
let store: Row
let page: Page
/** When the test began: midnight may pass before it ends. */
let begun: Date
const words = (selector: string) => wordsOn(page, selector)
const heldHere = () => page.evaluate(() => window.rnOutbox!.count())

const day = 86_400_000
const inDenver = { timeZone: 'America/Denver', hour: '2-digit', minute: '2-digit' } as const
/** Added to the real time, this gives a clock that began anew in 1970 when the battery ran empty, an hour ago. */
const in1970 = 3_600_000 - Date.now()

test.each([
  { clock: 'ten minutes behind', wrong: -600_000 },
  { clock: 'a day behind', wrong: -day },
  { clock: 'in 1970', wrong: in1970 },
  { clock: 'a day ahead', wrong: day, dark: 2 },
  { clock: 'in 1970 for days', wrong: in1970, dark: 3, asks: true },
  { clock: 'in 1970 for days, and then right again', wrong: in1970, dark: 3, asks: 'time', mends: true },
  { clock: 'in 1970 for hours, and then right again', wrong: in1970, dark: 0.2, asks: 'time', mends: true },
  { clock: 'a year ahead for days', wrong: 365 * day, dark: 3 },
  { clock: 'in 1970 until the handover', wrong: in1970, dark: 3, asks: 'time', mends: 'between' },
  { clock: 'a year ahead until the store signs', wrong: 365 * day, mends: 'early' },
])('a sale is on its day, and off the van, though the clock was $clock', async ({ wrong, dark, asks, mends }) => {
  await readyInTheDark()
  await setClock(wrong, dark)
  // Somebody else has counted the van an hour ago.
  const occurred_at = new Date(Date.now() - 3_600_000).toISOString()
  if (dark) await countVan({ qty: 0, counted: 10, expected: 10, occurred_at })
  await makeInvoice()
  await settles(() => page.evaluate(async () => (await window.rnOutbox!.summary()).unsigned)).toBe(1)
  await settles(() => words('#rnOffline')).toContain('oldest just now')
  if (mends === 'early') await setClock(0)
  await signHere(mends === 'between')
  if (mends) await setClock(0)
  await site.line.mend()
  if (asks) {
    await settles(() => words('#heldList')).toMatch(/Press Send and say (which day it was|when the store signed)\./)
    await page.locator('#sendHeld').click()
    const answer = page.locator('#mAsk').getByText('Today,')
    if (asks === 'time') {
      await answer.click()
      await page.locator('#askTime').fill(new Date().toLocaleTimeString('en-GB', inDenver))
    }
    await answer.click()
  }
  await settles(heldHere).toBe(0)
  await expectSoldNow()
})

test('a clock that has begun in 1970, and is right again once the signal has gone, is believed', async () => {
  await readyInTheDark(in1970)
  await setClock(0)
  await makeInvoice()
  // The device's year: where this test runs, the next one may have begun.
  const year = new Date().toLocaleDateString('en-US', { timeZone: 'America/Denver', year: 'numeric' })
  expect(await words('#heldDocs .paper')).toMatch(new RegExp(`/${year}\\b`))
  await signHere()
  await site.line.mend()
  await settles(heldHere).toBe(0)
  await expectSoldNow()
})

test('what was signed for after its call had gone is on its day, and off a van that was counted before', async () => {
  await readyInTheDark()
  await makeInvoice()
  await toList()
  await site.line.mend()
  await settles(heldHere).toBe(1)
  await quiet(page)
  await site.line.cut()
  await setClock(in1970, 3)
  const occurred_at = new Date(Date.now() - day).toISOString()
  await countVan({ qty: 0, counted: 10, expected: 10, occurred_at })
  await page.locator('#pickRows tr.click').click()
  await page.locator('#heldDocsLine a').click()
  await signHere()
  await settles(() => words('#rnOffline')).toContain('when the signal returns')
  await site.line.mend()
  await settles(heldHere).toBe(0)
  await expectSoldNow()
})

test('nobody signs before the call was made, though the clock stood in the days before it', async () => {
  await readyInTheDark()
  await setClock(in1970, 7)
  await makeInvoice()
  await setClock(in1970 + 3 * day)
  await signHere()
  await site.line.mend()
  await settles(() => words('#heldList')).toContain('Press Send and say which day it was.')
  await page.locator('#sendHeld').click()
  // This button says that the call was made three days ago.
  await page.locator('#askBtns button').nth(1).click()
  await settles(heldHere).toBe(0)
  expect(
    await site.backend.sql(
      `select (signed_at at time zone 'America/Denver')::date >= v.visit_date as is_after
      from rn_visits v join rn_invoices i on i.visit_id = v.id where v.account_id = $1`,
      [store.id],
    ),
  ).toEqual([{ is_after: true }])
})

test('what is called ready was read, also by a tablet whose clock begins in 1970', async () => {
  await readyInTheDark(in1970)
  await page.locator('#pickRows tr.click').click()
  await page.locator('#sheetRows [data-box=order]').waitFor()
})

test('what was ready is so after a start in 1970, too', async () => {
  await readyInTheDark()
  await setClock(in1970)
  await page.reload()
  await settles(() => words('#warmMsg')).toBe('1 of 1 ready for no signal')
})

const countVan = (count: Row) =>
  aRow(site.backend, 'rn_stock_moves', { distributor_id, location_id: van.id, part_no: 'A', reason: 'count', ...count })

/** Opens the list, waits until it is ready for work without signal, and cuts the signal. */
async function readyInTheDark(wrong = 0): Promise<void> {
  const { backend, line } = site
  begun = new Date()
  const route = await aRoute(backend, [{ part_no: 'A', price: 20 }], { terms: 'COD' })
  ;({ distributor_id, van, store } = route)
  await aRow(backend, 'rn_distributor_settings', { distributor_id, document_prefix: 'VOD' })
  await aGrant(backend, distributor_id, 'fieldhand', 'invoice')
  await countVan({ qty: 10, counted: 10, expected: 0, occurred_at: new Date(Date.now() - 2 * day).toISOString() })
  const tablet = await device({ who: route.rep, isWrong: true })
  await tablet.clock.install({ time: Date.now() + wrong })
  page = await tablet.newPage()
  await page.goto(`visit.html?t=${route.territory.id}`)
  await settles(() => words('#warmMsg')).toBe('1 of 1 ready for no signal')
  await line.cut()
}

/** Sets the device's clock wrong by so many milliseconds, as if the last answer had come `dark` days ago. */
async function setClock(wrong: number, dark = 0): Promise<void> {
  await page.evaluate(ms => {
    const clock = JSON.parse(localStorage.getItem('rn.clock')!) as { heard: number }
    localStorage.setItem('rn.clock', JSON.stringify({ ...clock, heard: clock.heard - ms }))
  }, dark * day)
  await page.clock.setSystemTime(Date.now() + wrong)
}

async function makeInvoice(): Promise<void> {
  await page.locator('#pickRows tr.click').click()
  await page.locator('#v-sheet.on').waitFor()
  await page.locator('#sheetRows [data-box=order]').fill('2')
  await page.locator('#toSummary').click()
  await page.locator('#sumInvoice').click()
  await page.locator('#v-held.on').waitFor()
}

async function signHere(isMended = false): Promise<void> {
  await signOnPaper(page)
  if (isMended) await setClock(0)
  await page.locator('#heldDocs [data-act=submit]').click()
  await page.locator('#rnConfYes').click()
  await settles(() => words('#heldDocMsg')).toMatch(/^Submitted on this device/)
  await toList()
}

async function toList(): Promise<void> {
  await page.locator('#crumbHeld .toSheet').click()
  await page.locator('#crumbSheet .toPick').click()
}

/** Expects the sale to be dated now. A device whose clock was set back counts on from its last answer, and may be up to a second ahead. */
async function expectSoldNow(): Promise<void> {
  const days = [begun, new Date()].map(at => at.toLocaleDateString('sv', { timeZone: 'America/Denver' }))
  expect(
    await site.backend.sql(
      `select array[v.visit_date, i.doc_date, p.received_on]::text[] as days, array[v.week_ending, i.week_ending, p.week_ending]::text[] as weeks,
        signed_at between $3::timestamptz - interval '1 minute' and now() + interval '1 second' as is_signed_now,
        (select sum(qty)::float from rn_stock_moves where location_id = $2) as left
      from rn_visits v join rn_invoices i on i.visit_id = v.id join rn_payments p on p.invoice_id = i.id where v.account_id = $1`,
      [store.id, van.id, begun],
    ),
  ).toEqual([
    {
      days: Array(3).fill(expect.toBeOneOf(days)),
      weeks: Array(3).fill(expect.toBeOneOf(days.map(rnPayWeek))),
      is_signed_now: true,
      left: 8,
    },
  ])
}
