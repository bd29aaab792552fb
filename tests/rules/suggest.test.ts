/*
 * Checks how an order is proposed: what the shelf lacks, what a store sells between calls, and how
 * many full cases that justifies. `demandOf` turns past counts into a rate, which `oemCases`
 * weighs against the case size and `oemWords` puts into words.
 */
import { describe, expect, test, vi } from 'vitest'

// Imports run before the other statements of a module. `vi.hoisted` goes ahead of them, so
// location and time zone are there when the imported modules load.
vi.hoisted(() => {
  vi.stubGlobal('location', new URL('http://localhost/'))
  // In Denver, the clocks go forward on 3/8.
  process.env.TZ = 'America/Denver'
})

import { missingOnShelf } from '../../public/data/line.ts'
import { defaultOrder, demandOf, oemCases, oemWords, snapToCase, type PastCount } from '../../public/visit/suggest.ts'

const bands = { low: 0.25, high: 0.75 }
/** As `9/1 10 6`: the day, what was counted and what was ordered. */
const past = (...calls: string[]): PastCount[] =>
  calls.map(call => {
    const [day, counted, ordered] = call.split(' ')
    const [month, date] = day!.split('/').map(part => part.padStart(2, '0'))
    // A dash is a call without a count, and a missing third word an order of null. The text `0` is
    // truthy, so it stays a zero.
    return {
      date: `2026-${month}-${date}`,
      counted: counted === '-' ? null : Number(counted),
      ordered: ordered ? Number(ordered) : null,
    }
  })

// 2.3 less 0.8 is slightly under 1.5 in floating point, so the difference has to be rounded to
// come out equal. An overfull shelf lacks a negative amount, but its order stops at 0.
test('an order fills the shelf up in whole pieces, and is never asked for where nothing was counted', () => {
  const both = (par: number | null, counted: number | null) => [
    missingOnShelf(par, counted),
    defaultOrder(par, counted),
  ]
  expect([both(6, 2.5), both(3, 2.5), both(2.3, 0.8), both(4, 4.5), both(4, 4), both(5, null), both(null, 2)]).toEqual([
    [3.5, 4],
    [0.5, 1],
    [1.5, 2],
    [-0.5, 0],
    [0, 0],
    [null, null],
    [null, null],
  ])
})

describe('what a store sells of a part', () => {
  // The first row sells 10 + 6 - 8 = 8 and then 8 + 0 - 5 = 3, which is 11 in four weeks or 5.5 in
  // a cycle of two. A span that comes out negative counts as 0 by itself: 2 to 9 gives 0, 9 to 5
  // gives 4, so 2 a cycle.
  test.each([
    [
      'the earlier count and what was ordered since, less the later count',
      past('9/1 10 6', '9/15 8 0', '9/29 5 0'),
      5.5,
    ],
    ['with orders of calls that counted nothing', past('9/1 10', '9/8 - 4', '9/15 8'), 6],
    ['less what came back', past('9/1 10 6', '9/8 - -2', '9/15 8'), 6],
    ['never less than nothing', past('9/1 2', '9/15 9', '9/29 5'), 2],
    ['over the last four counts', past('8/4 90', '8/18 10', '9/1 8', '9/15 6', '9/29 4'), 2],
    ['not known from one count', past('9/1 10 6'), null],
    ['not known from two on one day', past('9/1 10 6', '9/1 4'), null],
    ['known from one day to the next, though the clocks were changed', past('3/7 10', '3/8 9'), 14],
  ])('is %s', (_, calls, perCycle) => {
    expect(demandOf(calls, 2)?.perCycle ?? null).toBe(perCycle)
  })

  test('is reckoned from call to call: as the store is called on, else as it was', () => {
    const calls = past('9/1 10 6', '9/15 8', '9/29 5')
    expect([4, null].map(weeks => demandOf(calls, weeks)!.perCycle)).toEqual([11, 5.5])
  })
})

// The bands are shares of a case. At 9 of 12 a need of 2 already brings a case, and at 2 of 12
// even a need of 40 brings none. In between, or with unknown sales, the need is rounded to the
// nearest case, so 5 gives 0 and 6 gives 12.
test('cases are proposed to stores that sell them', () => {
  const sells = (perCycle: number) => ({ perCycle, perCall: perCycle })
  const proposed = (perCycle: number | null, need: number, size = 12) =>
    oemCases(need, size, perCycle === null ? null : sells(perCycle), bands)
  expect({
    unknown: [proposed(null, 2, 24), proposed(null, 14, 24)],
    much: [proposed(9, 2), proposed(10, 20)],
    some: [proposed(5.5, 5), proposed(5.5, 6), proposed(3, 20)],
    little: [proposed(2, 2), proposed(2, 40)],
  }).toEqual({ unknown: [0, 24], much: [12, 24], some: [0, 12, 24], little: [0, 0] })
  expect([5.5, 0.04].map(perCall => oemWords(12, sells(perCall)))).toEqual([
    'sells about 5.5 a call — a case of 12 is 2 calls of stock',
    'sells about 0 a call — a case of 12 is more than they move',
  ])
  expect(
    [
      [20, 12],
      [40, 24],
      [1, 24],
      [-3, 12],
      [5, 1],
      [5, null],
    ].map(([qty, size]) => snapToCase(qty!, size!)),
  ).toEqual([24, 48, 24, -3, 5, 5])
})
