import { expect, test } from 'vitest'
import { matchList } from '../../public/accounts/bulk/price-list.ts'
import { cardConflicts, cardFill, dropCountsCoveredByRoster } from '../../public/accounts/bulk/settings.ts'

const noRoster = { ok: false } as const

test('a card fills what it says, and a blank on it says nothing', () => {
  const card = { account_no: '00412', phone: '', city: '0', advisor_count: 5, technician_count: null, markup: 0 }
  expect(cardFill(card)).toEqual({ account_no: '00412', advisor_count: 5, markup: 0 })
  expect(dropCountsCoveredByRoster(cardFill(card), { ok: true, advisors: 9, technicians: 0 })).toEqual({
    account_no: '00412',
    markup: 0,
  })
})

test('only another value on file is a conflict, a blank or a counted roster is none', () => {
  const stored = { terms: 'Net 30 ', phone: null, address: '1 Elm St', advisor_count: 3, markup: 0.67 }
  const card = { terms: 'Net 30', phone: '555 0100', address: '2 Oak Rd', advisor_count: 5, markup: 0.67 }
  expect(cardConflicts(card, noRoster, stored).map(({ k, was, now }) => [k, was, now])).toEqual([
    ['address', '1 Elm St', '2 Oak Rd'],
    ['advisor_count', 3, 5],
  ])
  expect(cardConflicts(card, { ok: true, advisors: 9, technicians: 0 }, stored).map(({ k }) => k)).toEqual(['address'])
  expect(cardConflicts(card, noRoster, undefined)).toEqual([])
})

test.each([
  ['AZ QPA', 'QP AZ Product List'],
  ['NM QPA', 'NMQP Product List'],
  ['fleet  price list', 'Fleet Price List'],
  ['Fleet', 'Fleet Price List'],
  ['West', undefined],
  ['', undefined],
  ['Price list', undefined],
])('a card’s “%s” means the list %s', (words, name) => {
  const lists = ['QP AZ Product List', 'NMQP Product List', 'Fleet Price List', 'West', 'West Product', 'West List']
  const all = lists.filter(list => list !== 'West').map(list => ({ id: list, name: list }))
  expect(matchList(words, all)?.name).toBe(name)
})
