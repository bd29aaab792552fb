// The Post button of the count sheet. The sheet is also used to send goods to another van and to receive them, and each use says with `setPostAct`
// what the button does.
import { checkRows, whyNoNumber, withButtonOff } from '../../page/index.ts'
import { $ } from '../../theme/index.ts'
import { billOf } from '../parts.ts'
import { page, type CountMode } from '../state.ts'
import { say } from './sheet.ts'

/** What the button Post does, by what the count sheet is used for. */
const postActs = new Map<CountMode, () => Promise<void>>()
export const setPostAct = (mode: CountMode, act: () => Promise<void>): void => void postActs.set(mode, act)

/** Names the first part whose quantity can't be read, as a sentence. Undefined if there is none. */
const whyUnread = (): string | undefined =>
  page.ROWS.map(row => whyNoNumber(`The quantity of ${billOf(row.part_no)}`, row.counted)).find(Boolean)

/** Posts the count sheet, unless a quantity is no number: it would count as blank, and be lost with the sheet. */
async function postChecked(): Promise<void> {
  const unread = whyUnread()
  if (unread) return say(unread)
  await postActs.get(page.COUNT_MODE)!()
}

/** The posting of the count sheet that is under way; null if there is none. */
let posting: Promise<void> | null = null
export const isPosting = (): boolean => !!posting

/** Posts the count sheet. Resolves when it is posted, or a message says why not. If Post is pressed again meanwhile, nothing is posted twice. */
export const postSheet = (): Promise<void> =>
  (posting ??= postChecked().finally(() => {
    posting = null
  }))

/** Runs a request with the sheet locked: what is typed meanwhile would not be sent. */
export async function withSheetLocked<T>(doing: string, write: () => Promise<T>): Promise<T> {
  const sheet = $('v-count')
  const box = document.activeElement
  say(doing, 'busy')
  sheet.inert = true
  try {
    return await withButtonOff('countPost', null, write)
  } finally {
    sheet.inert = false
    if (box instanceof HTMLElement && document.activeElement === document.body) box.focus({ preventScroll: true })
  }
}

export function wirePosting(): void {
  checkRows(whyUnread)
  $('countPost').addEventListener('click', () => void postSheet())
}
