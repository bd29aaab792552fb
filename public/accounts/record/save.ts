// The one save of an account's record: each card's step in a fixed order. Nothing is rolled back; what stands is named.
import { $ } from '../../theme/index.ts'
import { readDetails } from '../load.ts'
import { changed, DETAILS, page, type Account } from '../state.ts'
import { isShowing } from '../views.ts'
import { detailDirty, dropSnapshot, isChanged, isMeasured, prepare, seed, settle, standsAt, theCards } from './cards.ts'
import { drawHead } from './head.ts'

const buttons = () => document.querySelectorAll<HTMLButtonElement>('#v-detail .saveDetail')
const lines = () => document.querySelectorAll<HTMLElement>('#v-detail .saveMsg')

const unsaved = 'Unsaved changes'

/** On the settings, shelf and people cards alike: their three buttons are one save. */
export function sayOfSave(message: string, tone: 'bad' | 'ok' | 'busy' | 'gold' = 'bad'): void {
  for (const line of lines()) {
    line.textContent = message
    line.className = `saveMsg ${tone === 'gold' ? 'gold' : tone === 'bad' ? 'msg' : `msg ${tone}`}`
    line.title = ''
  }
}

export const spiffDirty = (): boolean => !!page.SPIFF?.isDirty() && page.SPIFF.forAccount() === page.CURRENT?.id
export const isDirty = (): boolean => detailDirty() || spiffDirty()

const isWaiting = () => theCards().some(card => card.waits?.())

/** Each Save shows only while it has something to save. */
export function rnPaintSaves(): void {
  for (const button of buttons()) button.hidden = !detailDirty() && !isWaiting()
  const counts = document.getElementById('spiffSave')
  if (counts) counts.hidden = !spiffDirty()
}

export function saveState(): void {
  if (!isMeasured() || !isShowing('detail')) return
  const said = lines()[0]?.textContent
  if (detailDirty() && !saving) sayOfSave(unsaved, 'gold')
  else if (said === unsaved) sayOfSave('')
  rnPaintSaves()
}

const words = { contacts: 'contacts', people: 'people', shelf: 'shelf' }

/** What could not be read is asked for once more. Without it a save could take away what it never saw. */
async function unreadOf({ id }: Account): Promise<string | null> {
  const missing = () => DETAILS.find(detail => !page.READ[detail].has(id))
  if (missing()) await readDetails([id])
  const what = page.SETTINGS_UNREAD === null ? words[missing() ?? 'contacts'] : 'settings'
  return page.SETTINGS_UNREAD !== null || missing()
    ? `This account's ${what} could not be read, so nothing was saved. Try again when you are back in signal.` : null
}

let saving = false

export async function saveDetail(): Promise<boolean> {
  const account = page.CURRENT
  if (!account || saving) return false
  if (!detailDirty() && !isWaiting()) {
    sayOfSave('Nothing has changed — it is all saved.', 'ok')
    return true
  }
  saving = true
  for (const button of buttons()) button.disabled = true
  sayOfSave('Saving…', 'busy')
  const outcome = await saveInner(account).catch((error: unknown) => ({
    failed: `Save failed: ${error instanceof Error ? error.message : String(error)} — nothing after that point was written.`,
  }))
  saving = false
  for (const button of buttons()) button.disabled = false
  if ('failed' in outcome) sayOfSave(outcome.failed)
  else sayOfSave(['Saved.', ...outcome.notes].join(' '), 'ok')
  if (detailDirty() && !('failed' in outcome)) saveState()
  rnPaintSaves()
  return !('failed' in outcome)
}

async function saveInner(account: Account): Promise<{ failed: string } | { notes: string[] }> {
  const why = await unreadOf(account)
  if (why) return { failed: why }
  const notes: string[] = []
  for (const card of theCards()) {
    if (!isChanged(card) && !card.waits?.()) continue
    const state = standsAt(card)
    const { failed, note } = await card.save?.(account) ?? {}
    if (failed) return { failed }
    if (note) notes.unshift(note)
    settle(card, state)
  }
  // Others may have been at the same account.
  await readDetails([account.id])
  await changed('list')
  if (page.CURRENT !== account) return { notes }
  await prepare(account)
  drawHead(account)
  seed(account)
  return { notes }
}

/** The record is left, or its work thrown away. */
export function closeDetail(): void {
  dropSnapshot()
  page.CURRENT = null
}

export function wireSave(): void {
  for (const button of buttons()) {
    button.addEventListener('click', event => {
      // A card's head opens and shuts it.
      event.stopPropagation()
      void saveDetail()
    })
  }
  // After the page's own handlers have changed the state.
  for (const type of ['input', 'change', 'click']) {
    document.addEventListener(type, event => {
      if (isMeasured() && $('v-detail').contains(event.target as Node)) setTimeout(saveState)
    }, true)
  }
  window.rnPaintSaves = rnPaintSaves
}
