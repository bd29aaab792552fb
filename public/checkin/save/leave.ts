// What is typed on the sheet is not left behind without a word.
import { guard, typedIn } from '../../page/index.ts'
import { rnConfirm } from '../../theme/index.ts'
import { boxesTyped } from '../cover/boxes.ts'
import { miscTyped } from '../cover/misc.ts'
import { usDate } from '../figures.ts'
import { page } from '../state.ts'
import { acted } from '../writing.ts'

export const isTyped = (): boolean => boxesTyped() || miscTyped()

/** A payment that nobody has added yet is lost with the page, and would land on another week's sheet. */
export const isAdding = (): boolean => !!typedIn('roaAmount')

const isAtWork = (): boolean => !!page.DATA && (isTyped() || isAdding())

/** Whether the page may go to this week. What a save is still writing is not typed any more when it is done. */
export async function leavesFor(week: string): Promise<boolean> {
  await acted()
  if (week === page.WEEK || !isAtWork()) return true
  return rnConfirm(
    `Leave this week without saving?\n\nWhat you typed for the week ending ${usDate(page.WEEK)} is not saved.`,
    { ok: 'Leave without saving', cancel: 'Keep working', danger: true },
  )
}

export const wireLeave = (): void => guard({ isDirty: isAtWork })
