// Alder Ford's people in the week ending Friday 10/9: Amy earned $8.00 and Bo $15.00 by card, and Cy got tokens for $0.75.
import type { Page } from 'playwright-core'
import { beforeEach, expect, test } from 'vitest'
import type { Login } from '../backend/kit.ts'
import { aDistributor, aRow, aStore, aTerritory, type Row } from '../backend/make.ts'
import { besideScreen, frame, translate, words as wordsOn } from './frame.ts'
import { phone, quiet, settles, tablet } from './kit.ts'
import { gate, losing, refusing } from './line.ts'

const { site, open } = frame()

const week = '2026-10-09'
const now = '2026-10-09T15:00'
let distributor_id: string
let north: Row, alder: Row, run: Row
let amy: Row, bo: Row, cy: Row
let rep: Login
let page: Page

beforeEach(async () => {
  const { backend } = site
  distributor_id = (await aDistributor(backend)).id
  north = await aTerritory(backend, distributor_id, { name: 'North' })
  rep = await backend.login({ role: 'fieldhand', distributor_id, territory_id: north.id, name: 'Rae Lund' })
  alder = await aStore(backend, north, { name: 'Alder Ford' })
  amy = await aPerson('Amy Lee', 'advisor', '5555444433332222')
  bo = await aPerson('Bo Ray', 'technician', '4444333322221111')
  cy = await aPerson('Cy Dunn', 'technician', null)
  run = await aRun(week)
  await pays(run, amy, 8)
  await pays(run, bo, 15)
  await pays(run, cy, 0.75, { method: 'cash', paid_for: 'token', colour: 'orange', qty: 3 })
})

const aPerson = (name: string, kind: string, account_number: string | null, store = alder) =>
  aRow(site.backend, 'rn_account_employees', {
    distributor_id,
    account_id: store.id,
    name,
    kind,
    account_number,
    source: 'spiff-tab',
  })
const aRun = (week_ending: string, store = alder) =>
  aRow(site.backend, 'rn_spiff_runs', { distributor_id, account_id: store.id, run_date: week_ending, week_ending })
const pays = ({ id: run_id, account_id }: Row, person: Row, paid: number, values: Row = {}) =>
  aRow(site.backend, 'rn_spiff_lines', {
    distributor_id,
    account_id,
    run_id,
    employee_id: person.id,
    payee_name: person.name,
    payout_type: 'Spiff',
    method: 'card',
    earned: paid,
    paid,
    ...values,
  })

const words = (selector: string) => wordsOn(page, selector)
const rows = (selector: string) =>
  page
    .locator(`${selector} > tr:visible`)
    .allInnerTexts()
    .then(texts => texts.map(text => text.replace(/\s+/g, ' ').trim()))
/** The words of a card. The database dates a copied list by its own day, which is replaced by Friday here. */
const told = async (on: Page = page, card = '#cPaste') =>
  (await wordsOn(on, card)).replace(/ on \w+day, [\d/]+/g, ' on Friday')
const submitted = () => words('#cPaste .totals .figures:last-child')
const enter = async (device = {}) => {
  page = await open('spiffs.html', { who: rep, now, permissions: ['clipboard-read', 'clipboard-write'], ...device })
  await settles(submitted).toMatch(/Total submitted/)
}
const inClipboard = (type: string) =>
  page.evaluate(async kind => (await (await navigator.clipboard.read())[0]!.getType(kind)).text(), type)
