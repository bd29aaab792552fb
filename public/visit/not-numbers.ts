// A box may hold something that is no number, such as 12+3. Its figure would be saved as blank, so the rep is told first.
import { isUnread } from '../page/index.ts'
import { withAnd } from '../theme/index.ts'
import { page } from './state.ts'

/** Names the parts for which a box on the screen holds something that is no number; blank if there is none. */
export function notNumbers(): string {
  const boxes = [...document.querySelectorAll<HTMLInputElement>('.view.on :is(#sheetRows, #sumRows) input')]
  const lines = boxes.filter(isUnread).map(box => box.closest<HTMLElement>('[data-line]')!)
  const parts = new Set(lines.map(({ dataset }) => page.LINES[Number(dataset.line)]!.part_no))
  return parts.size ? `No number is typed for ${withAnd([...parts])} — correct it, or empty the box.` : ''
}
