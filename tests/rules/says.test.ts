// What a workbook itself says, for instance about its year, counts more than its file name. That holds for the import and for the write-back.
import { describe, expect, test } from 'vitest'
import { isImportable, newerOf, reviewCard, skipIfCopy, type OnFile } from '../../public/accounts/bulk/cards.ts'
import {
  accountChanges,
  accountChangeWords,
  newPerson,
  withPayoutAccounts,
} from '../../public/accounts/people/roster.ts'
import { readTabs } from '../../public/import/workbook/read.ts'
import { tabsOf } from '../../public/import/workbook/tabs.ts'
import { openWorkbook } from '../../public/session/index.ts'
import { fileReader } from '../../public/workbook-reader/file.ts'
import { ageOf } from '../../public/workbook-reader/runsheet/identity.ts'
import { RN_WRITEBACK, type Context, type Visit } from '../../public/writeback-engine/index.ts'
import { mainStreet, runsheetTabs, serialOf, type BookData } from '../pages/runsheet-book.ts'
import { workbook, type Cells } from '../pages/workbook.ts'

const readOn = (today: string) => fileReader({ products: [], weekEndsOn: 5, today })
const read = readOn('2026-10-09')
const file2026 = 'Main Street Motors 2026.xlsx'
const cardOf = async (tabs: Record<string, Cells>, file = file2026, reader = read) =>
  (await reader(new File([new Uint8Array(workbook(tabs))], file), () => {})).cards[0]!

const callsIn = async (tabs: Record<string, Cells>) => {
  const { visits } = await cardOf(tabs)
  return visits.ok
    ? {
        calls: visits.visits.map(
          ({ visit_date, lines }) => `${visit_date} ${lines.map(({ counted }) => counted).join()}`,
        ),
        odd: visits.odd,
      }
    : visits.why
}
const january = ['2026-01-02 4,1', '2026-01-09 6,4', '2026-01-16 3,2', '2026-01-23 7']

const visit = (date: string, account_id = 'main'): Visit => ({
  id: date,
  account_id,
  visit_date: date,
  week_ending: date,
  lines: [{ part_no: '5068', counted: 5, ordered: 7 }],
})
const accts = [
  { id: 'alder', name: 'Alder Ford' },
  { id: 'main', name: 'Main Street Motors' },
]
const write = (tabs: Record<string, Cells>, visits: Visit[], more: Partial<Context> = {}, file = file2026) =>
  RN_WRITEBACK.writeCard(
    each => openWorkbook(new Blob([each]), { cellFormula: true, sheetStubs: true }),
    new Uint8Array(workbook(tabs)),
    file,
    { accts, noOf: new Map(), near: 6, visits, ...more },
  )

const changed = (cells: Record<number, Cells[0]>, given?: Partial<BookData>) => {
  const tabs = runsheetTabs(given)
  const rows = tabs['Runsheet']!.map((row, i) => cells[i + 1] ?? row)
  return { ...tabs, Runsheet: rows }
}

/** A call on the ninth of each of the year's first months. */
const callsOf = (year: number, months = 3) => ({
  calls: Array.from({ length: months }, (_, i) => ({ date: `${year}-0${i + 1}-09`, counted: { 5068: 4 } })),
})

test.each<[what: string, file: string, days: string, year: number, others?: string[]]>([
  ['last year’s, which went on into January', 'Any.xlsx', '2025-12-19 2025-12-30 2026-01-02', 2025],
  ['this year’s, begun in the last days of the old one', 'Any.xlsx', '2026-12-30 2027-01-05', 2027],
  ['a copy with another name', 'Any 2025 (1).xlsx', '2026-01-02 2026-01-09 2026-01-16', 2026],
  ['next year’s, begun with a copy of this one', 'Any 2028.xlsx', '2027-01-02 2027-01-09 2027-01-16', 2028],
  ['a store that is called after its street number', '2040 Elm.xlsx', '2026-01-02 2026-01-09 2026-01-16', 2026],
  ['an empty one that says its year', 'Any 2026 OLD.xlsx', '', 2026],
  ['an empty one, whose tab of people says it', 'Any.xlsx', '', 2025, ['', 'Spiffs 2025']],
  ['one that went on into January, with the next year’s people', 'Any.xlsx', '2026-12-19', 2026, ['Spiffs 2027']],
  ['one that says no year, older than any that does', 'Any.xlsx', '', 0],
])('how old a workbook is: %s', (_, file, days, year, others) => {
  const calls = days.split(' ').flatMap(visit_date => (visit_date ? { visit_date } : []))
  expect(ageOf(calls, file, 2027, others).year).toBe(year)
})

