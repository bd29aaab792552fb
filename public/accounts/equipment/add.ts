// The row that new machines are typed into. It stays open after each one, because machines arrive in batches.
import { whyNot } from '../../data/index.ts'
import { isFocusLost, isUnread } from '../../page/index.ts'
import { askDiscard, numberIn, rnToday } from '../../session/index.ts'
import { $ } from '../../theme/index.ts'
import { resolveProduct } from '../shelf/lines.ts'
import { act, eqSay, isOpen } from './acts.ts'
import { mayOpenNew, noteSent, sayIfSaved } from './earlier.ts'
import { originIn } from './places.ts'
import { equipFillCost, whyUnpriced } from './prices.ts'
import { changed, equipment, machineWith } from './state.ts'
import { placeNames } from './words.ts'

const boxNames = ['part', 'description', 'serial', 'placed', 'cost'] as const
type BoxName = (typeof boxNames)[number]

/** The boxes in the row for a new machine, by name. */
const boxes = () =>
  Object.fromEntries(
    boxNames.map(name => [name, $('eqList').querySelector<HTMLInputElement>(`[data-id=new] [name=${name}]`)!]),
  ) as Record<BoxName, HTMLInputElement>

/** The id of the machine that is being typed. If the answer to Add was lost, another press adds no second machine. */
let newId: string

/** Locks the boxes while nobody knows whether their machine was added. */
const lockBoxes = (isFrozen: boolean) => {
  for (const box of Object.values(boxes())) box.readOnly = isFrozen
}

function clearBoxes(): void {
  newId = crypto.randomUUID()
  for (const [name, box] of Object.entries(boxes())) {
    box.value = name === 'placed' ? rnToday() : ''
    delete box.dataset.filled
    delete box.dataset.asked
  }
  lockBoxes(false)
}

/** Focuses a box of the row after an answer, but not if somebody has gone on to type elsewhere meanwhile. */
function goTo(box: HTMLInputElement): void {
  if (isFocusLost() || document.activeElement?.closest('.adding')) box.focus()
}

/** Opens the row for a new machine, or closes it. */
export async function showAddRow(isOpening: boolean): Promise<void> {
  equipment.EQUIP_RETURNING = null
  const isNew = isOpening && !equipment.EQUIP_ADDING
  if (isNew && !(await mayOpenNew('machines'))) return
  equipment.EQUIP_ADDING = isOpening
  await changed('register')
  if (isNew) clearBoxes()
  if (isOpening) boxes().part.focus()
}

/** Whether anything but the date is typed in the row for a new machine. */
export const isMachineTyped = (): boolean =>
  equipment.EQUIP_ADDING && boxNames.some(name => name !== 'placed' && boxes()[name].value !== '')

/** Closes the row for a new machine. If anything is typed there, the person is asked first, because Escape is easily pressed by mistake. */
export async function closeAddRow(): Promise<void> {
  if (!isMachineTyped() || (await askDiscard())) await showAddRow(false)
}

const sayPrice = (words: string) => eqSay(words, 'ok')
/** Fills in what the machine costs whose part number was typed. */
export const lookUpPrice = (): void => equipFillCost(boxes(), sayPrice)

/**
 * The machine that is typed in the row, as it is sent. `fromId`: the stock location that it leaves; null for none. `isOwned`: whether the store has
 * bought it, so that it isn't lent.
 */
function readTyped() {
  const { part, description, serial, placed, cost } = boxes()
  const { fromId, isOwned } = originIn('eqFrom')
  const text = (box: HTMLInputElement) => box.value.trim() || null
  const costOrPrice = numberIn(cost.value)
  const machine = {
    id: newId,
    part_no: part.value.trim(),
    product_id: resolveProduct(part.value)?.id ?? null,
    description: text(description),
    serial_no: text(serial),
    placed_on: text(placed),
    source: 'manual',
    ...(isOwned ? { ownership: 'owned', sold_price: costOrPrice, sold_on: text(placed) } : { cost: costOrPrice }),
  }
  return { machine, fromId, isOwned }
}

export async function addMachine(): Promise<void> {
  const { part, placed, cost } = boxes()
  const accountId = equipment.EQUIP_FOR
  if (!part.value.trim()) {
    eqSay('Which part number?')
    return part.focus()
  }
  const wrongBox = [placed, cost].find(isUnread)
  if (wrongBox) {
    eqSay(wrongBox === cost ? 'The cost has to be a dollar amount, 0 or more.' : 'That is not a date.')
    return wrongBox.focus()
  }
  if (placed.value > rnToday()) {
    eqSay('That day is still to come.')
    return placed.focus()
  }
  eqSay('Saving…', 'busy')
  // Why the machine's cost is missing, if its price could not be looked up; else null.
  const unpriced = await whyUnpriced([boxes()], sayPrice)
  if (!isOpen(accountId)) return
  if (unpriced) {
    eqSay(unpriced)
    return goTo(cost)
  }
  const { machine, fromId, isOwned } = readTyped()
  lockBoxes(true)
  noteSent('machines', newId)
  const done = await act('rn_equipment_place', accountId, { p_machines: [machine], p_from: fromId }, register => {
    if (!sayIfSaved('machines', register)) return
    noteSent('machines', null)
    if (equipment.EQUIP_ADDING) clearBoxes()
  })
  if (!('why' in done) || !done.isUnsure) noteSent('machines', null)
  if (!isOpen(accountId)) return
  if ('why' in done) {
    lockBoxes(!!done.isUnsure)
    return eqSay(whyNot('Failed', done.why))
  }
  clearBoxes()
  goTo(boxes().part)
  const { part_no } = machineWith(machine.id) ?? machine
  if (isOwned) eqSay(`Added ${part_no} as the shop's own — nothing taken off stock.`, 'ok')
  else eqSay(done.stock.length > 0 ? `Added — 1 × ${part_no} off the ${placeNames(done.stock)}.` : 'Added.', 'ok')
}
