// The one save of an account's record: each card's step in a fixed order. Nothing is rolled back; what stands is named.
import { DELETED } from '../../data/index.ts'
import { whileOff } from '../../page/index.ts'
import { $, assign } from '../../theme/index.ts'
import { readAgain, readCatalogue, readMissing, wrote } from '../load.ts'
import { changed, page, type Account } from '../state.ts'
import { isShowing } from '../views.ts'
import { detailDirty, dropSnapshot, isChanged, isLoose, isMeasured, refill, saveCard, theCards } from './cards.ts'
import { drawHead } from './head.ts'

/** They stand in the page's own markup. To look for them after each key would be a walk through every cell of the shelf. */
function onCards<E extends HTMLElement>(selector: string): () => E[] {
  let found: E[] | undefined
  return () => (found ??= [...$('v-detail').querySelectorAll<E>(selector)])
}
const buttons = onCards<HTMLButtonElement>('.saveDetail')
const lines = onCards('.saveMsg')

const unsaved = 'Unsaved changes'

/** On the settings, shelf and people cards alike: their three buttons are one save. */
export function sayOfSave(message: string, tone: 'bad' | 'ok' | 'busy' | 'gold' = 'bad', title = ''): void {
  const className = `saveMsg msg ${tone}`
  for (const line of lines()) {
    if (line.textContent !== message || line.className !== className || line.title !== title)
      assign(line, { textContent: message, className, title })
  }
}

export const whatIsSaid = (): string => lines()[0]?.textContent ?? ''

/** The save that is under way. */
let saving: Promise<boolean> | null = null
export const savingDone = async (): Promise<unknown> => saving

export const spiffDirty = (): boolean => !!page.SPIFF?.isDirty() && page.SPIFF.forAccount() === page.CURRENT?.id
export const isDirty = (): boolean => !!saving || detailDirty() || spiffDirty() || isLoose()

const isWaiting = () => theCards().some(card => card.waits?.())

/** Each Save shows only while it has something to save, or would take the keyboard's place along. */
export function rnPaintSaves(): void {
  // One that is hidden meanwhile could not have the focus back.
  const isNeeded = !!saving || detailDirty() || isWaiting()
  for (const button of buttons()) button.hidden = !isNeeded && !button.matches(':focus-visible')
  $('v-detail').classList.toggle(
    'unsaved',
    buttons().some(({ hidden }) => !hidden),
  )
  const counts = document.getElementById('spiffSave')
  if (counts) counts.hidden = !spiffDirty() && !counts.matches(':focus-visible')
}

/** What stood on the cards when a save failed: why it did is said until that changes. */
let refused = ''
const allStates = () => JSON.stringify(theCards().map(card => card.state?.()))

export function saveState(): void {
  if (!isMeasured() || !isShowing('detail')) return
  const isUnsaved = detailDirty()
  if (isUnsaved && !saving && !(refused && refused === allStates())) sayOfSave(unsaved, 'gold')
  else if (whatIsSaid() === unsaved || (refused && !isUnsaved)) sayOfSave('')
  if (!isUnsaved) refused = ''
  rnPaintSaves()
}

/** Answers whether everything landed that stood on the cards when it began. */
export const saveDetail = (): Promise<boolean> =>
  (saving ??= saveNow().finally(() => {
    saving = null
    rnPaintSaves()
  }))

async function saveNow(): Promise<boolean> {
  const account = page.CURRENT
  if (!account) return false
  if (!detailDirty() && !isWaiting()) {
    sayOfSave('Nothing has changed — it is all saved.', 'ok')
    return true
  }
  sayOfSave('Saving…', 'busy')
  const notes: string[] = []
  const failed = await whileOff(buttons(), () =>
    saveCards(account, notes).catch(
      (error: unknown) =>
        `Save failed: ${error instanceof Error ? error.message : String(error)} — nothing after that point was written.`,
    ),
  )
  refused = failed ? allStates() : ''
  // Some of it may have landed: what the page had read before is no more than a guess.
  if (failed) for (const read of Object.values(page.READ)) read.delete(account.id)
  if (failed) sayOfSave(failed)
  else sayOfSave(['Saved.', ...notes].join(' '), 'ok')
  if (!failed) void showOthers(account)
  // The good news first; then, that there is more by now.
  if (!failed && detailDirty()) setTimeout(saveState, 1500)
  return !failed
}

/** "Saved." stands over the whole record, so that shows what others have made of the rest meanwhile. */
async function showOthers(account: Account): Promise<void> {
  const isNew = await Promise.all([readAgain(account.id), ...theCards().map(card => card.readAgain?.(account))])
  if (!isNew.includes(true) || page.CURRENT?.id !== account.id || saving) return
  drawHead(page.CURRENT)
  for (const card of theCards()) refill(card, page.CURRENT)
}

/** Answers why it stopped, or null. */
async function saveCards(account: Account, notes: string[]): Promise<string | null> {
  // Without what could not be read, a save could take away what it never saw.
  if (!page.PRODUCTS_READ) await readCatalogue()
  const missing = (await readMissing(account.id)) ?? (!page.PRODUCTS_READ && 'catalogue')
  if (missing)
    return `This account's ${missing} could not be read, so nothing was saved. Try again when you are back in signal.`
  let stopped: string | undefined
  let isLater = false
  for (const card of theCards()) {
    if (!isChanged(card) && !card.waits?.()) continue
    const { failed, after, note } = await saveCard(card, account)
    wrote(account.id)
    stopped = failed && after && isLater ? `${after}, but ${failed[0]!.toLowerCase()}${failed.slice(1)}` : failed
    if (stopped) break
    isLater = true
    if (note) notes.unshift(note)
  }
  // What was written before a refusal stands: a new name, say.
  await changed('list')
  drawHead(account)
  // Whatever was on the card, nothing of it stands.
  if (stopped) return stopped.endsWith(DELETED) ? DELETED : stopped
  for (const card of theCards()) refill(card, account)
  return null
}

/** The record is left. */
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
    button.addEventListener('blur', () => void setTimeout(rnPaintSaves))
  }
  // After the page's own handlers have changed the state, and once for a word that is typed: it compares the whole record.
  let waiting: number | undefined
  // A line that was dragged is drawn anew, and no click comes of it.
  for (const type of ['input', 'change', 'click', 'pointerup']) {
    document.addEventListener(
      type,
      ({ target }) => {
        if (!isMeasured() || !$('v-detail').contains(target as Node)) return
        clearTimeout(waiting)
        waiting = window.setTimeout(saveState, type === 'input' ? 150 : 0)
      },
      true,
    )
  }
  window.rnPaintSaves = rnPaintSaves
}
