import type { Locator, Page } from 'playwright-core'
import { beforeEach, describe, expect, test } from 'vitest'
import { RN_VISIT_MAIL_DEFAULT } from '../../public/session/index.ts'
import type { Login } from '../backend/kit.ts'
import {
  aCall,
  aDistributor,
  aDocument,
  aGrant,
  aRow,
  aStore,
  aTerritory,
  aWarehouse,
  type Row,
} from '../backend/make.ts'
import { frame, type Device } from './frame.ts'
import { copied, holdTime, quiet, settles as soon, stopTime } from './kit.ts'
import { gate, holding, late, refusing } from './line.ts'

const { site, open: openPage } = frame()
let marsh: { id: string; t01: Row; t05: Row; t12: Row; alder: Row; ann: Login; sam: Login; rae: Login }

const approvals = [
  'approve_special_order',
  'approve_time_off',
  'approve_new_account',
  'approve_term_change',
  'approve_login_request',
]

beforeEach(async () => {
  const { backend } = site
  const { id } = await aDistributor(backend, { name: 'Marsh Supply' })
  await aRow(backend, 'rn_distributor_settings', { distributor_id: id, document_prefix: 'MS' })
  await aGrant(backend, id, 'distributor_admin', ...approvals)
  const [t01, t05, t12] = [
    await aTerritory(backend, id, { name: '01' }),
    await aTerritory(backend, id, { name: '05' }),
    await aTerritory(backend, id, { name: '12' }),
  ]
  const login = (role: string, name: string, rest: object = {}) =>
    backend.login({ role, name, distributor_id: id, ...rest })
  marsh = {
    id,
    t01,
    t05,
    t12,
    alder: await aStore(backend, t12, { name: 'Alder Ford' }),
    ann: await login('distributor_admin', 'Ann'),
    sam: await login('sales_manager', 'Sam', { territory_id: t05.id }),
    rae: await login('fieldhand', 'Rae', { territory_id: t12.id }),
  }
})

const sql = (text: string, ...values: unknown[]) => site.backend.sql(text, values)
const settings = async () =>
  (await sql('select * from rn_distributor_settings where distributor_id = $1', marsh.id))[0]!

async function open(who: Login, view: string, options?: Device): Promise<Page> {
  const page = await openPage(`app.html?v=${view}`, { who, ...options })
  await page.locator(`#v-${view}.on`).waitFor()
  return page
}

const says = (page: Page, id: string) => page.locator(`#${id}`).textContent()
const press = (page: Page, name: string | RegExp, within = '.view.on') =>
  page
    .locator(within)
    .getByRole('button', { name, exact: typeof name === 'string' })
    .click()

/** Types `typed` into the next question that asks for text; null cancels the question. */
const answer = (page: Page, typed: string | null) =>
  page.once('dialog', dialog => void (typed === null ? dialog.dismiss() : dialog.accept(typed)))

const refuse = (table: string, method?: string) => site.line.by(refusing(table, method))

test('the office learns of a call that was billed twice, until an admin has settled it', async () => {
  const { id: visit_id } = await aCall(site.backend, marsh.alder)
  for (const document_no of ['MS-000001', 'MS-000002'])
    await aDocument(site.backend, marsh.alder, { visit_id, document_no, billed_twice: true })
  const home = await openPage('app.html', { who: marsh.ann })
  const tile = home.locator('#orgTiles [data-go=orginvoice]')
  await soon(() => tile.locator('.badge').innerText()).toBe('1 billed twice')
  await tile.click()
  const card = home.locator('#twiceCard')
  expect((await card.locator('li').innerText()).replace(/\s+/g, ' ')).toBe(
    'Alder Ford · Invoice MS-000001 and Invoice MS-000002 Both are right',
  )
  site.line.by(refusing('rn_invoices', 'PATCH'))
  await press(home, 'Both are right')
  await soon(() => says(home, 'twiceMsg')).toBe('out of order')
  site.line.by()
  await press(home, 'Both are right')
  await card.waitFor({ state: 'hidden' })
  await home.reload()
  await soon(() => tile.locator('.badge').textContent()).toBe('2 unsigned')
})

// Work of the third day of a week is booked under the new week, while the last one is still being turned in.
test.each([
  ['2026-09-27', '1 of 3 turned in', 'turned in', 'nothing this week', '2026-09-25'],
  ['2026-09-28', '1 of 3 turned in', 'turned in', '$5.00 this week', '2026-09-25'],
  ['2026-09-29', 'none turned in yet', 'this period open · last turned in 09/25', '$5.00 this week', '2026-10-02'],
])('on %s, the tiles Check-in and Incentives go by the weeks of their pages', async (day, all, own, paid, due) => {
  const ours = { distributor_id: marsh.id }
  const sheet = { territory_id: marsh.t05.id, week_ending: '2026-09-25', submitted_at: '2026-09-26T12:00:00Z' }
  await aRow(site.backend, 'rn_week_checkins', { ...ours, ...sheet })
  const payouts = { ...ours, account_id: marsh.alder.id }
  const run = await aRow(site.backend, 'rn_spiff_runs', {
    ...payouts,
    run_date: '2026-09-28',
    week_ending: '2026-10-02',
  })
  await aRow(site.backend, 'rn_spiff_lines', { ...payouts, run_id: run.id, payee_name: 'Al', paid: 5 })
  await sql('update profiles set territory_id = $2 where id = $1', marsh.ann.id, marsh.t05.id)
  await aStore(site.backend, marsh.t05, { name: 'Dunn Auto' })

  const home = await openPage('app.html', { who: marsh.ann, now: `${day}T10:00` })
  const badge = (tile: string) => home.locator(`.view.on [data-go=${tile}] .badge`).textContent()
  await soon(() => Promise.all(['orgcheckin', 'checkin', 'orgspiff'].map(badge))).toEqual([all, own, paid])
  await home.locator('.view.on [data-go=checkin]').click()
  await soon(() => home.locator('#weekBar input').inputValue()).toBe(due)
})

