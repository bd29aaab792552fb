// Runsheets that people have changed by hand: the import and the write-back find the same calls on them.
import { expect, test } from 'vitest'
import { openWorkbook } from '../../public/session/index.ts'
import { fileReader } from '../../public/workbook-reader/file.ts'
import { RN_WRITEBACK, type Visit } from '../../public/writeback-engine/index.ts'
import { mainStreet, runsheetTabs, serialOf, type BookCall, type BookData } from '../pages/runsheet-book.ts'
import { withColumn, withRows, workbook, type Cells } from '../pages/workbook.ts'

type Value = Cells[0][0]

const read = fileReader({ products: [], weekEndsOn: 5, today: '2026-10-09' })

async function calls(bytes: Uint8Array<ArrayBuffer>) {
  const { cards } = await read(new File([bytes], 'Main Street Motors 2026.xlsx'), () => {})
  const { visits } = cards[0]!
  if (!visits.ok) throw new Error(visits.why)
  return {
    calls: visits.visits.map(({ visit_date, week_ending, lines }) =>
      [visit_date, week_ending, ...lines.map(line => `${line.part_no} ${line.counted}/${line.ordered}`).sort()].join(),
    ),
    odd: visits.odd,
  }
}

const visit = (date: string, week = date): Visit => ({
  id: date,
  account_id: 'main',
  visit_date: date,
  week_ending: week,
  lines: [
    { part_no: '5068', counted: 5, ordered: 7 },
    { part_no: '5070', counted: 1, ordered: 2 },
  ],
})

const write = (bytes: Uint8Array<ArrayBuffer>, visits: Visit[], file = 'Main Street Motors 2026.xlsx') =>
  RN_WRITEBACK.writeCard(each => openWorkbook(new Blob([each]), { cellFormula: true, sheetStubs: true }), bytes, file, {
    accts: [{ id: 'main', name: 'Main Street Motors' }],
    noOf: new Map(),
    near: 6,
    visits,
  })

const sheet = (change: (rows: Cells) => Cells, given?: Partial<BookData>) => {
  const tabs = runsheetTabs(given)
  return new Uint8Array(workbook({ ...tabs, Runsheet: change(tabs['Runsheet']!) }))
}

const note = [null, null, 'Closed for inventory']
const wide = [...Array<null>(6), 'Closed for inventory']
const unlabelled = (rows: Cells) => rows.with(6, [...Array<null>(6), ...rows[6]!.slice(6)])
const swapped = (rows: Cells, one: number, other: number) =>
  rows.map(row => (row.length <= other ? row : row.with(one, row[other]!).with(other, row[one]!)))

const onPlain = [
  '2026-01-02,2026-01-02,5068 4/6,5070 1/3',
  '2026-01-09,2026-01-09,5068 6/4,5070 4/0',
  '2026-01-16,2026-01-16,5068 3/5,5070 2/2',
  '2026-01-23,2026-01-23,5068 7/3',
]

