// The form for a new loan agreement. The machines that go out are typed in, and saved together with it.
import { whyNot } from '../../../data/index.ts'
import { client, isUnread, passOverButtons, tell, withButtonOff, withDialogLocked } from '../../../page/index.ts'
import { closeModal, money, numberIn, openModal, rnToday } from '../../../session/index.ts'
import { $, counted, draw, element, html, type Markup } from '../../../theme/index.ts'
import { resolveProduct } from '../../shelf/lines.ts'
import { page, settingsOf } from '../../state.ts'
import { act, eqSay, isOpen } from '../acts.ts'
import { mayOpenNew, noteSent } from '../earlier.ts'
import { offerPlaces, originIn, rememberPlace } from '../places.ts'
import { equipDistributor, equipFillCost, listsFor, whyUnpriced } from '../prices.ts'
import { equipment, type Machine } from '../state.ts'
import { isLent, placeNames } from '../words.ts'
import { papersOf, showPaper } from './sheet.ts'

const say = (words: string, tone?: 'busy') => tell('agreeMsg', words, tone)
/** The rows in which the machines that go out are typed. */
const machineRows = () => [...$('agreeNew').querySelectorAll<HTMLElement>('[data-id]')]
const boxIn = (row: HTMLElement, name: string) => row.querySelector<HTMLInputElement>(`[name=${name}]`)!
const focusFirstBox = () => machineRows()[0] && boxIn(machineRows()[0]!, 'part').focus()

/** The id of the agreement that is being made. If the answer was lost, another press makes no second agreement. */
let agreementId: string

/** A row to type a machine into. The machine's id is made together with the row, so that another press adds no second machine. */
const machineRow = () => html`<div class="machine" data-id="${crypto.randomUUID()}">
  <label class="f">Part <input name="part" placeholder="part number" autocomplete="off" spellcheck="false"></label>
  <label class="f">Description <input name="description" placeholder="what the machine is" autocomplete="off"></label>
  <label class="f">Serial <input name="serial" placeholder="serial number" autocomplete="off"></label>
  <label class="f">Cost <input name="cost" data-number inputmode="decimal" step="0.01" min="0" placeholder="dollars"></label>
  <button type="button" class="btn quiet" data-remove title="Remove this machine" aria-label="Remove this machine">×</button>
</div>`

function addAgreeRow(): void {
  const row = element(machineRow())
  $('agreeNew').append(row)
  boxIn(row, 'part').focus()
}

/** The machines that are lent to the store and on no agreement, the latest first. */
const machinesWithoutAgreement = () =>
  equipment.EQUIP_ROWS.filter(machine => isLent(machine) && !machine.agreement_id).toSorted((a, b) =>
    (b.placed_on ?? '').localeCompare(a.placed_on ?? ''),
  )

/** Serial number, date and cost of a machine: they tell it from others with the same part number. */
export const machineDetails = ({ serial_no, placed_on, cost }: Partial<Machine>): Markup =>
  html`<span class="muted">${
    serial_no && ` · ${serial_no}`
  }${placed_on && ` · placed ${placed_on}`}${(cost ?? null) !== null && ` · ${money(cost)}`}</span>`

/** Lists the machines at the store that are on no agreement. What was ticked stays ticked. */
function drawAlreadyThere(): void {
  const notCovered = machinesWithoutAgreement()
  const tickedIds = readTickedIds()
  $('agreeOldCount').textContent = notCovered.length ? `(${notCovered.length})` : ''
  $('agreeShowOld').textContent = `Also cover ${counted(notCovered.length, 'machine')} already on site`
  draw(
    $('agreePick'),
    html`${notCovered.map(
      machine => html`<label class="tick"><input type="checkbox" value="${machine.id}" ${tickedIds.includes(machine.id) && html`checked`}>
      <span><b>${machine.part_no}</b>${machine.description && ` - ${machine.description}`}${machineDetails(machine)}</span></label>`,
    )}`,
  )
}

