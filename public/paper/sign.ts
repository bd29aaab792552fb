// Draws the part of a sheet where people sign.
import { rnToday } from '../session/index.ts'
import { html, type Markup } from '../theme/index.ts'
import type { PaperDocument } from './document.ts'
import { isEquipment, type SheetKind } from './sheet-kinds.ts'
import { gap, legalName, type Letterhead } from './letterhead.ts'
import { rnpDate } from './words.ts'

const blankLine = html`<span class="rule"></span>`

/** The picture of a signature. */
const ink = (signature: string) => html`<img class="sigimg" src="${signature}" alt="signature">`
/** Says that the store has signed a printed copy. */
const signedCopyWords = ({ signed_on_paper }: PaperDocument) =>
  signed_on_paper && html` <small>(signed copy on file)</small>`

export const signBlock = (inv: PaperDocument, kind: SheetKind, dist: Letterhead): Markup =>
  isEquipment(kind)
    ? bothSides(inv, kind, dist)
    : html`
  <div class="sign">
    <div>Received by: ${inv.received_by}${inv.signature && ink(inv.signature)}${signedCopyWords(inv)}</div>
    <div>Date: ${inv.delivered_at && new Date(inv.delivered_at).toLocaleString('en-US')}</div>
    <div>Delivered by: ${inv.delivered_by_name}</div>
  </div>`

/** Papers on machines are signed by both sides. The distributor signs with a pen, so there is only a line for that. */
function bothSides(inv: PaperDocument, { name }: SheetKind, dist: Letterhead): Markup {
  const isLoan = name === 'agreement'
  return html`<div class="sign both">
    <div>
      <b>${legalName(dist)}</b>
      <div>${isLoan ? 'By' : 'Collected by'}: ${blankLine}</div>
      ${isLoan && html`<div>Name: ${dist.signatory_name || gap('[no signatory set]')}</div><div>Title: ${dist.signatory_title}</div>`}
    </div>
    <div>
      <b>${isLoan ? 'Accepted and Agreed' : 'Released by'}:</b>
      <div>${inv.bill_to_name}</div>
      <div>By: ${inv.signature ? ink(inv.signature) : blankLine}${signedCopyWords(inv)}</div>
      <div>Name: ${inv.signed_name}</div>
      <div>Title: ${inv.signed_title}</div>
      <div>Date: ${inv.signed_at ? rnpDate(rnToday(inv.signed_at)) : blankLine}</div>
    </div>
  </div>`
}
