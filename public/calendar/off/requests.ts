// The requests for time off that the days show, with what was decided.
import { rnFetchAll } from '../../data/index.ts'
import { client } from '../../page/index.ts'
import { html, type Markup } from '../../theme/index.ts'
import { extrasLoader, yearAround } from '../day-extras.ts'
import { page, type TimeOff } from '../state.ts'
import { fromTo } from '../words.ts'

function readTimeOff() {
  const [firstDay, lastDay] = yearAround()
  return rnFetchAll(() => {
    const requests = client
      .from('rn_time_off')
      .select('id, territory_id, requested_by, from_date, to_date, reason, status, decline_reason')
      .lte('from_date', lastDay)
      .gte('to_date', firstDay)
    // Declined requests show only on the territory's own calendar, for the rep who has asked.
    return page.ORG ? requests.in('status', ['approved', 'requested']) : requests.eq('territory_id', page.TERR!.id)
  }, ['from_date', 'id'])
}

export const loadTimeOff = extrasLoader('the time off', readTimeOff, requests => {
  page.TIMEOFF = requests
})

/** What the mark on a day says, by the status of the request. */
const WORDS: Record<string, string> = { approved: 'Time off', declined: 'Time off declined' }
export const timeOffWords = ({ status }: TimeOff): string => WORDS[status] ?? 'Time off asked'

/** Makes a test for requests: whether the days off include this day. */
export const coversDay =
  (day: string) =>
  ({ from_date, to_date }: TimeOff): boolean =>
    from_date <= day && day <= to_date

function offStrip(request: TimeOff): Markup {
  const { requested_by, from_date, to_date, reason, status, decline_reason } = request
  const words = timeOffWords(request)
  const hint = [`${words} — ${fromTo(from_date, to_date)}`, reason, status === 'declined' && decline_reason]
    .filter(Boolean)
    .join(' · ')
  return html`<p class="strip off ${status}" title="${hint}">${words}${requested_by !== page.ME?.id && " (rep's)"}</p>`
}

/** The marks on a day for the time off that people have asked for. Requests whose approval was taken back have none. */
export const offStrips = (day: string): Markup[] =>
  page.TIMEOFF.filter(coversDay(day))
    .filter(({ status }) => status !== 'revoked')
    .map(offStrip)
