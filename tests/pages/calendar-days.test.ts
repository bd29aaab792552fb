// Notices, time off and notes: what a calendar shows besides calls, for one territory or for all of them.
import type { Page } from 'playwright-core'
import { beforeEach, expect, test } from 'vitest'
import type { Login } from '../backend/kit.ts'
import { aGrant, aRow, aTerritory, type Row } from '../backend/make.ts'
import { frame, words } from './frame.ts'
import { settles } from './kit.ts'
import { gate, late, losing, refusing, writes } from './line.ts'
import { now, onDay, onTerritory } from './territory.ts'

const trial = frame()
const { site, open } = trial
const here = onTerritory(trial)

let admin: Login
let manager: Login

beforeEach(async () => {
  const { distributor_id, id: territory_id } = here.territory
  await aGrant(site.backend, distributor_id, 'sales_manager', 'approve_time_off')
  admin = await site.backend.login({ role: 'distributor_admin', distributor_id, name: 'Ann' })
  manager = await site.backend.login({ role: 'sales_manager', distributor_id, territory_id, name: 'Max' })
})

const calendar = (who: Login, query = '') => open(`calendar.html${query}`, { who, now })
const said = (page: Page, line: string) => settles(() => words(page, `#${line}`))
const press = (page: Page, id: string) => page.locator(`#${id}`).click()
const add = (table: string, values: Row) =>
  aRow(site.backend, table, {
    distributor_id: here.territory.distributor_id,
    territory_id: here.territory.id,
    ...values,
  })

async function askFor(page: Page, from: string, to = '', reason = ''): Promise<void> {
  if (!(await page.locator('#mOff.on').count())) await press(page, 'offBtn')
  await page.fill('#offFrom', from)
  if (to) await page.fill('#offTo', to)
  await page.fill('#offReason', reason)
  await press(page, 'offSend')
}

async function write(page: Page, day: string, body: string): Promise<void> {
  if (!(await page.locator('#mNote.on').count())) await press(page, 'noteBtn')
  await page.fill('#noteDay', day)
  await page.fill('#noteBody', body)
  await press(page, 'noteSave')
}

/** What is stored for the territory in a column: the words of its notes, or the first days of time off. */
const onFile = async (table: string, column: string) =>
  (
    await site.backend.sql(`select ${column}::text as it from ${table} where territory_id = $1 order by 1`, [
      here.territory.id,
    ])
  ).map(({ it }) => it)
const notes = () => onFile('rn_calendar_notes', 'body')
const requests = () => onFile('rn_time_off', 'from_date')

test('days off are asked for, declined, and asked for again', async () => {
  const page = await calendar(here.rep)
  await page.locator('#nextWk').click()
  await askFor(page, '2026-10-05', '2026-10-07', 'Family')
  await said(page, 'msg').toBe(
    'Asked for 3 days off, 10/5 to 10/7 — waiting for your manager. The calls on those days stay put until you move them.',
  )
  expect(await onDay(page, '10-06')).toBe('Time off asked')
  await askFor(page, '2026-10-07')
  await said(page, 'offMsg').toBe('You already have time off waiting for approval covering 10/5–10/7.')

  const all = await calendar(admin)
  await all.locator('#nextWk').click()
  await settles(() => onDay(all, '10-07')).toBe('Rae 32 · asked')

  const home = await open('app.html?v=orgreq', { who: manager, now })
  home.on('dialog', dialog => void dialog.accept('Inventory week'))
  await home.locator('#reqWaiting [data-act=decline]').click()
  await said(home, 'reqMsg').toBe('Declined time off 10/05–10/07 for Rae — now declined. Tell the rep.')

  // The rep's page still shows the first request as waiting. It was declined, so a new one is accepted.
  await press(page, 'offSend')
  await said(page, 'msg').toBe(
    'Asked for 1 day off, 10/7 — waiting for your manager. The calls on those days stay put until you move them.',
  )
  expect([await onDay(page, '10-06'), await onDay(page, '10-07')]).toEqual([
    'Time off declined',
    'Time off declined Time off asked',
  ])
  const declined = page.locator('.off.declined').first()
  expect(await declined.getAttribute('title')).toBe('Time off declined — 10/5 to 10/7 · Family · Inventory week')
  expect(await declined.evaluate(strip => getComputedStyle(strip).textDecorationLine)).toBe('line-through')
  await all.reload()
  await all.locator('#nextWk').click()
  await settles(() => onDay(all, '10-07')).toBe('Rae 32 · asked')
  expect(await onDay(all, '10-06')).toBe('')
})

