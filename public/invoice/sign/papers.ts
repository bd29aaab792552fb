// What a signature covers: the document that the window was opened on, and the call's other paper that is still at the counter.
import { boxOf, writePo } from '../../page/index.ts'
import { rnKindLabel, money, isHanded } from '../../session/index.ts'
import { $, draw, element, html } from '../../theme/index.ts'
import { callSiblings, type Sibling } from '../doc/call.ts'
import { page, type Doc } from '../state.ts'

interface SignDoc {
  id: string
  document_no: string
  po: string
  main: boolean
}

let SIGN_DOCS: SignDoc[] = []

function add(doc: Doc | Sibling, main: boolean, typed = doc.customer_po ?? ''): void {
  const { id, kind, document_no, customer_po } = doc
  SIGN_DOCS.push({ id, document_no: document_no ?? '', po: customer_po ?? '', main })
  const total = page.ROWS.find(row => row.id === id)?.invoice_total ?? null
  $('signDocs').append(
    element(html`<div data-paper="${id}">
    <label class="tick"><input type="checkbox" checked${main && html` disabled`}> <span>${rnKindLabel(kind)} ${document_no}</span></label>
    <b>${total !== null && money(Math.abs(total))}</b>
    <label class="f"><span>Customer PO</span> <input class="po" value="${typed}" placeholder="their PO, if they give one"
      autocomplete="off" autocapitalize="characters" spellcheck="false"></label></div>`),
  )
}

/** The main document's box stands at once and stays, whatever is typed in it when the others are known. */
export async function drawSignDocs(doc: Doc): Promise<void> {
  SIGN_DOCS = []
  const these = SIGN_DOCS
  draw($('signDocs'), html``)
  $('signDocs').className = ''
  add(doc, true, boxOf('poBox').value.trim())
  // Paper that is with the warehouse is signed at the door.
  const others = (await callSiblings(doc)).filter(one => ['draft', 'issued'].includes(one.status) && !isHanded(one))
  if (SIGN_DOCS !== these || !others.length) return
  for (const other of others) add(other, false)
  $('signDocs').className = 'several'
  for (const box of $('signDocs').querySelectorAll<HTMLInputElement>('.po')) box.placeholder = 'Customer PO'
}

export type Chosen = SignDoc & { poNew: string }

export function signDocsChosen(): Chosen[] {
  return SIGN_DOCS.flatMap(doc => {
    const row = $('signDocs').querySelector(`[data-paper="${doc.id}"]`)!
    return row.querySelector<HTMLInputElement>('[type=checkbox]')!.checked
      ? { ...doc, poNew: row.querySelector<HTMLInputElement>('.po')!.value.trim() }
      : []
  })
}

/** Before the ink, and for each document its own. Answers what kept one from being written. */
export async function signPoFirst(chosen: Chosen[]): Promise<string | null> {
  for (const { id, document_no, po, poNew } of chosen) {
    if (poNew === po) continue
    const why = await writePo(id, poNew || null)
    if (why) return `PO not saved${chosen.length > 1 ? ` on ${document_no || 'a document'}` : ''}: ${why}`
    SIGN_DOCS.find(doc => doc.id === id)!.po = poNew
  }
  return null
}
