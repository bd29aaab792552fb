// A dealer's commission report on the Incentives card: it fills the grid with counts, and the card asks about money that has no clear payee.
import type { Page } from 'playwright-core'
import { beforeEach, expect, test } from 'vitest'
import type { Login } from '../backend/kit.ts'
import { aDistributor, aRow, aStore, aTerritory, type Row } from '../backend/make.ts'
import { frame, words } from './frame.ts'
import { quiet, settles } from './kit.ts'
import { gate, losing } from './line.ts'
import { workbook, type Cells } from './workbook.ts'

const { site, open: openPage } = frame()

let store: Row
let rep: Login
let page: Page
const people: Record<string, Row> = {}
const columns: Record<string, Row> = {}

const add = (table: string, values: Row) =>
  aRow(site.backend, table, { distributor_id: store.distributor_id, account_id: store.id, ...values })

async function person(name: string, kind: string): Promise<void> {
  const sort = Object.keys(people).length
  people[name] = await add('rn_account_employees', { name, kind, source: 'spiff-tab', sort })
}

beforeEach(async () => {
  const { id: distributor_id } = await aDistributor(site.backend)
  const territory = await aTerritory(site.backend, distributor_id, { name: 'North' })
  rep = await site.backend.login({ role: 'fieldhand', distributor_id, territory_id: territory.id })
  store = await aStore(site.backend, territory, { name: 'Alder Ford' })
  await person('Amy Lee', 'advisor')
  await person('Bo Ray', 'technician')
  const { id: product_id } = await aRow(site.backend, 'rn_products', {
    distributor_id,
    part_no: '5068',
    description: 'Fuel service',
  })
  await aRow(site.backend, 'rn_products', { distributor_id, part_no: '777', description: 'Coolant service' })
  await add('rn_account_products', { part_no: '5068', active: true, advisor_incentive: 4, tech_incentive: 5 })
  columns.fuel = await add('rn_account_spiff_columns', { staff_group: 'advisor', rate: 4, product_id })
  columns.five = await add('rn_account_spiff_columns', { staff_group: 'technician', rate: 5 })
})

async function open(): Promise<void> {
  page = await openPage(`accounts.html?a=${store.id}`, { who: rep, now: '2026-10-09T09:00' })
  await page.locator('#cardSpiff h2').click()
}

const sold = (
  type: string,
  code: string,
  who: string | null,
  part: string,
  qty: number,
  paid: number,
  what = 'Service',
) => [410, 'Alder Ford', type, code, who, what, qty, paid / qty, part, null, paid] satisfies Cells[number]

async function drop(lines: Cells, period = '7/1/2026 - 7/31/2026', name = 'july.xlsx'): Promise<void> {
  const buffer = workbook({
    'HyperBI ': [['Account', 'Dealership', 'Type', 'Code', 'Name', 'Product', 'Qty', 'Rate', 'Part'], ...lines],
    Parameters: [['Date range', period]],
  })
  await page.locator('#spiffDrop').waitFor()
  await page.setInputFiles('#spiffFile', { name, mimeType: 'application/zip', buffer })
  await page.getByRole('button', { name: 'Fill the grid' }).waitFor()
}

const fill = () => page.getByRole('button', { name: 'Fill the grid' }).click()
const review = () => words(page, '#spiffReview')
const unfold = (group: string) => page.locator(`#cardSpiff [data-group=${group}] h3 button`).click()
const cell = (name: string, column: string) =>
  page.locator(`#cardSpiff [data-key="${people[name]!.id}|${columns[column]?.id ?? column}"]`).inputValue()
const answer = async (label: string, choice: string | { label: string }) => {
  const list = page.getByLabel(label)
  await list.selectOption(choice)
  await list.locator('+ button').click()
}
const said = () => words(page, '#spiffMsg')

