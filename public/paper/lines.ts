// Draws the lines of a document. Each kind of document has its own columns.
import { html, type Markup } from '../theme/index.ts'
import type { PaperLine } from './document.ts'
import type { SheetKind } from './sheet-kinds.ts'
import { gap, mono } from './letterhead.ts'
import { figure, rnpDate, rnpMoney } from './words.ts'

/** A column of the table with a document's lines. `isFigure` aligns it to the right. */
interface Column {
  heading: string
  cell: (line: PaperLine) => unknown
  isFigure?: true
}

const faint = (words: string) => html`<span class="faint">${words}</span>`
const partNumber: Column['cell'] = ({ part_no }) => mono(part_no)
const isGiven = (value: unknown) => value !== null && value !== undefined && value !== ''

/** The columns of invoices, slips, credit memos and orders. */
function goodsColumns({ isPriced, sign }: SheetKind): Column[] {
  const columns: Column[] = [
    { heading: 'Item Number', cell: partNumber },
    { heading: '', cell: descriptionCell },
    { heading: 'Unit', cell: ({ unit }) => unit || 'EACH' },
    {
      heading: 'Quantity',
      isFigure: true,
      cell: ({ qty, qty_asked }) =>
        html`${isGiven(qty) && figure(qty) * sign}${
          isGiven(qty_asked) && figure(qty_asked) !== figure(qty) && html`<small>asked ${qty_asked}</small>`
        }`,
    },
  ]
  if (!isPriced) return columns
  return [
    ...columns,
    {
      heading: 'Price',
      isFigure: true,
      cell: ({ unit_price, unit_incentive }) =>
        isGiven(unit_price) ? rnpMoney(figure(unit_price) + figure(unit_incentive)) : gap('no price'),
    },
    { heading: 'Amount', isFigure: true, cell: ({ amount }) => isGiven(amount) && rnpMoney(figure(amount) * sign) },
  ]
}

function descriptionCell({ description, serials, note }: PaperLine): Markup {
  const serialNumbers = (serials ?? []).flatMap(serial => serial?.trim() || [])
  return html`${description}
    ${serialNumbers.length > 0 && html`<small>S/N: ${serialNumbers.join(', ')}</small>`}
    ${note?.trim() && html`<small>Note: ${note.trim()}</small>`}`
}

/** The columns that agreements and return receipts share. */
const machineColumns: Column[] = [
  { heading: 'Items', cell: partNumber },
  { heading: '', cell: ({ description }) => description },
  { heading: 'Serial No.', cell: ({ serial_no }) => (serial_no ? mono(serial_no) : faint('—')) },
]

const costColumn: Column = {
  heading: 'Cost',
  isFigure: true,
  cell: ({ amount }) => (isGiven(amount) ? rnpMoney(amount) : gap('no cost')),
}

/** The columns of an agreement on machines that are lent. */
const loanColumns = ({ isPriced }: SheetKind): Column[] => [
  ...machineColumns,
  { heading: 'Date', cell: ({ placed_on }) => mono(rnpDate(placed_on)) },
  ...(isPriced ? [costColumn] : []),
]

/** The words for the state in which a machine came back. */
const conditions: Record<string, string> = {
  unusable: 'Unusable',
  needs_work: 'Needs work',
  good: 'Good',
  excellent: 'Excellent',
}

const returnColumns: Column[] = [
  ...machineColumns,
  { heading: 'Condition', cell: ({ condition }) => html`<b>${conditions[condition ?? ''] ?? '—'}</b>` },
  {
    heading: 'Fittings',
    cell: line => html`${fittings(line)}${line.note && html`<small class="found">${line.note}</small>`}`,
  },
]

/** Says whether all fittings came back with a machine. "Not said" isn't the same as nothing missing. */
function fittings({ fittings_complete: complete, fittings_missing: missing }: PaperLine): unknown {
  if (complete) return 'All there'
  return complete === false ? `Missing${missing ? `: ${missing}` : ' some'}` : faint('not said')
}

const collator = new Intl.Collator(undefined, { sensitivity: 'base' })

/** Draws the lines of a document as a table. `name`: the heading of the table on each further sheet. */
export function linesTable(lines: PaperLine[], kind: SheetKind, name: unknown): Markup {
  const columns =
    kind.name === 'agreement' ? loanColumns(kind) : kind.name === 'return' ? returnColumns : goodsColumns(kind)
  const rows =
    kind.name === 'agreement' ? lines : lines.toSorted((a, b) => collator.compare(a.part_no ?? '', b.part_no ?? ''))
  const aligned = ({ isFigure }: Column) => isFigure && html` class="num"`
  return html`<table class="lines">
    <thead>
      <tr class="again"><td colspan="${columns.length}">${name}</td></tr>
      <tr>${columns.map(column => (column.heading ? html`<th${aligned(column)}>${column.heading}</th>` : html`<td></td>`))}</tr>
    </thead>
    <tbody>${
      rows.length
        ? rows.map(
            line => html`<tr>${columns.map(column => html`<td${aligned(column)}>${column.cell(line)}</td>`)}</tr>`,
          )
        : html`<tr><td colspan="${columns.length}">${gap('No lines.')}</td></tr>`
    }</tbody>
    ${rows.length > 0 && columns.some(({ heading }) => heading === 'Quantity') && totalQty(rows, kind, columns.length)}
  </table>`
}

/** The last row, with the sum of all quantities. `width`: how many columns the table has. */
function totalQty(lines: PaperLine[], { sign }: SheetKind, width: number): Markup {
  const total = Number(lines.reduce((sum, { qty }) => sum + figure(qty), 0).toFixed(2)) * sign
  return html`<tfoot><tr><td colspan="3" class="num"><b>Total Qty:</b></td><td class="num"><b>${total}</b></td>${
    width > 4 && html`<td colspan="${width - 4}"></td>`
  }</tr></tfoot>`
}
