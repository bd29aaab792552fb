// Lists in the signature window what is signed for: the document that the window was opened on, and the call's other documents, unless these are
// signed, handed over or with the warehouse.
import type { CallPaper, PaperView } from '../../data/index.ts'
import { boxOf } from '../../page/index.ts'
import { rnKindLabel, money, isHanded } from '../../session/index.ts'
import { $, draw, html } from '../../theme/index.ts'

/** The documents that the signature window lists. The one that it was opened on comes first. */
let SIGN_DOCS: CallPaper[] = []

function docRow({ id, kind, document_no, customer_po, lines }: CallPaper, isMain: boolean) {
  const amounts = kind === 'oem' ? [] : lines.flatMap(({ amount }) => amount ?? [])
  return html`<div data-paper="${id}">
    <label class="tick"><input type="checkbox" checked${isMain && html` disabled`}> <span>${rnKindLabel(kind)} ${document_no}</span></label>
    <b>${amounts.length > 0 && money(Math.abs(amounts.reduce((sum, amount) => sum + Number(amount), 0)))}</b>
    <label class="f"><span>Customer PO</span> <input class="po" value="${isMain ? boxOf('poBox').value.trim() : customer_po}"
      placeholder="${SIGN_DOCS.length > 1 ? 'Customer PO' : 'their PO, if they give one'}" autocomplete="off" autocapitalize="characters" spellcheck="false"></label></div>`
}

export function drawSignDocs({ doc, call }: PaperView): void {
  /** The document that the signature window was opened on. */
  const own = call.find(({ id }) => id === doc.id)!
  // Documents that are with the warehouse are signed when the driver delivers the goods.
  const others = call.filter(one => one !== own && ['draft', 'issued'].includes(one.status) && !isHanded(one))
  SIGN_DOCS = [own, ...others]
  $('signDocs').className = others.length ? 'several' : ''
  draw($('signDocs'), html`${SIGN_DOCS.map((one, i) => docRow(one, !i))}`)
}

/** A document that is ticked in the signature window, to be signed for. */
export interface Chosen {
  paper: CallPaper
  /** The purchase order number as it was typed in the window. */
  po: string | null
}

/** A document's box in the window, by the document's id. */
const boxIn = (id: string, box: string) => $('signDocs').querySelector<HTMLInputElement>(`[data-paper="${id}"] ${box}`)!
const tickOf = (id: string) => boxIn(id, '[type=checkbox]')
const poBoxOf = (id: string) => boxIn(id, '.po')

export const signDocsChosen = (): Chosen[] =>
  SIGN_DOCS.filter(({ id }) => tickOf(id).checked).map(paper => ({
    paper,
    po: poBoxOf(paper.id).value.trim() || null,
  }))

/** What the window holds for each document: whether it is ticked, and its purchase order number. */
export const enteredDocs = () =>
  SIGN_DOCS.map(({ id }) => ({ id, isTicked: tickOf(id).checked, po: poBoxOf(id).value }))

/** Puts back what `enteredDocs` has answered before. The window has to list the same documents. */
export function enterDocs(docs: ReturnType<typeof enteredDocs>): void {
  for (const { id, isTicked, po } of docs) {
    tickOf(id).checked = isTicked
    poBoxOf(id).value = po
  }
}

/** Locks the choice of documents after an answer was lost. The signature may have landed for these, so it is sent again for the same ones. */
export function lockChosen(): void {
  for (const { id } of SIGN_DOCS) tickOf(id).disabled = true
}
