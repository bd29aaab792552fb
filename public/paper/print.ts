// Printing a page that shows sheets prints the sheets alone, whatever else it holds.
import { afterPrint } from '../theme/index.ts'
import { breakShown } from './break.ts'
import { sheetClass } from './letterhead.ts'

/** Takes the marks off at the next tap, while there are any. */
let unmark: (() => void) | null = null

const isShown = (sheet: Element) => sheet.getClientRects().length > 0

/** What lies over a page prints empty from an iPad once the page behind is scrolled. A copy of it stands on the page itself, for paper alone. */
function layDown(): void {
  const over = document.querySelector('.rnPrintSheet > dialog.rnSheetHost[open]')
  if (!over) return
  const copy = document.createElement('div')
  copy.className = 'rnSheetHost rnLaidDown'
  copy.append(...[...over.children].map(part => part.cloneNode(true)))
  over.after(copy)
  afterPrint(() => copy.remove())
}

/** Marks the way down to every sheet on the screen. The marks have to outlive the call: a tablet lays the page out again while it prints. */
export function rnPrintPrep(): boolean {
  const { body } = document
  for (const copy of document.querySelectorAll('.rnLaidDown')) copy.remove()
  // A PDF in the making stands on the page, too, unseen.
  const all = [...document.querySelectorAll(`.${sheetClass()}:not(.html2pdf__overlay *)`)]
  breakShown(all)
  layDown()
  if (window.RN_PAPER_SCOPED || body.classList.contains('rnPrintSheet')) return false
  const sheets = all.filter(isShown)
  if (!sheets.length) return false
  rnPrintDone()
  for (const sheet of sheets) {
    for (let around = sheet.parentElement!; around !== body; around = around.parentElement!)
      around.classList.add('rnSheetPath')
  }
  body.classList.add('rnPrintDoc')
  clearLater()
  return true
}

/** The marks of a page may be made anew before it has printed. */
function clearLater(): void {
  const since = Date.now()
  const clear = () => {
    if (Date.now() - since >= 1000) rnPrintDone()
  }
  addEventListener('pointerdown', clear, true)
  addEventListener('keydown', clear, true)
  unmark = clear
}

export function rnPrintDone(): void {
  document.body.classList.remove('rnPrintDoc')
  for (const marked of document.querySelectorAll('.rnSheetPath')) marked.classList.remove('rnSheetPath')
  if (!unmark) return
  removeEventListener('pointerdown', unmark, true)
  removeEventListener('keydown', unmark, true)
  unmark = null
}
