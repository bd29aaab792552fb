// Saving a week of incentives: afterwards the payout list has what stood on the screen, and each payout only once.
import type { Page } from 'playwright-core'
import { beforeEach, expect, test } from 'vitest'
import type { Login } from '../backend/kit.ts'
import { aDistributor, aGrant, aRow, aStore, aTerritory, type Row } from '../backend/make.ts'
import { frame, words } from './frame.ts'
import { quiet, settles } from './kit.ts'
import { gate, holding, late, losing, refusing, writes } from './line.ts'

const { site, device, open: openPage } = frame()
const now = '2026-10-09T09:00'

let store: Row
let rep: Login
const people: Record<string, Row> = {}
const columns: Record<string, Row> = {}

const add = (table: string, values: Row) =>
  aRow(site.backend, table, { distributor_id: store.distributor_id, account_id: store.id, ...values })

beforeEach(async () => {
  const { id: distributor_id } = await aDistributor(site.backend)
  const territory = await aTerritory(site.backend, String(distributor_id), { name: 'North' })
  rep = await site.backend.login({ role: 'fieldhand', distributor_id, territory_id: territory.id, name: 'Rae' })
  store = await aStore(site.backend, territory, { name: 'Alder Ford' })
  for (const [name, kind, account_number] of [
    ['Amy Lee', 'advisor', '5555444433332222'],
    ['Bo Ray', 'technician', '4444333322221111'],
    ['Cy Dunn', 'technician', null],
  ] as const)
    people[name] = await add('rn_account_employees', { name, kind, account_number, source: 'spiff-tab' })
  for (const [colour, unit_value] of [
    ['black', 0.5],
    ['platinum', 0.5],
    ['orange', 0.25],
    ['green', 0.25],
  ])
    await add('rn_spiff_rates', {
      account_id: null,
      colour,
      unit_value,
      payout_type: 'Spiff',
      method: 'cash',
      funded_by: 'account',
    })
  const product = await aRow(site.backend, 'rn_products', {
    distributor_id,
    part_no: '5068',
    description: 'Fuel service',
  })
  await add('rn_account_products', { part_no: '5068', active: true, advisor_incentive: 4, tech_incentive: 5 })
  const column = (values: Row) => add('rn_account_spiff_columns', { staff_group: 'technician', ...values })
  columns.service = await column({ staff_group: 'advisor', rate: 4, product_id: product.id })
  columns.black = await column({ kind: 'token', colour: 'black', rate: 0.5, label: 'BLK/PLT', locked: true })
  columns.orange = await column({ kind: 'token', colour: 'orange', rate: 0.25, label: 'ORG/GRN', locked: true, ord: 1 })
  columns.five = await column({ rate: 5, ord: 2 })
})

async function open(on: Parameters<typeof openPage>[1] = { who: rep, now }): Promise<Page> {
  const page = await openPage(`accounts.html?a=${store.id}`, on)
  await unfold(page)
  return page
}
async function unfold(page: Page): Promise<void> {
  await page.locator('#cardSpiff h2').click()
  for (const group of ['advisor', 'technician'])
    await page.locator(`#cardSpiff [data-group=${group}] h3 button`).click()
}
const cell = (page: Page, name: string, column: string) =>
  page.locator(`#cardSpiff [data-key="${people[name]!.id}|${columns[column]!.id}"]`)
const said = (page: Page) => words(page, '#spiffMsg')
const saveCounts = (page: Page) => page.locator('#spiffSave').click()

/** What each person is paid: name, count, amount, way and week. */
const paid = async () =>
  (
    await site.backend.sql(
      `select payee_name, qty::float, paid::float, method, week_ending::text from rn_spiff_lines l join rn_spiff_runs r on r.id = run_id
       where l.account_id = $1 order by payee_name, paid`,
      [store.id],
    )
  ).map(line => Object.values(line).join(' '))
const runs = async () =>
  (await site.backend.sql('select id from rn_spiff_runs where account_id = $1', [store.id])).length

const press = (page: Page, id: string) => page.locator(`#${id}`).click()
const heading = (page: Page, name: string) => page.locator('#cardSpiff th.col button', { hasText: name })

test('a week is counted, saved, corrected and cleared', async () => {
  const page = await open()
  await cell(page, 'Amy Lee', 'service').fill('2')
  await cell(page, 'Bo Ray', 'five').fill('3')
  await cell(page, 'Cy Dunn', 'orange').fill('3')
  await settles(() => said(page)).toBe('this entry $23.75 · cash $0.75 · card $23.00')
  await cell(page, 'Amy Lee', 'service').fill('1+1')
  await saveCounts(page)
  await settles(() => said(page)).toMatch(/ of Amy Lee can’t be read\. Type it again, or empty its box\.$/)
  // Only boxes with 0 are muted: the one to correct has to be seen.
  const muted = () =>
    page.locator('#cardSpiff .nil').evaluateAll(boxes => boxes.map(box => (box as HTMLInputElement).value))
  expect(await muted()).toEqual(['0', '0', '0', '0'])
  // While its section is shut, the box is not on the page.
  await page.locator('#cardSpiff [data-group=advisor] h3 button').click()
  await saveCounts(page)
  await settles(() => said(page)).toBe('“1+1” can’t be read. Type it again, or empty its box.')
  await page.locator('#cardSpiff [data-group=advisor] h3 button').click()
  expect(await muted()).toEqual(['0', '0', '0', '0'])
  await cell(page, 'Amy Lee', 'service').fill('4/2')
  await page.locator('#spiffSave').dblclick()
  await settles(() => said(page)).toBe('Saved 3 lines.')
  expect(await page.locator('#spiffSave').isVisible()).toBe(false)
  const [amy, cy] = ['Amy Lee 2 8 card 2026-10-09', 'Cy Dunn 3 0.75 cash 2026-10-09']
  expect(await paid()).toEqual([amy, 'Bo Ray 3 15 card 2026-10-09', cy])

  // The answer is lost, and the browser may send it again; then somebody presses once more.
  site.line.by(losing('rpc/rn_spiff_save'))
  await cell(page, 'Bo Ray', 'five').fill('9')
  await saveCounts(page)
  await settles(() => said(page)).toMatch(/^No answer/)
  site.line.by()
  await cell(page, 'Bo Ray', 'five').fill('4')
  await saveCounts(page)
  await settles(() => said(page)).toBe('Saved 3 lines.')
  expect([await paid(), await runs()]).toEqual([[amy, 'Bo Ray 4 20 card 2026-10-09', cy], 1])

  for (const [name, column] of [
    ['Amy Lee', 'service'],
    ['Bo Ray', 'five'],
    ['Cy Dunn', 'orange'],
  ] as const)
    await cell(page, name, column).fill('0')
  await saveCounts(page)
  await settles(() => words(page, '#rnConfirm')).toMatch(
    /^Clear this week for Alder Ford\? 3 saved lines come off the payout list\. Cancel Clear$/,
  )
  await press(page, 'rnConfYes')
  await settles(() => said(page)).toBe('Cleared this week: 3 lines removed.')
  expect(await runs()).toBe(0)
  expect(await page.locator('#spiffSave').isVisible()).toBe(false)
})

