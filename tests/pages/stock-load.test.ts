// Loading a van: the ticket, what the warehouse makes of it, and the receipt. It is Tuesday 2026-10-13, and weeks end on Friday.
import type { Page } from 'playwright-core'
import { beforeEach, expect, test } from 'vitest'
import type { Login } from '../backend/kit.ts'
import { aCall, aDistributor, aGrant, aRow, aStore, aTerritory, aVan, aWarehouse, type Row } from '../backend/make.ts'
import { frame, words as wordsOn } from './frame.ts'
import { drop, quiet, settles, tablet } from './kit.ts'
import { gate, late, losing, refusing, writes } from './line.ts'

const { site, device, open } = frame()

let distributor_id: string
let territory: Row
let van: Row
let warehouse: Row
let admin: Login
let puller: Login
let checker: Login
let page: Page

beforeEach(async () => {
  const { backend } = site
  distributor_id = String((await aDistributor(backend)).id)
  await aRow(backend, 'rn_distributor_settings', { distributor_id, load_posts_on_verify: false })
  await aGrant(backend, distributor_id, 'warehouse_manager', 'pull_bulk', 'verify')
  territory = await aTerritory(backend, distributor_id, { name: '12' })
  van = await aVan(backend, territory)
  warehouse = await aWarehouse(backend, distributor_id)
  admin = await backend.login({ role: 'distributor_admin', distributor_id, territory_id: territory.id })
  puller = await backend.login({ role: 'warehouse_manager', distributor_id })
  checker = await backend.login({ role: 'warehouse_manager', distributor_id })
  for (const [part_no, case_qty, oem] of [
    ['A', 12],
    ['B', null],
    ['C', null],
    ['D', 12],
    ['X1', 12, 'Northfield'],
  ] as const) {
    await aRow(backend, 'rn_products', {
      distributor_id,
      part_no,
      case_qty,
      oem: oem ?? null,
      description: `Part ${part_no}`,
    })
  }
})

const words = (selector: string) => wordsOn(page, selector)
const row = (part: string, rows = '#loadRows') =>
  page.locator(`${rows} tr`, { has: page.locator('td:first-child', { hasText: new RegExp(`^\\s*${part}\\s*$`) }) })
const box = (part: string, rows?: string) => row(part, rows).locator('[data-box]')
const shows = (view: string) => page.locator(`#v-${view}.on`).waitFor()
const says = (text: string | RegExp) =>
  settles(() => words('#loadMsg')).toEqual(typeof text === 'string' ? text : expect.stringMatching(text))

const enter = async () => {
  page = await open(`stock.html?t=${territory.id}`, { who: admin, now: '2026-10-13T09:00' })
  await shows('hand')
}

/** A new ticket, with these quantities typed in the picker's list of the whole catalogue. */
async function ask(quantities: Record<string, string>): Promise<void> {
  await page.locator('#loadBtn').click()
  await shows('load')
  await page.locator('[data-pool=all]').click()
  for (const [part, qty] of Object.entries(quantities)) await box(part, '#lpBody').fill(qty)
}

const saved = 'Ticket saved — print it for the warehouse.'
async function save(): Promise<void> {
  await page.locator('#loadSave').click()
  await says(saved)
}

const tickets = () =>
  site.backend.sql(
    `select d.id, d.status, d.notes, d.doc_date::text, d.counterparty_location_id from rn_stock_docs d
  where location_id = $1 and kind = 'load' order by created_at`,
    [van.id],
  )
const lines = () =>
  site.backend.sql(
    `select part_no, qty_requested::float as asked, qty_received::float as received, added_at is not null as later
  from rn_stock_doc_lines where distributor_id = $1 order by sort`,
    [distributor_id],
  )
const moved = (place: Row) =>
  site.backend
    .sql('select part_no, qty::float from rn_stock_moves where location_id = $1 order by part_no', [place.id])
    .then(rows => rows.map(({ part_no, qty }) => `${part_no} ${qty}`).join(', '))

/** The signal is lost together with the answer to the first write to `table`. */
function goneWith(table: string): void {
  let isGone = false
  site.line.by(async (call, pass) => {
    if (isGone) return undefined
    const reply = await pass()
    isGone = writes(call, table)
    return isGone ? undefined : reply
  })
}

/** The warehouse fetches a ticket: everything that was asked for, or these quantities of it. */
async function pull(quantities: Record<string, number> = {}): Promise<string> {
  const [{ id }] = (await tickets()) as [Row]
  const { data } = await puller.client
    .from('rn_stock_doc_lines')
    .select('id, part_no, qty_requested')
    .eq('stock_doc_id', id)
  for (const line of data!) {
    await puller.client
      .from('rn_stock_doc_lines')
      .update({ qty_received: quantities[line.part_no] ?? line.qty_requested })
      .eq('id', line.id)
  }
  await puller.client.from('rn_stock_docs').update({ pulled_by: puller.id }).eq('id', id)
  return id
}
const verify = (id: string) =>
  checker.client.from('rn_stock_docs').update({ verified_by: checker.id }).eq('id', id).select('id')

const receive = async () => {
  await page.locator('#loadReceive').click()
  await page.locator('#rnConfYes').click()
}

test('of two load tickets, the one whose button was pressed last is discarded', async () => {
  const load = { distributor_id, kind: 'load', status: 'draft', location_id: van.id }
  const [stays, goes] = [
    await aRow(site.backend, 'rn_stock_docs', load),
    await aRow(site.backend, 'rn_stock_docs', load),
  ]
  await enter()
  const discard = ({ id }: Row) => page.locator(`#loadsWait [data-id="${id}"] [data-act=discard]`).click()
  const { asked, land } = late(site.line, `rides_on=eq.${stays.id}`)
  await discard(stays)
  await asked
  await discard(goes)
  await page.locator('#rnConfYes').waitFor()
  land()
  await quiet(page)
  site.line.by(losing('rn_stock_docs', 'DELETE'))
  await page.locator('#rnConfYes').click()
  await settles(tickets).toMatchObject([{ id: stays.id }])
  await settles(() => page.locator('#loadsWait li').count()).toBe(1)
})

