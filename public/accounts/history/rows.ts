// Draws the table of a store's past calls, with what was counted, ordered and lost on each.
import type { Row } from '../../data/index.ts'
import { money, rnCompleted, rnKindLabel, rnVoid, usDate, withCommas } from '../../session/index.ts'
import { html, type Markup } from '../../theme/index.ts'
import { catalogueLabel, resolveProduct } from '../shelf/lines.ts'
import { page } from '../state.ts'
import { returnToRecord } from '../views.ts'

/** A call at the store, past or still open. */
export type Call = Pick<
  Row<'rn_visits'>,
  | 'id'
  | 'visit_date'
  | 'week_ending'
  | 'status'
  | 'source'
  | 'notes'
  | 'updated_at'
  | 'created_at'
  | 'carried_by_rep'
  | 'outcome'
  | 'outcome_reason'
>
/** A part on the count sheet of a call. `par_at_visit`: its stock level. `lost_qty`: how many units the van could not supply. */
export type Line = Pick<
  Row<'rn_visit_lines'>,
  'id' | 'visit_id' | 'part_no' | 'par_at_visit' | 'counted' | 'ordered' | 'delivered' | 'lost_qty' | 'lost_unit_value'
>
/** A document of a call. */
export type Doc = Pick<
  Row<'rn_invoice_summary'>,
  | 'id'
  | 'visit_id'
  | 'document_no'
  | 'kind'
  | 'status'
  | 'invoice_total'
  | 'signed_at'
  | 'signed_on_paper'
  | 'delivered_at'
  | 'voided_at'
>

/** What the table shows besides the calls. */
interface History {
  /** By the call's id: the lines of its count sheet. */
  VH_LINES: Map<string, Line[]>
  /** By the call's id: its documents. */
  VH_DOCS: Map<string, Doc[]>
  /** The ids of the calls that are unfolded. */
  VH_OPEN: Set<string>
}

/** How much of a line was really delivered, which may be less than was ordered. A return is negative. */
const deliveredQty = ({ delivered, ordered }: Pick<Line, 'delivered' | 'ordered'>): number =>
  Number(delivered ?? ordered ?? 0)

interface Sums {
  /** How many lines were counted. */
  counted: number
  /** How many units the store got. */
  units: number
  /** How many units came back from the store. */
  returned: number
  /** How many units the store wanted and the van did not have. */
  lost: number
}

/** The sums of a call's lines. What the store has returned is added up apart from what it got. */
const sumsOf = (lines: Line[]): Sums => ({
  counted: lines.filter(({ counted }) => counted !== null).length,
  units: lines.reduce((sum, line) => sum + Math.max(0, deliveredQty(line)), 0),
  returned: lines.reduce((sum, line) => sum + Math.max(0, -deliveredQty(line)), 0),
  lost: lines.reduce((sum, { lost_qty }) => sum + Number(lost_qty ?? 0), 0),
})

/** The state of a document in one word, such as "signed". */
const stateOf = (doc: Doc): string => {
  if (doc.status === 'void') return 'void'
  if (rnCompleted(doc)) return 'completed'
  return doc.signed_at || doc.signed_on_paper ? 'signed' : (doc.status ?? '')
}

/** Links to the documents of a call. */
function vhDocLinks({ source }: Call, docs: Doc[]): Markup {
  if (!docs.length && source === 'import') {
    return html`<span class="muted" title="An imported call is history: it was billed in the old system and raises no paper here">billed outside Fieldhand</span>`
  }
  if (!docs.length) return html`—`
  const link = (doc: Doc) => {
    const state = stateOf(doc)
    const total = doc.kind === 'oem' || doc.invoice_total === null ? '' : ` ${money(Number(doc.invoice_total))}`
    return html`<div><a href="invoice.html?t=${page.TERR?.id}&i=${doc.id}${returnToRecord()}" class="${rnVoid(doc) && 'void'}"
      title="${rnKindLabel(doc.kind)}, ${state}">${doc.document_no || rnKindLabel(doc.kind)}</a> <small class="muted">${total} · ${state}</small></div>`
  }
  return html`${docs.toSorted((a, b) => (a.document_no ?? '').localeCompare(b.document_no ?? '')).map(link)}`
}

function stateCell(call: Call, { lost }: Sums): Markup {
  const { status, source, outcome, outcome_reason } = call
  const resume = `visit.html?a=${page.CURRENT?.id}&t=${page.TERR?.id}${returnToRecord()}`
  return html`${
    status === 'open'
      ? html`<span class="pill gold">in progress</span> <a class="btn sm" href="${resume}">Resume</a>`
      : html`<span class="pill good">${status}</span>`
  }
    ${source === 'import' && html`<span class="pill" title="Brought in from the Excel runsheet">runsheet</span>`}
    ${outcome === 'no_sale' && html`<span class="pill gold" title="${outcome_reason}">no sale</span>`}
    ${lost > 0 && html`<span class="pill gold" title="Parts the van could not supply">lost ${withCommas(lost)}</span>`}`
}

