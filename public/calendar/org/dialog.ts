// Adds, changes and removes notices, on the calendar of all territories.
import { client, tell } from '../../page/index.ts'
import { noticeOutcome, rnNoticeDialog } from '../../session/index.ts'
import { $ } from '../../theme/index.ts'
import { page, type Notice } from '../state.ts'
import { isMgr } from './days.ts'
import { loadEvents } from './notices.ts'

/** Opens the dialog for a notice, or for a new one on `date`. */
async function orgNotice(notice: Notice | null = null, date: string | null = null): Promise<void> {
  /** Whether this is a sales manager, who writes notices only for the territories that they oversee. */
  const isManager = isMgr()
  const result = await rnNoticeDialog(client, {
    distributorId: page.ME!.distributor_id!,
    notice,
    date,
    mine: isManager,
    terrs: isManager ? page.ORG_TERRS.filter(({ id }) => page.ORG_OWN.includes(id)) : page.ORG_TERRS,
    groups: isManager ? [] : page.ORG_GROUPS,
  })
  if (result.action === 'cancel') return
  await loadEvents('draw')
  tell('arrive', noticeOutcome(result), 'ok')
}

export function wireNotices(): void {
  $('noticeBtn').addEventListener('click', () => void orgNotice(null, page.SEL))
  $('grid').addEventListener('click', ({ target }) => {
    const pressed = (target as Element).closest<HTMLElement>('[data-notice]')
    const notice = page.EVENTS.find(({ id }) => id === pressed?.dataset.notice)
    if (notice) void orgNotice(notice)
  })
}
