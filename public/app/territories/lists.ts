// The price lists that a territory carries. With none ticked its reps see every list.
import { rnFetchAll, saveRows, whyNot } from '../../data/index.ts'
import { client, refusal } from '../../page/index.ts'
import { rnIsAdmin } from '../../session/index.ts'
import { $, counted, draw, html, rnConfirm } from '../../theme/index.ts'
import { page, type Territory } from '../state.ts'

/** Why the territory's price lists can't be changed just now; null if they can. If some were not read, a save could take prices away from stores. */
let unread: string | null = null

/** The boxes to tick, one for each price list. */
const boxes = () => [...$('editLists').querySelectorAll('input')]

export async function drawLists(territory: string): Promise<void> {
  // `carried`: which lists the territory carries. `priced`: its stores, each with the list that its prices come from.
  const [lists, carried, priced] = await Promise.all([
    client.from('rn_price_lists').select('id, name').order('name'),
    client.from('rn_territory_price_lists').select('price_list_id').eq('territory_id', territory),
    rnFetchAll(
      () =>
        client
          .from('rn_account_settings')
          .select('price_list_id, accounts!inner(territory_id)')
          .eq('accounts.territory_id', territory),
      'account_id',
    ),
  ])
  if (page.EDITING?.id !== territory) return
  const error = lists.error ?? carried.error ?? priced.error
  unread = error && `Could not read the price lists: ${error.message}`
  const listLine = ({ id, name }: { id: string; name: string }) => {
    // How many of the territory's stores have their prices from this list.
    const stores = priced.data.filter(({ price_list_id }) => price_list_id === id).length
    const isCarried = carried.data?.some(row => row.price_list_id === id)
    const state = html`${isCarried && html` checked`}${(error || !rnIsAdmin(page.ME?.role)) && html` disabled`}`
    const from = stores > 0 && html` <span class="muted">· ${counted(stores, 'account')} priced from it</span>`
    return html`<label class="tick">
      <input type="checkbox" value="${id}" data-name="${name}" data-priced="${stores}"${state}>
      <span>${name}${from}</span>
    </label>`
  }
  const none = html`<p class="muted">No price lists yet — they are created in the catalogue.</p>`
  draw($('editLists'), html`${lists.data?.map(listLine)}${lists.data?.length === 0 && none}`)
  listsNote()
}

const everyList = 'Nothing ticked — reps on this territory can see EVERY price list.'

/** Says below the price lists which of them the territory's reps will see. */
export function listsNote(): void {
  const ticked = boxes().filter(box => box.checked).length
  const note = $('editListsNote')
  if (unread !== null) note.textContent = unread
  else if (ticked) note.textContent = `${counted(ticked, 'list')} — reps on this territory see only these.`
  else if (!boxes().length) note.textContent = ''
  else
    note.textContent = rnIsAdmin(page.ME?.role) ? `${everyList} Tick the ones they carry to restrict them.` : everyList
  note.classList.toggle('gold', unread !== null || !ticked)
}

/** Asks before the territory loses price lists that some of its stores have their prices from. */
async function mayLeaveUnpriced(boxes: HTMLInputElement[]): Promise<boolean> {
  return (
    !boxes.length ||
    rnConfirm(
      [
        'These lists are not ticked, but accounts on this territory are priced from them:',
        boxes.map(({ dataset }) => `${dataset.name} (${counted(Number(dataset.priced), 'account')})`).join('\n'),
        'Those accounts will show no prices until the list is ticked or they are moved to one that is. Save anyway?',
      ].join('\n\n'),
      { isCostly: true },
    )
  )
}

/** Saves which price lists the territory carries, after everything else in the dialog. Answers why they were not saved, or null. */
export async function saveCarriedLists({ id: territory_id }: Territory): Promise<string | null> {
  const shownBoxes = boxes()
  if (unread !== null || !shownBoxes.length || !rnIsAdmin(page.ME?.role)) return null
  const tickedBoxes = shownBoxes.filter(box => box.checked)
  // Lists that are not ticked, although stores have their prices from them.
  const unpriced = shownBoxes.filter(box => !box.checked && box.dataset.priced !== '0')
  if (tickedBoxes.length && !(await mayLeaveUnpriced(unpriced))) return 'Everything is saved except the price lists.'

  const { id: created_by, distributor_id } = page.ME!
  // `now`: null where the list is not ticked. `known`: null where the territory did not carry it.
  const row = ({ value, checked, defaultChecked }: HTMLInputElement) => ({
    key: { territory_id, price_list_id: value },
    now: checked ? {} : null,
    known: defaultChecked ? {} : null,
    rest: { distributor_id: distributor_id!, created_by },
  })
  // One request for all lists. In between two requests the territory might have none, and then its reps would see every list.
  const problem = refusal(await saveRows(client, 'rn_territory_price_lists', shownBoxes.map(row)), 0)
  return problem === null ? null : whyNot('Price lists failed', problem)
}
