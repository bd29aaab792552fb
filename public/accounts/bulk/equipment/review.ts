// Shows a workbook of lent machines, tab by tab, before it is imported, and imports it.
import { batches, forIds, isLive, NO_SIGNAL, rnFetchAll } from '../../../data/index.ts'
import { client, tell, withButtonOff } from '../../../page/index.ts'
import { money } from '../../../session/index.ts'
import { $, counted, draw, element, html, type Markup } from '../../../theme/index.ts'
import { accountWith, page, type Account } from '../../state.ts'
import { bulk, whileBusy } from '../state.ts'
import type { MatchedTab } from './match.ts'
import {
  machineCount,
  machineRows,
  proposeAccounts,
  type EquipmentReview,
  type MachineOnFile,
  type MachineRow,
} from './rows.ts'

/** Whether an account is in the open territory, or in none. */
const isInTerritory = ({ territory_id }: Account) => !territory_id || territory_id === page.TERR?.id

/** The accounts that a tab's machines go to, each with a button that takes it off again, and a list to add another. */
const destinations = ({ tab, to, elsewhere }: MatchedTab): Markup => html`
  ${to.map(accountWith).map(
    account =>
      account &&
      html`<span class="to">${account.name}${!isInTerritory(account) && html` <small class="muted">(another territory)</small>`}
        ${!elsewhere && html`<button type="button" class="btn quiet sm" data-off="${account.id}" aria-label="Not to ${account.name}">×</button>`}</span>`,
  )}
  ${
    !elsewhere &&
    html`<select data-to aria-label="Where the machines of ${tab} go"><option value="">${to.length ? '+ another account' : 'pick an account'}</option>
      ${page.ALL.filter(account => isInTerritory(account) && !to.includes(account.id)).map(
        ({ id, name }) => html`<option value="${id}">${name}</option>`,
      )}</select>`
  }`

/** The cell that says how a tab's accounts were found. */
const matchedOn = ({ elsewhere, to, matched_on }: MatchedTab): Markup => {
  if (elsewhere) return html`another territory`
  if (!to.length) return html`<span class="gold">pick an account</span>`
  return to.length > 1 ? html`<span class="gold">both</span>` : html`${matched_on}`
}

const tabRow = (row: MatchedTab, i: number): Markup => html`<tr data-row="${i}" class="${row.elsewhere && 'off'}">
  <td class="pick"><input type="checkbox"${row.use && html` checked`}${row.elsewhere && html` disabled`} aria-label="Import ${row.tab}"></td>
  <td><b>${row.tab}</b>${row.oem && html` <span class="pill">OEM</span>`}<small>cust ${row.customer_no || '—'}</small></td>
  <td data-label="Matched on">${matchedOn(row)}</td>
  <td data-label="Goes to" class="goesTo">${destinations(row)}</td>
  <td class="n" data-label="Machines">${row.items.length}</td>
  <td class="n" data-label="Cost">${row.sumCost ? money(row.sumCost) : ''}</td>
</tr>`

const machineCountWords = (review: EquipmentReview): string => {
  const machines = machineCount(review)
  return `${counted(machines, 'machine')} will be written`
}

export function renderEquipment(): Markup | false {
  const review = bulk.EQUIP
  if (!review) return false
  // `notes`: what could not be read as it was written.
  const { file, notes, rows } = review
  return html`<section id="equipReview" class="card">
    <h2>Equipment — ${file}</h2>
    <p class="sub">One tab per account. A machine is one row: (2) 937 is two machines and the cost on that line is the pair's, so it is halved.
      Nothing is written until you press Import.</p>
    <table class="review" data-nosort>
      <thead><tr><th><span class="only-heard">Import</span></th><th>Sheet tab</th><th>Matched on</th><th>Goes to</th><th class="n">Machines</th><th class="n">Cost</th></tr></thead>
      <tbody>${rows.map(tabRow)}</tbody>
    </table>
    ${
      notes.length > 0 &&
      html`<div class="gold notes"><p>${counted(notes.length, 'thing')} the sheet said that could not be read as written — kept as notes on the machine:</p>
        <ul>${notes.map(note => html`<li>${note}</li>`)}</ul></div>`
    }
    <div class="row">
      <button type="button" id="equipImport" class="btn go">Import equipment</button>
      <span id="equipCount" class="muted">${machineCountWords(review)}</span>
      <span id="equipMsg" class="msg" role="status"></span>
    </div>
  </section>`
}

/** The tab in whose row something was pressed or changed, and the element of that row. */
function rowAt(target: EventTarget | null): { row: MatchedTab; at: HTMLElement } | null {
  const at = (target as Element).closest<HTMLElement>('[data-row]')
  const row = at && bulk.EQUIP?.rows[Number(at.dataset.row)]
  return row ? { row, at } : null
}

/** Sets the accounts that a tab's machines go to. Only two cells of its row are redrawn, so nothing else moves. */
function setAccounts(at: HTMLElement, row: MatchedTab, to: string[]): void {
  row.to = to
  draw(at.querySelector('.goesTo')!, destinations(row))
  draw(at.querySelector('[data-label="Matched on"]')!, matchedOn(row))
  at.querySelector<HTMLElement>('select')?.focus({ preventScroll: true })
  noteChoice()
}

