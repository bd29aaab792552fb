// What an account bought, week by week or by month.
import { rnCompleted, totOf } from '../../session/index.ts'
import { html, type Markup } from '../../theme/index.ts'
import { chart, legend } from '../chart.ts'
import { muted, usd } from '../figures.ts'
import { afterCards } from '../runsheets.ts'
import { callSales, docSales, slipSales, weeksOf } from '../sales.ts'
import { columnsOf, isByMonth } from '../span.ts'
import { page } from '../state.ts'
import { cardWords, oemWords } from '../words.ts'
import type { Figures } from './read.ts'

export function salesCard({ docs, visits }: Figures): Markup {
  /** `CARDS`: the calls on the old runsheets in the chosen weeks (`WEEKS`). `OEMV`: what each OEM slip is worth. */
  const { WEEKS, CARDS, OEMV } = page
  const isMonths = isByMonth(WEEKS)
  const columns = columnsOf(WEEKS)
  const completedDocs = docs.filter(rnCompleted)
  /** The completed documents without those whose sales are on the old runsheets. */
  const countedDocs = completedDocs.filter(afterCards(CARDS))
  /** An entry for each document, slip and call. */
  const sales = [...docSales(countedDocs), ...slipSales(countedDocs, OEMV), ...callSales(visits)]
  /** The sums of each chosen week. */
  const weeks = weeksOf(WEEKS, { sales, cards: CARDS })
  /** Sorts rows that each have a week into the columns of the table. */
  const inColumn = <Found extends { week: string }>(found: Found[]) =>
    columns.map(column => found.filter(({ week }) => column.weeks.includes(week)))
  /** One of the figures, summed for each column. */
  const figures = (field: 'reg' | 'regNet' | 'oem' | 'oemNet' | 'calls') =>
    inColumn(weeks).map(own => totOf(own, field))
  /** How many completed documents each column has. */
  const documentCounts = inColumn(completedDocs.map(({ week_ending }) => ({ week: week_ending ?? '' }))).map(
    own => own.length,
  )
  const rowHtml = (label: string, row: number[], format: (n: number) => string | number = usd) =>
    html`<tr><td>${label}</td>${row.map(n => html`<td class="n">${n ? format(n) : muted('—')}</td>`)}
      <td class="n"><b>${format(row.reduce((all, n) => all + n, 0))}</b></td></tr>`
  const labels = columns.map(({ label }) => label)
  return html`<section id="salesCard" class="card">
    <h2>Sales by ${isMonths ? 'month' : 'week'}</h2>
    <p class="sub">Completed documents (signed and submitted), by the week the sale was filed under${isMonths && ', summed into the month each week ends in'}. Regular and OEM are kept apart, each as invoiced and as V&amp;O net (invoiced less the spiff). An OEM slip states quantities only, so OEM is priced from the account's price list.${cardWords()}${oemWords(docs)}</p>
    ${chart(labels, figures('reg'), figures('oem'))}
    ${legend}
    <div class="scroll"><table class="weeks" data-nosort>
      <thead><tr><td></td>${labels.map(label => html`<th class="n">${label}</th>`)}<th class="n">Total</th></tr></thead>
      <tbody>
        ${rowHtml('Regular invoiced', figures('reg'))}
        ${rowHtml('Regular V&O net', figures('regNet'))}
        ${rowHtml('OEM invoiced', figures('oem'))}
        ${rowHtml('OEM V&O net', figures('oemNet'))}
        ${rowHtml('Documents', documentCounts, Number)}
        ${rowHtml('Calls', figures('calls'), Number)}
      </tbody>
    </table></div>
  </section>`
}
