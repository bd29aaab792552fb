// How a spreadsheet writes days and places: days as numbers, columns as letters.

const dayMs = 86_400_000
/** The day that spreadsheets write as 0, in milliseconds since 1970. */
const EXCEL_EPOCH = Date.UTC(1899, 11, 30)

/** The number that a spreadsheet has for a day. Both this and `serialToIso` use UTC, so that no date moves by a day, wherever the device is. */
export const isoToSerial = (iso: string): number =>
  Math.round(
    (Date.UTC(Number(iso.slice(0, 4)), Number(iso.slice(5, 7)) - 1, Number(iso.slice(8, 10))) - EXCEL_EPOCH) / dayMs,
  )

/** The day for a number in a spreadsheet, as in "2026-09-25". */
export const serialToIso = (serial: number): string =>
  new Date(EXCEL_EPOCH + Math.round(serial) * dayMs).toISOString().slice(0, 10)

/** A column's number by its letters: 28 for "AB". `colLet` does the reverse. */
export const colNum = (letters: string): number =>
  Array.from(letters).reduce((column, letter) => column * 26 + letter.charCodeAt(0) - 64, 0)

export const colLet = (column: number): string =>
  column > 0 ? colLet(Math.floor((column - 1) / 26)) + String.fromCharCode(65 + ((column - 1) % 26)) : ''

export interface Place {
  column: number
  row: number
}

/** The column and row of a cell, as numbers: 2 and 12 for "B12". */
export const placeOf = (reference: string): Place => ({
  column: colNum(reference.replace(/[^A-Z]/g, '')),
  row: Number(reference.replace(/\D/g, '')),
})
