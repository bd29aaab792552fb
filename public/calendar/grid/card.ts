// The card of a planned call. Its stripe tells whether this call was made, placed by hand or repeats; its button tells how often the store is called.
import { rnPayWeek, rnReturnHere } from '../../session/index.ts'
import { html, type Markup } from '../../theme/index.ts'
import { storeDayKey } from '../series/dates.ts'
import type { Call } from '../series/plan-changes.ts'
import { accountWith, frequencyOf, nameOf, page } from '../state.ts'
import { shortDay } from '../words.ts'

/** The CSS class that colors the card's stripe. */
const stripeOf = ({ status, pinned, rule_date }: Call): string =>
  status === 'done' ? ' called' : pinned ? ' placed' : rule_date ? ' repeats' : ''

/** Where a card leads: to the store's visit, and from there back to this calendar. */
const visitUrl = (account: string): string => `visit.html?a=${account}&t=${page.TERR!.id}${rnReturnHere()}`

/**
 * A store's name: a link to its visit or, if the store is retired or has left the territory, plain text. `id`: the id of the card's call or, on a
 * card in the list of stores, of the store.
 */
export const nameLink = (account: string, id: string): Markup =>
  accountWith(account)
    ? html`<a id="go-${id}" class="name" href="${visitUrl(account)}" draggable="false">${nameOf(account)}</a>`
    : html`<b class="name">${nameOf(account)}</b>`

/** The button that says how often a store is called, and opens the dialog for that. `without`: its words where there is no frequency. */
export function frequencyChip(account: string, without: string, call?: Call): Markup {
  const weeks = frequencyOf(account)
  /** Whether the page doesn't know the frequency, because the settings could not be read. */
  const isUnread = page.SETTINGS_UNREAD && !page.SETTINGS.has(account)
  return html`<button type="button" id="freq-${call?.id ?? account}" class="freq" data-account="${account}"${call && html` data-call="${call.id}"`}
    title="Change how often ${nameOf(account)} is called">${weeks ? `every ${weeks} wk` : isUnread ? 'frequency not read' : without}</button>`
}

/** The "$" on a call: incentives were paid out for its store in the same payout week. Such a week may end in the middle of a row of days. */
function paidMark({ account_id, planned_on }: Call): Markup | false {
  /** The end of the payout week in which the call is. */
  const week = rnPayWeek(planned_on)
  /** What the store paid its people in that week, in dollars. */
  const paid = page.SPIFFW.get(storeDayKey(account_id, week)) ?? 0
  const amount = paid.toLocaleString('en-US', { style: 'currency', currency: 'USD' })
  return (
    paid > 0 &&
    html`<b class="paid" title="Incentive paid — ${amount} to this account for the week ending ${shortDay(week)}">$</b>`
  )
}

export const callCard = (call: Call): Markup => html`
  <div class="call${stripeOf(call)}" data-call="${call.id}" data-account="${call.account_id}">
    ${paidMark(call)}${nameLink(call.account_id, call.id)}
    <p>${call.status === 'done' ? 'called' : frequencyChip(call.account_id, 'one-off', call)}</p>
  </div>`
