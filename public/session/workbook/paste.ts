// Copies rows to the clipboard: as plain text, and as a table that says which cells are text.
import { html, isApple, type Markup } from '../../theme/index.ts'

/**
 * A text for one cell of a spreadsheet that it is pasted into: on one line, and no formula. A name like `=IMPORTDATA(…)` could send off the cells
 * beside it, such as account numbers. Figures keep their sign.
 */
function asCell(text: string): string {
  const line = text.replace(/\s+/g, ' ').trim()
  return /^-?[\d.]+$/.test(line) ? line : line.replace(/^[="+@ -]+/, '')
}

export interface ClipboardCell {
  text: string
  /** Whether the spreadsheet has to take the cell for text. As a number, an account number would lose digits. */
  isText: boolean
}

export const plainOf = (rows: ClipboardCell[][]): string =>
  rows.map(cells => cells.map(({ text }) => asCell(text)).join('\t')).join('\n')

/** Marks a cell as text. Each of the two attributes is for one family of spreadsheets. */
const textCellAttributes = html` sdnum="1033;0;@" style="mso-number-format:'\\@'"`

export function tableOf(rows: ClipboardCell[][]): Markup {
  const cell = ({ text, isText }: ClipboardCell) => html`<td${isText && textCellAttributes}>${asCell(text)}</td>`
  return html`<table>${rows.map(cells => html`<tr>${cells.map(cell)}</tr>`)}</table>`
}

/** Gives the rows to the clipboard in a copy event. Answers whether the browser still allowed that: it has to follow a press within seconds. */
function copyInEvent(rows: ClipboardCell[][]): boolean {
  const give = (event: ClipboardEvent) => {
    event.preventDefault()
    event.stopImmediatePropagation()
    event.clipboardData!.setData('text/plain', plainOf(rows))
    event.clipboardData!.setData('text/html', tableOf(rows).markup)
  }
  addEventListener('copy', give, true)
  const isAllowed = document.execCommand('copy')
  removeEventListener('copy', give, true)
  return isAllowed
}

/**
 * Copies rows to the clipboard. Answers whether they are there as a table or only as plain text; null if there were no rows to copy. Safari accepts
 * only what is given during the press itself, so it gets a promise.
 */
export async function toClipboard(reading: Promise<ClipboardCell[][] | null>): Promise<'table' | 'plain' | null> {
  // Firefox takes `sdnum` out of the table that `write` gets, but not out of one that a copy event gets. It allows such an event for five seconds after
  // a press. Rows that took longer to read are given to `write`, as plain text.
  const isFirefox = 'mozInnerScreenX' in window
  let isCopied = false
  const left = reading.then(rows => {
    isCopied = isFirefox && !!rows && copyInEvent(rows)
    return isCopied ? null : rows
  })
  /** One of the two forms in which the rows are copied. */
  const flavour = (type: string, contentOf: (rows: ClipboardCell[][]) => string) => ({
    [type]: left.then(rows => (rows ? new Blob([contentOf(rows)], { type }) : Promise.reject(new Error('held back')))),
  })
  // Safari removes what marks a cell as text for Excel, also in a copy event. Excel would then shorten an account number, even in a column that is
  // formatted as text. In such a column, plain text stays as it is.
  const table = !isFirefox && !isApple() && flavour('text/html', rows => tableOf(rows).markup)
  try {
    await navigator.clipboard.write([new ClipboardItem({ ...flavour('text/plain', plainOf), ...table })])
    return table ? 'table' : 'plain'
  } catch {
    const rows = await left
    if (isCopied) return 'table'
    if (!rows) return null
    await navigator.clipboard.writeText(plainOf(rows))
    return 'plain'
  }
}