test('of two payout accounts of a person neither is read, and both are named', async () => {
  const { 'Spiffs 2026': _, ...others } = runsheetTabs()
  const people = (...accounts: string[]): Cells => [
    ['Service Writer', 'Account Number'],
    ...accounts.map(account => ['Amy Lee', account]),
  ]
  for (const [tabs, account, unread] of [
    [{ Spiffs: people('1111', '2222') }, '', ['••••1111 on Spiffs row 2, ••••2222 on Spiffs row 3']],
    [
      { 'Q1 Spiffs': people('1111'), 'Q3 Spiffs': people('2222') },
      '',
      [/Q1 Spiffs row 2, ••••2222 on Q3 Spiffs row 2/],
    ],
    [{ 'Spiffs 2026': people('1111'), 'Spiffs 2026 (2)': people('2222') }, '', [/^payout account of Amy Lee: /]],
    [{ Spiffs: people('', '22 22', '2222'), 'Spiffs 2025 (2)': people('1111') }, '22 22', []],
  ] as const) {
    const { spiff } = await cardOf({ ...others, ...tabs })
    expect(spiff.ok && [spiff.people.map(each => each.account_number), spiff.unread]).toEqual([
      [account],
      unread.map(words => expect.stringMatching(words)),
    ])
  }
})

test('of several spiff tabs that of the newest year is read', async () => {
  const { 'Spiffs 2026': _, ...others } = runsheetTabs()
  const people = (account: string): Cells => [
    ['Service Writer', 'Account Number'],
    ['Amy Lee', account],
  ]
  for (const [old, now] of [
    ['Spiffs 2025', 'Spiffs 2026'],
    ['Spiffs 2025', 'Spiffs'],
    ['Spiffs', 'Spiffs 2026'],
    ['2025 Spiffs', '2026 Spiffs'],
  ] as const) {
    for (const tabs of [
      { [old]: people('1111'), [now]: people('2222') },
      { [now]: people('2222'), [old]: people('1111') },
    ]) {
      // The tab of the next year may be there already.
      const { spiff } = await cardOf({ ...others, ...tabs, 'Spiffs 2027': people('').slice(0, 1) })
      expect([old, now, spiff.ok && spiff.people[0]!.account_number]).toEqual([old, now, '2222'])
    }
  }
})

describe('sums are no calls, whatever their date', () => {
  const at = (date: string) => ({ t: 'n' as const, v: serialOf(date), z: 'm/d/yyyy' })
  test.each<[string, Record<number, Cells[0]>]>([
    ['the year to date', { 16: ['YTD', at('2026-01-23'), null, null, null, null, 20, 7] }],
    ['a total through the last call', { 16: ['Total thru', at('2026-01-23'), null, null, null, null, 20, 7] }],
    ['a total of today', { 16: [null, 'Total', null, 10, 9, 26, 20, 7] }],
    [
      'a total among the calls, in a pair of rows of its own',
      {
        16: ['YTD', at('2026-01-23'), null, null, null, null, 20, 7],
        17: [...Array<null>(6), -10, -3],
        18: [null, at('2026-01-30'), null, 1, 30, 26, 9],
      },
    ],
    ['a month', { 16: ['January', at('2026-01-31'), null, null, null, null, 20, 7], 17: [] }],
  ])('%s', async (_, cells) => {
    const later = cells[18] ? ['2026-01-30 9'] : []
    expect(await callsIn(changed(cells))).toEqual({ calls: [...january, ...later], odd: [] })
  })

  test.each(['Monthly total', 'Q1 Total', 'Total sold', 'Total units', 'Yearly Total', 'Jan Ttl', 'Year to date'])(
    '%s, and it is named',
    async label => {
      const tabs = changed({ 16: [label, at('2026-01-23'), null, null, null, null, 20, 7] })
      expect(await callsIn(tabs)).toEqual({ calls: january, odd: [] })
      expect((await cardOf(tabs)).visits).toMatchObject({ aside: [`row 16 (${label})`] })
    },
  )

  test.each(['no total for the back room', 'Pete counted twice for the total'])(
    'and a remark that holds such a word leaves a call what it is: %s',
    async remark => {
      const tabs = changed({ 8: [remark, ...runsheetTabs()['Runsheet']![7]!.slice(1)] })
      expect(await callsIn(tabs)).toEqual({ calls: january, odd: [] })
    },
  )

  test('and stay as they are', async () => {
    const tabs = changed({
      16: [
        'YTD',
        { t: 'n', f: 'MAX(B8:B15)', v: serialOf('2026-01-23'), z: 'm/d/yyyy' },
        null,
        null,
        null,
        null,
        { t: 'n', f: 'G8+G10+G12+G14', v: 20 },
        { t: 'n', f: 'H8+H10+H12+H14', v: 7 },
      ],
    })
    const { lines } = await write(tabs, [visit('2026-10-09')])
    expect(lines[1]).toBe('adding 1: 2026-10-09 -> row 18')
  })
})

