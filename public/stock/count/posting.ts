// The count sheet's Post button. Each use of the sheet says with `postsBy` what the button does.
import { numberIn, pressed } from '../../page/index.ts'
import { $ } from '../../theme/index.ts'
import { billOf } from '../parts.ts'
import { page, type CountMode } from '../state.ts'
import { say } from './sheet.ts'

const acts = new Map<CountMode, () => Promise<void>>()
export const postsBy = (mode: CountMode, act: () => Promise<void>): void => void acts.set(mode, act)

/** Posts the sheet, unless a box holds something that is no number: that would count as blank, and be lost with the sheet. */
async function act(): Promise<void> {
  const odd = page.ROWS.filter(({ counted }) => counted.trim() && numberIn(counted) === null)
  if (odd.length)
    return say(
      `No number is typed for ${odd.map(({ part_no }) => billOf(part_no)).join(', ')} — correct it, or empty the box.`,
    )
  await acts.get(page.COUNT_MODE)!()
}

let underWay: Promise<void> | null = null
export const isPosting = (): boolean => !!underWay

/** Resolves when the sheet is posted, or has shown why not. A second press joins the first. */
export const postSheet = (): Promise<void> =>
  (underWay ??= act().finally(() => {
    underWay = null
  }))

/** Runs a request with the sheet locked: what is typed meanwhile would not be sent. */
export async function writing<T>(doing: string, write: () => Promise<T>): Promise<T> {
  const sheet = $('v-count')
  const box = document.activeElement
  say(doing, 'busy')
  sheet.inert = true
  try {
    return await pressed('countPost', null, write)
  } finally {
    sheet.inert = false
    if (box instanceof HTMLElement && document.activeElement === document.body) box.focus({ preventScroll: true })
  }
}

export const wirePosting = (): void => $('countPost').addEventListener('click', () => void postSheet())
