// Asks before a load ticket with unsaved changes is left.
import { guard } from '../../page/index.ts'
import { $, counted, rnConfirm } from '../../theme/index.ts'
import { page } from '../state.ts'
import { isShowing, show } from '../views.ts'
import type { LoadLine } from './ticket.ts'

/** The lines as they were last saved, or when the ticket was opened. */
let clean: string[] = []

export const signature = ({ part_no, request, received }: LoadLine): string =>
  JSON.stringify([part_no, request, received])

export function settle(lines = page.LROWS.map(signature)): void {
  clean = lines
}

/** Lines that were added on another device don't count as unsaved changes. */
export const settleMore = (lines: LoadLine[]): void => void clean.push(...lines.map(signature))

export const loadDirty = (): boolean => isShowing('load') && page.LROWS.map(signature).join() !== clean.join()

/** Whether the ticket may be left. */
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

const toHand = async () => {
  if (await leaveLoad()) show('hand')
}

export function wireLeaving(): void {
  $('loadCancel').addEventListener('click', () => void toHand())
  $('crumbLoad').addEventListener('click', event => {
    if (!(event.target as Element).closest('.toHand')) return
    event.preventDefault()
    void toHand()
  })
  guard({ isDirty: loadDirty, ask: leaveLoad })
}
