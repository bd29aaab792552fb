import type { Page } from 'playwright-core'
import { beforeEach, describe, expect, test } from 'vitest'
import type { Login } from '../backend/kit.ts'
import { aDistributor, aGrant, aRow, aStore, aTerritory, type Row } from '../backend/make.ts'
import { frame } from './frame.ts'
import { quiet, settles } from './kit.ts'
import { losing, refusing } from './line.ts'

const { site, open: openPage } = frame()
let territory: Row
let acme: Row
let rep: Login

beforeEach(async () => {
  const { id: distributor_id } = await aDistributor(site.backend)
  territory = await aTerritory(site.backend, String(distributor_id), { name: '12' })
  rep = await site.backend.login({
    role: 'fieldhand',
    distributor_id: territory.distributor_id,
    territory_id: territory.id,
    name: 'Rae',
  })
  acme = await aStore(site.backend, territory, { name: 'Acme Motors' })
})

const add = (table: string, values: Row) =>
  aRow(site.backend, table, { distributor_id: territory.distributor_id, account_id: acme.id, ...values })
const aPerson = (name: string, kind = 'advisor', values: Row = {}) =>
  add('rn_account_employees', { name, kind, sort: 0, ...values })
const people = (columns = 'name, kind') =>
  site.backend
    .sql(`select ${columns} from rn_account_employees where account_id = $1 order by sort, name`, [acme.id])
    .then(rows => rows.map(row => Object.values(row).join(' ')))

/** The account with one of its cards unfolded, on a device of the rep's own or as one more tab. */
async function open(card = 'cardPeople', on: Parameters<typeof openPage>[1] = { who: rep }): Promise<Page> {
  const page = await openPage(`accounts.html?a=${acme.id}`, on)
  await page.locator('#v-detail.on').waitFor()
  await page.locator(`#${card} h2`).click()
  return page
}

const plain = (words: string) => words.replace(/\s+/g, ' ').trim()
const text = (page: Page, selector: string) => page.locator(selector).first().innerText().then(plain)
const said = (page: Page) => page.locator('#cardPeople .saveMsg').textContent()
async function save(page: Page): Promise<string | null> {
  await page.locator('.saveDetail:visible').first().click()
  await settles(() => said(page)).not.toMatch(/^(Saving…|Unsaved changes)$/)
  return said(page)
}
/** A person's line, found by the name that is stored. */
const lineOf = async (page: Page, name: string) => {
  const [row] = await site.backend.sql('select id from rn_account_employees where account_id = $1 and name = $2', [
    acme.id,
    name,
  ])
  return page.locator(`#empGroups tr[data-id="${String(row!.id)}"]:not(.aliases)`)
}
const group = (page: Page, kind: string) => page.locator(`[data-kind=${kind}]`)