test('from an iPad, which heads a table on its first sheet alone, each row of a printed ticket brings its headings along', async () => {
  const pad = await device({ who: admin, now: '2026-10-13T09:00', ...tablet })
  await pad.addInitScript(() => Object.defineProperty(navigator, 'vendor', { value: 'Apple Computer, Inc.' }))
  page = await open(`stock.html?t=${territory.id}`, pad)
  await shows('hand')
  await ask({ A: '12', B: '3', C: '2', D: '24' })
  // The lines that the filter hides are printed, too, because the totals count them.
  await page.locator('#lq').fill('part b')
  await page.evaluate(() => dispatchEvent(new Event('beforeprint')))
  await page.emulateMedia({ media: 'print' })
  const rows = await page.evaluate(() => {
    const parts = [...document.querySelectorAll('#loadTable ~ .rnHeads > div')]
    return parts.map((part, i) => {
      const [head, line] = ['thead tr', 'tbody tr:not([hidden])'].map(row =>
        part.querySelector<HTMLTableRowElement>(row)!,
      )
      const { left, top, bottom } = head!.getBoundingClientRect()
      const above = parts[i - 1]?.getBoundingClientRect().bottom ?? bottom
      return {
        headings: head!.innerText.split(/\s+/)[0],
        part: line!.cells[0]!.innerText.trim(),
        asked: line!.querySelector<HTMLInputElement>('[data-box]')!.value,
        // The repeated headings are hidden behind the row above, and each row directly follows that one.
        shows: part.contains(document.elementFromPoint(left + 10, (top + bottom) / 2)),
        follows: Math.abs(line!.getBoundingClientRect().top - above) < 3,
      }
    })
  })
  const each = { headings: 'Part', shows: false, follows: true }
  expect(rows).toEqual([
    { ...each, part: 'A', asked: '12', shows: true },
    { ...each, part: 'B', asked: '3' },
    { ...each, part: 'C', asked: '2' },
    { ...each, part: 'D', asked: '24' },
  ])
  expect(await page.locator('#loadTable').first().isVisible()).toBe(false)
  await page.evaluate(() => dispatchEvent(new Event('afterprint')))
  expect(await page.locator('.rnHeads').count()).toBe(0)
})

test('a load is asked for, pulled short, and received line by line', async () => {
  await enter()
  await ask({ A: '12', B: '3', C: '2', D: '24' })
  await save()
  expect(await tickets()).toMatchObject([
    { status: 'draft', notes: '4 lines requested', doc_date: '2026-10-13', counterparty_location_id: warehouse.id },
  ])
  await page.locator('#loadCancel').click()
  await settles(() => words('#loadsWait li')).toBe('Written 2026-10-13 · 4 lines on it Discard Open')
  await site.backend.sql(`update rn_stock_doc_lines set qty_received = 10 where part_no = 'A'`)
  await page.locator('#loadsWait [data-act=discard]').click()
  await settles(() => words('#rnConfirm')).toBe(
    'Discard the load ticket of 2026-10-13? Its 4 lines are deleted. The warehouse has begun to pull it. Cancel Discard',
  )
  await page.locator('#rnConfNo').click()

  await verify(await pull({ A: 10 }))
  await page.reload()
  await settles(() => words('#handHead')).toContain('1 load pulled Receive')
  await page.locator('#handHead button').click()
  await shows('load')
  expect(await box('A').inputValue()).toBe('10')
  for (const part of ['A', 'B', 'C']) await row(part).locator('[data-tick]').click()
  await page.locator('#loadReceive').click()
  await says(
    'Tick each line as it goes on the van — 3 of 4 ticked. Change the number on any that came short, or tick Select all at the top if it is all there.',
  )
  await row('D').locator('[data-tick]').click()
  await page.locator('#loadReceive').click()
  expect(await words('#rnConfirm')).toBe(
    'Receive this load? 4 lines onto the van, 1 short of what was asked. The stock goes on hand now. Cancel Receive',
  )
  await page.locator('#rnConfYes').click()
  await shows('hand')
  expect(await moved(van)).toBe('A 10, B 3, C 2, D 24')
  expect(await moved(warehouse)).toBe('A -10, B -3, C -2, D -24')
  expect(await lines()).toMatchObject([
    { part_no: 'A', asked: 12, received: 10 },
    { part_no: 'B' },
    { part_no: 'C' },
    { part_no: 'D' },
  ])
  expect(await tickets()).toMatchObject([{ status: 'posted' }])
  await page.locator('#loadsWait').waitFor({ state: 'hidden' })
})

test.each([
  ['the ticket', 'rn_stock_docs'],
  ['its lines', 'rn_stock_doc_lines'],
])('a save that lost the answer about %s is finished by the next press', async (_, table) => {
  await enter()
  await ask({ A: '12', B: '3' })
  goneWith(table)
  await page.locator('#loadSave').click()
  await says(/^No answer, so it may or may not have gone through/)
  site.line.by()
  if (table === 'rn_stock_doc_lines') await page.locator('#rnSayOk').click()
  // Figures that were changed after the lost answer are saved, too, also on lines that had reached the database.
  await box('A').fill('24')
  await box('C', '#lpBody').fill('5')
  await save()
  expect(await tickets()).toHaveLength(1)
  expect(await lines()).toEqual(
    ['A 24', 'B 3', 'C 5'].map(line => {
      const [part_no, asked] = line.split(' ')
      return { part_no, asked: Number(asked), received: null, later: false }
    }),
  )
})

