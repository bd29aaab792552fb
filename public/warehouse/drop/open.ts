// Opens a delivery, reads it again after each act, and says what became of the act.
import { client, newest, tell, withViewLocked, type Tone } from '../../page/index.ts'
import { $, assign } from '../../theme/index.ts'
import { whyGone } from '../round/gone.ts'
import { loadRound } from '../round/read.ts'
import { changed, page, type Delivery } from '../state.ts'
import { backToQueue, isShowing, show } from '../views.ts'

const readLetterhead = async () => (await client.from('rn_letterhead').select('*').limit(1).maybeSingle()).data

/** Reads a delivery with its lines, and shows it. What can't be read stays as the page had it. */
const load = newest(
  (id: string) =>
    Promise.all([
      client.from('rn_delivery_queue').select('*').eq('id', id).maybeSingle(),
      client.from('rn_delivery_queue_lines').select('*').eq('invoice_id', id).order('sort'),
      // The letterhead is read here if the page hasn't done so yet: a delivery can be opened from a load before that.
      page.LETTERHEAD ?? readLetterhead(),
    ]),
  async ([doc, lines, letterhead], id) => {
    // The delivery as it was last read, and as the list has it.
    const before = page.DROP?.id === id ? page.DROP : null
    const listed = page.ROUND.find(one => one.id === id)
    const unreadBefore = unreadWords()
    page.DROP = doc.error ? (before ?? (listed ? { ...listed, signature: null, mark: null } : null)) : doc.data
    page.DROPLINES = lines.data ?? (before ? page.DROPLINES : [])
    page.DROP_UNREAD = (doc.error ?? lines.error)?.message ?? ''
    page.LETTERHEAD = letterhead
    if (!page.DROP_UNREAD) removeMessage(unreadBefore)
    if (page.DROP && isShowing('drop')) await changed('drop')
    // While an act such as a signature waits for this read, the view is locked, and the act leads to the list. Otherwise the signal has come back, and
    // the driver is led there from here.
    else if (isShowing('drop') && !$('v-drop').inert) await leaveGone(id)
    return !page.DROP_UNREAD
  },
)

export const CHANGED_WORDS = 'This order changed under you — reloading it.'

/** Whether this delivery is the one on the screen. */
export const isOpen = (id: string): boolean => page.DROP?.id === id && isShowing('drop')

/** Shows a message about a delivery: on the delivery if it is still open, else above the list of deliveries. */
export const say = (id: string, words: string, tone?: Tone): void =>
  tell(isOpen(id) ? 'dropMsg' : 'roundMsg', words, tone)

/** Removes a message from whichever line shows it. */
const removeMessage = (words: string) => {
  for (const line of ['dropMsg', 'roundMsg', 'sheetMsg']) if ($(line).textContent === words) tell(line, '')
}

/** Removes a message after some seconds: it is about an older state than the one on the screen. */
export const removeLater = (words: string): void => void setTimeout(removeMessage, 4000, words)

export const unreadWords = (): string => `Could not read the delivery: ${page.DROP_UNREAD}`

/** Runs an act while nobody can press or type anything on the delivery. */
export const withDropLocked = <T>(work: () => Promise<T>): Promise<T> => withViewLocked('v-drop', work)

/** Opens a delivery. `line`: the id of the message line that says why, if that fails. */
export async function openDrop(id: string, line = 'roundMsg'): Promise<void> {
  tell('roundMsg', '')
  await withViewLocked(document.querySelector('.view.on')!.id, () => load(id))
  if (page.DROP && page.DROP.id !== id) return
  if (!page.DROP) {
    if (page.CAN.deliver) void loadRound()
    return tell(line, page.DROP_UNREAD ? unreadWords() : ((await whyGone(id)) ?? CHANGED_WORDS))
  }
  tell('dropMsg', page.DROP_UNREAD && unreadWords())
  show('drop')
  // Draws the delivery. It has to show by now, or a signature that the tab has kept for it would not come back.
  await changed('drop')
}

/** Says why a delivery is gone, and leads from it to the list. */
async function leaveGone(id: string): Promise<void> {
  if (page.CAN.deliver) void loadRound()
  tell('roundMsg', (await whyGone(id)) ?? CHANGED_WORDS)
  if (isShowing('drop')) backToQueue()
}

/** Reads a delivery again if it is still the open one. */
async function readAgain(id: string): Promise<void> {
  if (page.DROP?.id !== id) return
  await withDropLocked(() => load(id))
  if (!page.DROP) await leaveGone(id)
}

/** Reads a delivery again after an act on it, such as a signature, and the list of deliveries, too. The next act doesn't wait for the list. */
export function readAfterAct(id: string): Promise<void> {
  if (page.CAN.deliver) void loadRound()
  return readAgain(id)
}

/** Notes what was saved on a delivery, so that it shows even if the delivery can't be read again now. */
export async function noteSaved(id: string, now: Partial<Delivery>): Promise<void> {
  for (const one of [page.DROP, ...page.ROUND]) if (one?.id === id) assign(one, now)
  await changed('round', 'drop')
}

/**
 * Says that somebody else has changed the delivery first, and reads it again. The message stays if the delivery is still to be completed: otherwise the
 * driver might take it for handed over. Else it is removed after some seconds.
 */
export async function sayChanged(id: string, words = CHANGED_WORDS): Promise<void> {
  say(id, words)
  await readAfterAct(id)
  if (page.DROP?.status !== 'ordered') removeLater(words)
}

/**
 * Says that an act on a delivery failed, such as marking it as pulled. It may have been saved all the same: once there is signal, the delivery is
 * read again and the message removed.
 */
export function sayFailed(id: string, words: string): void {
  say(id, words)
  addEventListener('rn-data-again', () => void readAfterAct(id).then(() => removeMessage(words)), { once: true })
}
