import type { Page } from 'playwright-core'
import { beforeEach, describe, expect, test } from 'vitest'
import { rnPayWeek } from '../../public/session/dates/dates.ts'
import type { Login } from '../backend/kit.ts'
import { aDistributor, aGrant, aRow, aStore, aTerritory, aVan, type Row } from '../backend/make.ts'
import { frame, type Device } from './frame.ts'
import { copied, holdTime, quiet, settles as soon } from './kit.ts'
import { gate, holding, late, losing, refusing } from './line.ts'

const { site, open: openPage } = frame()
let marsh: { distributor: string; t01: Row; t05: Row; t12: Row; admin: Login; sam: Login; rae: Login; alder: Row }

beforeEach(async () => {
  const { backend } = site
  const { id: distributor } = await aDistributor(backend, { name: 'Marsh Supply' })
  await aRow(backend, 'rn_distributor_settings', {
    distributor_id: distributor,
    document_prefix: 'MS',
    week_ends_on: 5,
  })
  for (const capability of ['manage_users', 'manage_groups']) {
    await aRow(backend, 'role_capabilities', { distributor_id: distributor, role: 'distributor_admin', capability })
  }
  await aGrant(backend, distributor, 'distributor_admin', 'approve_login_request')
  const territory = async (name: string) => {
    const made = await aTerritory(backend, distributor, { name })
    await aVan(backend, made)
    const { id: account_id } = await aStore(backend, made, { name: `${name} Throw-away` })
    await aRow(backend, 'rn_account_settings', { distributor_id: distributor, account_id, internal_kind: 'writeoff' })
    return made
  }
  const [t01, t05, t12] = [await territory('01'), await territory('05'), await territory('12')]
  const login = (role: string, name: string, rest: object = {}) =>
    backend.login({ role, name, distributor_id: distributor, ...rest })
  marsh = {
    distributor,
    t01,
    t05,
    t12,
    admin: await login('distributor_admin', 'Ann'),
    sam: await login('sales_manager', 'Sam'),
    rae: await login('fieldhand', 'Rae', { territory_id: t12.id }),
    alder: await aStore(backend, t12, { name: 'Alder Ford' }),
  }
})

const sql = (text: string, ...values: unknown[]) => site.backend.sql(text, values)

async function open(who: Login, view: string, options?: Device): Promise<Page> {
  const page = await openPage(`app.html?v=${view}`, { who, ...options })
  await page.locator(`#v-${view}.on`).waitFor()
  return page
}

const says = (page: Page, id: string) => page.locator(`#${id}`).textContent()
const tick = (page: Page, name: string | RegExp) => page.getByRole('checkbox', { name })
const press = (page: Page, name: string | RegExp, within = 'body') =>
  page
    .locator(within)
    .getByRole('button', { name, exact: typeof name === 'string' })
    .click()
const rowOf = (page: Page, territory: Row) => page.locator(`#terrRows tr[data-territory="${territory.id}"]`)

async function manage(page: Page, territory: Row): Promise<void> {
  await rowOf(page, territory).getByRole('button', { name: 'Manage' }).click()
  await page.locator('#mEdit.on').waitFor()
}
const saved = (page: Page) => page.locator('#mEdit.on').waitFor({ state: 'hidden' })

const refuse = (table: string, method?: string) => site.line.by(refusing(table, method))

