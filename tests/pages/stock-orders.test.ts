// A stock order arrives: 24 of P, of which a store waits for 10, and 6 of Q. The van holds 7 of P already. It is Monday.
import type { Page } from 'playwright-core'
import { beforeEach, expect, test } from 'vitest'
import type { Login } from '../backend/kit.ts'
import { aDistributor, aGrant, aRow, aStore, aTerritory, aVan, type Row } from '../backend/make.ts'
import { frame, words } from './frame.ts'
import { drop, quiet, settles } from './kit.ts'
import { gate, holding } from './line.ts'

const { site, open } = frame()

let distributor_id: string
let warehouse: Row
let van: Row
let store: Row
let pia: Login
let vic: Login
let admin: Login

beforeEach(async () => {
  const { backend } = site
  distributor_id = (await aDistributor(backend)).id
  const territory = await aTerritory(backend, distributor_id, { name: '12' })
  van = await aVan(backend, territory)
  warehouse = await aRow(backend, 'rn_stock_locations', { distributor_id, kind: 'warehouse', name: 'Main warehouse' })
  store = await aStore(backend, territory, { name: 'Main St. Motors' })
  await aGrant(backend, distributor_id, 'warehouse_manager', 'pull_bulk', 'verify', 'build_stock_order')
  for (const [part_no, bill_no] of [
    ['P', '0055'],
    ['Q', null],
  ]) {
    await aRow(backend, 'rn_products', {
      distributor_id,
      part_no,
      bill_no,
      description: `Part ${part_no}`,
      case_qty: 12,
    })
  }
  await aRow(backend, 'rn_stock_moves', { distributor_id, location_id: van.id, part_no: 'P', qty: 7, reason: 'count' })
  pia = await backend.login({ role: 'warehouse_manager', distributor_id, name: 'Pia' })
  vic = await backend.login({ role: 'warehouse_manager', distributor_id, name: 'Vic' })
  admin = await backend.login({ role: 'distributor_admin', distributor_id, territory_id: territory.id })
})

const shows = (page: Page, view: string) => page.locator(`#v-${view}.on`).waitFor()
const box = (page: Page, i: number) => page.locator('#countRows input').nth(i)
const onHand = async (place: Row) =>
  Object.fromEntries(
    (
      await site.backend.sql(
        'select part_no, sum(qty)::float as n from rn_stock_moves where location_id = $1 group by 1 order by 1',
        [place.id],
      )
    ).map(({ part_no, n }) => [part_no, n]),
  )

async function place(...lines: [part_no: string, qty: number][]): Promise<string> {
  const special = await aRow(site.backend, 'rn_special_orders', {
    distributor_id,
    account_id: store.id,
    part_no: 'P',
    qty: 10,
    requested_by: admin.id,
    approved_at: '2026-09-27',
  })
  const { data } = await pia.client
    .rpc('rn_stock_order_place', {
      p_notes: 'Placed 9/28/2026 at Normal padding',
      p_lines: lines.map(([part_no, qty]) => ({ part_no, qty })),
      p_specials: [special.id],
    })
    .throwOnError()
  await site.backend.sql(`update rn_stock_docs set created_at = '2026-09-28 09:00-06' where id = $1`, [data])
  return data
}

const received = 'Received 1 line, 24 units. 1 special order put on a load ticket: 10 × P for Main St. Motors.'

const look = (who: Login) => open(`stock.html?w=${warehouse.id}`, { who, now: '2026-09-28T09:00' })

async function unpack(page: Page): Promise<void> {
  await page.locator('#ordersWait button').click()
  await shows(page, 'count')
}

async function post(page: Page): Promise<void> {
  await page.locator('#countPost').click()
  await page.locator('#rnConfYes').click()
}

