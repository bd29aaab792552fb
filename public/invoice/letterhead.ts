import { newest, readLetterhead } from '../page/index.ts'
import { rnSetWeekEnd } from '../session/index.ts'
import { changed, page } from './state.ts'

/** What could not be read keeps its last state, and is read again when something answers. */
export const loadLetterhead = newest(readLetterhead, async ({ dist, error }) => {
  page.DIST = { ...page.DIST, ...dist }
  rnSetWeekEnd(page.DIST.week_ends_on, error)
  await changed('paper')
  return !error
})
