// The rows of the two tables on the Equipment card: machines on loan, with a row to add a new one, and machines that the store owns.
import { money, rnToday, usDate } from '../../session/index.ts'
import { html, type Markup } from '../../theme/index.ts'
import { page } from '../state.ts'
import { returnToRecord } from '../views.ts'
import { equipment, type Machine } from './state.ts'
import { isHere, remarkOf } from './words.ts'

/** Descriptions and serial numbers that were typed and may not be saved yet, by machine and field. */
export const unsavedTexts = new Map<string, string>()
export const NOT_SAVED = 'Not saved yet'

/** A button in a machine's line. `act`: what a press does, such as `returned` or `delete`. */
const actButton = (act: string, words: string, title = '') =>
  html`<button type="button" class="btn sm${act === 'delete' && ' danger'}" data-act="${act}" ${title && html`title="${title}"`}>${words}</button>`

function textCell(machine: Machine, field: 'description' | 'serial_no', label: string, hint: string): Markup {
  const typed = unsavedTexts.get(`${machine.id} ${field}`)
  return html`<td data-label="${label}"><input name="${field}" value="${typed ?? machine[field]}" placeholder="${hint}" aria-label="${label} of ${machine.part_no}"
    autocomplete="off"${typed !== undefined && html` class="unsaved" title="${NOT_SAVED}"`}></td>`
}

const asksReturnDay = (machine: Machine) => isHere(machine) && equipment.EQUIP_RETURNING === machine.id

/** The buttons for a machine that is lent to the store, or was. */
const lentActs = (machine: Machine) =>
  isHere(machine)
    ? html`${actButton('delete', 'Delete')} ${actButton('returned', 'Returned')}`
    : html`<span class="pill">returned ${machine.removed_on}</span> ${actButton('undo', 'Undo', 'It did not come back after all')}`

/** The buttons for a machine that the store owns. One that was sold on an invoice can't be deleted. */
const ownedActs = (machine: Machine) =>
  isHere(machine)
    ? html`${machine.source !== 'sale' && actButton('delete', 'Delete')} ${actButton('gone', 'Gone', 'The shop no longer has it')}`
    : html`<span class="pill">gone ${machine.removed_on}</span> ${actButton('here', 'Undo', 'It is still there after all')}`

/** A machine's row. `about`: what stands below its part number. */
const rowWith = (machine: Machine, about: Markup | false, cells: Markup) => html`
  <tr data-id="${machine.id}">
    <td class="part"><b class="mono">${machine.part_no}</b>${about && html`<small>${about}</small>`}</td>
    ${cells}
  </tr>`

/** Asks on which day a machine came back, in place of its figures, so that no column changes its width. */
const returnQuestion = ({ placed_on }: Machine) => html`<td class="acts" colspan="3"><label>came back
    <input type="date" name="back" ${placed_on && placed_on <= rnToday() && html`min="${placed_on}"`} max="${rnToday()}"></label>
  ${actButton('stay', 'Cancel')} ${actButton('confirm', 'Confirm')}</td>`

export function lentRow(machine: Machine): Markup {
  const remark = remarkOf(machine.note)
  return rowWith(
    machine,
    remark !== '' && html`<span class="gold">${remark}</span>`,
    html`${textCell(machine, 'description', 'Description', 'what it is')}${textCell(machine, 'serial_no', 'Serial', 'none recorded')}
    ${
      asksReturnDay(machine)
        ? returnQuestion(machine)
        : html`<td data-label="Placed">${machine.placed_on ?? html`<span class="muted">—</span>`}</td>
    <td class="n" data-label="Cost">${money(machine.cost)}</td>
    <td class="acts">${lentActs(machine)}</td>`
    }`,
  )
}

export function ownedRow(machine: Machine): Markup {
  const soldOn = machine.sold_on ?? machine.placed_on
  const invoiceUrl = `invoice.html?t=${page.TERR?.id}&i=${machine.invoice_id}${returnToRecord()}`
  return rowWith(
    machine,
    machine.invoice_id
      ? html`<a href="${invoiceUrl}">${machine.document_no || 'the invoice'}</a>`
      : html`<span class="muted">typed in — bought before</span>`,
    html`${textCell(machine, 'description', 'Description', 'what it is')}
    ${textCell(machine, 'serial_no', 'Serial', machine.source === 'sale' ? 'read it off the machine' : 'none recorded')}
    <td data-label="Sold">${usDate(soldOn)}</td>
    <td class="n" data-label="Price">${money(machine.sold_price)}</td>
    <td class="acts">${ownedActs(machine)}</td>`,
  )
}

/** The row for a new machine. Its boxes are drawn without a value, and so keep what is typed in them when the rows are redrawn. */
export const addRows = (): Markup => html`
  <tr class="adding" data-id="new">
    <td class="part" data-label="Part number"><input name="part" placeholder="part number" aria-label="Part number" autocomplete="off" spellcheck="false"></td>
    <td data-label="Description"><input name="description" placeholder="what the machine is" aria-label="Description" autocomplete="off"></td>
    <td data-label="Serial"><input name="serial" placeholder="serial number" aria-label="Serial number" autocomplete="off"></td>
    <td data-label="Placed"><input name="placed" type="date" aria-label="Placed"></td>
    <td class="n" data-label="Cost"><input name="cost" data-number inputmode="decimal" step="0.01" min="0" placeholder="dollars" aria-label="Cost"></td>
    <td class="acts">${actButton('close', 'Cancel')} ${actButton('add', 'Add')}</td>
  </tr>
  <tr class="adding" data-id="from"><td colspan="6"><label>From <select id="eqFrom" title="Where the machine comes from"></select></label></td></tr>`
