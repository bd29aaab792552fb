// Saves what people do on the line of a single machine, such as typing its serial number or marking it as returned.
import { saveRows, sayValueNow, TYPE_AGAIN, whyNot, type SayValue } from '../../data/index.ts'
import { client, refusal } from '../../page/index.ts'
import { rnToday } from '../../session/index.ts'
import { $, assign, html } from '../../theme/index.ts'
import { confirmRemove } from '../remove.ts'
import { act, eqSay, isOpen } from './acts.ts'
import { NOT_SAVED, unsavedTexts } from './rows.ts'
import { changed, equipment, machineWith, type Machine, type Register } from './state.ts'
import { isHere, isOwned, placeNames } from './words.ts'

/** The fields of a machine that people can correct in its line. */
const fieldLabels = { description: 'Description', serial_no: 'Serial' } as const
export type Field = keyof typeof fieldLabels

/** Saves fields of a machine. Returns why that failed, and whether the reason is that somebody else has changed the same field. */
async function saveFields(machine: Machine, values: Partial<Pick<Machine, Field | 'removed_on'>>) {
  const { id, serial_no, description, removed_on } = machine
  const row = { key: { id }, now: values, known: { serial_no, description, removed_on } }
  const sayValue: SayValue = (field, stands) => sayValueNow(fieldLabels[field as Field] ?? 'Gone', stands)
  const answer = await saveRows(client, 'rn_account_equipment', [row], sayValue, TYPE_AGAIN)
  const why = refusal(answer, 0)
  // The field that somebody else has changed meanwhile, with the value that it has now.
  const [other] = answer.others ?? []
  // The machines may have been read again meanwhile, so the change is noted on the record that the page has of this machine now.
  if (why === null || other)
    assign(machineWith(id) ?? machine, other ? { [other.field]: other.stands ?? null } : values)
  return { why, isOthers: !!other }
}

/** The last save of a machine's description or serial number. The next one waits until it has ended. */
let lastWrite: Promise<unknown> = Promise.resolve()

/**
 * The boxes for the machines' descriptions and serial numbers. They are looked for in the whole document, because a page without the Equipment card
 * asks for them, too, when somebody leaves it.
 */
const boxes = () => [
  ...document.querySelectorAll<HTMLInputElement>('#eqList :is([name=description], [name=serial_no])'),
]
/** The machine and the field that a box is for, and its key in `unsavedTexts`. */
const fieldOf = (box: HTMLInputElement) => {
  const machine = machineWith(box.closest('tr')?.dataset.id)
  return machine && { machine, field: box.name as Field, key: `${machine.id} ${box.name}` }
}

/** Whether anything typed about a machine is not saved yet, also in the box that is in use. */
export function hasUnsavedInput(): boolean {
  const box = boxes().find(one => one === document.activeElement)
  const typed = box && fieldOf(box)
  return unsavedTexts.size > 0 || (!!typed && (box.value.trim() || null) !== (typed.machine[typed.field] || null))
}

/** Saves what is typed in the box in use, by leaving it. Resolves when that has succeeded or failed. */
export function saveBoxInUse(): Promise<unknown> {
  boxes()
    .find(box => box === document.activeElement)
    ?.blur()
  return lastWrite
}

/** Marks the boxes whose text is not saved. Without the mark they would look like any other. */
function markUnsaved(): void {
  for (const box of boxes()) {
    const isUnsaved = unsavedTexts.has(fieldOf(box)?.key ?? '')
    box.classList.toggle('unsaved', isUnsaved)
    box.title = isUnsaved ? NOT_SAVED : ''
  }
}

/** Saves what was typed in a box that somebody has left. The table isn't redrawn for that, because the cursor is in the next box by now. */
export function saveMachineField(machine: Machine, field: Field, text: string): Promise<unknown> {
  const key = `${machine.id} ${field}`
  const save = async () => {
    const value = text.trim() || null
    // After a save without an answer, nobody knows which text is stored. So the text is sent again, even if it is the one that the page has read.
    if (value === (machine[field] || null) && !unsavedTexts.has(key)) return
    unsavedTexts.set(key, text)
    eqSay('Saving…', 'busy')
    const { why, isOthers } = await saveFields(machine, { [field]: value })
    if ((why === null || isOthers) && unsavedTexts.get(key) === text) unsavedTexts.delete(key)
    if (!isOpen(machine.account_id)) return
    const box = isOthers && boxes().find(one => fieldOf(one)?.key === key && one.value === text)
    if (box) box.value = (machineWith(machine.id) ?? machine)[field] ?? ''
    markUnsaved()
    if (why === null) eqSay(`${fieldLabels[field]} saved for ${machine.part_no}.`, 'ok')
    else eqSay(whyNot('Failed', why, 'It is saved again when you are back in signal.'))
  }
  return (lastWrite = lastWrite.then(save, save))
}

/** Saves again, once the signal is back, what could not be saved without it. */
export function saveUnsavedFields(): void {
  for (const [key, text] of unsavedTexts) {
    const [id, field] = key.split(' ')
    const machine = machineWith(id)
    if (machine) void saveMachineField(machine, field as Field, text)
  }
}