test('a ticket that was left after a lost answer is told of when the next one begins', async () => {
  await enter()
  await ask({ A: '12', B: '3' })
  goneWith('rn_stock_doc_lines')
  await page.locator('#loadSave').click()
  await page.locator('#rnSayOk').click()
  await page.locator('#loadCancel').click()
  await page.locator('#rnConfYes').click()
  site.line.by()
  await page.locator('#rnOffline').waitFor({ state: 'hidden' })
  await page.locator('#loadBtn').click()
  await says('Your earlier ticket was saved after all, with 2 lines. It is under Loads waiting.')
  expect(await page.locator('#loadRows tr').count()).toBe(0)
  // What is searched for on one ticket hides no lines of the next.
  await page.locator('#lq').fill('part c')
  await page.locator('#loadCancel').click()
  await settles(() => words('#loadsWait li .words')).toBe('Written 2026-10-13 · 2 lines on it')
  await page.locator('#loadsWait').getByRole('button', { name: 'Open' }).click()
  await shows('load')
  expect(await page.locator('#loadRows tr').count()).toBe(2)
})

test('a special order that waits in the warehouse joins the ticket as it is saved', async () => {
  const { id: account_id } = await aStore(site.backend, territory, { name: 'Ridge Auto' })
  const special = { distributor_id, account_id, part_no: 'C', qty: 2, requested_by: admin.id }
  await aRow(site.backend, 'rn_special_orders', { ...special, fulfilled_at: '2026-10-12' })
  await enter()
  await ask({ A: '12' })
  await save()
  expect(await box('C').inputValue()).toBe('2')
  expect(await row('C').locator('.reason').textContent()).toBe('Special order for Ridge Auto')
  // The special order's line doesn't count as unsaved work.
  await page.locator('#loadCancel').click()
  await shows('hand')
  expect(await lines()).toMatchObject([
    { part_no: 'A', asked: 12 },
    { part_no: 'C', asked: 2 },
  ])
})

test('what rides for a store is none of what its van needs, and none of the rep’s own lines', async () => {
  const { backend } = site
  const [{ id: account_id }, store] = [
    await aStore(backend, territory, { name: 'Ridge Auto' }),
    await aStore(backend, territory, { name: 'Main St.' }),
  ]
  const special = { distributor_id, account_id, part_no: 'C', qty: 2, requested_by: admin.id }
  await aRow(backend, 'rn_special_orders', { ...special, fulfilled_at: '2026-10-12' })
  await aRow(backend, 'rn_van_par', { distributor_id, location_id: van.id, part_no: 'C', par: 9 })
  const call = await aCall(backend, store, { status: 'open', visit_date: '2026-10-12' })
  await aRow(backend, 'rn_visit_lines', { distributor_id, visit_id: call.id, part_no: 'C', ordered: 5 })
  await enter()
  await ask({ A: '12' })
  await save()
  const boxes = () => box('C').evaluateAll(all => all.map(one => (one as HTMLInputElement).value))
  expect([await boxes(), await box('C', '#lpBody').inputValue()]).toEqual([['2'], ''])
  await page.locator('#loadSuggest').click()
  await says('1 line, normal (×1.0), for the calls through Fri, 10/16.')
  expect(await boxes()).toEqual(['2', '5'])
  await box('C', '#lpBody').fill('0')
  await box('C', '#lpBody').press('Enter')
  await settles(boxes).toEqual(['2'])
  await page.locator('#loadRestock').click()
  await says(/^1 line to bring the van back to its stock levels\./)
  expect(await boxes()).toEqual(['2', '9'])
  await save()
  expect(await lines()).toMatchObject([{ part_no: 'A' }, { part_no: 'C', asked: 2 }, { part_no: 'C', asked: 9 }])
})

test('a ticket of nothing but what waits for the stores of its van can be saved, and no empty one is left behind', async () => {
  const { id: account_id } = await aStore(site.backend, territory, { name: 'Ridge Auto' })
  const arrived = {
    distributor_id,
    account_id,
    part_no: 'C',
    qty: 2,
    requested_by: admin.id,
    fulfilled_at: '2026-10-12',
  }
  await aRow(site.backend, 'rn_special_orders', arrived)
  await aRow(site.backend, 'rn_account_settings', { distributor_id, account_id, is_delivery: true })
  const drives = (delivery_mode: string) =>
    site.backend.sql(
      `insert into rn_territory_settings (distributor_id, territory_id, delivery_mode) values ($1, $2, $3)
       on conflict (territory_id) do update set delivery_mode = $3`,
      [distributor_id, territory.id, delivery_mode],
    )
  await drives('rep_orders')
  await enter()
  await page.locator('#loadBtn').click()
  await shows('load')
  await page.locator('#loadSave').click()
  await says('Nothing to ask for.')
  expect(await tickets()).toEqual([])
  await drives('none')
  // Without an answer, nobody knows whether something waits for the van's stores. So the page doesn't say that there is nothing to ask for.
  site.line.by(async () => undefined)
  await page.locator('#loadSave').click()
  await says(/^No answer, so it may or may not /)
  // The ticket is saved with the special order on it, and the answer is lost. The next press must find this ticket, and not make another one.
  goneWith('rn_stock_docs')
  await page.locator('#loadSave').click()
  await settles(tickets).toHaveLength(1)
  await says(/^No answer, so it may or may not /)
  site.line.by()
  await save()
  expect(await box('C').inputValue()).toBe('2')
  expect(await tickets()).toHaveLength(1)
})

test('a quantity is typed key by key, and reads the same on the ticket and in the list above it', async () => {
  await enter()
  await ask({})
  for (const typed of ['1.5', '2.5', '12.75']) {
    await box('B', '#lpBody').focus()
    await page.keyboard.press('ControlOrMeta+A')
    await page.keyboard.type(typed)
    expect([await box('B', '#lpBody').inputValue(), await box('B').inputValue()]).toEqual([typed, typed])
  }
  await box('B').focus()
  await page.keyboard.press('ControlOrMeta+A')
  await page.keyboard.type('7')
  expect([await box('B', '#lpBody').inputValue(), await words('#v-load .figures')]).toEqual([
    '7',
    expect.stringMatching(/ 7 units /),
  ])
})

