// Makes a PDF of documents. That is done on the device, so it works without signal.
import { element, html, type Markup } from '../theme/index.ts'
import { breakSheets } from './break.ts'
import { rnPaperStyle } from './style.ts'

/** The loading of the PDF library. It is large, so it begins only when somebody mails paper. */
let RN_PDF_LIB: Promise<void> | null = null

export function rnPdfLib(): Promise<void> {
  if (window.html2pdf) return Promise.resolve()
  return (RN_PDF_LIB ??= new Promise((done, failed) => {
    const script = document.createElement('script')
    script.src = import.meta.resolve('./html2pdf.js')
    script.onload = () => done()
    script.onerror = () => {
      script.remove()
      RN_PDF_LIB = null
      failed(new Error('the PDF maker could not be loaded'))
    }
    document.head.append(script)
  }))
}

/**
 * The elements that the PDF library leaves out: everything on the page but the paper. The library copies the page to take a picture of the paper, and
 * copying a long list would take longer than the paper itself.
 */
const ignoreElements = (one: Element) => one.parentElement === document.body && !one.matches('.html2pdf__overlay')

/** What the PDF library is told. Lengths are in inches. */
const settings = {
  margin: 0.45,
  // Don't add `windowWidth`: the picture would be blank.
  html2canvas: { scale: 2, useCORS: true, backgroundColor: '#ffffff', logging: false, ignoreElements },
  image: { type: 'jpeg', quality: 0.95 },
  jsPDF: { unit: 'in', format: 'letter', orientation: 'portrait' },
  pagebreak: {
    mode: ['css'],
    before: '.rnPdfDoc + .rnPdfDoc, .lines ~ .lines',
    avoid: ['tr', '.foot', '.notes', '.sign', '.terms'],
  },
} as const

/** Makes one PDF of several documents. Each begins on a new page. */
export async function rnPaperPdf(sheets: Markup[], name = 'Fieldhand.pdf'): Promise<File> {
  rnPaperStyle()
  await rnPdfLib()
  const paper = element(
    html`<div class="rnPdf">${sheets.map(sheet => html`<div class="rnPdfDoc">${sheet}</div>`)}</div>`,
  )
  await Promise.allSettled([...paper.querySelectorAll('img')].map(picture => picture.decode()))
  breakSheets(paper)
  const pdf = (await window.html2pdf!()
    .set({ filename: name, ...settings })
    .from(paper)
    .outputPdf('blob')) as Blob
  return new File([pdf], name, { type: 'application/pdf' })
}

/** A file name that mail programs, Windows and Android all take. */
export const rnPdfName = (text?: string | null): string =>
  `${(text || 'Fieldhand')
    .replace(/[\\/:*?"<>|]+/g, '-')
    .replace(/\s+/g, ' ')
    .trim()
    .slice(0, 110)}.pdf`
