import type { Page } from 'playwright-core'
import { beforeAll, describe, expect, test } from 'vitest'
import { resetLink } from '../../backend/auth/reset.ts'
import type { Login } from '../backend/kit.ts'
import { aCall, aDistributor, aDocument, aGrant, aRow, aStore, aTerritory, aVan, type Row } from '../backend/make.ts'
import { frame, type Device } from './frame.ts'
import { copied, givePassword, holdTime, quiet, settles as soon, tablet } from './kit.ts'
import { late } from './line.ts'

const { site, open } = frame()
let password: string
let territories: Record<'01' | '05' | '12', Row>
let alder: Row, birch: Row, cedar: Row
let admin: Login, manager: Login, rep: Login, driver: Login, parts: Login, nobody: Login

beforeAll(async () => {
  const { backend } = site
  const { id: distributor_id } = await aDistributor(backend, { name: 'Marsh Supply' })
  await aRow(backend, 'rn_distributor_settings', { distributor_id, document_prefix: 'MS' })
  const territory = (name: string) => aTerritory(backend, distributor_id, { name })
  territories = { '01': await territory('01'), '05': await territory('05'), '12': await territory('12') }
  const { '05': five, '12': twelve } = territories
  alder = await aStore(backend, twelve, { name: 'Alder Ford' })
  birch = await aStore(backend, twelve, { name: 'Birch Auto' })
  cedar = await aStore(backend, twelve, { name: 'Cedar Kia' })
  await aStore(backend, five, { name: 'Dunn Auto' })
  await aVan(backend, twelve)
  for (const { id } of [alder, birch])
    await aRow(backend, 'rn_account_settings', { account_id: id, distributor_id, terms: 'Net 30' })

  const login = (role: string, name: string, more = {}) =>
    backend.login({ role, name, distributor_id, email: `${name.toLowerCase()}@marsh.example`, ...more })
  admin = await login('distributor_admin', 'Ann')
  manager = await login('sales_manager', 'Sam')
  rep = await login('fieldhand', 'Rae', { territory_id: twelve.id })
  driver = await login('driver', 'Dee')
  parts = await login('parts', 'Pat', { territory_id: twelve.id, dealer_id: alder.id })
  nobody = await backend.login({})
  for (const who of [admin, manager, rep, driver, parts, nobody]) password = await givePassword(backend, who)
})

async function signIn(page: Page, { email }: Login, typed = password): Promise<void> {
  await page.locator('#email').fill(email)
  await page.locator('#pass').fill(typed)
  await page.locator('#pass').press('Enter')
}

const enter = (who: Login, address = 'app.html', options: Device = {}) => open(address, { who, ...options })

const query = (page: Page) => new URL(page.url()).search
const heading = (page: Page) =>
  page.locator('.view.on h1:visible, .view.on h2:visible, #noAccess h1').first().textContent()
const tile = (page: Page, key: string) => page.locator(`.view.on .tile[data-go=${key}]`)
const badge = (page: Page, key: string) => tile(page, key).locator('.badge').textContent()
const badges = async (page: Page, ...keys: string[]) => Promise.all(keys.map(key => badge(page, key)))