test('a report fills the grid at its own rates, and remembers whom it meant', async () => {
  for (const name of ['Pat', 'Quin', 'Rue']) await person(name, 'parts')
  await open()
  const july: Cells = [
    sold('ADV', '7', 'Amy Lee', '5068', 2, 8),
    sold('ADV', '7', 'Amy Lee', 'KX5068', 1, 4),
    sold('ADV', '7', 'AMY LEE', '5068', 1.5, 6),
    sold('TEC', '20417', null, '5068', 2, 12),
    sold('PART', 'Part', null, 'A', 1, 70),
    sold('PART', 'Part', null, 'B', 1, 30, 'Motorcraft oil'),
  ]
  await drop(july)
  expect(await review()).toContain('1 payee has a code but no name (20417)')
  await fill()
  await settles(review).toContain(
    'Filled the grid: 3 lines into 1 person’s row, at this grid’s own rates. 1 could not be matched',
  )
  expect(await review()).toContain('$100.00 added to the parts pots ($30.00 of it Ford)')
  await unfold('advisor')
  await unfold('technician')
  expect(await cell('Amy Lee', 'fuel')).toBe('4.5')

  await answer('Who is 20417?', people['Bo Ray']!.id)
  await settles(() => cell('Bo Ray', 'five')).toBe('2')
  // The grid pays its own rate, and says what the report had.
  expect(await page.locator('#spGrid_technician tbody').textContent()).toContain('report $12.00')
  await settles(() =>
    site.backend.sql('select dms_aliases, source from rn_account_employees where id = $1', [people['Bo Ray']!.id]),
  ).toEqual([{ dms_aliases: ['20417'], source: 'manual' }])

  await page.locator('#spiffSave').click()
  await settles(() => words(page, '#rnConfirm')).toMatch(
    /^\$100\.00 of the report’s parts money is not given to anybody yet\. Saving now leaves it out\./,
  )
  await page.locator('#rnConfirm').getByRole('button', { name: 'Cancel' }).click()
  await page.getByLabel('Spiff pot').fill('70+50')
  await page.getByRole('button', { name: 'Split evenly' }).click()
  await settles(said).toBe('Spiff pot can’t be read. Type it again, or empty its box.')
  await page.getByLabel('Spiff pot').fill('$70')
  const shares = async () => {
    await page.getByRole('button', { name: 'Split evenly' }).click()
    return Promise.all(['Pat', 'Quin', 'Rue'].flatMap(name => ['part:spiff', 'part:oem'].map(pot => cell(name, pot))))
  }
  expect(await shares()).toEqual(['23.34', '10.00', '23.33', '10.00', '23.33', '10.00'])
  expect(await words(page, '#spPartHint')).toBe('Allocated in full.')

  await page.getByRole('button', { name: 'Save counts' }).click()
  await settles(said).toBe('Saved 8 lines.')
  // A report over two months contains July once more.
  await drop(july, '07/01/26 - 08/31/26')
  expect(await review()).toContain('20417 = Bo Ray, remembered')
  await settles(review).toContain(
    'Days of this period have already been imported here. 1 run on this account already covers days of 07/01/26 - 08/31/26, the most recent saved 2026-10-09 from july.xlsx.',
  )
  // Filling the grid with this report all the same adds its counts to those that are there.
  await page.locator(`#cardSpiff [data-key="${people['Bo Ray']!.id}|${columns.five!.id}"]`).fill('1+1')
  await fill()
  await settles(() => cell('Amy Lee', 'fuel')).toBe('9')
  expect(await cell('Bo Ray', 'five')).toBe('1+1+2')
  expect(await shares()).toEqual(['46.68', '20.00', '46.66', '20.00', '46.66', '20.00'])

  // A count that is typed by hand for another week isn't saved as part of the report.
  await page.locator('#spiffWeek').fill('2026-10-16')
  await page.locator('#unsavedDiscard').click()
  await settles(() => cell('Amy Lee', 'fuel')).toBe('0')
  await page.locator(`#cardSpiff [data-key="${people['Amy Lee']!.id}|${columns.fuel!.id}"]`).fill('1')
  await page.getByRole('button', { name: 'Save counts' }).click()
  await settles(said).toBe('Saved 1 line.')
  expect(
    await site.backend.sql(
      `select week_ending::text as week, basis, source_file as file, period_end::text as until, sum(paid)::float as paid
       from rn_spiff_runs r join rn_spiff_lines l on l.run_id = r.id where r.account_id = $1 group by r.id order by 1`,
      [store.id],
    ),
  ).toEqual([
    { week: '2026-10-09', basis: 'dms', file: 'july.xlsx', until: '2026-07-31', paid: 128 },
    { week: '2026-10-16', basis: 'counted', file: null, until: null, paid: 4 },
  ])
})

