// What the distributor puts on its reps' calendars.
import { rnFetchAll } from '../data/index.ts'
import { rnIsAdmin, rnManagerGroups, rnNoticeDialog, rnRepeatWords, rnToday, type Notice } from '../session/index.ts'
import { $, draw, html } from '../theme/index.ts'
import { tell } from './controls.ts'
import { isPast, ntcWhen } from './notice-rows.ts'
import { client, page } from './state.ts'

let NOTICES: Notice[] = []
let asked = 0
let isUnread = false

export async function loadNotices(): Promise<void> {
  const isAdmin = rnIsAdmin(page.ME?.role)
  $('noticeBlock').hidden = !isAdmin
  if (!isAdmin) return
  const mine = ++asked
  const monthAgo = rnToday(Date.now() - 30 * 86_400_000)
  const { data, error } = await rnFetchAll(() => client.from('rn_calendar_events')
    .select('id, title, note, from_date, to_date, territory_ids, created_by, updated_at, repeat, repeat_until')
    .or(`to_date.gte.${monthAgo},repeat.not.is.null`), ['from_date', 'title', 'id'])
  if (mine !== asked) return
  tell('noticeMsg', error?.message ?? '')
  isUnread = !!error
  if (error) return
  NOTICES = data
  renderNotices()
}

const terrName = (id: string): string => page.TERRS.find(territory => territory.id === id)?.name ?? '?'

function renderNotices(): void {
  const today = rnToday()
  draw($('noticeRows'), html`${NOTICES.map(notice => html`<tr${isPast(notice, today) && html` class="past"`}>
    <td data-v="${notice.from_date}">${ntcWhen(notice)}${notice.repeat && html`<br><small class="muted">${rnRepeatWords(notice)}</small>`}</td>
    <td><b>${notice.title}</b>${notice.note && html`<br><small>${notice.note}</small>`}</td>
    <td>${notice.territory_ids ? notice.territory_ids.map(terrName).sort().join(', ') : html`<span class="muted">every territory</span>`}</td>
    <td class="n"><button type="button" class="btn sm" data-id="${notice.id}">Edit</button></td>
  </tr>`)}`)
  $('noticeTable').hidden = !NOTICES.length
  $('noticeNone').hidden = !!NOTICES.length
}

async function openNotice(notice: Notice | null = null): Promise<void> {
  const result = await rnNoticeDialog(client, {
    distributorId: page.ME!.distributor_id!, terrs: page.TERRS, groups: rnManagerGroups(page.PROFS, page.ASSIGNS, page.TERRS), notice,
  })
  if (result.action === 'cancel') return
  await loadNotices()
  tell('noticeMsg', result.action === 'deleted'
    ? `Took "${result.title}" off the calendars.`
    : `${result.edited ? 'Updated' : 'Put'} "${result.title}" on the calendar${result.plural ? 's' : ''} for ${result.forWho}, ${result.when}.`, 'ok')
}

export function wireNotices(): void {
  addEventListener('rn-data-online', () => { if (isUnread) void loadNotices() })
  $('noticeNew').addEventListener('click', () => void openNotice())
  $('noticeRows').addEventListener('click', event => {
    const button = (event.target as Element).closest<HTMLElement>('[data-id]')
    if (button) void openNotice(NOTICES.find(({ id }) => id === button.dataset.id))
  })
}
