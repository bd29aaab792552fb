// The notices that the distributor puts on its reps' calendars.
import { isLive, rnFetchAll } from '../../data/index.ts'
import { client, newest, tell } from '../../page/index.ts'
import {
  noticeOutcome,
  rnIsAdmin,
  rnManagerGroups,
  rnNoticeDialog,
  rnRepeatWords,
  rnToday,
  type Notice,
} from '../../session/index.ts'
import { $, draw, html, type Markup } from '../../theme/index.ts'
import type { HomeCard } from '../card.ts'
import { page } from '../state.ts'
import { isPast, ntcWhen } from './rows.ts'

/** The notices as they were read last: those of the last 30 days, those to come, and all that repeat, even if they are over. */
let notices: Notice[] = []

function readNotices() {
  const monthAgo = rnToday(Date.now() - 30 * 86_400_000)
  return rnFetchAll(
    () =>
      client
        .from('rn_calendar_events')
        .select('id, title, note, from_date, to_date, territory_ids, created_by, updated_at, repeat, repeat_until')
        .or(`to_date.gte.${monthAgo},repeat.not.is.null`),
    ['from_date', 'title', 'id'],
  )
}

const loadNotices = newest(readNotices, answer => {
  tell('noticeMsg', answer.error?.message ?? '')
  if (answer.error) return false
  notices = answer.data
  drawNotices()
  return isLive(answer)
})

const territoryName = (id: string): string => page.TERRS.find(territory => territory.id === id)?.name ?? '?'

function noticeRow(notice: Notice, today: string): Markup {
  const { id, title, note, territory_ids } = notice
  const repeats = notice.repeat && html`<br><small class="muted">${rnRepeatWords(notice)}</small>`
  const names = territory_ids?.map(territoryName).sort().join(', ')
  return html`<tr${isPast(notice, today) && html` class="past"`}>
    <td data-v="${notice.from_date}">${ntcWhen(notice)}${repeats}</td>
    <td><b>${title}</b>${note && html`<br><small>${note}</small>`}</td>
    <td>${names ?? html`<span class="muted">every territory</span>`}</td>
    <td class="n"><button type="button" class="btn sm" data-id="${id}">Edit</button></td>
  </tr>`
}

function drawNotices(): void {
  const today = rnToday()
  draw($('noticeRows'), html`${notices.map(notice => noticeRow(notice, today))}`)
  $('noticeTable').hidden = !notices.length
  $('noticeNone').hidden = !!notices.length
}

/** Opens the dialog for a notice; null for a new one. */
async function openNotice(notice: Notice | null = null): Promise<void> {
  const result = await rnNoticeDialog(client, {
    distributorId: page.ME!.distributor_id!,
    terrs: page.TERRS,
    notice,
    groups: rnManagerGroups(page.PROFS, page.ASSIGNS, page.TERRS),
  })
  if (result.action === 'cancel') return
  await loadNotices()
  tell('noticeMsg', noticeOutcome(result), 'ok')
}

export const calendarNotices: HomeCard = {
  view: 'orgcal',
  load() {
    const isAdmin = rnIsAdmin(page.ME?.role)
    $('noticeBlock').hidden = !isAdmin
    return isAdmin && loadNotices()
  },
  wire() {
    $('noticeNew').addEventListener('click', () => void openNotice())
    $('noticeRows').addEventListener('click', event => {
      const button = (event.target as Element).closest<HTMLElement>('[data-id]')
      if (button) void openNotice(notices.find(({ id }) => id === button.dataset.id))
    })
  },
}