test('the calls of all its years are read, and none is written onto the tab of an old year', async () => {
  const [tabs, old] = [
    runsheetTabs(),
    runsheetTabs({ calls: [{ date: '2025-12-05', counted: { 5068: 2 } }] })['Runsheet']!,
  ]
  const both = { ...tabs, Runsheet: old, 'Runsheet 2026': tabs['Runsheet']! }
  expect(await callsIn(both)).toEqual({ calls: ['2025-12-05 2', ...january], odd: [] })
  expect(await write(both, [visit('2026-10-09')])).toMatchObject({ ok: false, bytes: null, adds: 0 })
  for (const spare of ['Runsheet 2025', 'Runsheet 2027', 'Runsheet OLD', 'Runsheet Summary 2026'])
    expect(await write({ ...tabs, [spare]: old }, [visit('2026-10-09')])).toMatchObject({ ok: true, adds: 1 })
  for (const more of ['Runsheet (2)', 'Runsheet 2', 'Runsheet Jul-Dec']) {
    expect(await callsIn({ ...tabs, [more]: old })).toEqual({ calls: ['2025-12-05 2', ...january], odd: [] })
    expect(await write({ ...tabs, [more]: old }, [visit('2026-10-09')])).toMatchObject({ ok: false, adds: 0 })
  }
  // A workbook may have no tab that is called just "Runsheet".
  const { Runsheet: now, ...others } = tabs
  const halves = { 'Runsheet Jan-Jun': old, '2026 Runsheet Jul-Dec': now! }
  expect(await callsIn({ ...others, ...halves })).toEqual({ calls: ['2025-12-05 2', ...january], odd: [] })
  // Another counter of the same store, which was mostly called on the same days. Its tab isn't taken for a copy.
  const { Runsheet: lane } = runsheetTabs({
    calls: mainStreet.calls.with(1, { date: '2026-01-08', counted: { 5068: 9 } }),
  })
  const unread = ['cont.', 'Quick Lane'].map(more => `tab “Runsheet ${more}” with 1 call (call it “Runsheet 2”)`)
  const further = { 'Runsheet cont.': old, 'Runsheet plan': now!, 'Runsheet Quick Lane': lane! }
  expect((await cardOf({ ...tabs, ...further })).visits).toMatchObject({ unread })
})

