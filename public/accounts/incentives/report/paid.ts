// The section "From the DMS report": sums of money that a store's commission report pays people, where the grid has no column to count in.
import { money, sum } from '../../../session/index.ts'
import { html, type Markup } from '../../../theme/index.ts'
import { noteNewValues } from '../draft.ts'
import { paidUnder } from '../grids.ts'
import type { PotName } from './split.ts'
import { emptyPot, spiff, type ReportPay } from '../state.ts'

/** A box for what a commission report pays a person in ordinary incentives, or from car makers' money. The amount can be corrected there. */
const payBox = ({ person, ...pay }: ReportPay, pot: PotName) =>
  html`<td class="n"><input data-number inputmode="decimal" autocomplete="off" class="num" id="spPay_${person.id}_${pot}" data-pay-pot="${pot}" data-person="${person.id}"
    value="${pay[pot].toFixed(2)}" aria-label="${pot === 'oem' ? 'OEM' : 'Spiff'} of ${person.name}"></td>`

export function paidSection(): Markup | false {
  const pays = [...spiff.DMS_ENTRY.values()]
  const [spiffMoney, oemMoney] = [sum(pays.map(pay => pay.spiff)), sum(pays.map(pay => pay.oem))]
  return (
    pays.length > 0 &&
    html`<fieldset class="report">
      <div class="row"><h3>From the DMS report</h3> <button type="button" class="btn sm" id="spDmsClear" data-act="clearReport">Clear</button></div>
      <p class="sub">Paid as the report’s own figures — money the grid has no column for, or a payee shared out among the others. Everything else is in the grid.</p>
      <div class="scroll"><table data-nosort>
        <thead><tr><th>Name</th><th class="n">Spiff</th><th class="n">OEM</th><th class="n">Total</th></tr></thead>
        <tbody>${pays.map(
          pay => html`<tr><td>${pay.person.name || '(unnamed)'}<small>${paidUnder(pay.person)}</small></td>
            ${payBox(pay, 'spiff')}${payBox(pay, 'oem')}<td class="n">${money(pay.spiff + pay.oem)}</td></tr>`,
        )}</tbody>
        <tfoot><tr><td>Total</td><td class="n">${money(spiffMoney)}</td><td class="n">${money(oemMoney)}</td><td class="n">${money(spiffMoney + oemMoney)}</td></tr></tfoot>
      </table></div>
    </fieldset>`
  )
}

/** Notes the amount that somebody has typed in place of what the commission report pays a person. `person`: the person's id. */
export function setReportPay(person: string, pot: PotName, amount: number): void {
  const pay = spiff.DMS_ENTRY.get(person)
  if (pay) pay[pot] = amount
}

/** Clears what a commission report has put on the card, except for its counts: they stay in the grid. */
export async function clearReport(): Promise<void> {
  spiff.DMS_ENTRY.clear()
  spiff.DMS_SAID.clear()
  spiff.DMS_LOOSE = []
  spiff.DMS_UNPLACED = []
  spiff.DMS_POT = emptyPot()
  spiff.SPLIT = null
  await noteNewValues()
}
