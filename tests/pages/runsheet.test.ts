import type { Page } from 'playwright-core'
import { beforeEach, describe, expect, test } from 'vitest'
import type { Login } from '../backend/kit.ts'
import { aDistributor, aRow, aStore, aTerritory, type Row } from '../backend/make.ts'
import { frame } from './frame.ts'
import { refusing } from './line.ts'
import { mainStreet, runsheetBook, type BookData } from './runsheet-book.ts'

const { site, open: openPage } = frame()
let territory: Row
let store: Row
let admin: Login
let page: Page

const add = (table: string, values: Row) =>
  aRow(site.backend, table, { distributor_id: territory.distributor_id, ...values })

beforeEach(async () => {
  const { id: distributor_id } = await aDistributor(site.backend)
  territory = await aTerritory(site.backend, String(distributor_id), { name: 'North' })
  admin = await site.backend.login({ role: 'distributor_admin', distributor_id: String(distributor_id), name: 'Ann' })
  store = await aStore(site.backend, territory, { name: 'Main Street Motors' })
  for (const part_no of ['5068', '5070', '003050']) await add('rn_products', { part_no, part_short: part_no })
  await add('rn_price_lists', { name: 'NMQP Product List' })
  await add('rn_account_settings', { account_id: store.id, account_no: '412', address: '99 Other Road' })
})

async function open(account = store): Promise<void> {
  page = await openPage(`accounts.html?t=${territory.id}&a=${account.id}`, { who: admin, now: '2026-10-09T10:00' })
  await page.locator('#cardSettings h2').click()
}

const drop = (given: Partial<BookData> = {}, name = 'Main Street Motors 2026.xlsx') =>
  page.locator('#cardFile').setInputFiles({ name, mimeType: '', buffer: runsheetBook(given) })
const report = () => page.locator('#cardRead')
const save = () => page.locator('#cardSettings .saveDetail')
const said = () => page.locator('#cardSettings .saveMsg')
const calls = () =>
  site.backend.sql(
    `select visit_date::text, count(l.id)::int as lines from rn_visits v join rn_visit_lines l on l.visit_id = v.id
      where v.account_id = $1 group by 1 order by 1`,
    [store.id],
  )
/** The ids of people and shelf lines. A workbook must not change them, because payouts and counts of incentives point at them. */
const onFile = () =>
  site.backend.sql(
    `select id, name from rn_account_employees where account_id = $1
      union all select id, part_no from rn_account_products where account_id = $1 order by 2`,
    [store.id],
  )

