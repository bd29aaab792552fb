// A box may hold something that is no number, such as 12+3. Its figure would be saved as blank, so the rep is told first. Until it is corrected, the
// text stays with its line (`notNumbers`): the sheet may be drawn again, or loaded again by an iPad that has dropped the page.
import { isUnread, whyNoNumber } from '../page/index.ts'
import { isThrowCall, page, type Line } from './state.ts'

type Box = keyof Line['notNumbers']

/** What the label of a box says before the part's number. */
const boxLabel = (box: Box): string =>
  ({ par: 'Stock level', count: 'Count', order: isThrowCall() ? 'Qty' : 'Order' })[box]

/**
 * Names a box of the call that holds something that is no number; blank if there is none. The lines are asked, and not the boxes: those of the sheet
 * don't show on the summary, and a long sheet draws most of them late.
 */
export const notNumbers = (): string =>
  page.LINES.flatMap(({ part_no, notNumbers: texts }) =>
    Object.entries(texts).map(([box, text]) =>
      whyNoNumber(`${boxLabel(box as Box)} of ${part_no}`, text, box === 'order' ? '' : 0),
    ),
  )[0] ?? ''

/** Whether a box of the line holds something that is no number. */
export const hasNotNumbers = (line: Line): boolean => Object.keys(line.notNumbers).length > 0

/** Notes on a line what is typed in one of its boxes, if that is no number. */
export function noteTyped(line: Line, box: HTMLInputElement): void {
  const what = box.dataset.box as Box
  const { [what]: _, ...others } = line.notNumbers
  line.notNumbers = isUnread(box) ? { ...others, [what]: box.value } : others
}
