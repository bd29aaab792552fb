// The stores of a new store login. Two or more make a group, through which the login reaches them.
import { lots, rnFetchAll } from '../../data/index.ts'
import { boxOf, client, refusal, tell } from '../../page/index.ts'
import { rnToday } from '../../session/index.ts'
import { $, draw, html, type Markup } from '../../theme/index.ts'
import type { Card } from '../card.ts'
import { page, type Person, type Store, type Territory } from '../state.ts'
import { groupPlan, type Group, type GroupPlan } from './groups.ts'
import { nameOf } from './places.ts'
import { reaches } from './reach.ts'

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
let picked = nothingPicked()
/** The distributor's groups; null until they have been read. */
let groups: Group[] | null = null

export function resetPicker(): void {
  picked = nothingPicked()
}

function pickedStores(): Store[] {
  const stores = new Map([...page.ACCT_BY.values()].flat().map(store => [store.id, store]))
  return [...picked.stores].flatMap(id => stores.get(id) ?? [])
}

/** The store that the login is made on. */
export const pickedHome = (): string | null => picked.home

export const planForPicked = (): GroupPlan => groupPlan(pickedStores(), groups ?? [])

async function readGroups(): Promise<void> {
  groups = []
  const { data, error } = await rnFetchAll(() => client.from('account_groups').select('id, name, parent_group_id'))
  groups = error ? null : data
  // Whoever names a new group just now sees no group's name that this could change.
  if (document.activeElement?.id !== 'u_gname') drawPicked()
}

export function drawStorePicker(): void {
  if (!groups) void readGroups()
  const territory = ({ id, name }: Territory) => html`<label class="tick">
    <input type="checkbox" value="${id}"${picked.terrs.has(id) && html` checked`}> <span>${name}</span>
  </label>`
  const choices = page.TERRS.filter(({ id }) => reaches(id))
  const none = html`<p class="muted">${page.TERRS.length ? 'None of the territories is yours.' : 'No territories yet.'}</p>`
  draw($('u_terrs'), html`${choices.map(territory)}${!choices.length && none}`)
  boxOf('u_filter').value = picked.q
  drawStoreList()
  drawPicked()
}

interface Listed {
  store: Store
  territory: string
}

/** Nobody signs in as the manager of a territory's throw-away account. */
const pickableStores = (): Listed[] =>
  page.TERRS.filter(({ id }) => picked.terrs.has(id))
    .flatMap(({ id, name }) => (page.ACCT_BY.get(id) ?? []).map(store => ({ store, territory: name })))
    .filter(({ store }) => !page.SETT_BY.get(store.id)?.internal_kind)
    .sort((a, b) => a.store.name.localeCompare(b.store.name))

function drawStoreList(): void {
  const wanted = picked.q.trim().toLowerCase()
  const listed = pickableStores().filter(({ store }) => store.name.toLowerCase().includes(wanted))
  const line = ({ store, territory }: Listed) => html`<label class="tick">
    <input type="checkbox" value="${store.id}"${picked.stores.has(store.id) && html` checked`}>
    <span>${store.name} <small class="muted">· ${territory}</small></span>
  </label>`
  const none = picked.terrs.size ? 'Nothing matches.' : 'Tick a territory above to list its accounts.'
  draw($('u_list'), html`${listed.map(line)}${!listed.length && html`<p class="muted">${none}</p>`}`)
}

const several =
  'The home store is the one the login is made on; the rest come through the group. ' +
  'Reporting opens on all of them.'

function drawPicked(): void {
  const stores = pickedStores()
  if (!stores.length) return draw($('u_picked'), html`<p class="muted">No store ticked yet.</p>`)
  const line = (store: Store) => {
    const name = groups?.find(({ id }) => id === store.group_id)?.name ?? 'a group'
    return html`<label class="tick">
      <input type="radio" name="u_home" value="${store.id}"${store.id === picked.home && html` checked`}>
      <span>${store.name}${store.group_id && html` <small class="muted">· in ${name}</small>`}</span>
    </label>`
  }
  draw(
    $('u_picked'),
    html`
    <h3>Picked — and which is home</h3>
    <p class="sub">${stores.length === 1 ? 'One store: an ordinary login on it.' : several}</p>
    ${stores.map(line)}
    ${planWords(planForPicked(), stores.length)}`,
  )
}

function planWords(plan: GroupPlan, count: number): Markup | null {
  if (!plan.needed) return null
  if (plan.conflict !== null) return html`<p class="gold">${plan.conflict}</p>`
  if (!plan.reuse) {
    return html`<label class="f">Group name — for these ${count} stores
      <input id="u_gname" value="${picked.gname}" placeholder="what the group is called" autocomplete="off"></label>`
  }
  const sitting = plan.add.length
    ? `some of these already sit in; the other ${plan.add.length} go into it too.`
    : 'these already sit in.'
  return html`<p>The login joins <b>${plan.reuse.name}</b>, the group ${sitting}</p>`
}

