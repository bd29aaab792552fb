import { expect, test } from 'vitest'
import { catalogueOf } from '../../public/accounts/incentives/report/catalogue.ts'
import { payeesIn } from '../../public/accounts/incentives/report/plan.ts'
import { readReport, splitPeriod, type Tab } from '../../public/accounts/incentives/report/read.ts'
import { evenShares } from '../../public/accounts/incentives/report/shares.ts'
import { warningsOf } from '../../public/accounts/incentives/report/warnings.ts'
import type { Employee, Product } from '../../public/accounts/state.ts'

type Cells = (string | number)[][]

/** Type, code, name, product, quantity, rate, part, money. */
const sold = (type: string, code: string, who: string, name: string, ...[qty, rate, part, paid]: (string | number)[]) =>
  ['1', 'Alder Ford', type, code, who, name, qty, rate, part, '', paid].map(cell => cell ?? '')

const tabs = (rows: Cells, period = '7/1/2026 - 7/31/2026'): Tab[] =>
  [
    {
      name: 'Parameters',
      rows: [
        ['Report Name', 'Commissions'],
        ['Date Range:', period],
      ],
    },
    { name: 'HyperBI ', rows: [['Account'], ...rows] },
  ].map(({ name, rows: some }) => ({ name, rows: some.map(row => row.map(String)) }))

const read = (rows: Cells) => readReport('july.xlsx', tabs(rows))!

test('a report is told line from subtotal, and held against what it says itself', () => {
  const report = read([
    sold('ADV', '7', 'Amy Lee', 'Fuel service', 2, 4, '5068', '$1,008.00'),
    sold('ADV', '7', 'Amy Lee', 'Fuel service', -1, 4, '5068'),
    sold('ADV', '8', '[Unknown]', 'Fuel service', 1.5, 4, '5068', 6),
    ['', '', 'ADV', '7', '', '', 1, '', '', '', 900],
    ['', '', 'ADV', '7', '', '', 1, '', '', '', 1004],
    ['', '', 'ADV', '', '', '', 3, '', '', '', '$1,010.00'],
    sold('PART', 'Part', '', 'Motorcraft oil', 1, 30, 'x', 30),
    ['', '', '', '', '', '', 3, '', '', '', 1010],
    ['', '', 'ADV', '7', 'Amy Lee', 'Not a number', 'n/a'],
  ])
  expect([report.title, report.period_start, report.period_end]).toEqual(['Commissions', '2026-07-01', '2026-07-31'])
  expect(report.lines.map(({ amount }) => amount)).toEqual([1008, -4, 6, 30])
  expect([...report.payees]).toEqual([['ADV|7', 1004]])
  expect(warningsOf(report, 'ALDER  ford')).toEqual([
    "1 cell can't be read, row 10: n/a — their lines are left out. Type them into the grid yourself.",
    "CHECKSUM FAILED — Advisors: read 2.5 services, the file's own subtotal says 3. Do not import this until it is understood.",
    'No TEC rows in this file — that section is left exactly as it is, not cleared.',
    '1 payee has a code but no name (8) — they still earned, and need matching to a person.',
    '1 line is negative — a reversal. Kept.',
  ])
  expect(warningsOf(report, 'Elm Honda').at(-1)).toMatch(/^THIS REPORT IS FOR "Alder Ford" — you are on "Elm Honda"\./)
})

test('a period is two dates', () => {
  const periods = [
    '7/1/2026–7/31/2026',
    'from 12/01/2025 - 1/5/2026',
    '07/01/26 - 07/31/26',
    'July 2026',
    '6/1/2026 - 6/31/2026',
  ].map(splitPeriod)
  expect(periods.map(({ period_start, period_end }) => [period_start, period_end])).toEqual([
    ['2026-07-01', '2026-07-31'],
    ['2025-12-01', '2026-01-05'],
    ['2026-07-01', '2026-07-31'],
    [null, null],
    [null, null],
  ])
})

const product = (part_no: string, oem: string | null = null) => ({ id: part_no, part_no, oem }) as Product

test('a part is found however the dealer writes it, and a maker’s money is told from the ordinary', () => {
  const all = [product('00115'), product('A-12-B', 'Motorcraft'), product('AB-1'), product('A-B1'), product('KX9')]
  const { productOf, brandOf } = catalogueOf(all, part => all.find(({ part_no }) => part_no === part) ?? null)
  const found = (part_no: string, name = '') => [productOf({ part_no, name })?.id, brandOf({ part_no, name })]
  expect(['KX115', '115', 'A*12*B', 'AB1', 'A-B1', 'KX9', ''].map(part => found(part))).toEqual([
    ['00115', null],
    ['00115', null],
    ['A-12-B', 'Ford'],
    // AB-1 and A-B1 both differ from AB1 only in their signs, so neither is taken for it.
    [undefined, null],
    ['A-B1', null],
    ['KX9', null],
    [undefined, null],
  ])
  expect([found('?', 'AC-Delco filter')[1], found('?', 'MOTORCRAFT oil')[1]]).toEqual(['GM', 'Ford'])
})

test('a payee is matched by name, then by what was remembered, and never where two people fit', () => {
  const person = (name: string, ...dms_aliases: string[]) => ({ id: name, name, dms_aliases }) as Employee
  const report = read([
    sold('TEC', '1', 'bo RAY', 'x', 1, 5, 'x'),
    sold('TEC', '20417', '', 'x', 1, 5, 'x'),
    sold('TEC', '3', 'Jo', 'x', 1, 5, 'x'),
    sold('TEC', '4', 'House', 'x', 1, 5, 'x'),
  ])
  const technician = [person('Bo Ray', 'house'), person('Cy Dunn', '20417', 'House'), person('Jo'), person('JO ')]
  const [section] = payeesIn(
    report,
    { advisor: [], technician },
    catalogueOf([], () => null),
  ).sections
  expect(section!.payees.map(payee => [payee.name, payee.person?.name, payee.isRemembered])).toEqual([
    ['bo RAY', 'Bo Ray', false],
    ['20417', 'Cy Dunn', true],
    ['Jo', undefined, false],
    ['House', undefined, false],
  ])
})

test('an even split comes out whole', () => {
  expect([evenShares(100, 3), evenShares(2.3, 2), evenShares(-1, 3), evenShares(0, 2), evenShares(5, 0)]).toEqual([
    [33.34, 33.33, 33.33],
    [1.15, 1.15],
    [-0.32, -0.34, -0.34],
    [0, 0],
    [],
  ])
})
