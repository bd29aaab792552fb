// A table of three years side by side, with a row for each month.
import { html, type Markup } from '../../../theme/index.ts'
import { sumTo } from '../../figures.ts'
import { MON, pct, pctCell, usd } from '../../formats.ts'

/** A year's column: an amount for each month and, if they are known, how many calls there were. */
interface Year {
  year: number
  months: readonly number[]
  calls?: readonly number[] | undefined
}

/**
 * Draws a table with the months of several years side by side. `years`: the newest comes first. `upto`: how many months of the newest year are
 * compared with the year before. `isIncomplete`: some purchases of the newest year are unknown, so its sum is not compared.
 */
export function monthsTable(years: Year[], upto: number, isIncomplete = false): Markup {
  const [newest, yearBefore] = years as [Year, Year]
  /** The cells of one row: each year's amount, and its calls if they are known. */
  const figures = (money: (months: readonly number[]) => string, calls: (months: readonly number[]) => number) =>
    years.map(
      year =>
        html`<td class="n">${money(year.months)}</td>${year.calls && html`<td class="n muted">${calls(year.calls) || ''}</td>`}`,
    )
  const month = (name: string, i: number) => {
    // A month that is still running is not compared with a whole one.
    const change =
      i < upto && newest.months[i] && yearBefore.months[i] ? pct(newest.months[i], yearBefore.months[i]) : null
    return html`<tr>
      <td>${name}</td>
      ${figures(
        months => (months[i] ? usd(months[i]) : '—'),
        calls => calls[i]!,
      )}
      <td class="n">${pctCell(change)}</td>
    </tr>`
  }
  return html`<div class="scroll">
    <table data-nosort>
      <thead>
        <tr>
          <th>Month</th>
          ${years.map(({ year, calls }) => html`<th class="n">${year}</th>${calls && html`<th class="n">calls</th>`}`)}
          <th class="n">YoY</th>
        </tr>
      </thead>
      <tbody>
        ${MON.map(month)}
      </tbody>
      <tfoot>
        <tr>
          <td>Year${upto < 12 && ' so far'}</td>
          ${figures(
            months => ((isIncomplete || !upto) && !sumTo(months) ? '—' : usd(sumTo(months))),
            calls => sumTo(calls),
          )}
          <td class="n">${pctCell(isIncomplete ? null : pct(sumTo(newest.months, upto), sumTo(yearBefore.months, upto)))}</td>
        </tr>
      </tfoot>
    </table>
  </div>`
}