/** What the Equipment card says once it knows whether a press without an answer has changed the machine. */
const outcomeFor =
  (machine: Machine, isDone: (now: Machine | undefined) => boolean) =>
  ({ machines }: Register): void => {
    const isThrough = isDone(machines.find(({ id }) => id === machine.id))
    eqSay(
      `Your last change to ${machine.part_no} ${isThrough ? 'went through after all.' : 'did not go through. Press again.'}`,
      isThrough ? 'ok' : 'bad',
    )
  }

/** Asks in a machine's line on which day it came back. Null closes the question. */
export async function askReturn(id: string | null): Promise<void> {
  equipment.EQUIP_RETURNING = id
  await changed('register')
  const box = $('eqList').querySelector<HTMLInputElement>('[name=back]')
  if (!box) return
  box.value = rnToday()
  box.focus()
}

/** Why machines can't have come back on that day, or null if they can. */
export function whyNotReturned(machines: Machine[], day: string): string | null {
  const early = machines.find(({ placed_on }) => placed_on && day < placed_on && placed_on <= rnToday())
  if (early) return `${early.part_no} went out on ${early.placed_on}, so it can't have come back before.`
  return day > rnToday() ? 'That day is still to come.' : null
}

/** Marks a lent machine as returned on the day that is typed in its line. */
export async function markReturned(machine: Machine): Promise<void> {
  const box = $('eqList').querySelector<HTMLInputElement>('[name=back]')!
  if (!box.value) return eqSay('Pick a date.')
  const whyWrong = whyNotReturned([machine], box.value)
  if (whyWrong) return eqSay(whyWrong)
  eqSay('Saving…', 'busy')
  const params = { p_machines: [{ id: machine.id }], p_on: box.value }
  const done = await act(
    'rn_equipment_collect',
    machine.account_id,
    params,
    outcomeFor(machine, now => !now || !isHere(now)),
  )
  if (!isOpen(machine.account_id)) return
  if ('why' in done) return eqSay(whyNot('Failed', done.why))
  await askReturn(null)
  eqSay(`Marked returned.${backOnStockWords(done.stock)}`, 'ok')
}

/** Says which van or warehouse has returned machines back on its stock. `stock`: these locations. */
export const backOnStockWords = (stock: Parameters<typeof placeNames>[0]): string =>
  stock.length ? ` Back on the ${placeNames(stock)}.` : ' No van on this territory, so nothing went back on stock.'

/** Takes back that a lent machine was returned. */
export async function undoReturn(machine: Machine): Promise<void> {
  eqSay('Saving…', 'busy')
  const params = { p_machine: machine.id, p_seen: machine.removed_on }
  const done = await act(
    'rn_equipment_undo',
    machine.account_id,
    params,
    outcomeFor(machine, now => !!now && isHere(now)),
  )
  if (!isOpen(machine.account_id)) return
  if ('why' in done) return eqSay(whyNot('Failed', done.why))
  eqSay(`Back on site.${done.stock.length > 0 ? ` Off the ${placeNames(done.stock)} again.` : ''}`, 'ok')
}

/** Marks a machine that the store owns as gone, or as still there. No stock moves for it. */
export async function setOwnedGone(machine: Machine, isGone: boolean): Promise<void> {
  eqSay('Saving…', 'busy')
  const { why } = await saveFields(machine, { removed_on: isGone ? rnToday() : null })
  if (!isOpen(machine.account_id)) return
  if (why !== null) return eqSay(whyNot('Failed', why))
  await changed('register')
  eqSay(isGone ? 'Marked gone — nothing moved on stock, since it was the shop’s.' : 'Back in the building.', 'ok')
}

export function askDelete(machine: Machine): void {
  const { part_no, serial_no } = machine
  confirmRemove(
    serial_no ? `${part_no} (${serial_no})` : part_no,
    'equipment',
    () => deleteMachine(machine),
    isOwned(machine)
      ? html`Only do this if it was typed in by mistake. If the shop had it and no longer does, use <b>Gone</b> instead, which keeps the record.`
      : html`Only do this if it was never at this account — an import that landed on the wrong rooftop. If it WAS here and came back, use
        <b>Returned</b> instead, which keeps the record.`,
    'will be deleted from this account now. This cannot be undone.',
    'Delete this machine?',
  )
}

async function deleteMachine(machine: Machine): Promise<void> {
  const { id, account_id } = machine
  eqSay('Deleting…', 'busy')
  const done = await act(
    'rn_equipment_delete',
    account_id,
    { p_machine: id },
    outcomeFor(machine, now => !now),
  )
  if (!isOpen(account_id)) return
  if ('why' in done)
    return eqSay(
      whyNot(done.step === 'stock' ? 'Not deleted — could not put its stock back first' : 'Failed', done.why),
    )
  eqSay(done.stock.length > 0 ? 'Deleted, and its stock put back.' : 'Deleted.', 'ok')
}
