// The Territories view: who runs each territory, and how many of its stores have settings.
import { client, confirmChange, refusal } from '../../page/index.ts'
import { rnIsAdmin, rnRoleLabel, rnToday } from '../../session/index.ts'
import { $, draw, html, rnSay, type Markup } from '../../theme/index.ts'
import type { HomeCard } from '../card.ts'
import { loadTerritories } from '../load.ts'
import { noteLeft, sayStillOwed } from '../people/expenses-left.ts'
import { nameOf, runsOrCovers, toldApart } from '../people/places.ts'
import { isMyTerritory, mayReadStores, NOT_YOURS } from '../people/reach.ts'
import {
  areStoresUnread,
  changed,
  isSetUpUnread,
  notRetired,
  page,
  whenChanged,
  type Person,
  type Territory,
} from '../state.ts'
import { openTerritory } from '../views.ts'
import { editTerritory } from './dialog.ts'

/** Whether the signed-in person sees all logins. Most people don't see those senior to their own, so a territory may have a rep they don't see. */
const seesEverybody = () => page.ME?.role === 'admin' || page.ME?.role === 'super_admin'

/** Names the people who run a territory, and those who oversee it. */
function repsOf({ id }: Territory): Markup {
  const reps = toldApart(page.PROFS.filter(person => runsOrCovers(person, id, page.ASSIGNS, rnToday())))
  if (!reps.length) return html`<span class="muted">${seesEverybody() ? 'no rep assigned' : 'none you can see'}</span>`
  const rep = ({ person, email }: { person: Person; email: string | null }, i: number) => {
    const address = email && html` <span class="muted">(${email})</span>`
    const covering = person.territory_id !== id && html` <span class="muted">· covering</span>`
    // The comma is inside the element, so that it stays on the same line as the name.
    return html`<span class="rep">${nameOf(person)}${address}${covering}${i < reps.length - 1 && ','}</span> `
  }
  return html`${reps.map(rep)}`
}

/** How many of a territory's stores have settings, or why that isn't known. */
function setUpCell({ id }: Territory): Markup {
  if (!mayReadStores(id)) return html`<i class="muted">${NOT_YOURS}</i>`
  if (areStoresUnread() || isSetUpUnread()) return html`<i class="muted">not read</i>`
  const stores = notRetired(page.ACCT_BY.get(id))
  if (!stores.length) return html`<i class="muted">not imported</i>`
  // How many of the stores have settings.
  const ready = stores.filter(store => page.CONFIGURED.has(store.id)).length
  return html`${ready}${ready < stores.length && html`<span class="gold"> of ${stores.length}</span>`}`
}

const minePill = html`<span class="pill">mine</span>`
const makeMineButton = html`<button type="button" class="btn sm" data-act="mine"
  title="Make this your own territory as well as being distributor admin">Make mine</button>`

const rowButtons = ({ id }: Territory): Markup => html`
  ${id === page.ME?.territory_id ? minePill : isMyTerritory(id) && makeMineButton}
  <button type="button" class="btn sm" data-act="manage">Manage</button>
  <button type="button" class="btn sm" data-act="open">Open</button>`

const row = (
  territory: Territory,
): Markup => html`<tr${mayReadStores(territory.id) && html` class="click"`} data-territory="${territory.id}">
  <td><b>${territory.name}</b></td>
  <td>${repsOf(territory)}</td>
  <td class="n">${notRetired(page.ACCT_BY.get(territory.id)).length || html`<i class="muted">—</i>`}</td>
  <td class="n">${setUpCell(territory)}</td>
  <td><div class="side">${mayReadStores(territory.id) && rowButtons(territory)}</div></td>
</tr>`

function drawTerritories(): void {
  $('terrNew').hidden = !rnIsAdmin(page.ME?.role)
  $('terrNone').hidden = page.TERRS.length > 0
  $('terrTable').hidden = !page.TERRS.length
  $('terrHidden').hidden = seesEverybody()
  $('terrHidden').textContent =
    'Reps are shown only where your role can see the login. ' +
    `A ${rnRoleLabel(page.ME?.role)} cannot see more senior logins, ` +
    'so a territory may have a rep who is not listed here — that is not the same as having none.'
  draw($('terrRows'), html`${page.TERRS.map(row)}`)
}

/** Makes a territory the signed-in person's own. */
async function makeMine(id: string, button: HTMLButtonElement): Promise<void> {
  button.disabled = true
  button.textContent = '…'
  const profiles = () => client.from('profiles')
  const problem = refusal(
    // oxlint-disable-next-line fieldhand/one-way -- the press chooses the person's own territory
    await confirmChange(await profiles().update({ territory_id: id }).eq('id', page.ME!.id!).select('id'), () =>
      profiles().select('id').match({ id: page.ME!.id!, territory_id: id }),
    ),
  )
  if (problem !== null) {
    button.disabled = false
    button.textContent = 'Make mine'
    return rnSay('That did not go through', problem)
  }
  const me = page.PROFS.find(person => person.id === page.ME!.id)
  if (me) noteLeft(me)
  page.ME!.territory_id = id
  void changed('place')
  await loadTerritories()
  await sayStillOwed()
}

export const territoryTable: HomeCard = {
  wire() {
    whenChanged(['distributor', 'people'], drawTerritories)
    $('terrRows').addEventListener('click', event => {
      const pressed = event.target as Element
      const button = pressed.closest('button')
      const line = pressed.closest('tr')!
      // A button that is at work lets presses through to its row, where they would open the territory. So the row takes none meanwhile.
      if (!line.matches('.click') || (!button && line.querySelector('.rnBusy, :disabled'))) return
      const { territory } = line.dataset
      if (button?.dataset.act === 'manage') void editTerritory(territory!)
      else if (button?.dataset.act === 'mine') void makeMine(territory!, button)
      else void openTerritory(territory!)
    })
  },
}