describe('of two tabs with the same calls', () => {
  const gridOf = (days: string) =>
    runsheetTabs({
      calls: days.split(' ').map(day => {
        const [date, count = 4] = day.split(':')
        return { date: `2026-${date}`, counted: { 5068: Number(count) } }
      }),
    })['Runsheet']!
  const june = '06-05 06-12 06-19 06-26'
  const readFrom = async (tabs: Record<string, Cells>) => {
    const { Runsheet: _, ...others } = runsheetTabs()
    const { visits } = await cardOf({ ...others, ...tabs })
    const read = visits.ok ? visits.visits : []
    const days = read.map(({ visit_date, lines: [line] }) => [visit_date.slice(5), line!.counted].join(':'))
    return [days.join(' ').replaceAll(':4', ''), visits.ok && visits.tabs]
  }

  test.each<[what: string, name: string, copy: string, now: string, calls: string, notes: string[]]>([
    ['a copy adds nothing', 'Copy of Runsheet', june, `${june} 07-03`, `${june} 07-03`, []],
    [
      'a count that was put right stands',
      'Runsheet (2)',
      '06-05 06-12 06-19',
      '06-05 06-12:9 06-19',
      '06-05 06-12:9 06-19',
      ['left out other figures on the tab “Runsheet (2)” for 06/12/2026'],
    ],
    [
      'so does a date',
      'Runsheet OLD',
      june,
      '06-05 06-11 06-19 06-25',
      '06-05 06-11 06-19 06-25',
      ['left out other figures on the tab “Runsheet OLD” for 06/12/2026, 06/26/2026'],
    ],
    [
      'a call that was taken off stays off',
      'Runsheet (2)',
      june,
      '06-05 06-19 06-26',
      '06-05 06-19 06-26',
      ['left out other figures on the tab “Runsheet (2)” for 06/12/2026'],
    ],
    [
      'the one that goes on is right',
      'Runsheet (2)',
      '06-05 06-12:9 06-19 07-03',
      '06-05 06-12 06-19',
      '06-05 06-12:9 06-19 07-03',
      ['left out other figures on the tab “Runsheet” for 06/12/2026'],
    ],
    [
      'those that were taken off to make room are read',
      'Runsheet Jan-Jun',
      june,
      '06-26 07-03 07-10',
      `${june} 07-03 07-10`,
      ['3 calls from the tab “Runsheet Jan-Jun”'],
    ],
    [
      'so are they where the first and the last one were kept, and the last one put right',
      'Runsheet OLD',
      june,
      '06-05 06-25 07-03',
      '06-05 06-12 06-19 06-25 07-03',
      ['2 calls from the tab “Runsheet OLD”', 'left out other figures on the tab “Runsheet OLD” for 06/26/2026'],
    ],
    [
      'a call that went onto the old one by mistake is read',
      'Runsheet (2)',
      `${june} 07-03 07-17`,
      `${june} 07-10`,
      `${june} 07-03 07-10 07-17`,
      ['1 call from the tab “Runsheet”'],
    ],
  ])('%s', async (_, name, copy, now, calls, notes) => {
    const [one, other] = [{ [name]: gridOf(copy) }, { Runsheet: gridOf(now) }]
    for (const both of [
      { ...one, ...other },
      { ...other, ...one },
    ]) {
      expect(await readFrom(both)).toEqual([calls, notes])
    }
  })

  test.each([
    ['06-12 06-26', '06-05 06-19 07-03', `${june} 07-03`, ['3 calls from the tab “Runsheet 2”']],
    [
      june,
      '06-05:9 06-11:8 06-19:7 06-26:6 07-03:5',
      '06-05 06-11:8 06-12 06-19 06-26 07-03:5',
      [
        '2 calls from the tab “Runsheet 2”',
        'left out other figures on the tab “Runsheet 2” for 06/05/2026, 06/19/2026, 06/26/2026',
      ],
    ],
  ])('those of another counter are read, too: %s, %s', async (one, other, calls, notes) => {
    expect(await readFrom({ Runsheet: gridOf(one), 'Runsheet 2': gridOf(other) })).toEqual([calls, notes])
  })
})

test('a card that was copied for another store is left alone', async () => {
  const copied = runsheetTabs({ name: 'Alder Ford' })
  const onFile: OnFile = {
    accounts: accts.map(each => ({ ...each, territory_id: 'north', distributor_id: 'd', archived_at: null })) as never,
    settings: new Map(),
    lists: [],
    isWithheld: () => false,
    territory: 'north',
    bringsOnlyCalls: () => false,
  }
  for (const [file, isTaken] of [
    ['Alder Ford 2026.xlsx', true],
    ['Any name.xlsx', true],
    [file2026, false],
    ['Main Street Motors 2026 (1).xlsx', false],
    ['Copy of Main Street Motors.xlsx', false],
  ] as const) {
    const row = reviewCard(await cardOf(copied, file), file, onFile)
    expect([file, isImportable(row)]).toEqual([file, isTaken])
    for (const noOf of [
      new Map(),
      new Map([
        ['alder', '412'],
        ['main', '77'],
      ]),
    ]) {
      const { adds, lines } = await write(copied, [visit('2026-10-09', 'alder')], { noOf }, file)
      expect([file, adds, lines]).toEqual([file, isTaken ? 1 : 0, expect.anything()])
    }
  }
})

test('an old workbook without a name is called after its file', async () => {
  expect((await cardOf(runsheetTabs(), 'Main Street Motors 2026.xls')).name).toBe('Main Street Motors')
})