/** After a copy as plain text, the page warns of account numbers until somebody has dismissed that. */
const isWarned = () =>
  settles(() => words('#rnSay')).toMatch(/^Copied as plain text Format Account # as text before pasting\./)

test('whoever has no account number is held back from the copy until there is one', async () => {
  await pays(run, cy, 5)
  await enter()
  expect(await submitted()).toBe('Total submitted $28.00')
  expect(await words('#cPaste')).toContain('1 cannot be paid yet — no account number: Cy Dunn at Alder Ford. They stay')
  const button = page.locator('#cPaste .go')
  await translate(page)
  await button.click()
  await settles(() => button.innerText()).toBe('Copied — 1 held back')
  expect(await inClipboard('text/plain')).toBe(
    'Amy Lee\t5555444433332222\t8.00\t10/09/2026\tCard\tSpiff\nBo Ray\t4444333322221111\t15.00\t10/09/2026\tCard\tSpiff',
  )

  await site.backend.sql(`update rn_account_employees set account_number = '3333222211110000' where id = $1`, [cy.id])
  // The person comes back from another tab, where the account number was typed.
  await page.evaluate(() => document.dispatchEvent(new Event('visibilitychange')))
  await settles(() => words('#payTable')).toContain('3333222211110000')
  await page.getByTitle('The week before').click()
  await settles(() => words('#cPaste')).toContain('Nothing was paid in the week ending 10/02/2026')
  await page.getByTitle('The week after').click()
  await settles(() => words('#payTable')).toContain('3333222211110000')
  await button.click()
  await settles(() => button.innerText()).toBe('Copied')
  expect((await inClipboard('text/plain')).split('\n')).toContain(
    'Cy Dunn\t3333222211110000\t5.00\t10/09/2026\tCard\tSpiff',
  )
  expect(await inClipboard('text/html')).toContain(`style="mso-number-format:'\\@'">3333222211110000</td><td>5.00</td>`)

  // Pasted as plain text, an account number would lose its last digit in a spreadsheet, so the page says what to do. It also says so if the clipboard
  // takes nothing at all.
  await page.evaluate(() => {
    navigator.clipboard.write = () => Promise.reject(new Error('one flavour only'))
  })
  await button.click()
  await isWarned()
  await page.locator('#rnSayOk').click()
  await page.evaluate(() => {
    navigator.clipboard.writeText = () => Promise.reject(new Error('blocked'))
  })
  await button.click()
  await settles(() => words('#rnSay')).toBe('The clipboard was blocked Select the table and copy it. OK')
})

test('the copy is handed over with the press itself: Safari refuses every later one', async () => {
  await enter()
  await page.evaluate(() => {
    const write = navigator.clipboard.write.bind(navigator.clipboard)
    const refuse = () => Promise.reject(new DOMException('', 'NotAllowedError'))
    // `window.event` is set only while the press is being handled. A later write is refused, as some browsers do.
    navigator.clipboard.write = items => (window.event ? write(items) : refuse())
    navigator.clipboard.writeText = refuse
  })
  const button = page.locator('#cPaste .go')
  await button.click()
  await settles(() => button.innerText()).toBe('Copied')
  expect(await inClipboard('text/html')).toContain('5555444433332222')
})

test('in Firefox, too, account numbers are copied as text, or the page warns of them', async () => {
  await enter()
  await page.evaluate(() => {
    Object.assign(window, { mozInnerScreenX: 0 })
    // Firefox cleans the tables that it gets in this way.
    const write = navigator.clipboard.write.bind(navigator.clipboard)
    navigator.clipboard.write = async ([item]) => {
      const text = await item!.getType('text/plain')
      await write([new ClipboardItem({ 'text/plain': text })])
    }
  })
  const button = page.locator('#cPaste .go')
  await button.click()
  await settles(() => button.innerText()).toBe('Copied')
  expect(await inClipboard('text/html')).toContain(`style="mso-number-format:'\\@'">5555444433332222`)
  // The press is longer ago than the browser allows.
  await page.evaluate(() => {
    document.execCommand = () => false
  })
  await button.click()
  await isWarned()
  expect(await inClipboard('text/plain')).toContain('5555444433332222')
})

test('in Safari, which copies no account number as text, the page warns of them', async () => {
  await enter()
  await page.evaluate(() => Object.defineProperty(navigator, 'vendor', { value: 'Apple Computer, Inc.' }))
  const button = page.locator('#cPaste .go')
  await button.click()
  await isWarned()
  // A spreadsheet would prefer the table to the text, and shorten the account numbers.
  expect(await page.evaluate(async () => (await navigator.clipboard.read())[0]!.types)).toEqual(['text/plain'])
  expect(await inClipboard('text/plain')).toContain('5555444433332222')
})

test('a phone has who is paid, how much and what the bank still lacks within its screen', async () => {
  await pays(run, cy, 5)
  await enter(phone)
  expect(await rows('#payTable > tbody')).toEqual([
    'Alder Ford Amy Lee 5555444433332222 $8.00 Card Spiff',
    'Alder Ford Bo Ray 4444333322221111 $15.00 Card Spiff',
    'Alder Ford Cy Dunn no account number $5.00 Card Spiff',
  ])
  expect(await besideScreen(page, '#cPaste :is(td, button)')).toEqual([])
  for (const card of ['#cMove', '#cSetup', '#cRings']) {
    await page.locator(`${card} h2`).click()
    await settles(() => besideScreen(page, `${card} :is(td, b, button)`)).toEqual([])
    await page.locator(`${card} .rnScreenBack`).click()
  }
})

test('somebody who was counted in the wrong week goes to the one before, once, also where the answer is lost', async () => {
  const earlier = await aRun('2026-10-02')
  await pays(earlier, bo, 10)
  await enter()
  await page.locator('#cMove h2').click()
  await page.locator('.opener').click()
  const move = page.locator('[data-move]')
  const room = async () => (await move.boundingBox())?.width
  const before = await room()
  await page.getByLabel('Bo Ray', { exact: true }).check()
  expect(await room()).toBe(before)
  const box = page.locator('#moveRows input[type=date]')
  expect([await move.innerText(), await box.inputValue()]).toEqual(['Move 1 checked', '2026-10-02'])

  await box.fill('2026-09-30')
  await move.click()
  expect(await words('#moveMsg')).toBe("Moved to 2026-10-02 — this distributor's week ends on Friday. Press it again.")
  site.line.by(losing('rpc/rn_spiff_move'))
  await move.click()
  expect(await words('#rnConfirm')).toBe(
    'Move Bo Ray to the week ending 10/02/2026? Alder Ford: 1 line, $15.00. Everybody else on this run stays in the week ending 10/09/2026. Cancel Move',
  )
  await page.locator('#rnConfYes').click()
  await settles(() => words('#moveMsg')).toContain('Press Move again: nothing moves twice.')
  site.line.by()
  await settles(submitted).toBe('Total submitted $8.00')
  // The button isn't pressed again: it would move the person who is left now.
  expect(await words('#sub')).toContain('Moved Bo Ray ($15.00) from 10/09/2026 to 10/02/2026.')
  await page.getByTitle('The week before').click()
  await settles(() => rows('#payTable > tbody')).toEqual([
    'Alder Ford Bo Ray 4444333322221111 $25.00 10/02/2026 Card Spiff',
  ])
})

test('the bank gets the payouts as they stand, and is not given twice what was filed under another weekday', async () => {
  await pays(await aRun('2026-10-07'), bo, 4)
  await enter()
  expect(await words('#cPaste')).toContain(
    'Filed under another week, and maybe already paid with it: $4.00 of 10/07/2026. Check what the bank already has',
  )
  expect(await page.locator('#moveRows').textContent()).toContain('filed under 10/07/2026')

  await site.backend.sql('update rn_spiff_lines set paid = 6 where employee_id = $1', [amy.id])
  const button = page.locator('#cPaste .go')
  await page.evaluate(() => navigator.clipboard.writeText('before'))
  await button.click()
  await settles(() => words('#rnSay')).toBe(
    'Nothing was copied Somebody has changed or copied the payouts since you opened them. Check them, then copy again. OK',
  )
  await page.getByRole('button', { name: 'OK' }).click()
  site.line.by(refusing('rn_spiff_lines'))
  await button.click()
  await settles(() => words('#rnSay')).toContain('The payouts could not be checked')
  await page.getByRole('button', { name: 'OK' }).click()
  expect(await inClipboard('text/plain')).toBe('before')
  site.line.by()
  await button.click()
  await settles(() => button.innerText()).toBe('Copied')
  expect(await inClipboard('text/plain')).toContain('Amy Lee\t5555444433332222\t6.00')

  // Two payouts are corrected before the week is turned in. The bank has the list as it was before.
  await site.backend.sql('update rn_spiff_lines set paid = 7.5 where employee_id = $1', [amy.id])
  await site.backend.sql('delete from rn_spiff_lines where employee_id = $1', [bo.id])
  await page.evaluate(() => document.dispatchEvent(new Event('visibilitychange')))
  const copied = 'You copied this list on Friday.'
  const changed = `${copied} Changed since: Amy Lee at Alder Ford $6.00 (now $7.50), Bo Ray at Alder Ford $19.00 (now $0.00).`
  await settles(told).toContain(`${changed} If the bank already has such a list`)
  // The note about the changes is still needed while the list is being pasted, also when the person comes back to this page.
  for (let presses = 0; presses < 2; presses++) {
    await Promise.all([page.waitForResponse(/rn_payouts_copied/), button.click()])
    await settles(() => button.innerText()).toBe('Copied')
  }
  expect(await told()).toContain(changed)
  await page.evaluate(() => document.dispatchEvent(new Event('visibilitychange')))
  const had =
    'If the bank already has such a list, paste only what it doesn’t have yet, and ask it to take back what is no longer due.'
  await settles(told).toContain(`${copied} ${had} Before you copied it here: ${changed}`)
  await button.click()
  await settles(() => button.innerText()).toBe('Copied')
  // The list changes and is copied once more before it was pasted, and another week was shown in between.
  await site.backend.sql('update rn_spiff_lines set paid = 9 where employee_id = $1', [amy.id])
  await page.getByTitle('The week before').click()
  await settles(() => words('#cPaste')).toContain('Nothing was paid in the week ending 10/02/2026')
  await page.getByTitle('The week after').click()
  const anew = `${copied} Changed since: Amy Lee at Alder Ford $7.50 (now $9.00).`
  await settles(told).toContain(`${anew} ${had} Before you copied it here: ${changed}`)
  await button.click()
  await settles(() => button.innerText()).toBe('Copied')
  await page.evaluate(() => document.dispatchEvent(new Event('visibilitychange')))
  await settles(told).toContain(`${copied} ${had} Before you copied it here: ${changed} ${anew}`)
  await page.reload()
  await settles(told).toContain(`${copied} ${had}`)
  expect(await told()).not.toContain('Changed since')
})

test('what somebody is due beyond the last copy is a row of its own, also where a turned-in payout was lowered before that copy', async () => {
  const sheet = { distributor_id, territory_id: north.id, week_ending: week, submitted_at: '2026-10-09T20:00:00Z' }
  await aRow(site.backend, 'rn_week_checkins', sheet)
  const correction = await pays(run, bo, -5)
  await pays(run, amy, 2)
  await enter()
  const rowsOf = async (name: string) => (await rows('#payTable > tbody')).filter(row => row.includes(name))
  const late = 'Alder Ford Amy Lee counted after it was turned in 5555444433332222 $2.00 10/09/2026 Card Spiff'
  expect(await rowsOf('Amy Lee')).toContain(late)
  const admin = await site.backend.login({ role: 'distributor_admin', distributor_id, name: 'Ann Day' })
  const office = await open('spiffs.html', { who: admin, now, permissions: ['clipboard-read', 'clipboard-write'] })
  const copy = async (on: Page) => {
    await on.locator('.go:visible').click()
    await settles(() => on.locator('.go:visible').innerText()).toBe('Copied')
  }
  await copy(office)
  await site.backend.sql('update rn_spiff_lines set paid = 3 where id = $1', [correction.id])
  await office.reload()
  await office.locator('#orgPayTbl [aria-expanded]').click()
  await settles(() => wordsOn(office, '#orgPayTbl .payees')).toMatch(
    /Bo Ray 4444333322221111 \$10\.00 .* Bo Ray not copied yet 4444333322221111 \$8\.00/,
  )
  await page.reload()
  const bosRows = () => rowsOf('Bo Ray')
  const first = 'Alder Ford Bo Ray 4444333322221111 $10.00 10/09/2026 Card Spiff'
  await settles(bosRows).toEqual([
    first,
    'Alder Ford Bo Ray not copied yet 4444333322221111 $8.00 10/09/2026 Card Spiff',
  ])
  // The office's copy has the late payout, too. With a mark it would look unpaid.
  expect(await rowsOf('Amy Lee')).toEqual(['Alder Ford Amy Lee 5555444433332222 $10.00 10/09/2026 Card Spiff'])
  await copy(page)
  expect((await inClipboard('text/plain')).split('\n').slice(1)).toEqual([
    'Bo Ray\t4444333322221111\t10.00\t10/09/2026\tCard\tSpiff',
    'Bo Ray\t4444333322221111\t8.00\t10/09/2026\tCard\tSpiff',
  ])
  // Whoever comes back from the bank's workbook still sees which of the two rows the office's copy lacks.
  await page.evaluate(() => document.dispatchEvent(new Event('visibilitychange')))
  await settles(bosRows).toEqual([
    first,
    'Alder Ford Bo Ray missing in an earlier copy 4444333322221111 $8.00 10/09/2026 Card Spiff',
  ])
  // The next copy is recorded, but its answer is lost. What it adds to the one before stays a row of its own.
  await site.backend.sql('update rn_spiff_lines set paid = 6 where id = $1', [correction.id])
  await page.evaluate(() => document.dispatchEvent(new Event('visibilitychange')))
  await settles(() => bosRows().then(all => all.length)).toBe(3)
  site.line.by(losing('rpc/rn_payouts_copied'))
  await page.locator('#cPaste .go').click()
  await settles(() => words('#rnSay')).toContain('Nothing was copied')
  site.line.by()
  const [, before, added] = await bosRows()
  expect([before, added]).toEqual([
    'Alder Ford Bo Ray missing in an earlier copy 4444333322221111 $8.00 10/09/2026 Card Spiff',
    'Alder Ford Bo Ray missing in an earlier copy 4444333322221111 $3.00 10/09/2026 Card Spiff',
  ])
  // An answer of version 1.3.4 doesn't tell which payout was copied.
  site.line.by(async ({ path }, pass) => {
    const reply = await pass()
    const body = Buffer.from(reply.body.toString('latin1').replaceAll('"payout"', '"former"'), 'latin1')
    return path.includes('rn_payouts_told') ? { ...reply, body } : reply
  })
  await page.reload()
  await settles(() => rowsOf('Amy Lee')).toContain(late)
})

test('whoever was held back from the last copy is told with the one before, which the bank may have had', async () => {
  await enter()
  const button = page.locator('#cPaste .go')
  const copy = async () => {
    await button.click()
    await settles(() => button.innerText()).toMatch(/^Copied/)
  }
  const card = 'update rn_account_employees set account_number = $2 where id = $1'
  await copy()
  await site.backend.sql(card, [bo.id, null])
  await page.reload()
  await settles(told).toContain('Changed since: Bo Ray at Alder Ford $15.00 (now $0.00).')
  await copy()
  await site.backend.sql(card, [bo.id, '4444333322229999'])
  await page.reload()
  await settles(told).toContain(
    'Changed since: Bo Ray at Alder Ford $0.00, in an earlier copy $15.00 (now $15.00). If the bank',
  )
})

test('what the bank gets is what is noted of it: changed in the same moment, the list is not copied', async () => {
  await enter()
  // All tests of a browser have one clipboard.
  await page.evaluate(() => navigator.clipboard.writeText('before'))
  site.line.by(async ({ path }, pass) => {
    if (path.includes('rn_payouts_copied'))
      await site.backend.sql('update rn_spiff_lines set paid = 77 where employee_id = $1', [amy.id])
    return pass()
  })
  await page.locator('#cPaste .go').click()
  await settles(() => words('#rnSay')).toContain('The payouts have changed since they were read.')
  expect([await inClipboard('text/plain'), await words('#payTable')]).toEqual([
    'before',
    expect.stringContaining('$77.00'),
  ])
})

test('payouts that were moved or taken off after their list was copied are no new ones to the bank', async () => {
  await enter()
  const button = page.locator('#cPaste .go')
  await button.click()
  await settles(() => button.innerText()).toBe('Copied')
  await page.locator('#cMove h2').click()
  await page.locator('#moveRows input[type=date]').fill('2026-10-16')
  await page.locator('[data-move]').click()
  await page.locator('#rnConfYes').click()
  await settles(() => words('#cPaste')).toContain('Nothing was paid in the week ending 10/09/2026')
  await page.getByTitle('The week after').click()
  await settles(told).toContain(
    'You copied the list of the week ending 10/09/2026 on Friday: Amy Lee at Alder Ford $8.00, Bo Ray at Alder Ford $15.00.',
  )
  await button.click()
  await settles(() => button.innerText()).toBe('Copied')
  await site.backend.sql('delete from rn_spiff_lines where run_id = $1', [run.id])
  await page.evaluate(() => document.dispatchEvent(new Event('visibilitychange')))
  await settles(() => words('#cPaste')).toMatch(
    /Amy Lee at Alder Ford \$8.00 \(now \$0.00\).*Nothing was paid in the week/,
  )
})

test('the office is told what has changed since it copied the list, and whether the rep has copied it meanwhile', async () => {
  await enter()
  const admin = await site.backend.login({ role: 'distributor_admin', distributor_id, name: 'Ann Day' })
  const office = await open('spiffs.html', { who: admin, now, permissions: ['clipboard-read', 'clipboard-write'] })
  const copied = async (on: Page) => {
    await on.locator('.go:visible').click()
    await settles(() => on.locator('.go:visible').innerText()).toMatch(/^Copied/)
  }
  const comesBack = (on: Page) => on.evaluate(() => document.dispatchEvent(new Event('visibilitychange')))
  const changed = 'copied this list on Friday. Changed since: Amy Lee at Alder Ford $8.00 (now $129.00).'
  await copied(office)
  await comesBack(page)
  await settles(told).toContain('Ann Day copied this list on Friday. If the bank already has such a list')
  await site.backend.sql('update rn_spiff_lines set paid = 129 where employee_id = $1', [amy.id])
  await comesBack(page)
  await settles(told).toContain(`Ann Day ${changed}`)
  await copied(page)
  await comesBack(page)
  await comesBack(office)
  await settles(() => told(office, '#cOrgPay')).toContain(
    `You ${changed} Rae Lund copied this list on Friday. Unchanged since: Amy Lee at Alder Ford $129.00. If`,
  )
  const south = await aTerritory(site.backend, distributor_id, { name: 'South' })
  const birch = await aStore(site.backend, south, { name: 'Birch Kia' })
  await pays(await aRun(week, birch), await aPerson('Di Poe', 'advisor', '1111', birch), 4)
  await office.reload()
  await settles(() => told(office, '#cOrgPay')).toContain('Rae Lund copied the list of North on Friday. Unchanged')
  // Twelve people are counted after the list was copied. The note gives only their number, and hides no other change.
  for (let i = 0; i < 12; i++) await pays(run, await aPerson(`New ${i}`, 'advisor', '2222'), 3)
  await office.reload()
  await settles(() => told(office, '#cOrgPay')).toContain(
    'Rae Lund copied the list of North on Friday. Changed since: 12 payouts',
  )
})

test('whoever copies a list that somebody has copied since it was read is told so first', async () => {
  await enter()
  const admin = await site.backend.login({ role: 'distributor_admin', distributor_id, name: 'Ann Day' })
  const office = await open('spiffs.html', { who: admin, now, permissions: ['clipboard-read', 'clipboard-write'] })
  const [own, all] = [page, office].map(on => on.locator('.go:visible'))
  await all!.click()
  await settles(() => all!.innerText()).toMatch(/^Copied/)
  await own!.click()
  await settles(() => words('#rnSay')).toContain('Nothing was copied')
  expect(await told()).toContain('Ann Day copied this list on Friday.')
  await page.locator('#rnSayOk').click()
  for (let i = 0; i < 2; i++) {
    await own!.click()
    await settles(() => own!.innerText()).toBe('Copied')
  }
})

test('whoever takes a store over reads who has copied its people with the list of its old territory', async () => {
  await enter()
  const button = page.locator('#cPaste .go')
  await button.click()
  await settles(() => button.innerText()).toBe('Copied')
  const south = await aTerritory(site.backend, distributor_id, { name: 'South' })
  const sam = await site.backend.login({ role: 'fieldhand', distributor_id, territory_id: south.id })
  await sam.client
    .rpc('rn_payouts_copied', { p_week: week, p_lists: [{ territory_id: south.id, total: 0 }] })
    .throwOnError()
  await site.backend.sql('update accounts set territory_id = $1 where id = $2', [south.id, alder.id])
  page = await open('spiffs.html', { who: sam, now })
  // Sam has to find out whether that list went to the bank, and so whether these people are still to be paid.
  await settles(told).toContain(
    'Rae Lund copied another list on Friday: Amy Lee at Alder Ford $8.00, Bo Ray at Alder Ford $15.00. ' +
      'You copied this list on Friday. Changed since: Amy Lee at Alder Ford $0.00 (now $8.00), Bo Ray at Alder Ford $0.00 (now $15.00).',
  )
})

test('a run moves whole, unless somebody has changed it since it was read', async () => {
  await enter()
  await page.locator('#cMove h2').click()
  const move = async () => {
    await page.locator('[data-move]').click()
    await page.locator('#rnConfYes').click()
  }
  await pays(run, cy, 5)
  await move()
  await settles(() => words('#moveMsg')).toBe('Could not move it: This week was changed elsewhere meanwhile.')
  expect(await submitted()).toBe('Total submitted $28.00')
  await move()
  await settles(() => words('#sub')).toBe(
    "Week ending 10/09/2026 · North · Moved a run from 10/09/2026 to 10/02/2026 — it is on that week's list now.",
  )
  expect(await page.locator('#cMove').isVisible()).toBe(false)
})

test('tokens that a turned-in week has claimed stay on its slip when their run is moved, and the question says so', async () => {
  const sheet = { distributor_id, territory_id: north.id, week_ending: week, submitted_at: '2026-10-09T20:00:00Z' }
  await aRow(site.backend, 'rn_week_checkins', sheet)
  await enter()
  await page.locator('#cMove h2').click()
  for (const [to, said] of [
    [
      '2026-10-02',
      'The week ending 10/09/2026 is turned in, so cash that it has claimed is not claimed again. ' +
        'The week ending 10/02/2026 is turned in, so cash not claimed yet is claimed with the next one. Cancel Move',
    ],
    [
      '2026-10-16',
      'The week ending 10/09/2026 is turned in, so cash that it has claimed is not claimed again. Cancel Move',
    ],
  ] as const) {
    await page.locator('#moveRows input[type=date]').fill(to)
    await page.locator('[data-move]').click()
    await settles(() => words('#rnConfirm')).toMatch(new RegExp(`in the new one\\. ${said}$`))
    await page.locator(to === '2026-10-16' ? '#rnConfYes' : '#rnConfNo').click()
  }
  await settles(() => words('#sub')).toContain('Moved a run from 10/09/2026 to 10/16/2026')
  expect(await page.locator('#claims').textContent()).toContain('Org/Grn:3Total:$0.75')
  await page.getByTitle('The week after').click()
  await settles(submitted).toBe('Total submitted $23.00')
  expect(await page.locator('#cRings').isVisible()).toBe(false)
  // The tokens also stay with the rep who has handed them out when the store goes to another one.
  const south = await aTerritory(site.backend, distributor_id, { name: 'South' })
  await site.backend.sql('update accounts set territory_id = $1 where id = $2', [south.id, alder.id])
  await page.getByTitle('The week before').click()
  await settles(() => page.locator('#claims').textContent()).toContain('Org/Grn:3Total:$0.75')
})

test.each([
  { outcome: 'moved', said: "Moved a run from 10/09/2026 to 10/02/2026 — it is on that week's list now." },
  { outcome: 'refused', said: 'Could not move it: This week was changed elsewhere meanwhile.' },
])(
  'the week that a rep goes to while a run is $outcome comes up, and not the old one again',
  async ({ outcome, said }) => {
    await enter()
    if (outcome === 'refused') await pays(run, cy, 5)
    await page.locator('#cMove h2').click()
    const [moved, read] = [gate(), gate()]
    site.line.by(async ({ path }, pass) => {
      if (path.includes('rn_spiff_move')) await moved.opened
      if (path.includes('lte.2026-10-05')) await read.opened
      return pass()
    })
    // The browser holds back a request for what it is reading already, so the line doesn't see all of them.
    let reads = 0
    page.on('request', request => {
      if (request.url().includes('/rn_spiff_runs?')) reads += 1
    })
    await page.locator('[data-move]').click()
    await page.locator('#rnConfYes').click()
    await page.getByTitle('The week before').click()
    await settles(() => reads).toBe(1)
    moved.open()
    await settles(() => reads).toBe(2)
    read.open()
    await settles(() => words('#sub')).toBe(`Week ending 10/02/2026 · North · ${said}`)
    expect(await page.locator('#week').inputValue()).toBe('2026-10-02')
  },
)

test('two quick steps back end on the older week, whatever answers last', async () => {
  await pays(await aRun('2026-09-25'), amy, 3)
  await pays(await aRun('2026-10-02'), bo, 4)
  await enter()
  const held = gate()
  site.line.by(async (call, pass) => {
    if (call.path.includes('rn_spiff_lines') && call.path.includes('lte.2026-10-05')) await held.opened
    return pass()
  })
  await page.getByTitle('The week before').click({ clickCount: 2 })
  await settles(() => rows('#payTable > tbody')).toEqual([
    'Alder Ford Amy Lee 5555444433332222 $3.00 09/25/2026 Card Spiff',
  ])
  held.open()
  await quiet(page)
  expect([await words('#sub'), await page.locator('#week').inputValue(), await submitted()]).toEqual([
    'Week ending 09/25/2026 · North',
    '2026-09-25',
    'Total submitted $3.00',
  ])
})

test('a week that could not be read leaves nothing of the last one to copy, and comes by itself', async () => {
  await enter()
  site.line.by(refusing('rn_spiff_lines'))
  await page.getByTitle('The week before').click()
  await settles(() => words('#payouts')).toBe('Could not read the payouts: out of order')
  site.line.by(refusing('accounts'))
  await page.getByTitle('The week after').click()
  await settles(() => words('#sub')).toBe('Week ending 10/09/2026 · North · could not read the accounts')
  expect(await submitted()).toBe('Total submitted $23.00')
  site.line.by()
  await page.evaluate(() => dispatchEvent(new Event('rn-data-again')))
  await settles(() => words('#sub')).toBe('Week ending 10/09/2026 · North')
})

test('the accounts lead to where more is entered, and the rings claim is one sheet that is cut in the middle', async () => {
  const birch = await aStore(site.backend, north, { name: 'Birch Auto' })
  await pays(run, cy, 5, { method: 'cash', paid_for: 'service' })
  await enter(tablet)
  await page.locator('#cAccounts h2').click()
  expect(await rows('#accountsRows')).toEqual(['Alder Ford 3 $28.75', 'Birch Auto — nothing yet'])
  expect(await words('#accountsDone')).toBe('1 of 2 have something entered for the week ending 10/09/2026')
  await page.locator('#accountsFind').fill(' BIRCH')
  expect([await words('#accountsNote'), await rows('#accountsRows')]).toEqual([
    '1 shown, 1 hidden.',
    ['Birch Auto — nothing yet'],
  ])
  expect(await page.getByRole('link', { name: 'Birch Auto' }).getAttribute('href')).toBe(
    `accounts.html?t=${north.id}&a=${birch.id}&week=${week}#incentives`,
  )
  await page.locator('#cAccounts .rnScreenBack').click()

  expect(await words('#otherCash')).toBe("Rings also claims $5.00 of other cash, which isn't on this slip.")
  await page.emulateMedia({ media: 'print' })
  const claims = page.locator('.claim:visible')
  expect(await words('.claim >> nth=0')).toBe(
    'RINGS CLAIM · COPY FOR THE CHECK-IN Salesman: Rae Lund Date: 10/09/2026 Checked By ______________________ Territory: North ' +
      'Org/Grn: 3 Total: $0.75 Total: $0.75',
  )
  const inches = await claims.evaluateAll(copies =>
    copies.map(copy => copy.getBoundingClientRect()).map(({ top, height }) => [top / 96, height / 96]),
  )
  expect(inches.flat().map(inch => Number(inch.toFixed(2)))).toEqual([0, 5.5, 5.5, expect.any(Number)])
  const paper = (await page.pdf({ preferCSSPageSize: true })).toString('latin1')
  expect(paper.match(/\/Type \/Page\b/g)).toHaveLength(1)
})

test('whoever corrects last week’s payouts stays in that week, on each store’s card and on the way back', async () => {
  const admin = await site.backend.login({ role: 'distributor_admin', distributor_id })
  page = await open('spiffs.html', { who: admin, now: '2026-10-14T09:00', ...tablet })
  await settles(() => words('#orgPayTbl')).toContain('nothing entered this week')
  expect(await words('#sub')).toContain('Not over yet — last week ended on 10/09/2026.')
  await page.getByTitle('The week before').click()
  await page.locator('#orgPayTbl').getByRole('link', { name: 'North' }).click()
  await settles(submitted).toBe('Total submitted $23.00')
  expect(await words('#sub')).toBe('Week ending 10/09/2026 · North')
  for (let store = 0; store < 2; store++) {
    await page.locator('#cAccounts h2').click()
    await page.locator('#accountsRows').getByRole('link', { name: 'Alder Ford' }).click()
    await settles(() => page.locator('#spiffWeek').inputValue()).toBe(week)
    // On a tablet, the card fills the screen, and the first Back closes it.
    await page.locator('#cardSpiff.rnScreen').waitFor()
    await page.goBack()
    await settles(() => page.locator('.rnScreen').count()).toBe(0)
    await page.goBack()
    await settles(submitted).toBe('Total submitted $23.00')
  }
  await page.getByLabel('Showing').selectOption('Every territory')
  await settles(() => words('#orgPayTbl')).toContain('North 2 $23.00')
  // The page loads itself anew when it was open overnight.
  for (const [morning, shown] of [
    ['2026-10-15', '10/09/2026'],
    ['2026-10-19', '10/23/2026'],
  ]) {
    await page.clock.setSystemTime(`${morning}T09:00-06:00`)
    const loaded = page.waitForEvent('load')
    await page.evaluate(() => document.dispatchEvent(new Event('visibilitychange')))
    await loaded
    await settles(() => words('#sub')).toContain(`Week ending ${shown}`)
  }
})

test('who oversees some territories copies these, and what they may not read is not said to be nothing', async () => {
  const { backend } = site
  const south = await aTerritory(backend, distributor_id, { name: 'South' })
  const elm = await aStore(backend, south, { name: 'Elm Honda' })
  await pays(await aRun(week, elm), { id: null, name: 'Dot' }, 7)
  const sam = await backend.login({ role: 'sales_manager', distributor_id, territory_id: north.id })
  const ann = await backend.login({ role: 'distributor_admin', distributor_id })
  page = await open('spiffs.html', { who: sam, now })
  await settles(() => words('#cOrgPay .go')).toBe('Copy 1 territory')
  expect(await rows('#orgPayTbl > tbody')).toEqual(['› North 2 $23.00 $23.00 $23.00 $0.75'])

  page = await open('spiffs.html', { who: ann, now, permissions: ['clipboard-read', 'clipboard-write'] })
  await settles(() => rows('#orgPayTbl > tbody')).toEqual([
    '› North 2 $23.00 $23.00 $23.00 $0.75',
    '› South 1 $7.00 $7.00 $7.00 —',
  ])
  await page.locator('#orgPayTbl [aria-expanded]').last().click()
  expect(await words('#orgPayTbl .payees:visible')).toContain('Elm Honda Dot')
  // A payout in a territory that the page doesn't know yet is held back, and the others are copied as before.
  const west = await aTerritory(backend, distributor_id, { name: 'West' })
  await pays(await aRun(week, await aStore(backend, west, { name: 'Fir Kia' })), { id: null, name: 'Eve' }, 3)
  await page.evaluate(() => document.dispatchEvent(new Event('visibilitychange')))
  await settles(() => words('#orgPayTbl')).toContain('No territory')
  await page.locator('#cOrgPay .go').click()
  await settles(() => words('#cOrgPay .go')).toBe('Copied — 2 held back')
  expect(await inClipboard('text/plain')).toBe(
    'Amy Lee\t5555444433332222\t8.00\t10/09/2026\tCard\tSpiff\nBo Ray\t4444333322221111\t15.00\t10/09/2026\tCard\tSpiff',
  )
})
