// What a territory's calendar shows, and which planned calls it writes by itself.
import type { Page } from 'playwright-core'
import { beforeEach, expect, test } from 'vitest'
import type { Login } from '../backend/kit.ts'
import { aCall, aRow, aStore, aTerritory, type Row } from '../backend/make.ts'
import { frame, words } from './frame.ts'
import { settles } from './kit.ts'
import { late, refusing, type Way } from './line.ts'
import { onDay, onTerritory } from './territory.ts'

const trial = frame()
const { site } = trial
const here = onTerritory(trial)
const { calendar, plan, planned, repeating, writes } = here

let elsewhere: Row
beforeEach(async () => {
  elsewhere = await aTerritory(site.backend, here.territory.distributor_id as string, { name: '21' })
})

test('a series is written once, and a load with nothing to change writes nothing', async () => {
  await repeating('Alpha', 2, '2026-09-28')
  const page = await calendar()
  await settles(() => onDay(page, '09-28')).toBe('Alpha every 2 wk')
  expect(await plan()).toEqual(['09-28', '10-12', '10-26', '11-09', '11-23', '12-07', '12-21'])
  expect(await words(page, '.acct')).toBe('Alpha never called · every 2 wk on the calendar · Mon 9/28 Hide')
  const seen = writes()
  await page.reload()
  await settles(() => onDay(page, '09-28')).toBe('Alpha every 2 wk')
  expect(seen).toEqual([])
})

test('calls of earlier years are not read, however many there were', async () => {
  const store = await repeating('Alpha', 2, '2026-09-28')
  await site.backend.sql(
    `insert into rn_planned_calls (distributor_id, territory_id, account_id, planned_on, status)
     select distributor_id, territory_id, id, date '2025-09-20' - n, 'done' from accounts, generate_series(1, 1000) n where id = $1`,
    [store.id],
  )
  let asked = 0
  site.line.by(({ method, path }, pass) => {
    if (method === 'GET' && path.includes('/rn_planned_calls?')) asked += 1
    return pass()
  })
  const page = await calendar()
  await settles(() => onDay(page, '09-28')).toBe('Alpha every 2 wk')
  // The calls are read once, and again after the calendar has written new ones.
  expect(asked).toBe(2)
})

test('calls made at a store that is off the route stay on their days, and lead nowhere', async () => {
  await repeating('Alpha', 2, '2026-10-12')
  const stores = [await repeating('Beta', 2), await repeating('Gamma', 2)]
  for (const store of stores) await planned(store, '2026-09-28', { status: 'done' })
  await site.backend.sql('update accounts set archived_at = now() where id = $1', [stores[0]!.id])
  await site.backend.sql('update accounts set territory_id = $2 where id = $1', [stores[1]!.id, elsewhere.id])
  const page = await calendar()
  await settles(() => onDay(page, '09-28')).toBe('(gone) called Beta called')
  expect(await page.locator('[data-day="2026-09-28"] a').count()).toBe(0)
  await page.locator('[data-day="2026-09-28"] .call').last().click()
  expect(page.url()).toContain('calendar.html')
})

test('a frequency without a day to start from runs from the first call', async () => {
  const store = await repeating('Alpha', 4)
  await planned(store, '2026-10-06', { pinned: true })
  const page = await calendar()
  await page.locator('#nextWk').click()
  await settles(() => page.locator('[data-day="2026-10-06"] .call.repeats').count()).toBe(1)
  expect(await plan()).toEqual(['10-06', '11-03', '12-01'])
  expect(
    await site.backend.sql(
      'select call_anchor::text, call_dow, call_frequency_weeks from rn_account_settings where account_id = $1',
      [store.id],
    ),
  ).toEqual([{ call_anchor: '2026-10-06', call_dow: 2, call_frequency_weeks: 4 }])
})

test('a late visit makes the last call before it, wherever the store stood then', async () => {
  const store = await repeating('Alpha', 1, '2026-09-14')
  for (const day of ['2026-09-14', '2026-09-21']) await planned(store, day, { rule_date: day })
  await aCall(site.backend, store, { territory_id: elsewhere.id, visit_date: '2026-09-23', visited_by: here.rep.id })
  const page = await calendar()
  await page.locator('#prevWk').click()
  await settles(() => onDay(page, '09-21')).toBe('Alpha called')
  await page.reload()
  await page.locator('#prevWk').click({ clickCount: 2 })
  await settles(() => onDay(page, '09-14')).toBe('Alpha every 1 wk')
  expect((await plan()).slice(0, 3)).toEqual(['09-14', '09-21 done', '09-28'])
})

