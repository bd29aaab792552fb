// Draws the document on screen: its title, its status, and its paper as it is printed.
import { rnPaperHtml, rnPaperStyle } from '../../paper/index.ts'
import { rnKindLabel, usDate } from '../../session/index.ts'
import { $, draw, html } from '../../theme/index.ts'
import { docStatusPill } from '../pills.ts'
import { page, whenChanged } from '../state.ts'
import { toList } from '../leave.ts'

function drawHead(): void {
  const { kind, document_no, doc_date } = page.SHOWING!
  const name = `${rnKindLabel(kind)} ${document_no || usDate(doc_date)}`
  $('docTitle').textContent = name
  draw(
    $('crumbDoc'),
    html`<a href="app.html">Home</a> › <a href="invoice.html?t=${page.TERR?.id}" class="toList">Invoices</a> › ${name}`,
  )
  draw($('docStatus'), docStatusPill(page.SHOWING!))
}

function drawPaper(): void {
  if (page.SHOWING) draw($('sheet'), rnPaperHtml(page.SHOWING, page.LINES, page.DIST))
}

export function wireHead(): void {
  rnPaperStyle()
  whenChanged(['doc'], drawHead)
  whenChanged(['doc', 'paper'], drawPaper)
  $('crumbDoc').addEventListener('click', event => {
    if (!(event.target as Element).closest('.toList')) return
    event.preventDefault()
    toList()
  })
}