describe('a territory', () => {
  test('is managed: price lists, delivery, salesperson and reps, each written only where it changed', async () => {
    const { distributor, t12, t05, alder, admin, rae } = marsh
    const [standard, fleet] = await Promise.all(
      ['Standard', 'Fleet'].map(name => aRow(site.backend, 'rn_price_lists', { distributor_id: distributor, name })),
    )
    await aRow(site.backend, 'rn_account_settings', {
      distributor_id: distributor,
      account_id: alder.id,
      price_list_id: fleet!.id,
    })
    const ned = await site.backend.login({
      role: 'fieldhand',
      name: 'Ned',
      distributor_id: distributor,
      territory_id: t05.id,
    })
    const page = await open(admin, 'orgterr')
    await manage(page, t12)
    expect(await page.locator('#editDel').isDisabled()).toBe(true)
    expect(await page.locator('#editDel').getAttribute('title')).toBe('Move its 1 account out first, in Servatra')
    expect(await says(page, 'editListsNote')).toMatch(
      /^Nothing ticked — reps on this territory can see EVERY price list/,
    )

    await tick(page, 'Standard').check()
    await page.getByLabel('Salesperson on invoices').fill('rfenwick')
    await tick(page, /Ned/).check()
    expect(await says(page, 'editOn')).toBe('On this territory: Ned, Rae')
    await press(page, 'Save', '#mEdit')
    expect(await says(page, 'rnConfirmText')).toContain('Fleet (1 account)')
    await press(page, 'Cancel', '#rnConfirm')
    await soon(() => says(page, 'editMsg')).toBe('Everything is saved except the price lists.')
    expect(await page.locator('#mEdit.on').count()).toBe(1)
    expect(await sql('select 1 from rn_territory_price_lists where territory_id = $1', t12.id)).toEqual([])
    expect(await sql('select salesperson from rn_territory_settings where territory_id = $1', t12.id)).toEqual([
      { salesperson: 'rfenwick' },
    ])
    await press(page, 'Save', '#mEdit')
    await press(page, 'Continue', '#rnConfirm')
    await saved(page)
    expect(
      await sql('select price_list_id, created_by from rn_territory_price_lists where territory_id = $1', t12.id),
    ).toEqual([{ price_list_id: standard!.id, created_by: admin.id }])
    expect(await sql('select id from profiles where territory_id = $1 order by name', t12.id)).toEqual([
      { id: ned.id },
      { id: rae.id },
    ])
    await soon(() => rowOf(page, t05).textContent()).toContain('none you can see')

    // While the dialog is open, the rep types the van's number, and somebody else gives Ned another territory.
    await manage(page, t12)
    expect(await says(page, 'editListsNote')).toBe('1 list — reps on this territory see only these.')
    await sql(`update rn_territory_settings set van_no = '7' where territory_id = $1`, t12.id)
    await sql('update profiles set territory_id = $1 where id = $2', marsh.t01.id, ned.id)
    await page.getByLabel('Salesperson on invoices').fill('')
    await tick(page, /Ned/).uncheck()
    await press(page, 'Save', '#mEdit')
    await press(page, 'Continue', '#rnConfirm')
    await saved(page)
    expect(
      await sql('select delivery_mode, salesperson, van_no from rn_territory_settings where territory_id = $1', t12.id),
    ).toEqual([{ delivery_mode: 'none', salesperson: null, van_no: '7' }])
    expect(await sql('select territory_id from profiles where id = $1', ned.id)).toEqual([
      { territory_id: marsh.t01.id },
    ])
  })

  test('is not touched where its reads failed', async () => {
    const { distributor, t12, admin } = marsh
    const list = await aRow(site.backend, 'rn_price_lists', { distributor_id: distributor, name: 'Standard' })
    await aRow(site.backend, 'rn_territory_price_lists', {
      distributor_id: distributor,
      territory_id: t12.id,
      price_list_id: list.id,
    })
    await sql('delete from accounts where name = $1 and distributor_id = $2', '05 Throw-away', distributor)
    const page = await open(admin, 'orgterr')
    expect(await says(page, 'internalMake')).toBe('Create 1 missing throw-away account')

    refuse('rn_territory_price_lists')
    await manage(page, t12)
    expect(await tick(page, 'Standard').isDisabled()).toBe(true)
    expect(await says(page, 'editListsNote')).toBe('Could not read the price lists: out of order')
    await press(page, 'Save', '#mEdit')
    await saved(page)
    expect(await sql('select 1 from rn_territory_price_lists where territory_id = $1', t12.id)).toHaveLength(1)

    refuse('accounts')
    await page.reload()
    await page.locator('#terrRows tr').first().waitFor()
    expect(await page.locator('#internalMake').isVisible()).toBe(false)
    expect(await rowOf(page, t12).textContent()).toContain('not read')
    await manage(page, marsh.t05)
    expect(await page.locator('#editDel').isDisabled()).toBe(true)
  })

  test('can be deleted when another read than that of its accounts came from the device’s copy', async () => {
    await sql('delete from accounts where territory_id = $1', marsh.t05.id)
    const page = await open(marsh.admin, 'orgterr')
    await copied(page)
    // While the page reads the territories, the answer about the person's own profile is lost, so the page takes the device's copy of it.
    const begun = gate()
    site.line.by(async ({ path }, pass) => {
      if (path.startsWith('/rest/v1/profiles?select=*')) return begun.opened.then(() => undefined)
      if (path.startsWith('/rest/v1/territories')) begun.open()
      if (path.startsWith('/rest/v1/accounts')) await page.waitForFunction(() => window.RN_DATA!.fromCache)
      return pass()
    })
    await page.reload()
    await rowOf(page, marsh.t05).waitFor()
    await manage(page, marsh.t05)
    expect([await page.locator('#editDel').isEnabled(), await says(page, 'editDelWhy')]).toEqual([true, ''])
  })

  test('that is being saved is no work to lose: neither Escape nor Back asks, or leaves', async () => {
    const page = await open(marsh.admin, 'orgterr')
    await manage(page, marsh.t12)
    const answer = gate()
    site.line.by(holding(answer))
    await page.locator('#editName').fill('Twelve')
    await press(page, 'Save', '#mEdit')
    for (const leave of [() => page.keyboard.press('Escape'), () => page.evaluate(() => history.back())]) {
      await leave()
      await page.waitForTimeout(300)
      expect(await page.locator('dialog[open]').evaluateAll(all => all.map(({ id }) => id))).toEqual(['mEdit'])
    }
    answer.open()
    await saved(page)
    await soon(() => rowOf(page, marsh.t12).textContent()).toContain('Twelve')
  })

  test('whose buttons are pressed twice is not left for its Home', async () => {
    const page = await open(marsh.admin, 'orgterr')
    const answer = gate()
    site.line.by(async (_, pass) => answer.opened.then(pass))
    for (const name of ['Make mine', 'Manage']) await rowOf(page, marsh.t12).getByRole('button', { name }).dblclick()
    // If a press had opened the territory's Home, the tabs would lead to that territory at once.
    expect(await page.locator('nav a[href*="t="]').count()).toBe(0)
    answer.open()
  })

  test('is made with its van and its throw-away account, also when the first answer was lost; and deleted while it is empty', async () => {
    const page = await open(marsh.admin, 'orgterr')
    expect(await page.locator('#internalMake').isVisible()).toBe(false)
    await press(page, '+ New territory')
    await page.locator('#ntName').fill(' 12 ')
    await press(page, 'Create', '#mNewTerr')
    expect(await says(page, 'ntMsg')).toBe('A territory called "12" already exists.')
    await page.locator('#ntName').fill(' 32 ')
    site.line.by(losing('territories'))
    await press(page, 'Create', '#mNewTerr')
    await soon(() => says(page, 'ntMsg')).toBe(
      'No answer, so it may or may not have gone through. Press again when you are back in signal: nothing is written twice.',
    )
    refuse('rn_stock_locations', 'POST')
    await page.locator('#ntName').press('Enter')
    await soon(() => says(page, 'terrSub')).toBe(
      'Created 32. Its throw-away accounts were created: 32 Throw-away. Not created: the van of 32 — out of order.',
    )

    const makeMissing = async (what: string) => {
      await press(page, `Create 1 missing ${what}`)
      await press(page, 'Continue', '#rnConfirm')
    }
    await makeMissing('van')
    await soon(() => says(page, 'terrSub')).toBe('Nothing changed. Not done: the van of 32 — out of order')
    site.line.by()
    await makeMissing('van')
    await soon(() => says(page, 'terrSub')).toBe('Created the van of 32.')
    expect(await page.locator('#internalMake').isVisible()).toBe(false)

    await sql(`delete from accounts where name = '32 Throw-away' and distributor_id = $1`, marsh.distributor)
    await sql(`delete from rn_stock_locations where name = '32' and distributor_id = $1`, marsh.distributor)
    await page.reload()
    site.line.by(losing('accounts'))
    await makeMissing('throw-away account')
    await soon(() => says(page, 'terrSub')).toMatch(/Created the van of 32. Not done: 32 Throw-away — /)
    site.line.by()
    await makeMissing('throw-away account')
    await soon(() => says(page, 'terrSub')).toBe('Throw-away accounts: created 32 Throw-away.')
    expect(await page.locator('#internalMake').isVisible()).toBe(false)
    const [t32] = await sql(
      `select t.id, l.name as van, s.internal_kind from territories t join rn_stock_locations l on l.territory_id = t.id
      join accounts a on a.territory_id = t.id join rn_account_settings s on s.account_id = a.id where t.name = '32' and t.distributor_id = $1`,
      marsh.distributor,
    )
    expect(t32).toMatchObject({ van: '32', internal_kind: 'writeoff' })

    await manage(page, t32!)
    await page.locator('#editName').fill('33')
    await press(page, 'Save', '#mEdit')
    await soon(() => says(page, 'terrSub')).toBe('Saved 33.')
    await manage(page, t32!)
    await press(page, 'Delete', '#mEdit')
    expect(await says(page, 'cfText')).toBe(
      'Deleted with it: 33 Throw-away. It has no other accounts. This cannot be undone.',
    )
    await press(page, 'Delete', '#mConfirm')
    await saved(page)
    await soon(() => says(page, 'terrSub')).toBe('Deleted 33.')
    await soon(() => page.locator('#terrRows tr').count()).toBe(3)
  })

  test('is left alone by Back, which closes its dialog and nothing else', async () => {
    const page = await open(marsh.admin, 'territories')
    await page
      .locator('.tile')
      .filter({ has: page.locator('b:text-is("Territories")') })
      .click()
    await manage(page, marsh.t12)
    await page.locator('#editName').fill('13')
    await page.goBack()
    await press(page, 'Discard', '#rnConfirm')
    await saved(page)
    expect(await page.locator('#v-orgterr.on').count()).toBe(1)
    await page.goBack()
    await page.locator('#v-territories.on').waitFor()
    expect(await sql('select name from territories where id = $1', marsh.t12.id)).toEqual([{ name: '12' }])

    // When the page is opened by its address, Back has no earlier view to go to. It must still close nothing but the dialog.
    await page.goto('app.html?v=orgterr')
    const onTheWay = () => page.evaluate(() => history.state?.rnLayer)
    for (const leave of [() => page.goBack(), () => press(page, 'Cancel', '#mEdit')]) {
      await manage(page, marsh.t12)
      expect(await onTheWay()).toBe(1)
      await leave()
      await saved(page)
      await soon(onTheWay).toBeUndefined()
      expect(page.url()).toContain('?v=orgterr')
    }
  })

  test('gets a rep from another one, and whoever moves them, or deletes a login, hears of the expenses that stay there', async () => {
    const { distributor: distributor_id, t12, t05, rae, admin } = marsh
    const sheet = (week_ending: string, values: Row) =>
      aRow(site.backend, 'rn_week_checkins', { distributor_id, territory_id: t12.id, week_ending, ...values })
    await sheet('2026-09-25', { exp_gas: 99, submitted_at: '2026-09-26T15:00:00Z' })
    const { id: checkin_id } = await sheet('2026-10-02', { exp_gas: 40 })
    await aRow(site.backend, 'rn_week_checkin_items', { distributor_id, checkin_id, amount: 5.5 })
    const { id: account_id } = await aStore(site.backend, t12)
    for (const [week_ending, paid] of [
      ['2026-09-25', 7],
      ['2026-10-02', 30],
      ['2026-10-09', 10],
    ] as const) {
      const of = { distributor_id, account_id }
      const run = await aRow(site.backend, 'rn_spiff_runs', { ...of, run_date: week_ending, week_ending })
      const token = { method: 'cash', payee_name: 'Bo', paid, claim_week: week_ending }
      await aRow(site.backend, 'rn_spiff_lines', { ...of, run_id: run.id, ...token })
    }
    // Kim has the territory once Rae has left.
    await site.backend.login({ role: 'fieldhand', distributor_id, territory_id: t12.id, name: 'Kim' })
    const page = await open(admin, 'orgterr')
    await manage(page, t05)
    await tick(page, /^Rae/).check()
    await press(page, 'Save', '#mEdit')
    await soon(async () => (await page.locator('#rnSay').innerText()).replace(/\s+/g, ' ')).toContain(
      'Expenses are left on the check-in of territory 12 $45.50 for the week ending 10/02/2026 and $40.00 that was paid out in tokens: ' +
        'saved, but not turned in. Rae can’t open it any more. Turn it in for them once its week has ended, or have whoever runs the territory now do so. ' +
        'Tell that person which amounts aren’t theirs.',
    )
    await page.locator('#rnSayOk').click()
    expect(await sql('select territory_id from profiles where id = $1', rae.id)).toEqual([{ territory_id: t05.id }])

    // Bo leaves territory 05. The expenses there are Rae's, who stays, so nobody has to be told of them.
    const bo = await site.backend.login({ role: 'fieldhand', distributor_id, territory_id: t05.id, name: 'Bo' })
    const atStore = { distributor_id, territory_id: t12.id, dealer_id: marsh.alder.id }
    const pat = await site.backend.login({ role: 'manager', name: 'Pat', ...atStore })
    const own = { distributor_id, territory_id: t05.id, week_ending: '2026-10-02', exp_gas: 12 }
    await rae.client.from('rn_week_checkins').insert(own).throwOnError()
    await page.reload()
    await manage(page, t12)
    await tick(page, /^Bo/).check()
    await press(page, 'Save', '#mEdit')
    await soon(() => page.locator('#terrSub').innerText()).toBe('Saved 12.')
    await soon(async () => (await sql('select territory_id from profiles where id = $1', bo.id))[0]?.territory_id).toBe(
      t12.id,
    )
    expect(await page.locator('#rnSay').isVisible()).toBe(false)

    /** What the message says, up to the name of the person. */
    const told = async () =>
      (await page.locator('#rnSay').innerText()).replace(/\s+/g, ' ').replace(/ turn it in.*| open it.*/, '')
    const owed12 =
      '$45.50 for the week ending 10/02/2026 and $40.00 that was paid out in tokens: saved, but not turned in.'
    await manage(page, t05)
    await press(page, 'Delete the login of Rae', '#mEdit')
    await press(page, 'Delete', '#mConfirm')
    await soon(told).toBe(
      'Expenses are left on the check-in of territory 05 $12.00 for the week ending 10/02/2026: saved, but not turned in. Rae can’t',
    )
    await page.goto('app.html?v=orgusers')
    await page.locator('#userExpand').click()
    const deleteLogin = async ({ id }: Login) => {
      await page.locator(`[data-person="${id}"]`).first().click()
      await press(page, 'Delete login')
      const question = await page.locator('#rnConfirmText').innerText()
      await press(page, 'Delete', '#rnConfirm')
      return question
    }
    // A store's login names the store's territory, too. Its check-in owes Pat nothing, so no message covers the next press.
    expect(await deleteLogin(pat)).not.toContain('First have them send')
    await soon(() => page.locator(`[data-person="${pat.id}"]`).count()).toBe(0)
    expect(await deleteLogin(bo)).toContain('First have them send')
    await soon(told).toBe(`Expenses are left on the check-in of territory 12 ${owed12} Bo can’t`)
    await page.goto('app.html?v=orgterr')
    for (const mine of [t12, marsh.t01]) {
      await rowOf(page, mine).getByRole('button', { name: 'Make mine' }).click()
      await rowOf(page, mine).getByText('mine', { exact: true }).waitFor()
    }
    await soon(told).toBe(`Expenses are left on the check-in of territory 12 ${owed12} Ann can still`)
  })

  test('gets a rep with a login, whose password is handed over', async () => {
    const page = await open(marsh.admin, 'orgterr')
    await manage(page, marsh.t05)
    await page.getByLabel('Salesperson on invoices').fill('half typed')
    await press(page, '+ Create a rep login')
    await page.locator('#nuEmail').fill('Joy@Marsh.example')
    await page.locator('#nuPw').fill('12345')
    await press(page, 'Create login', '#mEdit')
    expect(await says(page, 'nuMsg')).toBe('A password must be at least 6 characters.')
    await page.locator('#nuPw').fill('route 66')
    await page.locator('#nuPw').press('Enter')
    await soon(() => says(page, 'nuPwOut')).toBe('route 66')
    await tick(page, /joy@marsh\.example/).waitFor()
    expect(await tick(page, /joy@marsh\.example/).isChecked()).toBe(true)
    expect(await page.getByLabel('Salesperson on invoices').inputValue()).toBe('half typed')

    await press(page, 'Reset', '#editReps .person:has-text("joy@marsh.example")')
    const proposed = await page.locator('#cfPw').inputValue()
    expect(proposed).toMatch(/^[2-9a-hjkmnp-z]{4}-[2-9a-hjkmnp-z]{4}$/)
    await press(page, 'Reset', '#mConfirm')
    await soon(() => says(page, 'nuPwOut')).toBe(proposed)
    const { error } = await site.backend.anon.auth.signInWithPassword({
      email: 'joy@marsh.example',
      password: proposed,
    })
    expect(error).toBeNull()

    // Whether or not an answer is lost, the list shows which logins exist.
    site.line.by(losing('admin-users'))
    await press(page, 'Delete the login of joy@marsh.example')
    await press(page, 'Delete', '#mConfirm')
    await tick(page, /joy@marsh\.example/).waitFor({ state: 'detached' })
    await soon(() => says(page, 'editMsg')).toBe('')
    await press(page, 'Done', '#mEdit')
    await press(page, '+ Create a rep login')
    await page.locator('#nuEmail').fill('kim@marsh.example')
    await press(page, 'Create login', '#nuForm')
    await soon(() => says(page, 'nuMsg')).toMatch(/^Created, but its password was lost on the way\./)
    expect(await tick(page, /kim@marsh\.example/).isChecked()).toBe(true)
  })
})

