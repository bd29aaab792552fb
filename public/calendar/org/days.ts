// Draws the days of the calendar of all territories: the notices, and who is away.
import { rnIsAdmin } from '../../session/index.ts'
import { $, counted, html, type Markup } from '../../theme/index.ts'
import { drawDays } from '../grid/days.ts'
import { sayDrawn } from '../message.ts'
import { coversDay, timeOffWords } from '../off/requests.ts'
import { page, type Notice, type TimeOff } from '../state.ts'
import { viewDays, viewLabel } from '../view/days.ts'
import { fromTo } from '../words.ts'
import { hintOf, noticesOn } from './notices.ts'

/** Whether this person is a sales manager, who may only write notices for some territories. */
export const isMgr = (): boolean => page.ME?.role === 'sales_manager'
/** Whether this person may write notices. */
export const canNotice = (): boolean => rnIsAdmin(page.ME?.role) || isMgr()
const canEditNotice = ({ created_by }: Notice): boolean =>
  rnIsAdmin(page.ME?.role) || (isMgr() && created_by === page.ME!.id)

const territoryName = (id: string): string => page.ORG_TERRS.find(one => one.id === id)?.name ?? '?'

function personName(id: string): string {
  const { name, email } = page.ORG_PEOPLE.get(id) ?? {}
  return name || email || 'a rep'
}

function noticeStrip(notice: Notice, day: string): Markup {
  const { id, title, territory_ids, created_by_name } = notice
  const forWho = territory_ids?.map(territoryName).sort().join(', ') ?? 'every territory'
  /** Whether this person may change the notice. */
  const isMine = canEditNotice(notice)
  const hint = hintOf(
    notice,
    `for ${forWho}`,
    !!created_by_name && `from ${created_by_name}`,
    isMine && 'click to edit',
  )
  const words = html`${title}<small>${forWho}</small>`
  return isMine
    ? html`<button type="button" id="evt-${id}-${day}" class="strip evt" data-notice="${id}" title="${hint}">${words}</button>`
    : html`<p class="strip evt" title="${hint}">${words}</p>`
}

function awayStrip(request: TimeOff): Markup {
  const { requested_by, territory_id, from_date, to_date, reason, status } = request
  const who = personName(requested_by)
  const where = territoryName(territory_id)
  const hint = [`${timeOffWords(request)} — ${who}, territory ${where} — ${fromTo(from_date, to_date)}`, reason]
    .filter(Boolean)
    .join(' · ')
  return html`<p class="strip off ${status}" title="${hint}">${who}<small>${where}${status !== 'approved' && ' · asked'}</small></p>`
}

/** What the calendar of all territories shows on a day: its notices, and who is away. */
function orgDay(day: string): Markup {
  /** The requests for time off on this day, also those that nobody has approved yet. */
  const away = page.TIMEOFF.filter(coversDay(day)).sort((a, b) =>
    territoryName(a.territory_id).localeCompare(territoryName(b.territory_id)),
  )
  return html`${noticesOn(day).map(notice => noticeStrip(notice, day))}${away.map(awayStrip)}`
}

export function renderOrg(): void {
  if (!page.ORG) return
  const days = viewDays(page)
  /** How many approved requests have days in the view. */
  const absences = page.TIMEOFF.filter(
    request => request.status === 'approved' && days.some(day => coversDay(day)(request)),
  ).length
  const absenceWords = absences ? ` — ${counted(absences, 'approved absence')} in view.` : '.'
  $('sub').textContent =
    `${viewLabel(page, days)}. Every territory's time off, and the notices on their calendars${absenceWords}`
  drawDays(day => ({ body: orgDay(day), hint: canNotice() && 'Click to highlight this day, then New notice…' }))
  sayDrawn()
}