test('a later save takes off what the rep took off, and nothing that others put on', async () => {
  await enter()
  await ask({ A: '12', B: '3', C: '2' })
  await save()
  await page.locator('#loadCancel').click()
  await page.locator('#loadsWait [data-act=open]').click()
  await shows('load')
  const [{ id }] = (await tickets()) as [Row]
  await aRow(site.backend, 'rn_stock_doc_lines', {
    distributor_id,
    stock_doc_id: id,
    part_no: 'X1',
    qty_requested: 12,
    sort: 3,
    added_at: '2026-10-13',
  })
  await site.backend.sql(`update rn_stock_doc_lines set qty_requested = 7 where stock_doc_id = $1 and part_no = 'A'`, [
    id,
  ])
  await box('B').fill('0')
  await box('C').focus()
  await row('B').waitFor({ state: 'detached' })
  expect(await page.evaluate(() => document.activeElement?.getAttribute('aria-label'))).toBe('Request of C')
  await box('C').fill('')
  await box('D', '#lpBody').fill('12')
  await page.locator('#loadSave').click()
  await says('Ticket saved. C had no quantity, so it was not saved — type how many to ask for and save again.')
  expect(await lines()).toMatchObject([
    { part_no: 'A', asked: 7, later: false },
    { part_no: 'D', asked: 12, later: true },
    { part_no: 'X1', asked: 12 },
  ])
  expect(await tickets()).toMatchObject([{ notes: '2 lines requested' }])
  // Nothing is unsaved, so nobody is asked.
  await page.locator('#loadCancel').click()
  await settles(() => words('#loadsWait li .words')).toBe('Written 2026-10-13 · 3 lines on it')
})

test('what the warehouse has pulled meanwhile is not taken off any more, and comes to the van', async () => {
  await enter()
  await ask({ A: '12', B: '3', C: '2' })
  await save()
  await pull({ B: 2, C: 0 })
  await box('A').fill('18')
  for (const part of ['B', 'C']) {
    await box(part).fill('0')
    await box('A').focus()
    await row(part).waitFor({ state: 'detached' })
  }
  await page.locator('#loadSave').click()
  await says('Ticket saved. A was pulled already: 12 come, not 18. B was pulled already, so it stays on the ticket.')
  expect(await lines()).toMatchObject([
    { part_no: 'A', received: 12 },
    { part_no: 'B', received: 2 },
  ])
  await save()
  await page.locator('#loadCancel').click()
  await page.locator('#loadsWait [data-act=open]').click()
  await shows('load')
  await page.locator('#loadHead input').click()
  await receive()
  await shows('hand')
  expect(await moved(van)).toBe('A 12, B 2')
})

test('a press that leaves a 0 behind counts, and what is deleted in the picker is asked for no more', async () => {
  await enter()
  await ask({ A: '12', B: '3', C: '5' })
  await box('D', '#lpBody').click()
  await page.keyboard.type('5')
  await row('D').waitFor()
  await page.keyboard.press('Backspace')
  // Closes the list of parts, so that the buttons stand right below the lines.
  await page.locator('#lPick').click()
  await box('A').click()
  await page.keyboard.type('0')
  await page.locator('#loadSave').click()
  await says(saved)
  expect(await lines()).toMatchObject([
    { part_no: 'B', asked: 3 },
    { part_no: 'C', asked: 5 },
  ])
})

test('a ticket that was discarded while it was open is not called saved, and can be asked for anew', async () => {
  await enter()
  await ask({ A: '12', B: '3' })
  await save()
  await site.backend.sql('delete from rn_stock_docs where location_id = $1', [van.id])
  await page.locator('#loadSave').click()
  await says('Could not save: this ticket was discarded — save again to make a new one')
  await save()
  expect(await tickets()).toMatchObject([
    { status: 'draft', notes: '2 lines requested', counterparty_location_id: warehouse.id },
  ])
  expect(await lines()).toMatchObject([
    { part_no: 'A', asked: 12, later: false },
    { part_no: 'B', asked: 3, later: false },
  ])
  await verify(await pull())
  await site.backend.sql(`update rn_stock_docs set status = 'posted' where location_id = $1`, [van.id])
  await page.locator('#loadSave').click()
  await says('Could not save: this load is already on your van')
})

test('a ticket comes back as it was typed when an iPad has dropped the page, and is saved once', async () => {
  await enter()
  // An iPad asks nothing before a page goes.
  await page.addInitScript(() => addEventListener('beforeunload', event => event.stopImmediatePropagation()))
  await page.reload()
  await shows('hand')
  await ask({ A: '12', B: '3' })
  // The ticket is created, but its lines are refused. So the page goes with half a save.
  site.line.by(refusing('rn_stock_doc_lines', 'POST'))
  await page.locator('#loadSave').click()
  await page.locator('#rnSayOk').click()
  site.line.by()
  const back = 'What you typed here before is back. It isn’t saved yet. Drop it'
  await page.reload()
  await says(back)
  expect([await box('A').inputValue(), await box('B').inputValue()]).toEqual(['12', '3'])
  await save()
  expect([await tickets(), await lines()]).toMatchObject([
    [{ notes: '2 lines requested' }],
    [
      { part_no: 'A', asked: 12 },
      { part_no: 'B', asked: 3 },
    ],
  ])

  // Somebody else changes the ticket while it is typed on here.
  await box('A').fill('24')
  await site.backend.sql(
    `update rn_stock_doc_lines set qty_requested = 36 where part_no = 'A' and distributor_id = $1`,
    [distributor_id],
  )
  await page.reload()
  await says(back)
  await page.locator('#loadSave').click()
  await page.locator('#rnSayOk').click()
  await says(/A: Request is 36 now/)
  await save()
  expect(await lines()).toMatchObject([{ asked: 24 }, { asked: 3 }])
  await page.reload()
  await shows('hand')
  await page.locator('#loadsWait button', { hasText: 'Open' }).waitFor()
  expect(await page.locator('#v-load.on').count()).toBe(0)
})

