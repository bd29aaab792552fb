// A territory's week. Weeks end on Friday, and North has turned in the one that ended on 9/25.
import type { Page } from 'playwright-core'
import { beforeEach, expect, test } from 'vitest'
import type { Login } from '../backend/kit.ts'
import { aDistributor, aRow, aStore, aTerritory, type Row } from '../backend/make.ts'
import { frame, words } from './frame.ts'
import { quiet, settles } from './kit.ts'
import { gate, refusing } from './line.ts'

const { site, open } = frame()

let distributor_id: string
let north: Row
let south: Row
let rep: Login

const turnIn = (territory: Row, week_ending: string) =>
  aRow(site.backend, 'rn_week_checkins', {
    distributor_id,
    territory_id: territory.id,
    week_ending,
    submitted_at: `${week_ending}T23:00:00Z`,
  })

beforeEach(async () => {
  const { backend } = site
  distributor_id = (await aDistributor(backend)).id
  north = await aTerritory(backend, distributor_id, { name: 'North' })
  south = await aTerritory(backend, distributor_id, { name: 'South' })
  rep = await backend.login({ role: 'fieldhand', distributor_id, territory_id: north.id })
  await aStore(backend, north, { name: 'Alder Ford' })
  await turnIn(north, '2026-09-25')
})

const now = '2026-09-30T09:00'
const week = (page: Page) => page.locator('#week').inputValue()
const covers = (page: Page) => settles(() => words(page, '#sub'))
const alone = '(open — it moves to the next week end if nothing is submitted)'

test('whoever works one territory is led to its sheet, others are asked, and an administrator sees them all', async () => {
  const page = await open('checkin.html', { who: rep, now })
  await covers(page).toBe(`Open — week ending 10/02/2026 ${alone} · North`)
  expect([new URL(page.url()).search, await week(page), await words(page, '#crumb')]).toEqual([
    `?t=${north.id}`,
    '2026-10-02',
    'Home › Territory North › Check-in',
  ])
  expect(await page.locator('#scope').isVisible()).toBe(false)

  const nowhere = await open('checkin.html', {
    who: await site.backend.login({ role: 'fieldhand', distributor_id }),
    now,
  })
  await settles(() => nowhere.locator('#rnTerrPick .choices a').allInnerTexts()).toEqual([
    'Territory North',
    'Territory South',
  ])
  expect(await words(nowhere, '#rnTerrPick')).toContain(
    'A check-in sheet is one territory’s week — pick one to work in.',
  )

  const every = await open('checkin.html', {
    who: await site.backend.login({ role: 'distributor_admin', distributor_id }),
    now,
  })
  await covers(every).toBe(`Open — week ending 10/02/2026 ${alone} · every territory`)
  expect(await words(every, '#title')).toBe('Check-in — every territory')
  await every.locator('#weekBefore').click()
  await covers(every).toContain('09/25/2026')
  const sheet = every.context().waitForEvent('page')
  await every.getByRole('link', { name: 'North' }).click()
  await covers(await sheet).toBe('Week ending 09/25/2026 · North')
  await every.locator('#rnScope').selectOption('Territory South')
  await settles(() => words(every, '#sheet')).toBe('This territory has no accounts yet.')
  await covers(every).toMatch(/week ending 09\/25\/2026 .* South$/)
})

test('a sheet that only others may see is not said to be missing', async () => {
  await turnIn(north, '2026-10-02')
  await turnIn(await aTerritory(site.backend, distributor_id, { name: 'East' }), '2026-10-02')
  await aRow(site.backend, 'rn_week_checkins', { distributor_id, territory_id: south.id, week_ending: '2026-10-02' })
  const manager = await site.backend.login({ role: 'sales_manager', distributor_id, territory_id: north.id })
  const page = await open('checkin.html', { who: manager, now: '2026-10-03T09:00' })
  await settles(() => words(page, '#salesCard .sub')).toContain('1 of 1 check-in sheets turned in.')
  const rows = await page.locator('#orgTbl tbody tr').allInnerTexts()
  expect(rows.map(row => row.split('\t').at(-1))).toEqual(['turned in', 'turned in', '—'])
})

test('any day leads to the end of its week, the arrows from close to close, and a past check-in back to itself', async () => {
  await turnIn(north, '2026-09-11')
  await turnIn(south, '2026-09-18')
  const page = await open(`checkin.html?t=${north.id}`, { who: rep, now })
  await covers(page).toContain('10/02/2026')
  await page.locator('#week').fill('2026-10-05')
  await covers(page).toBe(`Open — week ending 10/02/2026 ${alone} · North`)
  await page.locator('#week').fill('2026-10-06')
  await covers(page).toBe(
    "Open — 2 weeks ending 10/09/2026 (09/26/2026 – 10/09/2026) · North · moved to the Friday — that is when this distributor's week ends.",
  )
  await page.locator('#week').fill('')
  await settles(() => week(page)).toBe('2026-10-09')
  await page.locator('#week').fill('9999-12-31')
  await covers(page).toContain(' · 12/31/9999 is more than a year ahead — check the year.')
  expect(await week(page)).toBe('2026-10-09')

  for (const [arrow, wanted] of [
    ['Before', '2026-09-25'],
    ['Before', '2026-09-18'],
    ['Before', '2026-09-11'],
    ['Before', '2026-09-04'],
    ['After', '2026-09-11'],
  ]) {
    await page.locator(`#week${arrow}`).click()
    expect(await week(page)).toBe(wanted)
  }
  await page.locator('#pastHead').click()
  expect(
    await page
      .locator('#pastList li')
      .allInnerTexts()
      .then(rows => rows.map(row => row.replace(/\s+/g, ' ').trim())),
  ).toEqual(['09/25/2026 1 week turned in 09/25/2026', '09/11/2026 1 week turned in 09/11/2026'])
  await page.locator('#pastList a').first().click()
  await covers(page).toBe('Week ending 09/25/2026 · North')
})