describe('logins', () => {
  const branch = (page: Page, name: string) =>
    page
      .locator('#userTree .node')
      .filter({ has: page.locator(`> .tog b:text-is("${name}")`) })
      .last()

  test('a manager is given territories in the evening, and stands on them at once', async () => {
    const { t01, distributor, sam, admin } = marsh
    const covered = {
      person_id: sam.id,
      role: 'sales_manager',
      scope_kind: 'territory',
      distributor_id: distributor,
      starts_on: '2026-01-01',
    }
    await aRow(site.backend, 'role_assignments', { ...covered, scope_id: t01.id })
    // Territory 05 was covered only until the end of January.
    await aRow(site.backend, 'role_assignments', { ...covered, scope_id: marsh.t05.id, ends_on: '2026-01-31' })
    const today = new Date().toLocaleDateString('en-CA', { timeZone: 'America/Denver' })
    const page = await open(admin, 'orgusers', { now: `${today}T20:00` })
    await press(page, 'Expand all')
    await press(page, 'Manage', '#userTree .node:has-text("Management") .person')
    await tick(page, 'Territory 01').uncheck()
    for (const name of ['05', '12']) await tick(page, `Territory ${name}`).check()
    site.line.by(losing('role_assignments'))
    await press(page, 'Save territories')
    await soon(() => says(page, 'u_covmsg')).toBe('+2 −1 saved.')
    site.line.by()
    await press(page, 'Save territories')
    await soon(() => says(page, 'u_covmsg')).toBe('No change.')
    expect(await sql('select role from role_assignments where person_id = $1', sam.id)).toEqual([
      { role: 'sales_manager' },
      { role: 'sales_manager' },
    ])
    await press(page, 'Close', '#mUser')
    for (const name of ['Management', 'Territory 05', 'Territory 12'])
      expect(await branch(page, name).textContent()).toContain('Sam')
    // The save has redrawn the tree, with every branch still open.
    expect(await says(page, 'userExpand')).toBe('Collapse all')
    await page.locator('#userTree .turn').first().click()
    expect(await says(page, 'userExpand')).toBe('Expand all')
    await page.goto('app.html?v=orgterr')
    await soon(() => rowOf(page, marsh.t05).textContent()).toContain('Sam · covering')
  })

  test('a buyer for two stores gets a group, a password, another address, and goes', async () => {
    const birch = await aStore(site.backend, marsh.t05, { name: 'Birch Auto' })
    await aStore(site.backend, marsh.t05, { name: 'Dunn Auto', archived_at: '2026-09-01T12:00:00Z' })
    await aStore(site.backend, marsh.t12, { name: 'Cedar Kia' })
    const page = await open(marsh.admin, 'orgusers')
    await press(page, '+ Add a login')
    await page.locator('#u_role').selectOption('manager')
    await press(page, 'Create login', '#mUser')
    expect(await says(page, 'u_msg')).toBe('An email is the login.')
    await page.locator('#u_email').fill(marsh.rae.email)
    for (const name of ['05', '12']) await page.locator('#u_terrs').getByLabel(name).check()
    expect(await page.locator('#u_list label').allInnerTexts()).toEqual([
      'Alder Ford · 12',
      'Birch Auto · 05',
      'Cedar Kia · 12',
      'Dunn Auto (retired) · 05',
    ])
    const stores = page.locator('#u_list')
    for (const name of ['Cedar Kia', 'Dunn Auto']) await stores.getByLabel(name).check()
    await press(page, 'Create login', '#mUser')
    expect(await says(page, 'u_msg')).toBe('Name the group these stores make.')
    await page.locator('#u_gname').fill('Cedar and Dunn')
    await press(page, 'Create login', '#mUser')
    await soon(() => says(page, 'u_msg')).toBe('That email already has a login.')
    expect(await sql('select 1 from account_groups where distributor_id = $1', marsh.distributor)).toEqual([])
    await page.locator('#u_email').fill('bea@example.com')
    for (const name of ['Cedar Kia', 'Dunn Auto']) await stores.getByLabel(name).uncheck()
    for (const name of ['Alder Ford', 'Birch Auto']) await stores.getByLabel(name).check()
    await page.locator('#u_gname').fill('Thistledown')
    // The login is made, but the database fails before the login gets its further stores.
    const failed = 'The login service did not answer. Nothing was changed.'
    site.line.by(async (call, pass) => {
      if (!call.path.includes('admin-users') || !String(call.body).includes('group_id')) return pass()
      call.body = Buffer.from(String(call.body).replace('group_id', 'nothing_'))
      const { headers } = await pass()
      const body = Buffer.from(JSON.stringify({ error: failed, code: 'failed' }))
      return { status: 500, headers: { ...headers, 'content-length': String(body.length) }, body }
    })
    await press(page, 'Create login', '#mUser')
    await soon(() => says(page, 'u_msg')).toBe(failed)
    expect(await sql('select 1 from profiles where email = $1', 'bea@example.com')).toEqual([])
    site.line.by()
    const proposed = await page.locator('#u_pw').inputValue()
    await press(page, 'Create login', '#mUser')
    await soon(() => says(page, 'u_msg')).toBe(
      [
        `Created. Password: ${proposed} Copy — write it down now, it is not shown again.`,
        'It oversees 2 stores through the group Thistledown (2 put in it just now).',
        'To hand over a different one, type it in New password and press Set new password.',
      ].join(' '),
    )
    const [bea] = await sql(`select p.id, p.dealer_id, r.role, r.scope_kind, g.name from profiles p
      join role_assignments r on r.person_id = p.id join account_groups g on g.id = r.scope_id where p.email = 'bea@example.com'`)
    expect(bea).toMatchObject({ dealer_id: marsh.alder.id, role: 'manager', scope_kind: 'group', name: 'Thistledown' })
    expect(
      await sql('select name from accounts where group_id is not null and id in ($1, $2)', birch.id, marsh.alder.id),
    ).toHaveLength(2)
    await soon(() => says(page, 'u_who')).toContain('Also oversees, through a group: Birch Auto.')

    page.once('dialog', dialog => void dialog.accept(' bea.lund@example.com '))
    await press(page, 'Change email')
    await soon(() => says(page, 'u_msg')).toBe('Email changed.')
    await soon(() => says(page, 'u_who')).toContain('Also oversees, through a group: Birch Auto.')
    // Nothing was changed, so closing the dialog asks nothing.
    await page.keyboard.press('Escape')
    await page.locator('#mUser.on').waitFor({ state: 'hidden' })
    await page.locator('#userExpand').click()
    await page.locator(`[data-person="${bea!.id}"]`).click()
    await page.locator('#u_newpw').fill('my own word')
    await press(page, 'Set new password')
    await soon(() => says(page, 'u_msg')).toBe('Password is now my own word Copy — write it down now.')
    expect(
      (await site.backend.anon.auth.signInWithPassword({ email: 'bea.lund@example.com', password: 'my own word' }))
        .error,
    ).toBeNull()
    await press(page, 'Delete login')
    await press(page, 'Delete', '#rnConfirm')
    await page.locator('#mUser.on').waitFor({ state: 'hidden' })
    expect(await sql('select 1 from profiles where id = $1', bea!.id)).toEqual([])
  })

  test('a new one, and what a manager was given, stay when an older reading lands after them', async () => {
    const page = await open(marsh.admin, 'orgterr')
    await manage(page, marsh.t12)
    await page.locator('#editName').fill('13')
    await holdTime(page)
    const old = late(site.line, 'rn_stock_locations?select=id%2Cterritory_id')
    await press(page, 'Save', '#mEdit')
    await old.asked
    await saved(page)
    await page.locator('.orgBack:visible').click()
    await page.locator('#orgTiles [data-go=orgusers]').click()
    await press(page, 'Expand all')
    await press(page, 'Manage', '#userTree .node:has-text("Management") .person')
    await tick(page, 'Territory 05').check()
    await press(page, 'Save territories')
    await soon(() => says(page, 'u_covmsg')).toBe('+1 saved.')
    await press(page, 'Close', '#mUser')
    await press(page, '+ Add a login')
    await page.locator('#u_role').selectOption('driver')
    await page.locator('#u_email').fill('lou@marsh.example')
    await press(page, 'Create login', '#mUser')
    await soon(() => says(page, 'u_msg')).toMatch(/^Created\./)
    old.land()
    await quiet(page)
    expect(await branch(page, 'Warehouse').textContent()).toContain('lou@marsh.example')
    expect(await branch(page, 'Territory 05').textContent()).toContain('Sam')
  })

  test('one whose password was lost on the way is there all the same, and gets another', async () => {
    const page = await open(marsh.admin, 'orgusers')
    await press(page, '+ Add a login')
    await page.locator('#u_role').selectOption('driver')
    await page.locator('#u_email').fill('dee@marsh.example')
    site.line.by(losing('admin-users'))
    await press(page, 'Create login', '#mUser')
    await soon(() => says(page, 'u_msg')).toMatch(/^Created, but its password was lost on the way\./)
    site.line.by()
    await press(page, 'Set new password')
    await soon(() => says(page, 'u_msg')).toMatch(/^Password is now /)
    site.line.by(losing('admin-users'))
    await press(page, 'Delete login')
    await press(page, 'Delete', '#rnConfirm')
    await page.locator('#mUser.on').waitFor({ state: 'hidden' })
  })

  test('capabilities are ticked one by one, each in its own table; a refused one goes back', async () => {
    const page = await open(marsh.admin, 'orgusers')
    // Every admin may deliver, also without this permission: so nobody can untick it.
    const fixed = tick(page, 'Distributor Admin: Deliver')
    expect([await fixed.isChecked(), await fixed.isDisabled()]).toEqual([true, true])
    await tick(page, 'Sales Manager: Manage logins').check()
    await soon(() => says(page, 'capNote')).toBe('Saved — Sales Manager may now manage logins.')
    await tick(page, 'Driver: Verify a pull').check()
    await soon(() => says(page, 'capNote')).toBe('Saved — Driver may now verify a pull.')
    expect(
      await sql(
        `select capability from role_capabilities where distributor_id = $1 and role = 'sales_manager'`,
        marsh.distributor,
      ),
    ).toEqual([{ capability: 'manage_users' }])
    // Somebody else has taken away all of the driver's permissions since the page read them.
    await sql(`delete from rn_role_capabilities where distributor_id = $1 and role = 'driver'`, marsh.distributor)
    await tick(page, 'Driver: Verify a pull').uncheck()
    await soon(() => says(page, 'capNote')).toBe('Saved — Driver may no longer verify a pull.')
    refuse('rn_role_capabilities', 'POST')
    await tick(page, 'Driver: Deliver').click()
    await soon(() => says(page, 'capNote')).toBe('Could not save: out of order')
    expect(await tick(page, 'Driver: Deliver').isChecked()).toBe(false)
    // The permission is saved, and only the answer is lost.
    site.line.by(losing('rn_role_capabilities'))
    await tick(page, 'Driver: Deliver').click()
    await soon(() => says(page, 'capNote')).toBe('Saved — Driver may now deliver.')
    expect(await tick(page, 'Driver: Deliver').isChecked()).toBe(true)

    refuse('role_capabilities')
    await page.reload()
    await soon(() => says(page, 'capNote')).toBe('Could not read what is granted: out of order')
    const unread = tick(page, 'Sales Manager: Manage logins')
    expect([await unread.isDisabled(), await unread.evaluate((box: HTMLInputElement) => box.indeterminate)]).toEqual([
      true,
      true,
    ])
    expect(await tick(page, 'Driver: Deliver').isDisabled()).toBe(false)
  })

  test('whoever may issue nobody only looks', async () => {
    const gil = await site.backend.login({ role: 'distributor_admin', name: 'Gil', distributor_id: marsh.distributor })
    await sql('delete from role_capabilities where distributor_id = $1', marsh.distributor)
    await sql('delete from rn_role_capabilities where distributor_id = $1', marsh.distributor)
    const page = await open(gil, 'orgusers')
    await soon(() => says(page, 'userTree')).toContain('Marsh Supply')
    expect(await page.locator('#userTree .btn').count()).toBe(0)
  })
})