test('a ticket that was typed before an iPad dropped the page is asked for once', async () => {
  await enter()
  await ask({ A: '12', B: '3' })
  // On a slow line, the rep presses Load before the ticket is back.
  const slow = gate()
  site.line.by(async (call, pass) => {
    if (call.path.includes('/rn_stock_docs?select=status&')) await slow.opened
    return pass()
  })
  await drop(page)
  await shows('hand')
  const button = (await page.locator('#loadBtn').boundingBox())!
  await page.mouse.click(button.x + 5, button.y + 5)
  slow.open()
  await says('What you typed here before is back. It isn’t saved yet. Drop it')

  goneWith('rn_stock_doc_lines')
  await page.locator('#loadSave').click()
  await page.locator('#rnSayOk').waitFor()
  site.line.by()
  await drop(page)
  await settles(() => words('#stockMsg')).toBe(
    'Your earlier ticket was saved after all, with 2 lines. It is under Loads waiting.',
  )
  await shows('hand')
  expect(await tickets()).toHaveLength(1)
})

test('what is ticked comes back when an iPad has dropped the page, but no load that is received by then', async () => {
  await enter()
  await ask({ A: '12', B: '3' })
  await save()
  await pull()
  await page.reload()
  const openIt = () => page.locator('#loadsWait button', { hasText: 'Receive' }).click()
  const ticks = () =>
    page.locator('#loadRows [data-tick]').evaluateAll(all => all.map(tick => (tick as HTMLInputElement).checked))
  await openIt()
  // Tab leads from “Select all” to the first line's tick.
  await page.locator('#loadHead input').focus()
  for (const key of ['Tab', 'Space']) await page.keyboard.press(key)
  await drop(page)
  await says('What you typed here before is back. It isn’t saved yet. Drop it')
  expect(await ticks()).toEqual([true, false])
  await page.locator('#loadMsg a').click()
  await openIt()
  await shows('load')
  expect(await ticks()).toEqual([false, false])

  await page.locator('#loadHead input').check()
  site.line.by(losing('rpc/rn_load_receive'))
  await receive()
  await says(/^No answer, so it may or may not /)
  site.line.by()
  await drop(page)
  await settles(() => words('#stockMsg')).toBe('This load is already on your van.')
  await shows('hand')
  expect(await moved(van)).toBe('A 12, B 3')
})

test('what is typed while a save runs stays, with its box, and is not saved yet', async () => {
  await enter()
  await ask({ A: '12', B: '3' })
  let go = () => {}
  const held = new Promise<void>(done => {
    go = done
  })
  site.line.by(async ({ method }, pass) => {
    if (method === 'POST') await held
    return pass()
  })
  await page.locator('#loadSave').click()
  await says('Saving…')
  await box('D', '#lpBody').fill('12')
  await box('B').click()
  await page.keyboard.type('4')
  go()
  await says(saved)
  await page.keyboard.type('5')
  expect(await box('B').inputValue()).toBe('45')
  expect(await lines()).toMatchObject([
    { part_no: 'A', asked: 12 },
    { part_no: 'B', asked: 3 },
  ])
  await page.locator('#loadCancel').click()
  expect(await words('#rnConfirm h2')).toBe('Leave this load ticket without saving?')
  await page.locator('#rnConfNo').click()
  await save()
  expect(await lines()).toMatchObject([
    { asked: 12 },
    { part_no: 'B', asked: 45 },
    { part_no: 'D', asked: 12, later: true },
  ])
})

/** Opens the pulled load and ticks all of it. */
async function atReceipt(): Promise<void> {
  await enter()
  await page.locator('#handHead button').click()
  await shows('load')
  await page.locator('#loadHead input').click()
}

async function aPulledLoad(quantities: Record<string, number>): Promise<string> {
  const doc = await aRow(site.backend, 'rn_stock_docs', {
    distributor_id,
    location_id: van.id,
    counterparty_location_id: warehouse.id,
    kind: 'load',
    status: 'draft',
    doc_date: '2026-10-12',
    notes: '2 lines requested',
  })
  for (const [sort, [part_no, qty_requested]] of Object.entries(quantities).entries()) {
    await aRow(site.backend, 'rn_stock_doc_lines', {
      distributor_id,
      stock_doc_id: doc.id,
      part_no,
      qty_requested,
      sort,
    })
  }
  return pull()
}

test('a receipt moves stock and ticket together or neither, and nothing twice', async () => {
  await aPulledLoad({ A: 12, B: 3 })
  await atReceipt()
  site.line.by(refusing('rpc/rn_load_receive', 'POST'))
  await receive()
  await says('Could not record what arrived: out of order')
  expect([await moved(van), (await tickets())[0]!.status]).toEqual(['', 'draft'])

  goneWith('rpc/rn_load_receive')
  await receive()
  await says(/^No answer, so it may or may not have gone through/)
  site.line.by()
  await page.locator('#rnOffline').waitFor({ state: 'hidden' })
  await box('B').fill('1')
  await receive()
  await shows('hand')
  await settles(() => words('#stockMsg')).toBe(
    'This load had already been received, with the numbers that were sent first: B 3, not 1. If the van holds something else, count it.',
  )
  expect([await moved(van), await moved(warehouse)]).toEqual(['A 12, B 3', 'A -12, B -3'])
  expect(await lines()).toMatchObject([{ received: 12 }, { received: 3 }])
  expect(await tickets()).toMatchObject([{ status: 'posted' }])
  expect(await page.locator('#loadsWait').isVisible()).toBe(false)
})

test('a load that moved on while it was open', async () => {
  const id = await aPulledLoad({ A: 12, C: 5, D: 24 })
  await atReceipt()
  await box('D').fill('20')
  for (const part_no of ['C', 'D'])
    await puller.client.from('rn_stock_doc_lines').update({ qty_received: 4 }).match({ stock_doc_id: id, part_no })
  await puller.client.from('rn_stock_doc_lines').insert({
    distributor_id,
    stock_doc_id: id,
    part_no: 'B',
    qty_requested: 2,
    qty_received: 2,
    sort: 3,
    added_at: '2026-10-13',
  })
  await receive()
  await says('The warehouse added 1 line — tick them too. Changed: C, D — look again, and tick what is on the van.')
  const state = async (part: string) => [
    await box(part).inputValue(),
    await row(part).locator('[data-tick]').isChecked(),
  ]
  // What the rep has counted himself stays.
  expect(await Promise.all(['A', 'B', 'C', 'D'].map(state))).toEqual([
    ['12', true],
    ['2', false],
    ['4', false],
    ['20', false],
  ])
  expect(await moved(van)).toBe('')

  await box('D').fill('4')
  await page.locator('#loadHead input').click()
  await site.backend.sql('update rn_distributor_settings set load_posts_on_verify = true where distributor_id = $1', [
    distributor_id,
  ])
  await verify(id)
  await receive()
  await shows('hand')
  await settles(() => words('#stockMsg')).toBe('This load is already on your van.')
  expect(await moved(van)).toBe('A 12, B 2, C 4, D 4')
})