test('what was typed and never saved waits on the device, and is saved in its own week', async () => {
  const first = await open()
  await cell(first, 'Amy Lee', 'service').fill('2')
  await saveCounts(first)
  await settles(() => said(first)).toBe('Saved 1 line.')
  await cell(first, 'Amy Lee', 'service').fill('5')
  await settles(() => first.evaluate(id => localStorage.getItem(`rn.spiffDraft.${id}`), store.id)).toContain('"5"')
  const device = first.context()
  await first.close()

  const page = await open(device)
  await settles(() => words(page, '#spiffWeekNote')).toMatch(
    /^Restored 1 count typed here on 10\/9 at 9:\d\d AM and never saved/,
  )
  await cell(page, 'Bo Ray', 'five').fill('1')
  await page.getByRole('button', { name: 'Throw them away' }).click()
  await settles(() => words(page, '#rnConfirm')).toContain('2 counts were never saved')
  await press(page, 'rnConfYes')
  await settles(() => cell(page, 'Amy Lee', 'service').inputValue()).toBe('2')

  await cell(page, 'Amy Lee', 'service').fill('5')
  await page.locator('#spiffWeek').fill('2026-10-07')
  await settles(() => words(page, '#unsavedWhat')).toBe(
    'You have unsaved changes to the incentive counts for the week ending 10/9/2026.',
  )
  await press(page, 'unsavedSave')
  await settles(() => said(page)).toBe("Moved to 2026-10-09 — this distributor's week ends on Friday.")
  expect([await page.locator('#spiffWeek').inputValue(), await paid()]).toEqual([
    '2026-10-09',
    ['Amy Lee 5 20 card 2026-10-09'],
  ])

  const sent = gate()
  site.line.by(holding(sent))
  await cell(page, 'Amy Lee', 'service').fill('6')
  await saveCounts(page)
  await settles(() => page.locator('#spiffSave').textContent()).toBe('Saving…')
  await cell(page, 'Bo Ray', 'five').fill('1')
  // The counts are saved, but what the card reads after that fails.
  site.line.by(refusing('rn_spiff_pot'))
  sent.open()
  await settles(() => said(page)).toBe(
    'Saved 1 line. 1 count typed while it saved is on screen and not saved yet — press Save counts again.',
  )
  expect([await cell(page, 'Bo Ray', 'five').inputValue(), await paid()]).toEqual([
    '1',
    ['Amy Lee 6 24 card 2026-10-09'],
  ])
})

test('counts that are typed right after another week’s date do not go to the former week', async () => {
  const page = await open()
  await page.locator('#spiffWeek').focus()
  await page.keyboard.type('10012026')
  await cell(page, 'Amy Lee', 'service').click()
  await page.keyboard.type('21')
  await settles(() => said(page)).toBe("Moved to 2026-10-02 — this distributor's week ends on Friday.")
  expect(await cell(page, 'Amy Lee', 'service').inputValue()).toBe('0')
  await cell(page, 'Amy Lee', 'service').fill('2')
  await saveCounts(page)
  await settles(paid).toEqual(['Amy Lee 2 8 card 2026-10-02'])
})

test('Save, pressed right after another week’s date was typed, saves nothing behind the question that comes', async () => {
  const page = await open()
  await cell(page, 'Amy Lee', 'service').fill('2')
  await page.locator('#spiffWeek').focus()
  await page.keyboard.type('10022026')
  await page.locator('#spiffSave').click()
  await page.getByRole('button', { name: 'Discard' }).click()
  await settles(() => page.locator('#spiffWeek').inputValue()).toBe('2026-10-02')
  await quiet(page)
  expect(await paid()).toEqual([])
})

