// The card with the machines at a store, lent to it or its own. Whatever is done there is saved at once, and doesn't wait for the Save button of the
// account's record.
import { withButtonOff, withDialogOff } from '../../page/index.ts'
import { $, assign } from '../../theme/index.ts'
import type { RecordCard } from '../record/cards.ts'
import type { Account } from '../state.ts'
import { eqSay, loadRegister } from './acts.ts'
import { addMachine, closeAddRow, isMachineTyped, lookUpPrice, showAddRow } from './add.ts'
import { hideMachines, renderEquipmentCard } from './draw.ts'
import {
  askDelete,
  askReturn,
  hasUnsavedInput,
  markReturned,
  saveBoxInUse,
  saveMachineField,
  saveUnsavedFields,
  setOwnedGone,
  undoReturn,
  type Field,
} from './machine.ts'
import { wireAgreement } from './paper/agreement.ts'
import { renderAgreements, wireLists } from './paper/lists.ts'
import { wireReceipt } from './paper/receipt.ts'
import { wirePaper } from './paper/sheet.ts'
import { wireSigning } from './paper/sign.ts'
import { forgetOwned, rememberPlace } from './places.ts'
import { unsavedTexts } from './rows.ts'
import { changed, equipment, machineWith, whenChanged, type Machine } from './state.ts'

/** Empties the Equipment card when an account's record opens, and reads the account's machines. */
async function openCard({ id }: Account): Promise<void> {
  assign(equipment, {
    EQUIP_FOR: id,
    EQUIP_ROWS: [],
    AGREEMENTS: [],
    RETURNS: [],
    EQUIP_ADDING: false,
    EQUIP_RETURNING: null,
  })
  forgetOwned()
  eqSay('')
  hideMachines()
  renderAgreements()
  return loadRegister(id, true)
}

/** What the buttons on a machine's line do, by their `data-act`. */
const actsOnMachine: Record<string, (machine: Machine) => unknown> = {
  returned: ({ id }) => askReturn(id),
  stay: () => askReturn(null),
  confirm: markReturned,
  undo: undoReturn,
  gone: machine => setOwnedGone(machine, true),
  here: machine => setOwnedGone(machine, false),
  delete: askDelete,
}

function onPress(button: HTMLElement): void {
  const act = button.dataset.act ?? ''
  if (act === 'add') return void withDialogOff('cardEquip', addMachine)
  if (act === 'close') return void showAddRow(false)
  const machine = machineWith(button.closest('tr')?.dataset.id)
  if (machine) void actsOnMachine[act]?.(machine)
}

/** In a row with a question, or for a new machine, Enter and Escape press its buttons. In any other row, Enter leaves the box, which saves it. */
function onKey(event: KeyboardEvent): void {
  const box = event.target as HTMLElement
  const row = box.closest('tr')
  if (!row || !box.matches('input') || !['Enter', 'Escape'].includes(event.key)) return
  const isAdding = row.dataset.id === 'new'
  const isReturnDay = box.matches('[name=back]')
  if (event.key === 'Enter' && !isAdding && !isReturnDay) return box.blur()
  if (!isAdding && !isReturnDay) return
  event.preventDefault()
  event.stopPropagation()
  if (event.key === 'Escape' && isAdding) return void closeAddRow()
  const answer = `.acts button:${event.key === 'Enter' ? 'last' : 'first'}-of-type`
  row.querySelector<HTMLElement>(answer)!.click()
}

/** Saves a description or a serial number when somebody leaves its box. */
function onBoxLeft({ target }: FocusEvent): void {
  const box = target as HTMLInputElement
  const machine = machineWith(box.closest('tr')?.dataset.id)
  if (machine && box.matches('[name=description], [name=serial_no]'))
    void saveMachineField(machine, box.name as Field, box.value)
}

/** Drops what was typed and not saved. The person who leaves has agreed to that. */
function discardTyped(): void {
  equipment.EQUIP_ADDING = false
  unsavedTexts.clear()
  void changed('register')
}

export const equipmentCard: RecordCard = {
  read: openCard,
  sideEdits: { done: saveBoxInUse, isTyped: () => hasUnsavedInput() || isMachineTyped(), drop: discardTyped },
}

export function wireEquipment(): void {
  whenChanged(['register'], renderEquipmentCard)
  whenChanged(['register'], renderAgreements)
  for (const wire of [wireAgreement, wireReceipt, wirePaper, wireLists, wireSigning]) wire()
  $('eqShow').addEventListener('click', () => {
    equipment.EQUIP_SHOW_GONE = !equipment.EQUIP_SHOW_GONE
    void changed('register')
  })
  $('eqAdd').addEventListener('click', () => void withButtonOff('eqAdd', null, () => showAddRow(true)))
  const list = $('eqList')
  list.addEventListener('click', event => {
    const button = (event.target as Element).closest('button')
    if (button) onPress(button)
  })
  list.addEventListener('keydown', onKey)
  list.addEventListener('focusout', onBoxLeft)
  addEventListener('rn-data-online', saveUnsavedFields)
  list.addEventListener('change', event => {
    const box = event.target as HTMLElement
    if (box.matches('[data-id=new] [name=part]')) lookUpPrice()
    if (box.id === 'eqFrom') rememberPlace(event)
  })
}