/** Notes that somebody has chosen a tab or an account, and shows how many machines will be written now. */
function noteChoice(): void {
  if (!bulk.EQUIP) return
  bulk.EQUIP.isChosen = true
  $('equipCount').textContent = machineCountWords(bulk.EQUIP)
}

/**
 * Listens for choices in the list of machines that wait to be imported. Called each time the list is drawn, because its element is a new one then.
 */
export function wireEquipment(): void {
  if (!bulk.EQUIP) return
  const host = $('equipReview')
  host.addEventListener('change', ({ target }) => {
    const found = rowAt(target)
    if (!found) return
    const { row, at } = found
    if (target instanceof HTMLSelectElement) return setAccounts(at, row, [...row.to, target.value].filter(Boolean))
    row.use = (target as HTMLInputElement).checked
    noteChoice()
  })
  host.addEventListener('click', ({ target }) => {
    // The id of the account that is no longer to get the tab's machines.
    const off = (target as Element).closest<HTMLElement>('[data-off]')?.dataset.off
    const found = off && rowAt(target)
    if (found)
      setAccounts(
        found.at,
        found.row,
        found.row.to.filter(id => id !== off),
      )
  })
  $('equipImport').addEventListener('click', () => {
    if (bulk.isBusy) tell('equipMsg', 'Wait until the accounts are imported.', 'busy')
    else void whileBusy(importEquipment)
  })
}

/** Looks again for the accounts of tabs that had none: importing the cards may have made them. */
export function proposeMissingAccounts(): void {
  const review = bulk.EQUIP
  if (!review) return
  review.rows = review.rows.map(row => (row.to.length ? row : proposeAccounts(row)))
  $('equipReview').replaceWith(element(renderEquipment() as Markup))
  wireEquipment()
}

/** The machines on file at the stores of `rows`, by their ids; or why they can't be read. */
async function readMachinesOnFile(rows: MachineRow[]): Promise<Map<string, MachineOnFile> | string> {
  const found = await forIds([...new Set(rows.map(({ account_id }) => account_id))], some =>
    rnFetchAll(() =>
      client
        .from('rn_account_equipment')
        .select('id, account_id, part_no, serial_no, placed_on, removed_on')
        .in('account_id', some),
    ),
  )
  return isLive(found) ? new Map(found.data.map(machine => [machine.id, machine])) : (found.error?.message ?? NO_SIGNAL)
}

/** Writes machines. Returns why that failed, or null. */
async function writeMachines(rows: MachineRow[]): Promise<string | null> {
  const { error } = await client.from('rn_account_equipment').upsert(rows, { onConflict: 'id', ignoreDuplicates: true })
  if (error) return error.message
  // The machines that are on file after the write; a text says why they can't be read.
  const there = await readMachinesOnFile(rows)
  if (typeof there === 'string') return there
  // Rows that the signed-in person may not write can be left out without an error, so the machines on file are read again.
  return rows.every(({ id }) => there.has(id)) ? null : 'this login may not write these machines'
}

async function importEquipment(): Promise<void> {
  const review = bulk.EQUIP
  if (!review) return tell('equipMsg', 'These machines are imported already.', 'ok')
  if (!machineCount(review)) return tell('equipMsg', 'Nothing selected.')
  tell('equipMsg', 'Writing…', 'busy')
  await withButtonOff('equipImport', null, async () => {
    const machinesOnFile = await readMachinesOnFile(machineRows(review, new Map()))
    if (typeof machinesOnFile === 'string') return tell('equipMsg', `Failed after 0: ${machinesOnFile}`)
    const allMachines = machineRows(review, machinesOnFile)
    const notOnFile = allMachines.filter(({ id }) => !machinesOnFile.has(id))
    // How many of the machines were on file before this page has sent any: from an earlier import, or typed in by hand.
    const countBefore = allMachines.filter(({ id }) => machinesOnFile.has(id) && !review.sent.has(id)).length
    // How many machines this page has written, including those of an earlier press that broke off.
    let doneCount = allMachines.length - notOnFile.length - countBefore
    for (const batch of batches(notOnFile, 200)) {
      for (const { id } of batch) review.sent.add(id)
      const why = await writeMachines(batch)
      if (why !== null) return tell('equipMsg', `Failed after ${doneCount}: ${why}`)
      doneCount += batch.length
      tell('equipMsg', `Writing… ${doneCount} of ${allMachines.length - countBefore}`, 'busy')
    }
    bulk.EQUIP = null
    for (const box of $('equipReview').querySelectorAll<HTMLInputElement>('tbody :is(input, select, button)'))
      box.disabled = true
    $('equipCount').textContent = ''
    const known = countBefore ? ` ${counted(countBefore, 'was', 'were')} on file already.` : ''
    tell('equipMsg', `${counted(doneCount, 'machine')} imported.${known}`, 'ok')
  })
}
