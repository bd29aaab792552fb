import { describe, expect, test } from 'vitest'
import {
  isImportable,
  reviewCard,
  skipIfCopy,
  toggleTwin,
  type OnFile,
  type ReviewedCard,
} from '../../public/accounts/bulk/cards.ts'
import { shelfNotes, visitNote } from '../../public/accounts/bulk/log-lines.ts'
import { applyPartDecisions, scanUnknownParts, type UnknownPart } from '../../public/accounts/bulk/parts.ts'
import { matchList } from '../../public/accounts/bulk/price-list.ts'
import { cardConflicts, cardFill, dropCountsCoveredByRoster } from '../../public/accounts/bulk/settings.ts'
import type { Account, Product } from '../../public/accounts/state.ts'
import type { CardReading } from '../../public/workbook-reader/file.ts'
import type { Card } from '../../public/workbook-reader/runsheet/card.ts'
import type { CardLine } from '../../public/workbook-reader/runsheet/shelf.ts'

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

const texts =
  'name account_no address city state postal_code phone manufacturer group_name terms price_list service_manager service_manager_email ' +
  'parts_manager parts_manager_email accounting_contact accounting_email'
const blank: Card = {
  ...(Object.fromEntries(texts.split(' ').map(field => [field, ''])) as unknown as Card),
  advisor_count: null,
  technician_count: null,
  labor_rate: null,
  markup: null,
}
const none = { ok: false, why: 'none' } as const
const reading = (name: string, card: Partial<Card> = {}, parts: string[] = []): CardReading => ({
  store: null,
  name,
  age: { year: 2026, last: '' },
  card: { ...blank, name, ...card },
  su: true,
  info: true,
  spiff: none,
  shelf: { ok: true, items: parts.map(part_no => ({ part_no }) as CardLine), repeats: [], trimmed: [], unread: [] },
  priced: { matched: 0, noPricingRow: [], noShelfLine: [] },
  unpriced: null,
  visits: none,
  unread: [],
})

describe('a card', () => {
  const account = (name: string, territory_id: string | null = 'north') =>
    ({ id: name, name, territory_id, distributor_id: 'd', archived_at: null }) as Account
  const onFile = (accounts: Account[], numbers: Record<string, string> = {}): OnFile => ({
    accounts,
    settings: new Map(
      Object.entries(numbers).map(([id, account_no]) => [id, { account_no, price_list_id: 'l1' }]),
    ) as never,
    lists: [
      { id: 'l1', name: 'Fleet' },
      { id: 'l2', name: 'NMQP Product List' },
    ],
    isWithheld: () => false,
    territory: 'north',
    bringsOnlyCalls: () => false,
  })
  const alder = onFile([account('Alder Ford'), account('Far', 'south'), account('Lost', null)], {
    'Alder Ford': '0410-02',
  })
  const become = (name: string, account_no = '', file = `${name} 2026.xlsx`, known = alder) => {
    const row = reviewCard(reading(name, { account_no }), file, known)
    return isImportable(row) ? [row.name, row.exists?.name, row.twin?.name] : row.skip
  }

  test.each([
    ['New Motors', '460', undefined, ['New Motors', undefined, undefined]],
    ['alder  ford', '410', undefined, ['alder  ford', 'Alder Ford', undefined]],
    ['Alder Ford', '', undefined, ['Alder Ford', 'Alder Ford', undefined]],
    ['Alder Ford', '460', 'Alder Ford West 2026.xlsx', ['Alder Ford West', undefined, 'Alder Ford']],
    ['Alder Ford', '460', undefined, ['Alder Ford 460', undefined, 'Alder Ford']],
    ['Alder Ford', 'FD-410-2', undefined, ['Alder Ford', 'Alder Ford', undefined]],
    ['Alder Ford', '0410-03', 'Alder Ford West 2026.xlsx', ['Alder Ford West', undefined, 'Alder Ford']],
    ['Lost', '1', undefined, ['Lost', 'Lost', undefined]],
    ['Far', '1', undefined, 'already in another territory'],
  ])('named %s and numbered “%s”, in the file %s', (name, number, file, outcome) => {
    expect(become(name, number, file)).toEqual(outcome)
  })

  test('of another rooftop finds the account that its first import made', () => {
    const file = 'Alder Ford West 2026.xlsx'
    const both = [account('Alder Ford'), account('Alder Ford West')]
    expect(
      become('Alder Ford', '460', file, onFile(both, { 'Alder Ford': '410', 'Alder Ford West': '00460' })),
    ).toEqual(['Alder Ford West', 'Alder Ford West', undefined])
    expect(become('Alder Ford', '460', file, onFile(both, { 'Alder Ford': '410', 'Alder Ford West': '470' }))[0]).toBe(
      'Alder Ford 460',
    )
  })

  test('of a chain is told by its name alone: the number is that of all its stores', () => {
    const row = reviewCard({ ...reading('Alder Ford', { account_no: '460' }), store: 'Elm' }, 'Chain.xlsx', alder)
    expect(isImportable(row) && row.exists?.name).toBe('Alder Ford')
  })

  test('that was copied for another store is told by the card of that one, unless it has its number', () => {
    const rows = [
      ['Main Street Motors', '412', 'Main Street Motors 2026.xlsx'],
      ['Alder Ford', '999', 'Alder Ford 2026.xlsx'],
      ['Main Street Motors', '412', 'Alder Ford 2025.xlsx'],
      ['Main Street Motors', '', 'Alder Ford 2024.xlsx'],
      ['Main Street Motors', '999', 'Alder Ford 2023.xlsx'],
    ].map(([name = '', account_no = '', file = '']) => {
      const age = { year: Number(file.slice(-9, -5)), last: '' }
      return reviewCard({ ...reading(name, { account_no }), age }, file, onFile([]))
    })
    const skip = 'its file name says Alder Ford: correct the file name, or its Info Sheet'
    expect(rows.map(skipIfCopy).map(row => row.skip)).toEqual([undefined, undefined, skip, skip, undefined])
  })

  test('can be turned into an update of its twin, and back', () => {
    const row = reviewCard(
      reading('Alder Ford', { account_no: '460', price_list: 'NM QPA' }),
      'West.xlsx',
      alder,
    ) as ReviewedCard
    const now = () => [row.name, row.exists?.name, row.list, row.listOnFile]
    expect(now()).toEqual(['West', undefined, 'l2', null])
    toggleTwin(row, alder)
    expect(now()).toEqual(['Alder Ford', 'Alder Ford', 'l1', 'l1'])
    toggleTwin(row, alder)
    expect(now()).toEqual(['West', undefined, 'l2', null])
  })
})