test('a rep who pulls alone counts in what the ticket asks for by then', async () => {
  await site.backend.sql('update rn_distributor_settings set reps_pull_own_loads = true where distributor_id = $1', [
    distributor_id,
  ])
  await enter()
  await ask({ A: '12', B: '3' })
  expect(await page.locator('#loadReceive').isVisible()).toBe(false)
  await save()
  await page.locator('#loadCancel').click()
  await page.locator('#loadsWait [data-act=open]').click()
  await shows('load')
  await box('A').fill('24')
  await page.locator('#loadReceive', { hasText: 'Start receiving' }).dblclick()
  await says('Counting in what came back — type what actually arrived.')
  expect([await box('A').inputValue(), await box('B').inputValue()]).toEqual(['24', '3'])
  // The figure that was typed before receiving began is still unsaved.
  await page.locator('#loadCancel').click()
  expect(await words('#rnConfirm')).toMatch(/^Leave this load ticket without saving\?/)
  await page.locator('#rnConfNo').click()
  await page.locator('#loadHead input').click()
  await receive()
  await shows('hand')
  expect(await moved(van)).toBe('A 24, B 3')
})

test.each(Object.entries({ laptop: {}, tablet }))(
  'on a %s, a quantity that can’t be read is named, and its part stays on the ticket',
  async (_, on) => {
    page = await open(`stock.html?t=${territory.id}`, { who: admin, now: '2026-10-13T09:00', ...on })
    await shows('hand')
    await ask({ A: '24', B: '7' })
    await save()
    for (const [part, rows] of [
      ['B', '#lpBody'],
      ['A', '#loadRows'],
    ] as const) {
      await box(part, rows).fill('')
      await box(part, rows).pressSequentially('12+3')
      // The picker is drawn anew.
      await page.locator('#lps').fill(part)
      await page.locator('#lps').fill('')
      expect([await box(part).inputValue(), await box(part, '#lpBody').inputValue()]).toEqual(['12+3', '12+3'])
      await page.locator('#loadSave').click()
      const unreadWords = `The quantity of ${part} can’t be read. Type it again, or empty its box.`
      await says(unreadWords)
      // It stays while searches hide the part.
      for (const search of ['#lq', '#lps']) await page.locator(search).fill('x')
      await says(unreadWords)
      for (const search of ['#lq', '#lps']) await page.locator(search).fill('')
      await box(part).fill('15')
      await says('')
    }
    await save()
    expect(await lines()).toMatchObject([
      { part_no: 'A', asked: 15 },
      { part_no: 'B', asked: 15 },
    ])
  },
)

test('goods that came unasked are put on, and received with the rest', async () => {
  await aPulledLoad({ A: 12, C: 5 })
  await atReceipt()
  await box('C').fill('')
  await page.locator('#lPick').click()
  await page.locator('[data-pool=all]').click()
  expect(await box('B', '#lpBody').isDisabled()).toBe(true)
  await row('B', '#lpBody').locator('[data-unasked]').click()
  await page.keyboard.type('4')
  await row('B').locator('[data-tick]').click()
  await box('A').fill('')
  await box('A').pressSequentially('10+2')
  await page.locator('#loadReceive').click()
  await says('The quantity of A can’t be read. Type it again, or empty its box.')
  await box('A').fill('12')
  await receive()
  await shows('hand')
  expect(await moved(van)).toBe('A 12, B 4')
  expect(await lines()).toMatchObject([
    { part_no: 'A' },
    { part_no: 'C', asked: 5, received: 0 },
    { part_no: 'B', asked: 0, received: 4 },
  ])
})

