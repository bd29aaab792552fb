// Groups of stores, and the logins that see them. A login that was given a group sees all stores in it, also those that are added later.
import { isLive } from '../../data/index.ts'
import { client, refusal, withDialogOff } from '../../page/index.ts'
import { html, rnConfirm, withAnd, type Markup } from '../../theme/index.ts'
import { page } from '../state.ts'

export interface OverseenGroup {
  id: string
  name: string
  /** Whether the signed-in person may take stores out of the group. */
  managed: boolean
  stores: { id: string; name: string }[]
  /** The logins that see the group's stores, each with the id of the store that it was made on (`home`). */
  logins: { name: string; home: string | null }[]
}

export const UNREAD = 'Who sees these stores could not be read.'

/** Reads one group, or the groups that a login was given. Null when they could not be read. */
export async function readOverseen(of: { p_group: string } | { p_person: string }): Promise<OverseenGroup[] | null> {
  const answer = await client.rpc('rn_groups_seen', { ...of }, { get: true })
  return isLive(answer) ? (answer.data as unknown as OverseenGroup[]) : null
}

export const namesOf = (some: { name: string }[]): string => withAnd(some.map(({ name }) => name))

/** A list of the group's stores, with a button that takes the chosen one out of the group. */
export const takeOutForm = ({ id, name, managed, stores }: OverseenGroup): Markup | false =>
  managed &&
  stores.length > 0 &&
  html`<div class="row">
    <select aria-label="Store of the group ${name}">${stores.map(store => html`<option value="${store.id}">${store.name}</option>`)}</select>
    <button type="button" class="btn sm" data-group="${id}">Take out of ${name}</button>
  </div>`

/** Takes the store that is chosen beside this button out of its group. Answers the message, or null if the person declined. */
export async function takeOut(button: HTMLElement): Promise<Markup | null> {
  const message = (words: string, tone = '') => html`<span class="msg ${tone}" role="status">${words}</span>`
  const groups = await readOverseen({ p_group: button.dataset.group! })
  // The store that is chosen in the list beside the button.
  const id = (button.previousElementSibling as HTMLSelectElement).value
  const [group] = groups ?? []
  const store = group?.stores.find(one => one.id === id)
  if (!group || !store) return message(groups ? 'That store is not in the group any more.' : UNREAD)
  // Logins that were made on another store: they see the chosen store only through the group.
  const losingLogins = group.logins.filter(({ home }) => home !== id)
  const lossWords = losingLogins.length
    ? `${namesOf(losingLogins)} will no longer see it.`
    : 'Nobody else sees it through the group.'
  if (!(await rnConfirm(`Take ${store.name} out of the group ${group.name}?\n\n${lossWords}`))) return null
  // oxlint-disable-next-line fieldhand/one-way -- takes a store out of the group that was shown
  const out = client.from('accounts').update({ group_id: null }).eq('id', id).eq('group_id', group.id).select('id')
  const why = refusal(await withDialogOff('mUser', () => out))
  if (why !== null) return message(why)
  putInGroup([id], null)
  return message(`${store.name} is out of the group ${group.name}.`, 'ok')
}

/** Notes in `page` that stores were put into a group, or with null that they were taken out of theirs. */
export function putInGroup(ids: string[], group_id: string | null): void {
  for (const store of [...page.ACCT_BY.values()].flat()) if (ids.includes(store.id)) store.group_id = group_id
}