describe('coming in', () => {
  test('a person signs in, finds everything of theirs, and signs out', async () => {
    const page = await open('app.html')
    await signIn(page, admin, 'route 67')
    await soon(() => page.locator('#loginMsg').textContent()).toBe('Invalid login credentials')
    expect(await page.locator('#signin').isEnabled()).toBe(true)
    await signIn(page, admin)
    await soon(() => heading(page)).toBe('Home')
    expect(await page.locator('#who').innerText()).toBe('ann@marsh.example\nDistributor Admin')
    await soon(() => badges(page, 'orgterr', 'orgaccts', 'orgusers', 'orgreq', 'orgvisits')).toEqual([
      '3 territories',
      '4 accounts',
      '5 people',
      'nothing waiting',
      'none in progress',
    ])
    expect((await page.locator('nav a').allTextContents()).join()).toBe(
      'Home,Accounts,Inventory,Calendar,Visits,Invoices,Incentives,Check-in,Warehouse',
    )

    await tile(page, 'orgterr').click()
    await soon(() => heading(page)).toBe('Territories')
    expect([query(page), await page.locator('#terrRows tr').count()]).toEqual(['?v=orgterr', 3])
    // Notes whether the page still shows its login while somebody signs out. That would ask them to carry on.
    await page.evaluate(() =>
      new MutationObserver(() => sessionStorage.setItem('asked', 'yes')).observe(document.querySelector('#login')!, {
        attributes: true,
      }),
    )
    const { auth: tablet } = site.backend.anon
    await tablet.signInWithPassword({ email: admin.email, password })
    await page.locator('#signout').click()
    await page.waitForURL('**/app.html')
    expect(await page.evaluate(() => sessionStorage.getItem('asked'))).toBeNull()
    await page.locator('#email').waitFor()
    await page.reload()
    await page.locator('#email').waitFor()
    // The same person's tablet stays signed in.
    expect((await tablet.refreshSession()).error).toBeNull()
  })

  test.each([
    ['the rep', () => rep, 'Territory 12'],
    ['a driver', () => driver, 'Warehouse'],
    [
      'a login without a profile',
      () => nobody,
      'Fieldhand is for distributors and their reps. Your login is unknown, which does not use this screen.',
    ],
  ])('%s is led home', async (_, who, home) => {
    const page = await enter(who())
    await soon(() => page.locator('.view.on h1, #noAccess p').first().textContent()).toBe(home)
    expect(await page.locator('nav a').count()).toBe(who() === rep ? 8 : who() === driver ? 2 : 0)
  })

  test('who had no access and was given some gets in by signing in again', async () => {
    const page = await enter(nobody)
    await page.locator('#noAccess').waitFor()
    await site.backend.sql(
      `insert into profiles (id, email, name, role, distributor_id, territory_id) values ($1, $2, 'Eve', 'fieldhand', $3, $4)`,
      [nobody.id, nobody.email, territories['12'].distributor_id, territories['12'].id],
    )
    await page.evaluate(() => {
      for (const key of Object.keys(localStorage)) if (key.endsWith('-auth-token')) localStorage.removeItem(key)
      document.dispatchEvent(new Event('visibilitychange'))
    })
    await page.locator('#email').waitFor()
    await signIn(page, nobody)
    await soon(() => heading(page)).toBe('Territory 12')
    await site.backend.sql('delete from profiles where id = $1', [nobody.id])
  })

  test('a store’s login is sent on, and Back does not return', async () => {
    const page = await open('install.html')
    await page.goto('app.html')
    await signIn(page, parts)
    await page.waitForURL('**/history.html')
    await page.goBack()
    expect(page.url()).toContain('install.html')
  })

  test('nobody is stuck on a page that is not there', async () => {
    const page = await open('app.html')
    await signIn(page, parts)
    await page.waitForURL('**/history.html')
    await page.goto('no-such-page.html')
    await page.getByRole('button', { name: 'Sign out' }).click()
    await page.waitForURL('**/app.html')
    await page.locator('#email').waitFor()
  })
})