/** What keeps a login from being made on the ticked stores, or null. */
export function pickProblem(): string | null {
  const plan = planForPicked()
  if (!picked.stores.size) return 'Tick at least one store.'
  if (!plan.needed) return null
  return plan.conflict ?? (!plan.reuse && !picked.gname.trim() ? 'Name the group these stores make.' : null)
}

export type ReadyGroup = { error: string } | { error: null; group: Group; added: number }

/** The group of that name, made now or by an earlier press whose answer was lost; else why there is none. */
async function makeGroup(): Promise<Group | string> {
  const rows = () => client.from('account_groups')
  const name = picked.gname.trim()
  const { data, error } = await rows()
    .insert({ id: picked.group, distributor_id: page.ME!.distributor_id!, name })
    .select('id, name')
    .maybeSingle()
  const made = data ?? (await rows().select('id, name').eq('id', picked.group).maybeSingle()).data
  if (made?.name === name) return made
  if (made) {
    // Its name was corrected since, and a group keeps the one that it was made with.
    picked.group = crypto.randomUUID()
    return makeGroup()
  }
  const why = error?.message ?? 'the server refused'
  const isTaken = /uniq|duplicate/i.test(why)
  return `${why}${isTaken ? ' — a group of that name exists; pick its stores or another name.' : ''}`
}

/** Gets the group of the ticked stores ready before the login: one that has none yet is reused by the next try. */
export async function setUpGroup({ reuse, add }: Extract<GroupPlan, { conflict: null }>): Promise<ReadyGroup> {
  const ready = reuse ?? (await makeGroup())
  if (typeof ready === 'string') return { error: `Could not create the group: ${ready}` }
  if (!reuse) groups = [...(groups ?? []), ready]
  const { id: group_id } = ready
  const written = new Set<string>()
  for (const some of lots(add)) {
    const ids = some.map(({ id }) => id)
    const { data, error } = await client.from('accounts').update({ group_id }).in('id', ids).select('id')
    if (error) return { error: `The group exists but its stores could not be put in it: ${error.message}` }
    for (const { id } of data) written.add(id)
  }
  for (const store of add) if (written.has(store.id)) store.group_id = group_id
  // They sit in it from now on, so there is no name left to type.
  drawPicked()
  if (written.size < add.length) {
    const done = `Only ${written.size} of ${add.length} stores could be put in the group`
    return { error: `${done} — nothing else was written. Ask whoever manages groups.` }
  }
  return { error: null, group: ready, added: written.size }
}

const unseen =
  ' The login was made but could not be read back, so it was NOT assigned to the group' +
  ' — open it in the tree and add the group there.'

/** Gives the new login the other stores of its group; answers what to say about it. */
export async function assignGroup(
  person: Person | undefined,
  role: string,
  { group: { id, name }, added }: Extract<ReadyGroup, { error: null }>,
): Promise<string> {
  if (!person) return unseen
  const problem = refusal(
    await client
      .from('role_assignments')
      .insert({
        person_id: person.id,
        person_name: nameOf(person),
        role,
        scope_kind: 'group',
        scope_id: id,
        distributor_id: page.ME!.distributor_id!,
        starts_on: rnToday(),
      })
      .select('id'),
  )
  if (problem !== null) {
    const failed = ` The login exists on its home store but the group assignment FAILED (${problem})`
    return `${failed}, so it sees one store until that is fixed.`
  }
  const put = added ? ` (${added} put in it just now)` : ''
  return ` It oversees ${picked.stores.size} stores through the group ${name}${put}.`
}

function tick({ value: id, checked }: HTMLInputElement): void {
  if (checked) picked.stores.add(id)
  else picked.stores.delete(id)
  picked.group = crypto.randomUUID()
  if (!picked.home || !picked.stores.has(picked.home)) picked.home = [...picked.stores][0] ?? null
  drawPicked()
  tell('u_msg', '')
}

export const storePicker: Card = {
  wire() {
    $('u_terrs').addEventListener('change', event => {
      const { value: id, checked } = event.target as HTMLInputElement
      picked.terrs[checked ? 'add' : 'delete'](id)
      drawStoreList()
    })
    $('u_filter').addEventListener('input', () => {
      picked.q = boxOf('u_filter').value
      drawStoreList()
    })
    $('u_list').addEventListener('change', event => tick(event.target as HTMLInputElement))
    $('u_picked').addEventListener('change', event => {
      const box = event.target as HTMLInputElement
      if (box.type === 'radio') picked.home = box.value
    })
    $('u_picked').addEventListener('input', event => {
      const box = event.target as HTMLInputElement
      if (box.id === 'u_gname') picked.gname = box.value
    })
  },
}
