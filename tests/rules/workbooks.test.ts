import { utils, write } from '@e965/xlsx'
import { expect, test } from 'vitest'
import { custKey, dressed, openWorkbook, rowsOf, textsOf } from '../../public/session/index.ts'
import { serialOf } from '../pages/runsheet-book.ts'
import { workbook } from '../pages/workbook.ts'

test('a tab is read as values and as somebody sees it, cell by cell', async () => {
  const rows = [[null, { t: 'n' as const, v: 12.5, z: '"$"0.00' }, { t: 'e' as const, v: 7 }], ['a']]
  const { Sheets } = await openWorkbook(new Blob([new Uint8Array(workbook({ One: rows }))]), dressed)
  expect(rowsOf(Sheets.One!)).toEqual([[null, 12.5, { error: '#DIV/0!' }], ['a']])
  expect(textsOf(Sheets.One!)).toEqual([['', '$12.50', ''], ['a']])
})

test('days that a workbook counts from 1904 are those that it shows, and its other figures stay', async () => {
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
    const { Sheets } = await openWorkbook(new Blob([bytes]), dressed)
    expect([rowsOf(Sheets.One!), textsOf(Sheets.One!)[0]![0]]).toEqual([
      [[serialOf('2026-04-06'), 0.5, 44656]],
      '4/6/26',
    ])
  }
})

test('customer numbers of workbooks and of settings are compared without marks, padding and rooftops', () => {
  const keys = ['GM-01234', '0001234-02', 'fd-1234', 1234, 'Cust. 12 34', 'GM-', 'none', '000', null].map(custKey)
  expect(keys).toEqual(['1234', '1234', '1234', '1234', '1234', '', '', '', ''])
})