describe('what is typed', () => {
  const asked = (page: Page) => page.locator('#rnConfirmTitle').textContent()

  test('for a new rep is not thrown away by saving the territory, nor is the password by Escape', async () => {
    const page = await open(marsh.admin, 'orgterr')
    await manage(page, marsh.t05)
    await page.locator('#editSalesperson').fill('jcastell')
    await press(page, '+ Create a rep login')
    await page.locator('#nuEmail').fill('joy@marsh.example')
    await press(page, 'Save', '#mEdit')
    expect(await asked(page)).toBe('Save without the new login?')
    await press(page, 'Back to the login', '#rnConfirm')
    expect(await sql('select 1 from rn_territory_settings where territory_id = $1', marsh.t05.id)).toEqual([])
    await press(page, 'Create login', '#mEdit')
    await page.locator('#nuResult').waitFor()

    for (const leave of [
      () => page.keyboard.press('Escape'),
      () => page.goBack(),
      () => press(page, 'Save', '#mEdit'),
    ]) {
      await leave()
      await soon(() => asked(page)).toBe('Have you noted the password?')
      await press(page, 'Not yet', '#rnConfirm')
    }
    await press(page, 'Done', '#mEdit')
    await page.keyboard.press('Escape')
    await soon(() => asked(page)).toBe('Discard what you changed here?')
    await press(page, 'Keep editing', '#rnConfirm')
    await press(page, 'Save', '#mEdit')
    await saved(page)
    expect(await sql('select salesperson from rn_territory_settings where territory_id = $1', marsh.t05.id)).toEqual([
      { salesperson: 'jcastell' },
    ])

    // Nothing was changed, so closing the dialog asks nothing.
    await manage(page, marsh.t05)
    await page.keyboard.press('Escape')
    await saved(page)
  })

  test('into a login, or ticked there, is not closed away', async () => {
    const page = await open(marsh.admin, 'orgusers')
    await press(page, '+ Add a login')
    await page.locator('#u_role').selectOption('sales_manager')
    await page.locator('#u_email').fill('meg@marsh.example')
    await page.keyboard.press('Escape')
    expect(await asked(page)).toBe('Discard what you changed here?')
    await press(page, 'Keep editing', '#rnConfirm')
    await press(page, 'Create login', '#mUser')
    await soon(() => says(page, 'u_msg')).toMatch(/^Created\. Password: /)
    await page.keyboard.press('Escape')
    expect(await asked(page)).toBe('Have you noted the password?')
    await press(page, 'Not yet', '#rnConfirm')

    // Changing the e-mail address redraws the login's dialog, but the ticks stay.
    await tick(page, 'Territory 05').check()
    page.once('dialog', dialog => void dialog.accept('meg.lund@marsh.example'))
    await press(page, 'Change email')
    await soon(() => says(page, 'u_msg')).toBe('Email changed.')
    await press(page, 'Close', '#mUser')
    expect(await asked(page)).toBe('Discard what you changed here?')
    await press(page, 'Keep editing', '#rnConfirm')
    await press(page, 'Save territories')
    await soon(() => says(page, 'u_covmsg')).toBe('+1 saved.')
    await press(page, 'Close', '#mUser')
    await page.locator('#mUser.on').waitFor({ state: 'hidden' })
  })
})