describe('the people of a store', () => {
  test('are added, moved and taken off with the one save, and nobody else is', async () => {
    for (const name of ['Lyle', 'Reed']) await aPerson(name)
    await aPerson('Kurt', 'technician')
    const page = await open()
    expect(await text(page, '#empCount')).toBe('2 advisors · 1 technician · 0 parts')
    await group(page, 'advisor').locator('[data-act=add]').click()
    // The new row of this group has the cursor, though another group stands below.
    await page.keyboard.type('Nadia')
    await settles(() => page.locator('#f_advisor_count').inputValue()).toBe('3')
    await (await lineOf(page, 'Kurt')).locator('select').selectOption('parts')
    await (await lineOf(page, 'Reed')).locator('[data-act=remove]').click()
    expect(await text(page, '#removeBody')).toBe('Reed — advisor will be removed from this account when you save.')
    await page.locator('#removeOk').click()
    await group(page, 'parts').locator('[data-act=add]').click()
    await aPerson('Olga', 'parts', { source: 'signature' })
    expect(await save(page)).toBe('Saved.')
    expect((await people()).sort()).toEqual(['Kurt parts', 'Lyle advisor', 'Nadia advisor', 'Olga parts'])
    // Once Nadia is saved, she can be retired. A second save changes her row, and adds no other one.
    await (await lineOf(page, 'Nadia')).locator('[data-act=retire]').waitFor()
    await (await lineOf(page, 'Nadia')).locator('[data-column=phone]').fill('555 0100')
    await save(page)
    expect(await people('name, phone')).toContain('Nadia 555 0100')
  })

  test('can be saved without one who was just taken off', async () => {
    await aPerson('Lyle')
    const page = await open()
    await (await lineOf(page, 'Lyle')).locator('[data-act=remove]').click()
    await page.locator('#removeOk').click()
    expect([await save(page), await people()]).toEqual(['Saved.', []])
  })

  test('who were ever paid are retired instead of removed, and keep the account that their money goes to', async () => {
    const lyle = await aPerson('Lyle', 'advisor', { account_number: '5555444433332222' })
    await aPerson('Reed')
    const run = await add('rn_spiff_runs', { run_date: '2026-10-08', week_ending: '2026-10-09' })
    await add('rn_spiff_lines', { run_id: run.id, employee_id: lyle.id, payee_name: 'Lyle', paid: 8 })
    const page = await open()
    for (const name of ['Lyle', 'Reed']) {
      await (await lineOf(page, name)).locator('[data-act=remove]').click()
      await page.locator('#removeOk').click()
    }
    expect(await save(page)).toBe('Saved. Retired instead of removed, because they have payouts: Lyle.')
    expect(await people('name, account_number, retired_at is not null')).toEqual(['Lyle 5555444433332222 true'])
    await (await lineOf(page, 'Lyle')).locator('[data-act=back]').waitFor()
  })

  test('whose name is typed over are taken for somebody else only if no word of it stays', async () => {
    await aPerson('Amy Lee', 'advisor', { account_number: '5555444433332222' })
    await aPerson('Lyle')
    const page = await open()
    const amy = await lineOf(page, 'Amy Lee')
    const name = amy.locator('[data-column=name]')
    await name.fill('Amy Ray')
    await (await lineOf(page, 'Lyle')).locator('[data-column=name]').fill('Reed')
    expect(await save(page)).toBe('Saved.')
    await name.fill('Bo Fox')
    expect(await save(page)).toBe(
      'Saved. Bo Fox now has the account number of Amy Ray. Two people? Type Amy Ray again, press Retire, and add Bo Fox.',
    )
    // One more save does that, and has nothing to say.
    await name.fill('Amy Ray')
    await amy.locator('[data-act=retire]').click()
    await page.locator('#removeOk').click()
    await amy.locator('.pill').waitFor()
    await group(page, 'advisor').locator('[data-act=add]').click()
    await page.keyboard.type('Bo Fox')
    expect(await save(page)).toBe('Saved.')
    expect((await people('name, account_number, retired_at is not null')).sort()).toEqual([
      'Amy Ray 5555444433332222 true',
      'Bo Fox  false',
      'Reed  false',
    ])
    // With a new number, too, the successor would get what is still owed. The old number is only in the message by then.
    const bo = await lineOf(page, 'Bo Fox')
    for (const [number, words] of [
      ['1111', 'Saved. Copied for the bank already? Copy the payouts again for each week that lacked a number.'],
      ['3333', 'Saved. Copied for the bank already? Tell the bank the new number.'],
      ['3 333', 'Saved.'],
    ] as const) {
      await bo.locator('[data-column=account_number]').fill(number)
      expect(await save(page)).toBe(words)
    }
    await bo.locator('[data-column=name]').fill('Cy Dean')
    await bo.locator('[data-column=account_number]').fill('2222')
    expect(await save(page)).toBe(
      'Saved. Cy Dean now gets what Bo Fox is still owed. Two people? Type Bo Fox and 3 333 again, press Retire, and add Cy Dean.',
    )
  })

  test('are saved from two tabs, each its own change', async () => {
    await aPerson('Lyle', 'advisor', { phone: '1', email: 'lyle@example.com' })
    const one = await open()
    const other = await open('cardPeople', one.context())
    await (await lineOf(one, 'Lyle')).locator('[data-column=phone]').fill('2')
    await (await lineOf(other, 'Lyle')).locator('[data-column=employee_id]').fill('77')
    expect([await save(one), await save(other)]).toEqual(['Saved.', 'Saved.'])
    expect(await people('name, phone, employee_id, email')).toEqual(['Lyle 2 77 lyle@example.com'])
    expect(await (await lineOf(other, 'Lyle')).locator('[data-column=phone]').inputValue()).toBe('2')
  })

  test('come back as they were typed when an iPad has dropped the page', async () => {
    const fromCard = { source: 'spiff-tab' }
    for (const name of ['Lyle', 'Reed']) await aPerson(name, 'advisor', fromCard)
    for (const name of ['Kurt', 'Tim']) await aPerson(name, 'technician', fromCard)
    const page = await open()
    // An iPad asks nothing before a page goes.
    await page.addInitScript(() => addEventListener('beforeunload', event => event.stopImmediatePropagation()))
    await page.reload()
    await page.locator('#cardPeople.shut h2').click()
    await (await lineOf(page, 'Lyle')).locator('[data-column=phone]').fill('555 0100')
    await (await lineOf(page, 'Reed')).locator('[data-act=remove]').click()
    await page.locator('#removeOk').click()
    await group(page, 'advisor').locator('[data-act=add]').click()
    await page.keyboard.type('Nadia')
    // Meanwhile a workbook without Kurt retires him, and somebody else signs.
    await site.backend.sql(
      `update rn_account_employees set retired_at = now() where name = 'Kurt' and account_id = $1`,
      [acme.id],
    )
    await aPerson('Olga', 'parts', { source: 'signature' })
    await page.reload()
    await settles(() => said(page)).toMatch(/^What you typed here before is back/)
    await page.locator('#cardPeople.shut h2').click()
    expect(await text(page, '#empCount')).toBe('2 advisors · 1 technician · 0 parts · 1 retired')
    expect(await save(page)).toBe('Saved.')
    await (await lineOf(page, 'Nadia')).locator('[data-column=phone]').fill('555 0101')
    expect(await save(page)).toBe('Saved.')
    expect((await people('name, phone, source, retired_at is not null')).sort()).toEqual([
      'Kurt  spiff-tab true',
      'Lyle 555 0100 manual false',
      'Nadia 555 0101 manual false',
      'Olga  signature false',
      'Tim  spiff-tab false',
    ])
  })

  test('are never emptied by a save that breaks', async () => {
    await aPerson('Lyle')
    const page = await open()
    await (await lineOf(page, 'Lyle')).locator('[data-column=name]').fill('')
    await group(page, 'technician').locator('[data-act=add]').click()
    await page.keyboard.type('Kurt')
    for (const method of ['GET', 'POST']) {
      site.line.by(refusing('rn_account_employees', method))
      expect(await save(page)).toBe('The people list failed: out of order')
      expect(await people('name')).toEqual(['Lyle'])
    }
    site.line.by()
    expect([await save(page), await people('name')]).toEqual(['Saved.', ['Kurt']])
  })

  test('keep a date of birth that is only half changed', async () => {
    await aPerson('Lyle', 'advisor', { dob: '1981-06-03' })
    const page = await open()
    const box = (await lineOf(page, 'Lyle')).locator('[data-column=dob]')
    // This leaves the month blank, and the box answers a blank value.
    await box.press('Backspace')
    expect(await save(page)).toBe('Date of birth can’t be read. Type it again, or empty its box.')
    expect(await people('dob::text')).toEqual(['1981-06-03'])
    await box.fill('')
    expect([await save(page), await people('dob::text')]).toEqual(['Saved.', ['']])
  })

  test('retire and come back at once, beside what is typed and not saved', async () => {
    await aPerson('Lyle', 'advisor', { dms_aliases: ['LYLE J', 'L JESSOP'] })
    const page = await open()
    const lyle = await lineOf(page, 'Lyle')
    await lyle.locator('[data-column=phone]').fill('555 0100')
    await lyle.locator('[data-act=retire]').click()
    expect([await text(page, '#removeTitle'), await text(page, '#removeOk')]).toEqual(['Retire this person?', 'Retire'])
    site.line.by(losing('rn_account_employees', 'PATCH'))
    await page.locator('#removeOk').click()
    await lyle.locator('.pill').waitFor()
    site.line.by()
    expect([
      await text(page, '#empCount'),
      await people('retired_at is not null, phone'),
      await lyle.locator('[data-column=phone]').inputValue(),
    ]).toEqual(['0 advisors · 0 technicians · 0 parts · 1 retired', ['true '], '555 0100'])
    await page.getByRole('button', { name: 'Forget LYLE J' }).click()
    await settles(() => people('dms_aliases')).toEqual(['L JESSOP'])
    await save(page)
    expect(await people('retired_at is not null, phone, dms_aliases')).toEqual(['true 555 0100 L JESSOP'])

    // Wait for the reads that follow the save: from the next line on, the rep can't read this store.
    await quiet(page)
    await site.backend.sql('update accounts set territory_id = null where id = $1', [acme.id])
    await lyle.locator('[data-act=back]').click()
    await settles(() => text(page, '#rnSay h2')).toBe(
      "Could not bring this person back -- this login may not change this account's people.",
    )
    await page.locator('#rnSayOk').click()
    await site.backend.sql('update accounts set territory_id = $2 where id = $1', [acme.id, territory.id])
    await lyle.locator('[data-act=back]').click()
    await settles(() => people('retired_at is null')).toEqual(['true'])
  })
})