test('a tablet that sleeps over the end of a week goes on in the week that was being counted, and a link leads to the present one', async () => {
  // The clock of the tests replaces `performance`, which tells the page whether it was opened by a link.
  const tablet = await device({ who: rep })
  await tablet.addInitScript(() => Object.assign(window, { real: performance }))
  await tablet.clock.install({ time: '2026-10-11T18:00-06:00' })
  await tablet.addInitScript(() => {
    performance.getEntriesByType = type => (window as unknown as { real: Performance }).real.getEntriesByType(type)
  })
  const page = await open(tablet)
  await cell(page, 'Amy Lee', 'service').fill('2')
  await saveCounts(page)
  await settles(() => said(page)).toBe('Saved 1 line.')
  await aRow(site.backend, 'rn_payout_copies', {
    distributor_id: store.distributor_id,
    territory_id: store.territory_id,
    week_ending: '2026-10-09',
  })
  const week = () => page.locator('#spiffWeek').inputValue()
  const wakesAt = async (time: string) => {
    await page.clock.setSystemTime(time)
    const loaded = page.waitForEvent('load')
    await page.evaluate(() => document.dispatchEvent(new Event('visibilitychange')))
    await loaded
  }
  const still = () => page.locator('#spiffWeekNote').textContent()
  await wakesAt('2026-10-12T07:00-06:00')
  await unfold(page)
  expect(await still()).toBe(
    'This is still the week ending 10/9/2026, where you were counting. The present one ends on 10/16/2026.',
  )
  await cell(page, 'Bo Ray', 'five').fill('1')
  await saveCounts(page)
  await settles(() => said(page)).toBe('Saved 2 lines. Copied for the bank already? Copy the payouts again.')
  expect(await paid()).toEqual(['Amy Lee 2 8 card 2026-10-09', 'Bo Ray 1 5 card 2026-10-09'])
  // Whoever goes on to count the present week now would still save into the last one.
  expect(await still()).toMatch(/^This is still the week ending 10\/9\/2026/)
  await page.goto('app.html')
  await page.goto(`accounts.html?a=${store.id}`)
  await settles(week).toBe('2026-10-16')
  await settles(still).toBe('For last week’s counts, choose the week ending 10/9/2026.')

  await unfold(page)
  await page.locator('#spiffWeek').fill('2026-10-09')
  await settles(() => cell(page, 'Bo Ray', 'five').inputValue()).toBe('1')
  // The way back from a page to which the record has led isn't a link like others.
  await page.locator('#toTracker').click()
  await page.locator('#crumb').getByRole('link', { name: 'Alder Ford' }).click()
  await settles(still).toMatch(/^This is still the week ending 10\/9\/2026/)
  await wakesAt('2026-10-14T07:00-06:00')
  await settles(week).toBe('2026-10-09')
  // A week later, nobody is in the middle of those counts any more.
  await wakesAt('2026-10-21T07:00-06:00')
  await settles(week).toBe('2026-10-23')
  // Whoever comes from the payouts of another week corrects that one, also if the browser loads the page again meanwhile.
  await page.goto(`accounts.html?a=${store.id}&week=2026-10-09`)
  await settles(week).toBe('2026-10-09')
  expect(await still()).toBe('')
  await wakesAt('2026-10-22T07:00-06:00')
  await settles(still).toMatch(/^This is still the week ending 10\/9\/2026/)
  await wakesAt('2026-10-28T07:00-06:00')
  await settles(week).toBe('2026-10-30')
  await settles(still).toBe('For last week’s counts, choose the week ending 10/23/2026.')
  // On its last day, the week itself is counted and turned in.
  await wakesAt('2026-10-30T07:00-06:00')
  await settles(week).toBe('2026-10-30')
  expect(await still()).toBe('')
})

test('without signal the card says that it could not be read', async () => {
  const first = await open()
  const device = first.context()
  await first.close()
  site.line.by(async () => undefined)
  const page = await openPage(`accounts.html?a=${store.id}`, device)
  await settles(() => words(page, '#spiffSub')).toBe('not read')
  await page.locator('#cardSpiff h2').click()
  await settles(() => words(page, '#spiffBody')).toBe('Could not read the incentives: No signal')
})

test('what was typed outlasts a card that cannot be read, and is paid in the week whose date it stood under', async () => {
  const first = await open()
  await cell(first, 'Amy Lee', 'service').fill('5')
  await settles(() => first.evaluate(id => localStorage.getItem(`rn.spiffDraft.${id}`), store.id)).toContain('"5"')
  const device = first.context()
  await first.close()

  const openCard = async () => {
    const page = await openPage(`accounts.html?a=${store.id}`, device)
    await page.locator('#cardSpiff h2').click()
    return page
  }
  site.line.by(refusing('rn_spiff_rates'))
  const blind = await openCard()
  await settles(() => words(blind, '#spiffBody')).toBe('Could not read the incentives: out of order')
  site.line.by(refusing('rpc/rn_spiff_week'))
  await blind.locator('#spiffWeek').fill('2026-10-02')
  await settles(() => words(blind, '#spiffWeekNote')).toBe("Could not read this week's counts: out of order")
  await blind.close()
  site.line.by()
  // The part of the restored column has been taken off the shelf since.
  await site.backend.sql('update rn_account_products set active = false where account_id = $1', [store.id])
  const page = await openCard()
  await settles(() => words(page, '#spiffWeekNote')).toMatch(/^Restored 1 count/)
  await saveCounts(page)
  await settles(() => said(page)).toBe('Saved 1 line.')

  const [asked, slow] = [gate(), gate()]
  site.line.by(async ({ path }, pass) => {
    if (path.includes('rn_spiff_week')) {
      asked.open()
      await slow.opened
    }
    return pass()
  })
  await page.locator('[data-group=technician] h3 button').click()
  await page.locator('#spiffWeek').fill('2026-10-02')
  await asked.opened
  // The boxes are still those of the former week, and take nothing.
  await cell(page, 'Bo Ray', 'five').click({ force: true })
  await page.keyboard.type('9')
  expect(await cell(page, 'Bo Ray', 'five').inputValue()).toBe('0')
  slow.open()
  await cell(page, 'Bo Ray', 'five').click()
  await page.keyboard.type('7')
  await saveCounts(page)
  await settles(() => said(page)).toMatch(/^Saved 1 line\./)
  expect(await paid()).toEqual(['Amy Lee 5 20 card 2026-10-09', 'Bo Ray 7 35 card 2026-10-02'])
})

test('money of a column that has left the grid stays on the payout list, and is not paid a second time', async () => {
  const active = (on: boolean) =>
    site.backend.sql('update rn_account_products set active = $1 where account_id = $2', [on, store.id])
  const page = await open()
  await cell(page, 'Amy Lee', 'service').fill('3')
  await saveCounts(page)
  await settles(() => said(page)).toBe('Saved 1 line.')
  const amy = 'Amy Lee 3 12 card 2026-10-09'

  await active(false)
  const later = await open()
  await settles(() => words(later, '#spiffWeekNote')).toBe(
    '1 line from an earlier save ($12.00) cannot be shown in the grid — it is still on the payout list and saving keeps it.',
  )
  await cell(later, 'Bo Ray', 'five').fill('1')
  await saveCounts(later)
  await settles(() => said(later)).toBe('Saved 1 line.')
  expect(await paid()).toEqual([amy, 'Bo Ray 1 5 card 2026-10-09'])
  await active(true)

  const rebuilt = await open()
  await settles(() => cell(rebuilt, 'Amy Lee', 'service').inputValue()).toBe('3')
  await press(rebuilt, 'spRebuild')
  await press(rebuilt, 'rnConfYes')
  await press(rebuilt, 'spBuildGo')
  const count = rebuilt.locator('#cardSpiff [data-group=advisor] td input').first()
  await count.fill('3')
  await saveCounts(rebuilt)
  await settles(() => words(rebuilt, '#askBody')).toMatch(
    /^1 line \(\$12\.00\) is left from columns that this grid no longer has/,
  )
  await rebuilt.getByRole('button', { name: 'Take them off' }).click()
  await settles(() => said(rebuilt)).toBe('Saved 1 line.')
  expect(await paid()).toEqual([amy, 'Bo Ray 1 5 card 2026-10-09'])
})