test('an order is received once, and what a store waits for is carried on to it', async () => {
  await place(['P', 24])
  const page = await look(pia)
  const other = await open(`stock.html?w=${warehouse.id}`, page.context())
  for (const tab of [page, other]) {
    await settles(() => words(tab, '#ordersWait .words')).toBe(
      'Placed 9/28/2026 · 1 line, 24 units · 1 special order riding on it · Placed 9/28/2026 at Normal padding',
    )
  }
  await unpack(page)
  expect(await words(page, '#crumbCount')).toBe('Home › Main warehouse › Receive the stock order')
  expect(await words(page, '#countRows tr')).toBe('0055 Part P 24')
  expect([await box(page, 0).inputValue(), await words(page, '#v-count .figures')]).toEqual([
    '24',
    '1 line 24 units arrived',
  ])
  expect(await page.locator('#addStrip').isVisible()).toBe(false)
  await page.locator('#countPost').click()
  expect(await words(page, '#rnConfirmText')).toBe(
    '1 of 1 line arrived, 24 units onto Main warehouse. The order is then received and cannot be received again.',
  )
  await page.locator('#rnConfYes').click()
  await shows(page, 'hand')
  expect(await words(page, '#stockMsg')).toBe(received)
  expect([await words(page, '#hUnits'), await page.locator('#ordersWait').isVisible()]).toEqual(['24', false])

  await other.locator('#ordersWait button').click()
  await settles(() => words(other, '#stockMsg')).toBe('That order has already been received.')
  expect([await words(other, '#hUnits'), await other.locator('#ordersWait').isVisible()]).toEqual(['24', false])
  // An ordinary count has its own sheet again.
  await other.locator('#countBtn').click()
  await other.locator('#addStrip').waitFor()

  const { data: ticket } = await admin.client
    .from('rn_stock_docs')
    .select('id, rn_stock_doc_lines(count)')
    .eq('kind', 'load')
    .single()
    .throwOnError()
  const line = await vic.client
    .from('rn_stock_doc_lines')
    .update({ qty_received: 10 })
    .eq('stock_doc_id', ticket.id)
    .select('part_no, qty_requested, note')
  expect(line.data).toEqual([{ part_no: 'P', qty_requested: 10, note: 'Special order for Main St. Motors' }])
  await pia.client.from('rn_stock_docs').update({ pulled_by: pia.id }).eq('id', ticket.id).throwOnError()
  await vic.client.from('rn_stock_docs').update({ verified_by: vic.id }).eq('id', ticket.id).throwOnError()
  expect([await onHand(warehouse), await onHand(van)]).toEqual([{ P: 14 }, { P: 17 }])
  expect((await admin.client.from('rn_visits').select('status').eq('account_id', store.id)).data).toEqual([
    { status: 'open' },
  ])
})

test.each(['another order', 'a count'])(
  'an order opens though %s was asked for before it, and comes first',
  async what => {
    const [another, order] = [await place(['P', 24]), await place(['Q', 6])]
    const page = await look(pia)
    const button = page.locator(`#ordersWait [value="${order}"]`)
    await button.waitFor()
    const [first, last] = [gate(), gate()]
    site.line.by(async ({ path }, pass) => {
      await (path.includes(order) ? last : first).opened
      return pass()
    })
    await page.locator(what === 'a count' ? '#countBtn' : `#ordersWait [value="${another}"]`).click()
    await button.click()
    first.open()
    await quiet(page, () => 2)
    last.open()
    await shows(page, 'count')
    expect([await words(page, '#countTitle'), await words(page, '#countRows')]).toEqual([
      'Receive the stock order',
      'Q Part Q 6',
    ])
  },
)

test('what came up short is named, a figure below none is refused, and of two people one receives', async () => {
  await place(['P', 24], ['Q', 6])
  const [page, late] = await Promise.all([look(pia), look(vic)])
  await Promise.all([unpack(page), unpack(late)])
  await box(page, 0).fill('9')
  await box(page, 1).fill('-1')
  expect(await page.locator('#countRows .diff').allInnerTexts()).toEqual(['15 short', '7 short'])
  await post(page)
  await settles(() => words(page, '#countMsg')).toBe('Failed: These figures do not fit the order.')
  expect([await box(page, 0).inputValue(), await onHand(warehouse)]).toEqual(['9', {}])
  await box(page, 1).fill('7')
  expect(await page.locator('#countRows .diff').allInnerTexts()).toEqual(['15 short', '+1 over'])
  await box(page, 1).fill('')
  await page.locator('#countPost').click()
  expect(await page.locator('#rnConfirmText p').first().innerText()).toBe(
    '1 of 2 lines arrived, 9 units onto Main warehouse.\n2 lines short of what was asked: 0055, Q.',
  )
  const way = gate()
  site.line.by(holding(way))
  await page.locator('#rnConfYes').click()
  await settles(() => words(page, '#countMsg')).toBe('Posting…')
  await page.keyboard.type('5')
  await page.locator('#countPost').click({ force: true, noWaitAfter: true })
  expect(await box(page, 0).inputValue()).toBe('9')
  way.open()
  await shows(page, 'hand')
  expect(await words(page, '#stockMsg')).toBe(
    'Received 1 line, 9 units. Not loaded: 10 × P for Main St. Motors — only 9 of it are there.',
  )

  await post(late)
  await settles(() => words(late, '#countMsg')).toBe('Failed: That order has already been received.')
  expect(await onHand(warehouse)).toEqual({ P: 9 })
})