test('where some dates can only have their day first, none is taken for the other way round', async () => {
  const dated = (...dates: Cells[0]) =>
    changed(
      Object.fromEntries(
        dates.map((date, i) => [
          8 + 2 * i,
          [null, null, null, date!, null, null, ...runsheetTabs()['Runsheet']![7 + 2 * i]!.slice(6)],
        ]),
      ),
    )
  const spelled = ['23/1/2026', '6/2/2026', 'Feb 13, 2026', '2026-03-06'] as const
  expect(await callsIn(dated(...spelled))).toMatchObject({ odd: ['row 8 (23/1/2026)', 'row 10 (6/2/2026)'] })
  const june = { t: 'n' as const, v: serialOf('2026-06-02'), z: 'm/d/yyyy' }
  expect(await callsIn(dated('23/1/2026', '6/2/2026', '13/2/2026', '6/3/2026'))).toMatch(
    /4 rows with an impossible date/,
  )
  expect(await callsIn(dated('23/1/2026', june, '13/2/2026', '6/3/2026'))).toMatch(/4 rows with an impossible date/)
  expect(await callsIn(dated('1/23/2026', '2/6/2026', '2/13/2026', '3/6/2026'))).toMatchObject({ odd: [] })
  // One date with day and month the wrong way round doesn't change how the others are read.
  expect(await callsIn(dated('1/23/2026', '2/6/2026', '13/2/2026', '3/6/2026'))).toMatchObject({
    calls: [expect.stringContaining('2026-01-23'), expect.stringContaining('2026-02-06'), expect.anything()],
    odd: ['row 12 (13/2/2026)'],
  })
})

describe('of several workbooks of one store', () => {
  const onFile: OnFile = {
    accounts: [],
    settings: new Map(),
    lists: [],
    isWithheld: () => false,
    territory: 'north',
    bringsOnlyCalls: () => false,
  }
  const cards = async (...files: [file: string, given?: Partial<BookData>, reader?: typeof read][]) => {
    const rows = await Promise.all(
      files.map(async ([file, given, reader]) =>
        reviewCard(await cardOf(runsheetTabs(given), file, reader), file, onFile),
      ),
    )
    return rows.map(skipIfCopy)
  }

  test('the newest says how it stands, the others bring their calls', async () => {
    const [file2025, file2024] = ['Main Street Motors 2025.xlsx', 'Main Street Motors 2024.xlsx']
    const rows = (await cards([file2025, callsOf(2025)], [file2026], [file2024, callsOf(2024)])).filter(isImportable)
    expect(rows.map(row => newerOf(row, rows)?.file)).toEqual([file2026, undefined, file2026])
    rows[1]!.use = false
    expect(rows.map(row => newerOf(row, rows)?.file)).toEqual([undefined, undefined, file2025])
    // The workbook of another store isn't taken for a newer one of this store.
    const rooftops = (
      await cards([file2026], ['Main Street Motors 2025.xlsx', { account_no: '460', ...callsOf(2025) }])
    ).filter(isImportable)
    expect(newerOf(rooftops[1]!, rooftops)).toBeUndefined()
  })

  test.each([
    ['Main Street Motors 2025 (1).xlsx', file2026],
    ['Main Street Motors OLD.xlsx', 'Copy of Main Street Motors.xlsx'],
    ['Main Street Motors - Copy (2).xlsx', 'Main Street Motors final.xlsx'],
    ['Main Street Motors.xlsx', 'Main Street Motors 2026 (12).xlsx'],
    // Both files have the same name, because each lay in the folder of its year.
    ['Main Street Motors.xlsx', 'Main Street Motors.xlsx'],
  ])('their calls tell which one that is: %s, %s', async (old, now) => {
    const dropOn = (today: string): [string, Partial<BookData>, typeof read][] => [
      [old, callsOf(2025), readOn(today)],
      [now, callsOf(2026), readOn(today)],
    ]
    const [october, january] = ['2026-10-09', '2027-01-08'].map(dropOn)
    for (const files of [october!, october!.toReversed(), january!, january!.toReversed()]) {
      const rows = (await cards(...files)).filter(isImportable)
      expect(rows.map(({ name }) => name)).toEqual(['Main Street Motors', 'Main Street Motors'])
      const newest = rows[files.findIndex(([, given]) => given.calls![0]!.date > '2026')]
      expect(rows.map(row => newerOf(row, rows))).toEqual(rows.map(row => (row === newest ? undefined : newest)))
    }
  })

  test.each(['2026-12-20', '2027-01-08'])('nor is one newer because nobody can read its calls, on %s', async today => {
    const [old, now] = [runsheetTabs(callsOf(2025)), runsheetTabs(callsOf(2026))]
    const { Runsheet: grid, 'Spiffs 2026': people, ...others } = old
    const spelled = ({ Runsheet: rows, ...rest }: typeof old) => ({
      ...rest,
      Runsheet: rows!.map((row, i) => (i === 6 ? row.map((cell, column) => (column < 6 ? cell : 'X')) : row)),
    })
    for (const [what, ...both] of [
      ['it has none', { ...old, Runsheet: runsheetTabs({ calls: [] })['Runsheet']! }, now],
      ['its tab is called otherwise', { ...others, Spiffs: people!, Calls: grid! }, now],
      ['its parts are spelled otherwise', spelled(old), now],
      ['those of the newer one are', old, spelled(now)],
    ] as const) {
      const file = 'Main Street Motors.xlsx'
      const rows = await Promise.all(
        both.map(async tabs => reviewCard(await cardOf(tabs, file, readOn(today)), file, onFile)),
      )
      expect([what, ...rows.map(row => isImportable(row) && newerOf(row, rows))]).toEqual([what, rows[1], undefined])
    }
  })

  test('one that was copied for another store is left alone, and another rooftop is not', async () => {
    const name = 'Alder Ford'
    const rows = await cards(
      [file2026, { name }],
      ['Alder Ford 2026.xlsx', { name }],
      ['Alder Ford West 2026.xlsx', { name, account_no: '460' }],
      ['Main Street Motors 2025.xlsx', { name, ...callsOf(2025) }],
    )
    expect(rows.map(isImportable)).toEqual([false, true, true, true])
    const { 'Spiffs 2026': _, ...blank } = runsheetTabs({ name, calls: [] })
    const copied = reviewCard(await cardOf(blank, 'Birch Auto.xlsx'), 'Birch Auto.xlsx', onFile)
    expect([...rows, copied].map(skipIfCopy).at(-1)).toMatchObject({
      skip: expect.stringMatching(/^that is Alder Ford 2026.xlsx/),
    })
  })

  test('a zip code over the grid is no year', async () => {
    const { 'Spiffs 2026': _, Runsheet: grid, ...others } = runsheetTabs({ calls: [] })
    const { age } = await cardOf(
      { ...others, Runsheet: grid!.with(1, [null, 'Cincinnati, OH', null, 45_202]) },
      'Any.xlsx',
    )
    expect(age.year).toBe(0)
  })
})