/** A moment as "8/31, 2:05 PM". */
const savedAt = (instant: string | null) =>
  instant &&
  new Date(instant).toLocaleString('en-US', { month: 'numeric', day: 'numeric', hour: 'numeric', minute: '2-digit' })

/** Whether a call's note was written by the import of a runsheet, not by a person. */
const isImportNote = (notes: string) => /^imported from the runsheet/i.test(notes)

/** What an unfolded call shows: lost sales, notes, and the parts that were counted or ordered. */
function callDetail({ outcome, outcome_reason, notes }: Call, lines: Line[]): Markup {
  const lostLines = lines.filter(({ lost_qty }) => Number(lost_qty ?? 0) > 0)
  const lostValue = ({ lost_unit_value, lost_qty }: Line) => Number(lost_unit_value ?? 0) * Number(lost_qty ?? 0)
  // The lines that were counted, and those of which the store got or returned anything.
  const workedLines = lines
    .filter(line => line.counted !== null || deliveredQty(line))
    .sort((a, b) => a.part_no.toUpperCase().localeCompare(b.part_no.toUpperCase()))
  // How much the store got, and below that what was ordered, if it differs.
  const orderedCell = (line: Line) =>
    html`<td class="n${deliveredQty(line) < 0 && ' gold'}">${deliveredQty(line) ? withCommas(deliveredQty(line)) : '—'}${
      line.delivered !== null &&
      Number(line.delivered) !== Number(line.ordered) &&
      html`<br><small class="muted">asked ${line.ordered ?? 0}</small>`
    }</td>`
  return html`
    ${outcome === 'no_sale' && html`<p><b>No sale.</b> ${outcome_reason}</p>`}
    ${
      lostLines.length > 0 &&
      html`<p><b>Lost — not on the van:</b> ${lostLines
        .map(
          line =>
            `${line.part_no} ×${withCommas(Number(line.lost_qty))}${lostValue(line) ? ` ($${lostValue(line).toFixed(2)})` : ''}`,
        )
        .join(', ')}</p>`
    }
    ${notes && !isImportNote(notes) && html`<p>${notes}</p>`}
    ${
      workedLines.length
        ? html`<table class="stacks" data-nosort><thead><tr><th>Part</th><th class="below">Description</th><th class="n">Stock level</th><th class="n">Counted</th><th class="n">Ordered</th></tr></thead>
        <tbody>${workedLines.map(
          line => html`<tr><td class="mono">${line.part_no}</td><td class="below">${catalogueLabel(resolveProduct(line.part_no))}</td>
          <td class="n">${line.par_at_visit ?? '—'}</td><td class="n">${line.counted ?? '—'}</td>${orderedCell(line)}</tr>`,
        )}</tbody></table>`
        : html`<p class="muted">Nothing was counted or ordered on this call.</p>`
    }`
}

function callRow(call: Call, { VH_LINES, VH_DOCS, VH_OPEN }: History): Markup {
  const lines = VH_LINES.get(call.id) ?? []
  const sums = sumsOf(lines)
  const isUnfolded = VH_OPEN.has(call.id)
  return html`<tr class="vh click" data-visit="${call.id}">
    <td><button type="button" class="btn quiet" aria-expanded="${String(isUnfolded)}">${isUnfolded ? '▾' : '▸'} ${usDate(call.visit_date)}</button></td>
    <td class="wide900">${usDate(call.week_ending) || '—'}</td>
    <td>${stateCell(call, sums)}</td>
    <td class="n wide600">${sums.counted || '—'}</td>
    <td class="n">${sums.units ? withCommas(sums.units) : '—'}${sums.returned > 0 && html`<br><small class="gold">${withCommas(sums.returned)} returning</small>`}</td>
    <td class="below">${vhDocLinks(call, VH_DOCS.get(call.id) ?? [])}${call.carried_by_rep && html`<div><small class="muted">carried by the rep</small></div>`}</td>
    <td class="wide900">${savedAt(call.updated_at)}</td>
  </tr>${isUnfolded && html`<tr class="vhMore"><td colspan="7">${callDetail(call, lines)}</td></tr>`}`
}

export const historyTable = (
  calls: Call[],
  history: History,
): Markup => html`<div class="scroll"><table class="calls stacks" data-nosort>
  <thead><tr><th>Called</th><th class="wide900">Week ending</th><th>State</th><th class="n wide600">Lines counted</th><th class="n">Units ordered</th>
    <th class="below">Paper</th><th class="wide900">Last saved</th></tr></thead>
  <tbody>${calls.map(call => callRow(call, history))}</tbody></table></div>`