describe('the distributor’s settings', () => {
  test('a new distributor is set up once, also when its letterhead was saved first', async () => {
    const { id } = await aDistributor(site.backend, { name: 'V & O Distributing' })
    const who = await site.backend.login({ role: 'distributor_admin', distributor_id: id })
    const page = await open(who, 'territories', { timezoneId: 'America/Detroit' })
    await soon(() => page.locator('#su_prefix').inputValue()).toBe('VOD')
    expect(await page.locator('#su_zone').inputValue()).toBe('America/New_York')
    await page.locator('#su_prefix').fill('VO-D')
    await press(page, 'Set it up')
    expect(await says(page, 'su_msg')).toBe('The prefix is 2 to 8 letters or digits.')

    await page.goto('app.html?v=orginvoice')
    await page.getByLabel('Legal name').fill('V & O Distributing, Inc.')
    await press(page, 'Save')
    await soon(() => says(page, 'letterheadMsg')).toBe('Saved — the next invoice opened prints with this.')

    await page.goto('app.html?v=orgusers')
    await page.getByText('Logins can be added once this distributor is set up').waitFor()
    await page.goto('app.html')
    await soon(() => page.locator('#su_prefix').inputValue()).toBe('VOD')
    // The message stands only until the page reloads.
    await stopTime(page)
    await press(page, 'Set it up')
    await soon(() => says(page, 'su_msg')).toMatch(
      /^Set up\. Documents will be numbered VOD-000001 onward; \d+ role permissions granted\. Reloading…$/,
    )
    const reloaded = page.waitForEvent('load')
    await page.clock.resume()
    await reloaded
    await soon(() => page.locator('#orgTiles .tile').count()).toBe(17)
    expect(await page.locator('#setupCard, #headCard').filter({ visible: true }).count()).toBe(0)
    expect(await page.locator('#usersWait').getAttribute('hidden')).toBe('')
    await sql('update rn_distributor_settings set legal_name = null where distributor_id = $1', id)
    await page.reload()
    await page.getByRole('link', { name: 'Fill in your letterhead' }).click()
    await page.getByLabel('Legal name').fill('V & O Distributing, Inc.')
    await press(page, 'Save')
    await soon(() => says(page, 'letterheadMsg')).toBe('Saved — the next invoice opened prints with this.')
    expect(
      await sql('select legal_name, document_prefix from rn_distributor_settings where distributor_id = $1', id),
    ).toEqual([{ legal_name: 'V & O Distributing, Inc.', document_prefix: 'VOD' }])
    // Home then asks for what comes next, and no longer for the letterhead.
    await page.getByRole('link', { name: 'Home' }).and(page.locator('main a')).locator('visible=true').click()
    await page.getByText('There are no stores yet.').waitFor()
    expect(await page.getByText('Your invoices have no address yet.').isVisible()).toBe(false)
  })

  test('what was typed is not left unasked, but beside a mail program the page stays', async () => {
    const page = await open(marsh.ann, 'orginvoice')
    const asked: string[] = []
    page.on('dialog', dialog => {
      asked.push(dialog.type())
      void dialog.dismiss()
    })
    await page.locator('#letterhead fieldset:enabled').waitFor()
    await page.getByLabel('Legal name').click()
    await page.keyboard.type('Marsh')
    await page.evaluate(() => location.assign('mailto:ann@marsh.example'))
    await page.evaluate(() => new Promise(done => setTimeout(done)))
    expect(asked).toEqual([])
    await page.evaluate(() => location.assign('catalog.html'))
    await soon(() => asked.join()).toBe('beforeunload')
    expect(await page.getByLabel('Legal name').inputValue()).toBe('Marsh')
    await press(page, 'Save')
    await soon(() => says(page, 'letterheadMsg')).toMatch(/^Saved/)
    await page.evaluate(() => location.assign('catalog.html'))
    await page.waitForURL('**/catalog.html')
    expect(asked).toEqual(['beforeunload'])
  })

  test('each group is saved alone, and never from a read that failed', async () => {
    await sql(
      `update rn_distributor_settings set spiff_approval = true, address = '418 Canal Loop', oem_case_high = 0.9 where distributor_id = $1`,
      marsh.id,
    )
    refuse('rn_distributor_settings')
    const page = await open(marsh.ann, 'orgsettings')
    for (const form of ['rules', 'bands', 'sheet', 'week']) {
      await soon(() => says(page, `${form}Msg`)).toBe('Could not read the settings: out of order')
      expect(await page.locator(`#${form}Save`).isDisabled()).toBe(true)
    }
    site.line.by()
    await page.reload()
    await soon(() => page.locator('#bands [name=oem_case_high]').inputValue()).toBe('0.9')
    await page.locator('#bands [name=oem_case_low]').fill('0.3')
    await page.getByLabel('Day that the week ends on').selectOption('Saturday')
    await page.locator('#weekSave').click()
    await soon(() => says(page, 'weekMsg')).toBe(
      'Saved — week-ending boxes now expect a Saturday. Runs already entered keep the week they were filed under.',
    )
    // Another admin has changed two of the rules since this page read them.
    await sql(
      `update rn_distributor_settings set short_van_allowance = 5, drivers_see_prices = false where distributor_id = $1`,
      marsh.id,
    )
    await page.getByLabel('Reps pull their own loads').uncheck()
    await page.locator('#rulesSave').click()
    await soon(() => says(page, 'rulesMsg')).toMatch(
      /next refresh; a rep sees incentive changes held from their next account open\.$/,
    )
    expect(await settings()).toMatchObject({
      week_ends_on: 6,
      reps_pull_own_loads: false,
      short_van_allowance: 5,
      drivers_see_prices: false,
      spiff_approval: true,
      address: '418 Canal Loop',
      oem_case_low: '0.25',
      document_prefix: 'MS',
    })
    expect(await page.getByLabel('units short').inputValue()).toBe('5')
    await page.locator('#bandsSave').click()
    await soon(() => says(page, 'bandsMsg')).toBe(
      'Saved — the count sheet suggests whole OEM cases from 0.9 of a case per call and none below 0.3.',
    )
  })

  test('what was saved stays on the form when it can only be read from the device’s copy', async () => {
    const page = await open(marsh.ann, 'orgsettings')
    await soon(() => page.locator('#weekSave').isEnabled()).toBe(true)
    await page.getByLabel('Day that the week ends on').selectOption('Saturday')
    await page.locator('#weekSave').click()
    await page.getByLabel('units short').fill('3')
    await page.locator('#rulesSave').click()
    await soon(() => says(page, 'rulesMsg')).toMatch(/^Saved/)
    await soon(() => says(page, 'weekMsg')).toMatch(/^Saved/)

    await page.locator('.orgBack:visible').click()
    await page.locator('#orgTiles [data-go=orgterr]').click()
    await copied(page)
    await site.line.cut()
    await page.locator('#terrRows').getByRole('button', { name: 'Open' }).first().click()
    // The message disappears once the settings were read again.
    await soon(() => says(page, 'rulesMsg')).toBe('')
    expect(await page.getByLabel('units short').inputValue()).toBe('3')
  })

  test('what was saved stays when an older reading lands after it', async () => {
    const page = await open(marsh.ann, 'orginvoice')
    await soon(() => page.locator('#letterheadSave').isEnabled()).toBe(true)
    await page.getByLabel('City').fill('Provo')
    await holdTime(page)
    const old = late(site.line, 'rn_distributor_settings?select=*')
    await page.locator('#letterheadSave').click()
    await old.asked
    await page.locator('.orgBack:visible').click()
    await page.locator('#orgTiles [data-go=orgsettings]').click()
    const low = page.locator('#bands [name=oem_case_low]')
    await low.fill('0.3')
    await page.getByLabel('Day that the week ends on').selectOption('Saturday')
    for (const form of ['bands', 'week']) {
      await page.locator(`#${form}Save`).click()
      await soon(() => says(page, `${form}Msg`)).toMatch(/^Saved/)
    }
    old.land()
    await quiet(page)
    expect([await low.inputValue(), await page.getByLabel('Day that the week ends on').inputValue()]).toEqual([
      '0.3',
      '6',
    ])
  })

  test('what was typed on any of the forms comes back when an iPad has dropped the page', async () => {
    const page = await open(marsh.ann, 'orgsettings')
    // An iPad asks nothing before a page goes.
    await page.addInitScript(() => addEventListener('beforeunload', event => event.stopImmediatePropagation()))
    await page.reload()
    await page.getByLabel('units short').fill('3')
    await page.getByLabel('Reps pull their own loads').uncheck()
    await page.getByLabel('Day that the week ends on').selectOption('Saturday')
    await page.locator('.orgBack:visible').click()
    await page.locator('#orgTiles [data-go=orginvoice]').click()
    await page.getByLabel('City').fill('Provo')
    await page.getByLabel('Modern').check()
    const logo = '<svg xmlns="http://www.w3.org/2000/svg" width="90" height="30"/>'
    await page
      .locator('#logoFile')
      .setInputFiles({ name: 'logo.svg', mimeType: 'image/svg+xml', buffer: Buffer.from(logo) })
    await page.locator('#logoShown').waitFor()
    // Meanwhile another admin changes one of these settings, and others.
    await sql(
      `update rn_distributor_settings set city = 'Ogden', phone = '555 0100', drivers_see_prices = false where distributor_id = $1`,
      marsh.id,
    )
    await page.reload()
    const back = /^What you typed here before is back\. It isn’t saved yet\.\s+Drop it$/
    await soon(() => says(page, 'letterheadMsg')).toMatch(back)
    expect(await page.getByLabel('Phone').inputValue()).toBe('555 0100')
    await page.locator('#logoShown').waitFor()
    await page.locator('#letterheadSave').click()
    await soon(() => says(page, 'letterheadMsg')).toMatch(/City is Ogden now\. Save again/)
    await page.locator('#letterheadSave').click()
    await soon(() => says(page, 'letterheadMsg')).toMatch(/^Saved/)

    await page.locator('.orgBack:visible').click()
    await page.locator('#orgTiles [data-go=orgsettings]').click()
    for (const form of ['rules', 'week']) await soon(() => says(page, `${form}Msg`)).toMatch(back)
    expect([await says(page, 'weekLate'), await says(page, 'bandsMsg')]).toEqual([
      expect.stringMatching(/Saturday\.$/),
      '',
    ])
    for (const form of ['rules', 'week']) {
      await page.locator(`#${form}Save`).click()
      await soon(() => says(page, `${form}Msg`)).toMatch(/^Saved/)
    }
    expect(await settings()).toMatchObject({
      city: 'Provo',
      phone: '555 0100',
      invoice_template: 'modern',
      logo_data: expect.stringMatching(/^data:/),
      reps_pull_own_loads: false,
      drivers_see_prices: false,
      short_van_allowance: 3,
      week_ends_on: 6,
    })
  })

  test('Home asks nothing about settings that were typed before, and the settings still have them', async () => {
    const page = await open(marsh.ann, 'orgsettings')
    // An iPad asks nothing before a page goes.
    await page.addInitScript(() => addEventListener('beforeunload', event => event.stopImmediatePropagation()))
    await page.reload()
    await page.getByLabel('units short').fill('3')
    await page.goto('app.html')
    await page.locator('#orgTiles [data-go=orgsettings]').waitFor()
    await quiet(page)
    await page.locator('nav a', { hasText: 'Visits' }).click()
    await page.waitForURL(/visit\.html/)
    await page.goto('app.html?v=orgsettings')
    await soon(() => says(page, 'rulesMsg')).toMatch(/^What you typed here before is back/)
    expect(await page.getByLabel('units short').inputValue()).toBe('3')
  })

  test('the wording of agreements comes back for its own state, and replaces nobody’s without a question', async () => {
    const word = (jurisdiction: string, body: string) =>
      aRow(site.backend, 'rn_equipment_terms', { distributor_id: marsh.id, jurisdiction, title: 'Loan', body })
    for (const state of ['CO', 'NM']) await word(state, `${state} 1`)
    const page = await open(marsh.ann, 'orgequip')
    // An iPad asks nothing before a page goes.
    await page.addInitScript(() => addEventListener('beforeunload', event => event.stopImmediatePropagation()))
    await page.reload()
    await page.locator('#equipSave:enabled').waitFor()
    await page.locator('#eqState').selectOption('NM')
    const body = page.getByLabel('Agreement text')
    await body.fill('Mine')
    await sql(
      `update rn_equipment_terms set active = false where jurisdiction = 'NM' and distributor_id = $1`,
      marsh.id,
    )
    await word('NM', 'NM 2')
    await page.reload()
    await soon(() => says(page, 'equipMsg')).toMatch(/^What you typed here before is back/)
    expect([await page.locator('#eqState').inputValue(), await body.inputValue()]).toEqual(['NM', 'Mine'])
    await page.locator('#equipSave').click()
    await page.getByText('NM 2').waitFor()
    await press(page, 'Save mine', 'dialog[open]')
    await soon(() => says(page, 'equipMsg')).toBe('Saved. NM agreements raised from now on carry this wording.')
    expect(
      await sql(
        'select jurisdiction, body from rn_equipment_terms where active and distributor_id = $1 order by jurisdiction',
        marsh.id,
      ),
    ).toEqual([
      { jurisdiction: 'CO', body: 'CO 1' },
      { jurisdiction: 'NM', body: 'Mine' },
    ])

    // The page goes before it hears that the next wording is saved, too.
    await body.fill('Mine again')
    const [saved, held] = [gate(), gate()]
    site.line.by(async (call, pass) => {
      const reply = await pass()
      if (!call.path.endsWith('rn_equipment_word')) return reply
      saved.open()
      await held.opened
      return undefined
    })
    await page.locator('#equipSave').click()
    await saved.opened
    await page.reload()
    held.open()
    await soon(() => body.inputValue()).toBe('Mine again')
    expect(await says(page, 'equipMsg')).toBe('')
  })

  test('no other state gets the wording that is being saved', async () => {
    const word = { distributor_id: marsh.id, title: 'Loan' }
    for (const state of ['CO', 'NM'])
      await aRow(site.backend, 'rn_equipment_terms', { ...word, jurisdiction: state, body: `${state} 1` })
    const page = await open(marsh.ann, 'orgequip')
    await page.locator('#equipSave:enabled').waitFor()
    await page.locator('[name=signatory_name]').fill('Uma')
    const way = gate()
    site.line.by(holding(way))
    await page.locator('#equipSave').click()
    await soon(() => says(page, 'equipMsg')).toBe('Saving…')
    await page.locator('#eqState').press('n')
    way.open()
    await soon(() => says(page, 'equipMsg')).toBe('Saved. CO agreements raised from now on carry this wording.')
    expect(
      await sql(
        'select jurisdiction, body from rn_equipment_terms where active and distributor_id = $1 order by jurisdiction',
        marsh.id,
      ),
    ).toEqual([
      { jurisdiction: 'CO', body: 'CO 1' },
      { jurisdiction: 'NM', body: 'NM 1' },
    ])
  })

  test('a logo is scaled and printed until it is removed', async () => {
    const page = await open(marsh.ann, 'orginvoice')
    await soon(() => page.locator('#letterheadSave').isEnabled()).toBe(true)
    const choose = (name: string, text: string) =>
      page.locator('#logoFile').setInputFiles({ name, mimeType: 'image/svg+xml', buffer: Buffer.from(text) })
    const size = () =>
      page.locator('#logoShown').evaluate((image: HTMLImageElement) => [image.naturalWidth, image.naturalHeight])
    await choose('broken.svg', 'no image')
    await soon(() => says(page, 'letterheadMsg')).toBe('Could not read that file as an image.')
    await choose(
      'logo.svg',
      '<svg xmlns="http://www.w3.org/2000/svg" width="2000" height="400"><rect width="900" height="400"/></svg>',
    )
    await soon(size).toEqual([900, 180])
    const save = async () => {
      await page.locator('#letterheadSave').click()
      await soon(() => says(page, 'letterheadMsg')).toMatch(/^Saved/)
    }
    await save()
    expect((await settings()).logo_data).toMatch(/^data:image\/png;base64,/)
    await page.reload()
    await soon(size).toEqual([900, 180])
    await page.getByLabel('City').fill('Provo')
    await save()
    expect(await settings()).toMatchObject({ city: 'Provo', logo_data: expect.any(String) })
    await press(page, 'Remove')
    await save()
    expect((await settings()).logo_data).toBeNull()
  })
})

