import type { Page } from 'playwright-core'
import { beforeEach, describe, expect, test } from 'vitest'
import type { Login } from '../backend/kit.ts'
import { aCall, aDistributor, aDocument, aRow, aStore, aTerritory, type Row } from '../backend/make.ts'
import { frame } from './frame.ts'
import { holdTime, settles, tablet } from './kit.ts'
import { gate, losing, refusing } from './line.ts'

const { site, open: openPage } = frame()
let territory: Row
let admin: Login

beforeEach(async () => {
  const { id: distributor_id } = await aDistributor(site.backend)
  territory = await aTerritory(site.backend, String(distributor_id), { name: '12' })
  admin = await site.backend.login({ role: 'distributor_admin', distributor_id: String(distributor_id), name: 'Ann' })
})

async function open(who = admin, more = '', options = {}): Promise<Page> {
  return listed(await openPage(`accounts.html?t=${territory.id}${more}`, { who, now: '2026-09-25T10:00', ...options }))
}
/** One more tab of the same device. */
const another = async (page: Page) => listed(await openPage(`accounts.html?t=${territory.id}`, page.context()))
async function listed(page: Page): Promise<Page> {
  await page.locator('#v-list.on').waitFor()
  return page
}

const aRep = () =>
  site.backend.login({
    role: 'fieldhand',
    distributor_id: territory.distributor_id,
    territory_id: territory.id,
    name: 'Rae',
  })

const ours = () => ({ distributor_id: territory.distributor_id })
const store = async (name: string, settings?: Row, more: Row = {}): Promise<Row> => {
  const account = await aStore(site.backend, territory, { name, ...more })
  if (settings) await aRow(site.backend, 'rn_account_settings', { ...ours(), account_id: account.id, ...settings })
  return account
}
const stored = (text: string) =>
  site.backend.sql(text, [territory.distributor_id]).then(rows => rows.map(row => Object.values(row).join(' ')))

const plain = (words: string) => words.replace(/\s+/g, ' ').trim()
const text = (page: Page, selector: string) => page.locator(selector).first().innerText().then(plain)
const texts = (page: Page, selector: string) =>
  page
    .locator(selector)
    .allInnerTexts()
    .then(all => all.map(plain))
const rows = '#accountList [data-id]'
const names = (page: Page) => texts(page, `${rows} a[href^=accounts]`)

