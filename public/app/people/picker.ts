// The stores of a new store login. Two or more make a group, through which the login reaches them.
import { rnFetchAll } from '../../data/index.ts'
import { boxOf, client, tell } from '../../page/index.ts'
import { contains, listedName } from '../../session/index.ts'
import { $, draw, html, type Markup } from '../../theme/index.ts'
import type { HomeCard } from '../card.ts'
import { page, type Store, type Territory } from '../state.ts'
import { groupPlan, type Group, type GroupPlan } from './groups.ts'
import { namesOf, putInGroup, readOverseen, takeOutForm, UNREAD, type OverseenGroup } from './overseen.ts'
import { mayReadStores } from './reach.ts'

const nothingPicked = () => ({
  /** The ticked territories. They only decide which stores are listed, not what the login may see. */
  terrs: new Set<string>(),
  /** The ids of the ticked stores, in the order of ticking. */
  stores: new Set<string>(),
  /** The id of the ticked store that the new login belongs to. It sees the others through a group. */
  home: null as string | null,
  /** What is typed to search the stores. */
  q: '',
  /** What is typed as the name of a new group. */
  gname: '',
  /** The id for a new group. It stays the same when Create is pressed again, so that no second group is made. */
  group: crypto.randomUUID(),
  /** The group that the login would join, with its stores and the logins that see them; null until it was read. */
  joins: null as OverseenGroup | null,
})

/** What is ticked and typed so far. The boxes themselves can't keep it: they are redrawn with every keystroke. */
let picked = nothingPicked()
/** The distributor's groups of stores; empty while they are being read. Null before that, and when they could not be read. */
let groups: Group[] | null = null

export function resetPicker(): void {
  picked = nothingPicked()
}

function pickedStores(): Store[] {
  const stores = new Map([...page.ACCT_BY.values()].flat().map(store => [store.id, store]))
  return [...picked.stores].flatMap(id => stores.get(id) ?? [])
}

/** The id of the store that the new login belongs to. */
export const pickedHome = (): string | null => picked.home

export const planForPicked = (): GroupPlan => groupPlan(pickedStores(), groups ?? [])

async function readGroups(): Promise<void> {
  groups = []
  const { data, error } = await rnFetchAll(() => client.from('account_groups').select('id, name, parent_group_id'))
  groups = error ? null : data
  // The ticked stores are redrawn with the names of their groups. While somebody types the name of a new group, that isn't needed: none of the ticked
  // stores is in a group then.
  if (document.activeElement?.id !== 'u_gname') drawPicked()
}

export function drawStorePicker(): void {
  if (!groups) void readGroups()
  const territory = ({ id, name }: Territory) => html`<label class="tick">
    <input type="checkbox" value="${id}"${picked.terrs.has(id) && html` checked`}> <span>${name}</span>
  </label>`
  const choices = page.TERRS.filter(({ id }) => mayReadStores(id))
  const none = html`<p class="muted">${page.TERRS.length ? 'None of the territories is yours.' : 'No territories yet.'}</p>`
  draw($('u_terrs'), html`${choices.map(territory)}${!choices.length && none}`)
  boxOf('u_filter').value = picked.q
  drawStoreList()
  drawPicked()
}

/** A store, and the name of its territory. */
interface ListedStore {
  store: Store
  territory: string
}

/** The stores of the ticked territories. Throw-away accounts are left out: nobody works there. */
const pickableStores = (): ListedStore[] =>
  page.TERRS.filter(({ id }) => picked.terrs.has(id))
    .flatMap(({ id, name }) => (page.ACCT_BY.get(id) ?? []).map(store => ({ store, territory: name })))
    .filter(({ store }) => !page.SETT_BY.get(store.id)?.internal_kind)
    .sort((a, b) => a.store.name.localeCompare(b.store.name))

function drawStoreList(): void {
  const listed = pickableStores().filter(({ store }) => contains(store.name, picked.q))
  const line = ({ store, territory }: ListedStore) => html`<label class="tick">
    <input type="checkbox" value="${store.id}"${picked.stores.has(store.id) && html` checked`}>
    <span>${listedName(store.name, store.archived_at)} <small class="muted">· ${territory}</small></span>
  </label>`
  const none = picked.terrs.size ? 'Nothing matches.' : 'Tick a territory above to list its accounts.'
  draw($('u_list'), html`${listed.map(line)}${!listed.length && html`<p class="muted">${none}</p>`}`)
}

const severalHint =
  'The home store is the one the login is made on; the rest come through the group. ' +
  'Reporting opens on all of them.'