describe('inventory', () => {
  test('a warehouse is made, and a count is called, widened and closed', async () => {
    await sql(
      `insert into rn_territory_counts (distributor_id, territory_id, opened_at) values ($1, $2, '2020-09-25T18:00Z'), ($1, $3, '2020-09-26T18:00Z')`,
      marsh.id,
      marsh.t01.id,
      marsh.t05.id,
    )
    const page = await open(marsh.ann, 'orginv')
    await press(page, 'Create the warehouse location')
    await soon(() => says(page, 'whMsg')).toContain('Created Marsh Supply warehouse. It now pulls')
    expect(await says(page, 'whLine')).toBe(
      'Marsh Supply warehouse · nothing counted yet. Every load a van receives comes off it.',
    )
    expect(await page.locator('#whOpen').getAttribute('href')).toMatch(/^stock\.html\?w=[\da-f-]{36}$/)

    await soon(() => says(page, 'countLine')).toBe(
      'open on 01, 05 since 9/25 — reps see Count inventory until you close it.',
    )
    await press(page, 'Territory count…')
    expect(await says(page, 'tcSave')).toBe('Open the count on 2 territories')
    await page.getByRole('checkbox', { name: 'Territory 12' }).check()
    await press(page, 'Open the count on every territory', '#mCount')
    await soon(() => says(page, 'countLine')).toMatch(/^open on every territory since 9\/25/)
    const days = await sql('select opened_at from rn_territory_counts where territory_id = $1', marsh.t01.id)
    expect(days).toEqual([{ opened_at: new Date('2020-09-25T18:00Z') }])

    await press(page, 'Territory count…')
    await press(page, 'Clear all', '#mCount')
    await press(page, 'Close the count', '#mCount')
    await soon(() => says(page, 'countLine')).toBe('No count open. Reps do not see Count inventory until you open one.')
    expect(await sql('select 1 from rn_territory_counts where distributor_id = $1', marsh.id)).toEqual([])
  })
})

