// The stores of a new store login. Two or more make a group, through which the login reaches them.
import { lots, rnFetchAll } from '../data/index.ts'
import { rnToday } from '../session/index.ts'
import { $, draw, html } from '../theme/index.ts'
import { boxOf, tell } from './controls.ts'
import { nameOf } from './people.ts'
import { client, page, type Person, type Store } from './state.ts'
import { groupPlan, type Group, type GroupPlan } from './store-group.ts'
import { refusal } from '../page/written.ts'

const nothingPicked = () => ({
  /** Territories whose stores are listed; they are no scope of the login. */
  terrs: new Set<string>(),
  /** Ticked stores, in the order of ticking, and the one that the login is made on. */
  stores: new Set<string>(),
  home: null as string | null,
  q: '',
  gname: '',
  /** The id that a new group of just these stores will have, whichever press makes it. */
  group: crypto.randomUUID(),
})

/** Kept apart from the boxes: they are redrawn with every keystroke. */
export let U_PICK = nothingPicked()
/** The distributor's groups; null until they have been read. */
let U_GROUPS: Group[] | null = null

export function resetPicker(): void {
  U_PICK = nothingPicked()
}

function pickedStores(): Store[] {
  const stores = new Map([...page.ACCT_BY.values()].flat().map(store => [store.id, store]))
  return [...U_PICK.stores].flatMap(id => stores.get(id) ?? [])
}

export const planForPicked = (): GroupPlan => groupPlan(pickedStores(), U_GROUPS ?? [])

async function readGroups(): Promise<void> {
  U_GROUPS = []
  const { data, error } = await rnFetchAll(() => client.from('account_groups').select('id, name, parent_group_id'))
  U_GROUPS = error ? null : data
  // Whoever names a new group just now sees no group's name that this could change.
  if (document.activeElement?.id !== 'u_gname') drawPicked()
}

export function drawStorePicker(): void {
  if (!U_GROUPS) void readGroups()
  draw($('u_terrs'), html`${page.TERRS.map(({ id, name }) => html`
    <label class="tick"><input type="checkbox" value="${id}"${U_PICK.terrs.has(id) && html` checked`}> <span>${name}</span></label>`)}${
    !page.TERRS.length && html`<p class="muted">No territories yet.</p>`}`)
  boxOf('u_filter').value = U_PICK.q
  drawStoreList()
  drawPicked()
}

/** Nobody signs in as the manager of a territory's throw-away account. */
const pickableStores = (): { store: Store, territory: string }[] => page.TERRS
  .filter(({ id }) => U_PICK.terrs.has(id))
  .flatMap(({ id, name }) => (page.ACCT_BY.get(id) ?? []).map(store => ({ store, territory: name })))
  .filter(({ store }) => !page.SETT_BY.get(store.id)?.internal_kind)
  .sort((a, b) => a.store.name.localeCompare(b.store.name))

function drawStoreList(): void {
  const wanted = U_PICK.q.trim().toLowerCase()
  const listed = pickableStores().filter(({ store }) => store.name.toLowerCase().includes(wanted))
  draw($('u_list'), html`${listed.map(({ store, territory }) => html`<label class="tick">
    <input type="checkbox" value="${store.id}"${U_PICK.stores.has(store.id) && html` checked`}>
    <span>${store.name} <small class="muted">· ${territory}</small></span>
  </label>`)}${!listed.length && html`<p class="muted">${U_PICK.terrs.size ? 'Nothing matches.' : 'Tick a territory above to list its accounts.'}</p>`}`)
}

function drawPicked(): void {
  const stores = pickedStores()
  if (!stores.length) return draw($('u_picked'), html`<p class="muted">No store ticked yet.</p>`)
  const groupOf = ({ group_id }: Store) => U_GROUPS?.find(group => group.id === group_id)?.name
  draw($('u_picked'), html`
    <h3>Picked — and which is home</h3>
    <p class="sub">${stores.length === 1 ? 'One store: an ordinary login on it.' : 'The home store is the one the login is made on; the rest come through the group. Reporting opens on all of them.'}</p>
    ${stores.map(store => html`<label class="tick">
      <input type="radio" name="u_home" value="${store.id}"${store.id === U_PICK.home && html` checked`}>
      <span>${store.name}${store.group_id && html` <small class="muted">· in ${groupOf(store) ?? 'a group'}</small>`}</span>
    </label>`)}
    ${planWords(planForPicked(), stores.length)}`)
}