describe('the list', () => {
  test('shows whose call is overdue and what was begun, in any order', async () => {
    const acme = await store('Acme Motors', { call_frequency_weeks: 2 })
    const birch = await store('Birch Auto', { call_frequency_weeks: 1 })
    const cedar = await store('Cedar Ford', { call_frequency_weeks: 4 })
    await store('12 Throw-away', { internal_kind: 'writeoff' })
    await aCall(site.backend, acme, {
      visited_by: admin.id,
      visit_date: '2026-09-11',
      week_ending: '2026-09-11',
      status: 'complete',
    })
    await aCall(site.backend, birch, {
      visited_by: admin.id,
      visit_date: '2026-09-17',
      week_ending: '2026-09-18',
      status: 'complete',
    })
    const page = await open()
    await settles(() => texts(page, `${rows} .called`)).toEqual([
      '09/11/26 every 2 wks',
      '09/17/26 every wk',
      'never · every 4 wks',
      '—',
    ])
    expect(await texts(page, '#accountList .gold[title]')).toEqual(['09/17/26'])
    await page.getByText('Last call').click()
    expect(await names(page)).toEqual(['Acme Motors', 'Birch Auto', 'Cedar Ford', '12 Throw-away'])
    await page.getByText('Last call').click()
    expect(await names(page)).toEqual(['Birch Auto', 'Acme Motors', 'Cedar Ford', '12 Throw-away'])

    // The button shows all that it counts, and a search also finds the other stores.
    await page.getByText('1 call overdue').click()
    expect(await names(page)).toEqual(['Birch Auto'])
    await page.locator('#filter').fill('acme')
    expect(await names(page)).toEqual(['Acme Motors'])
    await page.getByText('1 call overdue').click()
    expect(await names(page)).toEqual(['Birch Auto'])
    // On an upright tablet, the name has its row to itself and the button.
    await page.setViewportSize({ width: 890, height: 1180 })
    const [add, needs] = [await page.locator('#newAccount').boundingBox(), await page.locator('#needs').boundingBox()]
    expect(needs!.y).toBeGreaterThanOrEqual(add!.y + add!.height)

    await page.evaluate(id => localStorage.setItem(`rn.draft.${id}`, '{}'), cedar.id)
    await page.reload()
    const resume = page.getByRole('link', { name: 'Resume' })
    expect(await resume.getAttribute('title')).toBe('Counts typed on this device were never saved')
    expect(await resume.getAttribute('href')).toMatch(
      new RegExp(`^visit\\.html\\?a=${cedar.id}&t=${territory.id}&from=accounts\\.html`),
    )
  })

  test('tells whose call is overdue only from what was read', async () => {
    await store('Acme Motors', { call_frequency_weeks: 2 })
    site.line.by(refusing('rn_account_settings'))
    const page = await open()
    await settles(() => text(page, '#needs')).toBe('Could not read the account settings.')
    site.line.by(refusing('accounts'))
    const other = await open()
    await settles(() => text(other, '#listSub')).toContain('Could not read the accounts: out of order')
    expect(await other.locator('#needs').innerText()).toBe('')
  })

  test('says once what became of an account, and keeps the retired ones a press away', async () => {
    await store('Acme Motors', undefined, { archived_at: '2026-09-25T15:00:00Z' })
    await store('Birch Auto')
    const page = await open(admin, '&retired=<b>Acme</b> Motors')
    const said = 'Retired <b>Acme</b> Motors — it is out of the pool and off the calendar. Its history is untouched.'
    await settles(() => text(page, '#needs')).toBe('No call is overdue.')
    expect(await text(page, '#listSub')).toBe(
      `${said} 1 account · 0 with account settings · 1 still need a price list · 1 retired`,
    )
    await page.locator('#filter').fill('motors')
    expect(await text(page, '#listNone')).toBe('Nothing matches "motors". 1 retired account does.')
    await page.locator('[data-retired]').click()
    expect([await names(page), await text(page, '#listSub')]).toEqual([
      ['Acme Motors'],
      expect.stringContaining('back to the live accounts'),
    ])
    await page.reload()
    await page.getByText('1 retired').waitFor()
    expect(await text(page, '#listSub')).not.toContain('Retired')

    await page.getByRole('button', { name: '+ New account' }).click()
    await page.locator('#m_name').fill('Acme Motors')
    await page.locator('#create').click()
    expect(await text(page, '#createMsg')).toBe(
      '"Acme Motors" already exists in this territory. It is retired, and a distributor admin can restore it.',
    )
  })

  test('shows after Back what has changed meanwhile, and not the answers that the browser has kept', async () => {
    await store('Acme Motors')
    // Our backend forbids browsers to keep its answers. The hosted service doesn't.
    site.line.by(async (_, pass) => {
      const reply = await pass()
      delete reply.headers['cache-control']
      return reply
    })
    // With a clock of the test's own, a page can't know that it was opened by Back.
    const page = await open(admin, '', { now: undefined })
    await settles(() => names(page)).toEqual(['Acme Motors'])
    await page.goto('install.html')
    await stored(`update accounts set name = 'Birch Auto' where distributor_id = $1`)
    // Browsers use what they have kept only until the page has loaded. So one picture on it is late.
    const picture = gate()
    site.files.by(async ({ path }, pass) => {
      if (path === '/late.png') await picture.opened
      return pass()
    })
    await page.addInitScript(() =>
      addEventListener('DOMContentLoaded', () => {
        document.body.append(Object.assign(new Image(), { src: 'late.png' }))
      }),
    )
    await page.goBack({ waitUntil: 'commit' })
    await settles(() => names(page)).toEqual(['Birch Auto'])
    picture.open()
  })

  test('shows to whoever goes back to it while an account is being opened', async () => {
    await store('Acme Motors')
    const page = await open(admin)
    await page.getByRole('link', { name: 'Acme Motors' }).click()
    await page.locator('#v-detail.on').waitFor()
    const [asked, held] = [gate(), gate()]
    site.line.by(async ({ path }, pass) => {
      if (!path.startsWith('/rest/v1/rn_price_lists')) return pass()
      asked.open()
      await held.opened
      return pass()
    })
    await page.reload({ waitUntil: 'commit' })
    await asked.opened
    await page.goBack({ waitUntil: 'commit' })
    held.open()
    await page.waitForLoadState('networkidle')
    expect(await page.locator('.view.on').getAttribute('id')).toBe('v-list')
  })

  test('holds thousands of stores like a few, and is found again where it was left', async () => {
    await site.backend.sql(
      `insert into accounts (distributor_id, territory_id, name)
      select $1, $2, 'Store ' || lpad(n::text, 4, '0') from generate_series(1, 2000) n`,
      [territory.distributor_id, territory.id],
    )
    await aStore(site.backend, territory, { name: 'Store 199' })
    const page = await open(admin, '', tablet)
    await settles(() => text(page, '#needs')).toBe('No call is overdue.')
    expect(await page.locator(rows).count()).toBeLessThan(100)
    await page.locator(rows).filter({ hasText: 'Store 0001' }).waitFor()
    await page.evaluate(() => scrollTo(0, document.documentElement.scrollHeight / 2))
    const inMiddle = () =>
      page.evaluate(
        () =>
          document
            .elementFromPoint(200, 600)!
            .closest<HTMLElement>('[data-id]')
            ?.innerText.split(/\s{2,}|\t|\n/)[0],
      )
    await settles(inMiddle).toMatch(/^Store [01]\d\d\d$/)
    const name = await inMiddle()
    await page.mouse.click(200, 600)
    await settles(() => text(page, '#v-detail h1')).toBe(name)
    await page.getByText('‹ Back').click()
    await settles(inMiddle).toBe(name)

    await page.locator('#filter').fill('e 1999')
    expect(await names(page)).toEqual(['Store 1999'])
    await page.locator('#filter').fill('nowhere')
    expect(await text(page, '#listNone')).toBe('Nothing matches "nowhere".')

    // Return also puts the keyboard of an iPad away. It opens a store only if no other one matches, or if its whole name was typed.
    const opens = async (typed: string) => {
      await page.locator('#filter').fill(typed)
      await page.locator('#filter').press('Enter')
      return page.evaluate(() => new URLSearchParams(location.search).has('a'))
    }
    expect([await opens('e 199'), await opens('e 1999')]).toEqual([false, true])
    await page.getByText('‹ Back').click()
    expect(await opens('store 199')).toBe(true)
  })

  test('takes in an account of no territory, once however many claim it', async () => {
    await aRow(site.backend, 'accounts', { ...ours(), name: 'Prairie Pass' })
    const page = await open()
    const other = await another(page)
    await page.getByText('Move into territory 12').click()
    await settles(() => names(page)).toEqual(['Prairie Pass'])
    expect(await page.locator('#orphans').isVisible()).toBe(false)
    await other.getByText('Move into territory 12').click()
    await other.getByText('The account already has a territory.').waitFor()
    expect(await names(other)).toEqual(['Prairie Pass'])
  })
})

