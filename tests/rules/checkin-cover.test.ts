import { describe, expect, test } from 'vitest'
import { hasTyped, mergedReceipts, wordsOf } from '../../public/checkin/cover/receipts.ts'
import { paidAndOwed } from '../../public/checkin/cover/split.ts'
import type { PeriodReading } from '../../public/checkin/period/reading.ts'
import type { Misc } from '../../public/checkin/state.ts'

describe('how what was sold was paid for', () => {
  /** Completed documents by their lines' amounts, and payments by the document that they name. */
  const split = (
    docs: Record<string, number[]>,
    paid: [document: string | null, amount: number, more?: object][],
    earlier: object[] = [],
  ) =>
    paidAndOwed({
      earlier,
      allInv: [{ id: 'void', status: 'void' }],
      done: Object.keys(docs).map(id => ({ id })),
      lines: Object.entries(docs).flatMap(([invoice_id, amounts]) => amounts.map(amount => ({ invoice_id, amount }))),
      pays: paid.map(([invoice_id, amount, more]) => ({ invoice_id, amount, ...more })),
    } as unknown as PeriodReading)
  const nothing = { roas: 0, before: 0, beyond: 0, elsewhere: { amount: 0, docs: 0, why: [] } }

  test.each([
    [
      'in part',
      split({ a: [500, 300] }, [
        ['a', 100],
        ['a', 200],
      ]),
      { cash: 300, charge: 500, total: 800 },
    ],
    ['too much', split({ a: [50], b: [20] }, [['a', 60]]), { cash: 50, charge: 20, total: 70, beyond: 10 }],
    [
      'before it came off',
      split({ a: [-45] }, [], [{ invoice_id: 'a', amount: 45 }]),
      { cash: 0, charge: -45, total: -45 },
    ],
    [
      'with what came in with an earlier week',
      split(
        { a: [45], b: [30] },
        [['a', 5]],
        [
          { invoice_id: 'a', amount: 40 },
          { invoice_id: 'b', amount: 50 },
        ],
      ),
      { cash: 75, charge: 0, total: 75, before: 70, beyond: 20 },
    ],
    ['to the cent', split({ a: [0.1, 0.2] }, [['a', 0.3]]), { cash: 0.3, charge: 0, total: 0.3 }],
    ['credit memo', split({ a: [100], memo: [-30.5] }, [['a', 100]]), { cash: 100, charge: -30.5, total: 69.5 }],
    [
      'money on account',
      split({ a: [5] }, [
        [null, 25],
        [null, 5.5],
      ]),
      { cash: 0, charge: 5, total: 5, roas: 30.5 },
    ],
    [
      'documents that do not count here',
      split({}, [
        ['x', 10],
        ['x', 5],
        ['y', 1, { docGone: true }],
        ['z', 1, { docNo: 'N-1' }],
        ['void', 2],
      ]),
      {
        cash: 0,
        charge: 0,
        total: 0,
        elsewhere: {
          amount: 19,
          docs: 4,
          why: ['not signed and submitted yet', 'deleted', 'of another period', 'void'],
        },
      },
    ],
  ])('%s', (_, found, expected) => expect(found).toEqual({ ...nothing, ...expected }))
})

describe('receipts that are read again while somebody types', () => {
  const line = (id: string, description: string, amount: number | null = 1): Misc => ({ id, description, amount })
  const was = [line('a', 'tape'), line('b', 'glue'), line('c', 'gone elsewhere')]
  const known = new Map(was.map(one => [one.id, wordsOf(one)]))

  test('what was typed or taken off here stays so, and the rest is as it is on file', () => {
    const here = [line('a', 'tape', 2), line('c', 'gone elsewhere'), line('new', ''), line('d', 'mine')]
    const stored = [line('a', 'tape, long'), line('b', 'glue'), line('theirs', 'string')]
    expect(mergedReceipts(stored, here, known).map(({ description, amount }) => `${description} ${amount}`)).toEqual([
      'tape, long 2',
      'string 1',
      ' 1',
      'mine 1',
    ])
    expect(mergedReceipts(stored, was, known).map(({ description }) => description)).toEqual([
      'tape, long',
      'glue',
      'string',
    ])
  })

  test.each([
    ['as read', was, false],
    ['a blank line more', [...was, line('new', ' ', null)], false],
    ['a line more', [...was, line('new', '', 0)], true],
    ['one taken off', was.slice(1), true],
    ['one emptied', [line('a', '', null), ...was.slice(1)], true],
  ])('%s: something to lose?', (_, here, expected) => expect(hasTyped(here, known)).toBe(expected))
})