describe('a workbook on the open account', () => {
  test('fills what is blank, holds the rest, and is written by Save alone', async () => {
    await add('rn_account_products', { account_id: store.id, part_no: '003050', source: 'visit' })
    await add('rn_account_contacts', { account_id: store.id, role_label: 'Service Manager', name: 'Olga' })
    await open()
    await drop()
    await report().getByText('Nothing is saved until you press Save.').waitFor()
    // The card's Service Manager is somebody else, whose address is not Olga's.
    expect(await page.locator('#f_people [data-column=email]').first().inputValue()).toBe('')
    await report().getByText('1 line came off the shelf, because the card does not list it: 003050.').waitFor()
    expect(await page.locator('#f_phone').inputValue()).toBe('505 555 0142')
    expect(await page.locator('#f_address').inputValue()).toBe('99 Other Road')
    await report().getByText('Kept 1 value already set on this account').waitFor()
    expect(await report().textContent()).toContain("(address) rather than the card's")
    await report().getByRole('button', { name: "Use the card's values instead" }).click()
    await report().getByText("Using the card's values — Save to keep them.").waitFor()
    expect(await page.locator('#f_address').inputValue()).toBe('12 Main Street')

    await page.locator('#backBtn').click()
    await page.locator('#mUnsaved.on').getByRole('button', { name: 'Keep editing' }).click()
    expect(await calls()).toEqual([])
    await save().click()
    await said().getByText('Saved. Call frequency set to every week, estimated from 4 calls on the card.').waitFor()
    expect(await page.locator('#f_call_frequency_weeks').inputValue()).toBe('1')
    expect((await calls()).map(({ lines }) => lines)).toEqual([2, 2, 2, 1])
    await page.locator('#visitCnt').getByText('4 calls').waitFor({ state: 'attached' })
    const [kept] = await site.backend.sql(
      `select s.address, s.call_frequency_weeks as weeks, l.name as list, e.name as person, e.source,
          (select string_agg(part_no || ' ' || par || ' ' || advisor_incentive::float, ', ' order by sort)
            from rn_account_products where account_id = s.account_id) as shelf
        from rn_account_settings s join rn_price_lists l on l.id = s.price_list_id
        join rn_account_employees e using (account_id) where s.account_id = $1`,
      [store.id],
    )
    expect(kept).toEqual({
      address: '12 Main Street',
      weeks: 1,
      list: 'NMQP Product List',
      person: 'Amy Lee',
      source: 'spiff-tab',
      shelf: '5068 10 8, 5070 4 5',
    })

    // First the wrong workbook was dropped. The right one then brings nothing but one more call, which is unsaved work, too, until it was saved.
    const rows = await onFile()
    await drop({ parts: mainStreet.parts.slice(1), advisors: [{ name: 'Bo Tan' }] }, 'Other.xlsx')
    await report().getByText('1 line came off the shelf, because the card does not list it: 5068.').waitFor()
    await report().getByText('1 person came off, because the spiff tab does not list them any more: Amy Lee.').waitFor()
    const fifth = { date: '2026-01-30', counted: { 5068: 2 } }
    await drop({ calls: [...mainStreet.calls, fifth] })
    await report().getByText('Read from Main Street Motors 2026.xlsx').waitFor()
    expect(await report().textContent()).not.toContain('came off')
    site.line.by(refusing('rn_visit_lines', 'POST'))
    await save().click()
    await said().getByText('The visit history failed').waitFor()
    site.line.by()
    await page.locator('#backBtn').click()
    await page.locator('#mUnsaved.on').getByRole('button', { name: 'Save', exact: true }).click()
    await page.locator('#v-list.on').waitFor()
    expect((await calls()).map(({ lines }) => lines)).toEqual([2, 2, 2, 1, 1])
    expect(await onFile()).toEqual(rows)

    // A retired person whom a workbook lists again is back in service.
    await site.backend.sql('update rn_account_employees set retired_at = now() where account_id = $1', [store.id])
    await open()
    await drop({ calls: [] })
    await report().getByText('Read from Main Street Motors 2026.xlsx').waitFor()
    await save().click()
    await said().getByText('Saved.').waitFor()
    expect(
      await site.backend.sql('select retired_at from rn_account_employees where account_id = $1', [store.id]),
    ).toEqual([{ retired_at: null }])
  })

  test('of last year brings its calls alone, unless somebody wants the rest of it', async () => {
    const advisor = { account_id: store.id, kind: 'advisor', source: 'spiff-tab' }
    await add('rn_account_employees', { ...advisor, name: 'Amy Lee', account_number: '4417203958' })
    await add('rn_account_employees', { ...advisor, name: 'Bo Tan' })
    await open()
    const calls2025 = [{ date: '2025-12-05', counted: { 5068: 2 } }]
    await drop({ advisors: [{ name: 'Amy Lee', account: '1111222233' }], calls: calls2025 }, 'Main Street Motors.xlsx')
    await report().getByText('It is from 2025, so prices, shelf and people stay as they are.').waitFor()
    const shown = () => page.locator('#cardPeople [data-column=account_number]').first().inputValue()
    const saved = async () => {
      await save().click()
      await said().getByText('Saved.').waitFor()
      const people = 'select name, account_number from rn_account_employees where account_id = $1 order by 1'
      return [await site.backend.sql(people, [store.id]), await calls(), await page.locator('#f_phone').inputValue()]
    }
    const [amy, bo] = [
      { name: 'Amy Lee', account_number: '4417203958' },
      { name: 'Bo Tan', account_number: null },
    ]
    expect(await saved()).toEqual([[amy, bo], [{ visit_date: '2025-12-05', lines: 1 }], ''])

    await report().getByRole('button', { name: 'Take them from this workbook anyway' }).click()
    await report().getByText('1 person came off, because the spiff tab does not list them any more: Bo Tan.').waitFor()
    expect(await shown()).toBe('1111222233')
    await report().getByLabel('Change 1 payout account: Amy Lee (••••3958 → ••••2233)').uncheck()
    expect(await saved()).toEqual([[amy], [{ visit_date: '2025-12-05', lines: 1 }], '505 555 0142'])
  })

  test('of last year, dropped after this year’s and before anything is saved, adds its calls to them', async () => {
    await open()
    await drop()
    await report().getByText('Read from Main Street Motors 2026.xlsx').waitFor()
    const december = ['2025-12-12', '2025-12-26'].map(date => ({ date, counted: { 5068: 2 } }))
    await drop(
      {
        labor_rate: 120,
        parts: mainStreet.parts.slice(0, 1),
        calls: [...december, { date: '2026-01-02', counted: { 5068: 9 } }],
      },
      'Main Street Motors 2025.xlsx',
    )
    await report().getByText('It is from 2025, so prices, shelf and people stay as they are.').waitFor()
    await save().click()
    await said().getByText('Saved.').waitFor()
    expect((await calls()).map(({ visit_date, lines }) => `${visit_date} ${lines}`)).toEqual([
      '2025-12-12 1',
      '2025-12-26 1',
      '2026-01-02 2',
      '2026-01-09 2',
      '2026-01-16 2',
      '2026-01-23 1',
    ])
    expect(
      await site.backend.sql(
        `select labor_rate::float as rate, (select count(*)::int from rn_account_products where account_id = $1) as parts,
          (select counted::float from rn_visit_lines join rn_visits v on v.id = visit_id
            where v.account_id = $1 and visit_date = '2026-01-02' and part_no = '5068') as counted
          from rn_account_settings where account_id = $1`,
        [store.id],
      ),
    ).toEqual([{ rate: 150, parts: 2, counted: 4 }])
  })

  test.each([
    ['before', [2025, 2026]],
    ['after', [2026, 2025]],
  ])('of last year brings its calls, dropped %s this year’s of the same name', async (_, years) => {
    await add('rn_account_employees', { account_id: store.id, kind: 'advisor', source: 'spiff-tab', name: 'Amy Lee' })
    await open()
    for (const year of years) {
      const calls = ['2025-12-05', '2025-12-12', '2026-01-02'].map(date => ({ date, counted: { 5068: 9 } }))
      await drop(year === 2025 ? { calls } : {}, 'Main Street Motors.xlsx')
      await report()
        .getByText(year === 2025 ? 'It is from 2025' : 'Read from Main Street Motors.xlsx')
        .waitFor()
    }
    await save().click()
    await said().getByText('Saved.').waitFor()
    const saved = await calls()
    expect(saved.map(({ visit_date, lines }) => `${visit_date} ${lines}`)).toEqual([
      '2025-12-05 1',
      '2025-12-12 1',
      '2026-01-02 2',
      '2026-01-09 2',
      '2026-01-16 2',
      '2026-01-23 1',
    ])
  })

  test('whose file is called after another store is asked about, though its number is this one’s', async () => {
    await aStore(site.backend, territory, { name: 'Alder Ford' })
    await open()
    await drop({}, 'Alder Ford 2026.xlsx')
    await page.locator('#rnConfirm').getByText('This card may not belong to Main Street Motors.').waitFor()
    expect(await page.locator('#rnConfirm').textContent()).toMatch(/file +Alder Ford 2026\.xlsx/)
  })

  test('that may be another store’s is asked about first, and no runsheet says what it is', async () => {
    await site.backend.sql(`update rn_account_settings set account_no = '413' where account_id = $1`, [store.id])
    await open()
    await drop()
    const question = page.locator('#rnConfirm')
    await question.getByText('This card may not belong to Main Street Motors.').waitFor()
    expect(await question.textContent()).toMatch(/card 00412 .* this account 413/)
    await question.getByRole('button', { name: 'Cancel' }).click()
    await report().getByText('Import cancelled. Nothing was changed.').waitFor()
    expect(await page.locator('#f_phone').inputValue()).toBe('')
    await page.locator('#cardFile').setInputFiles({ name: 'a.xlsx', mimeType: '', buffer: Buffer.from('PK\x03\x04') })
    await report().getByText('Could not read that file. a.xlsx: the file is damaged').waitFor()
    await page.locator('#cardFile').setInputFiles({ name: 'Old.numbers', mimeType: '', buffer: Buffer.from('') })
    await report().getByText('Not a runsheet. Old.numbers is a Numbers file.').waitFor()
    expect(await save().isVisible()).toBe(false)
  })
})
