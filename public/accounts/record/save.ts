// Saves an account's record, card by card in a fixed order. After a failure the earlier cards stay saved, and the message says so.
import { DELETED, whyNot } from '../../data/index.ts'
import { withControlsOff } from '../../page/index.ts'
import { $, assign, draw, type Markup } from '../../theme/index.ts'
import { noteAccountSaved, readAgain, readCatalogue, readMissing } from '../load.ts'
import { changed, page, type Account } from '../state.ts'
import { isShowing } from '../views.ts'
import {
  allCards,
  detailDirty,
  dropSnapshot,
  hasSideEdits,
  isChanged,
  isRecordOpen,
  refill,
  saveCard,
} from './cards.ts'
import { drawHead } from './head.ts'

/** Finds elements of the page's own markup, and keeps them: searching again after each key would go through every cell of the shelf. */
function inRecord<E extends HTMLElement>(selector: string): () => E[] {
  let found: E[] | undefined
  return () => (found ??= [...$('v-detail').querySelectorAll<E>(selector)])
}
/** The Save buttons of several cards. Each of them saves the whole record. */
const saveButtons = inRecord<HTMLButtonElement>('.saveDetail')
/** The places for messages about saving, one beside each Save button of the record. */
const messageLines = inRecord('.saveMsg')

const UNSAVED = 'Unsaved changes'

/** Shows a message on the settings, shelf and people cards alike: their three buttons save the same record. */
export function sayOfSave(message: string, tone: 'bad' | 'ok' | 'busy' | 'gold' = 'bad', title = ''): void {
  const className = `saveMsg msg ${tone}`
  for (const line of messageLines()) {
    if (line.textContent !== message || line.className !== className || line.title !== title)
      assign(line, { textContent: message, className, title })
  }
}

export const shownMessage = (): string => messageLines()[0]?.textContent ?? ''

/** The save that is under way. */
let saving: Promise<boolean> | null = null
/** Resolves when no save is under way any more. */
export const savingDone = async (): Promise<unknown> => saving

/** Whether the incentive counts of the open account have unsaved changes. */
export const spiffDirty = (): boolean => !!page.SPIFF?.isDirty() && page.SPIFF.forAccount() === page.CURRENT?.id
/** Whether somebody who leaves the record now could lose anything. */
export const isDirty = (): boolean => !!saving || detailDirty() || spiffDirty() || hasSideEdits()

/** Whether a save would write more than what was typed: it also brings back retired people whom a workbook lists again, for instance. */
const hasWaitingCard = () => allCards().some(card => card.waits?.())

/** Shows each Save button only while there is something to save. One that the keyboard has reached stays, or the focus would be lost with it. */
export function rnPaintSaves(): void {
  // During a save the buttons stay: a hidden one could not get the focus back afterwards.
  const isNeeded = !!saving || detailDirty() || hasWaitingCard()
  for (const button of saveButtons()) button.hidden = !isNeeded && !button.matches(':focus-visible')
  $('v-detail').classList.toggle(
    'unsaved',
    saveButtons().some(({ hidden }) => !hidden),
  )
  // The Save button of the incentive counts, which are saved apart from the record.
  const counts = document.getElementById('spiffSave')
  if (counts) counts.hidden = !spiffDirty() && !counts.matches(':focus-visible')
}

/** What the cards held when a save failed, or when unsaved changes came back. Until somebody changes them, the message about that stays. */
let toldStatesText = ''
const allStatesText = () => JSON.stringify(allCards().map(card => card.state?.()))

/** Says that unsaved changes are back, beside the Save buttons of the cards that have these ids (`at`). `words` have a link. */
export function sayIsBack(at: string[], words: Markup): void {
  sayOfSave('', 'busy')
  for (const id of at) draw($(id).closest('.card')!.querySelector('.saveMsg')!, words)
  toldStatesText = allStatesText()
}

/** Shows whether the record has unsaved changes: in the message beside its Save buttons, and by the buttons themselves. It saves nothing. */
export function saveState(): void {
  if (!isRecordOpen() || !isShowing('detail')) return
  const isUnsaved = detailDirty()
  if (isUnsaved && !saving && !(toldStatesText && toldStatesText === allStatesText())) sayOfSave(UNSAVED, 'gold')
  else if (shownMessage() === UNSAVED || (toldStatesText && !isUnsaved)) sayOfSave('')
  if (!isUnsaved) toldStatesText = ''
  rnPaintSaves()
}

