// When a page that shows documents is printed, only these are on the paper, whatever else the page shows.
import { afterPrint } from '../theme/index.ts'
import { breakShown } from './break.ts'
import { sheetClass } from './letterhead.ts'

/** While elements are marked for printing: the listener that removes the marks at the next tap or key. Otherwise null. */
let unmark: (() => void) | null = null

const isShown = (sheet: Element) => sheet.getClientRects().length > 0

/** An iPad prints a dialog empty when the page behind it is scrolled. So its content is copied onto the page itself, where it shows on paper only. */
function copyOpenDialog(): void {
  const openDialog = document.querySelector('.rnPrintSheet > dialog.rnSheetHost[open]')
  if (!openDialog) return
  const copy = document.createElement('div')
  copy.className = 'rnSheetHost rnLaidDown'
  copy.append(...[...openDialog.children].map(part => part.cloneNode(true)))
  openDialog.after(copy)
  afterPrint(() => copy.remove())
}

/**
 * Marks all elements that contain a document on the screen, so that the others can be hidden on paper. Answers whether there were any. The marks stay
 * after this has returned, because a tablet lays out the page again while it prints.
 */
export function rnPrintPrep(): boolean {
  const { body } = document
  for (const copy of document.querySelectorAll('.rnLaidDown')) copy.remove()
  // The sheets of a PDF that is being made are left out: they are on the page as well, but hidden.
  const allSheets = [...document.querySelectorAll(`.${sheetClass()}:not(.html2pdf__overlay *)`)]
  breakShown(allSheets)
  copyOpenDialog()
  if (window.RN_PAPER_SCOPED || body.classList.contains('rnPrintSheet')) return false
  const sheets = allSheets.filter(isShown)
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

/**
 * The Android app never says that it has printed, so the next tap or key removes the marks for printing. Taps and keys in the first second don't:
 * they may still belong to the press on Print.
 */
function clearLater(): void {
  const since = Date.now()
  const clear = () => {
    if (Date.now() - since >= 1000) rnPrintDone()
  }
  addEventListener('pointerdown', clear, true)
  addEventListener('keydown', clear, true)
  unmark = clear
}

/** Removes the marks by which everything but the documents is hidden on paper. */
export function rnPrintDone(): void {
  document.body.classList.remove('rnPrintDoc')
  for (const marked of document.querySelectorAll('.rnSheetPath')) marked.classList.remove('rnSheetPath')
  if (!unmark) return
  removeEventListener('pointerdown', unmark, true)
  removeEventListener('keydown', unmark, true)
  unmark = null
}