function planWords(plan: GroupPlan, count: number) {
  if (!plan.needed) return null
  if (plan.conflict !== null) return html`<p class="gold">${plan.conflict}</p>`
  if (!plan.reuse) {
    return html`<label class="f">Group name — for these ${count} stores
      <input id="u_gname" value="${U_PICK.gname}" placeholder="what the group is called" autocomplete="off"></label>`
  }
  return html`<p>The login joins <b>${plan.reuse.name}</b>, the group ${plan.add.length ? `some of these already sit in; the other ${plan.add.length} go into it too.` : 'these already sit in.'}</p>`
}

/** What keeps a login from being made on the ticked stores, or null. */
export function pickProblem(): string | null {
  const plan = planForPicked()
  if (!U_PICK.stores.size) return 'Tick at least one store.'
  if (!plan.needed) return null
  return plan.conflict ?? (!plan.reuse && !U_PICK.gname.trim() ? 'Name the group these stores make.' : null)
}

export type ReadyGroup = { error: string } | { error: null, group: Group, added: number }

/** Gets the group of the ticked stores ready, before the login: one that has no login yet is reused by the next try. */
export async function setUpGroup({ reuse, add }: Extract<GroupPlan, { conflict: null }>): Promise<ReadyGroup> {
  let group = reuse
  if (!group) {
    const groups = () => client.from('account_groups')
    const made = await groups().insert({ id: U_PICK.group, distributor_id: page.ME!.distributor_id!, name: U_PICK.gname.trim() }).select('id, name').maybeSingle()
    // An earlier press may have made it, and its answer been lost.
    group = made.data ?? (await groups().select('id, name').eq('id', U_PICK.group).maybeSingle()).data
    if (!group) {
      const why = made.error?.message ?? 'the server refused'
      return { error: `Could not create the group: ${why}${/uniq|duplicate/i.test(why) ? ' — a group of that name exists; pick its stores or another name.' : ''}` }
    }
    U_GROUPS = [...U_GROUPS ?? [], group]
  }
  const { id: group_id } = group
  const written = new Set<string>()
  for (const some of lots(add)) {
    const { data, error } = await client.from('accounts').update({ group_id }).in('id', some.map(({ id }) => id)).select('id')
    if (error) return { error: `The group exists but its stores could not be put in it: ${error.message}` }
    for (const { id } of data) written.add(id)
  }
  for (const store of add) if (written.has(store.id)) store.group_id = group_id
  if (written.size < add.length) {
    return { error: `Only ${written.size} of ${add.length} stores could be put in the group — nothing else was written. Ask whoever manages groups.` }
  }
  return { error: null, group, added: written.size }
}

/** Gives the new login the other stores of its group; answers what to say about it. */
export async function assignGroup(person: Person | undefined, role: string, { group, added }: Extract<ReadyGroup, { error: null }>): Promise<string> {
  if (!person) return ' The login was made but could not be read back, so it was NOT assigned to the group — open it in the tree and add the group there.'
  const problem = refusal(await client.from('role_assignments').insert({
    person_id: person.id, person_name: nameOf(person), role, scope_kind: 'group', scope_id: group.id,
    distributor_id: page.ME!.distributor_id!, starts_on: rnToday(),
  }).select('id'))
  if (problem !== null) return ` The login exists on its home store but the group assignment FAILED (${problem}), so it sees one store until that is fixed.`
  return ` It oversees ${U_PICK.stores.size} stores through the group ${group.name}${added ? ` (${added} put in it just now)` : ''}.`
}

function tick({ value: id, checked }: HTMLInputElement): void {
  if (checked) U_PICK.stores.add(id)
  else U_PICK.stores.delete(id)
  U_PICK.group = crypto.randomUUID()
  if (!U_PICK.home || !U_PICK.stores.has(U_PICK.home)) U_PICK.home = [...U_PICK.stores][0] ?? null
  drawPicked()
  tell('u_msg', '')
}

export function wireStorePicker(): void {
  $('u_terrs').addEventListener('change', event => {
    const { value: id, checked } = event.target as HTMLInputElement
    if (checked) U_PICK.terrs.add(id)
    else U_PICK.terrs.delete(id)
    drawStoreList()
  })
  $('u_filter').addEventListener('input', () => {
    U_PICK.q = boxOf('u_filter').value
    drawStoreList()
  })
  $('u_list').addEventListener('change', event => tick(event.target as HTMLInputElement))
  $('u_picked').addEventListener('change', event => {
    const box = event.target as HTMLInputElement
    if (box.type === 'radio') U_PICK.home = box.value
  })
  $('u_picked').addEventListener('input', event => {
    const box = event.target as HTMLInputElement
    if (box.id === 'u_gname') U_PICK.gname = box.value
  })
}