describe('a login for a contact', () => {
  const message = (page: Page) => text(page, '#lgMsg')
  const press = (page: Page, button: string) =>
    page.locator('#mLogin').getByRole('button', { name: button, exact: true }).click()
  const loginButton = (page: Page) => page.locator('#f_people [data-login]').first()
  beforeEach(() =>
    add('rn_account_contacts', {
      role_label: 'Parts Manager',
      name: 'Pat',
      email: `Pat.${acme.id}@example.com `,
      sort: 0,
    }),
  )

  test('is asked for where the distributor has to agree; once it is there it gets its password', async () => {
    const page = await open('cardSettings')
    await loginButton(page).click()
    await settles(() => page.locator('#lgRole').inputValue()).toBe('parts')
    await settles(() => page.locator('#lgGo').isEnabled()).toBe(true)
    await page.locator('#lgPw').fill('abcde')
    await press(page, 'Create login')
    expect(await message(page)).toBe('A password must be at least 6 characters.')
    await page.locator('#lgPw').fill('abcdef')
    await press(page, 'Create login')
    await settles(() => text(page, '#lgGo')).toBe('Request a login')
    await press(page, 'Request a login')
    await settles(() => text(page, '#lgGo')).toBe('Requested')
    expect(await page.locator('#lgGo').isDisabled()).toBe(true)
    await press(page, 'Close')
    await loginButton(page).click()
    await settles(() => message(page)).toMatch(/ was requested on .* and is waiting for the distributor's approval\./)
    expect(await page.locator('#lgGo').isDisabled()).toBe(true)

    await site.backend.login({
      role: 'parts',
      email: `pat.${acme.id}@example.com`,
      distributor_id: territory.distributor_id,
      dealer_id: acme.id,
      name: 'Pat',
    })
    await page.reload()
    await page.locator('#v-detail.on').waitFor()
    await page.locator('#cardSettings h2').click()
    await settles(() => text(page, '#f_people [data-login]')).toBe('Login ✓')
    await loginButton(page).click()
    await page.locator('#lgNewPw').fill('route 66')
    await press(page, 'Set new password')
    await settles(() => message(page)).toBe('New password: route 66 Copy — write it down now; it is not shown again.')

    // Pat's successor is typed over the name and the address.
    await press(page, 'Close')
    await page.locator('#f_people [data-column=email]').first().fill('bo@example.com')
    expect(await save(page)).toBe(
      `Saved. pat.${acme.id}@example.com can still sign in and see this store’s costs. A distributor admin can delete the login, under Home › Users.`,
    )
  })

  test('is made under another address, and the next password is for that login', async () => {
    await aGrant(site.backend, territory.distributor_id, 'fieldhand', 'approve_login_request')
    const page = await open('cardSettings')
    await loginButton(page).click()
    await settles(() => page.locator('#lgGo').isEnabled()).toBe(true)
    await page.locator('#lgEmail').fill(`Other.${acme.id}@example.com`)
    await press(page, 'Create login')
    await settles(() => message(page)).toMatch(/^Created\. Password: \w{4}-\w{4} Copy — write it down now/)
    expect(await page.locator('#lgOthers').textContent()).toBe('')
    await press(page, 'Set new password')
    await settles(() => message(page)).toMatch(/^New password: /)
    expect(await site.backend.sql('select email, role from profiles where dealer_id = $1', [acme.id])).toEqual([
      { email: `other.${acme.id}@example.com`, role: 'parts' },
    ])
  })
})
