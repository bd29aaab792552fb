// What the clipboard is given: rows as plain text, and as a table that says which cells are text.
import { asCell } from '../../session/index.ts'
import { html, type Markup } from '../../theme/index.ts'

export interface Cell {
  text: string
  /** All digits count, as in an account number. */
  isText: boolean
}

export const plainOf = (rows: Cell[][]): string =>
  rows.map(cells => cells.map(({ text }) => asCell(text)).join('\t')).join('\n')

/** One mark for each of the two families of spreadsheets. */
const asWritten = html` sdnum="1033;0;@" style="mso-number-format:'\\@'"`

export function tableOf(rows: Cell[][]): Markup {
  const cell = ({ text, isText }: Cell) => html`<td${isText && asWritten}>${asCell(text)}</td>`
  return html`<table>${rows.map(cells => html`<tr>${cells.map(cell)}</tr>`)}</table>`
}