test('money of a payee who should not have it is shared out, and what has no column waits for an answer', async () => {
  for (const name of ['Di', 'Eve', 'Flo']) await person(name, 'advisor')
  await open()
  await drop([
    sold('ADV', '1', 'Manager', '5068', 1, 10),
    sold('ADV', '2', 'House', '5068', 9, 45),
    sold('TEC', '3', 'Bo Ray', '777', 2, 7),
  ])
  await fill()
  await answer('Who is House?', 'split')
  const share = (name: string) => page.getByLabel(`Spiff for ${name}`)
  expect(await Promise.all(['Amy Lee', 'Di', 'Eve', 'Flo'].map(name => share(name).inputValue()))).toEqual(
    Array(4).fill('11.25'),
  )
  await share('Di').fill('15+5')
  await page.locator('#spSplitEven').click()
  await settles(() => share('Di').inputValue()).toBe('11.25')
  await share('Di').fill('20')
  expect(await words(page, '#spSplitNote')).toBe('$8.75 spiff more than they earned.')

  // The form for House's money stays open when the question above it is answered, also while that answer is still being saved.
  const noted = gate()
  site.line.by(async (call, pass) => {
    if (call.path.includes('rn_rows_save')) await noted.opened
    return pass()
  })
  await answer('Who is Manager?', 'new')
  await settles(() => page.getByLabel('Who is Manager?').count()).toBe(0)
  expect([await words(page, '.split b'), await share('Di').inputValue()]).toEqual([
    'Splitting House — $45.00 spiff',
    '20.00',
  ])
  await page.getByRole('button', { name: 'Give it out' }).click()
  await settles(said).toBe('Given out across 4 people.')
  noted.open()
  await quiet(page)
  expect(await said()).toBe('Given out across 4 people.')
  expect(await page.getByLabel('Spiff of Di').inputValue()).toBe('20.00')
  expect(await words(page, '#empGroups')).toContain('Advisors (5)')
  expect(await page.locator('#cardPeople .saveDetail').isVisible()).toBe(false)

  await page.getByLabel('Spiff of Di').fill('20+5')
  await answer('What to do with Service of Bo Ray', { label: 'Add a column for it at $3.50' })
  await page.getByLabel('What to do with Service of Bo Ray').waitFor({ state: 'detached' })
  await unfold('technician')
  const [column] = await site.backend.sql(
    `select id, rate::float, product_id is not null as service from rn_account_spiff_columns
    where account_id = $1 and staff_group = 'technician' and rate <> 5`,
    [store.id],
  )
  expect(column).toMatchObject({ rate: 3.5, service: true })
  expect(await cell('Bo Ray', column!.id)).toBe('2')
  expect(await page.getByLabel('Spiff of Di').inputValue()).toBe('20+5')
  await page.getByRole('button', { name: 'Save counts' }).click()
  await settles(said).toBe('Spiff of Di can’t be read. Type it again, or empty its box.')
})

test('keys that go through a list pay nobody on the way: its button does', async () => {
  for (const name of ['Cy Dunn', 'Dee Fox']) await person(name, 'technician')
  await open()
  await drop([sold('TEC', '20417', null, '5068', 2, 10), sold('TEC', '3', 'Bo Ray', '777', 2, 7)])
  await fill()
  await unfold('technician')
  const counts = () => Promise.all(['Bo Ray', 'Cy Dunn', 'Dee Fox'].map(name => cell(name, 'five')))
  const list = page.getByLabel('Who is 20417?')
  await list.focus()
  for (const key of ['ArrowDown', 'ArrowDown', 'ArrowDown']) await page.keyboard.press(key)
  await page.getByLabel('What to do with Service of Bo Ray').focus()
  for (const key of ['ArrowDown', 'ArrowDown', 'Tab']) await page.keyboard.press(key)
  // Answering one row redraws the others.
  await page.keyboard.press('Enter')
  await settles(() => page.getByLabel('Spiff of Bo Ray').inputValue()).toBe('7.00')
  expect([await counts(), await list.inputValue()]).toEqual([['0', '0', '0'], people['Dee Fox']!.id])
  expect(await site.backend.sql('select from rn_account_spiff_columns where account_id = $1', [store.id])).toHaveLength(
    2,
  )

  await list.press('Tab')
  await page.keyboard.press('Enter')
  await settles(counts).toEqual(['0', '0', '2'])
  await settles(() =>
    site.backend.sql(
      'select name, dms_aliases from rn_account_employees where dms_aliases is not null and account_id = $1',
      [store.id],
    ),
  ).toEqual([{ name: 'Dee Fox', dms_aliases: ['20417'] }])
})

