import { newest, readLetterhead } from '../page/index.ts'
import { rnSetWeekEnd } from '../session/index.ts'
import { say } from './doc/open.ts'
import { changed, page } from './state.ts'

/** What could not be read keeps its last state, and is read again when something answers. */
export const loadLetterhead = newest(readLetterhead, async ({ dist, error }) => {
  const isKnown = page.DIST.isUnread === false
  page.DIST = { ...page.DIST, ...dist, isUnread: !!error && !isKnown }
  rnSetWeekEnd(page.DIST.week_ends_on, error)
  await changed('paper')
  return !error
})

/** Paper is printed, signed and mailed only as it is on file. */
export async function isHeaded(): Promise<boolean> {
  if (page.DIST.isUnread) await loadLetterhead(page.ME!.distributor_id!)
  if (page.DIST.isUnread)
    say('Could not read your letterhead, so this would not say whom it is from. Try again when there is signal.')
  return !page.DIST.isUnread
}
