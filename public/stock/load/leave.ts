// A ticket with changes that are not saved is not left without a word, by whatever door.
import { linkAway } from '../../page/index.ts'
import { $, counted, rnConfirm } from '../../theme/index.ts'
import { page } from '../state.ts'
import { isShowing, show } from '../views.ts'
import type { LoadLine } from './ticket.ts'

/** The lines as they stand on file, or stood when the ticket was opened. */
let clean: string[] = []
/** Whoever has decided to leave is not asked twice. */
let LOAD_LEAVING = false

export const signature = ({ part_no, request, received }: LoadLine): string =>
  JSON.stringify([part_no, request, received])

export function settle(lines = page.LROWS.map(signature)): void {
  clean = lines
  LOAD_LEAVING = false
}

/** Lines that another device has written are nobody's work here. */
export const settleMore = (lines: LoadLine[]): void => void clean.push(...lines.map(signature))

export const loadDirty = (): boolean =>
  isShowing('load') && !LOAD_LEAVING && page.LROWS.map(signature).join() !== clean.join()

/** Answers whether the person goes. */
async function leaveLoad(): Promise<boolean> {
  if (!loadDirty()) return true
  const n = page.LROWS.length
  const words =
    `${counted(n, 'line')} ${n === 1 ? 'is' : 'are'} on it and the changes are not saved. ` +
    'Leaving throws them away — press Save ticket first to keep them.'
  LOAD_LEAVING = await rnConfirm(`Leave this load ticket without saving?\n\n${words}`, {
    ok: 'Leave without saving',
    cancel: 'Keep working',
    danger: true,
  })
  return LOAD_LEAVING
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
  document.addEventListener(
    'click',
    event => {
      const link = loadDirty() ? linkAway(event) : null
      if (!link) return
      event.preventDefault()
      event.stopPropagation()
      void leaveLoad().then(goes => {
        if (goes) location.assign(link.href)
      })
    },
    true,
  )
  addEventListener('beforeunload', event => {
    if (loadDirty()) event.preventDefault()
  })
  // The browser may bring the page back as it was left.
  addEventListener('pageshow', () => {
    LOAD_LEAVING = false
  })
}