test('the picker lists what was ordered before and what the calls ahead stock, and tells no failure as none', async () => {
  const { backend } = site
  const [near, far] = [
    await aStore(backend, territory, { name: 'Main St.' }),
    await aStore(backend, territory, { name: 'Far Out' }),
  ]
  await aRow(backend, 'rn_account_settings', { distributor_id, account_id: far.id, is_delivery: true })
  await aRow(backend, 'rn_territory_settings', {
    distributor_id,
    territory_id: territory.id,
    delivery_mode: 'rep_orders',
  })
  const ordered = async (account: Row, visit_date: string, quantities: Record<string, number>) => {
    const call = await aCall(backend, account, { visit_date })
    for (const [part_no, qty] of Object.entries(quantities))
      await aRow(backend, 'rn_visit_lines', { distributor_id, visit_id: call.id, part_no, ordered: qty })
  }
  await ordered(near, '2026-09-28', { A: 4, B: 4 })
  await ordered(far, '2026-10-12', { A: 50, C: 1 })
  await aRow(backend, 'rn_stock_moves', { distributor_id, location_id: van.id, part_no: 'A', qty: 3, reason: 'count' })
  await aRow(backend, 'rn_account_products', { distributor_id, account_id: near.id, part_no: 'A', par: 6 })
  await aRow(backend, 'rn_account_products', { distributor_id, account_id: far.id, part_no: 'a' })
  for (const [account, planned_on] of [
    [near, '2026-10-15'],
    [far, '2026-10-14'],
    [far, '2026-10-17'],
  ] as const) {
    await aRow(backend, 'rn_planned_calls', {
      distributor_id,
      territory_id: territory.id,
      account_id: account.id,
      planned_on,
    })
  }
  const list = async () =>
    Promise.all(
      (await page.locator('#lpBody tr').all()).map(async one => {
        const [part, about, , , van] = await one.locator('td').all()
        return [await part!.innerText(), await about!.getAttribute('title'), await van!.innerText()]
      }),
    )

  await enter()
  await page.locator('#loadBtn').click()
  await shows('load')
  await settles(list).toEqual([
    ['A', 'Main St., 4, 2 weeks ago', '3 on the van'],
    ['B', 'Main St., 4, 2 weeks ago', 'not counted'],
    ['C', 'delivery accounts only', ''],
  ])
  const none = async (typed: string) => {
    await page.locator('#lps').fill(typed)
    return words('#lpNone')
  }
  expect([await none('part z'), await none('part d'), await none('')]).toEqual([
    'Nothing matches.',
    'Nothing matches. Look under “All”.',
    '',
  ])
  site.line.by(refusing('rn_planned_calls'))
  await page.locator('[data-pool=coming]').click()
  await settles(() => words('#lpMsg')).toBe('Could not read the calendar: out of order')
  expect(await words('#lpNone')).toBe('')
  site.line.by()
  await page.locator('[data-pool=coming]').click()
  await settles(() => words('#lpMsg')).toBe('2 calls on the calendar through Fri, 10/16 — 1 part on their cards.')
  expect(await list()).toEqual([
    ['A', 'Far Out (Wed, 10/14, delivery account); Main St. (Thu, 10/15, stock level 6)', '3 on the van'],
  ])
  await backend.sql(`update rn_territory_settings set delivery_mode = 'none' where territory_id = $1`, [territory.id])
  await page.locator('#loadThru').fill('2026-10-15')
  await settles(list).toEqual([['A', 'Far Out (Wed, 10/14); Main St. (Thu, 10/15, stock level 6)', '3 on the van']])
  // A list that comes while somebody types in the one before waits until the box is left.
  const { land } = late(site.line, 'rn_planned_calls')
  await page.locator('#loadThru').fill('2026-10-13')
  await box('A', '#lpBody').click()
  await page.keyboard.type('1')
  land()
  await settles(() => words('#lpMsg')).toMatch(/^No calls on the calendar through Tue, 10\/13/)
  await page.keyboard.type('2')
  expect(await box('A').inputValue()).toBe('12')
  await page.locator('#lps').focus()
  await settles(list).toEqual([])

  site.line.by(refusing('rn_stock_on_hand'))
  await page.locator('#loadRestock').click()
  await says('Could not read the stock: out of order')
})

test('OEM goods go by the case, in the picker and on the ticket', async () => {
  await enter()
  await ask({ X1: '2' })
  await page.locator('#lps').focus()
  await says('X1 is Northfield — whole cases of 12, so 2 became 12.')
  expect([
    await box('X1').inputValue(),
    await box('X1', '#lpBody').inputValue(),
    await box('X1').getAttribute('readonly'),
  ]).toEqual(['12', '12', ''])
  const arrow = (step: 1 | -1) => row('X1').locator(`[data-step="${step}"]`)
  await arrow(1).click()
  expect([await box('X1').inputValue(), await words('#loadRows .note')]).toEqual(['24', '2 cases'])
  await arrow(-1).press('Enter')
  // The arrow keeps the focus for the next case.
  await page.keyboard.press('Enter')
  await row('X1').waitFor({ state: 'detached' })
  // In the picker too, where the first case puts the part on the ticket.
  const inPicker = (step: 1 | -1) => page.locator(`#lpBody [data-part="X1"] [data-step="${step}"]`)
  await inPicker(1).press('Enter')
  await page.keyboard.press('Enter')
  expect(await box('X1').inputValue()).toBe('24')
  await inPicker(-1).press('Enter')
  await page.keyboard.press('Enter')
  await row('X1').waitFor({ state: 'detached' })

  await box('A', '#lpBody').fill('5')
  await page.locator('#loadCancel').click()
  expect(await words('#rnConfirm')).toBe(
    'Leave this load ticket without saving? 1 line is on it and the changes are not saved. ' +
      'Leaving throws them away — press Save ticket first to keep them. Keep working Leave without saving',
  )
  await page.locator('#rnConfNo').click()
  expect([await box('A').inputValue(), await words('#v-load .figures')]).toEqual(['5', '1 line 5 units 0 full cases'])
  await page.locator('nav a', { hasText: 'Home' }).click()
  await page.locator('#rnConfYes').click()
  await page.waitForURL(/app\.html/)
})

test('on a tablet a figure with three decimals stays beside its box', async () => {
  const { backend } = site
  const call = await aCall(backend, await aStore(backend, territory, { name: 'Main St.' }), {
    visit_date: '2026-10-12',
  })
  await aRow(backend, 'rn_visit_lines', { distributor_id, visit_id: call.id, part_no: 'A', ordered: 26.167 })
  page = await open(`stock.html?t=${territory.id}`, { who: admin, now: '2026-10-13T09:00', ...tablet })
  await page.locator('#loadBtn').click()
  await page.locator('#loadSuggest').click()
  const figures = row('A').locator('.spare')
  await settles(() => figures.allInnerTexts()).toEqual(['26.167', '0', '26.167'])
  const cut = await figures.evaluateAll(all => all.filter(one => one.scrollWidth > one.clientWidth).length)
  expect(cut).toBe(0)
})

