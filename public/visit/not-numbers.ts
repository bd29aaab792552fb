// A box may hold something that is no number, such as 12+3. Its figure would be saved as blank, so the rep is told first.
import { whyUnreadIn } from '../page/index.ts'

/** Names a box in the call's rows that holds something that is no number; blank if there is none. */
export const notNumbers = (): string => whyUnreadIn('.view.on :is(#sheetRows, #sumRows)')
