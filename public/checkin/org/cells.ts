// Cells for the tables that list all territories.
import { html, type Markup } from '../../theme/index.ts'
import { page, type OrgEntry } from '../state.ts'

export const terrLink = ({ terr }: OrgEntry): Markup =>
  terr.id
    ? html`<a href="checkin.html?t=${terr.id}&amp;week=${page.WEEK}" target="_blank" title="Open this territory's own check-in sheet to print its cover">${terr.name}</a>`
    : html`<span class="gold">${terr.name}</span>`

/** The label for the totals of a table: "Your territories" for a person who works only some of them. */
export const totalsLabel = (): string =>
  page.MYTERRS.length < page.TERRS.length ? 'Your territories' : 'Whole distributor'

/** The state of a territory's sheet for the week, or a dash if it isn't known. Other people's sheets can be read only once they are turned in. */
export function sheetCell({ terr, sheet }: OrgEntry): Markup | string {
  const isOthers = !page.MYTERRS.some(({ id }) => id === terr.id)
  if (!terr.id || (!sheet && (isOthers || page.UNREAD.includes('sheets')))) return '—'
  if (!sheet) return 'not started'
  return sheet.submitted_at
    ? html`<span class="pill good">turned in</span>`
    : html`<span class="pill gold">started</span>`
}
