// Draws the equipment card. What somebody is typing there stays.
import { drawRows, rememberFocus } from '../../page/index.ts'
import { $, draw, html, noteButtonSwap } from '../../theme/index.ts'
import { offerPlaces } from './places.ts'
import { addRows, lentRow, ownedRow } from './rows.ts'
import { equipment } from './state.ts'
import { isHere, isOwned, registerSummary } from './words.ts'

const bodyOf = (table: string) => $<HTMLTableElement>(table).tBodies[0]!
/** The buttons for a new machine, a receipt and an agreement. */
const headButtons = ['eqAdd', 'eqReturn', 'eqAgree']

function drawTables(): void {
  const { EQUIP_ROWS: rows, EQUIP_SHOW_GONE: showsGone, EQUIP_ADDING: isAdding } = equipment
  const shown = rows.filter(machine => showsGone || isHere(machine))
  // The machines that are shown: those that the store owns, and those that are lent to it.
  const [owned, lent] = [shown.filter(isOwned), shown.filter(machine => !isOwned(machine))]
  drawRows(bodyOf('eqLent'), html`${isAdding && addRows()}${lent.map(lentRow)}`)
  drawRows(bodyOf('eqOwned'), html`${owned.map(ownedRow)}`)
  const hidesLent = !lent.length && !isAdding
  $('eqLent').hidden = hidesLent
  $('eqOwnedPart').hidden = !owned.length
  $('eqNone').hidden = !hidesLent
  draw(
    $('eqNone'),
    owned.length
      ? html`Nothing on loan here.`
      : html`Nothing to show. <b>Add a machine</b>, or bring a territory's equipment workbook in through <b>+ New account › Import</b>.`,
  )
}

export function renderEquipmentCard(): void {
  const goneCount = equipment.EQUIP_ROWS.filter(machine => !isHere(machine)).length
  const restoreFocus = document.activeElement?.matches('#eqList tr *') && rememberFocus()
  $('cardEquip').hidden = false
  draw($('eqSub'), registerSummary(equipment.EQUIP_ROWS))
  $('eqShow').hidden = !goneCount
  $('eqShow').textContent = equipment.EQUIP_SHOW_GONE ? 'Hide returned' : `Show returned (${goneCount})`
  for (const id of headButtons) $(id).hidden = false
  drawTables()
  if (equipment.EQUIP_ADDING) void offerPlaces('eqFrom', { owned: true })
  // The button Confirm may now be where Returned was: the second half of a double press must not hit it.
  noteButtonSwap()
  // Gives the focus back, because the button that had it may be gone.
  if (restoreFocus) restoreFocus()
}

/** Hides the tables and buttons until the machines are read. `why`: the reason when they can't be. */
export function hideMachines(why = ''): void {
  for (const id of ['eqShow', ...headButtons]) $(id).hidden = true
  for (const id of ['eqLent', 'eqOwnedPart']) $(id).hidden = true
  $('cardEquip').hidden = false
  $('eqNone').hidden = !why
  $('eqSub').textContent = why ? '' : 'Reading…'
  draw($('eqNone'), html`${why && html`<span class="msg">Could not read the equipment: ${why}</span>`}`)
}
