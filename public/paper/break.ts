// Breaks long documents into sheets, at the same places on every printer and in a PDF. Only Apple devices print less on a sheet, and break earlier.
// Each sheet gets a table of its own, because an iPad neither begins a page within a table nor repeats its head.
import { assign, element, html, isApple } from '../theme/index.ts'
import { breakLike, lastOf, piecesOf, startNewSheet, undoSheetBreaks, wordingOf } from './wording.ts'

/** The room on a sheet within its margins, in pixels; a little less, because browsers round. */
const [width, height] = [7.6 * 96, 9.85 * 96]

/** How many of the last lines stay on one sheet with the totals and the signature. */
const together = 3

/** The tables with a document's lines: one for each sheet that they take. */
const tablesOf = (sheet: Element) => [...sheet.querySelectorAll<HTMLTableElement>('.lines')]

/** Moves this row and all below it into a table of their own, under the same head. */
function startNewTable(row: Element): HTMLTableElement {
  const table = row.closest('table')!
  const next = table.cloneNode() as HTMLTableElement
  next.append(table.tHead!.cloneNode(true), document.createElement('tbody'), ...(table.tFoot ? [table.tFoot] : []))
  const rows = [...row.parentElement!.children]
  next.tBodies[0]!.append(...rows.slice(rows.indexOf(row)))
  table.after(next)
  return next
}

/** Joins a document that was broken into sheets: its lines are in one table again, and the wording of an agreement is in one piece. */
function joinTables(sheet: Element): void {
  undoSheetBreaks(sheet)
  const [first, ...more] = tablesOf(sheet)
  for (const table of more) {
    first!.tBodies[0]!.append(...table.tBodies[0]!.rows)
    if (table.tFoot) first!.append(table.tFoot)
    table.remove()
  }
}

/** Fixes the widths of the columns, so that they are the same on all sheets. */
function fixColumns({ tHead, offsetWidth }: HTMLTableElement): void {
  const cells = [...tHead!.rows[tHead!.rows.length - 1]!.cells]
  const shares = cells.map(cell => (cell.offsetWidth / offsetWidth) * 100)
  for (const [i, { style }] of cells.entries()) style.width = `${shares[i]!.toFixed(2)}%`
}

/** Breaks each document that takes several sheets. Its first sheet says how many there are. `room`: the height of a sheet, in pixels. */
export function breakSheets(paper: HTMLElement, room = height): void {
  const offscreen = document.createElement('div')
  offscreen.style.cssText = `position: absolute; top: 0; left: -9999px; width: ${width}px`
  offscreen.append(paper)
  document.body.append(offscreen)
  for (const doc of paper.children) {
    const [table] = tablesOf(doc)
    if (!table) continue
    const { dataset } = doc.querySelector<HTMLElement>('.docfields')!
    /** Where the present sheet begins on the page, in pixels. */
    let { top } = doc.getBoundingClientRect()
    const isOver = (part: Element) => part.getBoundingClientRect().bottom - top > room
    delete dataset.sheets
    if (!isOver(doc)) continue
    // Set before the lines are measured, because the line "Sheet: 1 of 2" takes room as well.
    dataset.sheets = '1 of 2'
    fixColumns(table)
    /** How many sheets the document takes so far. */
    let count = 1
    /**
     * Calls `goOn`, which begins a new sheet, for each of `parts` that doesn't fit on the sheet before. The part `end` and all that follows, down to
     * `last`, stay together.
     */
    const breakBefore = <Part extends Element>(
      parts: Part[],
      end: Part,
      last: Element,
      goOn: (part: Part) => Element,
    ) => {
      for (const part of parts) {
        if (!isOver(part === end ? last : part)) continue
        ;({ top } = goOn(part).getBoundingClientRect())
        count++
      }
    }
    const rows = [...table.tBodies[0]!.rows]
    const wording = wordingOf(doc)
    breakBefore(rows, rows.at(-together) ?? rows[0]!, wording?.previousElementSibling ?? doc, startNewTable)
    if (wording) {
      const pieces = piecesOf(wording)
      breakBefore(pieces, lastOf(wording, pieces), doc, piece => startNewSheet(piece, piece === pieces[0]))
    }
    dataset.sheets = `1 of ${count}`
  }
  offscreen.remove()
}

/** Breaks the documents that a page shows, as they will be printed. */
export function breakShown(sheets: Element[]): void {
  // On an iPad, the height of a printed sheet is set here: it prints within margins of its own, and takes the window's height for the paper's.
  if (isApple()) document.documentElement.style.setProperty('--paper', '9.2in')
  sheets.forEach(joinTables)
  /** A copy of the documents, which is measured and broken in place of those on the screen. */
  const paper = element(html`<div class="rnPdf"></div>`)
  paper.append(
    ...sheets.map(sheet => {
      const doc = document.createElement('div')
      doc.append(sheet.cloneNode(true))
      return doc
    }),
  )
  // A copied picture may take a moment until it has its size, so it gets the size of the original.
  const pictures = sheets.flatMap(sheet => [...sheet.querySelectorAll('img')])
  for (const [i, picture] of paper.querySelectorAll('img').entries()) {
    const { naturalWidth: width, naturalHeight: height } = pictures[i]!
    assign(picture, { width, height })
  }
  breakSheets(paper, isApple() ? height * 0.88 : height)
  for (const [i, sheet] of sheets.entries()) {
    /** The tables into which the document was broken in the measured copy (`paper`): one for each sheet. */
    const broken = tablesOf(paper.children[i]!)
    const [table] = tablesOf(sheet)
    if (broken.length > 1) table!.tHead!.replaceWith(broken[0]!.tHead!)
    const rows = [...(table?.tBodies[0]!.rows ?? [])]
    let rowsBefore = 0
    for (const part of broken.slice(0, -1))
      startNewTable(rows[(rowsBefore += part.tBodies[0]!.rows.length)]!).tHead!.className = 'onPaper'
    breakLike(sheet, paper.children[i]!)
    assign(
      sheet.querySelector<HTMLElement>('.docfields')!.dataset,
      paper.children[i]!.querySelector<HTMLElement>('.docfields')!.dataset,
    )
  }
}
