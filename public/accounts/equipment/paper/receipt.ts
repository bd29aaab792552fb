// The form for machines that are collected from the store: it asks how each one came back, and makes the receipt for them.
import { whyNot } from '../../../data/index.ts'
import { tell, withButtonOff, withDialogLocked } from '../../../page/index.ts'
import { closeModal, openModal, rnToday } from '../../../session/index.ts'
import { $, counted, draw, html } from '../../../theme/index.ts'
import { page } from '../../state.ts'
import { act, eqSay, isOpen } from '../acts.ts'
import { mayOpenNew, noteSent } from '../earlier.ts'
import { backOnStockWords, whyNotReturned } from '../machine.ts'
import { equipment, machineWith, type Machine } from '../state.ts'
import { isLent } from '../words.ts'
import { machineDetails } from './agreement.ts'
import { papersOf, showPaper } from './sheet.ts'

/** In what condition a machine can come back, with the words on the form. */
const RET_CONDITIONS = {
  excellent: 'Excellent',
  good: 'Good',
  needs_work: 'Needs work',
  unusable: 'Unusable',
} as const

const say = (words: string, tone?: 'busy') => tell('returnMsg', words, tone)

/** The id of the receipt that is being made. If the answer was lost, another press makes no second receipt. */
let receiptId: string

const radioButtons = (name: string, words: Record<string, string>) =>
  Object.entries(words).map(
    ([value, word]) => html`<label class="tick"><input type="radio" name="${name}" value="${value}"> ${word}</label>`,
  )

/** One machine in the list. The questions about it show once it is ticked, and the box for missing fittings once "Missing some" is chosen. */
const machineBlock = (machine: Machine) => html`<section data-id="${machine.id}">
  <label class="tick"><input type="checkbox" name="back">
    <span><b>${machine.part_no}</b>${machine.description && ` — ${machine.description}`}${machineDetails({ ...machine, cost: null })}</span></label>
  <div class="found">
    <fieldset class="row"><legend>Condition</legend>${radioButtons(`condition ${machine.id}`, RET_CONDITIONS)}</fieldset>
    <fieldset class="row"><legend>Fittings</legend>${radioButtons(`fittings ${machine.id}`, { all: 'All there', some: 'Missing some' })}
      <input name="missing" placeholder="which fittings are missing" aria-label="Which fittings are missing" autocomplete="off"></fieldset>
    <input name="note" placeholder="anything else worth recording" aria-label="Anything else worth recording" autocomplete="off">
  </div>
</section>`

/** Opens the form for machines that are collected. It lists all that are lent to the store. */
async function startReturn(): Promise<void> {
  const accountId = equipment.EQUIP_FOR
  if (!(await mayOpenNew('receipts')) || !isOpen(accountId)) return
  const lent = equipment.EQUIP_ROWS.filter(isLent)
  if (!lent.length) return eqSay('Nothing on site to collect.')
  receiptId = crypto.randomUUID()
  $<HTMLInputElement>('returnDate').value = rnToday()
  draw(
    $('returnSub'),
    html`Tick what is going back from <b>${page.CURRENT?.name}</b>, and say how each one came back. Nothing is ticked to begin with.`,
  )
  draw($('returnPick'), html`${lent.map(machineBlock)}`)
  $('returnBody').inert = false
  say('')
  eqSay('')
  openModal('mReturn', $('returnPick').querySelector('input')!)
}

/** The ticked machines, with what was said about each, in the order of the list. */
const tickedMachines = () =>
  [...$('returnPick').querySelectorAll<HTMLElement>('section:has([name=back]:checked)')].map(part => {
    const chosenValue = (name: string) =>
      part.querySelector<HTMLInputElement>(`[name^="${name}"]:checked`)?.value ?? null
    const text = (name: string) => part.querySelector<HTMLInputElement>(`[name=${name}]`)!.value.trim() || null
    const fittings = chosenValue('fittings')
    return {
      id: part.dataset.id!,
      returned_condition: chosenValue('condition'),
      fittings_complete: fittings && fittings === 'all',
      fittings_missing: fittings === 'some' ? text('missing') : null,
      removed_note: text('note'),
    }
  })

/** Marks the ticked machines as returned, and makes the receipt for them. */
async function raiseReturn(): Promise<void> {
  const accountId = equipment.EQUIP_FOR
  const machines = tickedMachines()
  const date = $<HTMLInputElement>('returnDate').value
  if (!machines.length) return say('Tick at least one machine.')
  if (!date) return say('When was it collected?')
  const withoutCondition = machines.find(({ returned_condition }) => !returned_condition)
  if (withoutCondition)
    return say(`How did ${machineWith(withoutCondition.id)?.part_no} come back? Condition is what the receipt is for.`)
  const whyWrong = whyNotReturned(
    machines.flatMap(({ id }) => machineWith(id) ?? []),
    date,
  )
  if (whyWrong) return say(whyWrong)
  say('Raising…', 'busy')
  noteSent('receipts', receiptId)
  const done = await withDialogLocked('mReturn', () =>
    act('rn_equipment_collect', accountId, { p_machines: machines, p_on: date, p_receipt: receiptId }),
  )
  if ('why' in done) {
    $('returnBody').inert = !!done.isUnsure
    if (!done.isUnsure) noteSent('receipts', null)
    return say(whyNot('Could not raise it', done.why))
  }
  noteSent('receipts', null)
  closeModal('mReturn')
  eqSay(`${counted(machines.length, 'machine')} collected.${backOnStockWords(done.stock)}`, 'ok')
  const raised = papersOf('return').find(({ id }) => id === receiptId)
  if (raised) await showPaper('return', raised)
}

export function wireReceipt(): void {
  $('eqReturn').addEventListener('click', () => void withButtonOff('eqReturn', null, startReturn))
  $('returnCancel').addEventListener('click', () => closeModal('mReturn'))
  // The last message said what was missing in the form. It goes as soon as somebody types.
  $('returnBody').addEventListener('input', () => say(''))
  $('returnRaise').addEventListener('click', () => void raiseReturn())
}