test('one more count changes nobody else’s pay, whatever has been set since; a column that is removed takes none along', async () => {
  const page = await open()
  await cell(page, 'Bo Ray', 'five').fill('7')
  await saveCounts(page)
  await settles(() => said(page)).toBe('Saved 1 line.')
  const set = (column: string, rate: number) =>
    site.backend.sql('update rn_account_spiff_columns set rate = $1 where id = $2', [rate, columns[column]!.id])
  await set('five', 6)

  const later = await open()
  await cell(later, 'Cy Dunn', 'five').fill('1')
  await settles(() => said(later)).toBe('this entry $41.00 · cash $0.00 · card $41.00')
  await saveCounts(later)
  await settles(() => said(later)).toBe('Saved 2 lines.')
  expect(await paid()).toEqual(['Bo Ray 7 35 card 2026-10-09', 'Cy Dunn 1 6 card 2026-10-09'])
  // Once a wrong rate is corrected, the button "Pay all as set today" pays all counts at the new one.
  await quiet(later)
  const slow = late(site.line, 'rn_spiff_pot')
  await later.getByRole('button', { name: 'Pay all as set today' }).click()
  await settles(paid).toEqual(['Bo Ray 7 42 card 2026-10-09', 'Cy Dunn 1 6 card 2026-10-09'])
  await settles(() => words(later, '#spiffWeekNote')).toBe('')

  await slow.asked
  await heading(later, '$6.00').click()
  await press(later, 'spopDel')
  await press(later, 'removeOk')
  await settles(() => said(later)).toBe('Removed the $6.00 column.')
  // A read that began before the column was removed is answered late. It must not replace the message.
  slow.land()
  await quiet(later)
  expect(await said(later)).toBe('Removed the $6.00 column.')
  await cell(later, 'Bo Ray', 'orange').fill('2')
  await saveCounts(later)
  await settles(() => said(later)).toBe('Saved 1 line.')
  expect(await paid()).toEqual([
    'Bo Ray 2 0.5 cash 2026-10-09',
    'Bo Ray 7 42 card 2026-10-09',
    'Cy Dunn 1 6 card 2026-10-09',
  ])
})

test('of two devices with one week open the second is told, and keeps what was typed there', async () => {
  const [mine, theirs] = [await open(), await open()]
  await cell(theirs, 'Amy Lee', 'service').fill('5')
  await saveCounts(theirs)
  await settles(() => said(theirs)).toBe('Saved 1 line.')
  await cell(mine, 'Amy Lee', 'service').fill('4')
  await cell(mine, 'Bo Ray', 'five').fill('1')
  await saveCounts(mine)
  await settles(() => said(mine)).toBe(
    'This week was changed elsewhere. 2 counts typed here are on screen and not saved yet — press Save counts again.',
  )
  expect(await paid()).toEqual(['Amy Lee 5 20 card 2026-10-09'])
  await saveCounts(mine)
  await settles(() => said(mine)).toBe('Saved 2 lines.')
  expect([await paid(), await runs()]).toEqual([['Amy Lee 4 16 card 2026-10-09', 'Bo Ray 1 5 card 2026-10-09'], 1])
})

test('counts whose answer was lost, and which were moved to another week since, are not saved again', async () => {
  const page = await open()
  const loseAnswer = async (on: Page) => {
    site.line.by(losing('rpc/rn_spiff_save'))
    await saveCounts(on)
    await settles(() => said(on)).toMatch(/^No answer/)
    site.line.by()
  }
  const moveTo = (week: string) =>
    site.backend.sql('update rn_spiff_runs set week_ending = $1 where account_id = $2', [week, store.id])
  await cell(page, 'Bo Ray', 'five').fill('3')
  await loseAnswer(page)
  await moveTo('2026-10-02')
  await cell(page, 'Amy Lee', 'service').fill('1')
  const device = page.context()
  await settles(() => page.evaluate(id => localStorage.getItem(`rn.spiffDraft.${id}`), store.id)).toContain('"1"')
  await page.close()

  // The device has kept both the count that was sent and the one that was typed after it.
  const later = await open(device)
  await settles(() => words(later, '#spiffWeekNote')).toMatch(/^Restored 2 counts/)
  await saveCounts(later)
  await settles(() => said(later)).toBe(
    'This week was changed elsewhere. Now paid in another week: Bo Ray ($15.00). 1 count typed here is on screen and not saved yet — press Save counts again.',
  )
  await saveCounts(later)
  await settles(() => said(later)).toBe('Saved 1 line.')
  expect(await paid()).toEqual(['Amy Lee 1 4 card 2026-10-09', 'Bo Ray 3 15 card 2026-10-02'])
})

test('of a corrected count that was moved to another week only the difference is still to be paid', async () => {
  const page = await open()
  await cell(page, 'Bo Ray', 'five').fill('2')
  await cell(page, 'Cy Dunn', 'five').fill('4')
  await saveCounts(page)
  await settles(() => said(page)).toBe('Saved 2 lines.')
  await cell(page, 'Bo Ray', 'five').fill('5')
  await cell(page, 'Cy Dunn', 'five').fill('3')
  await site.backend.sql('update rn_spiff_runs set week_ending = $1 where account_id = $2', ['2026-10-02', store.id])
  await saveCounts(page)
  await settles(() => said(page)).toBe(
    'This week was changed elsewhere. Now paid in another week: Bo Ray, Cy Dunn ($30.00). This week pays only the rest. ' +
      'You typed less here than was paid there: correct it in that week. 1 count typed here is on screen and not saved yet — press Save counts again.',
  )
  await saveCounts(page)
  await settles(() => said(page)).toBe('Saved 1 line.')
  expect(await paid()).toEqual([
    'Bo Ray 2 10 card 2026-10-02',
    'Bo Ray 3 15 card 2026-10-09',
    'Cy Dunn 4 20 card 2026-10-02',
  ])

  await cell(page, 'Bo Ray', 'five').fill('4')
  await site.backend.sql('delete from rn_spiff_lines where qty = 3 and account_id = $1', [store.id])
  await saveCounts(page)
  await settles(() => said(page)).toBe(
    'This week was changed elsewhere. Some counts that you corrected are not in this week any more: check whether another week pays them. ' +
      '1 count typed here is on screen and not saved yet — press Save counts again.',
  )
})

