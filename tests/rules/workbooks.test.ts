/*
 * Checks what comes out of a workbook's cells: plain values, texts as the sheet shows them, and
 * numbers that are really names, such as account and customer numbers. The tests that need a file
 * write one, open it with openWorkbook and withCellTexts, and read the tab through rowsOf or
 * textsOf. textIn and writtenIn then work on single cells, while the checks of written numbers
 * need no file.
 */
import { utils, write } from '@e965/xlsx'
import { expect, test } from 'vitest'
import {
  custKey,
  isPayoutAccount,
  isRemark,
  lostZeros,
  openWorkbook,
  rowsOf,
  textIn,
  textsOf,
  withCellTexts,
  writtenIn,
} from '../../public/session/index.ts'
import { serialOf } from '../pages/runsheet-book.ts'
import { workbook, type Cells } from '../pages/workbook.ts'

test('a tab is read as values and as somebody sees it, cell by cell', async () => {
  const rows = [[null, { t: 'n' as const, v: 12.5, z: '"$"0.00' }, { t: 'e' as const, v: 7 }], ['a']]
  const { Sheets } = await openWorkbook(new Blob([new Uint8Array(workbook({ One: rows }))]), withCellTexts)
  expect(rowsOf(Sheets.One!)).toEqual([[null, 12.5, { error: '#DIV/0!' }], ['a']])
  expect(textsOf(Sheets.One!)).toEqual([['', '$12.50', ''], ['a']])
})

test('a number that names something is read as its cell shows it, or not at all', async () => {
  const number = (v: number, z = 'General') => ({ t: 'n' as const, v, z })
  // Each entry has the cell, what textIn makes of it, and what writtenIn gives where that is
  // different. 4037 shown as 00000 becomes 04037, but 123457000000 may be a longer number that was
  // rounded, so it has no text and only its written form is left.
  const cells: [Cells[0][0], string, string?][] = [
    [number(441720395, '0000000000'), '0441720395'],
    [number(441720395, '0000 0000 00'), '0441720395'],
    [number(4037, '00000'), '04037'],
    [number(840371234, '00000-0000'), '84037-1234'],
    [number(5055550142, '[<=9999999]###-####;(###) ###-####'), '(505) 555-0142'],
    [number(1204, '#,##0.00'), '1204'],
    [number(123456789012), '123456789012'],
    ['0050', '0050'],
    ['5E12', '5E12'],
    // These numbers have lost digits: they went through a file with commas, or had more digits than a spreadsheet keeps.
    ['5.55544E+15', '', '5.55544E+15'],
    [number(5555440000000000, '0'), '', '5555440000000000'],
    [number(123457000000, '0'), '', '123457000000'],
    [number(5555444433332220, '0'), '', '5555444433332220'],
    [number(46082, 'm/d/yy'), '', 'Mar 1, 2026'],
  ]
  const { Sheets } = await openWorkbook(
    new Blob([new Uint8Array(workbook({ One: cells.map(([cell]) => [cell]) }))]),
    withCellTexts,
  )
  const rows = rowsOf(Sheets.One!, () => true).map(([cell]) => [textIn(cell), writtenIn(cell)])
  expect(rows).toEqual(cells.map(([, text, written = text]) => [text, written]))
})

test('what is left of a number, and what is none', () => {
  // Before the space is what was written, after it the known number. 50 may be what is left of
  // 0050, but not the other way round, and an empty text is left of nothing.
  const pairs = ['50 0050', '0050 50', '0050 0050', '60 0050', '441720395 0441-7203-95', ' 0050', '0 00'].map(pair => {
    const [written, known] = pair.split(' ')
    return lostZeros(written, known)
  })
  expect(pairs).toEqual([true, false, false, false, true, false, true])
  const written = ['0441 7203-95', '4711', 'closed', 'n/a', '12.5', '000', 'A', 'K7-5', '']
  expect(written.map(isPayoutAccount)).toEqual([true, true, false, false, false, false, false, false, false])
  expect(written.map(isRemark)).toEqual([false, false, true, true, false, false, false, false, false])
})

test('days that a workbook counts from 1904 are those that it shows, and its other figures stay', async () => {
  // Day 44656 counted from 1904 is 1462 higher in the count from 1900: 46118, or April 6, 2026.
  // Only the cell with a date format moves; the time and the number of days keep their values.
  const cells = [
    { t: 'n' as const, v: 44656, z: 'm/d/yy' },
    { t: 'n' as const, v: 0.5, z: '[h]:mm' },
    { t: 'n' as const, v: 44656, z: '0" days"' },
  ]
  for (const bookType of ['xlsx', 'biff8'] as const) {
    const book = utils.book_new()
    utils.book_append_sheet(book, utils.aoa_to_sheet([cells]), 'One')
    book.Workbook = { ...book.Workbook, WBProps: { date1904: true } }
    const bytes = new Uint8Array(write(book, { type: 'buffer', bookType }) as Uint8Array)
    const { Sheets } = await openWorkbook(new Blob([bytes]), withCellTexts)
    expect([rowsOf(Sheets.One!), textsOf(Sheets.One!)[0]![0]]).toEqual([
      [[serialOf('2026-04-06'), 0.5, 44656]],
      '4/6/26',
    ])
  }
})

test('customer numbers of workbooks and of settings are compared without marks, padding and rooftops', () => {
  // Letters, marks, zeros in front and the -02 at the end all go, which leaves 1234 five times.
  // Without a digit other than 0 the key is empty.
  const keys = ['GM-01234', '0001234-02', 'fd-1234', 1234, 'Cust. 12 34', 'GM-', 'none', '000', null].map(custKey)
  expect(keys).toEqual(['1234', '1234', '1234', '1234', '1234', '', '', '', ''])
})