test('a login that joins a group is told of with all who will see more; a store is taken out of it again', async () => {
  const { backend } = site
  const { id: group_id } = await aRow(backend, 'account_groups', {
    distributor_id: marsh.distributor,
    name: 'Thistledown',
  })
  await aStore(backend, marsh.t05, { name: 'Birch Auto', group_id })
  const cedar = await aStore(backend, marsh.t12, { name: 'Cedar Kia', group_id })
  const bea = await backend.login({
    role: 'manager',
    name: 'Bea',
    distributor_id: marsh.distributor,
    dealer_id: cedar.id,
  })
  await aRow(backend, 'role_assignments', {
    distributor_id: marsh.distributor,
    person_id: bea.id,
    role: 'manager',
    scope_kind: 'group',
    scope_id: group_id,
  })
  const sees = async (who: Login) =>
    (await who.client.from('accounts').select('name').order('name')).data!.map(({ name }) => name)
  const page = await open(marsh.admin, 'orgusers')
  await press(page, '+ Add a login')
  await page.locator('#u_role').selectOption('manager')
  await page.locator('#u_email').fill(marsh.rae.email)
  await page.locator('#u_terrs').getByLabel('12').check()
  for (const name of ['Alder Ford', 'Cedar Kia']) await page.locator('#u_list').getByLabel(name).check()
  await soon(() => says(page, 'u_picked')).toContain('It will see Birch Auto, Cedar Kia and Alder Ford.')
  expect(await says(page, 'u_picked')).toContain('Bea will see Alder Ford, too.')
  const readAgain = page.waitForResponse(/rn_groups_seen/)
  await press(page, 'Create login', '#mUser')
  await soon(() => says(page, 'u_msg')).toBe('That email already has a login.')
  await readAgain
  await quiet(page)
  expect(await sees(bea)).toEqual(['Birch Auto', 'Cedar Kia'])

  // A store joins the group while the dialog names the group's other stores.
  const dunn = await aStore(backend, marsh.t05, { name: 'Dunn Auto', group_id })
  await page.locator('#u_email').fill('cal@example.com')
  await press(page, 'Create login', '#mUser')
  await soon(() => says(page, 'u_msg')).toBe(
    'The groups of these stores have changed since you read them. Look at them again.',
  )
  expect([await sees(bea), await sql(`select 1 from auth.users where email = 'cal@example.com'`)]).toEqual([
    ['Birch Auto', 'Cedar Kia', 'Dunn Auto'],
    [],
  ])
  await soon(() => says(page, 'u_picked')).toContain('It will see Birch Auto, Cedar Kia, Dunn Auto and Alder Ford.')
  await press(page, 'Create login', '#mUser')
  await soon(() => says(page, 'u_msg')).toContain(
    'It oversees 4 stores through the group Thistledown (1 put in it just now).',
  )
  await soon(() => says(page, 'u_who')).toContain('Also oversees, through a group: Birch Auto, Cedar Kia, Dunn Auto.')

  await page.locator('#u_who select').selectOption('Dunn Auto')
  await press(page, 'Take out of Thistledown', '#u_who')
  await soon(() => says(page, 'rnConfirm')).toContain('Bea and cal@example.com will no longer see it.')
  await page.locator('#rnConfYes').click()
  await soon(() => says(page, 'u_who')).toContain('Dunn Auto is out of the group Thistledown.')
  await soon(() => says(page, 'u_who')).toContain('Also oversees, through a group: Birch Auto, Cedar Kia.')
  expect([await sees(bea), await sql('select group_id from accounts where id = $1', dunn.id)]).toEqual([
    ['Alder Ford', 'Birch Auto', 'Cedar Kia'],
    [{ group_id: null }],
  ])
})

