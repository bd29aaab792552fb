// The store's loan agreements and return receipts, newest first, below the tables of machines.
import { $, counted, draw, html, type Markup } from '../../../theme/index.ts'
import { isInked, machinesOn, papersOf, showPaper, undoneReturns, type MachinePaper, type PaperKind } from './sheet.ts'

/** How many machines the agreement or receipt names, including those whose return was undone. */
const machineCount = (kind: PaperKind, paper: MachinePaper) =>
  machinesOn(kind, paper).length + undoneReturns(paper).length

function paperRow(kind: PaperKind, paper: MachinePaper): Markup {
  const { status, signed_name } = paper
  const statePill = isInked(paper)
    ? html`<span class="pill good">signed${signed_name && ` · ${signed_name}`}</span>`
    : html`<span class="pill gold">${status}</span>`
  return html`<li>
    <span class="words">${'return_date' in paper ? paper.return_date : paper.agreement_date} · ${counted(machineCount(kind, paper), 'machine')}${'jurisdiction' in paper && html`<span class="muted"> · ${paper.jurisdiction}</span>`}</span>
    ${statePill} <button type="button" class="btn sm" data-paper="${paper.id}">Open</button></li>`
}

const paperList = (kind: PaperKind, heading: string) => {
  // Leaves out an agreement or receipt that lost its machines before anybody signed or printed it.
  const papers = papersOf(kind).filter(paper => machineCount(kind, paper) || isInked(paper) || paper.printed_at)
  return html`${
    papers.length > 0 &&
    html`<h3>${heading} (${papers.length})</h3><ul class="lines">${papers.map(paper => paperRow(kind, paper))}</ul>`
  }`
}

/** Draws both lists: the agreements, and the receipts. */
export function renderAgreements(): void {
  draw($('agrList'), paperList('agreement', 'Agreements'))
  draw($('retList'), paperList('return', 'Collected'))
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
