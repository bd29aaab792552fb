// The review of a commission report: what it says, and what filling the grid from it would do. Nothing fills the grid before somebody has seen it.
import { money, sum, tidy } from '../../../session/index.ts'
import { $, counted, html, redraw as drawChanges, type Markup } from '../../../theme/index.ts'
import { cardContent, spiff } from '../state.ts'
import { fillGrid } from './fill.ts'
import type { ReportPayee, ReportPayees, ReportSection } from './plan.ts'
import type { Report, SoldLine, SubtotalCheck } from './read.ts'
import { agreesWithSubtotal, payeeName, sectionName, warningsOf } from './warnings.ts'

/** A commission report that was read, and waits until somebody has checked it. */
export interface Review {
  report: Report
  /** Whom the report pays, and who of the account's people they are. */
  reportPayees: ReportPayees
  /** The name of the account on which the report was dropped. */
  account: string
  /** The warning that some of the commission report's days were imported before; null without one. */
  earlier: Markup | null
}

const moneyOrDash = (amount: number) => (amount ? money(amount) : '—')

/** Whether the services that were read agree with the commission report's own subtotal, in words. */
function subtotalNote(check: SubtotalCheck): Markup {
  if (check.stated === null) return html`<span class="muted">no subtotal to check against</span>`
  return agreesWithSubtotal(check)
    ? html`<span class="good">agrees with the file</span>`
    : html`<span class="gold">file says ${tidy(check.stated)}</span>`
}

function sectionRow({ services, money: paid }: Report, type: string, lines: SoldLine[]): Markup {
  const counts = services.get(type)!
  return html`<tr>
    <td>${sectionName(type)}</td>
    <td class="n">${new Set(lines.map(payeeName)).size}</td>
    <td class="n">${lines.length}</td>
    <td class="below" data-label="Services">${tidy(counts.readSum)} ${subtotalNote(counts)}</td>
    <td class="n"><b>${money(paid.get(type)!.readSum)}</b></td>
  </tr>`
}

function sectionsTable(report: Report): Markup {
  const types = [...report.services.keys()].sort()
  return html`<div class="scroll"><table class="stacks" data-nosort>
    <thead><tr><th>Section</th><th class="n">People</th><th class="n">Lines</th><th class="below">Services</th><th class="n">Amount</th></tr></thead>
    <tbody>${types.map(type =>
      sectionRow(
        report,
        type,
        report.lines.filter(line => line.type === type),
      ),
    )}</tbody>
  </table></div>`
}

/** The total that the commission report itself states for a payee, and whether the payee's lines add up to it. */
function statedWords({ stated, spiff: spiffMoney, oem }: ReportPayee): Markup | string {
  if (stated === null) return '—'
  return Math.abs(stated - spiffMoney - oem) > 0.005
    ? html`<span class="gold">file says ${money(stated)}</span>`
    : html`${money(stated)} <span class="good">✓</span>`
}

const payeeRow = (payee: ReportPayee): Markup => html`<tr>
  <td>${payee.name} ${
    payee.person
      ? payee.isRemembered && html`<span class="muted">= ${payee.person.name}, remembered</span>`
      : html`<span class="gold">new</span>`
  }</td>
  <td class="n">${moneyOrDash(payee.spiff)}</td>
  <td class="n">${moneyOrDash(payee.oem)} ${payee.oem !== 0 && payee.brand}</td>
  <td class="n">${statedWords(payee)}</td>
</tr>`

function payeesTable({ type, payees: all }: ReportSection, { money: paid }: Report): Markup {
  const stated = paid.get(type)?.stated ?? null
  return html`<div class="scroll"><table class="stacks" data-nosort>
    <thead><tr><th>${sectionName(type)}</th><th class="n">Spiff</th><th class="n">OEM</th><th class="n">The file’s own total</th></tr></thead>
    <tbody>${all.map(payeeRow)}</tbody>
    <tfoot><tr><td>Total</td><td class="n">${money(sum(all.map(payee => payee.spiff)))}</td>
      <td class="n">${money(sum(all.map(({ oem }) => oem)))}</td><td class="n">${stated === null ? '—' : money(stated)}</td></tr></tfoot>
  </table></div>`
}

function payeeNotes({ sections: all, parts }: ReportPayees): Markup {
  // For each section, a paragraph with the payees who are not among the account's people.
  const strangers = all.flatMap(({ type, payees: some }) => {
    const names = some.filter(({ person }) => !person).map(({ name }) => name)
    return names.length
      ? html`<p><b>${sectionName(type)}</b> — will add ${counted(names.length, 'payee')} not on this account: ${names.join(', ')}</p>`
      : []
  })
  const hasParts = parts.spiff !== 0 || parts.oem !== 0
  return html`${strangers}${
    hasParts &&
    html`<p><b>Parts</b> — ${money(parts.spiff)} spiff${parts.oem !== 0 && ` and ${money(parts.oem)} ${parts.brand ?? 'OEM'}`}, which the report never breaks down by person. Split it below.</p>`
  }`
}

function reviewHtml({ report, reportPayees, account, earlier }: Review): Markup {
  return html`<p><b>${report.title || report.file}</b>${report.period && ` covers ${report.period}`}</p>
    ${sectionsTable(report)}
    ${warningsOf(report, account).map(warning => html`<p class="gold">${warning}</p>`)}
    ${earlier && html`<p class="gold">${earlier}</p>`}
    ${reportPayees.sections.map(section => payeesTable(section, report))}
    ${payeeNotes(reportPayees)}
    <div class="row">
      <button type="button" class="btn go" data-act="fillGrid">Fill the grid</button>
      <button type="button" class="btn" data-act="closeReview">Cancel</button>
    </div>`
}

export function drawReview(): void {
  const { REVIEW } = spiff
  $('spiffReview').hidden = !REVIEW || cardContent() !== 'grids'
  drawChanges($('spiffReview'), REVIEW && 'report' in REVIEW ? reviewHtml(REVIEW) : html`${REVIEW}`)
}

/** Shows what a commission report says and what filling the grid from it would do, or a message in its place; null hides both. */
export function showReview(review: typeof spiff.REVIEW): void {
  spiff.REVIEW = review
  drawReview()
}

export async function fillFromReview(): Promise<void> {
  const { REVIEW } = spiff
  if (REVIEW && 'report' in REVIEW) await fillGrid(REVIEW.report, REVIEW.reportPayees)
}