/** The ids of the machines that are ticked among those at the store. */
const readTickedIds = () =>
  [...$('agreePick').querySelectorAll<HTMLInputElement>('input:checked')].map(({ value }) => value)

/** Says where costs come from while the distributor has chosen no price list for equipment. */
async function sayPricing(): Promise<void> {
  const { dist, error } = await equipDistributor()
  if (error || dist.equipment_price_list_id) return
  const words = listsFor(dist).length
    ? "No equipment price sheet is set yet, so a cost is looked up on the account's own price list and typed by hand where that has none."
    : 'No equipment price sheet is set yet and this account has no price list, so the cost is typed by hand. A distributor admin picks the sheet on Home, under Settings.'
  if (!$('agreeCostNote').textContent) tell('agreeCostNote', words, 'busy')
}

/** Whether the distributor has written an agreement for the store's state. If not, the Equipment card says so, and none can be made. */
async function hasWording(): Promise<boolean> {
  const state = settingsOf(page.CURRENT?.id)?.state?.trim().toUpperCase()
  if (!state) {
    eqSay(
      'No State on this account, so there is no way to tell which wording applies. Set it in Account settings above — the agreement is kept per state.',
    )
    return false
  }
  const { data, error } = await client
    .from('rn_equipment_terms')
    .select('id')
    .eq('distributor_id', page.ME?.distributor_id ?? '')
    .eq('jurisdiction', state)
    .eq('active', true)
    .maybeSingle()
  if (error) eqSay(`Could not read the wording: ${error.message}`)
  else if (!data) eqSay(`No ${state} agreement wording yet. A distributor admin sets it on Home, under Equipment.`)
  return !!data
}

/** Opens the form for a new agreement, if one can be made for this store. */
async function startAgreement(): Promise<void> {
  const accountId = equipment.EQUIP_FOR
  eqSay('Looking up the agreement wording...', 'busy')
  if (!(await hasWording()) || !(await mayOpenNew('agreements')) || !isOpen(accountId)) return
  agreementId = crypto.randomUUID()
  draw(
    $('agreeSub'),
    html`What is being placed at <b>${page.CURRENT?.name}</b> today. Type the machines in below — they are created and put on the agreement together.`,
  )
  draw($('agreeNew'), machineRow())
  $('agreeFrom').replaceChildren()
  void offerPlaces('agreeFrom')
  tell('agreeCostNote', '')
  void sayPricing()
  $('agreePick').replaceChildren()
  drawAlreadyThere()
  $('agreeOldWrap').hidden = true
  $('agreeShowOld').hidden = !machinesWithoutAgreement().length
  $('agreeBody').inert = false
  say('')
  eqSay('')
  openModal('mAgree', boxIn(machineRows()[0]!, 'part'))
}

/** The machines that are typed in the form, as they are sent. Rows without a part number are left out. */
const typedMachines = () =>
  machineRows().flatMap(row => {
    const text = (name: string) => boxIn(row, name).value.trim() || null
    const part_no = text('part')
    return part_no
      ? {
          id: row.dataset.id!,
          part_no,
          product_id: resolveProduct(part_no)?.id ?? null,
          description: text('description'),
          serial_no: text('serial'),
          cost: numberIn(boxIn(row, 'cost').value),
          placed_on: rnToday(),
          source: 'manual',
        }
      : []
  })

/** The boxes of a row that are filled when its price is looked up. */
const pricedBoxes = (row: HTMLElement) => ({
  part: boxIn(row, 'part'),
  description: boxIn(row, 'description'),
  cost: boxIn(row, 'cost'),
})

const sayPrice = (words: string, isPriced: boolean) => tell('agreeCostNote', words, isPriced ? 'ok' : 'busy')

/** Whether a row describes a machine without its part number. Leaving it out silently would put a machine at the store that nobody has signed for. */
const lacksPartNumber = (row: HTMLElement): boolean =>
  !boxIn(row, 'part').value.trim() && ['description', 'serial'].some(name => boxIn(row, name).value.trim())

