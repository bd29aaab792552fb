// The notices that the distributor puts on the reps' calendars: reads them, and draws them on a territory's days.
import { rnFetchAll } from '../../data/index.ts'
import { client } from '../../page/index.ts'
import { rnNoticeCovers, rnRepeatWords } from '../../session/index.ts'
import { html, type Markup } from '../../theme/index.ts'
import { extrasLoader, yearAround } from '../day-extras.ts'
import { page, type Notice } from '../state.ts'
import { fromTo } from '../words.ts'

function readEvents() {
  const [firstDay, lastDay] = yearAround()
  return rnFetchAll(
    () =>
      client
        .from('rn_calendar_events')
        .select('id, title, note, from_date, to_date, territory_ids, repeat, repeat_until, created_by, created_by_name')
        // Notices that repeat are read however long ago they have begun.
        .lte('from_date', lastDay)
        .or(`to_date.gte.${firstDay},repeat.not.is.null`),
    ['from_date', 'title', 'id'],
  )
}

/** A territory's calendar leaves out the notices for other territories, which some logins can read, too. */
const isShown = ({ territory_ids }: Notice) => page.ORG || !territory_ids || territory_ids.includes(page.TERR!.id)

export const loadEvents = extrasLoader('the notices', readEvents, notices => {
  page.EVENTS = notices.filter(isShown)
})

export const noticesOn = (day: string): Notice[] => page.EVENTS.filter(notice => rnNoticeCovers(notice, day))

/** The tooltip of a notice. */
export function hintOf(notice: Notice, ...more: (string | false | null)[]): string {
  const { title, note, from_date, to_date } = notice
  const days = [fromTo(from_date, to_date), rnRepeatWords(notice)].filter(Boolean).join(', ')
  return [`${title} — ${days}`, note, ...more].filter(Boolean).join(' · ')
}

export const evtStrips = (day: string): Markup[] =>
  noticesOn(day).map(
    notice =>
      html`<p class="strip evt" title="${hintOf(notice, `from ${notice.created_by_name || 'the distributor'}`)}">${notice.title}</p>`,
  )