test('a correction of a past week leaves the tokens in hand, the maker of a share and the report on record as they were', async () => {
  const pat = (people.Pat = await add('rn_account_employees', { name: 'Pat', kind: 'parts' }))
  const report = { basis: 'dms', source_file: 'July.xlsx', period_start: '2026-07-01', period_end: '2026-07-31' }
  const run = await add('rn_spiff_runs', { run_date: '2026-10-02', week_ending: '2026-10-02', ...report })
  const line = (values: Row) => add('rn_spiff_lines', { run_id: run.id, ...values })
  await line({
    employee_id: pat.id,
    payee_name: 'Pat',
    staff_group: 'parts',
    paid_for: 'total',
    payout_type: 'GM',
    method: 'card',
    funded_by: 'oem',
    qty: 1,
    paid: 12.5,
  })
  await line({
    employee_id: people['Bo Ray']!.id,
    payee_name: 'Bo Ray',
    staff_group: 'technician',
    column_id: columns.black!.id,
    method: 'cash',
    qty: 2,
    paid: 1,
  })
  // Bo has retired since. He stays on the grid until his payout is taken off.
  await site.backend.sql('update rn_account_employees set retired_at = now() where id = $1', [people['Bo Ray']!.id])
  await add('rn_account_settings', { spiff_pay_technician: 'card' })

  const page = await open()
  await page.locator('#spiffWeek').fill('2026-10-02')
  await settles(() => said(page)).toBe('Showing what is saved for this week.')
  await cell(page, 'Cy Dunn', 'black').fill('4')
  // Bo was paid in cash, and still is. Pat's share and the new counts go by card, as the account has it now.
  await settles(() => said(page)).toBe('this entry $15.50 · cash $1.00 · card $14.50')
  await saveCounts(page)
  await settles(() => said(page)).toMatch(/^Saved 3 lines\./)
  expect(await paid()).toEqual([
    'Bo Ray 2 1 cash 2026-10-02',
    'Cy Dunn 4 2 card 2026-10-02',
    'Pat 1 12.5 card 2026-10-02',
  ])
  const kept = await site.backend.sql(
    'select basis, source_file, period_start::text, period_end::text, payout_type from rn_spiff_runs r join rn_spiff_lines l on run_id = r.id where payee_name = $1',
    ['Pat'],
  )
  expect(kept).toEqual([{ ...report, payout_type: 'GM' }])

  await cell(page, 'Bo Ray', 'black').fill('0')
  await saveCounts(page)
  await settles(paid).toEqual(['Cy Dunn 4 2 card 2026-10-02', 'Pat 1 12.5 card 2026-10-02'])
  await cell(page, 'Bo Ray', 'black').waitFor({ state: 'detached' })
})

test('cash that a turned-in sheet has claimed stays there, and a correction goes with the next one', async () => {
  const page = await open()
  await cell(page, 'Bo Ray', 'black').fill('10')
  await cell(page, 'Amy Lee', 'service').fill('1')
  await saveCounts(page)
  await settles(() => said(page)).toBe('Saved 2 lines.')
  const { distributor_id, territory_id } = store
  const sheet = { distributor_id, territory_id, week_ending: '2026-10-09', submitted_at: '2026-10-09T15:00:00Z' }
  await aRow(site.backend, 'rn_week_checkins', sheet)

  await cell(page, 'Bo Ray', 'black').fill('12')
  await saveCounts(page)
  await settles(() => said(page)).toMatch(/^This week was changed elsewhere\./)
  expect(await words(page, '#spiffWeekNote')).toBe(
    'This week is turned in. Bank payouts stay in it; cash that you count from now on is claimed with the week ending 10/16/2026.',
  )
  const claims = async () =>
    (
      await site.backend.sql(
        `select week_ending::text, sum(qty)::float as qty, sum(paid)::float as paid from rn_sheet_payouts
         where account_id = $1 and method = 'cash' group by 1 order by 1`,
        [store.id],
      )
    ).map(line => Object.values(line).join(' '))
  for (const [typed, entry, next] of [
    ['12', 'this entry $10.00 · cash $6.00 · card $4.00', '2 1'],
    ['7', 'this entry $7.50 · cash $3.50 · card $4.00', '-3 -1.5'],
  ] as const) {
    await cell(page, 'Bo Ray', 'black').fill(typed)
    await settles(() => said(page)).toBe(entry)
    await saveCounts(page)
    await settles(() => said(page)).toBe('Saved 3 lines.')
    // Wait until the card was read again: what is typed before that counts as typed during the save.
    await quiet(page)
    expect(await claims()).toEqual(['2026-10-09 10 5', `2026-10-16 ${next}`])
    expect(await cell(page, 'Bo Ray', 'black').inputValue()).toBe(typed)
  }
})

test('a parts share that was typed and not saved is back once the grid is rebuilt', async () => {
  const pat = await add('rn_account_employees', { name: 'Pat', kind: 'parts' })
  const page = await open()
  await page.locator('#cardSpiff [data-group=parts] h3 button').click()
  const share = page.locator(`[data-key="${pat.id}|part:oem"]`)
  await share.fill('12.5')
  await settles(() => said(page)).toBe('this entry $12.50 · cash $0.00 · card $12.50')
  await cell(page, 'Amy Lee', 'service').fill('3')
  await press(page, 'spRebuild')
  await settles(() => words(page, '#rnConfirm')).toContain('1 unsaved count will be lost.')
  await press(page, 'rnConfYes')
  await press(page, 'spBuildGo')
  await settles(() => share.inputValue()).toBe('12.5')
  await saveCounts(page)
  await settles(() => said(page)).toBe('Saved 1 line.')
})