/** Draws the ticked stores, and reads once more who sees the group that the login would join. */
export async function readJoined(): Promise<void> {
  const pickedBefore = picked
  drawPicked()
  const plan = planForPicked()
  if (!plan.needed || plan.conflict !== null || !plan.reuse) return
  const read = await readOverseen({ p_group: plan.reuse.id })
  if (picked !== pickedBefore) return
  pickedBefore.joins = read?.[0] ?? null
  if (!read) tell('u_msg', UNREAD)
  drawPicked()
}

function drawPicked(): void {
  const stores = pickedStores()
  if (!stores.length) return draw($('u_picked'), html`<p class="muted">No store ticked yet.</p>`)
  const line = (store: Store) => {
    const name = groups?.find(({ id }) => id === store.group_id)?.name ?? 'a group'
    return html`<label class="tick">
      <input type="radio" name="u_home" value="${store.id}"${store.id === picked.home && html` checked`}>
      <span>${listedName(store.name, store.archived_at)}${store.group_id && html` <small class="muted">· in ${name}</small>`}</span>
    </label>`
  }
  draw(
    $('u_picked'),
    html`
    <h3>Picked — and which is home</h3>
    <p class="sub">${stores.length === 1 ? 'One store: an ordinary login on it.' : severalHint}</p>
    ${stores.map(line)}
    ${planWords(planForPicked(), stores.length)}`,
  )
}

function planWords(plan: GroupPlan, count: number): Markup | null {
  if (!plan.needed) return null
  if (plan.conflict !== null) return html`<p class="gold">${plan.conflict}</p>`
  const seesHtml = html`<p>It will see <b>${namesOf(storesSeen(plan))}</b>.</p>`
  if (!plan.reuse) {
    return html`<label class="f">Group name — for these ${count} stores
      <input id="u_gname" value="${picked.gname}" placeholder="what the group is called" autocomplete="off"></label>${seesHtml}`
  }
  const { joins } = picked
  if (joins?.id !== plan.reuse.id) return html`<p class="muted">Reading who sees ${plan.reuse.name}…</p>`
  const sittingWords = plan.add.length
    ? `some of these already sit in; the other ${plan.add.length} go into it too.`
    : 'these already sit in.'
  return html`<p>The login joins <b>${plan.reuse.name}</b>, the group ${sittingWords}</p>${seesHtml}
    ${
      plan.add.length > 0 &&
      joins.logins.length > 0 &&
      html`<p class="gold">${namesOf(joins.logins)} will see ${namesOf(plan.add)}, too.</p>`
    }
    ${takeOutForm(joins)}`
}

/** A plan by which all ticked stores come into one group. */
type Joining = Extract<GroupPlan, { conflict: null }>

/** All stores that the login will see: those already in the group that it joins, and those that are added to it. */
const storesSeen = ({ reuse, add }: Joining): { id: string; name: string }[] => [
  ...(reuse ? (picked.joins?.stores ?? []) : []),
  ...add,
]

/** What keeps a login from being made on the ticked stores, or null. */
export function pickProblem(): string | null {
  const plan = planForPicked()
  if (!picked.stores.size) return 'Tick at least one store.'
  if (!plan.needed) return null
  if (plan.conflict !== null) return plan.conflict
  if (plan.reuse) return picked.joins?.id === plan.reuse.id ? null : UNREAD
  return picked.gname.trim() ? null : 'Name the group these stores make.'
}

/** The part of the request for a new login that names its group: the login is made with all of its stores, or not at all. */
export const groupAsked = ({ reuse, add }: Joining) => ({
  group_id: reuse?.id ?? picked.group,
  group_name: reuse?.name ?? picked.gname.trim(),
  group_stores: storesSeen({ needed: true, conflict: null, reuse, add }).map(({ id }) => id),
})

/** Notes that the stores of a login that was just made are in one group now. Answers a sentence about the group, for the message on the new login. */
export function joinedWords(
  { add }: Joining,
  { group_id, group_name, group_stores }: ReturnType<typeof groupAsked>,
): string {
  putInGroup(
    add.map(({ id }) => id),
    group_id,
  )
  groups = null
  const put = add.length ? ` (${add.length} put in it just now)` : ''
  return ` It oversees ${group_stores.length} stores through the group ${group_name}${put}.`
}

/** Called when a store was ticked or unticked. The new login belongs to the first ticked store (`home`), until the person chooses another. */
function pickStore({ value: id, checked }: HTMLInputElement): void {
  if (checked) picked.stores.add(id)
  else picked.stores.delete(id)
  if (!picked.home || !picked.stores.has(picked.home)) picked.home = [...picked.stores][0] ?? null
  tell('u_msg', '')
  void readJoined()
}

export const storePicker: HomeCard = {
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
    $('u_list').addEventListener('change', event => pickStore(event.target as HTMLInputElement))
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
