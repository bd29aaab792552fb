// A box may hold something that is no number, such as 12+3. Its figure would be saved as blank, so the rep is told first. Until it is corrected, the
// text stays with its line (`notNumbers`): the sheet may be drawn again, or loaded again by an iPad that has dropped the page.
import { isUnread, whyUnreadIn } from '../page/index.ts'
import type { Line } from './state.ts'

/** Names a box in the call's rows that holds something that is no number; blank if there is none. */
export const notNumbers = (): string => whyUnreadIn('.view.on :is(#sheetRows, #sumRows)')

/** Notes on a line what is typed in one of its boxes, if that is no number. */
export function noteTyped(line: Line, box: HTMLInputElement): void {
  const what = box.dataset.box as keyof Line['notNumbers']
  const { [what]: _, ...others } = line.notNumbers
  line.notNumbers = isUnread(box) ? { ...others, [what]: box.value } : others
}