test('a call that is back on its own day and was made stands there once', async () => {
  const store = await repeating('Alpha', 4, '2026-09-28')
  await planned(store, '2026-09-28', { rule_date: '2026-09-28', pinned: true })
  await aCall(site.backend, store, { visit_date: '2026-09-28', visited_by: here.rep.id })
  const page = await calendar()
  await settles(() => onDay(page, '09-28')).toBe('Alpha called')
  expect(await plan()).toEqual(['09-28 done', '10-26', '11-23', '12-21'])
})

const unread = 'Could not read the whole plan, so nothing on it can be changed: '

test.each<[string, Way, string]>([
  ['the settings', refusing('rn_account_settings'), 'out of order'],
  ['the calls', refusing('rn_planned_calls'), 'out of order'],
])('without %s the plan stays as it is, and is read again later', async (_, way, why) => {
  const store = await repeating('Alpha', 2, '2026-09-28')
  // A call that was moved by hand, and one that stands where the store's rhythm puts it.
  await planned(store, '2026-09-29', { rule_date: '2026-09-28', pinned: true })
  await planned(store, '2026-10-12', { rule_date: '2026-10-12' })
  site.line.by(way)
  const page = await calendar()
  await settles(() => words(page, '#msg')).toBe(unread + why)
  await page.locator('#wknd').click()
  expect(await words(page, '#msg')).toBe(unread + why)
  expect(await plan()).toEqual(['09-29', '10-12'])

  site.line.by()
  await page.evaluate(() => dispatchEvent(new Event('rn-data-again')))
  await settles(() => page.locator('#msg').textContent()).toBe('')
  expect(await plan()).toEqual(['09-29', '10-12', '10-26', '11-09', '11-23', '12-07', '12-21'])
})

test('what somebody else has moved or called meanwhile is theirs', async () => {
  const store = await repeating('Alpha', 0, '2026-09-28')
  for (const day of ['2026-09-28', '2026-10-12', '2026-10-26']) await planned(store, day, { rule_date: day })
  const visit = await aCall(site.backend, store, { visit_date: '2026-09-28' })
  site.line.by(async ({ method }, pass) => {
    if (method === 'DELETE') {
      await site.backend.sql(
        `update rn_planned_calls set planned_on = '2026-10-13', pinned = true where planned_on = '2026-10-12' and account_id = $1`,
        [store.id],
      )
      await site.backend.sql(
        `update rn_planned_calls set status = 'done', visit_id = $2 where planned_on = '2026-09-28' and account_id = $1`,
        [store.id, visit.id],
      )
    }
    return pass()
  })
  const page = await calendar()
  await settles(() => onDay(page, '09-28')).toBe('Alpha called')
  expect(await plan()).toEqual(['09-28 done', '10-13'])
})

test('a plan that somebody else has written to meanwhile, and that cannot be read back, may not be changed', async () => {
  const store = await repeating('Alpha', 4, '2026-09-28')
  let isWritten = false
  site.line.by(async (call, pass) => {
    if (isWritten) return refusing('rn_planned_calls')(call, pass)
    isWritten = call.method === 'POST' && call.path.startsWith('/rest/v1/rn_planned_calls')
    if (isWritten) await planned(store, '2026-10-26', { rule_date: '2026-10-26' })
    return pass()
  })
  const page = await calendar()
  await settles(() => words(page, '#msg')).toBe(`${unread}out of order`)
  expect(await plan()).toEqual(['09-28', '10-26', '11-23', '12-21'])
})

test('settings out of the device’s copy are drawn, and nothing is written by them', async () => {
  const store = await repeating('Alpha', 2, '2026-09-28')
  const page = await calendar()
  await settles(() => onDay(page, '09-28')).toBe('Alpha every 2 wk')
  await page.evaluate(() => window.RN_DATA!.cache())
  await site.backend.sql('update rn_account_settings set call_frequency_weeks = 4 where account_id = $1', [store.id])
  const before = await plan()
  site.line.by(async ({ path }, pass) => (path.includes('/rn_account_settings?') ? undefined : pass()))
  await page.reload()
  await settles(() => words(page, '#msg')).toBe(`${unread}No signal`)
  expect([await onDay(page, '09-28'), await plan()]).toEqual(['Alpha every 2 wk', before])
})

