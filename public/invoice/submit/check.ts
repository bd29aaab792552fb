// The dialog before Submit, which sums up the document. It only opens when there is something to ask.
import { boxOf, missingMark, signedBy, typedIn } from '../../page/index.ts'
import { closeModal, openModal, rnKindLabel, money, usDate } from '../../session/index.ts'
import { $, counted, draw, html, rnLoading, type Markup } from '../../theme/index.ts'
import type { CallPaper } from '../../data/index.ts'
import { isWriteoff, mayChangeClosedPo, page } from '../state.ts'

type Line = CallPaper['lines'][number]

/** The document's lines, total, purchase order number, signer and date, as rows of a table. */
function factsOf(doc: CallPaper): Markup {
  const { lines } = doc
  const sum = (figure: (line: Line) => number) => lines.reduce((total, line) => total + figure(line), 0)
  const total = sum(({ amount, qty, unit_price }) => Number(amount) || Number(qty) * Number(unit_price ?? 0))
  const rows: [string, Markup | string][] = [
    [
      'Lines',
      `${counted(lines.length, 'line')}, ${counted(
        sum(({ qty }) => Number(qty)),
        'unit',
      )}`,
    ],
    [doc.kind === 'credit' ? 'Credit' : 'Total', money(Math.abs(total))],
    [
      'Customer PO',
      doc.customer_po ||
        missingMark(`none — ${mayChangeClosedPo() ? 'you can still' : 'only the office can'} add one after submitting`),
    ],
    ['Signed by', signedBy(doc)],
    ['Date', usDate(doc.doc_date) + (doc.week_ending ? ` · week ending ${usDate(doc.week_ending)}` : '')],
  ]
  return html`${rows.map(([what, value]) => html`<tr><th scope="row">${what}</th><td>${value}</td></tr>`)}`
}

/** Closes the dialog before Submit, and answers `confirmSubmit`: with the document's note, or with null if the rep goes back. */
let resolveNote: (note: string | null) => void = () => {}

/** Opens the dialog before Submit. Answers the document's note as it stands there when the rep presses Submit, or null if the rep goes back. */
export function confirmSubmit(doc: CallPaper, question: string): Promise<string | null> {
  const account = page.ROWS.find(({ id }) => id === doc.id)?.account_name ?? 'this account'
  $('submitSub').textContent = `${rnKindLabel(doc.kind)} ${doc.document_no ?? usDate(doc.doc_date)} — ${account}`
  draw($('submitFacts'), factsOf(doc))
  $('submitAsk').textContent = question
  $('submitNoteWrap').hidden = !isWriteoff()
  boxOf('submitNote').value = doc.notes ?? ''
  // The loading bar stops while the rep reads the question.
  rnLoading(false)
  return new Promise(resolve => {
    resolveNote = note => {
      rnLoading(true)
      closeModal('mSubmit')
      resolve(note)
    }
    openModal('mSubmit')
  })
}

export function wireCheck(): void {
  $('submitBack').addEventListener('click', () => resolveNote(null))
  $('submitGo').addEventListener('click', () => resolveNote(typedIn('submitNote')))
}