test('what the bank pays of a turned-in week stays, and a correction is paid on top of it', async () => {
  const pat = await add('rn_account_employees', { name: 'Pat', kind: 'parts' })
  const page = await open()
  await page.locator('#cardSpiff [data-group=parts] h3 button').click()
  const share = page.locator(`[data-key="${pat.id}|part:oem"]`)
  const save = async () => {
    await saveCounts(page)
    await settles(() => said(page)).toMatch(/^Saved/)
  }
  await cell(page, 'Amy Lee', 'service').fill('2')
  await share.fill('12.5')
  await save()
  const { distributor_id, territory_id } = store
  const sheet = { distributor_id, territory_id, week_ending: '2026-10-09', submitted_at: '2026-10-09T15:00:00Z' }
  await aRow(site.backend, 'rn_week_checkins', sheet)
  await cell(page, 'Amy Lee', 'service').fill('3')
  await saveCounts(page)
  await settles(() => said(page)).toMatch(/^This week was changed elsewhere\./)
  for (const [count, amount, lines] of [
    ['3', '20', ['Amy Lee 1 4 card', 'Amy Lee 2 8 card', 'Pat 1 7.5 card', 'Pat 1 12.5 card']],
    ['1', '12', ['Amy Lee -1 -4 card', 'Amy Lee 2 8 card', 'Pat 1 -0.5 card', 'Pat 1 12.5 card']],
    ['2', '12.5', ['Amy Lee 2 8 card', 'Pat 1 12.5 card']],
  ] as const) {
    await cell(page, 'Amy Lee', 'service').fill(count)
    await share.fill(amount)
    await save()
    await settles(paid).toEqual(lines.map(line => `${line} 2026-10-09`))
    expect(Number(await share.inputValue())).toBe(Number(amount))
  }
})

test('tokens that were saved as cash go on the card with the rest, if whoever sets it says so', async () => {
  const page = await open()
  await cell(page, 'Bo Ray', 'black').fill('2')
  await saveCounts(page)
  await settles(() => said(page)).toBe('Saved 1 line.')
  await page.locator('#cardSpiff [data-group=technician] [data-pay]').selectOption('card')
  await settles(() => words(page, '#rnConfirm')).toContain('1 count is paid by the settings from when it was saved.')
  expect(await paid()).toEqual(['Bo Ray 2 1 cash 2026-10-09'])
  await press(page, 'rnConfYes')
  await settles(paid).toEqual(['Bo Ray 2 1 card 2026-10-09'])
})

test('nobody is asked about saved counts while another week is coming up: the answer would change that one', async () => {
  const page = await open()
  await cell(page, 'Bo Ray', 'black').fill('2')
  await saveCounts(page)
  await settles(() => said(page)).toBe('Saved 1 line.')
  await quiet(page)
  const [chosen, week] = [gate(), gate()]
  site.line.by(async (call, pass) => {
    if (writes(call, 'rn_account_settings')) await chosen.opened
    if (call.path.includes('rn_spiff_week')) await week.opened
    return pass()
  })
  await page.locator('#cardSpiff [data-group=technician] [data-pay]').selectOption('card')
  await page.locator('#spiffWeek').fill('2026-10-02')
  chosen.open()
  await quiet(page, () => 1)
  week.open()
  await settles(() => cell(page, 'Bo Ray', 'black').inputValue()).toBe('0')
  await quiet(page)
  expect(await page.locator('#rnConfirm').isVisible()).toBe(false)
})

test('a date that is chosen before the card is read replaces neither the present week nor that of unsaved counts', async () => {
  const draft = {
    at: '2026-10-03T15:00:00Z',
    week: '2026-10-02',
    counts: { [`${people['Bo Ray']!.id}|${columns.five!.id}`]: '3' },
  }
  for (const [week, stored] of [
    ['2026-10-09', {}],
    ['2026-10-02', { [`rn.spiffDraft.${store.id}`]: JSON.stringify(draft) }],
  ] as const) {
    const rules = late(site.line, 'default_markup')
    const page = await openPage(`accounts.html?a=${store.id}`, { who: rep, now, stored })
    await page.locator('#cardSpiff h2').click()
    await rules.asked
    await settles(() => words(page, '#spiffSub')).toBe('Reading…')
    await page.locator('#spiffWeek').fill('2026-10-06')
    rules.land()
    await page.locator('#cardSpiff [data-group=advisor] h3 button').click()
    expect(await page.locator('#spiffWeek').inputValue()).toBe(week)
    await cell(page, 'Amy Lee', 'service').fill('2')
    await saveCounts(page)
    await settles(() => said(page)).toMatch(/^Saved/)
  }
  expect((await paid()).toSorted()).toEqual([
    'Amy Lee 2 8 card 2026-10-02',
    'Amy Lee 2 8 card 2026-10-09',
    'Bo Ray 3 15 card 2026-10-02',
  ])
})

test('unsaved counts of a past week that turn out to be saved leave the card on the present week', async () => {
  const first = await open()
  await cell(first, 'Amy Lee', 'service').fill('2')
  await saveCounts(first)
  await settles(() => said(first)).toBe('Saved 1 line.')
  const counts = { [`${people['Amy Lee']!.id}|${columns.service!.id}`]: '2' }
  const draft = JSON.stringify({ at: '2026-10-09T15:00:00Z', week: '2026-10-09', counts })
  const page = await open({ who: rep, now: '2026-10-14T09:00', stored: { [`rn.spiffDraft.${store.id}`]: draft } })
  await settles(() => page.locator('#spiffWeek').inputValue()).toBe('2026-10-16')
  await settles(() => cell(page, 'Amy Lee', 'service').inputValue()).toBe('0')
})

