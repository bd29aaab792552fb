// The store's loan agreements and return receipts, newest first, below the tables of machines.
import { $, counted, draw, html, type Markup } from '../../../theme/index.ts'
import { isInked, machinesOn, papersOf, showPaper, undoneOn, type Kind, type MachinePaper } from './sheet.ts'

const machinesIn = (kind: Kind, paper: MachinePaper) => machinesOn(kind, paper).length + undoneOn(paper).length

function row(kind: Kind, paper: MachinePaper): Markup {
  const { status, signed_name } = paper
  const state = isInked(paper)
    ? html`<span class="pill good">signed${signed_name && ` · ${signed_name}`}</span>`
    : html`<span class="pill gold">${status}</span>`
  return html`<li>
    <span class="words">${'return_date' in paper ? paper.return_date : paper.agreement_date} · ${counted(machinesIn(kind, paper), 'machine')}${'jurisdiction' in paper && html`<span class="muted"> · ${paper.jurisdiction}</span>`}</span>
    ${state} <button type="button" class="btn sm" data-paper="${paper.id}">Open</button></li>`
}

const list = (kind: Kind, heading: string) => {
  // Leaves out an agreement or receipt that lost its machines before anybody signed or printed it.
  const papers = papersOf(kind).filter(paper => machinesIn(kind, paper) || isInked(paper) || paper.printed_at)
  return html`${
    papers.length > 0 &&
    html`<h3>${heading} (${papers.length})</h3><ul class="lines">${papers.map(paper => row(kind, paper))}</ul>`
  }`
}

export function renderAgreements(): void {
  draw($('agrList'), list('agreement', 'Agreements'))
  draw($('retList'), list('return', 'Collected'))
}

export function wireLists(): void {
  for (const [id, kind] of [
    ['agrList', 'agreement'],
    ['retList', 'return'],
  ] as const)
    $(id).addEventListener('click', event => {
      const pressed = (event.target as Element).closest<HTMLElement>('[data-paper]')
      const paper = papersOf(kind).find(({ id: one }) => one === pressed?.dataset.paper)
      if (paper) void showPaper(kind, paper)
    })
}
