// The table of a year's weeks. Each row shows the sales on documents, a box for a figure that replaces them, and which figure counts.
import { drawRows } from '../../page/index.ts'
import { money, rnKeypad, rnPayWeek, rnToday, sum, usDate } from '../../session/index.ts'
import { $, html, type Markup } from '../../theme/index.ts'
import { muted } from '../figures.ts'
import { figure, type Kind } from './figure.ts'
import { usd } from './figures.ts'
import type { Reckoning } from './reckon.ts'
import { boxKey, quotas } from './state.ts'

/** The tooltip of a week whose sales are in a later week of the workbook. */
const coveredHint =
  'This week is inside the totals the workbook carries: the sheet puts a fortnight on its second week, so the figure Fieldhand holds is shown beside it and not counted again'

/** The cell with the figure that counts for a week, and where that comes from. */
function countedHtml(week: string, kind: Kind): Markup {
  const { value, from } = figure(week, kind, quotas)
  if (from === 'covered')
    return html`<td class="n"><span class="muted" title="${coveredHint}">—</span><small>in the workbook</small></td>`
  return html`<td class="n">${value === null ? '—' : money(value)}${!!from && html`<small>${from}</small>`}</td>`
}

/** The figure that was typed or came from a workbook; null if there is none. */
export function storedOf(week: string, kind: Kind): number | null {
  const stored = quotas.stored.get(week)?.[kind] ?? null
  return stored === null ? null : Number(stored)
}

/** What a box shows: what was typed and is not saved, or else the stored figure. */
export function shownIn(week: string, kind: Kind): string {
  return quotas.typed.get(boxKey(week, kind)) ?? storedOf(week, kind)?.toFixed(2) ?? ''
}

/** The cells for one kind of sales: what the documents come to, the box, and the figure that counts. */
function kindCells(week: string, kind: Kind): Markup {
  const label = `${kind === 'sales' ? 'Sales' : 'OEM sales'} for the week ending ${usDate(week)}`
  return html`
    <td class="n wide">${money(quotas.app.get(week)?.[kind]) || '—'}</td>
    <td class="n"><input data-number class="num${storedOf(week, kind) !== null && ' held'}" step="0.01" inputmode="decimal" autocomplete="off"
      data-week="${week}" data-kind="${kind}" value="${shownIn(week, kind)}" aria-label="${label}"></td>
    ${countedHtml(week, kind)}`
}

function rowsHtml({ sales, oem }: Reckoning): Markup {
  const [today, thisWeek] = [rnToday(), rnPayWeek()]
  let runningTotal = 0
  const weekRow = (week: string) => {
    const { value } = figure(week, 'sales', quotas)
    runningTotal = sum([runningTotal, value])
    return html`<tr data-id="${week}" class="${week === thisWeek ? 'now' : week > thisWeek && 'ahead'}">
      <td>${usDate(week)}${week === thisWeek && html`<small>this week</small>`}</td>
      ${kindCells(week, 'sales')}
      ${kindCells(week, 'oem_sales')}
      <td class="n">${(week < today || value !== null) && usd(runningTotal)}</td>
    </tr>`
  }
  return html`${sales.quarters.map(
    ({ n, weeks, sales: sold }, i) => html`<tr data-id="quarter ${n}" class="quarter"><td colspan="8"><div>
      <b>Quarter ${n}${muted(` · ${usDate(weeks[0])} – ${usDate(weeks.at(-1))}`)}</b>
      <span>${money(sold)} sales · ${money(oem.quarters[i]!.sales)} OEM</span>
    </div></td></tr>${weeks.map(weekRow)}`,
  )}`
}

/** Redraws the table of weeks. Rows that were there before stay the same elements, and so does the box in use. */
export function drawWeeks(reckoning: Reckoning): void {
  drawRows($('weekRows'), rowsHtml(reckoning))
  rnKeypad.claim($('weekRows'))
}
