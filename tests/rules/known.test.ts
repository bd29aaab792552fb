import { expect, test } from 'vitest'
import { changesOf, inDoubt } from '../../public/data/index.ts'

test('whatever was sent without an answer differs from anything typed next, and the rest does not', () => {
  const was = {
    name: 'Acme',
    phone: '1',
    people: [
      { id: 'a', name: 'Ann', email: null },
      { id: 'b', name: 'Bo', email: null },
    ],
  }
  const sent = {
    ...was,
    phone: '2',
    people: [
      { ...was.people[0]!, name: 'Anna' },
      { id: 'c', name: 'Cy', email: null },
    ],
  }
  const known = inDoubt(was, sent)
  for (const typed of [was, sent, { ...was, phone: '3' }])
    expect(Object.keys(changesOf(typed, known))).toEqual(['phone', 'people'])
  const [ann, cy, bo] = known.people
  expect(changesOf(was.people[0]!, ann)).toEqual({ name: 'Ann' })
  // Bo may still be on file, and Cy may be there already: each goes when the form lacks them.
  expect([bo, changesOf(sent.people[1]!, cy)]).toEqual([was.people[1], { name: 'Cy' }])
  // Sent twice it may be any of three.
  expect(inDoubt(known, { ...sent, phone: '1' }).phone).toEqual({ oneOf: ['1', '2'] })
  expect(inDoubt(known, { ...sent, phone: '3' }).phone).toEqual({ oneOf: ['1', '2', '3'] })
})