test('the last day off goes along when the first passes it, and stays when the first is earlier', async () => {
  const page = await calendar(here.rep)
  await press(page, 'offBtn')
  const lastDay = async (firstDay: string) => {
    await page.locator('#offFrom').focus()
    await page.keyboard.type(firstDay)
    return page.inputValue('#offTo')
  }
  // After its first two digits, this is a later day: that of the box before, in October.
  expect(await lastDay('10052026')).toBe('2026-10-05')
  await page.locator('#offTo').focus()
  expect(await lastDay('10022026')).toBe('2026-10-05')
})

test('a notice for two territories shows there, and its poster alone changes it', async () => {
  const { distributor_id } = here.territory
  await aTerritory(site.backend, distributor_id, { name: '01' })
  const elsewhere = await aTerritory(site.backend, distributor_id, { name: '21' })
  const all = await calendar(admin)
  await all.locator('[data-day="2026-09-29"] h2').click()
  await press(all, 'noticeBtn')
  await all.locator('[name=title]').fill('Sales meeting')
  await all.locator('[name=all]').uncheck()
  for (const name of ['32', '01']) await all.getByLabel(name, { exact: true }).check()
  await all.locator('[name=save]').click()
  await said(all, 'arrive').toBe('Put "Sales meeting" on the calendars for 01, 32, 9/29/2026.')
  expect(await onDay(all, '09-29')).toBe('Sales meeting 01, 32')

  const seen = async (query: string) => {
    const page = await calendar(admin, query)
    await page.locator('.day').first().waitFor()
    return onDay(page, '09-29')
  }
  expect([await seen(`?t=${here.territory.id}`), await seen(`?t=${elsewhere.id}`)]).toEqual(['Sales meeting', ''])

  const { land } = late(site.line, 'role_assignments')
  const others = await calendar(manager)
  await others.locator('#noticeBtn:disabled').waitFor()
  expect(await others.locator('#pool').isVisible()).toBe(false)
  land()
  await others.locator('.evt').click()
  expect(await others.locator('.modal.on, .day.selected').count()).toBe(0)
  // A manager posts a notice for the territories that they look after, and removes it again.
  await press(others, 'noticeBtn')
  expect(await others.locator('#rnNotice .ticks').innerText()).toBe('32')
  await others.locator('[name=title]').fill('Ride along')
  await others.locator('[name=from]').fill('2026-09-30')
  await others.locator('[name=save]').click()
  await said(others, 'arrive').toBe('Put "Ride along" on the calendar for 32, 9/30/2026.')
  await others.locator('[data-day="2026-09-30"] .evt').click()
  others.on('dialog', dialog => void dialog.accept())
  await others.locator('[name=remove]').click()
  await said(others, 'arrive').toBe('Took "Ride along" off the calendars.')
  expect(await others.locator('.evt').count()).toBe(1)
})

test('a notice comes round again for years, and an absence on a hidden weekend counts', async () => {
  await aRow(site.backend, 'rn_calendar_events', {
    distributor_id: here.territory.distributor_id,
    title: 'Sales meeting',
    from_date: '2024-09-30',
    to_date: '2024-09-30',
    repeat: 'weekly',
    note: '7:30',
  })
  const saturday = { from_date: '2026-10-03', to_date: '2026-10-03', requested_by: here.rep.id }
  await add('rn_time_off', { ...saturday, approved_at: now })
  await add('rn_time_off', { ...saturday, approved_at: now, revoked_at: now })
  const page = await calendar(admin)
  await said(page, 'sub').toBe(
    "Week of 9/27 — 10/3. Every territory's time off, and the notices on their calendars — 1 approved absence in view.",
  )
  expect(await page.locator('.evt').getAttribute('title')).toBe(
    'Sales meeting — 9/30, every week · 7:30 · for every territory · click to edit',
  )
  await page.locator('#wknd').click()
  expect([await onDay(page, '10-03'), await onDay(page, '09-28')]).toEqual(['Rae 32', 'Sales meeting every territory'])
})