test('a territory’s throw-away account follows its name, and makes room for the next territory’s', async () => {
  const page = await open(marsh.admin, 'orgterr')
  await manage(page, marsh.t05)
  await page.locator('#editName').fill('06')
  await press(page, 'Save', '#mEdit')
  await saved(page)
  const names = () =>
    sql(
      `select name from accounts where distributor_id = $1 and name like '%Throw-away' order by name`,
      marsh.distributor,
    ).then(rows => rows.map(({ name }) => name.split(' ')[0]))
  expect(await names()).toEqual(['01', '06', '12'])

  // As in a territory that was renamed by an older version: the account of 06 still has the name that a new 05 needs.
  await sql(
    `update accounts set name = '05 Throw-away' where name = '06 Throw-away' and distributor_id = $1`,
    marsh.distributor,
  )
  await press(page, '+ New territory')
  await page.locator('#ntName').fill('05')
  await press(page, 'Create', '#mNewTerr')
  await soon(() => says(page, 'terrSub')).toContain(
    'Not created: 05 Throw-away — an account of that name already exists',
  )
  await press(page, 'Create 1 missing throw-away account')
  await press(page, 'Continue', '#rnConfirm')
  await soon(() => says(page, 'terrSub')).toBe('Throw-away accounts: created 05 Throw-away; renamed to 06 Throw-away.')
  expect(await names()).toEqual(['01', '05', '06', '12'])
})

