// An invoice that was made without signal is in the database, but the tablet got no answer. Something happens to it there, and then the store signs
// on the tablet.
import { randomUUID } from 'node:crypto'
import type { BrowserContext, Page } from 'playwright-core'
import { beforeEach, expect, test } from 'vitest'
import type { Login } from '../backend/kit.ts'
import { aGrant, aRow, type Row } from '../backend/make.ts'
import { frame, words as wordsOn } from './frame.ts'
import { loginOf, settles } from './kit.ts'
import { losing } from './line.ts'
import { aRoute } from './route.ts'

const { site, device, open } = frame()

let distributor_id: string
let territory: Row
let store: Row
let mate: Login
let tablet: BrowserContext
let page: Page
const words = (selector: string) => wordsOn(page, selector)
const heldHere = () => page.evaluate(() => window.rnOutbox!.count())

const papers = async () =>
  (
    await site.backend.sql(
      `select concat_ws(' ', i.status, (select string_agg(trim_scale(qty) || '×' || part_no, ',') from rn_invoice_lines where invoice_id = i.id),
         case when signed_at is not null then received_by end,
         (select string_agg(trim_scale(amount)::text, ', ' order by created_at) from rn_payments where invoice_id = i.id)) as said
       from rn_invoices i where account_id = $1 order by created_at`,
      [store.id],
    )
  ).map(({ said }) => said)

beforeEach(async () => {
  const { backend, line } = site
  const route = await aRoute(backend, [{ part_no: 'A', price: 22.5 }], { terms: 'COD' })
  ;({ distributor_id, territory, store } = route)
  mate = await backend.login({ role: 'fieldhand', distributor_id, territory_id: territory.id, name: 'Moe' })
  await aRow(backend, 'rn_distributor_settings', { distributor_id, document_prefix: 'VOD' })
  await aGrant(backend, distributor_id, 'fieldhand', 'invoice')
  const count = { location_id: route.van.id, part_no: 'A', reason: 'count', qty: 90, counted: 90, expected: 0 }
  await aRow(backend, 'rn_stock_moves', { distributor_id, ...count })

  tablet = await device({ who: route.rep })
  page = await open(`visit.html?t=${territory.id}`, tablet)
  await settles(() => words('#warmMsg')).toBe('1 of 1 ready for no signal')
  await tablet.setOffline(true)
  await page.locator('#pickRows tr.click').click()
  await page.locator('#sheetRows [data-box=order]').fill('2')
  await page.locator('#toSummary').click()
  await page.locator('#sumInvoice').click()
  await page.locator('#v-held.on').waitFor()
  line.by(losing('rpc/rn_paper_land'))
  await tablet.setOffline(false)
  await page.locator('#heldSendNow').click()
  await settles(() => words('#heldDocMsg')).toBe('Still no signal — they are safe here.')
  await tablet.setOffline(true)
  line.by()
  expect(await papers()).toEqual(['draft 2×A'])
})

/** A colleague opens the call and orders more. */
async function moreIsOrdered(): Promise<Page> {
  const theirs = await open(`visit.html?t=${territory.id}&a=${store.id}`, { who: mate })
  await theirs.locator('#sheetRows [data-box=order]').fill('30')
  await theirs.locator('#saveVisit').click()
  await settles(() => wordsOn(theirs, '#sheetMsg')).toMatch(/^Saved \d/)
  return theirs
}

async function moreIsSigned(): Promise<void> {
  const theirs = await moreIsOrdered()
  await theirs.locator('#toSummary').click()
  await theirs.locator('#sumInvoice').click()
  await theirs.locator('#signDoc').click()
  await settles(() => theirs.locator('#payAmount').inputValue()).toBe('675.00')
  await theirs.locator('#signBy').fill('Pat')
  await theirs.locator('#signPaper').click()
  await settles(() => wordsOn(theirs, '#docMsg')).toMatch(/Submit commits it\./)
  await theirs.locator('#issueDoc').click()
  await settles(papers).toEqual(['signed 30×A Pat 675'])
}

