// The tree of everybody with a login: which territory or store they belong to, not what they may do.
import { newest } from '../../page/index.ts'
import { rnIsAdmin, rnRoleLabel, rnToday } from '../../session/index.ts'
import { $, counted, device, draw, html, type Markup } from '../../theme/index.ts'
import type { HomeCard } from '../card.ts'
import { changed, page, whenChanged, type Person } from '../state.ts'
import { toggleAll, toggleAllWords, treeNode, wireTree } from '../tree.ts'
import { ifShown } from '../views.ts'
import { openUserDialog } from './dialog.ts'
import { askAdmin } from './logins.ts'
import { placePeople, type PeopleTree } from './places.ts'
import { mayChangeLogin, mayReadStores, NOT_YOURS } from './reach.ts'

/** Asks which roles the signed-in person may give to new logins. */
const loadRoles = newest(
  () => askAdmin({ action: 'grantable' }),
  async ({ roles = [], error }) => {
    if (!error) page.GRANTABLE = roles
    await changed('roles')
    return !error
  },
)

/** Whether the signed-in person may create logins. */
const mayCreateLogins = () => page.GRANTABLE.length > 0

const muted = (words: string) => html`<p class="muted">${words}</p>`

function personLine(person: Person, note = ''): Markup {
  const manage = html`<button type="button" class="btn sm" data-person="${person.id}">Manage</button>`
  return html`<div class="person">
    <span class="words"><b>${person.name || person.email || '—'}</b> <span class="pill">${rnRoleLabel(person.role)}</span>
      <span class="muted">${person.email}</span> ${note && html`<span class="gold">${note}</span>`}</span>
    ${mayCreateLogins() && mayChangeLogin(person) && manage}
  </div>`
}

const personLines = (people: Person[], empty = ''): Markup =>
  people.length ? html`${people.map(person => personLine(person))}` : muted(empty)

/** A branch of the tree that lists people. `count` says how many; `empty` stands there if there are none. */
const peopleBranch = (id: string, heading: string, people: Person[], count: string, empty: string): Markup =>
  treeNode(id, 'branch', html`<b>${heading}</b>`, people.length ? count : '', personLines(people, empty))

function territoryNode({ territory, reps, stores }: PeopleTree['territories'][number]): Markup {
  const countWords = [
    reps.length ? counted(reps.length, 'rep') : 'no rep',
    stores.length
      ? `${counted(stores.length, 'account')} with logins`
      : mayReadStores(territory.id)
        ? 'no account logins'
        : NOT_YOURS,
  ].join(' · ')
  const storeNodes = stores.map(({ store, logins }) =>
    treeNode(`a:${store.id}`, 'store', store.name, counted(logins.length, 'login'), personLines(logins)),
  )
  return treeNode(
    `t:${territory.id}`,
    'territory',
    html`<b>Territory ${territory.name}</b>`,
    countWords,
    html`${personLines(reps, 'No rep assigned')}${storeNodes}`,
  )
}

function territoriesBranch(territories: PeopleTree['territories']): Markup {
  const count = territories.length ? counted(territories.length, 'territory', 'territories') : ''
  const inside = territories.length ? html`${territories.map(territoryNode)}` : muted('No territories yet.')
  return treeNode('b:terr', 'branch', html`<b>Territories</b>`, count, inside)
}

function restBranch(people: Person[]): Markup {
  const heading = html`<b>Not placed</b> <span class="gold">scope this page cannot resolve</span>`
  const why = ({ dealer_id }: Person) => (dealer_id ? 'account outside this view' : 'unknown scope')
  const inside = html`${people.map(person => personLine(person, why(person)))}`
  return treeNode('b:rest', 'branch', heading, counted(people.length, 'login'), inside)
}

function drawUsers(): void {
  $('usersNone').hidden = page.PROFS.length > 0
  const {
    admins,
    management: salesManagers,
    warehouse: warehousePeople,
    territories,
    rest: unplacedPeople,
  } = placePeople(page.PROFS, page, rnToday())
  // How many people are in a list, in words.
  const people = (list: Person[]) => counted(list.length, 'person', 'people')
  // How many people work in the warehouse, in words.
  const logins = counted(warehousePeople.length, 'login')
  // Nobody can read logins that are senior to their own. So only admins are told that there is no admin.
  const noAdmins = rnIsAdmin(page.ME?.role) ? 'No distributor admin' : `Not shown to a ${rnRoleLabel(page.ME?.role)}.`
  const buttons = html`
    <button type="button" id="userAdd" class="btn go">+ Add a login</button>
    <button type="button" id="userExpand" class="btn"></button>`
  draw(
    $('userTree'),
    html`
    <div class="root"><b>${page.ORG_NAME || 'Distributor'}</b> ${mayCreateLogins() && buttons}</div>
    ${peopleBranch('b:admins', 'Distributor admins', admins, people(admins), noAdmins)}
    ${peopleBranch('b:mgmt', 'Management', salesManagers, people(salesManagers), 'No sales managers yet.')}
    ${peopleBranch('b:whse', 'Warehouse', warehousePeople, logins, 'No warehouse or driver logins yet.')}
    ${territoriesBranch(territories)}
    ${unplacedPeople.length > 0 && restBranch(unplacedPeople)}`,
  )
  labelExpandButton()
}

/** Labels the button that opens or shuts all branches. People who may not create logins don't have this button. */
function labelExpandButton(): void {
  const button = document.getElementById('userExpand')
  if (button) button.textContent = toggleAllWords($('userTree'))
}

/** The tree of everybody with a login. */
export const users: HomeCard = {
  wire() {
    whenChanged(['distributor'], () => {
      if (!$('userTree').hasChildNodes()) draw($('userTree'), muted('Loading…'))
      return ifShown('orgusers', loadRoles())
    })
    whenChanged(['roles', 'people'], drawUsers)
    // Earlier releases noted on the device which branches were open. These notes are of no use any more.
    for (const key of ['rn.orgtree.open', 'rn.orgtree.open.seen']) device.remove(key)
    wireTree($('userTree'))
    $('userTree').addEventListener('click', event => {
      const button = (event.target as Element).closest('button')
      if (button?.dataset.person) openUserDialog(button.dataset.person)
      else if (button?.id === 'userAdd') openUserDialog(null)
      else if (button?.id === 'userExpand') toggleAll($('userTree'))
      labelExpandButton()
    })
  },
}
