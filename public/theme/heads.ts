// Prints the head of a long table on each of its sheets. An iPad prints it on the first sheet alone, and doesn't tell how much a sheet holds. So
// there each row becomes a table of its own with the same head, which is hidden behind the row before: it shows only where a sheet begins.
import { assign } from './assign.ts'
import { afterPrint } from './print.ts'

/** Whether this is Safari, or any browser on an iPhone or iPad. */
export const isApple = (): boolean => navigator.vendor.startsWith('Apple')

/** Tables are measured at the width of the narrowest paper: on a wider sheet no heading takes more lines. */
const paperWidth = '7.4in'

/** The conditions of all rules that hold only on paper, or only on the screen. */
const mediaOf = (rules: Iterable<CSSRule>): MediaList[] =>
  [...rules].flatMap(rule => [
    ...(rule instanceof CSSMediaRule && /^(print|screen)/.test(rule.media.mediaText) ? [rule.media] : []),
    ...mediaOf((rule as CSSGroupingRule).cssRules ?? []),
  ])

/** Runs `act` while the page is laid out as on paper. */
function asOnPaper(act: () => void): void {
  const { scrollX, scrollY } = window
  const { style } = document.body
  const mediaLists = [...document.styleSheets].flatMap(sheet => mediaOf(sheet.cssRules))
  const mediaTexts = mediaLists.map(({ mediaText }) => mediaText)
  try {
    for (const one of mediaLists) one.mediaText = one.mediaText.startsWith('print') ? 'all' : 'not all'
    style.width = paperWidth
    act()
  } finally {
    style.width = ''
    for (const [i, one] of mediaLists.entries()) one.mediaText = mediaTexts[i]!
    scrollTo({ left: scrollX, top: scrollY, behavior: 'instant' })
  }
}

const heightOf = (part: Element) => part.getBoundingClientRect().height

const hiddenRow = () => assign(document.createElement('tr'), { hidden: true })

/**
 * The copy of a table that is printed in its place, with a head for each row. Null if the table or its head isn't printed, or if it has only one row.
 */
function rowByRow(table: HTMLTableElement): HTMLElement | null {
  const { tHead, offsetWidth: width } = table
  const rows = [...table.rows].filter(row => row.parentElement !== tHead && heightOf(row))
  if (!tHead || !heightOf(tHead) || rows.length < 2) return null
  const emptyTable = table.cloneNode() as HTMLTableElement
  emptyTable.append(columnsOf(table, width), tHead.cloneNode(true))
  // A table that is wider than the sheet keeps its width, and the browser shrinks the whole page to fit.
  if (width > table.parentElement!.clientWidth) emptyTable.style.minWidth = `${width}px`
  for (const [i, row] of [...tHead.rows].entries()) emptyTable.rows[i]!.style.height = `${heightOf(row)}px`
  const printedCopy = document.createElement('div')
  printedCopy.className = 'rnHeads'
  printedCopy.style.setProperty('--head', `${heightOf(tHead)}px`)
  for (const [i, row] of rows.entries()) {
    const part = document.createElement('div')
    part.style.zIndex = String(rows.length - i)
    const body = row.parentElement!.cloneNode() as HTMLElement
    // The stylesheet marks every second row and the last one. Hidden rows around this row make it an odd, even or last one, as it is in the whole
    // table.
    if (i % 2) body.append(hiddenRow())
    body.append(row.cloneNode(true))
    if (row !== rows.at(-1)) body.append(hiddenRow())
    const rowTable = emptyTable.cloneNode(true) as HTMLTableElement
    rowTable.append(body)
    part.append(rowTable)
    printedCopy.append(part)
  }
  return printedCopy
}

/** The table's columns, as wide as in the whole table. They are measured at a row that has a cell in each. */
function columnsOf({ rows }: HTMLTableElement, width: number): HTMLElement {
  /** For each row, the cells that show. */
  const shown = [...rows].map(({ cells }) => [...cells].filter(({ offsetWidth }) => offsetWidth))
  /** The rows in which no cell spans several columns. */
  const plain = shown.filter(cells => cells.every(({ colSpan }) => colSpan === 1))
  const columns = document.createElement('colgroup')
  for (const { offsetWidth } of plain.reduce((most, cells) => (cells.length > most.length ? cells : most), [])) {
    const column = document.createElement('col')
    column.style.width = `${((offsetWidth / width) * 100).toFixed(2)}%`
    columns.append(column)
  }
  return columns
}

function repeatHeads(): void {
  for (const old of document.querySelectorAll('.rnHeads')) old.remove()
  // `.everySheet` is a fixed line, which other browsers print on every sheet. Apple's would print it wherever the page is scrolled to, so there it is
  // placed on the page itself.
  for (const line of document.querySelectorAll<HTMLElement>('.everySheet')) line.style.position = 'absolute'
  /** For each table, the copy that is printed in its place. */
  const made = new Map<Element, HTMLElement>()
  asOnPaper(() => {
    // Documents are left out (`.lines`, `.foot`): `public/paper/` breaks them into sheets.
    for (const table of document.querySelectorAll<HTMLTableElement>('table:not(.lines, .foot)')) {
      const rows = rowByRow(table)
      if (rows) made.set(table, rows)
    }
  })
  for (const [table, rows] of made) table.after(rows)
  afterPrint(() => {
    for (const rows of made.values()) rows.remove()
  })
}

export function setUpHeads(): void {
  // Added after the page's own listeners for `beforeprint`, and so called after them: some of them draw what is printed.
  if (isApple()) addEventListener('load', () => addEventListener('beforeprint', repeatHeads))
}