test('how often a store is called on is estimated from calls that somebody has made', async () => {
  const acme = await store('Acme Motors', {})
  for (const visit_date of ['2026-08-03', '2026-08-17'])
    await aCall(site.backend, acme, { visit_date, visited_by: admin.id })
  // The database has opened this one for arrived goods.
  const { id } = await aCall(site.backend, acme, { visit_date: '2026-09-14', status: 'open' })
  const page = await open()
  const estimate = page.locator('[data-estimate]')
  await estimate.click()
  await page.getByText('Nothing set. 1 had too few calls to tell (Acme Motors) — set those by hand.').waitFor()
  await site.backend.sql('update rn_visits set visited_by = $2 where id = $1', [id, admin.id])
  await estimate.click()
  await page.getByText('Set the call frequency on 1 account from their history.').waitFor()
  expect(await stored('select call_frequency_weeks from rn_account_settings where distributor_id = $1')).toEqual(['3'])
})

describe('a call that is dated wrong', () => {
  test('is put right with one tap, and the list moves along', async () => {
    const acme = await store('Acme Motors', { call_frequency_weeks: 2 })
    const { updated_at } = await aCall(site.backend, acme, {
      visited_by: admin.id,
      visit_date: '2035-03-05',
      week_ending: '2025-03-07',
      status: 'complete',
    })
    const page = await open()
    await settles(() => text(page, '#checkCount')).toContain('1 visit in this territory')
    await page.getByText('Review').click()
    await page.locator('#checks .date').fill('2036-01-01')
    await page.locator('#checks [data-save]').click()
    await settles(() => text(page, '#checkMsg')).toMatch(
      /^01\/01\/2036 under 03\/07\/2025 still cannot be right: .+\.$/,
    )
    await page.getByText('03/05/2025 under 03/07/2025').click()
    await settles(() => text(page, '#checkMsg')).toBe('Saved: 03/05/2025 under week ending 03/07/2025.')
    await settles(() => text(page, `${rows} .called`)).toBe('03/05/25 every 2 wks')
    expect(await page.locator('#dateChecks').isVisible()).toBe(false)
    // Pages that have this call open notice the change by its newer `updated_at`.
    expect(await site.backend.sql('select from rn_visits where updated_at > $1', [updated_at])).toHaveLength(1)
  })

  test('is not put right over a date that a colleague has put there', async () => {
    const acme = await store('Acme Motors')
    const { id } = await aCall(site.backend, acme, { visit_date: '2035-03-05', week_ending: '2025-03-07' })
    const page = await open()
    await page.getByText('Review').click()
    await page.getByText('03/05/2025 under 03/07/2025').waitFor()
    await site.backend.sql(`update rn_visits set visit_date = '2025-03-04' where id = $1`, [id])
    await page.getByText('03/05/2025 under 03/07/2025').click()
    await settles(() => text(page, '#checkMsg')).toMatch(
      /^Not saved: This has changed since you opened it: the date is 03\/04\/2025 now\./,
    )
    expect(await stored('select visit_date::text from rn_visits where distributor_id = $1')).toEqual(['2025-03-04'])
  })

  test('is deleted only when it surely has no paper', async () => {
    const acme = await store('Acme Motors')
    const [paid, bare] = [
      await aCall(site.backend, acme, { visit_date: '2035-03-05' }),
      await aCall(site.backend, acme, { visit_date: '2036-03-05' }),
    ]
    await aDocument(site.backend, acme, { visit_id: paid.id, kind: 'credit' })
    const page = await open()
    await page.getByText('Review').click()
    const remove = (visit: Row) => page.locator(`[data-id="${visit.id}"]`).getByText('Delete').click()
    await remove(paid)
    await settles(() => text(page, '#checkMsg')).toBe(
      'This call has paper on it, so it is not deleted — correct its date instead.',
    )
    site.line.by(refusing('rn_invoices'))
    await remove(bare)
    await settles(() => text(page, '#checkMsg')).toBe('Not deleted: out of order')
    site.line.by()
    await remove(bare)
    expect(await text(page, '#rnConfirm h2')).toBe('Delete the call dated 03/05/2036 at Acme Motors, and its 0 lines?')
    await page.locator('#rnConfYes').click()
    await settles(() => text(page, '#checkMsg')).toBe('Deleted.')
    expect(await stored('select visit_date::text from rn_visits where distributor_id = $1')).toEqual(['2035-03-05'])
  })
})

