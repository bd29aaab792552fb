// A ticket with changes that are not saved is not left without a word, by whatever door.
import { guard } from '../../page/index.ts'
import { $, counted, rnConfirm } from '../../theme/index.ts'
import { page } from '../state.ts'
import { isShowing, show } from '../views.ts'
import type { LoadLine } from './ticket.ts'

/** The lines as they stand on file, or stood when the ticket was opened. */
let clean: string[] = []

export const signature = ({ part_no, request, received }: LoadLine): string =>
  JSON.stringify([part_no, request, received])

export function settle(lines = page.LROWS.map(signature)): void {
  clean = lines
}

/** Lines that another device has written are nobody's work here. */
export const settleMore = (lines: LoadLine[]): void => void clean.push(...lines.map(signature))

export const loadDirty = (): boolean => isShowing('load') && page.LROWS.map(signature).join() !== clean.join()

/** Answers whether the person goes. */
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