test.each<[string, (rows: Cells) => Cells]>([
  ['a note between two calls', rows => withRows(rows, 10, note)],
  ['a note under the parts, and a blank row', rows => withRows(withRows(rows, 14, []), 10, wide)],
  ['a note between the two rows of a call', rows => withRows(rows, 11, note)],
  ['blank rows between the two rows of the first and the last call', rows => withRows(withRows(rows, 15, []), 9, [])],
  ['notes above the headings and below the last call', rows => withRows(withRows(rows, 16, note), 3, note, [])],
  ['headings that are repeated', rows => withRows(rows, 12, rows[5]!, rows[6]!)],
  ['a sum between two calls', rows => withRows(rows, 12, [null, 'Total', null, null, null, null, 10, 5])],
  ['a column more before the dates', rows => withColumn(rows, 3)],
  ['a column more before the dates, and no headings over them', rows => withColumn(unlabelled(rows), 3)],
  ['a column more before the parts', rows => withColumn(unlabelled(rows), 7)],
  ['the week behind its neighbour, and the day before the month', rows => swapped(swapped(rows, 1, 2), 3, 4)],
  ['its parts in another order', rows => swapped(rows, 6, 7)],
  [
    'its weeks reckoned by formulas, far ahead',
    rows =>
      rows.map((row, i) =>
        i > 8 && i < 40 && i % 2
          ? row.with(1, { t: 'n', f: `B${i - 1}+7`, v: serialOf('2026-01-02') + 3.5 * (i - 7) })
          : row,
      ),
  ],
])(
  '%s: its calls are read, and new ones stand below them',
  async (_, change) => {
    const card = sheet(change)
    expect(await calls(card)).toEqual({ calls: onPlain, odd: [] })
    const visits = [visit('2026-01-09'), visit('2026-02-06'), visit('2026-02-20', '2026-02-27')]
    const { bytes, adds } = await write(card, visits)
    expect(adds).toBe(2)
    expect(await calls(bytes!)).toEqual({
      calls: [...onPlain, '2026-02-06,2026-02-06,5068 5/7,5070 1/2', '2026-02-20,2026-02-27,5068 5/7,5070 1/2'],
      odd: [],
    })
    expect(await write(bytes!, visits)).toMatchObject({ ok: true, bytes: null })
  },
  20_000,
)

const shown = (date: string, z = 'm/d/yy', time = 0): Value => ({ t: 'n', v: serialOf(date) + time, z })

/** A card on which the date of the second call is written in another way. The call was on January 7, in the week ending on the 9th. */
const dated = (month: Value, day: Value = null, year: Value = null, week: Value = shown('2026-01-09')) =>
  sheet(rows => rows.with(9, [null, week, null, month, day, year, ...rows[9]!.slice(6)]))

test.each<[Value, Value?, Value?]>([
  ['January', 7, 26],
  ['jan.', '7th', "'26"],
  [1, 7, 2026],
  [1, 7, shown('2026-01-01', 'yyyy')],
  [1, 7, 'this year'],
  [1, 7],
  // The old year, as people write it every January.
  [1, 7, 25],
  [shown('2026-01-01', 'mmm'), 7, 26],
  [{ t: 'n', f: 'MONTH(B10)', v: 1 }, 7, 26],
  [shown('2026-01-07')],
  [shown('2026-01-07', 'm/d/yy h:mm', 0.8)],
  ['1/7/26'],
  ['2026-01-07 16:30'],
  ['Jan 7, 2026'],
])('a call of %j %j %j keeps its own day', async (...date) => {
  const card = dated(...date)
  const [, second] = (await calls(card)).calls
  expect(second).toBe('2026-01-07,2026-01-09,5068 6/4,5070 4/0')
  const { lines } = await write(card, [visit('2026-01-07', '2026-01-09')])
  expect(lines).toContain('already on the card: 2026-01-07')
})

test('a call whose date nobody can read is named, and none that it may be is written beside it', async () => {
  for (const [card, words] of [
    [dated('n/a', 7, 26), 'n/a 7 26 under week ending 01/09/2026'],
    [dated('1/7', 7, 26), '1/7 7 26 under week ending 01/09/2026'],
    [dated(13, 7, 26), '13 7 26 under week ending 01/09/2026'],
    [dated(null, null, null, null), 'no date'],
  ] as const) {
    expect(await calls(card)).toEqual({ calls: onPlain.toSpliced(1, 1), odd: [`row 10 (${words})`] })
    const { held, adds, lines } = await write(card, [visit('2026-01-09'), visit('2026-02-06')])
    expect([held, adds]).toEqual([1, 1])
    expect(lines[1]).toContain("app 2026-01-09 beside card row 10, whose date can't be read")
  }
})

test('sums are nobody’s fills', async () => {
  // The row for what the last call filled is blank, and the sums below must not be taken for it.
  const sums: Cells = [
    [],
    [null, 'Total', null, null, null, null, 20, 8],
    [],
    [null, 'Average', null, null, null, null, 5, 2],
  ]
  const card = sheet(rows => [...rows.slice(0, 14), ...sums])
  expect(await calls(card)).toEqual({ calls: onPlain.with(3, '2026-01-23,2026-01-23,5068 7/null'), odd: [] })
})