test('a type for all fills blanks only, also those that another tab has filled since', async () => {
  for (const name of ['Dealership', 'Independent'])
    await aRow(site.backend, 'rn_account_types', { ...ours(), name, sort: name === 'Dealership' ? 0 : 1 })
  await store('12 Throw-away', { internal_kind: 'writeoff' })
  for (const name of ['Acme', 'Birch']) await store(name, { account_no: name })
  for (const name of ['Cedar', 'Dogwood']) await store(name)
  const page = await open()
  const other = await another(page)
  expect(await text(page, '#untyped')).toContain('4 accounts in this territory')
  await site.backend.sql(
    `update rn_account_settings set account_type_id = (select id from rn_account_types t where t.distributor_id = $1 and name = 'Independent')
    where account_no = 'Acme' and distributor_id = $1`,
    [territory.distributor_id],
  )
  await page.getByText('Set them').click()
  await settles(() => text(page, '#checkMsg')).toBe('3 set to Dealership.')
  await page.locator('#bulkType').waitFor({ state: 'hidden' })
  await other.locator('#bulkChoice').selectOption('Independent')
  await other.getByText('Set them').click()
  await settles(() => text(other, '#checkMsg')).toBe('0 set to Independent.')
  expect(
    await stored(`select a.name, t.name as type from rn_account_settings s join accounts a on a.id = account_id left join rn_account_types t on t.id = account_type_id
    where a.distributor_id = $1 order by a.name`),
  ).toEqual(['12 Throw-away ', 'Acme Independent', 'Birch Dealership', 'Cedar Dealership', 'Dogwood Dealership'])
})

