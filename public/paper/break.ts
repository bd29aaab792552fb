// Where a long document goes on on the next sheet, alike on a printer and in a PDF.
import { assign, element, html } from '../theme/index.ts'

/** What a sheet holds within its margins, in pixels; a little less, for fractions. */
const [width, height] = [7.6 * 96, 9.85 * 96]

/** So many of the last goods stay with totals and signature. */
const together = 3

/** Each table that goes on gets its head again, marked for the PDF maker to begin a sheet there. The first sheet says how many there are. */
export function breakSheets(paper: HTMLElement): void {
  const stage = document.createElement('div')
  stage.style.cssText = `position: absolute; top: 0; left: -9999px; width: ${width}px`
  stage.append(paper)
  document.body.append(stage)
  for (const sheet of paper.children) {
    const head = sheet.querySelector('.lines > thead')
    if (!head) continue
    const { dataset } = sheet.querySelector<HTMLElement>('.docfields')!
    const rows = [...sheet.querySelectorAll('.lines > tbody > tr')]
    // The wording of an agreement is longer than that, and goes on by itself.
    const last = sheet.querySelector('.agreement') ? head.parentElement! : sheet
    let { top } = sheet.getBoundingClientRect()
    let sheets = 1
    const isOver = (part: Element) => part.getBoundingClientRect().bottom - top > height
    const goOn = (row: Element) => {
      const again = head.cloneNode(true) as Element
      again.classList.add('rnPdfMore')
      const rest = document.createElement('tbody')
      row.parentElement!.after(again, rest)
      while (row.nextElementSibling) rest.prepend(row.parentElement!.lastElementChild!)
      rest.prepend(row)
      top = again.getBoundingClientRect().top
      sheets++
    }
    delete dataset.sheets
    if (!isOver(last)) continue
    // The line that says so takes its room, too.
    dataset.sheets = '1 of 2'
    const end = rows.at(-together) ?? rows[0]
    for (const row of rows) if (isOver(row === end ? last : row)) goOn(row)
    dataset.sheets = `1 of ${sheets}`
  }
  stage.remove()
}

/** Printers repeat by themselves what heads a table: they are only told where. */
export function markBreaks(sheets: Element[]): void {
  const paper = element(html`<div class="rnPdf"></div>`)
  paper.append(
    ...sheets.map(sheet => {
      const doc = document.createElement('div')
      doc.append(sheet.cloneNode(true))
      return doc
    }),
  )
  // A copied picture may take a moment until it has its size.
  const pictures = sheets.flatMap(sheet => [...sheet.querySelectorAll('img')])
  for (const [i, picture] of paper.querySelectorAll('img').entries()) {
    const { naturalWidth: width, naturalHeight: height } = pictures[i]!
    assign(picture, { width, height })
  }
  breakSheets(paper)
  for (const [i, sheet] of sheets.entries()) {
    const copy = paper.children[i]!
    const next = new Set<Element>(copy.querySelectorAll('.rnPdfMore + tbody > :first-child'))
    const broken = [...copy.querySelectorAll('.lines > tbody > tr')]
    for (const [n, row] of sheet.querySelectorAll('.lines > tbody > tr').entries())
      row.classList.toggle('rnNext', next.has(broken[n]!))
    assign(
      sheet.querySelector<HTMLElement>('.docfields')!.dataset,
      copy.querySelector<HTMLElement>('.docfields')!.dataset,
    )
  }
}
