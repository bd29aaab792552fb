// Stock goes from van 12 to van 14: the admin sends it, Cole signs for it. Van 12 holds A 10, van 14 nothing.
import type { Page } from 'playwright-core'
import { beforeEach, expect, test } from 'vitest'
import type { Login } from '../backend/kit.ts'
import { aDistributor, aRow, aTerritory, aVan, type Row } from '../backend/make.ts'
import { frame, words } from './frame.ts'
import { drop, putAway, quiet, settles } from './kit.ts'
import { gate, holding, late } from './line.ts'

const { site, open } = frame()

let territories: Row[]
let vans: Row[]
let admin: Login
let cole: Login

beforeEach(async () => {
  const { backend } = site
  const { id: distributor_id } = await aDistributor(backend)
  territories = [
    await aTerritory(backend, distributor_id, { name: '12' }),
    await aTerritory(backend, distributor_id, { name: '14' }),
  ]
  vans = [await aVan(backend, territories[0]!), await aVan(backend, territories[1]!)]
  admin = await backend.login({
    role: 'distributor_admin',
    distributor_id,
    territory_id: territories[0]!.id,
    name: 'Ada',
  })
  cole = await backend.login({ role: 'fieldhand', distributor_id, territory_id: territories[1]!.id, name: 'Cole' })
  for (const part_no of ['A', 'B']) {
    await aRow(backend, 'rn_products', { distributor_id, part_no })
    await aRow(backend, 'rn_stock_moves', {
      distributor_id,
      location_id: vans[0]!.id,
      part_no,
      qty: part_no === 'A' ? 10 : -1,
      reason: 'count',
    })
  }
})

const inventory = (i: 0 | 1) =>
  open(`stock.html?t=${territories[i]!.id}`, { who: i ? cole : admin, now: '2026-10-13T09:00' })
const shows = (page: Page, view: string) => page.locator(`#v-${view}.on`).waitFor()

async function fillTransfer(page: Page, figure: string): Promise<void> {
  await page.locator('#xferBtn').click()
  await shows(page, 'count')
  await settles(() => words(page, '#xferTo')).toBe('14')
  await page.locator('#countRows input').fill(figure)
}

async function press(page: Page, button: string): Promise<void> {
  await page.locator(button).click()
  await page.locator('#rnConfYes').click()
}

async function sent(): Promise<Page> {
  const page = await inventory(0)
  await fillTransfer(page, '3')
  await press(page, '#countPost')
  await shows(page, 'xfer')
  return page
}

const stock = async () =>
  (
    await site.backend.sql(
      `select l.name, m.part_no, sum(m.qty)::float as n, count(*)::int as moves from rn_stock_moves m
  join rn_stock_locations l on l.id = m.location_id where l.id = any ($1) and m.part_no = 'A' group by 1, 2 order by 1`,
      [vans.map(({ id }) => id)],
    )
  ).map(({ name, n, moves }) => [name, n, moves])
const transfers = () =>
  site.backend.sql(
    `select d.status, l.qty_requested::float as qty, d.sent_at is not null as sent from rn_stock_docs d
  join rn_stock_doc_lines l on l.stock_doc_id = d.id where d.location_id = $1 and d.kind = 'transfer'`,
    [vans[0]!.id],
  )

const untouched = [['12', 10, 1]]
const moved = [
  ['12', 7, 2],
  ['14', 3, 1],
]

/** The signal is lost during this act. `arrives`: whether the act reaches the database before that. */
function goneWith(act: string, arrives: boolean): void {
  let isGone = false
  site.line.by(async (call, pass) => {
    if (isGone) return undefined
    isGone = call.method === 'POST' && call.path.includes(act)
    if (!isGone) return pass()
    if (arrives) await pass()
    return undefined
  })
}

const unanswered = /^No answer, so it may or may not have gone through/