test('Suggest and Restock fill the ticket, each its own lines, and leave the rep’s alone', async () => {
  const { backend } = site
  const [store, driven] = [
    await aStore(backend, territory, { name: 'Main St.' }),
    await aStore(backend, territory, { name: 'Far Out' }),
  ]
  await aRow(backend, 'rn_account_settings', { distributor_id, account_id: driven.id, is_delivery: true })
  await aRow(backend, 'rn_territory_settings', {
    distributor_id,
    territory_id: territory.id,
    delivery_mode: 'rep_orders',
  })
  const orders = async (account: Row, quantities: Record<string, number>, values: Row = {}) => {
    const call = await aCall(backend, account, { status: 'open', visit_date: '2026-10-12', ...values })
    for (const [part_no, ordered] of Object.entries(quantities))
      await aRow(backend, 'rn_visit_lines', { distributor_id, visit_id: call.id, part_no, ordered })
  }
  await orders(store, { A: 13, B: 4 })
  await orders(driven, { A: 7, C: 2, D: 1 }, { carried_by_rep: true })
  for (const [part_no, qty] of [
    ['A', 1],
    ['C', 10],
  ])
    await aRow(backend, 'rn_stock_moves', { distributor_id, location_id: van.id, part_no, qty, reason: 'count' })
  for (const [part_no, par] of [
    ['B', 9],
    ['D', 13],
    ['C', 10],
  ])
    await aRow(backend, 'rn_van_par', { distributor_id, location_id: van.id, part_no, par })
  // The warehouse is asked to discard this load, so the van won't get the goods on it.
  const unwanted = await aRow(backend, 'rn_stock_docs', {
    distributor_id,
    location_id: van.id,
    kind: 'load',
    status: 'draft',
    discard_requested_by: admin.id,
    discard_requested_at: '2026-10-12',
  })
  const line = { distributor_id, stock_doc_id: unwanted.id, part_no: 'D', qty_requested: 13 }
  await aRow(backend, 'rn_stock_doc_lines', line)

  await enter()
  // The date lasts as long as the page. After Back, browsers load the page again, and put back what stood in its boxes.
  await page.locator('#loadBtn').click()
  await page.locator('#loadThru').fill('2026-10-09')
  await page.goto('help.html')
  await page.goBack()
  await shows('hand')
  await ask({ B: '2' })
  expect(await page.locator('#loadThru').inputValue()).toBe('2026-10-16')
  await page.locator('#loadSuggest').click()
  await says(
    '2 lines, normal (×1.0), for the calls through Fri, 10/16, 1 of yours left alone.' +
      ' 1 call you are carrying yourself: 2 parts counted against the van, 1 already covered by it.',
  )
  const figures = async (part: string) => [
    ...(await row(part).locator('td.n:not(:has(input))').allInnerTexts()).map(text => text.trim()),
    await box(part).inputValue(),
  ]
  // With what Far Out has ordered, A lacks 19 units: two cases. The database alone would have suggested one case, for 12 units.
  expect([await figures('A'), await figures('B'), await figures('D')]).toEqual([
    ['20', '0', '1', '19', '24'],
    ['0', '0', '—', '0', '2'],
    ['1', '0', '0', '1', '1'],
  ])
  await row('A').locator('.why').click()
  expect(await words('#loadRows .reason:not([hidden])')).toBe(
    '20 ordered on 2 calls · 1 on the van · Far Out ordered 7 on Oct 12 — you are carrying it',
  )

  await page.locator('#loadRestock').click()
  await says(
    'Everything below its stock level is already on the ticket; 1 part at or above stock level. Restock reads the van; Suggest reads the calls ahead.',
  )
  await row('D').locator('[data-step="-1"]').click()
  await page.locator('#loadRestock').click()
  await says(
    '1 line to bring the van back to its stock levels, 1 already on the ticket and left alone; 1 part at or above stock level. Restock reads the van; Suggest reads the calls ahead.',
  )
  expect(await box('D').inputValue()).toBe('24')
  // What another ticket brings to the van is not asked for again.
  const other = await aRow(backend, 'rn_stock_docs', {
    distributor_id,
    location_id: van.id,
    kind: 'load',
    status: 'draft',
  })
  await aRow(backend, 'rn_stock_doc_lines', { distributor_id, stock_doc_id: other.id, part_no: 'D', qty_requested: 8 })
  await page.locator('#loadRestock').click()
  await settles(() => box('D').inputValue()).toBe('5')
  // Goods that come for a store are no stock of the van, unless the store was already served off the van.
  const { id: account_id } = await aStore(backend, territory)
  const arrived = {
    distributor_id,
    account_id,
    part_no: 'D',
    qty: 8,
    requested_by: admin.id,
    fulfilled_at: '2026-10-12',
  }
  const { id: special } = await aRow(backend, 'rn_special_orders', arrived)
  await backend.sql('update rn_stock_doc_lines set special_order_id = $2 where stock_doc_id = $1', [other.id, special])
  await page.locator('#loadRestock').click()
  await settles(() => box('D').inputValue()).toBe('24')
  await backend.sql('update rn_special_orders set van_id = $2 where id = $1', [special, van.id])
  await page.locator('#loadRestock').click()
  await settles(() => box('D').inputValue()).toBe('5')
  await site.backend.sql('update rn_stock_doc_lines set qty_requested = 13 where stock_doc_id = $1', [other.id])
  await page.locator('#loadRestock').click()
  await says(
    'Everything below its stock level is already on the ticket; 1 part at or above stock level; another ticket brings what 1 part lacks. Restock reads the van; Suggest reads the calls ahead.',
  )
  await site.backend.sql('update rn_stock_doc_lines set qty_requested = 8 where stock_doc_id = $1', [other.id])
  await page.locator('#loadRestock').click()
  await settles(() => box('D').inputValue()).toBe('5')

  // Up to yesterday there are no calls to come, so the box goes to today. A lost answer changes nothing else.
  await page.locator('#loadThru').fill('2026-10-12')
  goneWith('rpc/rn_suggest_load')
  await page.locator('#loadSuggest').click()
  await says('Could not suggest: No signal')
  expect([await page.locator('#loadThru').inputValue(), await words('#v-load .figures')]).toEqual([
    '2026-10-13',
    '3 lines 31 units 2 full cases',
  ])
  site.line.by()
  // Another ticket brings 5 of the 19 units of A that the van lacks.
  await aRow(backend, 'rn_stock_doc_lines', { distributor_id, stock_doc_id: other.id, part_no: 'A', qty_requested: 5 })
  await page.locator('#loadSuggest').click()
  await says(
    '1 line, normal (×1.0), for the calls through Tue, 10/13, 1 re-suggested, 2 of yours left alone.' +
      ' 1 call you are carrying yourself: 1 part counted against the van, 1 already covered by it.',
  )
  expect(await figures('A')).toEqual(['20', '0', '1', '14', '14'])
})