test('a report that was left on the device pays the same after a reload, and is known when it comes again', async () => {
  await person('Pat', 'parts')
  await open()
  const lines = [
    sold('ADV', 'A1', 'Amy Lee', '5068', 2, 8),
    sold('TEC', '20417', null, '5068', 1, 5),
    sold('TEC', '3', 'Bo Ray', '777', 2, 7),
    sold('PART', 'Part', null, 'B', 1, 30, 'ACDelco oil'),
  ]
  await drop(lines)
  await fill()
  await answer('What to do with Service of Bo Ray', 'pay')
  await page.getByRole('button', { name: 'Split evenly' }).click()
  const draft = () => page.evaluate(id => localStorage.getItem(`rn.spiffDraft.${id}`), store.id)
  await settles(draft).toContain('"30.00"')
  const device = page.context()
  await page.close()

  page = await openPage(`accounts.html?a=${store.id}`, device)
  await page.locator('#cardSpiff h2').click()
  await settles(() => words(page, '#spiffWeekNote')).toMatch(/^Restored 2 counts/)
  await drop(lines, '7/15/2026 - 8/15/2026')
  expect(await review()).toContain('Days of this report are on the grid already, and not saved yet.')
  await page.locator('#spiffReview').getByRole('button', { name: 'Cancel' }).click()
  await answer('Who is 20417?', people['Bo Ray']!.id)
  await unfold('technician')
  await settles(() => cell('Bo Ray', 'five')).toBe('1')
  await page.locator('#spiffSave').click()
  await settles(said).toBe('Saved 4 lines.')
  // The note speaks of the save now, and no longer of restored counts.
  await settles(() => words(page, '#spiffWeekNote')).toMatch(/^1 line from an earlier save/)
  expect(
    await site.backend.sql(
      'select payee_name as who, payout_type as type, paid::float from rn_spiff_lines where account_id = $1 order by paid',
      [store.id],
    ),
  ).toEqual([
    { who: 'Bo Ray', type: 'Spiff', paid: 5 },
    { who: 'Bo Ray', type: 'Spiff', paid: 7 },
    { who: 'Amy Lee', type: 'Spiff', paid: 8 },
    { who: 'Pat', type: 'GM', paid: 30 },
  ])
  await drop(lines)
  expect(await review()).toContain('Days of this period have already been imported here.')
  // A report that was not filled into the grid yet is still there when another week is chosen.
  await page.locator('#spiffWeek').fill('2026-10-02')
  await settles(said).toBe('')
  expect(await review()).toContain('Fill the grid')
})

test('each of several reports in one week is known when it comes again, and the days between them may still come', async () => {
  const fillFrom = async (who: string, period: string, file: string) => {
    await drop([sold('ADV', '7', who, '5068', 2, 8)], period, file)
    await fill()
    await settles(review).toContain('Filled the grid')
  }
  const warningOf = async (period: string, file: string) => {
    await drop([sold('ADV', '7', 'Amy Lee', '5068', 2, 8)], period, file)
    return /Days of .*? Importing again/.exec(await review())?.[0]
  }
  const september = ['9/1/2026 - 9/30/2026', 'september.xlsx'] as const
  await open()
  await fillFrom('Amy Lee', '7/1/2026 - 7/31/2026', 'july.xlsx')
  await page.locator('#spiffSave').click()
  await settles(said).toBe('Saved 1 line.')
  // This one pays nobody, so it doesn't count.
  await fillFrom('Somebody else', ...september)
  await fillFrom('Amy Lee', '8/1/2026 - 8/31/2026', 'august.xlsx')
  await fillFrom('Amy Lee', '10/1/2026 - 10/8/2026', 'october.xlsx')
  await fillFrom('Amy Lee', '13/1/2026 - 13/31/2026', 'undated.xlsx')
  await settles(() => page.evaluate(id => localStorage.getItem(`rn.spiffDraft.${id}`), store.id)).toContain('undated')
  await page.reload()
  await page.locator('#cardSpiff h2').click()
  expect(await warningOf('8/31/2026 - 8/31/2026', 'again.xlsx')).toMatch(/^Days of this report are on the grid already/)
  expect(await warningOf(...september)).toBeUndefined()

  await page.locator('#spiffSave').click()
  await settles(said).toBe('Saved 1 line.')
  expect(
    await site.backend.sql(
      'select source_file as files, period_start::text as since, period_end::text as until from rn_spiff_runs where account_id = $1',
      [store.id],
    ),
  ).toEqual([
    { files: 'july.xlsx / august.xlsx / october.xlsx / undated.xlsx', since: '2026-07-01', until: '2026-10-08' },
  ])
  const saved =
    'the most recent saved 2026-10-09 from july.xlsx / august.xlsx / october.xlsx / undated.xlsx. Importing again'
  expect(await warningOf('7/1/2026 - 7/31/2026', 'july.xlsx')).toBe(
    `Days of this period have already been imported here. 1 run on this account already covers days of 7/1/2026 - 7/31/2026, ${saved}`,
  )
  expect(await warningOf(...september)).toBe(
    `Days of this period may have already been imported here. 1 run on this account already covers days before and after 9/1/2026 - 9/30/2026, ${saved}`,
  )
})

