// Where a long document goes on on the next sheet of a PDF. Printers repeat what heads a table; the PDF maker cuts one long picture.

/** What a sheet holds within the PDF's margins, in pixels; a little less, for fractions. */
const [width, height] = [7.6 * 96, 10.1 * 96 - 4]

/** So many of the last goods stay with totals and signature. */
const together = 3

/** Each table that goes on gets its head again, with a mark to begin the sheet at. */
export function breakSheets(paper: HTMLElement, mark: string): void {
  const stage = document.createElement('div')
  stage.style.cssText = `position: absolute; top: 0; left: -9999px; width: ${width}px`
  stage.append(paper)
  document.body.append(stage)
  for (const sheet of paper.children) {
    const head = sheet.querySelector('.lines > thead')
    if (!head) continue
    let { top } = sheet.getBoundingClientRect()
    const goOn = (row: Element) => {
      const again = head.cloneNode(true) as Element
      again.classList.add(mark)
      const rest = document.createElement('tbody')
      row.parentElement!.after(again, rest)
      while (row.nextElementSibling) rest.prepend(row.parentElement!.lastElementChild!)
      rest.prepend(row)
      top = again.getBoundingClientRect().top
    }
    const rows = [...sheet.querySelectorAll('.lines > tbody > tr')]
    const isOver = (part: Element) => part.getBoundingClientRect().bottom - top > height
    for (const row of rows) if (isOver(row)) goOn(row)
    if (isOver(sheet)) goOn(rows.at(-together) ?? rows[0]!)
  }
  stage.remove()
}