test('a sales manager is not told that another’s territory is empty; a new one learns who gives them some', async () => {
  const page = await open(marsh.sam, 'territories')
  const none = page.locator('#orgNone')
  await none.waitFor()
  expect(await page.locator('#orgTiles').textContent()).not.toMatch(/none yet|none in progress|none out/)

  await aRow(site.backend, 'role_assignments', {
    person_id: marsh.sam.id,
    role: 'sales_manager',
    scope_kind: 'territory',
    scope_id: marsh.t05.id,
    distributor_id: marsh.distributor,
  })
  await sql('delete from accounts where territory_id = $1', marsh.t05.id)
  await page.goto('app.html?v=orgterr')
  await soon(() => rowOf(page, marsh.t12).textContent()).toMatch(/Rae.*not one of your territories/s)
  expect(await rowOf(page, marsh.t12).getByRole('button').count()).toBe(0)
  await rowOf(page, marsh.t12).click()
  expect(await page.locator('#v-orgterr.on').count()).toBe(1)
  expect(await rowOf(page, marsh.t05).textContent()).toContain('not imported')
  await manage(page, marsh.t05)
  expect(await page.locator('#editDel').isVisible()).toBe(false)
  // The address of a territory that this manager may not open leads to the list of territories.
  await page.goto(`app.html?t=${marsh.t12.id}`)
  await page.locator('#v-territories.on').waitFor()
  expect(await none.isVisible()).toBe(false)

  // Only those logins are offered that the server would accept from this manager.
  const manages = { distributor_id: marsh.distributor, role: 'sales_manager', capability: 'manage_users' }
  await aRow(site.backend, 'role_capabilities', manages)
  await page.goto('app.html?v=orgusers')
  await press(page, '+ Add a login')
  await page.locator('#u_role').selectOption('fieldhand')
  expect(await page.locator('#u_scope option').allTextContents()).toEqual(['Territory 05'])
  await page.locator('#u_role').selectOption('manager')
  expect(await page.locator('#u_terrs label').allInnerTexts()).toEqual(['05'])

  await aGrant(site.backend, marsh.distributor, 'sales_manager', 'see_all_territories')
  await page.goto('app.html?v=orgterr')
  await soon(() => rowOf(page, marsh.t12).textContent()).toMatch(/Rae.*Manage.*Open/s)
  // A manager who may see every territory still can't make another one theirs.
  expect(await rowOf(page, marsh.t12).getByRole('button', { name: 'Make mine' }).count()).toBe(0)
})