test('a note is its writer’s and the admins’ to change', async () => {
  const day = '2026-09-29'
  await add('rn_calendar_notes', { day, body: 'Ride along', created_by: manager.id, created_by_name: 'Max' })
  const page = await calendar(here.rep)
  await settles(() => onDay(page, '09-29')).toBe('Ride along — Max')
  await page.locator('.note').click()
  expect(await page.locator('.modal.on, .selected').count()).toBe(0)

  await page.locator('[data-day="2026-09-30"] .body').click()
  await press(page, 'noteBtn')
  expect(await page.inputValue('#noteDay')).toBe('2026-09-30')
  await press(page, 'noteSave')
  await said(page, 'noteMsg').toBe('The note is empty.')
  await write(page, day, 'Fuel up <b>')
  await said(page, 'msg').toBe('Added the note on Tuesday 9/29.')
  expect(await onDay(page, '09-29')).toBe('Ride along — Max Fuel up <b>')

  const admins = await calendar(admin, `?t=${here.territory.id}`)
  await admins.locator('.note', { hasText: 'Fuel up' }).click()
  await write(admins, '2026-09-30', 'Fuel up first')
  await said(admins, 'msg').toBe('Changed the note on Wednesday 9/30.')
  await admins.locator('.note', { hasText: 'Ride along' }).click()
  await press(admins, 'noteRemove')
  await said(admins, 'msg').toBe('Removed the note on Tuesday 9/29.')

  // The rep's page still shows both notes as they were. Changing only the day there keeps the admin's new words.
  await page.locator('.note', { hasText: 'Fuel up' }).click()
  await page.fill('#noteDay', '2026-10-01')
  await press(page, 'noteSave')
  await said(page, 'noteMsg').toBe(
    'This has changed since you opened it: it stands on Wednesday 9/30. Save again to put yours in its place.',
  )
  await press(page, 'noteSave')
  await settles(() => onDay(page, '10-01')).toBe('Fuel up first')
  await page.locator('.note', { hasText: 'Fuel up' }).click()
  await site.backend.sql('delete from rn_calendar_notes')
  await write(page, day, 'Fuel up last')
  await said(page, 'noteMsg').toBe('Somebody has removed this note. Press Save to put it back.')
  await press(page, 'noteSave')
  await settles(() => onDay(page, '09-29')).toBe('Fuel up last')
  expect(await notes()).toEqual(['Fuel up last'])
})

test('a form begins with today, and what was typed is not thrown away by Escape', async () => {
  const { land } = late(site.line, '/territories')
  const page = await calendar(here.rep)
  expect(await page.locator(':is(#offBtn, #noteBtn):disabled').count()).toBe(2)
  land()
  for (const [button, box, day] of [
    ['noteBtn', '#noteBody', '#noteDay'],
    ['offBtn', '#offReason', '#offFrom'],
  ] as const) {
    await press(page, button)
    expect(await page.inputValue(day)).toBe(now.slice(0, 10))
    await page.fill(box, 'Dentist')
    await page.keyboard.press('Escape')
    await page.locator('#rnConfNo').click()
    expect(await page.inputValue(box)).toBe('Dentist')
    await page.goBack()
    await page.locator('#rnConfYes').click()
    await settles(() => page.locator('.modal.on').count()).toBe(0)
  }
  const all = await calendar(admin)
  await press(all, 'noticeBtn')
  expect(await all.locator('[name=from]').inputValue()).toBe(now.slice(0, 10))
  await all.locator('[name=title]').fill('Meeting')
  await all.keyboard.press('Escape')
  await all.locator('#rnConfNo').click()
  await all.goBack()
  await all.locator('#rnConfNo').click()
  expect(await all.locator('[name=title]').inputValue()).toBe('Meeting')
  await all.locator('[name=cancel]').click()
  await settles(() => all.locator('.modal.on').count()).toBe(0)
})

