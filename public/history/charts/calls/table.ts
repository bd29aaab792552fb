import { counted, html, type Markup } from '../../../theme/index.ts'
import { num1, usd, usD } from '../../formats.ts'
import type { Call } from './read.ts'

const dash = html`<span class="muted">—</span>`

const sourceOf = ({ documents }: Call): Markup =>
  documents
    ? html`App${documents.map(({ no, isTest }) => html`${no && html` · <span class="nowrap">${no}</span>`}${isTest && html` <span class="gold">test</span>`}`)}`
    : html`Runsheet`

/** The calls as a table, the newest first. */
export function callTable(calls: Call[]): Markup {
  const totalCost = calls.reduce((sum, call) => sum + call.cost, 0)
  const totalWithIncentives = calls.reduce((sum, call) => sum + call.total, 0)
  return html`<div class="scroll calls" tabindex="0" role="group" aria-label="Calls">
    <table>
      <thead>
        <tr>
          <th>Date</th>
          <th>From</th>
          <th class="n">Purchases</th>
          <th class="n">Incentive</th>
          <th class="n">With incentive</th>
          <th class="n">Units</th>
        </tr>
      </thead>
      <tbody>
        ${calls.toReversed().map(
          call =>
            html`<tr>
              <td>${usD(call.date)}</td>
              <td>${sourceOf(call)}</td>
              <td class="n">${usd(call.cost)}</td>
              <td class="n">${call.total > call.cost ? usd(call.total - call.cost) : dash}</td>
              <td class="n">${usd(call.total)}</td>
              <td class="n">${call.units ? num1(call.units) : dash}</td>
            </tr>`,
        )}
      </tbody>
      <tfoot>
        <tr>
          <td>${counted(calls.length, 'call')}</td>
          <td></td>
          <td class="n">${usd(totalCost)}</td>
          <td class="n">${usd(totalWithIncentives - totalCost)}</td>
          <td class="n">${usd(totalWithIncentives)}</td>
          <td></td>
        </tr>
      </tfoot>
    </table>
  </div>`
}