test('one van sends, the other signs, and both move once', async () => {
  const ada = await inventory(0)
  await fillTransfer(ada, '12')
  await ada.locator('#countPost').click()
  await settles(() => words(ada, '#countMsg')).toBe(
    'More than is on hand: A (12 of 10). Count the van first if the ledger is wrong.',
  )
  await ada.locator('#countRows input').fill('3')
  expect(await words(ada, '#countRows')).toBe('A 10 7')
  await ada.locator('#countPost').click()
  expect(await words(ada, '#rnConfirm')).toMatch(
    /^Send this transfer to 14\? 1 line, 3 units off 12\. This is YOUR sign-off\./,
  )
  await ada.locator('#rnConfYes').click()
  await shows(ada, 'xfer')
  expect(await words(ada, '#xferState')).toBe('waiting for territory 14 to sign')
  expect([await ada.locator('#xferSign').isVisible(), await ada.locator('#xferVoid').isVisible()]).toEqual([
    false,
    true,
  ])
  expect(await words(ada, '#xferSheet')).toMatch(
    /^Stock transfer between territories 2026-10-13 · 1 line, 3 units .*✓ Ada · [\d/]+, [\d:]+ [AP]M Received by \(territory 14\) not yet signed$/,
  )
  expect(await stock()).toEqual(untouched)

  const page = await inventory(1)
  await settles(() => words(page, '#openXferList')).toBe(
    'From territory 12 — 1 line, 3 units to 14 · waiting for your sign-off Sign for it',
  )
  await page.locator('#openXferList button').click()
  await shows(page, 'xfer')
  const { land } = late(site.line, 'kind=eq.transfer')
  await press(page, '#xferSign')
  await settles(() => words(page, '#xferMsg')).toBe('Signed. 3 units are on your van.')
  expect([
    await words(page, '#xferState'),
    await page.locator('#xferSign, #xferVoid').filter({ visible: true }).count(),
  ]).toEqual(['complete — stock moved', 0])
  expect(await stock()).toEqual(moved)
  await page.locator('#xferBack').click()
  expect(await page.locator('#openXfers').isVisible()).toBe(false)
  land()
  await quiet(page)
  expect(await page.locator('#handRows td:nth-child(4)').allTextContents()).toEqual(['3'])

  // Ada's page doesn't know yet that the transfer was signed, and she declines it.
  await press(ada, '#xferVoid')
  await settles(() => words(ada, '#xferMsg')).toBe(
    'This transfer has changed since you opened it. This is how it stands now.',
  )
  expect(await words(ada, '#xferState')).toBe('complete — stock moved')
})

test.each([true, false])(
  'nobody hears whether it was signed (it was: %s), and the next press settles it',
  async arrives => {
    await sent()
    const page = await inventory(1)
    await page.locator('#openXferList button').click()
    await shows(page, 'xfer')
    goneWith('rn_transfer_sign', arrives)
    await press(page, '#xferSign')
    await settles(() => words(page, '#xferMsg')).toMatch(unanswered)
    site.line.by()
    await press(page, '#xferSign')
    await settles(() => words(page, '#xferMsg')).toBe('Signed. 3 units are on your van.')
    expect([await stock(), await transfers()]).toEqual([moved, [{ status: 'posted', qty: 3, sent: true }]])
  },
)

test('nobody hears whether it was sent: one transfer goes out, and what was typed since is not passed off as sent', async () => {
  const page = await inventory(0)
  for (const arrives of [false, true]) {
    await fillTransfer(page, '3')
    goneWith('rn_transfer_send', arrives)
    await press(page, '#countPost')
    await settles(() => words(page, '#countMsg')).toMatch(unanswered)
    site.line.by()
    await page.locator('#countRows input').fill('4')
    await press(page, '#countPost')
    await shows(page, 'xfer')
    expect(await words(page, '#xferMsg')).toBe(
      arrives ? 'This was already sent, as you see it here. What you changed after that was not saved.' : '',
    )
    await page.locator('#xferBack').click()
  }
  expect((await transfers()).map(({ qty }) => qty as number)).toEqual([4, 3])
})

test('a page that was closed before the answer came says at the next transfer what became of it', async () => {
  const page = await inventory(0)
  await fillTransfer(page, '3')
  goneWith('rn_transfer_send', true)
  await press(page, '#countPost')
  await settles(() => words(page, '#countMsg')).toMatch(unanswered)
  site.line.by()
  const other = await open(`stock.html?t=${territories[0]!.id}`, page.context())
  await other.locator('#xferBtn').click()
  await settles(() => words(other, '#countMsg')).toBe('Your earlier try went through after all: 1 line, 3 units to 14.')
})

test('a transfer comes back when an iPad has dropped the page, and can be sent', async () => {
  const { distributor_id } = territories[0]!
  await aVan(site.backend, await aTerritory(site.backend, String(distributor_id), { name: '13' }))
  const page = await inventory(0)
  await page.locator('#xferBtn').click()
  await shows(page, 'count')
  await page.locator('#xferTo').selectOption('14')
  await page.locator('#countRows input').fill('3')
  await drop(page)
  await settles(() => words(page, '#countMsg')).toMatch(/^What you typed here before is back\./)
  expect(await page.locator('#countRows input').inputValue()).toBe('3')
  await page.locator('#countPost').click()
  expect(await words(page, '#rnConfirm')).toMatch(/^Send this transfer to 14\? 1 line, 3 units off 12\./)
  // The answer comes in the background, and the browser stops the page before the tab has forgotten the sheet.
  const answer = gate()
  site.line.by(holding(answer))
  await page.locator('#rnConfYes').click()
  await page.locator('#v-count[inert]').waitFor()
  await putAway(page)
  const kept = await page.evaluate(() => Object.fromEntries(Object.entries(sessionStorage)))
  await page.addInitScript(items => void Object.assign(sessionStorage, items), kept)
  answer.open()
  await shows(page, 'xfer')
  await page.reload()
  await settles(() => words(page, '#stockMsg')).toBe('Your earlier try went through after all: 1 line, 3 units to 14.')
})

