// The dialog for one territory: its name, its delivery and salesperson, its price lists and its reps.
import {
  changesOf,
  inDoubt,
  isLive,
  NO_SIGNAL,
  REMOVE_AGAIN,
  saveRows,
  sayValueNow,
  tellsOutcome,
  whyNot,
  type Row,
} from '../../data/index.ts'
import { boxOf, client, enterPresses, refusal, rememberFocus, tell, typedIn, withDialogOff } from '../../page/index.ts'
import { closeModal, openModal, rnInternalName, rnIsAdmin } from '../../session/index.ts'
import { $, counted, html, rnLoading } from '../../theme/index.ts'
import type { HomeCard } from '../card.ts'
import { loadTerritories } from '../load.ts'
import { sayStillOwed } from '../people/expenses-left.ts'
import { runsTerritories } from '../people/logins.ts'
import { changed, page, type Store, type Territory } from '../state.ts'
import { ask } from './ask.ts'
import { drawLists, listsNote, saveCarriedLists } from './lists.ts'
import { mayLeaveLogin } from './rep-logins.ts'
import { saveReps, showReps } from './reps.ts'
import { namedAfter } from './throw-away.ts'

/** Who brings the goods of this territory (`delivery_mode`), and the name that its invoices print as the salesperson. */
type Delivery = Pick<Row<'rn_territory_settings'>, 'delivery_mode' | 'salesperson'>
/** The territory's delivery settings as they are on file. Null when they could not be read: then they are not saved either. */
let storedDelivery: Delivery | null = null

/** The box in which the kind of delivery is chosen. */
const deliveryChoice = () => $<HTMLSelectElement>('editDelivery')

/** Opens the dialog for one territory. */
export async function editTerritory(id: string): Promise<void> {
  const territory = page.TERRS.find(one => one.id === id)
  if (!territory) return
  page.EDITING = territory
  rnLoading(true)
  const [settings] = await Promise.all([
    client.from('rn_territory_settings').select('delivery_mode, salesperson').eq('territory_id', id).maybeSingle(),
    drawLists(id),
  ]).finally(() => rnLoading(false))
  // While the settings were read, the person may have opened the dialog of another territory.
  if (page.EDITING !== territory) return
  $('editTitle').textContent = `Territory ${territory.name}`
  const isAdmin = rnIsAdmin(page.ME?.role)
  $('editSub').textContent = isAdmin
    ? 'Rename it, say who runs it, or take it off the books.'
    : 'Say who runs it. A distributor admin sets the rest.'
  boxOf('editName').value = territory.name
  // An answer from the device's copy counts as unread: somebody may have changed the setting since, on another device.
  const unread = isLive(settings) ? null : (settings.error?.message ?? NO_SIGNAL)
  tell('editMsg', unread === null ? '' : `Could not read the delivery setting: ${unread}`)
  storedDelivery = unread === null ? (settings.data ?? { delivery_mode: 'none', salesperson: null }) : null
  deliveryChoice().value = storedDelivery?.delivery_mode ?? 'none'
  boxOf('editSalesperson').value = storedDelivery?.salesperson ?? ''
  boxOf('editName').disabled = !isAdmin
  deliveryChoice().disabled = boxOf('editSalesperson').disabled = !storedDelivery || !isAdmin
  deliveryNote()
  showReps()
  offerDelete(id)
  openModal('mEdit', isAdmin ? boxOf('editName') : undefined)
}

/** Whether this is the territory's throw-away account, which is created and deleted with it. */
const isThrowAway = ({ id }: Store) => !!page.SETT_BY.get(id)?.internal_kind

/** Shows the Delete button to admins. It is off, with the reason beside it, while the territory has stores. */
function offerDelete(id: string): void {
  $('editDel').hidden = $('editDelWhy').hidden = !rnIsAdmin(page.ME?.role)
  // How many stores the territory has, without its throw-away account.
  const stores = (page.ACCT_BY.get(id) ?? []).filter(store => !isThrowAway(store)).length
  const why =
    page.FAILED.has('accounts') || page.FAILED.has('account settings')
      ? 'Its accounts could not be read'
      : stores
        ? `Move its ${counted(stores, 'account')} out first, in Servatra`
        : ''
  const button = $<HTMLButtonElement>('editDel')
  button.disabled = !!why
  button.title = why || 'Delete this territory'
  $('editDelWhy').textContent = why
}

/** What each kind of delivery means, by `delivery_mode`. */
const deliveryNotes: Record<string, string> = {
  rep_orders: 'Adds "Submit for delivery" to the visit screen for this territory, at accounts ticked "Delivered".',
  driver_orders:
    'The driver both orders and delivers, so nothing is handed off — but a driver’s login can’t take orders. ' +
    'Recorded, but nothing acts on it.',
  none: 'No delivery buttons anywhere. This is most territories.',
}

/** Explains, below the choice, the kind of delivery that is chosen. */
function deliveryNote(): void {
  $('editDeliveryNote').textContent = deliveryNotes[deliveryChoice().value]!
  $('editDeliveryNote').classList.toggle('gold', deliveryChoice().value === 'driver_orders')
}