test('reports that share a file name are told from a single one, also where that name has a comma', async () => {
  const load = (period: string) =>
    drop([sold('ADV', '7', 'Amy Lee', '5068', 2, 8)], period, 'Sales of October 9, 2026.xlsx')
  const save = async () => {
    await fill()
    await settles(review).toContain('Filled the grid')
    await page.locator('#spiffSave').click()
    await settles(said).toBe('Saved 1 line.')
  }
  await open()
  await load('6/1/2026 - 6/30/2026')
  await save()
  await load('6/10/2026 - 6/12/2026')
  expect(await review()).toContain('Days of this period have already been imported here.')
  await load('8/1/2026 - 8/31/2026')
  await save()
  await load('7/1/2026 - 7/31/2026')
  expect(await review()).toContain('Days of this period may have already been imported here.')
})

test('money without a count is paid once, though the answer was lost and the week was moved or changed since', async () => {
  await person('Cy Dunn', 'technician')
  const paid = () =>
    site.backend.sql(
      `select payee_name as who, sum(paid)::float as paid from rn_spiff_lines where account_id = $1 group by 1 order by 1`,
      [store.id],
    )
  const moveWeek = () =>
    site.backend.sql('update rn_spiff_runs set week_ending = $1 where account_id = $2', ['2026-10-02', store.id])
  const addLine = () =>
    site.backend.sql(
      `insert into rn_spiff_lines (distributor_id, run_id, account_id, employee_id, payee_name, staff_group, column_id, qty, paid)
       select distributor_id, id, account_id, $2, 'Cy Dunn', 'technician', $3, 1, 5 from rn_spiff_runs where account_id = $1 and week_ending = $4`,
      [store.id, people['Cy Dunn']!.id, columns.five!.id, '2026-10-09'],
    )
  const cy = { who: 'Cy Dunn', paid: 5 }
  for (const [meanwhile, stands] of [
    [moveWeek, [{ who: 'Bo Ray', paid: 7 }]],
    [addLine, [{ who: 'Bo Ray', paid: 14 }, cy]],
  ] as const) {
    await open()
    await drop([sold('TEC', '3', 'Bo Ray', '777', 2, 7)])
    await fill()
    await answer('What to do with Service of Bo Ray', 'pay')
    site.line.by(losing('rpc/rn_spiff_save'))
    await page.locator('#spiffSave').click()
    await settles(said).toMatch(/^No answer/)
    site.line.by()
    // A card that is opened now shows that the payout was saved.
    const again = await openPage(`accounts.html?a=${store.id}`, page.context())
    await settles(() => again.locator('#spiffWeekNote').textContent()).toMatch(/^1 line from an earlier save/)
    expect(await again.getByText('From the DMS report').count()).toBe(0)
    await again.close()
    await meanwhile()
    await page.locator('#spiffSave').click()
    await settles(said).toMatch(/^This week was changed elsewhere\./)
    // Nothing is left to pay.
    await page.getByText('From the DMS report').waitFor({ state: 'detached' })
    expect([await page.locator('#spiffSave').isVisible(), await paid()]).toEqual([false, stands])
  }
})