describe('what the distributor tells others', () => {
  test('a text for the stores is saved, cleared, or left as it was shipped, and what else is typed stays', async () => {
    const page = await open(marsh.ann, 'orgshop')
    const [news, mail] = [page.locator('#shop-newsletter'), page.locator('#shop-visit_email')]
    const cards = () =>
      sql('select slot, title, body, link_url, link_label from rn_shop_cards where distributor_id = $1', marsh.id)
    await soon(() => news.locator('.stands').textContent()).toBe(
      'Not written yet — the store reads “Coming soon.” there.',
    )
    const shipped = await mail.getByLabel('Message').inputValue()
    expect([shipped.startsWith('Hi {contacts},'), await mail.locator('.stands').textContent()]).toEqual([
      true,
      'This is the default wording — reps send it as it stands until you change it here.',
    ])

    await mail.getByLabel('Message').fill('Half a senten')
    await news.getByLabel('Title').fill(' Wipers ')
    await news.getByLabel('Link', { exact: true }).fill('marsh.example')
    await press(page, 'Save newsletter')
    expect(await says(page, 'shopMsg')).toBe('The link needs to start with http:// or https://')
    await news.getByLabel('Link', { exact: true }).fill('HTTPS://marsh.example')
    refuse('rn_shop_cards', 'POST')
    await press(page, 'Save newsletter')
    await soon(() => says(page, 'shopMsg')).toBe('Not saved: out of order')
    site.line.by()
    await press(page, 'Save newsletter')
    await soon(() => says(page, 'shopMsg')).toBe('Saved — every account manager sees it on their page.')
    expect(await cards()).toEqual([
      { slot: 'newsletter', title: 'Wipers', body: null, link_url: 'HTTPS://marsh.example', link_label: null },
    ])
    expect(await mail.getByLabel('Message').inputValue()).toBe('Half a senten')

    await press(page, 'Save visit update email')
    await soon(() => says(page, 'shopMsg')).toBe('Saved — every visit update email is composed from this now.')
    await press(page, 'Start from the default')
    expect(await mail.getByLabel('Message').inputValue()).toBe(shipped)
    await press(page, 'Save visit update email')
    await soon(() => says(page, 'shopMsg')).toBe('Saved — that is the default wording, so reps send it as before.')
    await news.getByLabel('Title').fill('')
    await press(page, 'Save newsletter')
    await soon(() => says(page, 'shopMsg')).toBe('Cleared — the store reads “Coming soon.” there again.')
    expect(await cards()).toEqual([])
  })

  test('a text is saved as a whole, however somebody else has cleared it meanwhile', async () => {
    const text = { title: 'Wipers', body: 'Two for one', link_url: 'https://marsh.example/', link_label: null }
    await aRow(site.backend, 'rn_shop_cards', { distributor_id: marsh.id, slot: 'newsletter', ...text })
    const cards = () => sql('select title, body, link_url, link_label from rn_shop_cards where slot = $1', 'newsletter')
    const page = await open(marsh.ann, 'orgshop')
    const news = page.locator('#shop-newsletter')
    const save = async (title: string) => {
      await news.getByLabel('Title').fill(title)
      await press(page, 'Save newsletter')
    }
    const clear = () => sql('delete from rn_shop_cards where distributor_id = $1', marsh.id)
    await soon(() => news.getByLabel('Title').inputValue()).toBe('Wipers')
    await clear()
    await save('Wiper blades')
    const gone =
      'Not saved: This has changed since you opened it: it is gone now. Save again to put yours in its place.'
    await soon(() => says(page, 'shopMsg')).toBe(gone)
    await press(page, 'Save newsletter')
    await soon(() => says(page, 'shopMsg')).toBe('Saved — every account manager sees it on their page.')
    expect(await cards()).toEqual([{ ...text, title: 'Wiper blades' }])

    // A save is refused when somebody else has cleared the text. Typing the old title back then leaves it cleared, and the message says so.
    await clear()
    await save('Wipers')
    await soon(() => says(page, 'shopMsg')).toBe(gone)
    await save('Wiper blades')
    await soon(() => says(page, 'shopMsg')).toBe('Cleared — the store reads “Coming soon.” there again.')
    expect([await cards(), await news.getByLabel('Body').inputValue()]).toEqual([[], ''])
  })

  test.each([
    { stood: null },
    { stood: { title: 'Hello', body: 'Your count' } },
    // Both have the default wording, as earlier versions have stored it.
    { stood: { title: RN_VISIT_MAIL_DEFAULT.subject, body: 'Your count' } },
    { stood: { title: null, body: RN_VISIT_MAIL_DEFAULT.body } },
  ])('whoever is alone at the visit e-mail is told of nobody else, from $stood on', async ({ stood }) => {
    if (stood) await aRow(site.backend, 'rn_shop_cards', { distributor_id: marsh.id, slot: 'visit_email', ...stood })
    const page = await open(marsh.ann, 'orgshop')
    const mail = page.locator('#shop-visit_email')
    await soon(() => mail.getByLabel('Subject').inputValue()).toBe(stood?.title ?? RN_VISIT_MAIL_DEFAULT.subject)
    for (const [box, column, typed] of [
      ['Subject', 'title', 'Counted'],
      ['Message', 'body', 'Your new count'],
      ['Subject', 'title', ''],
      ['Subject', 'title', 'Count'],
      ['Message', 'body', ''],
      ['Subject', 'title', ''],
    ] as const) {
      await mail.getByLabel(box).fill(typed)
      // Empties the message, so that the next one is the answer to this press.
      await page.locator('#shopMsg').evaluate(line => line.replaceChildren())
      await press(page, 'Save visit update email')
      const onFile = () => sql('select title, body from rn_shop_cards where distributor_id = $1', marsh.id)
      await soon(async () => (await onFile())[0]?.[column] ?? '').toBe(typed)
      await soon(() => says(page, 'shopMsg')).toMatch(/^(Saved|Cleared) — /)
    }
    expect(await sql('select 1 from rn_shop_cards where distributor_id = $1', marsh.id)).toEqual([])
  })

  test('the default wording waits until nobody is in the box that it belongs into', async () => {
    const page = await open(marsh.ann, 'orgshop')
    const subject = page.locator('#shop-visit_email').getByLabel('Subject')
    await soon(() => subject.inputValue()).toBe(RN_VISIT_MAIL_DEFAULT.subject)
    const clearSlowly = async () => {
      await quiet(page)
      const { asked, land } = late(site.line, 'rn_shop_cards')
      await subject.fill('')
      await press(page, 'Save visit update email')
      await asked
      await subject.focus()
      land()
      await quiet(page)
    }
    await page.locator('#shop-visit_email').getByLabel('Message').fill('Your count')
    await clearSlowly()
    await page.keyboard.type('Counted')
    await press(page, 'Save visit update email')
    await soon(() => sql('select title from rn_shop_cards where distributor_id = $1', marsh.id)).toEqual([
      { title: 'Counted' },
    ])
    await clearSlowly()
    expect(await subject.inputValue()).toBe('')
    await page.keyboard.press('Tab')
    expect(await subject.inputValue()).toBe(RN_VISIT_MAIL_DEFAULT.subject)
  })

  test('a notice goes on the calendars, is changed and taken off', async () => {
    const event = (title: string, to_date: string, more: object = {}) =>
      aRow(site.backend, 'rn_calendar_events', {
        distributor_id: marsh.id,
        title,
        from_date: '2026-01-05',
        to_date,
        ...more,
      })
    await event('Gone', '2026-08-25')
    await event('Lately', '2026-09-24', { territory_ids: [marsh.t12.id, marsh.t01.id] })
    await event('Weekly', '2026-01-05', { repeat: 'weekly' })
    const page = await open(marsh.ann, 'orgcal', { now: '2026-09-25T08:00' })
    const rows = page.locator('#noticeRows tr')
    await soon(() => rows.count()).toBe(2)
    expect([
      await rows.nth(0).locator('td').nth(2).textContent(),
      await rows.locator('b').allTextContents(),
      await page.locator('#noticeRows .past').count(),
    ]).toEqual(['01, 12', ['Lately', 'Weekly'], 1])

    await press(page, 'New notice…')
    const dialog = page.getByRole('dialog', { name: 'New notice' })
    await dialog.locator('[name=title]').fill('Sales "meeting"')
    await dialog.locator('[name=from]').fill('2027-03-02')
    await dialog.locator('[name=save]').click()
    await soon(() => says(page, 'noticeMsg')).toBe(
      'Put "Sales "meeting"" on the calendars for every territory, 3/2/2027.',
    )
    page.once('dialog', question => void question.accept())
    await rows.filter({ hasText: 'meeting' }).getByRole('button', { name: 'Edit' }).click()
    await page.getByRole('dialog', { name: 'Edit notice' }).locator('[name=remove]').click()
    await soon(() => says(page, 'noticeMsg')).toBe('Took "Sales "meeting"" off the calendars.')
    expect(await rows.count()).toBe(2)
  })
})

