// Asks before a load ticket with unsaved changes is left.
import { guardUnsavedWork } from '../../page/index.ts'
import { $, counted, rnConfirm } from '../../theme/index.ts'
import { page } from '../state.ts'
import { isShowing, show } from '../views.ts'
import type { LoadLine } from './ticket.ts'

/** The lines as they were last saved, or when the ticket was opened, each as text to compare (`lineText`). */
let savedLines: string[] = []

/** What a save would write of a line, as one text to be compared. */
export const lineText = ({ part_no, request, received }: LoadLine): string =>
  JSON.stringify([part_no, request, received])

/** Notes what of the load ticket is saved: all of it, or only `lines`, each as the text that `lineText` makes. */
export function markLoadSaved(lines = page.LROWS.map(lineText)): void {
  savedLines = lines
}

/** What of the load ticket is saved, as `markLoadSaved` takes it. */
export const savedTexts = (): string[] => savedLines

/** Notes that lines are on file, so that they don't count as unsaved changes. Called for lines that somebody has added on another device. */
export const markLinesSaved = (lines: LoadLine[]): void => void savedLines.push(...lines.map(lineText))

/** Whether the load ticket on the screen has unsaved changes. */
export const loadDirty = (): boolean => isShowing('load') && page.LROWS.map(lineText).join() !== savedLines.join()

/** Asks before unsaved changes are lost. Answers whether the ticket may be left. */
async function leaveLoad(): Promise<boolean> {
  if (!loadDirty()) return true
  const n = page.LROWS.length
  const words =
    `${counted(n, 'line')} ${n === 1 ? 'is' : 'are'} on it and the changes are not saved. ` +
    'Leaving throws them away — press Save ticket first to keep them.'
  return rnConfirm(`Leave this load ticket without saving?\n\n${words}`, {
    ok: 'Leave without saving',
    cancel: 'Keep working',
    danger: true,
  })
}

const leaveToHand = async () => {
  if (await leaveLoad()) show('hand')
}

export function wireLeaving(): void {
  $('loadCancel').addEventListener('click', () => void leaveToHand())
  $('crumbLoad').addEventListener('click', event => {
    if (!(event.target as Element).closest('.toHand')) return
    event.preventDefault()
    void leaveToHand()
  })
  guardUnsavedWork({ isDirty: loadDirty, ask: leaveLoad })
}