describe('part numbers that the catalogue cannot answer', () => {
  const product = { id: 'p', part_no: '003050', part_short: null, description: 'Cleaner' } as Product
  const resolve = (part: string) => (part.trim().toUpperCase() === '003050' ? product : null)
  const scan = (cards: CardReading[], before = new Map<string, UnknownPart>()) =>
    scanUnknownParts(cards, before, resolve, new Map([['77', null]]))
  const cards = ['A', 'B', 'C'].map((name, i) => reading(name, {}, [i ? '3050x' : ' 3050X', '003050', '077']))

  test('are asked about once for a spelling, and keep their answer while a card carries them', () => {
    const found = scan(cards)
    expect(
      [...found.values()].map(({ spelling, lines, accounts, ambiguous }) => [
        spelling,
        lines,
        accounts.join(),
        ambiguous,
      ]),
    ).toEqual([
      ['3050X', 3, 'A,B,C', false],
      ['077', 3, 'A,B,C', true],
    ])
    found.get('3050X')!.action = 'skip'
    const fewer = scan(cards.slice(1), found)
    expect([fewer.get('3050X')?.action, fewer.get('3050X')?.lines]).toEqual(['skip', 2])
    expect(scan(cards, scan([], found)).get('3050X')?.action).toBe('keep')
  })

  test('become the product that somebody points at, or leave the shelf', () => {
    const found = scan(cards)
    const written = () =>
      applyPartDecisions(cards[1]!.shelf.ok ? cards[1]!.shelf.items : [], found, resolve).map(({ part_no }) => part_no)
    Object.assign(found.get('3050X')!, { action: 'point', target: 'nothing' })
    expect(written()).toEqual(['3050x', '003050', '077'])
    found.get('3050X')!.target = '003050'
    found.get('077')!.action = 'skip'
    expect(written()).toEqual(['003050', '003050'])
  })
})

test('the log tells what was merged, cut, put right and left out', () => {
  const shelf = { ok: true, items: Array(3), repeats: ['5068'], trimmed: ['Oil', 'Fuel'] } as never
  const priced = { matched: 2, noPricingRow: ['5070'], noShelfLine: ['1', '2'] }
  const landed = { gone: [], held: [] }
  expect(shelfNotes({ shelf, priced, unpriced: null }, landed)).toEqual([
    '3 shelf lines (1 repeated part merged: 5068) (2 service names cut to the first line — the card had more text under: Oil, Fuel)',
    '2 priced from the Pricing tab, 1 shelf part with no Pricing row (5070), 2 Pricing rows not on the shelf (1, 2)',
  ])
  expect(
    shelfNotes({ shelf, priced, unpriced: 'no Pricing tab' }, { gone: ['3', '4'], held: ['5068'] }).slice(1),
  ).toEqual([
    'no incentives — no Pricing tab',
    'took 2 lines off the shelf that the card does not list (3, 4)',
    'kept the incentives of 1 part (5068) — ask for the change on the account itself',
  ])
  const none = { added: 0, repaired: 0, skipped: 0, lines: 0 }
  expect(visitNote(none, { odd: [], fixed: [] })).toBe('no visit history')
  expect(
    visitNote({ ...none, added: 1, skipped: 3 }, { odd: ['row 8 (x)', 'row 9 (y)'], fixed: ['row 7: a read as b'] }),
  ).toBe(
    '1 past visit, 3 already on file, 1 date with a year typed wrong on the card, read right: row 7: a read as b, ' +
      '2 card rows left out, because the date is unclear — correct them on the card: row 8 (x), row 9 (y)',
  )
})