/** Makes the agreement, for the machines that are typed and for those at the store that are ticked. */
async function raiseAgreement(): Promise<void> {
  const accountId = equipment.EQUIP_FOR
  const wrongRow = machineRows().find(row => isUnread(boxIn(row, 'cost')))
  if (wrongRow) {
    say('The cost has to be a dollar amount, 0 or more.')
    return boxIn(wrongRow, 'cost').focus()
  }
  // The ids of machines that are at the store already, and join the agreement.
  const p_joining = readTickedIds()
  const unnamedRow = machineRows().find(lacksPartNumber)
  if (unnamedRow) {
    say("Type the machine's part number, or press × to take it off.")
    return boxIn(unnamedRow, 'part').focus()
  }
  if (!typedMachines().length && !p_joining.length) {
    say('Type at least one machine going out, or tick one already on site.')
    return focusFirstBox()
  }
  say('Raising...', 'busy')
  // Why a machine's cost is missing, if its price could not be looked up; else null.
  const unpriced = await withDialogLocked('mAgree', () => whyUnpriced(machineRows().map(pricedBoxes), sayPrice))
  if (unpriced) return say(unpriced)
  const { machines, done } = await withDialogLocked('mAgree', async () => {
    const machines = typedMachines()
    noteSent('agreements', agreementId)
    const done = await act('rn_equipment_place', accountId, {
      p_machines: machines,
      p_from: originIn('agreeFrom').fromId,
      p_agreement: { id: agreementId, agreement_date: rnToday() },
      p_joining,
    })
    return { machines, done }
  })
  if ('why' in done) {
    // The form is locked while nobody knows whether the agreement was made.
    $('agreeBody').inert = !!done.isUnsure
    if (!done.isUnsure) noteSent('agreements', null)
    drawAlreadyThere()
    return say(whyNot('Could not raise it', done.why))
  }
  noteSent('agreements', null)
  closeModal('mAgree')
  // The machines are counted in the answer, not in the form: after a second press, a colleague may have taken some off the agreement already.
  const onAgreement = equipment.EQUIP_ROWS.filter(({ agreement_id }) => agreement_id === agreementId)
  // The machines that were typed in the form. The others were at the store before.
  const placedNow = onAgreement.filter(({ id }) => machines.some(machine => machine.id === id))
  const stockWords = done.stock.length > 0 ? ` ${placedNow.length} off the ${placeNames(done.stock)}.` : ''
  eqSay(`Agreement raised for ${counted(onAgreement.length, 'machine')}.${stockWords}`, 'ok')
  const raised = papersOf('agreement').find(({ id }) => id === agreementId)
  if (raised) await showPaper('agreement', raised)
}

export function wireAgreement(): void {
  $('eqAgree').addEventListener('click', () => void withButtonOff('eqAgree', null, startAgreement))
  $('agreeCancel').addEventListener('click', () => closeModal('mAgree'))
  $('agreeRaise').addEventListener('click', () => void raiseAgreement())
  $('agreeAddRow').addEventListener('click', addAgreeRow)
  $('agreeFrom').addEventListener('change', rememberPlace)
  $('agreeShowOld').addEventListener('click', () => {
    $('agreeOldWrap').hidden = false
    $('agreeShowOld').hidden = true
    $('agreePick').querySelector('input')?.focus()
  })
  passOverButtons($('agreeNew'), '.machine')
  $('agreeNew').addEventListener('click', event => {
    const remove = (event.target as Element).closest('[data-remove]')
    if (!remove) return
    remove.closest('[data-id]')!.remove()
    focusFirstBox()
  })
  $('agreeNew').addEventListener('change', event => {
    const part = event.target as HTMLInputElement
    if (part.name === 'part') equipFillCost(pricedBoxes(part.closest<HTMLElement>('[data-id]')!), sayPrice)
  })
}
