// The store's price list, with boxes for the five figures that the store sets itself.
import { drawRows, wireGridKeys } from '../../page/index.ts'
import { rnKeypad } from '../../session/index.ts'
import { $, html, type Markup } from '../../theme/index.ts'
import { page } from '../state.ts'
import { lineBox, saveLine, type Field } from './lines.ts'
import { store, type Line } from './state.ts'
import { price } from './words.ts'

function row(line: Line): Markup {
  const boxCell = (field: Field) => html`<td class="n">${lineBox(line.part_no, field)}</td>`
  const figureCell = (amount: number | null) => html`<td class="n">${price(amount)}</td>`
  return html`<tr data-id="${line.part_no}">
    <th scope="row">${line.part_no}</th>
    <td>${line.service_label || line.description}</td>
    ${figureCell(line.container_cost)}${figureCell(line.cost_with_incentives)}
    ${boxCell('retail_price')}${boxCell('additional_parts')}
    ${figureCell(line.advisor_incentive)}${figureCell(line.tech_incentive)}${figureCell(line.alt_incentive)}
    ${figureCell(line.incentive_per_container)}${figureCell(line.container_cost_with_incentives)}
    ${boxCell('labor_rate')}${boxCell('labor_time')}${boxCell('labor_price')}
    <td class="n"><b>${price(line.total_service)}</b></td>
  </tr>`
}

/** Draws the price list, and answers the sentence that stands above it. */
export function drawPricing(): string {
  const lines = store.LINES?.filter(({ in_revenue }) => in_revenue !== false) ?? []
  $('shopPricing').hidden = !lines.length
  drawRows($('shopRows'), html`${lines.map(row)}`)
  rnKeypad.claim($('shopRows'))
  if (store.unread) return `Could not read your shelf: ${store.unread}`
  if (!store.LINES) return 'Reading your pricing…'
  if (!lines.length) return 'Nothing is priced on your account yet.'
  return page.HOME
    ? "What each service costs you and is priced at, as on the runsheet's Pricing tab. Retail, additional parts, the labour rate, time and labour dollars are yours to set, from today; the rest your rep changes."
    : "What each service costs the store and is priced at, as on the runsheet's Pricing tab."
}

export function wirePricing(): void {
  wireGridKeys($('shopRows'), { across: true, onBoxDone: box => saveLine(box, () => 'shopMsg') })
}
