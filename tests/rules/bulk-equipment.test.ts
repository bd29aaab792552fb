import { expect, test } from 'vitest'
import { matchEquipmentAccount } from '../../public/accounts/bulk/equipment/match.ts'
import { openWorkbook } from '../../public/session/index.ts'
import { fromSerialDate, isEquipmentBook, parseEquipmentBook } from '../../public/workbook-reader/equipment.ts'
import { workbook, type Cells } from '../pages/workbook.ts'

const opened = (tabs: Record<string, Cells>) => openWorkbook(new Blob([new Uint8Array(workbook(tabs))]))
const head = (name: string, number = '') => [[name], ['1 Elm St'], ['Salt Lake City'], [`Customer #: ${number}`]]

test('a line is as many machines as it says, each with its own serial number and its share of the cost', async () => {
  const book = await opened({
    Index: [['Town Motors']],
    'Town Motors - GM': [
      ...head('Town Motors - GM', 'GM-01234'),
      ['Equipment', 'Serial', 'Placed', 'Cost'],
      ['(2) 937', 'S1 / S2', 44927, 1000],
      [null, 'not a machine'],
      ['(3) 940', 'A', '3/14/21', 'free'],
      ['K-1', 'A/B', 20, 12.345],
      [5068, '3/14/21'],
      [null, null, 'Total:', 1012.35],
      ['937', 'below the total'],
    ],
    Notes: [['nothing here']],
  })
  const said: string[] = []
  const { accounts, notes } = parseEquipmentBook(book, words => said.push(words))
  expect(accounts.map(({ name, customer_no, sumCost }) => [name, customer_no, sumCost])).toEqual([
    ['Town Motors - GM', 'GM-01234', 1012.35],
  ])
  expect(accounts[0]!.items.map(one => Object.values(one))).toEqual([
    ['937', 'S1', '2023-01-01', 500, null],
    ['937', 'S2', '2023-01-01', 500, null],
    ['940', 'A', null, null, null],
    ['940', null, null, null, null],
    ['940', null, null, null, null],
    ['K-1', 'A', null, 12.35, null],
    ['5068', null, null, null, 'sheet had "3/14/21" in the serial column'],
  ])
  expect(notes).toEqual([
    'Town Motors - GM row 8: date "3/14/21" not understood — left blank',
    'Town Motors - GM row 8: cost "free" is not a number — left blank',
    'Town Motors - GM row 9: date "20" not understood — left blank',
    'Town Motors - GM row 10: a date (3/14/21) is in the serial column — kept as a note',
    'Notes: no Equipment header — skipped',
  ])
  expect(said).toEqual(['Reading tab 1 of 3: Town Motors - GM…', 'Reading tab 2 of 3: Notes…'])
  expect([fromSerialDate(32873), fromSerialDate(32874), fromSerialDate(1e12)]).toEqual([null, '1990-01-01', null])
})

test('a workbook is one of machines only with an index and a tab that lists some', async () => {
  const tab = [['Equipment']]
  const books = await Promise.all([
    opened({ Index: tab }),
    opened({ Store: tab }),
    opened({ INDEX: [['x']], Store: tab }),
  ])
  expect(books.map(isEquipmentBook)).toEqual([false, false, true])
})

test('a tab is proposed to the stores of its name, else to those of its number', () => {
  const accounts = [
    { id: 'town', name: 'Town  motors', territory_id: 'north' },
    { id: 'east', name: 'Alder Ford East', territory_id: 'north' },
    { id: 'west', name: 'Alder Ford West', territory_id: 'south' },
    { id: 'none', name: 'Nobody’s', territory_id: null },
    { id: 'moab', name: 'Town Motors - Moab', territory_id: 'north' },
  ]
  const numberOf = (id: string) => (['none', 'moab'].includes(id) ? null : id === 'town' ? '77' : '0001234-02')
  const match = (name: string, customer_no = '', tab = name, territory = 'north') => {
    const { oem, matched_on, to, elsewhere, use } = matchEquipmentAccount(
      { name, customer_no, tab, items: [], sumCost: 0 },
      { accounts, numberOf, territory },
    )
    return [oem, matched_on, to.join(), elsewhere, use]
  }
  expect(match('Town Motors - GM', 'GM-077')).toEqual([true, 'name', 'town', false, true])
  expect(match('Town Motors - Motorcraft')).toEqual([true, 'name', 'town', false, true])
  expect(match('Town Motors - Motorcr')).toEqual([false, 'name', 'town', false, true])
  expect(match('Town Motors - Moab')).toEqual([false, 'name', 'moab', false, true])
  expect(match('Town Motors', '78')).toEqual([false, null, '', false, false])
  expect(match('Alder', 'GM-01234', 'Alder – Mo')).toEqual([true, 'customer number', 'east,west', false, true])
  expect(match('Alder', '1234-3')).toEqual([false, null, '', false, false])
  expect(match('Town Motors', '', 'x', 'south')).toEqual([false, 'name', 'town', true, false])
  expect(match('Nobody’s', '', 'x', 'south')).toEqual([false, 'name', 'none', false, true])
  expect(match('Gone', '---')).toEqual([false, null, '', false, false])
})
