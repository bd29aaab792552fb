// Whether this tab has written anything since the page was opened: the browser may bring a page back as it was left, with old data.
import { tab } from '../theme/index.ts'

const KEY = 'rn.writes'
/** How many writes this tab had counted when the page was opened; null for none. */
const writesAtOpening = tab.read(KEY)

export const rnNoteWrite = (): boolean => tab.write(KEY, String(Number(tab.read(KEY)) + 1))
/** Whether this tab has written anything since the page was opened. */
export const rnWroteSince = (): boolean => tab.read(KEY) !== writesAtOpening