test('people whose money would go elsewhere are named', () => {
  const person = (id: string, name: string, account_number: string) => ({
    ...newPerson('advisor'),
    id,
    name,
    account_number,
  })
  const before = [person('a', 'Amy', '4417 2039'), person('b', 'Bo', '5555'), person('c', 'Cy', '')]
  const after = [person('a', 'Amy', '44172039'), person('b', 'Bo', '6666'), person('c', 'Cy', '7777')]
  const moved = accountChanges(before, after)
  expect(accountChangeWords(moved)).toBe('1 payout account: Bo (••••5555 → ••••6666)')
  expect(withPayoutAccounts(after, moved, 'was').map(each => each.account_number)).toEqual(['44172039', '5555', '7777'])
  const typed = after.map(each => ({ ...each, account_number: '8888' }))
  expect(withPayoutAccounts(typed, moved, 'was')).toEqual(typed)
})

test('a price list may be spread over two tabs, and a price of 0 is none', () => {
  const head = ['Part Number', 'Price']
  const sheets = [
    { name: 'West', rows: [head, ['A1', 5], ['A2', 0]] },
    { name: 'West ', rows: [head, ['A3', 7], ['A1', 9], ['Total', 21], ['Average price', 7]] },
  ]
  const tabs = tabsOf(sheets, new Set(), ['West'], 2026)
  const { lists, notes } = readTabs(tabs, { withPricing: true, priceFrom: '2026-10-09', catalogue: [] })
  expect(tabs.map(({ n }) => n)).toEqual([2, 1])
  expect([...lists.get('West')!].map(([part, { price }]) => [part, price])).toEqual([
    ['A1', 5],
    ['A2', undefined],
    ['A3', 7],
  ])
  expect(notes).toMatchObject({ unread: ['West row 3: a price of 0'], dupes: 1 })
})