test('the browser loses the answer and sends the receipt once more by itself: it stands', async () => {
  await place(['P', 24])
  const page = await look(pia)
  await unpack(page)
  site.line.by(async (call, pass) => {
    if (call.method === 'POST' && call.path.includes('rpc/rn_stock_order_receive')) await pass()
    return pass()
  })
  await post(page)
  await shows(page, 'hand')
  expect([await words(page, '#stockMsg'), await onHand(warehouse)]).toEqual([received, { P: 24 }])
})

test.each(['post', 'leave', 'reload'])(
  'the signal goes with the answer, and then somebody chooses to %s',
  async next => {
    await place(['P', 24])
    const page = await look(pia)
    await unpack(page)
    let isGone = false
    site.line.by(async ({ method, path }, pass) => {
      if (isGone) return undefined
      isGone = method === 'POST' && path.includes('rn_stock_order_receive')
      const reply = await pass()
      return isGone ? undefined : reply
    })
    await post(page)
    await settles(() => words(page, '#countMsg')).toMatch(/^No answer, so it may or may not have gone through/)
    await box(page, 0).fill('20')
    if (next === 'leave') {
      await page.locator('#countCancel').click()
      expect(await words(page, '#countAskTitle')).toBe('Post this receipt before you leave?')
      await page.locator('#countAsk [value=leave]').click()
      await shows(page, 'hand')
    }
    site.line.by()
    if (next === 'post') await post(page)
    if (next === 'reload') {
      page.on('dialog', dialog => void dialog.accept())
      await page.reload()
    }
    await settles(() => words(page, '#stockMsg')).toBe(
      received +
        (next === 'post' ? ' It was already received earlier. What you changed after that was not saved.' : ''),
    )
    expect([
      await words(page, '#hUnits'),
      await page.locator('#ordersWait').isVisible(),
      await onHand(warehouse),
    ]).toEqual(['24', false, { P: 24 }])
  },
)

test('an order that is being unpacked comes back when an iPad has dropped the page, until it is received', async () => {
  await place(['P', 24], ['Q', 6])
  const page = await look(pia)
  await unpack(page)
  await box(page, 1).fill('5')
  await drop(page)
  await settles(() => words(page, '#countMsg')).toMatch(/^What you typed here before is back\./)
  expect([await words(page, '#countTitle'), await box(page, 0).inputValue(), await box(page, 1).inputValue()]).toEqual([
    'Receive the stock order',
    '24',
    '5',
  ])
  const [posted, heard] = [gate(), gate()]
  site.line.by(async (call, pass) => {
    const reply = await pass()
    if (call.method !== 'POST' || !call.path.includes('rn_stock_order_receive')) return reply
    posted.open()
    await heard.opened
    return undefined
  })
  await post(page)
  await posted.opened
  site.line.by()
  await drop(page)
  heard.open()
  await settles(() => words(page, '#stockMsg')).toMatch(/^Received 2 lines, 29 units\./)
  await shows(page, 'hand')
  expect(await onHand(warehouse)).toEqual({ P: 24, Q: 5 })
})

test('an order that a colleague has received meanwhile doesn’t come back to be unpacked', async () => {
  await place(['P', 24])
  const [page, other] = [await look(pia), await look(vic)]
  for (const one of [page, other]) await unpack(one)
  await post(other)
  await shows(other, 'hand')
  await drop(page)
  await settles(() => words(page, '#stockMsg')).toBe('That order has already been received.')
  await shows(page, 'hand')
})

test('whoever receives the next order still hears what became of the one before it', async () => {
  const [first, next] = [await place(['P', 24]), await place(['P', 30])]
  const page = await look(pia)
  const unpackOne = async (order: string) => {
    await page.locator(`#ordersWait [value="${order}"]`).click()
    await shows(page, 'count')
  }
  await unpackOne(first)
  site.line.by(async ({ method, path }, pass) => {
    const reply = await pass()
    return method === 'POST' && path.includes('rn_stock_order_receive') ? undefined : reply
  })
  await post(page)
  await settles(() => words(page, '#countMsg')).toMatch(/^No answer, so it may or may not have gone through/)
  await page.locator('#countCancel').click()
  await page.locator('#countAsk [value=leave]').click()
  await unpackOne(next)
  site.line.by()
  await post(page)
  const told = async () => (await words(page, '#stockMsg')).split(/ (?=Received)/).sort()
  await settles(told).toEqual([received, received.replace('24', '30')])
  expect(await onHand(warehouse)).toEqual({ P: 54 })
})

test('posted on the way out, the receipt says on the next page what became of it', async () => {
  await place(['P', 24])
  const page = await look(admin)
  await unpack(page)
  await page.locator('nav a', { hasText: 'Accounts' }).click()
  await page.locator('#countAsk [value=post]').click()
  await page.locator('#rnConfYes').click()
  await page.waitForURL(/accounts\.html/)
  await settles(() => words(page, '#arrival')).toBe(received)
})
