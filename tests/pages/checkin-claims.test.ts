// What a rep is owed, as the sheets of two weeks show it. It is Saturday 2026-10-10, and North's periods began on 9/26.
import type { Page } from 'playwright-core'
import { beforeEach, expect, test } from 'vitest'
import type { Login } from '../backend/kit.ts'
import { aDistributor, aRow, aStore, aTerritory, type Row } from '../backend/make.ts'
import { frame, words as wordsOn } from './frame.ts'
import { settles } from './kit.ts'

const { site, open } = frame()

const [first, second] = ['2026-10-02', '2026-10-09']
let distributor_id: string
let north: Row
let alder: Row
let rep: Login
let page: Page

beforeEach(async () => {
  const { backend } = site
  distributor_id = (await aDistributor(backend)).id
  await aRow(backend, 'rn_distributor_settings', { distributor_id, periods_began_on: '2026-09-26' })
  north = await aTerritory(backend, distributor_id, { name: 'North' })
  rep = await backend.login({ role: 'fieldhand', distributor_id, territory_id: north.id, name: 'Rae Lund' })
  alder = await aStore(backend, north, { name: 'Alder Ford' })
})

async function pay(week_ending: string, paid: number, method = 'cash'): Promise<void> {
  const account_id = alder.id
  const of = { distributor_id, account_id }
  const run = await aRow(site.backend, 'rn_spiff_runs', { ...of, run_date: week_ending, week_ending })
  await aRow(site.backend, 'rn_spiff_lines', {
    ...of,
    run_id: run.id,
    payee_name: 'Sam',
    payout_type: 'Spiff',
    paid,
    method,
  })
}

const words = (selector: string) => wordsOn(page, selector)
const says = (line: string) => settles(() => words(`#${line}`))
const box = (name: string) => page.locator(`#f_exp_${name}`)

async function enter(): Promise<void> {
  page = await open(`checkin.html?t=${north.id}`, { who: rep, now: '2026-10-10T09:00' })
  await page.locator('#coverCard').waitFor()
}
async function show(week: string): Promise<void> {
  await page.locator('#week').fill(week)
  await settles(() => words('#coverWeek')).toBe(`${week.slice(5, 7)}/${week.slice(8)}/2026`)
  await page.locator('#sheet[aria-busy=false]').waitFor()
}
async function reopen(): Promise<void> {
  await page.locator('#reopen').click()
  await page.locator('#rnConfYes').click()
}
test('each dollar stands on one of two sheets, whichever of them is turned in, reopened or corrected', async () => {
  await enter()
  await show(first)
  await box('gas').fill('20')
  await page.locator('#save').click()
  await says('saveMsg').toBe('Saved.')
  await page.locator('#sheet[aria-busy=false]').waitFor()
  // More cash is paid out after the rep has read the sheet. Turning it in shows the new sum first, and claims nothing yet.
  await pay(first, 50)
  await page.locator('#turnIn').click()
  await says('closeMsg').toBe(
    'The expenses come to $70.00 by now, not to $20.00. Look them over, and turn the sheet in again.',
  )
  await settles(() => box('rings').inputValue()).toBe('50.00')

  await show(second)
  expect([await words('#carried'), await words('#f_expTotal')]).toEqual([
    'Week ending 10/02/2026: Gas $20.00 $20.00',
    '$70.00',
  ])
  await page.locator('#turnIn').click()
  await says('saveMsg').toBe('Closed. The next period began 10/10/2026.')
  await says('f_expTotal').toBe('$70.00')
  await show(first)
  expect([await words('#carried'), await words('#f_expTotal'), await words('#coverState')]).toEqual([
    'Claimed with the week ending 10/09/2026 -$20.00',
    '$0.00',
    'Turned in with the week ending 10/09/2026',
  ])
  await expect(box('gas').fill('9', { timeout: 500 })).rejects.toThrow()
  await page.locator('#turnIn').click()
  await says('saveMsg').toBe('Closed. The next period began 10/03/2026.')
  await says('f_expTotal').toBe('$0.00')
  await reopen()
  await says('closeMsg').toBe('Reopened — what was saved here stays claimed with the week ending 10/09/2026.')
  const past = () => page.locator('#pastList li').allTextContents()
  expect(await past()).toEqual([expect.stringMatching(/10\/09\/2026\s+2 weeks\s+turned in \d/)])

  await show(second)
  await says('f_expTotal').toBe('$70.00')
  await reopen()
  await says('closeMsg').toBe('Reopened — these weeks are back in the open period.')
  // The cash of the first week stays on the second week's sheet, although both were reopened.
  for (const [week, total] of [
    [first, '$20.00'],
    [second, '$50.00'],
  ] as const) {
    await show(week)
    await page.locator('#turnIn').click()
    await says('saveMsg').toMatch(/^Closed\./)
    await says('f_expTotal').toBe(total)
  }
  await show(first)
  await reopen()
  await says('closeMsg').toBe('Reopened — the week ending 10/09/2026 stays turned in.')
  expect(await past()).toEqual([
    expect.stringMatching(/turned in \d/),
    expect.stringMatching(/10\/02\/2026\s+1 week\s+reopened, to be turned in again/),
  ])
  expect(await words('#closeCard')).toContain(
    'What this week claims is not on any sheet yet. Turn it in again to claim it.',
  )
  await box('gas').fill('25')
  await page.locator('#turnIn').click()
  await says('saveMsg').toBe('Closed. The next period began 10/03/2026.')
  await says('f_expTotal').toBe('$25.00')
  await show(second)
  await says('f_expTotal').toBe('$50.00')
})

test('Rings that come to more while somebody is in their box are in the total once it is left', async () => {
  await enter()
  const waiting = '**/rn_waiting_money*'
  await page.route(waiting, route => route.abort())
  await show(first)
  await box('rings').focus()
  await pay(first, 50)
  await page.unroute(waiting)
  await says('ringsNote').toContain('($50.00)')
  expect(await box('rings').inputValue()).toBe('')
  await box('gas').focus()
  expect([await box('rings').inputValue(), await words('#f_expTotal')]).toEqual(['50.00', '$50.00'])
})

test('turning in asks once about Rings that are not what is due, and about a payment that was typed and not added', async () => {
  await pay(first, 61)
  await enter()
  await show(first)
  await box('rings').fill('')
  await page.locator('#roaAcct').selectOption('Alder Ford')
  await page.locator('#roaAmount').fill('25')
  const asked = () => words('#rnConfirm .box')
  await page.locator('#turnIn').click()
  await settles(asked).toContain('$25.00 of Alder Ford was typed and not added, so it is not on the sheet.')
  await page.locator('#rnConfNo').click()
  expect(await page.locator('#turnIn').isEnabled()).toBe(true)
  await page.locator('#roaAmount').fill('')
  await page.locator('#turnIn').click()
  await settles(asked).toContain('Claim $0.00 for Rings?')
  expect(await asked()).toContain('The cash payouts come to $61.00, and no other sheet will make up the difference.')
  await page.locator('#rnConfYes').click()
  await says('saveMsg').toBe('Closed. The next period began 10/03/2026.')
  await show(second)
  expect(await words('#f_expTotal')).toBe('$0.00')
})
