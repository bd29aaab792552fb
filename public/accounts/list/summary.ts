// The line above the list of accounts: how many there are, what they still lack, and which new ones were requested.
import { usDayAt } from '../../session/index.ts'
import { counted, html, type Markup } from '../../theme/index.ts'
import type { AccountRequest } from '../state.ts'
import type { Store } from './stores.ts'

/** A piece of the line above the list of accounts. One that is `false` or blank is left out. */
type Clause = Markup | string | false

/** The clauses in one line, without those that are blank. `by`: what stands between them. */
export const joined = (clauses: Clause[], by = ' · '): Markup =>
  html`${clauses.filter(Boolean).map((clause, i) => html`${i > 0 && by}${clause}`)}`

/** A button that looks like a link. `act`: what it does. `id`: the request that it is about, if any. */
const linkButton = (act: string, words: string, id = ''): Markup =>
  html`<button type="button" class="link" data-${act}="${id}">${words}</button>`

/** How many live stores there are, and what they lack. `showsRetired`: whether the list shows the retired ones just now. */
export function summary(stores: Store[], showsRetired: boolean): Markup {
  if (!stores.length) return html`No accounts here yet.`
  const live = stores.filter(({ isRetired }) => !isRetired)
  const count = (is: (store: Store) => boolean) => live.filter(is).length
  const retiredCount = stores.length - live.length
  // The button that shows the retired accounts, or the live ones again.
  const switchButton = showsRetired
    ? linkButton('retired', 'back to the live accounts')
    : retiredCount > 0 && linkButton('retired', `${retiredCount} retired`)
  if (!live.length) return joined(['No live accounts', switchButton])

  const setUp = count(({ isConfigured }) => isConfigured === true)
  // Whether the page knows of every live store if it was set up.
  const isRead = live.every(({ isConfigured }) => isConfigured !== null)
  const withoutList = count(({ lacksList }) => lacksList)
  const withoutFrequency = count(({ lacksWeeks }) => lacksWeeks)
  return joined([
    counted(live.length, 'account'),
    isRead && `${setUp} with account settings`,
    withoutList > 0 && html`<span class="gold">${withoutList} still need a price list</span>`,
    withoutFrequency > 0 &&
      html`${withoutFrequency} with no call frequency — ${linkButton('estimate', 'estimate from their history')}`,
    switchButton,
  ])
}

/**
 * Names the new accounts whose requests wait for approval, and those whose requests were declined. `mayClear`: whether this login may remove a
 * declined request.
 */
export function requestClauses(requests: AccountRequest[], mayClear: (request: AccountRequest) => boolean): Clause[] {
  const waiting = requests.filter(({ status }) => status === 'requested')
  const declined = requests.filter(({ status }) => status === 'declined')
  const waitingWords = ({ name, requested_at }: AccountRequest) => `${name} (asked ${usDayAt(requested_at)})`
  const declinedWords = (request: AccountRequest) =>
    html`${request.name}${request.decline_reason && ` — ${request.decline_reason}`}${
      mayClear(request) && html` ${linkButton('clear', 'clear', request.id)}`
    }`
  return [
    waiting.length > 0 &&
      html`<span class="gold">waiting for approval: ${joined(waiting.map(waitingWords), ', ')}</span>`,
    declined.length > 0 && html`declined: ${joined(declined.map(declinedWords), ', ')}`,
  ]
}