/** Renames the territory, and the throw-away accounts that are named after it. Answers what went wrong, or null. */
async function rename(territory: Territory, name: string): Promise<string | null> {
  const row = { key: { id: territory.id }, now: { name }, known: { name: territory.name } }
  const problem = refusal(await saveRows(client, 'territories', [row]), 0)
  if (problem !== null) return whyNot('Rename failed', problem)
  for (const { account, kind } of namedAfter(territory, page)) {
    const accountRow = {
      key: { id: account.id },
      now: { name: rnInternalName(name, kind) },
      known: { name: account.name },
    }
    const accountProblem = refusal(await saveRows(client, 'accounts', [accountRow]), 0)
    if (accountProblem !== null) return whyNot(`Renamed, but its account ${account.name} was not`, accountProblem)
  }
  territory.name = name
  return null
}

/** Saves the kind of delivery and the salesperson. Answers what went wrong, or null. */
async function saveDelivery({ id: territory_id, distributor_id }: Territory): Promise<string | null> {
  const wanted: Delivery = { delivery_mode: deliveryChoice().value, salesperson: typedIn('editSalesperson') || null }
  if (!storedDelivery || !Object.keys(changesOf(wanted, storedDelivery)).length) return null
  const row = { key: { territory_id }, now: wanted, known: storedDelivery, rest: { distributor_id } }
  const answer = await saveRows(client, 'rn_territory_settings', [row], (field, stands) =>
    sayValueNow(field === 'salesperson' ? 'Salesperson' : 'Delivery', stands),
  )
  if (!tellsOutcome(answer)) storedDelivery = inDoubt(storedDelivery, wanted)
  if (answer.error) return whyNot('Delivery setting failed', answer.error.message)
  storedDelivery = wanted
  return null
}

/** Saves what the dialog shows, step by step. Each step writes only what differs, so a second press goes on where the first one stopped. */
async function saveAll(territory: Territory, name: string): Promise<string | null> {
  return (
    (await rename(territory, name)) ??
    (await saveDelivery(territory)) ??
    (await saveReps(territory.id)) ??
    (await saveCarriedLists(territory))
  )
}

async function save(): Promise<void> {
  const territory = page.EDITING
  if (!territory) return
  const name = typedIn('editName')
  if (!name) return tell('editMsg', 'Give it a name.')
  const isTaken = page.TERRS.some(other => other.id !== territory.id && other.name.toLowerCase() === name.toLowerCase())
  if (isTaken) return tell('editMsg', `Another territory is already called "${name}".`)
  if (!(await mayLeaveLogin())) return
  tell('editMsg', 'Saving…', 'busy')
  const problem = await withDialogOff('mEdit', () => saveAll(territory, name))
  tell('editMsg', problem ?? '')
  if (problem === null) {
    closeModal('mEdit')
    $('terrSub').textContent = `Saved ${name}.`
  }
  // The territory's button, which has the focus again, is drawn anew. People who use the keyboard go on from there.
  const restoreFocus = document.activeElement?.matches(':focus-visible') && rememberFocus()
  // The territories are read again even after an error, because some of the changes may have been saved.
  void changed('place')
  await loadTerritories()
  if (restoreFocus) restoreFocus()
  await sayStillOwed()
}

async function deleteTerritory(): Promise<void> {
  const territory = page.EDITING
  if (!territory) return
  // How many reps would be left without a territory.
  const reps = page.PROFS.filter(person => person.territory_id === territory.id && runsTerritories(person)).length
  const unassignedWords = reps > 0 && ` ${counted(reps, 'rep')} will be left unassigned.`
  const storeNames = (page.ACCT_BY.get(territory.id) ?? []).map(({ name }) => name).join(', ')
  // Only throw-away accounts are deleted with the territory: as long as it has other stores, it can't be deleted.
  const storesWords = storeNames
    ? `Deleted with it: ${storeNames}. It has no other accounts.`
    : 'It has no accounts, so nothing is orphaned.'
  const outcome = await ask({
    title: `Delete territory ${territory.name}?`,
    text: html`<p>${storesWords}${unassignedWords} This cannot be undone.</p>`,
    doing: 'Deleting…',
    async run() {
      const row = { key: { id: territory.id }, now: null, known: { name: territory.name } }
      return { problem: refusal(await saveRows(client, 'territories', [row], undefined, REMOVE_AGAIN), 0) }
    },
  })
  if (!outcome) return
  if (outcome.problem !== null) return tell('editMsg', whyNot('Delete failed', outcome.problem))
  if (page.ME?.territory_id === territory.id) page.ME.territory_id = null
  if (page.VIEWING?.id === territory.id) page.VIEWING = null
  closeModal('mEdit')
  $('terrSub').textContent = `Deleted ${territory.name}.`
  void changed('place')
  await loadTerritories()
}

export const territoryDialog: HomeCard = {
  wire() {
    deliveryChoice().addEventListener('change', deliveryNote)
    $('editLists').addEventListener('change', listsNote)
    $('editCancel').addEventListener('click', () => closeModal('mEdit'))
    $('editSave').addEventListener('click', () => void save())
    $('editDel').addEventListener('click', () => void deleteTerritory())
    enterPresses('editName', 'editSave')
  },
}
