// The Territories view: who runs each territory, and how far its accounts are set up.
import { rnRoleLabel } from '../session/index.ts'
import { $, draw, html, rnSay, type Markup } from '../theme/index.ts'
import { loadTerritories } from './load.ts'
import { onTerritory } from './logins.ts'
import { nameOf, toldApart } from './people.ts'
import { client, page, type Person, type Store, type Territory } from './state.ts'
import { editTerritory } from './territory-dialog.ts'
import { unread, unreadSettings } from './territory-home.ts'
import { buildNav, openTerritory } from './views.ts'
import { refusal } from '../page/written.ts'

/** Everybody else sees no login more senior than their own, so a territory may have a rep whom they cannot see. */
const seesEverybody = () => page.ME?.role === 'admin' || page.ME?.role === 'super_admin'

function repsOf({ id }: Territory, people: Person[]): Markup {
  const reps = toldApart(people.filter(person => onTerritory(person, id)))
  if (!reps.length) return html`<span class="muted">${seesEverybody() ? 'no rep assigned' : 'none you can see'}</span>`
  return html`${reps.map(({ person, email }, i) => html`${i > 0 && ', '}<span class="rep">${nameOf(person)}${
    email && html` <span class="muted">(${email})</span>`}${person.territory_id !== id && html` <span class="muted">· covering</span>`}</span>`)}`
}

function setUp(stores: Store[], configured: Set<string>): Markup {
  if (unread() || unreadSettings()) return html`<i class="muted">not read</i>`
  if (!stores.length) return html`<i class="muted">not imported</i>`
  const ready = stores.filter(({ id }) => configured.has(id)).length
  return html`${ready}${ready < stores.length && html`<span class="gold"> of ${stores.length}</span>`}`
}

function row(territory: Territory, stores: Store[], people: Person[], configured: Set<string>): Markup {
  return html`<tr class="click" data-territory="${territory.id}">
    <td><b>${territory.name}</b></td>
    <td>${repsOf(territory, people)}</td>
    <td class="n">${stores.length || html`<i class="muted">—</i>`}</td>
    <td class="n">${setUp(stores, configured)}</td>
    <td><div class="side">
      ${territory.id === page.ME?.territory_id
        ? html`<span class="pill">mine</span>`
        : html`<button type="button" class="btn sm" data-act="mine" title="Make this your own territory as well as being distributor admin">Make mine</button>`}
      <button type="button" class="btn sm" data-act="manage">Manage</button>
      <button type="button" class="btn sm" data-act="open">Open</button>
    </div></td>
  </tr>`
}

export function renderTerritories(accountsBy: Map<string, Store[]>, people: Person[], configured: Set<string>): void {
  $('terrNone').hidden = page.TERRS.length > 0
  $('terrTable').hidden = !page.TERRS.length
  const note = $('terrHidden')
  note.hidden = seesEverybody()
  note.textContent = `Reps are shown only where your role can see the login. A ${rnRoleLabel(page.ME?.role)} cannot see more senior logins, so a territory may have a rep who is not listed here — that is not the same as having none.`
  draw($('terrRows'), html`${page.TERRS.map(territory => row(territory, accountsBy.get(territory.id) ?? [], people, configured))}`)
}

async function makeMine(id: string, button: HTMLButtonElement): Promise<void> {
  button.disabled = true
  button.textContent = '…'
  const problem = refusal(await client.from('profiles').update({ territory_id: id }).eq('id', page.ME!.id!).select('id'))
  if (problem !== null) {
    button.disabled = false
    button.textContent = 'Make mine'
    return rnSay('That did not go through', problem)
  }
  page.ME!.territory_id = id
  buildNav()
  await loadTerritories()
}

export function wireTerritories(): void {
  $('terrRows').addEventListener('click', event => {
    const pressed = event.target as Element
    const button = pressed.closest('button')
    const row = pressed.closest('tr')!
    // A button at work takes no press, and lets a second one through to its row.
    if (!button && row.querySelector('.rnBusy, :disabled')) return
    const { territory } = row.dataset
    if (button?.dataset.act === 'manage') void editTerritory(territory!)
    else if (button?.dataset.act === 'mine') void makeMine(territory!, button)
    else void openTerritory(territory!)
  })
}
