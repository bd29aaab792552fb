// Shows the documents of a call as steps: the invoice first, then the OEM slip, then the credit memo.
import type { CallPaper } from '../../data/index.ts'
import { rnKindLabel, isInked } from '../../session/index.ts'
import { $, draw, html, type Markup } from '../../theme/index.ts'
import { page, whenChanged } from '../state.ts'

/** In which order the steps of a call (its "call strip") stand, by the kind of the document. */
const CS_ORDER = ['product', 'oem', 'credit']
const stepOrder = ({ kind }: CallPaper) => (CS_ORDER.includes(kind) ? CS_ORDER.indexOf(kind) : CS_ORDER.length)

/** How far a document of the call is: as the CSS class of its step, and in words. */
function csState(doc: CallPaper): [state: string, words: string] {
  if (doc.status === 'signed' || (doc.delivered_at && isInked(doc))) return ['done', 'done ✔']
  if (isInked(doc)) return ['next', 'signed — submit it']
  return doc.status === 'ordered' ? ['wait', 'with the warehouse'] : ['todo', 'to sign']
}

function step(doc: CallPaper, i: number): Markup {
  const isThis = doc.id === page.SHOWING?.id
  const [state, words] = csState(doc)
  /** The kind of goods that the document bills: `equipment` or `promo`. Ordinary products aren't named. */
  const more = doc.product_kind && doc.product_kind !== 'product' && ` · ${doc.product_kind}`
  return html`<li class="${state}">${i > 0 && html`<span aria-hidden="true">›</span>`}
    <button type="button" data-doc="${doc.id}" title="${isThis ? 'You are on this one' : 'Open it'}"${isThis && html` aria-current="step"`}>
      <span class="mark">${state === 'done' ? '✓' : i + 1}</span>
      <span><b>${rnKindLabel(doc.kind)}${more}</b> ${doc.document_no}<small>${isThis && 'this one · '}${words}</small></span></button></li>`
}

function drawCallStrip(): void {
  const steps = page
    .PAPER!.call.filter(({ status }) => status !== 'void')
    .sort((a, b) => stepOrder(a) - stepOrder(b) || a.created_at.localeCompare(b.created_at))
  $('callStrip').hidden = steps.length < 2
  draw($('callStrip'), steps.length < 2 ? html`` : html`<li class="muted">This call</li>${steps.map(step)}`)
}

export const wireStrip = (): void => whenChanged(['doc'], drawCallStrip)
