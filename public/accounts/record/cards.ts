// The cards of an account's record, and which of them hold unsaved changes.
import { inDoubt } from '../../data/index.ts'
import { afterPress, boxName, isUnread, whyUnreadIn } from '../../page/index.ts'
import { askDiscard } from '../../session/index.ts'
import { $, isCovered } from '../../theme/index.ts'
import { page, type Account } from '../state.ts'

/** What became of saving one card. */
export interface SaveOutcome {
  /** Why the save stopped, as a whole sentence. It also says what of this card was saved already. */
  failed?: string
  /** How the message begins if other cards were saved before this one failed: "Saved" makes "Saved, but the shelf failed". */
  after?: string
  /** What is on file of this card after a failed save; missing if nobody can tell. */
  known?: unknown
  /** What to say beside "Saved." */
  note?: string
}

/** A card of an account's record. All of its functions are optional: some cards only show something. */
export interface RecordCard<State = unknown, Typed = State> {
  /** The id of the element that the card fills. While the focus is in there, the card isn't drawn again. */
  at?: string
  /**
   * Reads what the card shows and the page doesn't know yet. The record waits for that only a moment. What comes later is shown as soon as it is
   * there.
   */
  read?(account: Account): Promise<unknown>
  /** After a save, reads again what `read` has read. Resolves to true if others have changed any of it. */
  readAgain?(account: Account): Promise<boolean>
  /** Fills the card from what the page knows already. */
  seed?(account: Account): void
  /** All that a save of the card would write, as plain records. Two equal states mean that nothing has changed. */
  state?(): State
  /** All that `retype` needs to show the card as it is now, if `state` lacks some of it. */
  typed?(): Typed
  /** Shows unsaved changes again, after the browser has dropped the page and loaded it anew. Without `retype` they are lost with the page. */
  retype?(typed: Typed): void
  /**
   * What is typed on the card, but saved apart from the record. `done` resolves when a save of it has ended. Only then can `isTyped` tell whether
   * anything is still unsaved. `drop` discards that, after the person has agreed.
   */
  sideEdits?: { done(): Promise<unknown>; isTyped(): boolean; drop(): void }
  /**
   * Whether a save would write something that nobody has typed here, such as bringing back people whom a workbook lists again. Leaving the record
   * doesn't ask about that.
   */
  waits?(): boolean
  /**
   * Saves the fields in which `now` differs from `was`, and updates the page's copies. `was`: what is on file. After a save that got no answer, a
   * field there may hold several possible values.
   */
  save?(account: Account, now: State, was: State): Promise<SaveOutcome | void>
}

let cards: RecordCard[] = []

/** `list`: the cards in the order in which they are saved. */
export function setCards(list: RecordCard[]): void {
  cards = list
}

export const allCards = (): readonly RecordCard[] => cards

export const readCards = (account: Account): Promise<unknown> =>
  Promise.allSettled(cards.flatMap(card => card.read?.(account) ?? []))

/** The state of each card when it was filled or last saved; empty while no account is open. */
const savedStates = new Map<RecordCard, unknown>()

/** What the card held when it was filled or last saved; undefined while no account is open. */
export const savedState = (card: RecordCard): unknown => savedStates.get(card)

/** From now on, the card counts as changed if it differs from `state`. After a save, that is what was sent, without what has been typed since. */
export const noteSaved = (card: RecordCard, state: unknown): void => void savedStates.set(card, state)

/** Each state as text, kept because states are compared many times after each keystroke. */
const stateTexts = new WeakMap<object, string>()
function asText(state: unknown): string {
  if (typeof state !== 'object' || state === null) return String(state)
  const text = stateTexts.get(state) ?? JSON.stringify(state)
  stateTexts.set(state, text)
  return text
}

export const isChanged = (card: RecordCard): boolean =>
  savedStates.has(card) && asText(savedStates.get(card)) !== asText(card.state?.())

/**
 * The names of a card's boxes that can't be read, such as a date without its year, or 12+3. Those in the shelf's lines (`data-s`) are left out: the
 * lines hold any text, and so bring it back.
 */
export const unreadBoxes = ({ at }: RecordCard): string[] =>
  (at ? [...$(at).querySelectorAll<HTMLInputElement>('input:not([data-s])')] : []).filter(isUnread).map(boxName)

/** Saves one card. Until that has succeeded, any of its changes may be on file or not, so they count as doubtful. */
export async function saveCard(card: RecordCard, account: Account): Promise<SaveOutcome> {
  const unread = card.at && whyUnreadIn(`#${card.at}`)
  if (unread) return { failed: unread, after: 'Saved' }
  const [now, was] = [card.state?.(), savedState(card)]
  noteSaved(card, inDoubt(was, now))
  const step = (await card.save?.(account, now, was)) ?? {}
  if (!step.failed) noteSaved(card, now)
  else if (step.known) noteSaved(card, step.known)
  return step
}

/** Whether any card of the record holds changes that its Save would write. */
export const detailDirty = (): boolean => cards.some(isChanged)
const sideEdits = () => (savedStates.size ? cards.flatMap(card => card.sideEdits ?? []) : [])
/** Whether anything is typed that the record's Save doesn't write. */
export const hasSideEdits = (): boolean => sideEdits().some(typed => typed.isTyped())

/** Asks whether edits that the record's Save doesn't write may be lost, if there are any, and drops them. False when the person stays. */
export async function mayDropSideEdits(): Promise<boolean> {
  await Promise.all(sideEdits().map(typed => typed.done()))
  if (hasSideEdits() && !(await askDiscard())) return false
  for (const typed of sideEdits()) typed.drop()
  return true
}

export const isRecordOpen = (): boolean => savedStates.size > 0
/** Forgets what the cards were filled with. From then on no record counts as open, and nothing as changed. */
export const dropSnapshot = (): void => savedStates.clear()

function fillCard(card: RecordCard, account: Account): void {
  card.seed?.(account)
  noteSaved(card, card.state?.())
}

/** Fills every card again, and drops whatever was typed. */
export function seed(account: Account): void {
  for (const card of cards) fillCard(card, account)
}

const isInUse = ({ at }: RecordCard) => !!at && $(at).contains(document.activeElement)

/** The cards that are filled again as soon as the focus has left them. */
const waiting = new Set<RecordCard>()

/** Fills a card again with what was read since, unless it holds unsaved changes. While the focus is in the card, this waits. */
export function refill(card: RecordCard, account: Account): void {
  if (!savedStates.has(card) || isChanged(card)) return
  if (!isInUse(card)) return fillCard(card, account)
  if (waiting.has(card)) return
  waiting.add(card)
  const host = $(card.at!)
  const onLeft = ({ target, relatedTarget }: FocusEvent) =>
    queueMicrotask(() =>
      afterPress(host, () => {
        // Adding a line redraws the card, which removes the box or button that had the focus. If the card were filled now, the line would be lost.
        if (!(target as Element).isConnected) return
        // A dialog that opens over the card takes the focus, too, and gives it back.
        if (host.contains(relatedTarget as Node | null) || isCovered()) return
        host.removeEventListener('focusout', onLeft)
        waiting.delete(card)
        if (page.CURRENT) refill(card, page.CURRENT)
      }),
    )
  host.addEventListener('focusout', onLeft)
}