describe('a forgotten password', () => {
  test('is asked about in the same words for every address, also after a link that has run out', async () => {
    const page = await open('app.html#type=recovery&token_hash=gone')
    await page.locator('#rvPass:focus').waitFor()
    for (const box of ['#rvPass', '#rvAgain']) await page.locator(box).fill('a new road')
    await page.locator('#rvSet').click()
    await soon(() => page.locator('#rvMsg').textContent()).toBe(
      'This link has expired or was already used. Go back to sign in and ask for a new one.',
    )
    await page.locator('#rvBack').click()
    await page.locator('#email').fill(' rae@marsh.example ')
    await page.getByText('Forgot your password?').click()
    await page.locator('#rsEmail:focus').waitFor()
    expect(await page.locator('#rsEmail').inputValue()).toBe('rae@marsh.example')
    const asked: string[] = []
    site.line.by(async ({ method, path }, pass) => {
      if (method === 'POST' && path.startsWith('/auth/v1/recover'))
        asked.push(new URL(path, site.url).searchParams.get('redirect_to')!)
      return pass()
    })
    const says = async (email: string) => {
      await page.locator('#rsEmail').fill(email)
      await page.locator('#rsEmail').press('Enter')
      await soon(() => page.locator('#rsMsg').textContent()).not.toBe('')
      return page.locator('#rsMsg').textContent()
    }
    expect(await says('abc')).toBe('Type the email you sign in with.')
    const sent =
      'If that address has a login, a reset link is ready. Ask the person who runs Fieldhand at your company to send it to you.'
    for (const email of ['Rae@marsh.example', 'nobody@example.com']) expect(await says(email)).toBe(sent)
    expect(asked).toEqual([`${site.url}app.html`, `${site.url}app.html`])
  })

  test('a link that was asked for at another address than the application’s own opens there', async () => {
    const asked = 'http://elsewhere.example/app.html'
    const page = await open(await resetLink({ pool: site.backend.pool, url: '', returnTo: [site.url] }, rep.id, asked))
    await page.locator('#rvPass').waitFor()
    expect(page.url()).toBe(`${site.url}app.html`)
  })

  test('a link opened where the admin is signed in shows nothing of the admin’s, and takes their place only with a password', async () => {
    const page = await enter(admin)
    await soon(() => heading(page)).toBe('Home')
    const link = () => resetLink({ pool: site.backend.pool, url: '', returnTo: [`${site.url}app.html`] }, rep.id, null)
    await page.goto('install.html')
    const reads: string[] = []
    site.line.by(async ({ path }, pass) => {
      reads.push(path)
      return pass()
    })
    await page.goto(await link())
    await page.locator('#rvPass').waitFor()
    expect([await page.locator('.view.on').count(), await page.locator('#loginCard').isVisible()]).toEqual([0, false])
    expect(await page.locator('header').textContent()).not.toContain('ann@')
    expect(reads.filter(path => path.startsWith('/rest'))).toEqual([])

    const set = async (first: string, again: string) => {
      await page.locator('#rvPass').fill(first)
      await page.locator('#rvAgain').fill(again)
      await page.locator('#rvSet').click()
    }
    await set('1234567', '1234567')
    expect(await page.locator('#rvMsg').textContent()).toBe('Use at least 8 characters.')
    await set('12345678', '12345679')
    expect(await page.locator('#rvMsg').textContent()).toBe('The two boxes do not match.')
    // As long as no password was set, nobody is signed in, and a reload shows the same form.
    await page.reload()
    await page.locator('#rvPass').waitFor()
    await set('a new road', 'a new road')
    expect(await page.locator('dialog[open] h2').textContent()).toBe(`Sign in as ${rep.email} on this device?`)
    await page.getByRole('button', { name: 'Leave it' }).click()
    await page.locator('#rvBack').click()
    await soon(() => heading(page)).toBe('Home')

    await page.goto('install.html')
    await page.goto(await link())
    await set('a new road', 'a new road')
    await page.getByRole('button', { name: 'Set password and sign in' }).click()
    await soon(() => heading(page)).toBe('Territory 12')
    expect(page.url()).toBe(`${site.url}app.html`)
    await page.reload()
    await soon(() => heading(page)).toBe('Territory 12')
    const old = await site.backend.anon.auth.signInWithPassword({ email: rep.email, password })
    expect(old.error).not.toBeNull()
    await givePassword(site.backend, rep, password)
  })
})

