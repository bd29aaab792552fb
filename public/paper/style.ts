import { addStyle } from '../theme/index.ts'
import css from './sheet.css?inline'

/** Where a page has other uses for the class `sheet`, the paper's rules hold only inside an element of class `rnPdf`. */
const scoped = () => css.replaceAll('.rnPdf .sheet', '.sheet').replaceAll('.sheet', '.rnPdf .rnsheet')

export const rnPaperStyle = (): void => addStyle('rnPaperCss', window.RN_PAPER_SCOPED ? scoped() : css)
