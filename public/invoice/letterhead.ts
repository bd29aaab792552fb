import { newest, readLetterhead } from '../page/index.ts'
import { rnSetWeekEnd } from '../session/index.ts'
import { say } from './doc/open.ts'
import { changed, page } from './state.ts'

/** Reads the distributor's settings, among them the letterhead. What can't be read stays as it was, and is read again when the signal is back. */
export const loadLetterhead = newest(readLetterhead, async ({ dist, error }) => {
  /** Whether the letterhead was read before. */
  const isKnown = page.DIST.isUnread === false
  page.DIST = { ...page.DIST, ...dist, isUnread: !!error && !isKnown }
  rnSetWeekEnd(page.DIST.week_ends_on, error)
  await changed('paper')
  return !error
})

/** Whether the letterhead is known; if not, it is read again. Without it no paper is printed, signed or mailed. */
export async function hasLetterhead(): Promise<boolean> {
  if (page.DIST.isUnread) await loadLetterhead(page.ME!.distributor_id!)
  if (page.DIST.isUnread)
    say('Could not read your letterhead, so this would not say who it is from. Try again when there is signal.')
  return !page.DIST.isUnread
}