/** Saves the record. Returns whether all was saved that was on the cards when it began. */
export const saveDetail = (): Promise<boolean> =>
  (saving ??= saveNow().finally(() => {
    saving = null
    rnPaintSaves()
  }))

async function saveNow(): Promise<boolean> {
  const account = page.CURRENT
  if (!account) return false
  if (!detailDirty() && !hasWaitingCard()) {
    sayOfSave('Nothing has changed — it is all saved.', 'ok')
    return true
  }
  sayOfSave('Saving…', 'busy')
  // What to say after "Saved."
  const notes: string[] = []
  // Why the save has stopped, as a sentence; null if it hasn't.
  const whyFailed = await withControlsOff(saveButtons(), () =>
    saveCards(account, notes).catch(
      (error: unknown) =>
        `Save failed: ${error instanceof Error ? error.message : String(error)} — nothing after that point was written.`,
    ),
  )
  toldStatesText = whyFailed ? allStatesText() : ''
  // After a failure, a part of the record may be saved all the same. So the page can't rely on what it read before.
  if (whyFailed) for (const read of Object.values(page.READ)) read.delete(account.id)
  if (whyFailed) sayOfSave(whyFailed)
  else sayOfSave(['Saved.', ...notes].join(' '), 'ok')
  if (!whyFailed) void showOthersChanges(account)
  // "Saved." shows for a moment before "Unsaved changes", where somebody has typed during the save.
  if (!whyFailed && detailDirty()) setTimeout(saveState, 1500)
  return !whyFailed
}

/** After a save, shows what others have changed meanwhile: "Saved." is said of the whole record, so all of it should be up to date. */
async function showOthersChanges(account: Account): Promise<void> {
  const haveChanged = await Promise.all([readAgain(account.id), ...allCards().map(card => card.readAgain?.(account))])
  if (!haveChanged.includes(true) || page.CURRENT?.id !== account.id || saving) return
  drawHead(page.CURRENT)
  for (const card of allCards()) refill(card, page.CURRENT)
}

/** Saves the changed cards, one after the other. Returns why that has stopped, or null. `notes` gets what to say after "Saved." */
async function saveCards(account: Account, notes: string[]): Promise<string | null> {
  // With a part of the record unread, a save could delete rows that the page has never seen.
  if (!page.PRODUCTS_READ) await readCatalogue()
  const unreadPart = (await readMissing(account.id)) ?? (!page.PRODUCTS_READ && 'catalogue')
  if (unreadPart)
    return `This account's ${unreadPart} could not be read, so nothing was saved. Try again when you are back in signal.`
  // Why the save has stopped, as a sentence; undefined while nothing has failed.
  let stopped: string | undefined
  // Whether any card was saved since Save was pressed.
  let hasSavedOne = false
  for (const card of allCards()) {
    if (!isChanged(card) && !card.waits?.()) continue
    const { failed, after, note } = await saveCard(card, account)
    noteAccountSaved(account.id)
    stopped = failed && after && hasSavedOne ? `${after}, but ${failed[0]!.toLowerCase()}${failed.slice(1)}` : failed
    if (stopped) break
    hasSavedOne = true
    if (note) notes.unshift(note)
  }
  // The name is drawn again after a failure, too: earlier cards are saved by then, perhaps with a new name.
  await changed('list')
  drawHead(account)
  // If somebody has deleted the account, the message says only that. Words such as "Saved, but …" would be wrong then.
  if (stopped) return stopped.endsWith(DELETED) ? DELETED : whyNot('', stopped)
  for (const card of allCards()) refill(card, account)
  return null
}

export function closeDetail(): void {
  dropSnapshot()
  page.CURRENT = null
}

export function wireSave(): void {
  for (const button of saveButtons()) {
    button.addEventListener('click', event => {
      // The button is in the card's head, where a press would also open or shut the card.
      event.stopPropagation()
      void saveDetail()
    })
    button.addEventListener('blur', () => void setTimeout(rnPaintSaves))
  }
  // `saveState` runs after the page's own handlers have changed the cards, and only after a pause in typing, because it compares the whole record.
  let timer: number | undefined
  // `pointerup`, because a dragged line is drawn again and then makes no click.
  for (const type of ['input', 'change', 'click', 'pointerup']) {
    document.addEventListener(
      type,
      ({ target }) => {
        if (!isRecordOpen() || !$('v-detail').contains(target as Node)) return
        clearTimeout(timer)
        timer = window.setTimeout(saveState, type === 'input' ? 150 : 0)
      },
      true,
    )
  }
  window.rnPaintSaves = rnPaintSaves
}