test('nobody is asked to discard what is being saved', async () => {
  const page = await calendar(here.rep)
  const held = gate()
  site.line.by(async (call, pass) => {
    if (writes(call, 'rn_calendar_notes')) await held.opened
    return pass()
  })
  await write(page, '2026-09-29', 'Fuel up')
  await said(page, 'noteMsg').toBe('Saving…')
  await page.keyboard.press('Escape')
  await page.goBack()
  expect(await page.locator('.modal.on').evaluateAll(all => all.map(({ id }) => id))).toEqual(['mNote'])
  held.open()
  await said(page, 'msg').toBe('Added the note on Tuesday 9/29.')
})

test('an answer that was lost is no second note, and no second request', async () => {
  const page = await calendar(here.rep)
  await page.locator('.day').first().waitFor()
  site.line.by(losing('rn_calendar_notes'))
  await write(page, '2026-09-29', 'Fuel up')
  await said(page, 'msg').toBe('Added the note on Tuesday 9/29.')
  site.line.by(losing('rn_time_off'))
  await askFor(page, '2026-09-30')
  await said(page, 'msg').toMatch(/^Asked for 1 day off, 9\/30 /)

  // From the first save on, no answer comes back: the note is written, but the page can't know.
  let isLost = false
  const losesAll: Parameters<typeof site.line.by>[0] = async (call, pass) => {
    const reply = await pass()
    isLost ||= ['rn_calendar_notes', 'rn_time_off'].some(table => writes(call, table))
    return isLost ? undefined : reply
  }
  site.line.by(losesAll)
  await write(page, '2026-10-01', 'Van service')
  await said(page, 'noteMsg').toBe(
    'No answer, so it may or may not have gone through. Press again when you are back in signal: nothing is written twice.',
  )
  await press(page, 'noteCancel')
  site.line.by()
  await write(page, '2026-10-01', 'Van service')
  await said(page, 'msg').toBe('Added the note on Thursday 10/1.')
  expect([await notes(), await requests()]).toEqual([['Fuel up', 'Van service'], ['2026-09-30']])

  isLost = false
  site.line.by(losesAll)
  await askFor(page, '2026-10-02')
  await said(page, 'offMsg').toBe(
    'No answer, so it may or may not have gone through. Press again when you are back in signal: nothing is written twice.',
  )
  await press(page, 'offSend')
  await said(page, 'offMsg').toBe(
    'No answer, so it may or may not have gone through. Press again when you are back in signal: nothing is written twice.',
  )
})

test('without signal nothing is sent, and what is known stays', async () => {
  await add('rn_calendar_notes', { day: '2026-09-29', body: 'Ride along', created_by: here.rep.id })
  const page = await calendar(here.rep)
  await settles(() => onDay(page, '09-29')).toBe('Ride along')
  await site.line.cut()
  await askFor(page, '2026-09-30', '2026-09-29')
  await said(page, 'offMsg').toBe('The last day is before the first.')
  await askFor(page, '2026-09-30', '2026-09-30')
  await said(page, 'offMsg').toBe('No connection — nothing was sent. A request is not held for later.')
  await press(page, 'offCancel')
  await page.locator('.note').click()
  await press(page, 'noteRemove')
  await said(page, 'noteMsg').toBe(
    'No answer, so it may or may not have gone through. Press again when you are back in signal: nothing is written twice.',
  )
  await site.line.mend()
  await press(page, 'noteRemove')
  await said(page, 'msg').toBe('Removed the note on Tuesday 9/29.')
  expect(await requests()).toEqual([])
})

test('what cannot be read is said to be, and comes when it can', async () => {
  await add('rn_calendar_notes', { day: '2026-09-29', body: 'Ride along', created_by: here.rep.id })
  site.line.by(refusing('rn_calendar_notes'))
  const page = await calendar(here.rep)
  await said(page, 'msg').toBe('Could not read the notes: out of order')
  site.line.by()
  await page.evaluate(() => dispatchEvent(new Event('rn-data-again')))
  await settles(() => onDay(page, '09-29')).toBe('Ride along')
  expect(await page.locator('#msg').textContent()).toBe('')
  site.line.by(refusing('rn_calendar_notes'))
  await write(page, '2026-09-30', 'Fuel up')
  await said(page, 'msg').toBe('Added the note on Wednesday 9/30. Could not read the notes: out of order')
  expect(await onDay(page, '09-29')).toBe('Ride along')
})