test('a last call without its date may be any that came later', async () => {
  const card = sheet(rows => rows.with(13, [...Array<null>(6), ...rows[13]!.slice(6)]))
  expect(await calls(card)).toEqual({ calls: onPlain.slice(0, 3), odd: ['row 14 (no date)'] })
  expect(await write(card, [visit('2026-01-23')])).toMatchObject({ held: 1, adds: 0 })
})

test.each<[string, Value, Value?, Value?]>([
  ['13/45/26', '13/45/26'],
  ['13 45 26', 13, 45, 26],
  ['Jan the 23rd 26', 'Jan', 'the 23rd', 26],
])('a last call dated %s is named, and no sum', async (words, month, day = null, year = null) => {
  const card = sheet(rows => rows.with(13, [null, null, null, month, day, year, ...rows[13]!.slice(6)]))
  expect(await calls(card)).toEqual({ calls: onPlain.slice(0, 3), odd: [`row 14 (${words})`] })
})

test('a call without its row of fills is one all the same', async () => {
  const card = sheet(rows => rows.toSpliced(10, 1))
  expect((await calls(card)).calls).toEqual(onPlain.with(1, '2026-01-09,2026-01-09,5068 6/null,5070 4/null'))
  const { lines } = await write(card, [{ ...visit('2026-01-23'), lines: [] }, visit('2026-01-09')])
  expect(lines.slice(1)).toEqual(['already on the card: 2026-01-09, 2026-01-23', 'nothing to add'])
})

test('around New Year each call goes onto the card of its year', async () => {
  const unclear = 'could not tell which year it is for: put the year into its name -- left alone'
  const visits = ['2025-12-19', '2025-12-30', '2026-02-06'].map(date => visit(date))
  const [december, february] = [['2025-12-19', '2025-12-30'], ['2026-02-06']]
  const began = (date: string): BookCall[] => [{ date, counted: { 5068: 1 } }, ...mainStreet.calls]
  for (const [file, given, gets] of [
    ['Main Street Motors 2025.xlsx', [], december],
    ['Main Street Motors 2026.xlsx', [], february],
    ['Main Street Motors 2026.xlsx', mainStreet.calls, february],
    ['Main Street Motors.xlsx', mainStreet.calls, february],
    ['2040 Main Street.xlsx', mainStreet.calls, february],
    // This card's first week began in the old year.
    ['Main Street Motors.xlsx', began('2025-12-29'), february],
    // This card goes on from year to year.
    ['Main Street Motors.xlsx', began('2025-11-07'), [...december, ...february]],
    ['Main Street Motors.xlsx', [], []],
  ] as const) {
    const { bytes, lines } = await write(
      sheet(rows => rows, { name: 'Main Street Motors', calls: [...given] }),
      visits,
      file,
    )
    const written = bytes ? (await calls(bytes)).calls.map(call => call.slice(0, 10)) : []
    expect([file, visits.map(({ id }) => id).filter(id => written.includes(id))]).toEqual([file, gets])
    if (!gets.length) expect(lines).toEqual([unclear])
  }
  // A card without calls doesn't tell its year, so it waits for the first call of this year.
  const lastYear = visit(`${new Date().getFullYear() - 1}-12-30`)
  const { lines } = await write(
    sheet(rows => rows, { calls: [] }),
    [lastYear],
    'Main Street Motors.xlsx',
  )
  expect(lines).toEqual([unclear])
})

test('a card on which nobody can tell what stands where is left alone', async () => {
  const bare = (rows: Cells) => withColumn(unlabelled(rows), 3)
  const others = (rows: Cells) => rows.with(6, [...rows[6]!.slice(0, 6), 'Oil', 'Coolant'])
  for (const change of [bare, others]) {
    const { lines, ok, bytes } = await write(sheet(change, { calls: [] }), [visit('2026-02-06')])
    expect([lines, ok, bytes]).toEqual([
      ["could not tell where its parts and its calls' dates are -- left alone"],
      false,
      null,
    ])
  }
})
