import { expect, test } from 'vitest'
import { custKey } from '../../public/accounts/bulk/customer.ts'
import { dressed, openWorkbook, rowsOf, textsOf } from '../../public/session/index.ts'
import { workbook } from '../pages/workbook.ts'

test('a tab is read as values and as somebody sees it, cell by cell', async () => {
  const rows = [[null, { t: 'n' as const, v: 12.5, z: '"$"0.00' }, { t: 'e' as const, v: 7 }], ['a']]
  const { Sheets } = await openWorkbook(new Blob([new Uint8Array(workbook({ One: rows }))]), dressed)
  expect(rowsOf(Sheets.One!)).toEqual([[null, 12.5, null], ['a']])
  expect(textsOf(Sheets.One!)).toEqual([['', '$12.50', ''], ['a']])
})

test('customer numbers of workbooks and of settings are compared without marks, padding and rooftops', () => {
  const keys = ['GM-01234', '0001234-02', 'fd-1234', 1234, 'Cust. 12 34', 'GM-', 'none', '000', null].map(custKey)
  expect(keys).toEqual(['1234', '1234', '1234', '1234', '1234', '', '', '', ''])
})
