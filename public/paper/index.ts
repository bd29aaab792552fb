// Printed documents: one renderer and one stylesheet for the screen, the printer and the signature.
import { addStyle, type Markup } from '../theme/index.ts'
import type { Letterhead } from './letterhead.ts'
import { receipt, type Receipt } from './receipt.ts'
import css from './sheet.css?inline'

/** One sheet of paper. Never fails: what is missing prints as a gap. */
export const rnPaperHtml = (inv: Receipt, _lines: never[] = [], dist: Letterhead = {}): Markup => receipt(inv, dist)

/** Where a page has other uses for the class `sheet`, the paper's rules hold only inside an element of class `rnPdf`. */
export const rnPaperStyle = (): void => addStyle('rnPaperCss', window.RN_PAPER_SCOPED ? css.replaceAll('.sheet', '.rnPdf .rnsheet') : css)

Object.assign(window, { rnPaperHtml, rnPaperStyle })