test('who looks after some of the territories reads that of them, not of every one', async () => {
  const { distributor: distributor_id, t05, t12, sam, admin } = marsh
  await aRow(site.backend, 'role_assignments', {
    person_id: sam.id,
    role: 'sales_manager',
    scope_kind: 'territory',
    scope_id: t05.id,
    distributor_id,
  })
  await aStore(site.backend, t05, { name: 'Birch Kia' })
  const week_ending = rnPayWeek()
  for (const { id: territory_id } of [t05, t12]) {
    const sheet = { distributor_id, territory_id, week_ending, submitted_at: new Date() }
    await aRow(site.backend, 'rn_week_checkins', sheet)
    const month = { territory_id, territory_code: territory_id, year: 2026, month: 3, cost: 100 }
    await aRow(site.backend, 'rn_history_months', { distributor_id, dealer_name: 'Birch', ...month })
  }
  const titles = async (who: Login) => {
    const page = await open(who, 'territories')
    await soon(() => page.locator('#orgTiles [data-go=orgcheckin] .badge').textContent()).toMatch(/turned in$/)
    const said = [
      await page.locator('#orgTiles [data-go=orgcheckin] .badge').textContent(),
      await says(page, 'orgSub'),
      await page.locator('#orgTiles [data-go=orgspiff] .about').textContent(),
    ]
    for (const address of ['dashboard.html', 'history.html']) {
      await page.goto(address)
      await soon(() => says(page, 'title')).toContain(' — ')
      said.push(await says(page, 'title'))
    }
    return said
  }
  expect(await titles(sam)).toEqual([
    '1 of 1 turned in',
    'Everything across your territories. Open one to work in it.',
    'Your territories’ payouts, as one paste for the bank.',
    'Sales Tracker — your territories',
    'Dashboard — dealerships in your territories',
  ])
  expect((await titles(admin)).slice(1)).toEqual([
    'Everything across every territory. Open one to work in it.',
    'The whole distributor’s payouts, as one paste for the bank.',
    'Sales Tracker — every territory',
    'Dashboard — dealerships in every territory',
  ])
})

test('a sales manager is offered what they may do, and an admin everything', async () => {
  const { distributor, t05, t12, sam, admin } = marsh
  const make = (table: string, values: Row) => aRow(site.backend, table, { distributor_id: distributor, ...values })
  const covers = ({ id: person_id }: Login, role: string, { id: scope_id }: Row) =>
    make('role_assignments', { person_id, role, scope_kind: 'territory', scope_id })
  await covers(sam, 'sales_manager', t05)
  await make('role_capabilities', { role: 'sales_manager', capability: 'manage_users' })
  await make('rn_stock_locations', { kind: 'warehouse', name: 'Barn' })
  await aGrant(site.backend, distributor, 'distributor_admin', 'build_stock_order')
  const [ned, kim] = await Promise.all(
    ['Ned', 'Kim'].map(name =>
      site.backend.login({ role: 'fieldhand', name, distributor_id: distributor, territory_id: t05.id }),
    ),
  )
  // Kim also works in territory 12, which Sam doesn't look after.
  await covers(kim!, 'fieldhand', t12)
  const offered = async (page: Page, ...names: string[]) => {
    const shown = []
    for (const name of names) if (await page.locator(name).isVisible()) shown.push(name)
    return shown
  }
  const office = ['#terrNew', '#invImport', '#invOrder', '#whOpen']
  const seen: Record<string, string[]> = {}
  for (const [who, login] of Object.entries({ sam, admin })) {
    const page = await open(login, 'orgterr')
    await rowOf(page, t05).getByRole('button', { name: 'Manage' }).waitFor()
    seen[who] = await offered(page, ...office)
    await page.goto('app.html?v=orginv')
    await page.locator('#whLine', { hasText: 'Barn' }).waitFor()
    seen[who].push(...(await offered(page, ...office)))
  }
  expect(seen).toEqual({ sam: [], admin: office })

  const page = await open(sam, 'orgterr')
  await manage(page, t05)
  expect(await page.locator('#editName').isDisabled()).toBe(true)
  const reps = page.locator('#editReps .person')
  const may = async (name: string) => {
    const line = reps.filter({ hasText: name })
    return [await line.getByRole('checkbox').isEnabled(), await line.getByRole('button').count()]
  }
  await soon(() => may('Ned')).toEqual([true, 2])
  expect(await may('Rae')).toEqual([false, 0])
  await tick(page, /Ned/).uncheck()
  await press(page, 'Save', '#mEdit')
  await saved(page)
  expect(await sql('select territory_id from profiles where id = $1', ned!.id)).toEqual([{ territory_id: null }])
  await sql('update profiles set territory_id = $1 where id = $2', t05.id, ned!.id)

  await page.goto('app.html?v=orgusers')
  const users = page.locator('#userTree')
  await soon(() => users.textContent()).toContain('Not shown to a Sales Manager.')
  expect(await users.textContent()).not.toContain('No distributor admin')
  await page.locator('#userExpand').click()
  const line = (name: string) => users.locator('.person').filter({ hasText: name })
  expect([await line('Rae').getByRole('button').count(), await line('Ned').getByRole('button').count()]).toEqual([0, 1])
  const acts = ['#u_reset', '#u_chgemail', '#u_del']
  await line('Kim').first().getByRole('button').click()
  await soon(() => offered(page, ...acts)).toEqual(['#u_del'])
  await press(page, 'Close', '#mUser')
  await line('Ned').getByRole('button').click()
  await soon(() => offered(page, ...acts)).toEqual(acts)
})