describe('requests', () => {
  const ask = (table: string, who: Login, columns: object) =>
    aRow(site.backend, table, { distributor_id: marsh.id, requested_by: who.id, raised_by: who.id, ...columns })
  const row = (page: Page, text: string | RegExp, list = 'reqWaiting') =>
    page.locator(`#${list} tbody tr`, { hasText: text })
  const pressIn = (page: Page, text: string | RegExp, name: string, list?: string) =>
    row(page, text, list).getByRole('button', { name }).click()

  test('terms are approved and taken back, with or without a reason, and nobody approves their own', async () => {
    await aRow(site.backend, 'rn_account_settings', {
      distributor_id: marsh.id,
      account_id: marsh.alder.id,
      terms: 'Net 30',
    })
    const change = await ask('rn_term_changes', marsh.rae, {
      account_id: marsh.alder.id,
      old_terms: 'Net 30',
      new_terms: 'COD',
    })
    await ask('rn_special_orders', marsh.ann, { account_id: marsh.alder.id, part_no: 'X-1', qty: 2 })
    const terms = async () =>
      (await sql('select terms from rn_account_settings where account_id = $1', marsh.alder.id))[0]!.terms
    const page = await open(marsh.ann, 'orgreq')
    await soon(() => page.locator('#reqWaiting tbody tr').count()).toBe(2)
    const own = page.getByRole('button', { name: 'Approve · Alder Ford · 2 × X-1' })
    expect([await own.isDisabled(), await own.getAttribute('title')]).toEqual([
      true,
      'You raised this one, so somebody else has to approve it',
    ])

    await site.line.cut()
    await pressIn(page, 'COD', 'Approve')
    await soon(() => says(page, 'reqMsg')).toMatch(/^No answer, so it may or may not have gone through\./)
    await site.line.mend()
    await pressIn(page, 'COD', 'Approve')
    await soon(() => says(page, 'reqMsg')).toBe(
      'Approved the terms change on Alder Ford (Net 30 → COD) (on the account now) — now approved.',
    )
    expect(await terms()).toBe('COD')
    answer(page, null)
    await pressIn(page, 'COD', 'Take back', 'reqDecided')
    expect(await terms()).toBe('COD')
    answer(page, '  ')
    await pressIn(page, 'COD', 'Take back', 'reqDecided')
    await soon(() => says(page, 'reqMsg')).toBe(
      'Took back the approval on the terms change on Alder Ford (Net 30 → COD) (the account is back to what it held) — now approval revoked. Tell the rep.',
    )
    expect([await terms(), await sql('select revoke_reason from rn_term_changes where id = $1', change.id)]).toEqual([
      'Net 30',
      [{ revoke_reason: null }],
    ])

    answer(page, 'too dear')
    await pressIn(page, 'X-1', 'Decline')
    await soon(() => row(page, 'too dear', 'reqDecided').count()).toBe(1)
    expect(await says(page, 'reqNone')).toBe('Nothing is waiting.')
  })

  test('a special order of the only admin gets on in the name of a rep, whom a territory without one is given first', async () => {
    await ask('rn_special_orders', marsh.ann, { account_id: marsh.alder.id, part_no: 'X-1', qty: 2 })
    const dunn = await aStore(site.backend, marsh.t01, { name: 'Dunn Auto' })
    await ask('rn_special_orders', marsh.ann, { account_id: dunn.id, part_no: 'Y-2', qty: 1 })
    const page = await open(marsh.ann, 'orgreq')
    await soon(() => row(page, 'Y-2').locator('small').innerText()).toMatch(
      /^You raised this one, so somebody else has to approve it\. If nobody else can, add a rep \(role “Fieldhand”\) to this territory under Users\. Then decline/,
    )
    expect(await row(page, 'X-1').locator('small').innerText()).toContain('If nobody else can, decline this and')
    // Whoever has a colleague has no need of that.
    const colleague = await site.backend.login({ role: 'distributor_admin', distributor_id: marsh.id })
    await page.reload()
    await soon(() => row(page, 'X-1').locator('small').innerText()).toMatch(/has to approve it\.$/)
    await sql('delete from profiles where id = $1', colleague.id)
    await page.reload()
    await soon(() => row(page, 'X-1').locator('small').innerText()).toContain('If nobody else can')
    answer(page, '')
    const way = await row(page, 'X-1').getByRole('link', { name: 'Inventory › Special orders' }).getAttribute('href')
    await pressIn(page, 'X-1', 'Decline')
    await soon(() => row(page, 'X-1', 'reqDecided').count()).toBe(1)

    await page.goto(way!)
    await page.getByRole('heading', { name: 'Special orders' }).click()
    await page.locator('#soAcct').selectOption('Alder Ford')
    await page.locator('#soPart').fill('X-1')
    await page.locator('#soQty').fill('2')
    await page.locator('#soFor').selectOption('Rae')
    await page.getByText('Raise the request').click()
    await soon(() => says(page, 'soMsg')).toContain('Special order requested: 2 × X-1 for Alder Ford in Rae')
    await page.goto('app.html?v=orgreq')
    await pressIn(page, 'X-1', 'Approve')
    await soon(() => says(page, 'reqMsg')).toBe('Approved 2 × X-1 for Alder Ford — now approved.')
  })

  test('an approval asks first when what it changes was set since, and goes by what it has shown', async () => {
    const { id: account_id } = marsh.alder
    const set = (terms: string) =>
      sql('update rn_account_settings set terms = $1 where account_id = $2', terms, account_id)
    await aRow(site.backend, 'rn_account_settings', { distributor_id: marsh.id, account_id, terms: 'Net 30' })
    await ask('rn_term_changes', marsh.rae, { account_id, new_terms: 'Net 15' })
    await set('COD')
    const page = await open(marsh.ann, 'orgreq')
    await soon(() => row(page, 'Alder').locator('.what').innerText()).toBe(
      'terms COD → Net 15\nNet 30 when this was asked',
    )
    const yes = () => page.locator('#rnConfYes').click()
    await pressIn(page, 'Alder', 'Approve')
    await soon(() => says(page, 'rnConfirm')).toContain('terms COD → Net 15')
    // The terms change again while the question is open.
    await set('Check')
    await yes()
    await soon(() => says(page, 'reqMsg')).toBe(
      'What this would change has been set since you read it. Look at it again, then decide.',
    )
    await soon(() => row(page, 'Alder').locator('.what').innerText()).toContain('terms Check → Net 15')
    await pressIn(page, 'Alder', 'Approve')
    await yes()
    await soon(() => says(page, 'reqMsg')).toContain('(Check → Net 15) (on the account now) — now approved.')

    // The request still names the person who made it after their login was deleted.
    await sql('delete from auth.users where id = $1', marsh.rae.id)
    await page.reload()
    await soon(() => row(page, 'Alder', 'reqDecided').locator('[data-label=By]').innerText()).toBe('Rae')
  })

  test('a special order that was turned down stays closed, and nobody is offered to take that back', async () => {
    const now = new Date().toISOString()
    const approved = (part_no: string, more: object = {}) =>
      ask('rn_special_orders', marsh.rae, {
        account_id: marsh.alder.id,
        part_no,
        qty: 1,
        approved_at: now,
        ...more,
      })
    const arrival = await approved('X-1', { fulfilled_at: now })
    await ask('rn_special_order_turndowns', marsh.rae, { account_id: marsh.alder.id, special_order_id: arrival.id })
    await approved('Y-2')
    const page = await open(marsh.ann, 'orgreq')
    for (const button of ['#rnConfNo', '#rnConfYes']) {
      await pressIn(page, 'Y-2', 'Mark filled', 'reqDecided')
      await page.locator(button).click()
    }
    // The office can turn a special order down, too, wherever the goods are. Somebody else has to approve that.
    answer(page, 'wrong pump')
    await pressIn(page, 'Y-2', 'Turn down…', 'reqDecided')
    await soon(() => says(page, 'reqMsg')).toBe('Turn-down asked — 1 × Y-2 for Alder Ford closes when it is approved.')
    expect(await row(page, 'Y-2', 'reqDecided').getByRole('button').count()).toBe(0)
    expect(await row(page, 'Y-2').getByRole('button', { name: 'Approve' }).isDisabled()).toBe(true)
    await pressIn(page, 'X-1', 'Approve')
    const decided = row(page, 'Special order turned down', 'reqDecided')
    await soon(() => decided.count()).toBe(1)
    expect(await decided.getByRole('button').count()).toBe(0)
    expect(await row(page, 'turned down by the customer', 'reqDecided').textContent()).toContain('1 × X-1')
  })

  test('an act tells what became of the request, also when its answer is lost or somebody else was quicker', async () => {
    const terms = async (new_terms: string) =>
      ask('rn_term_changes', marsh.rae, {
        account_id: (await aStore(site.backend, marsh.t12, { name: `${new_terms} Ford` })).id,
        new_terms,
      })
    const [, declined, withdrawn] = [await terms('COD'), await terms('Check'), await terms('Net 10')]
    const account = await ask('rn_account_requests', marsh.rae, { name: 'Fern Auto', territory_id: marsh.t12.id })
    // The warehouse has enough for two special orders, so they are filled as soon as they are approved.
    const { id: location_id } = await aWarehouse(site.backend, marsh.id)
    const stock = { distributor_id: marsh.id, location_id, part_no: 'X-2', qty: 5, reason: 'count' }
    await aRow(site.backend, 'rn_stock_moves', stock)
    for (const qty of [2, 3])
      await ask('rn_special_orders', marsh.rae, { account_id: marsh.alder.id, part_no: 'X-2', qty })
    const page = await open(marsh.ann, 'orgreq')
    await soon(() => page.locator('#reqWaiting tbody tr').count()).toBe(6)

    site.line.by(async (call, pass) => {
      const reply = await pass()
      return call.method === 'PATCH' ? undefined : reply
    })
    await pressIn(page, 'COD', 'Approve')
    await soon(() => says(page, 'reqMsg')).toBe(
      'Approved the terms change on COD Ford (none → COD) (on the account now) — now approved.',
    )
    await pressIn(page, '2 × X-2', 'Approve')
    await soon(() => says(page, 'reqMsg')).toBe('Approved 2 × X-2 for Alder Ford — now filled.')
    site.line.by()
    await pressIn(page, '3 × X-2', 'Approve')
    await soon(() => says(page, 'reqMsg')).toBe('Approved 3 × X-2 for Alder Ford — now filled.')

    await sql(
      `update rn_term_changes set declined_at = now(), declined_by = $2 where id = $1`,
      declined.id,
      marsh.sam.id,
    )
    await pressIn(page, 'Check', 'Approve')
    await soon(() => says(page, 'reqMsg')).toBe('This request has already been decided.')
    expect(await row(page, 'Check', 'reqDecided').locator('.came').textContent()).toMatch(/^Declined by Sam/)

    await terms('Cash')
    await sql('delete from rn_term_changes where id = $1', withdrawn.id)
    answer(page, 'no')
    await pressIn(page, 'Net 10', 'Decline')
    await soon(() => says(page, 'reqMsg')).toBe('This request was withdrawn.')
    expect([await row(page, 'Net 10').count(), await row(page, 'Cash').count()]).toEqual([0, 1])

    // Somebody declines the request while the question for the account's number is open.
    page.once(
      'dialog',
      dialog =>
        void sql('update rn_account_requests set declined_at = now() where id = $1', account.id).then(() =>
          dialog.accept(''),
        ),
    )
    await pressIn(page, 'Fern Auto', 'Approve')
    await soon(() => says(page, 'reqMsg')).toBe('This request has already been decided.')
    expect(await sql(`select from accounts where name = 'Fern Auto' and distributor_id = $1`, marsh.id)).toEqual([])
  })

  test('nobody approves what has been changed since they read it', async () => {
    await aGrant(site.backend, marsh.id, 'distributor_admin', 'approve_spiff_change')
    const onShelf = { account_id: marsh.alder.id, part_no: 'X-1' }
    const { id: account_product_id } = await aRow(site.backend, 'rn_account_products', {
      distributor_id: marsh.id,
      tech_incentive: 2,
      ...onShelf,
    })
    await ask('rn_spiff_changes', marsh.rae, { ...onShelf, account_product_id, new_tech: 2.5 })
    await ask('rn_special_orders', marsh.rae, { account_id: marsh.alder.id, part_no: 'X-2', qty: 2 })
    await ask('rn_account_requests', marsh.rae, { name: 'Fern Auto', territory_id: marsh.t12.id })
    const page = await open(marsh.ann, 'orgreq')
    await row(page, '$2.00 → $2.50').waitFor()
    for (const [table, change, was, is] of [
      ['rn_spiff_changes', 'new_tech = 25', '$2.00 → $2.50', '$2.00 → $25.00'],
      ['rn_special_orders', 'qty = 200', '2 × X-2', '200 × X-2'],
      ['rn_account_requests', `name = 'Gale Auto'`, 'Fern Auto', 'Gale Auto'],
    ] as const) {
      await sql(`update ${table} set ${change}, updated_at = now() where distributor_id = $1`, marsh.id)
      await pressIn(page, was, 'Approve')
      await soon(() => row(page, is).count()).toBe(1)
      await soon(() => says(page, 'reqMsg')).toBe(
        'This request has been changed since you read it. Look at it again, then decide.',
      )
    }
    await pressIn(page, '$25.00', 'Approve')
    await soon(() => says(page, 'reqMsg')).toMatch(/^Approved .* — now approved\.$/)
  })

  test('the second half of a double-click decides nothing: neither the request that moved up nor the question that opened', async () => {
    for (const new_terms of ['COD', 'Check']) {
      const store = await aStore(site.backend, marsh.t12, { name: `${new_terms} Ford` })
      await ask('rn_term_changes', marsh.rae, { account_id: store.id, new_terms })
    }
    const login = { account_id: marsh.alder.id, email: 'pat@alder.example', role: 'parts' }
    await ask('rn_login_requests', marsh.rae, login)
    const page = await open(marsh.ann, 'orgreq')
    /** Presses twice at one place. The second press comes as soon as `until` has seen what the first one did. */
    const pressTwice = async (button: Locator, until: () => Promise<unknown>) => {
      const { x, y, width, height } = (await button.boundingBox())!
      await page.mouse.move(x + width / 2, y + height / 2)
      for (const clickCount of [1, 2]) {
        await page.mouse.down({ clickCount })
        await page.mouse.up({ clickCount })
        if (clickCount === 1) await until()
      }
    }
    await pressTwice(row(page, 'COD').getByRole('button', { name: 'Approve' }), () =>
      soon(() => says(page, 'reqMsg')).toMatch(/^Approved the terms change on COD Ford/),
    )
    const yes = page.locator('#rnConfYes')
    // As in a small window: the question's Yes lies right over the button that was pressed.
    await page.addStyleTag({ content: '#rnConfYes { position: fixed; inset: 0; width: 100vw; height: 100vh }' })
    await pressTwice(row(page, 'pat@alder').getByRole('button', { name: 'Approve' }), () => yes.waitFor())
    expect([await yes.isVisible(), await row(page, 'Check').count(), await row(page, 'pat@alder').count()]).toEqual([
      true,
      1,
      1,
    ])
    await yes.click()
    await soon(() => says(page, 'reqMsg')).toMatch(/^Approved — pat@alder\.example can sign in/)
  })

  test('a new account is made with its settings and people; a press whose answer was lost makes no second one', async () => {
    const asked = {
      name: ' Fern Auto',
      territory_id: marsh.t12.id,
      settings: { terms: 'Net 30', internal_kind: 'writeoff', account_id: marsh.alder.id },
      contacts: [{ role_label: 'Parts Manager', name: 'Pat' }],
    }
    const json = (columns: Row) => ({
      ...columns,
      settings: JSON.stringify(columns.settings),
      contacts: JSON.stringify(columns.contacts),
    })
    const request = await ask('rn_account_requests', marsh.rae, json(asked))
    await ask('rn_account_requests', marsh.sam, json({ ...asked, name: 'fern  AUTO', territory_id: marsh.t05.id }))
    const number = { distributor_id: marsh.id, account_id: marsh.alder.id, account_no: '83800' }
    await aRow(site.backend, 'rn_account_settings', number)
    const page = await open(marsh.ann, 'orgreq')
    const other = await openPage('app.html?v=orgreq', page.context())
    await row(other, '12 Fern Auto').waitFor()

    // The account is made, but the connection breaks before the answer.
    site.line.by(async (call, pass) => {
      const reply = await pass()
      if (!call.path.startsWith('/rest/v1/rpc/rn_account_approve') || call.method !== 'POST') return reply
      await site.line.cut()
    })
    answer(page, '0083800')
    await pressIn(page, '12 Fern Auto', 'Approve')
    await page.locator('#rnConfirm', { hasText: 'Alder Ford has account # 0083800, too.' }).waitFor()
    await page.locator('#rnConfYes').click()
    await soon(() => says(page, 'reqMsg')).toMatch(/^No answer, so it may or may not have gone through\./)
    expect(await says(page, 'reqNone')).toMatch(/^Could not read what is waiting: /)
    site.line.by()
    await site.line.mend()
    // When the signal is back, the page reads the requests again by itself.
    await soon(() => row(page, 'Fern Auto', 'reqDecided').locator('.came').textContent()).toContain(
      'created as account # 0083800',
    )
    expect(await says(page, 'reqMsg')).toBe('')
    const made = await sql(
      `select a.name, a.territory_id, s.terms, s.account_no, s.internal_kind, c.name as contact
      from accounts a join rn_account_settings s on s.account_id = a.id join rn_account_contacts c on c.account_id = a.id where a.distributor_id = $1`,
      marsh.id,
    )
    expect(made).toEqual([
      {
        name: 'Fern Auto',
        territory_id: marsh.t12.id,
        terms: 'Net 30',
        account_no: '0083800',
        internal_kind: null,
        contact: 'Pat',
      },
    ])
    expect(await sql('select status, account_no from rn_account_requests where id = $1', request.id)).toEqual([
      { status: 'approved', account_no: '0083800' },
    ])

    await pressIn(other, '12 Fern Auto', 'Approve')
    await soon(() => says(other, 'reqMsg')).toBe('This request has already been decided.')
    answer(page, '')
    await pressIn(page, '05 fern AUTO', 'Approve')
    await soon(() => says(page, 'reqMsg')).toBe(
      '"Fern Auto" already exists on another territory. Decline this request, or rename that account first.',
    )
  })

  test('a store’s login is made, and its password shown once; one whose answer was lost is found', async () => {
    const login = (email: string) =>
      ask('rn_login_requests', marsh.rae, { account_id: marsh.alder.id, email, role: 'advisor', name: 'Pat' })
    const email = `pat.${marsh.id}@alder.example`
    await login(email)
    await login(`lost.${email}`)
    const page = await open(marsh.ann, 'orgreq')
    await pressIn(page, `for ${email}`, 'Approve')
    expect(await says(page, 'rnConfirmTitle')).toBe(`Create an advisor login for Pat <${email}> at Alder Ford?`)
    await page.locator('#rnConfYes').click()
    await soon(() => says(page, 'reqMsg')).toMatch(
      /Temporary password: \S{9} \(shown once; the rep can set a new one when handing it over\)\.$/,
    )
    const password = (await page.locator('#reqMsg b').textContent())!
    expect((await site.backend.anon.auth.signInWithPassword({ email, password })).error).toBeNull()

    site.line.by(async (call, pass) => {
      const reply = await pass()
      return call.method === 'POST' && call.path.startsWith('/functions/') ? undefined : reply
    })
    await pressIn(page, `for lost.${email}`, 'Approve')
    await page.locator('#rnConfYes').click()
    await soon(() => says(page, 'reqMsg')).toMatch(
      /Its password was lost on the way: set one for it under Users, and hand that over\.$/,
    )
    expect(await sql('select status from rn_login_requests where distributor_id = $1', marsh.id)).toEqual([
      { status: 'approved' },
      { status: 'approved' },
    ])
  })

  test('what could not be read is not called nothing, and who may not decide is told so', async () => {
    await ask('rn_time_off', marsh.rae, { territory_id: marsh.t05.id, from_date: '2026-10-05', to_date: '2026-10-05' })
    const page = await open(marsh.sam, 'orgreq')
    await soon(() => page.locator('#reqReadOnly').isVisible()).toBe(true)
    expect([await row(page, 'Time off').count(), await page.locator('#reqCard button').count()]).toEqual([1, 0])
    refuse('rn_open_requests')
    await page.reload()
    await soon(() => says(page, 'reqNone')).toBe('Could not read what is waiting: out of order')
    await page.locator('.orgBack:visible').click()
    await soon(() => page.locator('#orgTiles [data-go=orgreq] .badge').textContent()).toBe('1 waiting')
  })
})
