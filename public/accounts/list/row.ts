// Draws a store's row in the list of accounts.
import { rnInternalLabel } from '../../session/index.ts'
import { html, type Markup } from '../../theme/index.ts'
import { isOverdue, type Store } from './stores.ts'

const muted = (words: string): Markup => html`<span class="muted">${words}</span>`
const pill = (words: string): Markup => html`<span class="pill">${words}</span>`
const gold = (words: string): Markup => html`<span class="pill gold">${words}</span>`

/** The day of the store's last call, and how many weeks apart its calls should be. */
export function calledCell(store: Store, today: string): Markup {
  // `internalKind`: what an account of the territory itself is for, such as write-offs; null for a store. `weeks`: the weeks between its calls.
  const { internalKind, weeks, lastCall } = store
  // Abbreviated, because "every 4 weeks" would be cut off on a tablet.
  const every = weeks > 0 && (weeks === 1 ? 'every wk' : `every ${weeks} wks`)
  if (internalKind || (!lastCall && !every)) return muted('—')
  // Until the calls are read, nobody can say "never".
  if (!lastCall) return muted(lastCall === null ? String(every) : `never · ${every}`)
  const [year, month, day] = lastCall.split('-') as [string, string, string]
  const date = `${month}/${day}/${year.slice(2)}`
  const called = isOverdue(store, today) ? html`<b class="gold" title="Past its call frequency">${date}</b>` : date
  return html`${called}${every && html` <small>${every}</small>`}`
}

/** The button Resume, if a visit was begun at the store. `linkQuery`: what follows the account in the address of the visit page. */
export function resumeCell({ id, internalKind, resumes }: Store, linkQuery: string): Markup | false {
  const hint =
    resumes === 'draft'
      ? 'Counts typed on this device were never saved'
      : `A ${internalKind ? 'throw-away' : 'visit'} is saved and not finished on this account`
  return !!resumes && html`<a class="btn sm" href="visit.html?a=${id}${linkQuery}" title="${hint}">Resume</a>`
}

/** Marks an account of the territory itself with what it is for, such as write-offs. */
function internalPill(kind: string): Markup {
  const label = rnInternalLabel(kind).toLowerCase()
  const hint = `The territory's own ${label} account — nothing sold to it is revenue`
  return html` <span class="pill" title="${hint}">${label}<span class="tail"> · not revenue</span></span>`
}

/** The name of the store's price list. Narrow screens leave out "product list" at its end, which doesn't tell lists apart. */
function listCell({ priceList, lacksList }: Store): Markup {
  if (!priceList) return lacksList ? gold('not set') : muted('—')
  const [tail = ''] = /\s*product list\s*$/i.exec(priceList) ?? []
  return html`${priceList.slice(0, priceList.length - tail.length)}<span class="tail">${tail}</span>`
}

export function rowOf(store: Store, today: string, linkQuery: string): Markup {
  const { id, name, accountNo, internalKind, isInactive } = store
  return html`<tr class="click" data-id="${id}">
    <td><b><a href="accounts.html?a=${id}">${name}</a></b>${isInactive && html` ${pill('inactive')}`}${internalKind && internalPill(internalKind)}</td>
    <td class="no">${accountNo || (internalKind ? pill('internal') : gold('needed'))}</td>
    <td class="list">${listCell(store)}</td>
    <td class="called">${calledCell(store, today)}</td>
    <td class="resume">${resumeCell(store, linkQuery)}</td></tr>`
}