test('of two people who share a van only what it still holds can be sent', async () => {
  const page = await inventory(0)
  await fillTransfer(page, '8')
  const { distributor_id, id: location_id } = vans[0]!
  await aRow(site.backend, 'rn_stock_moves', { distributor_id, location_id, part_no: 'A', qty: -5, reason: 'sale' })
  await press(page, '#countPost')
  await settles(() => words(page, '#countMsg')).toBe(
    'More than is on hand: A (8 of 5). Count the van first if the ledger is wrong.',
  )
  expect([await words(page, '#countRows'), await transfers()]).toEqual(['A 5 -3', []])
})

test('declined, it stays where it is, and a late signature says so', async () => {
  const ada = await sent()
  const page = await inventory(1)
  await page.locator('#openXferList button').click()
  await shows(page, 'xfer')
  await press(ada, '#xferVoid')
  await settles(() => words(ada, '#xferState')).toBe('declined')
  expect(await words(ada, '#xferSheet')).toContain('3 units · DECLINED')
  await press(page, '#xferSign')
  await settles(() => words(page, '#xferMsg')).toBe(
    'This transfer has changed since you opened it. This is how it stands now.',
  )
  expect([await words(page, '#xferState'), await stock()]).toEqual(['declined', untouched])
})

test('a transfer that is slow to come does not take the place of what was begun meanwhile', async () => {
  await sent()
  const page = await inventory(1)
  const paper = gate()
  site.line.by(async ({ path }, pass) => {
    if (path.includes('rpc/rn_transfer?')) await paper.opened
    return pass()
  })
  await page.locator('#openXferList button').click()
  await page.locator('#loadBtn').click()
  await shows(page, 'load')
  paper.open()
  await quiet(page)
  expect(await page.locator('#v-load.on').count()).toBe(1)

  // The transfer's sheet stays open until its signature was saved, because that is where the result is told.
  await page.locator('#loadCancel').click()
  await page.locator('#openXferList button').click()
  await shows(page, 'xfer')
  const signature = gate()
  site.line.by(async ({ path }, pass) => {
    if (path.includes('rn_transfer_sign')) await signature.opened
    return pass()
  })
  await press(page, '#xferSign')
  await settles(() => words(page, '#xferMsg')).toBe('Signing…')
  expect(await page.locator('#v-xfer').evaluate((view: HTMLElement) => view.inert)).toBe(true)
  signature.open()
  await settles(() => words(page, '#xferMsg')).toBe('Signed. 3 units are on your van.')
  await page.locator('#xferBack').click()
  await shows(page, 'hand')
})

test('what somebody else covers is not called empty, and opens to whoever stands in', async () => {
  for (const [file, done] of [
    ['accounts', 'its accounts are kept'],
    ['calendar', 'its calls are planned'],
  ]) {
    const other = await open(`${file}.html?t=${territories[0]!.id}`, { who: cole })
    await settles(() => words(other, 'main')).toBe(
      `Not your territory Territory 12 is not one of yours: ${done} by whoever covers it. Back`,
    )
    // Lists that this page doesn't show must not fail when the tablet is turned.
    await other.setViewportSize({ width: 820, height: 600 })
    // Forms that this page doesn't show must not fail when the page is left.
    await other.reload()
  }
  // If the territory in a link doesn't exist, Cole can only pick his own.
  const lost = await open(`calendar.html?t=${crypto.randomUUID()}`, { who: cole })
  await settles(() => lost.locator('#rnTerrPick .choices a').allInnerTexts()).toEqual(['Territory 14'])
  const page = await open(`stock.html?t=${territories[0]!.id}`, { who: cole })
  await settles(() => words(page, 'main')).toBe(
    'Not your territory Territory 12 is not one of yours: its van is counted and loaded by whoever covers it. Back',
  )
  await aRow(site.backend, 'role_assignments', {
    distributor_id: vans[0]!.distributor_id,
    person_id: cole.id,
    role: 'fieldhand',
    scope_kind: 'territory',
    scope_id: territories[0]!.id,
    starts_on: '2020-01-01',
  })
  await page.reload()
  await shows(page, 'hand')
  await page.locator('#handHead').click()
  await settles(() => page.locator('#handRows td:nth-child(4)').allInnerTexts()).toEqual(['10', '-1'])
})
