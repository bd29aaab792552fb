// The tree of everybody with a login: where they sit, not what they may do.
import { rnFetchAll } from '../data/index.ts'
import { rnRoleLabel, rnToday } from '../session/index.ts'
import { $, counted, device, draw, html, type Markup } from '../theme/index.ts'
import { openUserDialog } from './login-dialog.ts'
import { callAdmin, type GrantableRole } from './logins.ts'
import { byName, placePeople, type Places } from './people.ts'
import { client, page, take, type Person } from './state.ts'
import { renderTerritories } from './territories.ts'
import { treeNode, turnWhole, wireTree } from './tree.ts'

/** The roles that this login may issue: asked of the function that issues them, and empty while it has not answered. */
export let ORG_GRANTABLE: GrantableRole[] = []
/** Without a role to issue there is nothing to add or to manage. */
let ORG_CAN_USERS = false

/** Answers what went wrong, or null. */
export async function loadGrantable(): Promise<string | null> {
  const { roles = [], error = null } = await callAdmin({ action: 'grantable' })
  ORG_GRANTABLE = roles
  ORG_CAN_USERS = roles.length > 0
  return error
}

const personLine = (person: Person, note?: string): Markup => html`<div class="person">
  <span class="words"><b>${person.name || person.email || '—'}</b> <span class="pill">${rnRoleLabel(person.role)}</span>
    <span class="muted">${person.email}</span> ${note && html`<span class="gold">${note}</span>`}</span>
  ${ORG_CAN_USERS && html`<button type="button" class="btn sm" data-person="${person.id}">Manage</button>`}
</div>`

function branch(id: string, heading: string, people: Person[], count: string, empty: string): Markup {
  const lines = people.length ? html`${people.map(person => personLine(person))}` : html`<p class="muted">${empty}</p>`
  return treeNode(id, 'branch', html`<b>${heading}</b>`, people.length ? count : '', lines)
}

const territoryNode = ({ territory, reps, stores }: Places['territories'][number]): Markup => treeNode(
  `t:${territory.id}`, 'territory', html`<b>Territory ${territory.name}</b>`,
  `${reps.length ? counted(reps.length, 'rep') : 'no rep'} · ${stores.length ? `${counted(stores.length, 'account')} with logins` : 'no account logins'}`,
  html`${reps.length ? reps.map(person => personLine(person)) : html`<p class="muted">No rep assigned</p>`}
    ${stores.map(({ store, logins }) => treeNode(
      `a:${store.id}`, 'store', store.name, counted(logins.length, 'login'), html`${logins.map(person => personLine(person))}`))}`)

export function renderOrgUsers(people: Person[]): void {
  $('usersNone').hidden = people.length > 0
  const { admins, management, warehouse, territories, rest } = placePeople(people, page, rnToday())
  draw($('userTree'), html`
    <div class="root"><b>${page.ORG_NAME || 'Distributor'}</b> ${ORG_CAN_USERS && html`
      <button type="button" id="userAdd" class="btn go">+ Add a login</button>
      <button type="button" id="userExpand" class="btn">Expand all</button>`}</div>
    ${branch('b:admins', 'Distributor admins', admins, counted(admins.length, 'person', 'people'), 'No distributor admin')}
    ${branch('b:mgmt', 'Management', management, counted(management.length, 'person', 'people'), 'No sales managers yet.')}
    ${branch('b:whse', 'Warehouse', warehouse, counted(warehouse.length, 'login'), 'No warehouse or driver logins yet.')}
    ${treeNode('b:terr', 'branch', html`<b>Territories</b>`, territories.length ? counted(territories.length, 'territory', 'territories') : '',
      territories.length ? html`${territories.map(territoryNode)}` : html`<p class="muted">No territories yet.</p>`)}
    ${rest.length > 0 && treeNode('b:rest', 'branch', html`<b>Not placed</b> <span class="gold">scope this page cannot resolve</span>`, counted(rest.length, 'login'),
      html`${rest.map(person => personLine(person, person.dealer_id ? 'account outside this view' : 'unknown scope'))}`)}`)
}

function expandWholeTree(): void {
  $('userExpand').textContent = turnWhole($('userTree')) ? 'Collapse all' : 'Expand all'
}

/** Everybody whom this login may see, and the territories that they oversee. */
export const readPeople = () => Promise.all([
  rnFetchAll(() => client.from('profiles').select('id, name, email, role, territory_id, dealer_id, distributor_id')),
  rnFetchAll(() => client.from('role_assignments').select('person_id, person_name, role, scope_kind, scope_id, starts_on, ends_on')
    .eq('scope_kind', 'territory').lte('starts_on', rnToday())),
])

export function takePeople([people, coverage]: Awaited<ReturnType<typeof readPeople>>): void {
  take('profiles', people, rows => { page.PROFS = byName(rows) })
  take('coverage', coverage, rows => { page.ASSIGNS = rows })
}

let asked = 0

/** After every change to a login: what the service filled in is read back, never guessed. */
export async function refreshOrgPeople(): Promise<void> {
  const mine = ++asked
  const answers = await readPeople()
  if (mine !== asked) return
  takePeople(answers)
  renderOrgUsers(page.PROFS)
  renderTerritories(page.ACCT_BY, page.PROFS, page.CONFIGURED)
}

export function wireUsers(): void {
  // Earlier releases kept the open branches on the device.
  for (const key of ['rn.orgtree.open', 'rn.orgtree.open.seen']) device.remove(key)
  wireTree($('userTree'))
  $('userTree').addEventListener('click', event => {
    const button = (event.target as Element).closest('button')
    if (button?.dataset.person) openUserDialog(button.dataset.person)
    else if (button?.id === 'userAdd') openUserDialog(null)
    else if (button?.id === 'userExpand') expandWholeTree()
  })
}
