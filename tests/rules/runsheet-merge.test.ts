import { expect, test, vi } from 'vitest'
import { mergeShelf } from '../../public/accounts/runsheet/shelf.ts'
import { callsOnFile, intoRequests, joinSameCalls, missingLines } from '../../public/accounts/runsheet/visits.ts'
import type { CardLine } from '../../public/workbook-reader/runsheet/shelf.ts'
import type { CardVisit } from '../../public/workbook-reader/runsheet/visits.ts'

vi.hoisted(() => {
  vi.stubGlobal('location', new URL('http://localhost/'))
  vi.stubGlobal('addEventListener', () => {})
})
vi.mock('../../public/page/client.ts', () => ({ client: null }))

const line = (part_no: string, values: object = {}) => ({ id: part_no, part_no, source: 'card', ...values })
const listed = (part_no: string, values: Partial<CardLine> = {}): CardLine => ({
  part_no,
  in_revenue: true,
  par: 1,
  size_gallons: null,
  retail_price: null,
  qts_per_service: null,
  service_label: null,
  sort: 0,
  ...values,
})

test('a workbook says what a shelf carries, and people what they have set on it since', () => {
  const merged = mergeShelf(
    [
      line('A1', { sort: 4, par: 12, markup: 0.5, advisor_incentive: 3, tech_incentive: 2, service_label: 'Old' }),
      line('B1', { sort: 1, par: 7, source: 'manual', advisor_incentive: 9 }),
      line('C1', { sort: 2, source: 'visit' }),
      line('D1', { sort: 3, source: 'manual' }),
    ],
    [
      listed('X1', { par: 5 }),
      listed('a1', { par: 6, markup: 0.9, advisor_incentive: 0, tech_incentive: null, service_label: 'New' }),
      listed('b1', { par: 6, advisor_incentive: 1 }),
      listed('x1', { par: 8 }),
    ],
  )
  expect(merged).toMatchObject([
    { id: 'B1', par: 7, advisor_incentive: 9, sort: 0 },
    { id: 'D1', sort: 1 },
    { id: 'A1', part_no: 'A1', par: 12, markup: 0.5, advisor_incentive: 0, tech_incentive: 2, service_label: 'New' },
    { part_no: 'X1', par: 5, sort: 3 },
  ])
  expect([merged.length, merged[3]!.id]).toEqual([4, undefined])
})

test('nothing leaves a shelf for a card on which a part number can’t be read: it may be that one', () => {
  const shelf = [line('A1'), line('5-12')]
  const parts = (isCut: boolean) => mergeShelf(shelf, [listed('A1')], isCut).map(({ part_no }) => part_no)
  expect([parts(false), parts(true)]).toEqual([['A1'], ['A1', '5-12']])
})

test('rows of one date and week are one call, and of two weeks two', () => {
  const visit = (week_ending: string, part_no: string, counted: number | null): CardVisit => ({
    visit_date: '2026-01-02',
    week_ending,
    lines: [{ part_no, par_at_visit: 10, counted, ordered: null, suggested: null, sort: 0 }],
    items: 0,
  })
  const rows = [visit('a', '0050', 5), visit('b', '50', 1), visit('a', '50', 3), visit('a', '60', null)]
  expect(joinSameCalls(rows)).toMatchObject([
    {
      week_ending: 'a',
      lines: [
        { part_no: '0050', counted: 8, suggested: 2 },
        { part_no: '60', sort: 1 },
      ],
    },
    { week_ending: 'b', lines: [{ counted: 1 }] },
  ])
})

test('a call without its week is the same as one with, and of two on a day each is its own', () => {
  const on = (...weeks: (string | null)[]) => weeks.map(week_ending => ({ visit_date: '2026-01-02', week_ending }))
  const found = (calls: (string | null)[], onFile: (string | null)[]) =>
    [...callsOnFile(on(...calls), on(...onFile)).values()].map(same => same.map(({ week_ending }) => week_ending))
  expect(found(['a'], [null])).toEqual([[null]])
  expect(found([null], ['a'])).toEqual([['a']])
  expect(found(['b', null], [null])).toEqual([[], [null]])
  expect(found(['a', 'b'], [null])).toEqual([[null], []])
  expect(found([null, 'b'], ['a', 'b'])).toEqual([['a'], ['b']])
})

test('no request ends within a call', () => {
  const calls = [300, 90, 20, 500, 1].map((length, call) => Array<number>(length).fill(call))
  expect(intoRequests(calls).map(request => [...new Set(request)])).toEqual([[0, 1], [2], [3], [4]])
})

test('a call of an earlier import gets what could not be read then, and keeps what it has', () => {
  const figures = (part_no: string, counted: number | null, ordered: number | null) =>
    ({ part_no, counted, ordered, par_at_visit: 10, suggested: null, sort: 0 }) as const
  const there = [figures('5068', null, 6), figures('5070', 1, 3)]
  expect(missingLines(there, [figures('5068', 12, 5), figures('5070', 2, null), figures('5072', 3, 1)])).toMatchObject([
    { part_no: '5068', counted: 12, ordered: 6 },
    { part_no: '5072', counted: 3, ordered: 1 },
  ])
})