/** The store signs on the tablet, and pays what that shows; then there is signal. */
async function signsHere(): Promise<void> {
  await page.locator('#heldDocs [data-act=sign]').click()
  await settles(() => page.locator('#hsAmount').inputValue()).toBe('45.00')
  await page.locator('#hsBy').fill('Quinn')
  await page.locator('#hsPaper').click()
  await page.locator('#heldDocs [data-act=submit]').click()
  await page.locator('#rnConfYes').click()
  await settles(() => words('#heldDocMsg')).toMatch(/^Submitted on this device/)
  await page.locator('#crumbHeld .toSheet').click()
  await page.locator('#crumbSheet .toPick').click()
  await tablet.setOffline(false)
}

test('signed and paid for with a colleague, too: each signature has its own lines and money, and whoever sent it reads of both', async () => {
  await moreIsSigned()
  await signsHere()
  await settles(heldHere).toBe(0)
  expect(await papers()).toEqual(['signed 30×A Pat 675', 'signed 2×A Quinn 45'])
  await settles(() => words('#fixedList')).toMatch(
    /invoice VOD-000001 \(signed\) .* A × 30\..* invoice VOD-000002 \(signed\) .* A × 2\./,
  )
})

test('a colleague orders more, and nobody signs there: the invoice says what the store has signed for here', async () => {
  await moreIsOrdered()
  await signsHere()
  await settles(heldHere).toBe(0)
  expect(await papers()).toEqual(['signed 2×A Quinn 45'])
})

test('the warehouse has pulled one of two for a driver, and the store has both from the van', async () => {
  const { backend } = site
  const keeper = await backend.login({ role: 'warehouse_manager', distributor_id })
  await backend.sql(`update rn_invoices set status = 'ordered', pulled_by = $2 where account_id = $1`, [
    store.id,
    keeper.id,
  ])
  await backend.sql('update rn_invoice_lines set qty = 1, qty_asked = 2 where distributor_id = $1', [distributor_id])
  await signsHere()
  await settles(heldHere).toBe(0)
  expect(await papers()).toEqual(['ordered 1×A', 'signed 2×A Quinn 45'])
})

test('the office has cleared the signature where that had landed: it stays off, and the rep reads so', async () => {
  await moreIsSigned()
  site.line.by(losing('rpc/rn_paper_land'))
  await signsHere()
  const both = ['signed 30×A Pat 675', 'signed 2×A Quinn 45']
  await settles(papers).toEqual(both)
  await site.backend.sql(`update rn_invoices set signed_on_paper = false where received_by = 'Quinn'`)
  const cleared = await papers()
  site.line.by()
  await settles(async () => {
    // The page may be sending the held work by itself at this very moment.
    const send = page.locator('#sendHeld')
    if (await send.isVisible()) await send.click({ timeout: 1000 }).catch(() => {})
    return heldHere()
  }).toBe(0)
  await settles(() => words('#fixedList')).toMatch(/signature on the invoice VOD-000002 .* was cleared/)
  expect(await papers()).toEqual(cleared)
})

test('a colleague has it signed and paid for, and then sends what the tablet holds: their money stays', async () => {
  const [paper] = await site.backend.sql('select id from rn_invoices where account_id = $1', [store.id])
  const { data } = await mate.client.rpc('rn_paper', { p_id: paper!.id }, { get: true })
  const signed_at = new Date().toISOString()
  await mate.client
    .rpc('rn_sign', {
      p_docs: [{ id: paper!.id, mark: (data as Row).mark }],
      p_ink: { ink_id: randomUUID(), signed_on_paper: true, signed_at, received_by: 'Pat' },
      p_payment: { id: randomUUID(), method: 'check', amount: 45, received_on: signed_at, week_ending: signed_at },
    })
    .throwOnError()
  expect(await papers()).toEqual(['draft 2×A Pat 45'])

  await page.locator('#heldDocs [data-act=sign]').click()
  await page.locator('#hsAmount').fill('')
  await page.locator('#hsBy').fill('Quinn')
  await page.locator('#hsPaper').click()
  await settles(() => words('#heldDocMsg')).toMatch(/Submit commits it/)
  await page.evaluate(login => {
    for (const [key, value] of Object.entries(login)) localStorage.setItem(key, value)
  }, loginOf(mate))
  await tablet.setOffline(false)
  await page.goto(`visit.html?t=${territory.id}`)
  await settles(heldHere).toBe(0)
  expect(await papers()).toEqual(['draft 2×A Quinn 45'])
})