test('unsaved counts of a past week say which week they opened, also once they are thrown away', async () => {
  const counts = { [`${people['Amy Lee']!.id}|${columns.service!.id}`]: '2' }
  const draft = JSON.stringify({ at: '2026-10-09T15:00:00Z', week: '2026-10-09', counts })
  const page = await open({ who: rep, now: '2026-10-12T07:00', stored: { [`rn.spiffDraft.${store.id}`]: draft } })
  const notes = () => words(page, '#spiffWeekNote')
  const still = 'This is still the week ending 10/9/2026, where you were counting. The present one ends on 10/16/2026.'
  await settles(notes).toMatch(new RegExp(`^${still} Restored 1 count typed here`))
  await page.getByRole('button', { name: 'Throw them away' }).click()
  await press(page, 'rnConfYes')
  await settles(notes).toBe(still)
  const linked = await openPage(`accounts.html?a=${store.id}&week=2026-10-02`, {
    who: rep,
    now,
    stored: { [`rn.spiffDraft.${store.id}`]: draft },
  })
  await settles(() => linked.locator('#spiffWeekNote').textContent()).toMatch(
    /^This is still the week ending 10\/9\/2026, where you were counting\. For the one you came from, choose the week ending 10\/2\/2026\./,
  )
  // Nobody has to be told of a week that they have chosen.
  for (const week of ['2026-10-16', '2026-10-09']) {
    const read = page.waitForResponse(answer => answer.url().includes(`p_week=${week}`))
    await page.locator('#spiffWeek').fill(week)
    await read
    await settles(notes).toBe('')
  }
})

test('a card that was opened before the distributor’s week end could be read shows the right week afterwards', async () => {
  await aRow(site.backend, 'rn_distributor_settings', { distributor_id: store.distributor_id, week_ends_on: 3 })
  site.line.by(refusing('rn_distributor_settings'))
  const page = await openPage(`accounts.html?a=${store.id}`, { who: rep, now })
  await page.locator('#cardSpiff h2').click()
  await settles(() => words(page, '#spiffBody')).toBe('Could not read the incentives: out of order')
  site.line.by()
  await page.evaluate(() => dispatchEvent(new Event('rn-data-again')))
  await page.locator('#cardSpiff [data-group=advisor] h3 button').waitFor()
  expect(await page.locator('#spiffWeek').inputValue()).toBe('2026-10-07')
})

test('counts are paid in the week that was chosen last, also when another one is still being read', async () => {
  const page = await open()
  const week = page.locator('#spiffWeek')
  const chooseOther = async () => {
    const other = late(site.line, 'p_week=2026-10-02')
    await week.fill('2026-10-02')
    await other.asked
    return other
  }
  let other = await chooseOther()
  await week.fill('2026-10-09')
  await quiet(page, () => 1)
  other.land()
  await quiet(page)
  await cell(page, 'Amy Lee', 'service').fill('2')
  await saveCounts(page)
  await settles(() => said(page)).toBe('Saved 1 line.')
  expect([await week.inputValue(), await paid()]).toEqual(['2026-10-09', ['Amy Lee 2 8 card 2026-10-09']])

  // The other week arrives while somebody is typing a date.
  other = await chooseOther()
  await week.focus()
  await page.keyboard.type('10')
  other.land()
  await settles(() => cell(page, 'Amy Lee', 'service').inputValue()).toBe('0')
  await page.keyboard.type('09')
  await settles(() => cell(page, 'Amy Lee', 'service').inputValue()).toBe('2')
  expect(await week.inputValue()).toBe('2026-10-09')
})

test('a store that splits it among its people gets one rebate a week', async () => {
  await add('rn_account_settings', { spiff_mode: 'rebate' })
  const page = await openPage(`accounts.html?a=${store.id}`, { who: rep, now })
  await page.locator('#cardSpiff h2').click()
  for (const [typed, lines] of [
    ['40', ['Alder Ford 1 40 check 2026-10-09']],
    ['45.5', ['Alder Ford 1 45.5 check 2026-10-09']],
  ] as const) {
    await page.locator('#sp_rebate').fill(typed)
    await saveCounts(page)
    await settles(paid).toEqual(lines)
    await settles(() => said(page)).toBe('Saved 1 line.')
  }
  await settles(() => page.locator('#sp_rebate').inputValue()).toBe('45.50')
  await page.locator('#sp_rebate').fill('0')
  await saveCounts(page)
  await press(page, 'rnConfYes')
  await settles(() => said(page)).toBe('Cleared this week: 1 line removed.')
  expect(await runs()).toBe(0)
})

test('columns are added, renamed and removed under what is typed in them', async () => {
  const page = await open()
  await cell(page, 'Bo Ray', 'five').fill('2')
  const add = page.locator('#cardSpiff [data-group=technician] [data-act=addColumn]')
  await add.click()
  await settles(() => words(page, '#spopTitle')).toBe('$1.00')
  await page.locator('#spopRate').fill('5')
  await press(page, 'spopDone')
  await settles(() => words(page, '#spopMsg')).toBe(
    "Technicians already have a $5.00 column — change that one's rate, or pick a rate the grid does not have.",
  )
  await page.locator('#spopRate').fill('7.5')
  await page.locator('#spopName').fill('Alignment')
  await page.locator('#spopName').press('Enter')
  await heading(page, 'Alignment').filter({ hasText: '$7.50' }).waitFor()
  await settles(() => page.locator('#spiffPop').isVisible()).toBe(false)

  // The answer about the next column comes late. By then somebody renames another column, and that form has to stay.
  const added = gate()
  site.line.by(async (call, pass) => {
    if (writes(call, 'rn_account_spiff_columns')) await added.opened
    return pass()
  })
  await add.click()
  await heading(page, 'Alignment').click()
  await page.locator('#spopName').fill('')
  added.open()
  await heading(page, '$1.00').waitFor()
  await press(page, 'spopDone')
  await heading(page, 'Alignment').waitFor({ state: 'detached' })
  await heading(page, '$1.00').click()
  await settles(() => words(page, '#spopTitle')).toBe('$1.00')
  await heading(page, '$5.00').click()
  await press(page, 'spopDel')
  await settles(() => words(page, '#removeBody')).toMatch(
    /^\$5\.00 and the 1 count typed into it, which has not been saved, will be removed with it\./,
  )
  await press(page, 'removeOk')
  await settles(() => said(page)).toBe('Removed the $5.00 column.')
  expect(
    (
      await site.backend.sql(
        'select rate::float from rn_account_spiff_columns where account_id = $1 and label is null order by rate',
        [store.id],
      )
    ).map(({ rate }) => rate),
  ).toEqual([1, 4, 7.5])
})