test('a store’s people change their own password on their page', async () => {
  const page = await enter(parts)
  await page.waitForURL('**/history.html')
  await page.locator('#who').click()
  const set = async (first: string, again: string) => {
    await page.getByLabel('New password').fill(first)
    await page.getByLabel('Again').fill(again)
    await page.getByLabel('Again').press('Enter')
  }
  await set('a new road', 'a new raod')
  expect(await page.locator('#mOwnLogin .msg').textContent()).toBe('The two boxes do not match.')
  await set('a new road', 'a new road')
  await soon(() => page.locator('#rnSay h2').textContent()).toBe('Password changed')
  const { error } = await site.backend.anon.auth.signInWithPassword({ email: parts.email, password: 'a new road' })
  expect(error).toBeNull()
  await givePassword(site.backend, parts, password)
})

describe('without signal', () => {
  test('the distributor’s Home stands there with what was read before, and no figure that was not', async () => {
    const page = await enter(admin)
    await soon(() => badges(page, 'orgterr', 'orgwh', 'orgreq')).toEqual([
      '3 territories',
      'nothing to deliver',
      'nothing waiting',
    ])
    await copied(page)
    await site.line.cut()
    await page.reload()
    await soon(() => badges(page, 'orgterr', 'orgaccts')).toEqual(['3 territories', '4 accounts'])
    await soon(() => page.locator('#orgUnread').textContent()).toBe(
      'Could not read the figures, so those tiles are blank.',
    )
    expect(await badges(page, 'orgwh', 'orgreq', 'orgvisits', 'orgcheckin', 'orgshop')).toEqual(['', '', '', '', ''])
    expect(await page.locator('#login').isVisible()).toBe(false)
    const bar = page.locator('#rnOffline')
    await soon(() => bar.textContent()).toMatch(/^Offline — /)
    await site.line.mend()
    await soon(() => badges(page, 'orgwh', 'orgreq')).toEqual(['nothing to deliver', 'nothing waiting'])
    expect(await page.locator('#orgUnread').textContent()).toBe('')
    await soon(() => bar.isVisible()).toBe(false)
  })

  test('nobody signs out without a word: they could not get in again', async () => {
    const page = await enter(rep)
    const { line } = site
    // On a wifi that leads nowhere, the page learns only after seconds that nothing answers.
    for (const loseSignal of [() => line.cut(), async () => line.by(() => new Promise(() => {}))]) {
      await soon(() => heading(page)).toBe('Territory 12')
      await loseSignal()
      await page.locator('#signout').evaluate(button => {
        for (let press = 0; press < 2; press++) (button as HTMLButtonElement).click()
      })
      await soon(() => page.locator('#rnConfirm h2').textContent()).toBe('Sign out with no signal?')
      await soon(() => page.locator('#rnOffline').textContent()).toBe('Offline — showing what was loaded earlier.')
      await page.keyboard.press('Enter')
      line.by()
      await line.mend()
      await page.reload()
    }
    await soon(() => heading(page)).toBe('Territory 12')
  })

  test('what opened without signal fills once that is back, Home also when somebody was elsewhere', async () => {
    const page = await enter(admin)
    await soon(() => badges(page, 'orgterr', 'orgwh')).toEqual(['3 territories', 'nothing to deliver'])
    await copied(page)
    await site.line.cut()
    await page.goto('app.html?v=orginv')
    await page.locator('#v-orginv.on').waitFor()
    await site.line.mend()
    await soon(() => page.locator('#countLine').textContent()).toMatch(/^No count open/)
    await page.locator('#v-orginv .orgBack').click()
    await soon(() => badges(page, 'orgwh', 'orgreq', 'orgshop')).toEqual([
      'nothing to deliver',
      'nothing waiting',
      'nothing written yet',
    ])
  })

  test('a connection that breaks half-way leaves a Home that claims nothing and bars no way', async () => {
    site.line.by(async ({ path }, pass) => (path.startsWith('/rest/v1/accounts') ? undefined : pass()))
    const page = await enter(rep)
    await soon(() => heading(page)).toBe('Territory 12')
    expect(await page.locator('#homeSub').textContent()).toBe('Its accounts could not be read')
    expect(await badges(page, 'accounts', 'visits')).toEqual(['', ''])
    expect(await tile(page, 'visits').getAttribute('href')).toBe(`visit.html?t=${territories['12'].id}`)
  })
})

