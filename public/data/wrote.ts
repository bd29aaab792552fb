// Whether this tab has written anything since the page was opened. The browser may bring a page back as it was left.
import { tab } from '../theme/index.ts'

const KEY = 'rn.writes'
const opened = tab.read(KEY)

export const rnNoteWrite = (): boolean => tab.write(KEY, String(Number(tab.read(KEY)) + 1))
export const rnWroteSince = (): boolean => tab.read(KEY) !== opened
