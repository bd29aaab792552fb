import { expect, test } from 'vitest'
import { isAgain, owed } from '../../public/visit/paper/owed.ts'
import { owedCases } from '../owed.ts'

// The same cases as in the database.
test.each(Object.entries(owedCases))(
  'a page knows that a call owes %s',
  (_, { order, paper = [], requests = [], owes }) => {
    const docs = paper
      .filter(({ status }) => status !== 'void')
      .map(({ kind = 'product', again = false, ...doc }) => ({ ...doc, kind, product_kind: null, again }))
    const counted = docs.filter(doc => !doc.free && !isAgain(doc, docs))
    const waiting = requests.filter(([, , here]) => !here)
    const isOver = docs.some(doc => isAgain(doc, docs))
    const isAwaited = (part: string) =>
      part === 'S' && (isOver || !waiting.some(([, status]) => status === 'fulfilled'))
    const left = owed(
      order.map(([part, ordered]) => ({ part, ordered, isAwaited: isAwaited(part) })),
      counted.flatMap(({ lines }) => lines.map(([part, qty, asked]) => ({ part, qty: asked ?? qty }))),
      new Map([['S', waiting.reduce((sum, [qty, status]) => sum + (status === 'declined' ? Infinity : qty), 0)]]),
    )
    const words = order.flatMap(([part], i) => (left[i] ? `${isAwaited(part) ? 'ask ' : ''}${left[i]} ${part}` : []))
    expect(words.join(', ')).toBe(owes)
  },
)