test('another value for a token is asked for, corrected and withdrawn; whoever may approve it sets it', async () => {
  const page = await open()
  const value = async (on: Page, typed: string) => {
    await heading(on, 'BLK/PLT').click()
    await on.locator('#spopRate').fill(typed)
    await press(on, 'spopDone')
    await settles(() => on.locator('#spiffPop').isVisible()).toBe(false)
    return said(on)
  }
  const asked = async () =>
    (
      await site.backend.sql(
        'select new_value::float, status from rn_token_changes where account_id = $1 order by requested_at',
        [store.id],
      )
    ).map(row => Object.values(row).join(' '))
  expect(await value(page, '0.6')).toBe('Sent for approval — BLK/PLT stays $0.50 until the distributor approves $0.60.')
  await heading(page, 'BLK/PLT').filter({ hasText: 'asked $0.60' }).waitFor()
  expect(await value(page, '0.7')).toBe(
    'Changed the ask to $0.70 — BLK/PLT stays $0.50 until the distributor approves it.',
  )
  await heading(page, 'BLK/PLT').click()
  await settles(() => words(page, '#spopMsg')).toBe(
    '$0.70 is waiting for approval — $0.50 is paid until then. Type $0.50 to withdraw the ask.',
  )
  await page.keyboard.press('Escape')
  expect(await value(page, '0.5')).toBe('Withdrew the ask — BLK/PLT stays $0.50.')
  expect(await asked()).toEqual([])

  await value(page, '0.6')
  await aGrant(site.backend, store.distributor_id, 'distributor_admin', 'approve_spiff_change')
  const boss = await site.backend.login({
    role: 'distributor_admin',
    distributor_id: store.distributor_id,
    name: 'Ada',
  })
  const theirs = await open({ who: boss, now })
  expect(await value(theirs, '0.6')).toBe('Approved — BLK/PLT is $0.60 at this account now.')
  expect(await value(theirs, '0.5')).toBe(
    "BLK/PLT is $0.50 at this account now — the distributor's own value, so the account follows it again.",
  )
  expect(await asked()).toEqual(['0.6 approved'])

  // The rep's page still shows a request as waiting that was approved meanwhile.
  await heading(page, 'BLK/PLT').click()
  await page.locator('#spopRate').fill('0.8')
  await press(page, 'spopDone')
  await settles(() => words(page, '#spopMsg')).toBe('This ask was changed in the meantime. Look at it again.')
  await press(page, 'spopDone')
  await settles(asked).toEqual(['0.6 approved', '0.8 requested'])
  // Saving a value here would decline the rep's new request, which this page has never shown. So it asks first.
  await heading(theirs, 'BLK/PLT').click()
  await theirs.locator('#spopRate').fill('0.9')
  await press(theirs, 'spopDone')
  await settles(() => words(theirs, '#spopMsg')).toBe(
    'This has changed since you opened it: $0.50 is in force now, and $0.80 is asked for. Press Done again to put yours in its place.',
  )
  await press(theirs, 'spopDone')
  await settles(() => said(theirs)).toBe('BLK/PLT is $0.90 at this account now.')
  expect(await asked()).toEqual(['0.6 approved', '0.8 declined'])

  // Two people set the value at the same time. The second one is told, and keeps the first one's value or replaces it.
  const second = await open({ who: boss, now })
  const worth = () =>
    site.backend.sql('select unit_value::float from rn_spiff_rates where account_id = $1 and colour = $2', [
      store.id,
      'black',
    ])
  for (const [first, typed, stands] of [
    ['1', '0.9', 1],
    ['1.1', '1.2', 1.2],
  ] as const) {
    await heading(second, 'BLK/PLT').click()
    await second.locator('#spopRate').fill('1.2')
    await value(theirs, first)
    await press(second, 'spopDone')
    await settles(() => words(second, '#spopMsg')).toBe(
      `This has changed since you opened it: $${Number(first).toFixed(2)} is in force now. Press Done again to put yours in its place.`,
    )
    await second.locator('#spopRate').fill(typed)
    await press(second, 'spopDone')
    await settles(() => second.locator('#spiffPop').isVisible()).toBe(false)
    expect(await worth()).toEqual([{ unit_value: stands }])
  }
})

test('another value that was asked for still shows when the requests can’t be read again', async () => {
  await add('rn_token_changes', { colour: 'black', old_value: 0.5, new_value: 0.6, requested_by: rep.id })
  const page = await open()
  const asked = heading(page, 'BLK/PLT').filter({ hasText: 'asked $0.60' })
  await asked.waitFor()
  site.line.by(refusing('rn_token_changes'))
  await cell(page, 'Amy Lee', 'service').fill('1')
  await saveCounts(page)
  await settles(() => said(page)).toBe('Saved 1 line.')
  await quiet(page)
  expect(await asked.count()).toBe(1)
  await page.locator('#spiffWeek').fill('2026-10-02')
  await settles(() => cell(page, 'Amy Lee', 'service').inputValue()).toBe('0')
  expect(await asked.count()).toBe(1)
})

test('nobody goes over a value of a token that they have not seen, also where it could not be read', async () => {
  await aGrant(site.backend, store.distributor_id, 'distributor_admin', 'approve_spiff_change')
  const boss = await site.backend.login({ role: 'distributor_admin', distributor_id: store.distributor_id })
  const page = await open({ who: boss, now })
  const worth = () =>
    site.backend.sql("select unit_value::float from rn_spiff_rates where account_id = $1 and colour = 'black'", [
      store.id,
    ])
  await heading(page, 'BLK/PLT').click()
  await page.locator('#spopRate').fill('1.4')
  await boss.client.rpc('rn_token_set', { p_account: String(store.id), p_colour: 'black', p_value: 1.3 })
  site.line.by(refusing('rn_spiff_rates'))
  await press(page, 'spopDone')
  await settles(() => words(page, '#spopMsg')).toMatch(
    /^This may have changed in the meantime, and could not be read\./,
  )
  site.line.by()
  await press(page, 'spopDone')
  await settles(() => words(page, '#spopMsg')).toMatch(
    /^This has changed since you opened it: \$1\.30 is in force now\./,
  )
  expect(await worth()).toEqual([{ unit_value: 1.3 }])
  await press(page, 'spopDone')
  await settles(worth).toEqual([{ unit_value: 1.4 }])
})