describe('a territory’s day', () => {
  const at = (page: Page) => page.locator('.view.on .today')
  const stops = async (page: Page) =>
    (await at(page).locator('li').allInnerTexts()).map(text => text.replace(/\s+/g, ' '))

  test('a tablet that slept with the page open wakes on its own day', async () => {
    const page = await enter(rep, 'app.html', { now: '2026-09-25T18:00', ...tablet })
    await soon(() => at(page).locator('.head').innerText()).toContain('Friday, 09/25')
    await page.clock.setSystemTime('2026-09-28T07:00-06:00')
    await page.evaluate(() => document.dispatchEvent(new Event('visibilitychange')))
    await soon(() => at(page).locator('.head').innerText()).toContain('Monday, 09/28')
  })

  test('the rep finds her calls in order, what is still open, and a figure on each tile', async () => {
    const { backend } = site
    const call = (
      { id: account_id, distributor_id, territory_id }: Row,
      planned_on: string,
      sort = 0,
      status = 'planned',
    ) => aRow(backend, 'rn_planned_calls', { distributor_id, territory_id, account_id, planned_on, sort, status })
    await call(alder, '2026-09-25', 1)
    await call(birch, '2026-09-25')
    await call(cedar, '2026-09-21')
    await aCall(backend, alder, { visit_date: '2026-09-22', status: 'open' })
    const visit = await aCall(backend, cedar, { visit_date: '2026-09-23', status: 'open' })
    await aDocument(backend, cedar, { visit_id: visit.id, status: 'ordered' })
    const retired = await aStore(backend, territories['12'], { name: 'Elm Auto', archived_at: '2026-09-24T12:00:00Z' })
    await aCall(backend, retired, { visit_date: '2026-09-01', status: 'open' })
    // The store was retired after today's call.
    await call(
      await aStore(backend, territories['12'], { name: 'Fir Auto', archived_at: '2026-09-25T12:00:00Z' }),
      '2026-09-25',
      0,
      'done',
    )
    const arrived = { status: 'fulfilled', fulfilled_at: '2026-09-23T12:00:00Z' }
    const order = (store: Row, refused_at: string | null = null) =>
      aRow(backend, 'rn_special_orders', {
        distributor_id: store.distributor_id,
        account_id: store.id,
        part_no: 'X-1',
        qty: 1,
        requested_by: rep.id,
        ...arrived,
        refused_at,
      })
    await order(cedar)
    await order(cedar, '2026-09-24T12:00:00Z')
    await order(retired)
    const { id: special_order_id, ...turned } = await order(cedar)
    const { distributor_id, account_id, part_no, qty } = turned
    const asked = { distributor_id, account_id, part_no, qty, special_order_id, requested_by: rep.id }
    await aRow(backend, 'rn_special_order_turndowns', asked)

    const page = await enter(rep, 'app.html', { now: '2026-09-25T08:00', ...tablet })
    await soon(() => heading(page)).toBe('Territory 12')
    expect(await page.locator('#homeSub').textContent()).toBe('3 accounts · 2 with account settings')
    expect(await at(page).locator('.head').innerText()).toContain('Friday, 09/25 · 2 calls planned')
    expect(await stops(page)).toEqual([
      'Birch Auto Start Birch Auto',
      'Alder Ford in progress since 09/22 Resume Alder Ford',
      'Elm Auto open since 09/01 Resume Elm Auto',
    ])
    await soon(() => badges(page, 'calendar', 'visits', 'invoices', 'inventory', 'incentives', 'checkin')).toEqual([
      '3 planned · 1 overdue',
      '2 in progress · 1 special order arrived',
      '1 unsigned',
      'nothing counted',
      'nothing this week',
      'this period open',
    ])

    // The delivery of 09/23 is still open when the store's next call is due: the rep begins a new one beside it.
    const due = await call(cedar, '2026-09-25', 2)
    await page.reload()
    await soon(() => stops(page)).toContain('Cedar Kia order of 09/23 not delivered yet Start Cedar Kia')
    // A Home that was drawn before the rep typed something on the new call. After Back, an iPad shows such a Home, too.
    const before = await page.context().newPage()
    await before.goto(page.url())
    await soon(() => stops(before)).toContain('Cedar Kia order of 09/23 not delivered yet Start Cedar Kia')
    await at(page).getByText('Start Cedar Kia').click()
    await soon(() => page.locator('#sheetTitle').textContent()).toBe('Cedar Kia')
    // Above an open call it says since when that is open.
    expect(await page.locator('#sheetSub').isVisible()).toBe(false)
    await page.locator('#visitNotes').fill('Gate code 7')
    await page.goBack()
    await at(before).getByText('Start Cedar Kia').click()
    await soon(() => before.locator('#askBody').innerText()).toContain('You will find it on the new visit.')
    await before.close()
    await backend.sql('delete from rn_planned_calls where id = $1', [due.id])

    // Beside what was sent for delivery, the call has ordered something that the rep still has to bill.
    const ordered = { distributor_id, visit_id: visit.id, part_no: 'K7', ordered: 2 }
    const line = await aRow(backend, 'rn_visit_lines', ordered)
    await page.reload()
    await soon(() => stops(page)).toContain('Cedar Kia open since 09/23 Resume Cedar Kia')
    await soon(() => badge(page, 'visits')).toBe('3 in progress · 1 special order arrived')
    await backend.sql('delete from rn_visit_lines where id = $1', [line.id])

    await aDocument(backend, cedar, { visit_id: visit.id, status: 'draft' })
    // Without a reload, too, once work that waited for the signal has been sent.
    await page.evaluate(() => dispatchEvent(new CustomEvent('rn-outbox-sent', { detail: { sent: 0, refused: 0 } })))
    await soon(() => stops(page)).toContain('Cedar Kia open since 09/23 Resume Cedar Kia')
    await soon(() => badges(page, 'visits', 'invoices')).toEqual([
      '3 in progress · 1 special order arrived',
      '2 unsigned',
    ])
    expect(await at(page).getByText('Start').getAttribute('href')).toBe(
      `visit.html?a=${birch.id}&t=${territories['12'].id}&from=app.html`,
    )

    site.line.by(async ({ path }, pass) =>
      path.includes('rn_planned_calls') ? { status: 500, headers: {}, body: Buffer.from('{"message":"no"}') } : pass(),
    )
    await page.goto('app.html')
    await soon(() => badge(page, 'invoices')).toBe('2 unsigned')
    expect([await at(page).isVisible(), await badge(page, 'calendar')]).toEqual([false, ''])
  })

  test('figures that come late for one territory are not written into another’s tiles', async () => {
    const page = await enter(admin, 'app.html?v=orgterr')
    await page.locator('#terrRows tr').first().waitFor()
    await holdTime(page)
    const figures = late(
      site.line,
      `rn_week_checkins?select=week_ending%2Csubmitted_at&territory_id=eq.${territories['12'].id}`,
    )
    const drop = (name: string) => page.locator('#terrRows tr', { hasText: name }).getByText('Open').click()
    await drop('12')
    await figures.asked
    // After a slow load, the loading bar has to finish first.
    await page.clock.runFor(2000)
    await soon(() => heading(page)).toBe('Territory 12')
    await page.goBack()
    await soon(() => heading(page)).toBe('Territories')
    await drop('01')
    await soon(() => heading(page)).toBe('Territory 01')
    figures.land()
    await quiet(page)
    expect(await badges(page, 'calendar', 'visits', 'invoices')).toEqual(['week view', 'needs accounts', ''])
  })

  test('an admin drops into a territory, and Back and a reload keep their place', async () => {
    const page = await enter(admin)
    await tile(page, 'orgterr').click()
    await page.locator('#terrRows tr', { hasText: '05' }).getByText('Open').click()
    await soon(() => heading(page)).toBe('Territory 05')
    expect(query(page)).toBe(`?t=${territories['05'].id}`)
    await tile(page, 'settings').click()
    await soon(() => heading(page)).toBe('Appearance')
    await page.goBack()
    await soon(() => heading(page)).toBe('Territory 05')
    await page.reload()
    await soon(() => heading(page)).toBe('Territory 05')
    await page.getByText('back to all territories').click()
    await soon(() => heading(page)).toBe('Home')
    await page.goBack()
    await soon(() => heading(page)).toBe('Territory 05')
  })

  test('an address leads to its territory, its view or its page, and one that names none leads home', async () => {
    const page = await enter(admin, `app.html?t=${territories['12'].id}`)
    await soon(() => heading(page)).toBe('Territory 12')
    for (const address of ['?v=nothing', '?v=home', `?t=${alder.id}`]) {
      await page.goto(`app.html${address}`)
      await soon(() => heading(page)).toBe('Home')
      expect(query(page)).toBe('')
    }
    await page.goto('app.html?v=orgdash')
    await page.waitForURL('**/history.html')
  })

  test('a rep who comes to a view of the distributor’s finds nothing in it, and her own Home behind it', async () => {
    const page = await enter(rep, 'app.html?v=orgterr')
    await page.locator('#v-orgterr.on').waitFor()
    expect(await page.locator('#terrRows tr').count()).toBe(0)
    await page.locator('#v-orgterr .orgBack').click()
    expect([await heading(page), query(page)]).toEqual(['Territory 12', ''])
  })

  test('a rep who may see every territory opens another one from her Home, and comes back', async () => {
    const page = await enter(rep)
    const others = page.getByLabel('Other territories')
    await soon(() => heading(page)).toBe('Territory 12')
    expect(await others.isVisible()).toBe(false)

    await aGrant(site.backend, String(territories['12'].distributor_id), 'fieldhand', 'see_all_territories')
    await page.reload()
    await others.selectOption('Territory 05')
    await soon(() => heading(page)).toBe('Territory 05')
    const { id } = territories['05']
    await soon(() => query(page)).toBe(`?t=${id}`)
    expect(await tile(page, 'visits').getAttribute('href')).toBe(`visit.html?t=${id}`)
    expect(await others.locator('option').allTextContents()).toEqual(['Other territories', 'Territory 12'])
    await page.goBack()
    await soon(() => heading(page)).toBe('Territory 12')
  })

  test('a manager who runs a territory finds it above the distributor’s, read once', async () => {
    await site.backend.sql('update profiles set territory_id = $2 where id = $1', [manager.id, territories['12'].id])
    const reads: string[] = []
    site.line.by(async ({ path, method }, pass) => {
      if (method === 'GET') reads.push(path)
      return pass()
    })
    const page = await enter(manager, `app.html?t=${territories['12'].id}`)
    await soon(() => page.locator('.view.on .top > :is(h1, h2)').allTextContents()).toEqual([
      'Territory 12 — yours',
      'Marsh Supply — your territories',
    ])
    expect(query(page)).toBe('')
    expect(await page.locator('.view.on #orgTiles .tile').count()).toBe(15)
    await soon(() => page.locator('#mineTiles [data-go=invoices] .badge').textContent()).toBe('2 unsigned')
    expect(reads.filter(path => /rn_week_checkins.*territory_id=eq/.test(path))).toHaveLength(2)

    // On the Home of another territory that the manager looks after, the tabs lead to that one.
    const { id: scope_id, distributor_id } = territories['05']
    await aRow(site.backend, 'role_assignments', {
      person_id: manager.id,
      role: 'sales_manager',
      scope_kind: 'territory',
      scope_id,
      distributor_id,
    })
    await page.goto(`app.html?t=${scope_id}`)
    await soon(() => heading(page)).toBe('Territory 05')
    expect(await page.locator('nav [data-of="checkin.html"]').getAttribute('href')).toBe(`checkin.html?t=${scope_id}`)
  })
})

