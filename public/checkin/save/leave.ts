// Asks before the sheet is left with unsaved changes.
import { guardUnsavedWork, typedIn } from '../../page/index.ts'
import { rnConfirm } from '../../theme/index.ts'
import { hasUnsavedInput } from '../cover/unsaved.ts'
import { usDate } from '../figures.ts'
import { page } from '../state.ts'
import { actsDone } from '../writing.ts'

/** Whether a payment is typed and not added yet. It would be lost with the page, or end up on another week's sheet. */
export const isAdding = (): boolean => !!typedIn('roaAmount')

const hasUnsavedWork = (): boolean => !!page.DATA && (hasUnsavedInput() || isAdding())

/** Whether the page may go to this week. A save that is under way ends first: after that, its changes are not unsaved any more. */
export async function mayShowWeek(week: string): Promise<boolean> {
  await actsDone()
  if (week === page.WEEK || !hasUnsavedWork()) return true
  return rnConfirm(
    `Leave this week without saving?\n\nWhat you typed for the week ending ${usDate(page.WEEK)} is not saved.`,
    { ok: 'Leave without saving', cancel: 'Keep working', danger: true },
  )
}

export const wireLeave = (): void => guardUnsavedWork({ isDirty: hasUnsavedWork })