test('stores and visits that cannot be read are said to be', async () => {
  await repeating('Alpha', 2, '2026-09-28')
  site.line.by(refusing('rn_last_visit'))
  const page = await calendar()
  await settles(() => words(page, '#msg')).toBe('Could not read visit history, so "last called" is blank: out of order')
  site.line.by(refusing('rn_account_settings'))
  await page.reload()
  await settles(() => words(page, '#poolList .freq')).toBe('frequency not read')
  site.line.by(refusing('accounts'))
  await page.reload()
  await settles(() => words(page, '#msg')).toBe('Could not read this territory’s accounts: out of order')
  expect(await page.locator('.day, .acct').count()).toBe(0)
})

test('everybody comes to where they may plan, or is told that they may not', async () => {
  const { territory, rep } = here
  const { distributor_id } = territory
  const login = (role: string, territory_id?: string) => site.backend.login({ role, distributor_id, territory_id })
  const admin = await login('distributor_admin')
  const heading = (page: Page) => page.locator('h1:visible').last().innerText()
  const cases: [Login, string, string][] = [
    [rep, '', 'Calendar — territory 32'],
    [await login('fieldhand'), '', 'Which territory?'],
    [rep, `?t=${distributor_id}`, 'Which territory?'],
    [admin, '', 'Calendar — every territory'],
    [admin, `?t=${elsewhere.id}`, 'Calendar — territory 21'],
    [await login('driver'), '', 'No access'],
  ]
  for (const [who, query, expected] of cases) {
    const page = await calendar(query, { who })
    await settles(() => heading(page)).toBe(expected)
  }
  const page = await calendar('', { who: await login('advisor') })
  await page.waitForURL('**/history.html')
})

test('the view is kept on the device, and a hidden weekend is not forgotten', async () => {
  const store = await aStore(site.backend, here.territory, { name: 'Alpha' })
  await planned(store, '2026-10-03', { pinned: true })
  const page = await calendar('', { stored: { rnSpan: '3', rnWeekend: 'true' } })
  await settles(() => words(page, '#msg')).toBe('1 call planned on the weekend — show it.')
  expect([await page.locator('#span').inputValue(), await page.locator('.day').count()]).toEqual(['1', 5])
  await page.locator('#msg .link').click()
  expect([
    await page.locator('.day').count(),
    await page.locator('#msg').textContent(),
    await onDay(page, '10-03'),
  ]).toEqual([7, '', 'Alpha one-off'])
  await page.locator('#span').selectOption('month')
  await page.reload()
  await settles(() => words(page, '#sub')).toMatch(/^September 2026\. /)
  expect(await page.locator('.day').count()).toBe(35)
})

test('a call in a week that its store was paid for bears a mark; only other weeks are asked for', async () => {
  const store = await aStore(site.backend, here.territory, { name: 'Alpha' })
  const { id: account_id, distributor_id } = store
  await planned(store, '2026-09-27', { pinned: true })
  await planned(store, '2026-09-28', { pinned: true })
  const run = await aRow(site.backend, 'rn_spiff_runs', {
    distributor_id,
    account_id,
    run_date: '2026-09-25',
    week_ending: '2026-09-25',
  })
  for (const paid of [1200, 34.5])
    await aRow(site.backend, 'rn_spiff_lines', { distributor_id, account_id, run_id: run.id, payee_name: 'Al', paid })
  let asked = 0
  site.line.by(({ method, path }, pass) => {
    if (method === 'GET' && path.includes('/rn_spiff_lines?')) asked += 1
    return pass()
  })
  const page = await calendar('', { stored: { rnWeekend: '1' } })
  const marks = page.locator('.paid')
  await settles(() => marks.count()).toBe(1)
  expect(await page.locator('[data-day="2026-09-27"] .paid').getAttribute('title')).toBe(
    'Incentive paid — $1,234.50 to this account for the week ending 9/25',
  )
  await page.locator('#wknd').click()
  expect([await marks.count(), asked]).toEqual([0, 1])
  await page.locator('#nextWk').click()
  await settles(() => asked).toBe(2)

  await page.locator('#wknd').click()
  const { land } = late(site.line, 'rn_planned_calls')
  await page.reload()
  await page.locator('#thisWk').click()
  land()
  await settles(() => marks.count()).toBe(1)
})