describe('a new account', () => {
  const accounts = () =>
    stored(`select a.name, phone, (select string_agg(role_label || ' ' || c.name, ', ') from rn_account_contacts c where account_id = a.id) as people
    from accounts a left join rn_account_settings s on s.account_id = a.id where a.distributor_id = $1 order by a.name`)
  async function begin(page: Page, name: string): Promise<void> {
    // A double click, because the link back appears where the button was: the second click must not press it.
    await page.getByRole('button', { name: '+ New account' }).dblclick()
    await page.locator('#m_name').fill(name)
  }
  const press = (page: Page) => page.locator('#create').click()

  test('is finished by a second press when its people were refused, or its answer was lost', async () => {
    await store('Birch Auto')
    const page = await open()
    await begin(page, 'left behind')
    for (const answer of ['Keep editing', 'Discard']) {
      await page.evaluate(() => history.back())
      await page.locator('#rnConfirm').getByRole('button', { name: answer }).click()
      expect(await page.locator('#m_name').inputValue()).toBe('left behind')
    }
    await page.locator('#v-list.on').waitFor()
    await begin(page, 'birch  AUTO')
    await press(page)
    expect(await text(page, '#createMsg')).toBe('"Birch Auto" already exists in this territory.')

    await page.locator('#m_name').fill(' Gray Nissan ')
    await page.locator('#m_phone').fill('555 0100')
    await page.locator('#m_people [data-column=name]').first().fill('Sue')
    const title = page.locator('#m_people [data-column=role_label]').first()
    await title.fill('')
    await press(page)
    expect(await text(page, '#createMsg')).toBe('Sue needs a title. Type one, or remove the contact.')
    await title.fill('Service Manager')
    site.line.by(refusing('rn_account_contacts', 'POST'))
    await press(page)
    await settles(() => text(page, '#createMsg')).toBe('Account created, but the people failed: out of order')
    site.line.by()
    await press(page)
    await settles(() => text(page, '#v-detail h1')).toBe('Gray Nissan')
    expect(await accounts()).toEqual(['Birch Auto  ', 'Gray Nissan 555 0100 Service Manager Sue'])

    await page.getByText('‹ Back').click()
    await begin(page, 'Hill Mazda')
    expect(await page.locator('#m_phone').inputValue()).toBe('')
    site.line.by(losing('accounts'))
    await press(page)
    await settles(() => text(page, '#createMsg')).toMatch(/^No answer, so it may or may not /)
    await page.locator('#m_name').fill('Hill Mazda of Orem')
    await page.locator('#m_phone').fill('555 0177')
    site.line.by(losing('rn_account_settings'))
    await press(page)
    await settles(() => text(page, '#createMsg')).toBe(
      'Account created. No answer, so the rest may or may not have gone through. Press again when you are back in signal: nothing is written twice.',
    )
    site.line.by()
    await page.locator('#m_phone').fill('')
    await press(page)
    await settles(() => text(page, '#v-detail h1')).toBe('Hill Mazda of Orem')
    expect(await accounts()).toEqual([
      'Birch Auto  ',
      'Gray Nissan 555 0100 Service Manager Sue',
      'Hill Mazda of Orem  ',
    ])
  })

  test('takes no keys that it would not write', async () => {
    const page = await open()
    await begin(page, 'Gray Nissan')
    const answer = gate()
    site.line.by(async (call, pass) => {
      if (call.method === 'POST' && call.path.startsWith('/rest/v1/accounts')) await answer.opened
      return pass()
    })
    await page.locator('#m_phone').focus()
    await page.evaluate(() => document.getElementById('create')!.click())
    expect(await text(page, '#createMsg')).toBe('Creating…')
    await page.keyboard.type('555')
    await page.evaluate(() => window.navigation.back().finished)
    expect([await page.locator('#m_phone').inputValue(), await page.locator('#v-new').isVisible()]).toEqual(['', true])
    answer.open()
    await settles(() => text(page, '#v-detail h1')).toBe('Gray Nissan')
    expect(await page.locator('#f_phone').inputValue()).toBe('')
  })

  test('is typed in undisturbed by a store that was pressed just before', async () => {
    await store('Birch Auto')
    const page = await open()
    await page.locator(rows).waitFor()
    // The page itself finds the store's link: the list may be drawn again just now, and the browser would follow a link that is gone from the page.
    await page.evaluate(row => {
      document.querySelector<HTMLElement>(`${row} a[href^=accounts]`)!.click()
      document.getElementById('newAccount')!.click()
    }, rows)
    await holdTime(page)
    expect(await page.locator('#m_name').isVisible()).toBe(true)
  })

  test('is asked for by a rep, once for a name however often the answer is lost', async () => {
    const page = await open(await aRep())
    const other = await another(page)
    await begin(page, 'Gray Nissan')
    expect(await text(page, '#create')).toBe('Send for approval')
    await page.locator('#m_people [data-column=email]').nth(1).fill('parts@gray.example')
    site.line.by(losing('rn_account_requests'))
    await press(page)
    await settles(() => text(page, '#createMsg')).toMatch(/^No answer, so it may or may not have gone through/)
    site.line.by()
    await page.locator('#m_phone').fill('555 0100')
    await press(page)
    await settles(() => text(page, '#listSub')).toMatch(
      /^Sent "Gray Nissan" to the distributor .+ · waiting for approval: Gray Nissan \(asked /,
    )
    expect(
      await stored(
        `select name, status, settings->>'phone', contacts from rn_account_requests where distributor_id = $1`,
      ),
    ).toEqual(['Gray Nissan requested 555 0100 [object Object]'])

    await begin(other, 'gray  nissan')
    await press(other)
    await settles(() => text(other, '#createMsg')).toBe('"Gray Nissan" is already waiting for approval.')
    await site.backend.sql(
      `update rn_account_requests set declined_at = now(), decline_reason = 'closed' where distributor_id = $1`,
      [territory.distributor_id],
    )
    await press(other)
    await settles(() => text(other, '#listSub')).toContain('declined: Gray Nissan — closed clear')
    await other.getByText('clear', { exact: true }).click()
    await settles(() => text(other, '#listSub')).not.toContain('declined')
  })
})
