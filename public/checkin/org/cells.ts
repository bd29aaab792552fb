// How a territory is written among all of them.
import { html, type Markup } from '../../theme/index.ts'
import { page, type OrgEntry } from '../state.ts'

export const terrLink = ({ terr }: OrgEntry): Markup =>
  terr.id
    ? html`<a href="checkin.html?t=${terr.id}" target="_blank" title="Open this territory's own check-in sheet to print its cover">${terr.name}</a>`
    : html`<span class="gold">${terr.name}</span>`

/** What the sums of a table are called: somebody may see only some territories. */
export const allName = (): string =>
  page.MYTERRS.length < page.TERRS.length ? 'Your territories' : 'Whole distributor'

/** How far its sheet of the week is. One that was not read may be anything, and so may another's: it shows only once it is turned in. */
export function sheetCell({ terr, sheet }: OrgEntry): Markup | string {
  const isOthers = !page.MYTERRS.some(({ id }) => id === terr.id)
  if (!terr.id || (!sheet && (isOthers || page.UNREAD.includes('sheets')))) return '—'
  if (!sheet) return 'not started'
  return sheet.submitted_at
    ? html`<span class="pill good">turned in</span>`
    : html`<span class="pill gold">started</span>`
}
