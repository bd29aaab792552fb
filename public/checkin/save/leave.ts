// Asks before the sheet is left with unsaved changes.
import { guard, typedIn } from '../../page/index.ts'
import { rnConfirm } from '../../theme/index.ts'
import { boxesTyped } from '../cover/boxes.ts'
import { miscTyped } from '../cover/misc.ts'
import { usDate } from '../figures.ts'
import { page } from '../state.ts'
import { acted } from '../writing.ts'

export const isTyped = (): boolean => boxesTyped() || miscTyped()

/** Whether a payment is typed and not added yet. It would be lost with the page, or end up on another week's sheet. */
export const isAdding = (): boolean => !!typedIn('roaAmount')

const isAtWork = (): boolean => !!page.DATA && (isTyped() || isAdding())

/** Whether the page may go to this week. A save that is under way ends first: after that, its changes are not unsaved any more. */
export async function leavesFor(week: string): Promise<boolean> {
  await acted()
  if (week === page.WEEK || !isAtWork()) return true
  return rnConfirm(
    `Leave this week without saving?\n\nWhat you typed for the week ending ${usDate(page.WEEK)} is not saved.`,
    { ok: 'Leave without saving', cancel: 'Keep working', danger: true },
  )
}

export const wireLeave = (): void => guard({ isDirty: isAtWork })
