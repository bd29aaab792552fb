// Printed documents: one renderer and one stylesheet for the screen, the printer, the mail and the signature.
import type { Markup } from '../theme/index.ts'
import type { PaperDocument, PaperLine, PaperOptions } from './document.ts'
import type { Letterhead } from './letterhead.ts'
import { rnPrintDone, rnPrintPrep } from './print.ts'
import { receipt, type Receipt } from './receipt.ts'
import { sheet } from './sheet.ts'
import { rnPaperStyle } from './style.ts'

export type { PaperDocument, PaperLine, PaperOptions } from './document.ts'
export type { Letterhead } from './letterhead.ts'
export { rnEquipSheets, type OnSite } from './on-site.ts'
export { paidWith, rnPaperPayments, type PaidWith } from './payments.ts'
export { rnPaperPdf, rnPdfName } from './pdf.ts'
export { rnPaperDate } from './sheet.ts'
export { rnPaperStyle }

const isReceipt = (inv: PaperDocument | Receipt): inv is Receipt => inv.kind === 'payment'

/** Draws a document or a receipt as it prints. Never fails: words such as “no price” stand for what is missing. */
export const rnPaperHtml = (
  inv: PaperDocument | Receipt,
  lines?: PaperLine[] | null,
  dist?: Letterhead | null,
  opts: PaperOptions = {},
): Markup => (isReceipt(inv) ? receipt(inv, dist ?? {}) : sheet(inv, lines ?? [], dist ?? {}, opts))

// Tests import this file without a page: then there is no `document`.
if (typeof document !== 'undefined') {
  Object.assign(window, { rnPaperHtml, rnPaperStyle, rnPrintPrep })
  addEventListener('beforeprint', rnPrintPrep)
  addEventListener('afterprint', rnPrintDone)
}
