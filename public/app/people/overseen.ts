// Groups of stores, and who sees what through them. Who is handed a group sees all of its stores, and so does everybody who was before.
import { isLive } from '../../data/index.ts'
import { client, refusal, working } from '../../page/index.ts'
import { html, listed, rnConfirm, type Markup } from '../../theme/index.ts'
import { page } from '../state.ts'

export interface Overseen {
  id: string
  name: string
  /** This login may take stores out of it. */
  managed: boolean
  stores: { id: string; name: string }[]
  /** Who sees them by now, each with their own store. */
  logins: { name: string; home: string | null }[]
}

export const UNREAD = 'Who sees these stores could not be read.'

/** One group, or those that a login was handed; null when they could not be read. */
export async function readOverseen(of: { p_group: string } | { p_person: string }): Promise<Overseen[] | null> {
  const answer = await client.rpc('rn_groups_seen', { ...of }, { get: true })
  return isLive(answer) ? (answer.data as unknown as Overseen[]) : null
}

export const namesOf = (some: { name: string }[]): string => listed(some.map(({ name }) => name))

/** A way out of the group for each of its stores. */
export const waysOut = ({ id, name, managed, stores }: Overseen): Markup | false =>
  managed &&
  stores.length > 0 &&
  html`<div class="row">
    <select aria-label="Store of the group ${name}">${stores.map(store => html`<option value="${store.id}">${store.name}</option>`)}</select>
    <button type="button" class="btn sm" data-group="${id}">Take out of ${name}</button>
  </div>`

/** Takes the store that was chosen beside this button out of its group. Answers what to say of it, or null where nobody meant it. */
export async function takeOut(button: HTMLElement): Promise<Markup | null> {
  const said = (words: string, tone = '') => html`<span class="msg ${tone}" role="status">${words}</span>`
  const groups = await readOverseen({ p_group: button.dataset.group! })
  const id = (button.previousElementSibling as HTMLSelectElement).value
  const [group] = groups ?? []
  const store = group?.stores.find(one => one.id === id)
  if (!group || !store) return said(groups ? 'That store has left the group meanwhile.' : UNREAD)
  const losing = group.logins.filter(({ home }) => home !== id)
  const loss = losing.length ? `${namesOf(losing)} will no longer see it.` : 'Nobody else sees it through the group.'
  if (!(await rnConfirm(`Take ${store.name} out of the group ${group.name}?\n\n${loss}`))) return null
  const out = client.from('accounts').update({ group_id: null }).eq('id', id).eq('group_id', group.id).select('id')
  const why = refusal(await working('mUser', () => out))
  if (why !== null) return said(why)
  putInGroup([id], null)
  return said(`${store.name} is out of the group ${group.name}.`, 'ok')
}

/** What this page has read of these stores follows. */
export function putInGroup(ids: string[], group_id: string | null): void {
  for (const store of [...page.ACCT_BY.values()].flat()) if (ids.includes(store.id)) store.group_id = group_id
}
