// What an account has on file besides its sales: documents, the old runsheets, machines on loan.
import { rnCompleted, rnKindLabel, rnVoid, totOf, usDate } from '../../session/index.ts'
import { counted, html, type Markup } from '../../theme/index.ts'
import { muted, usd } from '../figures.ts'
import { months } from '../span.ts'
import type { Account } from '../state.ts'
import type { Figures } from './read.ts'

/** An amount in whole dollars; a dash for 0 or none. */
const orDash = (amount: number | null | undefined) => (Number(amount) ? usd(amount) : muted('—'))

/** At most so many documents are listed. */
const maxShown = 12

export function documentsCard({ territory_id }: Account, { docs }: Figures): Markup {
  const shownDocs = docs
    .toSorted((a, b) => (b.doc_date ?? '').localeCompare(a.doc_date ?? '') || b.created_at.localeCompare(a.created_at))
    .slice(0, maxShown)
  const rowHtml = (doc: Figures['docs'][number]) => html`<tr>
    <td>${usDate(doc.doc_date)}</td>
    <td><a href="invoice.html?t=${territory_id}&amp;i=${doc.id}">${doc.document_no ?? '—'}</a></td>
    <td>${rnKindLabel(doc.kind)}</td>
    <td>${rnVoid(doc) ? 'void' : rnCompleted(doc) ? 'completed' : doc.status}</td>
    <td class="n">${doc.kind === 'oem' ? 'OEM' : usd(doc.invoice_total)}</td>
    <td class="n">${orDash(doc.incentive_total)}</td>
  </tr>`
  return html`<section id="documentsCard" class="card">
    <h2>Recent documents</h2>
    ${
      shownDocs.length
        ? html`<p class="sub">The last ${shownDocs.length} raised on this account, any state. Open one on the Invoices tab.</p>
        <div class="scroll"><table>
          <thead><tr><th>Date</th><th>Document</th><th>Kind</th><th>State</th><th class="n">Total</th><th class="n">Spiff</th></tr></thead>
          <tbody>${shownDocs.map(rowHtml)}</tbody>
        </table></div>`
        : html`<p class="muted">No documents on this account yet.</p>`
    }
  </section>`
}

/** `bought`: what the old runsheets say that the account bought, a row for each month. */
export function monthsCard({ months: bought }: Figures): Markup | false {
  const years = [...new Set(bought.map(({ year }) => year))].sort((a, b) => a - b).slice(-3)
  const rowHtml = (year: number) => {
    const monthsOfYear = bought.filter(month => month.year === year)
    return html`<tr>
      <td>${year}</td>
      ${months.map((_, i) => {
        const cost = totOf(
          monthsOfYear.filter(({ month }) => month === i + 1),
          'cost',
        )
        return html`<td class="n">${orDash(cost)}</td>`
      })}
      <td class="n">${usd(totOf(monthsOfYear, 'cost'))}</td><td class="n">${totOf(monthsOfYear, 'visits')}</td>
    </tr>`
  }
  return (
    years.length > 0 &&
    html`<section id="monthsCard" class="card">
      <h2>Purchases by month, off the old runsheets</h2>
      <p class="sub">The Invoice tab's figure per call, summed by month, for the last ${counted(years.length, 'year')} the cards cover. History has the products and the revenue guide.</p>
      <div class="scroll"><table class="weeks" data-nosort>
        <thead><tr><th>Year</th>${[...months, 'Total', 'Calls'].map(heading => html`<th class="n">${heading}</th>`)}</tr></thead>
        <tbody>${years.map(rowHtml)}</tbody>
      </table></div>
    </section>`
  )
}

export function machinesCard({ machines }: Figures): Markup | false {
  const byAge = machines.toSorted((a, b) => (a.placed_on ?? '').localeCompare(b.placed_on ?? ''))
  return (
    machines.length > 0 &&
    html`<section id="machinesCard" class="card">
      <h2>Equipment on loan</h2>
      <p class="sub">Vessen &amp; Orby's machines in this building, at the cost they went out at. Returns and agreements are on the account.</p>
      <div class="scroll"><table>
        <thead><tr><th>Machine</th><th>Description</th><th>Serial</th><th>Placed</th><th class="n">Cost</th></tr></thead>
        <tbody>${byAge.map(
          ({
            part_no,
            description,
            serial_no,
            placed_on,
            cost,
          }) => html`<tr><td class="mono">${part_no}</td><td>${description}</td><td>${serial_no}</td>
            <td>${usDate(placed_on)}</td><td class="n">${cost === null ? muted('—') : usd(cost)}</td></tr>`,
        )}</tbody>
      </table></div>
    </section>`
  )
}