describe('the person’s own settings', () => {
  const shown = (page: Page) =>
    page.evaluate(() =>
      ['--accent', '--bg'].map(name => getComputedStyle(document.documentElement).getPropertyValue(name)),
    )

  test('a look is worn at once, sent as a code, and taken back', async () => {
    const page = await enter(rep, 'app.html?v=settings', { permissions: ['clipboard-read', 'clipboard-write'] })
    await soon(() => heading(page)).toBe('Appearance')
    const dark = await shown(page)
    await page.locator('#skinPreset').selectOption({ label: 'Light' })
    await page.locator('#skin-accent').fill('#8c2f2f')
    expect([await page.locator('#skinMsg').textContent(), await page.locator('#skinColours .own').count()]).toEqual([
      'Saved.',
      1,
    ])
    expect(await shown(page)).toEqual(['#8c2f2f', '#f4f6f9'])
    await page.locator('#skinCopy').click()
    await soon(() => page.locator('#shareMsg').textContent()).toBe('Copied.')
    const code = await page.evaluate(() => navigator.clipboard.readText())
    await page.locator('[data-reset=accent]').click()
    expect(await shown(page)).toEqual(['#2f80ed', '#f4f6f9'])
    await page.locator('#skinReset').click()
    expect([await shown(page), await page.locator('#skinMsg').textContent()]).toEqual([dark, 'Back to the default.'])

    const use = async (typed: string) => {
      await page.locator('#skinPaste').fill(typed)
      await page.locator('#skinUse').click()
      return page.locator('#shareMsg').textContent()
    }
    expect(await use(code.replace('RNT1.', 'rnt1.'))).toBe('That is not a Fieldhand look code.')
    expect(await shown(page)).toEqual(dark)
    expect(await use(`  ${code} `)).toBe('Using the look you were sent.')
    expect(await shown(page)).toEqual(['#8c2f2f', '#f4f6f9'])
  })

  test('motion that was turned off by itself says so, and can be turned on again', async () => {
    const page = await open('app.html?v=settings', { moves: true, stored: { 'rn.motion.boot': '2' } })
    await signIn(page, rep)
    const says = () => page.locator('#motionMsg').textContent()
    await soon(says).toBe(
      'Fieldhand turned this off by itself: two pages in a row did not finish loading with it on. ' +
        'Tick it to try again, and tell Tobin which page it was.',
    )
    expect(await page.locator('#motion').isChecked()).toBe(false)
    await page.locator('#motion').check()
    expect([await says(), await page.evaluate(() => localStorage.getItem('rn.motion'))]).toEqual([
      'On from the next page you open.',
      'on',
    ])
    await page.locator('#motion').uncheck()
    expect([await says(), await page.evaluate(() => localStorage.getItem('rn.motion'))]).toEqual([
      'Off from the next page you open.',
      'off',
    ])
  })

  test('a new password takes effect, and a refused one keeps what was typed', async () => {
    const page = await enter(rep, 'app.html?v=settings')
    const change = async (first: string, again: string) => {
      await page.locator('#ownPass').fill(first)
      await page.locator('#ownAgain').fill(again)
      await page.locator('#ownChange').click()
    }
    const says = () => page.locator('#ownMsg').textContent()
    await change('a long road', 'a long rode')
    expect([await says(), await page.locator('#ownPass').inputValue()]).toEqual([
      'The two boxes do not match.',
      'a long road',
    ])
    await change('12345678', '12345678')
    await soon(says).toBe('Password changed. Use the new one the next time you sign in.')
    expect(await page.locator('#ownPass').inputValue()).toBe('')
    expect(
      (await site.backend.anon.auth.signInWithPassword({ email: rep.email, password: '12345678' })).error,
    ).toBeNull()
    await givePassword(site.backend, rep, password)
  })
})
