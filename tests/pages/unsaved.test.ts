// What a tab keeps of a page's unsaved work while the page is in the background. What each page does with that is tested with the page.
import type { Page } from 'playwright-core'
import { beforeEach, expect, test } from 'vitest'
import type { Login } from '../backend/kit.ts'
import { aDistributor, aRow, aStore, aTerritory, type Row } from '../backend/make.ts'
import { frame, words } from './frame.ts'
import { givePassword, putAway, settles } from './kit.ts'
import { gate, writes } from './line.ts'

const { site, open } = frame()

let territory: Row
let acme: Row
let birch: Row
let rep: Login

beforeEach(async () => {
  const { id: distributor_id } = await aDistributor(site.backend)
  territory = await aTerritory(site.backend, distributor_id, { name: 'North' })
  acme = await aStore(site.backend, territory, { name: 'Acme Motors' })
  birch = await aStore(site.backend, territory, { name: 'Birch Auto' })
  for (const { id: account_id } of [acme, birch])
    await aRow(site.backend, 'rn_account_settings', { distributor_id, account_id, phone: '555 0100' })
  rep = await site.backend.login({ role: 'fieldhand', distributor_id, territory_id: territory.id })
})

/** Opens a page on an iPad, which asks nothing before a page goes. */
async function onPad(address: string, shown: string): Promise<Page> {
  const page = await open('about:blank', { who: rep, now: '2026-09-30T09:00' })
  await page.addInitScript(() => addEventListener('beforeunload', event => event.stopImmediatePropagation()))
  await page.goto(address)
  await page.locator(shown).waitFor()
  return page
}

/** How many works the tab keeps. */
const kept = (page: Page) =>
  page.evaluate(() => Object.keys(sessionStorage).filter(key => key.startsWith('rn.unsaved ')).length)

const sheet = () => `checkin.html?t=${territory.id}`
const sheetIsRead = '#sheet[aria-busy=false]'

test('only a page in the background has its work kept, until a save has ended there', async () => {
  const page = await onPad(sheet(), sheetIsRead)
  await page.locator('#f_exp_gas').fill('30')
  expect(await kept(page)).toBe(0)
  await putAway(page)
  expect(await kept(page)).toBe(1)
  await putAway(page, false)
  expect(await kept(page)).toBe(0)

  const held = gate()
  site.line.by(async (call, pass) => {
    if (writes(call, 'rn_week_checkins')) await held.opened
    return pass()
  })
  await page.locator('#save').click()
  await putAway(page)
  expect(await kept(page)).toBe(1)
  held.open()
  await settles(() => kept(page)).toBe(0)
})

test('somebody else who signs in on the page doesn’t get what was typed there', async () => {
  const page = await onPad(sheet(), sheetIsRead)
  const { distributor_id } = territory
  const ann = await site.backend.login({ role: 'distributor_admin', distributor_id: String(distributor_id) })
  const password = await givePassword(site.backend, ann)
  await page.locator('#f_exp_gas').fill('30')
  await page.evaluate(() => {
    for (const key of Object.keys(localStorage)) if (key.endsWith('-auth-token')) localStorage.removeItem(key)
  })
  await putAway(page, false)
  await page.locator('#email').fill(ann.email)
  await page.locator('#pass').fill(password)
  // The page is loaded again for her. On a slow line that takes so long that the old page already reads the sheet for her.
  const reading = gate()
  site.line.by(async ({ path }, pass) => {
    if (path.startsWith('/rest/v1/rn_week_checkins')) reading.open()
    return pass()
  })
  site.files.by(async ({ path }, pass) => {
    if (path.startsWith('/checkin.html')) await reading.opened
    return pass()
  })
  await page.locator('#signin').click()
  await reading.opened
  await page.waitForURL(/checkin\.html$/)
  await page.goto(sheet())
  await page.locator(sheetIsRead).waitFor()
  expect([await words(page, '#who'), await page.locator('#f_exp_gas').inputValue()]).toEqual([
    expect.stringContaining(ann.email),
    '',
  ])
})

test('work that could not be put back yet waits for its own record', async () => {
  const page = await onPad(`accounts.html?t=${territory.id}`, '#v-list.on')
  const open = (name: string) => page.getByRole('link', { name }).click()
  const phone = page.locator('#f_phone')
  await open('Acme Motors')
  await page.locator('#cardSettings h2').click()
  await phone.fill('555 0142')
  // The record is still being read when the rep puts the page away once more, and then goes back to the list.
  const [reading, held] = [gate(), gate()]
  site.line.by(async ({ path }, pass) => {
    if (!path.startsWith('/rest/v1/rn_account_contacts')) return pass()
    reading.open()
    await held.opened
    return pass()
  })
  await page.reload()
  await reading.opened
  await putAway(page)
  await putAway(page, false)
  await page.goBack()
  await page.locator('#v-list.on').waitFor()
  held.open()
  for (const [name, number] of [
    ['Birch Auto', '555 0100'],
    ['Acme Motors', '555 0142'],
  ] as const) {
    await open(name)
    await page.locator('#v-detail.on', { hasText: name }).waitFor()
    expect(await phone.inputValue()).toBe(number)
    await page.locator('.view.on .crumb a', { hasText: 'Accounts' }).click()
  }
})
