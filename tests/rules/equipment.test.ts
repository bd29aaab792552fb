import { expect, test } from 'vitest'
import { provenance, registerSummary, remarkOf } from '../../public/accounts/equipment/words.ts'
import { equipGroups, type Machine } from '../../public/app/equipment/groups.ts'

const text = ({ markup }: { markup: string }) => markup.replace(/<[^>]*>/g, '')

test.each([
  ['LL', '2 machines on loan · $26,775.40 at cost'],
  ['LOr', '1 machine on loan · $13,387.70 at cost · 1 owned by the shop · 1 returned'],
  ['Or', 'Nothing on loan · 1 owned by the shop · 1 returned'],
  ['rrg', 'Nothing in the building now — 2 returned, 1 of the shop’s gone.'],
  ['g', 'Nothing in the building now — 1 of the shop’s gone.'],
  ['', 'Nothing recorded yet.'],
])('machines %s: %s', (kinds, words) => {
  const machines = kinds.split('').map(kind => ({
    ownership: 'Og'.includes(kind) ? 'owned' : 'loaned',
    removed_on: 'rg'.includes(kind) ? '2026-01-02' : null,
    cost: 13387.7,
    note: null,
  }))
  expect(text(registerSummary(machines))).toBe(words)
})

test('a remark shows without where its row came from, and the files are named once', () => {
  const notes = [
    'Hose cracked · Imported from May.xlsx · Placed',
    'imported from May.xlsx · Old',
    'imported from June.xlsx',
    null,
  ]
  expect(notes.map(remarkOf)).toEqual(['Hose cracked', '', '', ''])
  expect(provenance(notes.map(note => ({ note })))).toBe('May.xlsx, June.xlsx')
})

test('machines on loan are grouped by who lent them, and only those on site count', () => {
  const machine = (values: Partial<Machine>): Machine => ({
    id: '',
    account_id: 'alder',
    account_name: 'Old name',
    territory_id: 'north',
    part_no: '937',
    description: null,
    serial_no: null,
    placed_on: null,
    removed_on: null,
    cost: 500,
    agreement_id: null,
    ...values,
  })
  const places = {
    territories: [
      { id: 'south', name: 'A South' },
      { id: 'north', name: 'North' },
    ],
    stores: [{ id: 'alder', name: 'Alder Ford', territory_id: 'south' }],
  }
  const machines = [
    machine({ placed_on: '2026-02-01', cost: null }),
    machine({ part_no: '940' }),
    machine({ removed_on: '2026-03-01' }),
    machine({ territory_id: null, removed_on: '2026-03-01' }),
    machine({ territory_id: 'unknown', account_id: 'gone', account_name: null }),
    machine({ territory_id: null, account_id: 'gone' }),
  ]
  const shape = (showReturned: boolean) =>
    equipGroups(machines, places, showReturned).map(({ name, on, cost, returned, stores }) => [
      name,
      on,
      cost,
      returned,
      ...stores.map(store => `${store.name}: ${store.machines.map(({ part_no }) => part_no).join()}`),
    ])
  expect(shape(false)).toEqual([
    ['A South', 0, 0, 1, 'Alder Ford: '],
    ['North', 2, 500, 1, 'Alder Ford: 940,937'],
    [null, 1, 500, 0, 'Old name: 937'],
    ['?', 1, 500, 0, '(account gone): 937'],
  ])
  expect(shape(true)[1]).toEqual(['North', 2, 500, 1, 'Alder Ford: 937,940,937'])
})