test('whoever checks in late is led to the week that is still open', async () => {
  const page = await open(`checkin.html?t=${north.id}`, { who: rep, now: '2026-10-06T09:00' })
  await covers(page).toContain('10/09/2026')
  const link = 'The week ending 10/02/2026 is still to be turned in ›'
  expect([await words(page, '#coverState'), await words(page, '#closeCard')]).toEqual([
    `Not turned in yet · ${link}`,
    `This period has not finished — 10/09/2026 is still to come. ${link}`,
  ])
  await page.locator('#coverState a').click()
  await covers(page).toContain('10/02/2026')
  await page.locator('#turnIn').click()
  await settles(() => words(page, '#saveMsg')).toBe('Closed. The next period began 10/03/2026.')
  expect(await words(page, '#pastHead')).toBe('Past check-ins (2)')
  await page.locator('#weekAfter').click()
  await settles(() => words(page, '#closeCard')).toBe(
    'This week has not finished — 10/09/2026 is still to come, so there is nothing to turn in yet. The last one that ended was 10/02/2026.',
  )
  await page.locator('#weekBefore').click()
  await page.locator('#reopen').click()
  await page.locator('#rnConfYes').click()
  await settles(() => words(page, '#closeMsg')).toContain('Reopened')
  expect(await words(page, '#pastHead')).toBe('Past check-ins (1)')
})

test('a week that was turned in on another device meanwhile is not covered again', async () => {
  const page = await open(`checkin.html?t=${north.id}`, { who: rep, now })
  await covers(page).toContain('10/02/2026')
  await turnIn(north, '2026-10-02')
  await page.locator('#weekAfter').click()
  await covers(page).toBe(`Open — week ending 10/09/2026 ${alone} · North`)
  await site.backend.sql(
    'update rn_week_checkins set submitted_at = null where territory_id = $1 and week_ending > $2',
    [north.id, '2026-09-25'],
  )
  await page.locator('#weekAfter').click()
  await covers(page).toBe('Open — 3 weeks ending 10/16/2026 (09/26/2026 – 10/16/2026) · North')
})

test('a date that is typed sign by sign is waited for', async () => {
  const page = await open(`checkin.html?t=${north.id}`, { who: rep, now })
  await covers(page).toContain('10/02/2026')
  await page.locator('#week').click({ position: { x: 20, y: 20 } })
  await page.keyboard.type('09132027', { delay: 40 })
  await covers(page).toContain('09/10/2027')
})

test('what could not be read is named, never taken for nothing, and read again', async () => {
  const page = await open(`checkin.html?t=${north.id}`, { who: rep, now })
  await covers(page).toContain('10/02/2026')
  const unread = () => words(page, '#unread')
  site.line.by(refusing('rpc/rn_checkin_sheet'))
  await page.locator('#weekBefore').click()
  await settles(unread).toBe(
    'Could not read the documents, the payouts, the payments, the calls and the equipment agreements, so these figures are short.',
  )
  site.line.by(refusing('rn_week_checkins'))
  await page.locator('#weekAfter').click()
  await settles(unread).toBe('Could not read this week’s sheet, so the sheet can’t be saved yet.')
  site.line.by()
  await page.evaluate(() => dispatchEvent(new Event('rn-data-again')))
  await settles(unread).toBe('')

  site.line.by(refusing('accounts'))
  const other = await open(`checkin.html?t=${north.id}`, { who: rep, now })
  await settles(() => words(other, '#unread')).toBe('Could not read the accounts, so these figures are short.')
  expect(await words(other, '#sheet')).toBe('')
  site.line.by(refusing('rn_week_checkins'))
  await other.reload()
  await settles(() => words(other, '#noAccess')).toContain('Could not read which weeks are turned in: out of order')
  // The message is where the sheet's menus were. A press on it must not be taken for one on them.
  await other.locator('#noAccess').click()
})

test('of two weeks the later one shows, however long the first takes', async () => {
  const page = await open(`checkin.html?t=${north.id}`, { who: rep, now })
  await covers(page).toContain('10/02/2026')
  const held = gate()
  site.line.by(async (call, pass) => {
    if (call.path.includes('rn_checkin_sheet') && call.path.includes('p_end=2026-09-25')) await held.opened
    return pass()
  })
  await page.locator('#weekBefore').click()
  await page.locator('#weekAfter').click()
  await covers(page).toContain('10/02/2026')
  const late = page.waitForResponse(
    answer => answer.url().includes('rn_checkin_sheet') && answer.url().includes('p_end=2026-09-25'),
  )
  held.open()
  await late
  await quiet(page)
  expect([await words(page, '#sub'), await week(page)]).toEqual([expect.stringContaining('10/02/2026'), '2026-10-02'])
})
