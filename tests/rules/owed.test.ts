/*
 * Runs the shared table of cases through owed and compares the result, written out as words, with
 * the expected text. Papers and requests are first sorted into what is already billed and where
 * requested units lie, because owed takes only those sums.
 */
import { expect, test } from 'vitest'
import { isBesideOlder, owed } from '../../public/visit/paper/owed.ts'
import { owedCases } from '../owed.ts'

// The database works out the same cases in `tests/backend/owed.test.ts`.
test.each(Object.entries(owedCases))(
  'a page knows that a call owes %s',
  (_, { order, paper = [], requests = [], owes }) => {
    const docs = paper
      .filter(({ status }) => status !== 'void')
      .map(({ kind = 'product', again = false, ...doc }) => ({ ...doc, kind, product_kind: null, again }))
    // Free papers, and those that isBesideOlder singles out, do not reduce what is owed.
    const counted = docs.filter(doc => !doc.free && !isBesideOlder(doc, docs))
    const isOver = docs.some(doc => isBesideOlder(doc, docs))
    const placeOf = (status: string, lies?: string) =>
      lies === 'billed' || (status === 'fulfilled' && !lies && !isOver)
        ? 'here'
        : lies === 'billed, away'
          ? 'away'
          : lies === 'kept'
            ? 'last'
            : 'asked'
    // One declined request makes its whole sum infinite, so no quantity ordered can exceed it.
    // Units sold before are left out.
    const units = (where: string) =>
      requests
        .filter(([, status, lies]) => lies !== 'sold before' && placeOf(status, lies) === where)
        .reduce((sum, [qty, status]) => sum + (status === 'declined' ? Infinity : qty), 0)
    const left = owed(
      order.map(([part, ordered]) => ({ part, ordered })),
      counted.flatMap(({ lines }) => lines.map(([part, qty, asked]) => ({ part, qty: asked ?? qty }))),
      new Map([['S', { here: units('here'), away: units('away'), asked: units('asked'), last: units('last') }]]),
    )
    // A part with nothing left to bill or ask for adds no words.
    const words = order.flatMap(([part], i) => [
      ...(left[i]!.bill ? [`${left[i]!.bill} ${part}`] : []),
      ...(left[i]!.ask ? [`ask ${left[i]!.ask} ${part}`] : []),
    ])
    expect(words.join(', ')).toBe(owes)
  },
)