test.each(['7', '10'])(
  'money without a count that two tabs hold from one draft is paid once, with %s dollars',
  async amount => {
    await open()
    await drop([sold('TEC', '3', 'Bo Ray', '777', 2, 7)])
    await fill()
    await answer('What to do with Service of Bo Ray', 'pay')
    await settles(() => page.evaluate(id => localStorage.getItem(`rn.spiffDraft.${id}`), store.id)).toContain(
      '"spiff":7',
    )
    const first = page
    page = await openPage(`accounts.html?a=${store.id}`, first.context())
    await page.locator('#cardSpiff h2').click()
    await page.getByLabel('Spiff of Bo Ray').fill(amount)
    await unfold('advisor')
    await page.locator(`[data-key="${people['Amy Lee']!.id}|${columns.fuel!.id}"]`).fill('1')
    await page.locator('#spiffSave').click()
    await settles(said).toBe('Saved 2 lines.')
    page = first
    await page.locator('#spiffSave').click()
    await settles(said).toMatch(/^This week was changed elsewhere\./)
    await page.getByText('From the DMS report').waitFor({ state: 'detached' })
    expect(await page.locator('#spiffSave').isVisible()).toBe(false)
  },
)

test('of a sum that was raised since it was paid, only the rest is paid, also if both are equal', async () => {
  const paid = () =>
    site.backend.sql('select sum(paid)::float as all from rn_spiff_lines where account_id = $1', [store.id])
  await open()
  await drop([sold('TEC', '3', 'Bo Ray', '777', 2, 7), sold('TEC', '3', 'Bo Ray', '778', 1, 7, 'Flush')])
  await fill()
  await answer('What to do with Service of Bo Ray', 'pay')
  site.line.by(losing('rpc/rn_spiff_save'))
  await page.locator('#spiffSave').click()
  await page.locator('#rnConfYes').click()
  await settles(said).toMatch(/^No answer/)
  site.line.by()
  await answer('What to do with Flush of Bo Ray', 'pay')
  await settles(() => page.evaluate(id => localStorage.getItem(`rn.spiffDraft.${id}`), store.id)).toContain(
    '"spiff":14',
  )
  await page.reload()
  const sum = page.getByLabel('Spiff of Bo Ray')
  await page.locator('#cardSpiff h2').click()
  await settles(() => sum.inputValue()).toBe('7.00')

  // Another tab has the rest, too, and somebody corrects it there after it was paid.
  const other = await openPage(`accounts.html?a=${store.id}`, page.context())
  await other.getByLabel('Spiff of Bo Ray').waitFor({ state: 'attached' })
  await page.locator('#spiffSave').click()
  await settles(said).toBe('Saved 1 line.')
  expect(await paid()).toEqual([{ all: 14 }])
  page = other
  await page.locator('#cardSpiff h2').click()
  await page.getByLabel('Spiff of Bo Ray').fill('9')
  await page.locator('#spiffSave').click()
  await settles(said).toMatch(/^This week was changed elsewhere\./)
  await page.locator('#spiffSave').click()
  await settles(said).toBe('Saved 1 line.')
  expect(await paid()).toEqual([{ all: 16 }])
})

test('a rest that another tab has from a draft is not paid once the first tab has paid the whole sum', async () => {
  await open()
  await drop([sold('TEC', '3', 'Bo Ray', '777', 2, 7), sold('TEC', '3', 'Bo Ray', '778', 1, 3, 'Flush')])
  await fill()
  await answer('What to do with Service of Bo Ray', 'pay')
  site.line.by(losing('rpc/rn_spiff_save'))
  await page.locator('#spiffSave').click()
  await page.locator('#rnConfYes').click()
  await settles(said).toMatch(/^No answer/)
  site.line.by()
  await answer('What to do with Flush of Bo Ray', 'pay')
  await settles(() => page.evaluate(id => localStorage.getItem(`rn.spiffDraft.${id}`), store.id)).toContain(
    '"spiff":10',
  )
  const other = await openPage(`accounts.html?a=${store.id}`, page.context())
  await other.locator('#cardSpiff h2').click()
  await settles(() => other.getByLabel('Spiff of Bo Ray').inputValue()).toBe('3.00')
  await page.locator('#spiffSave').click()
  await settles(said).toBe('Saved 1 line.')
  page = other
  await page.locator('#spiffSave').click()
  await settles(said).toMatch(/^This week was changed elsewhere\./)
  await page.getByText('From the DMS report').waitFor({ state: 'detached' })
  expect(
    await site.backend.sql('select sum(paid)::float as all from rn_spiff_lines where account_id = $1', [store.id]),
  ).toEqual([{ all: 10 }])
})
