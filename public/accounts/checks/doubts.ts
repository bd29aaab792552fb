// Finds calls whose date or week ending can't be true, and draws a row for each, with the dates that were probably meant.
import type { Row } from '../../data/index.ts'
import { rnVisitDateCheck, type VisitDateVerdict } from '../../session/index.ts'
import { html, type Markup } from '../../theme/index.ts'

export type Visit = Pick<Row<'rn_visits'>, 'id' | 'account_id' | 'visit_date' | 'week_ending' | 'updated_at'>
/** A call whose date or week ending can't be true. `verdict` says why, and which dates were probably meant. */
export interface Doubt {
  visit: Visit
  accountName: string
  verdict: VisitDateVerdict
}

/** A date in the American order, 08/31/2026; a dash for none. */
export const dUS = (date: string | null): string => date?.replace(/^(\d+)-(\d+)-(\d+).*/, '$2/$3/$1') || '—'

/** The calls whose date or week ending can't be true, by store and date. */
export function doubtsAmong(visits: Visit[], nameOf: (account: string) => string, today: string): Doubt[] {
  return visits
    .map(visit => {
      const { account_id, visit_date, week_ending } = visit
      return { visit, accountName: nameOf(account_id), verdict: rnVisitDateCheck(visit_date, week_ending, today) }
    })
    .filter((one): one is Doubt => !!one.verdict)
    .sort((a, b) => a.accountName.localeCompare(b.accountName) || a.visit.visit_date.localeCompare(b.visit.visit_date))
}

/** A button that gives the call this date and week ending. */
const dateButton = ({ date, week_ending }: { date: string; week_ending: string | null }): Markup =>
  html`<button type="button" class="btn sm" data-date="${date}" data-week="${week_ending}">${dUS(date)} under ${dUS(week_ending)}</button>`

/** The dates that were probably meant, each as a button, and what is wrong with those on file. */
function proposedDates({ date, week_ending, why, options }: VisitDateVerdict): Markup {
  if (options)
    return html`<div class="row">${options.map(dateButton)}</div><small>${why} — pick the one the card means</small>`
  return date ? html`${dateButton({ date, week_ending })}<small>${why}</small>` : html`<span class="gold">${why}</span>`
}

export const doubtRow = ({ visit, accountName, verdict }: Doubt): Markup => html`<tr data-id="${visit.id}">
  <td><b>${accountName}</b></td>
  <td>${dUS(visit.visit_date)}</td>
  <td>${dUS(visit.week_ending)}</td>
  <td class="should">${proposedDates(verdict)}</td>
  <td><div class="row">
    <input type="date" class="date" value="${verdict.date}" aria-label="Date of the call">
    <input type="date" class="week" value="${verdict.week_ending ?? visit.week_ending}" title="Week ending" aria-label="Week ending">
    <button type="button" class="btn sm" data-save>Save</button></div></td>
  <td><button type="button" class="btn quiet sm" data-delete title="For a call that never happened">Delete</button></td></tr>`
