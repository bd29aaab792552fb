// Printed documents: one renderer and one stylesheet for the screen, the printer, the mail and the signature.
import { addStyle, type Markup } from '../theme/index.ts'
import type { PaperDocument, PaperLine, PaperOptions } from './document.ts'
import type { Letterhead } from './letterhead.ts'
import { receipt, type Receipt } from './receipt.ts'
import css from './sheet.css?inline'
import { sheet } from './sheet.ts'

export type { PaperDocument, PaperLine, PaperOptions, PaperPayment, PayMethod } from './document.ts'
export type { Letterhead } from './letterhead.ts'
export { rnPaperPayments, rnPayMethodOf, type PaidWith } from './payments.ts'
export type { Receipt } from './receipt.ts'
export { rnPaperDate } from './sheet.ts'

const isReceipt = (inv: PaperDocument | Receipt): inv is Receipt => inv.kind === 'payment'

/** One sheet of paper. Never fails: what is missing prints as a gap. */
export const rnPaperHtml = (
  inv: PaperDocument | Receipt, lines?: PaperLine[] | null, dist?: Letterhead | null, opts: PaperOptions = {},
): Markup => (isReceipt(inv) ? receipt(inv, dist ?? {}) : sheet(inv, lines ?? [], dist ?? {}, opts))

/** Where a page has other uses for the class `sheet`, the paper's rules hold only inside an element of class `rnPdf`. */
export const rnPaperStyle = (): void => addStyle('rnPaperCss', window.RN_PAPER_SCOPED ? css.replaceAll('.sheet', '.rnPdf .rnsheet') : css)

Object.assign(window, { rnPaperHtml, rnPaperStyle })
