// One delivery as it stands now, and what became of an act on it.
import { acting as actingIn, client, newest, tell, type Tone } from '../../page/index.ts'
import { $, assign } from '../../theme/index.ts'
import { whyGone } from '../round/gone.ts'
import { loadRound } from '../round/read.ts'
import { changed, page, type Delivery } from '../state.ts'
import { backToQueue, isShowing, show } from '../views.ts'

const readLetterhead = async () => (await client.from('rn_letterhead').select('*').limit(1).maybeSingle()).data

const load = newest(
  (id: string) =>
    Promise.all([
      client.from('rn_delivery_queue').select('*').eq('id', id).maybeSingle(),
      client.from('rn_delivery_queue_lines').select('*').eq('invoice_id', id).order('sort'),
      // Whoever comes from a load has not needed it yet.
      page.LETTERHEAD ?? readLetterhead(),
    ]),
  async ([doc, lines, letterhead], id) => {
    const before = page.DROP?.id === id ? page.DROP : null
    const listed = page.ROUND.find(one => one.id === id)
    const said = unread()
    page.DROP = doc.error ? (before ?? (listed ? { ...listed, signature: null, mark: null } : null)) : doc.data
    page.DROPLINES = lines.data ?? (before ? page.DROPLINES : [])
    page.DROP_UNREAD = (doc.error ?? lines.error)?.message ?? ''
    page.LETTERHEAD = letterhead
    if (!page.DROP_UNREAD) unsay(said)
    if (page.DROP) await changed('drop')
    return !page.DROP_UNREAD
  },
)

export const CHANGED = 'This order changed under you — reloading it.'

export const isOpen = (id: string): boolean => page.DROP?.id === id && isShowing('drop')

/** What became of an act on a delivery, where the person is by now. */
export const say = (id: string, words: string, tone?: Tone): void =>
  tell(isOpen(id) ? 'dropMsg' : 'roundMsg', words, tone)

const unsay = (words: string) => {
  for (const line of ['dropMsg', 'roundMsg', 'sheetMsg']) if ($(line).textContent === words) tell(line, '')
}

/** Takes words back when they have been seen: they are about what stood there before. */
export const fade = (words: string): void => void setTimeout(unsay, 4000, words)

export const unread = (): string => `Could not read the delivery: ${page.DROP_UNREAD}`

export const acting = <T>(work: () => Promise<T>): Promise<T> => actingIn('v-drop', work)

/** `line` says why it does not open, where the person is. */
export async function openDrop(id: string, line = 'roundMsg'): Promise<void> {
  tell('roundMsg', '')
  await actingIn(document.querySelector('.view.on')!.id, () => load(id))
  if (page.DROP && page.DROP.id !== id) return
  if (!page.DROP) {
    if (page.CAN.deliver) void loadRound()
    return tell(line, page.DROP_UNREAD ? unread() : ((await whyGone(id)) ?? CHANGED))
  }
  tell('dropMsg', page.DROP_UNREAD && unread())
  show('drop')
}

/** The delivery as it is by now, if it is still the open one. */
async function reread(id: string): Promise<void> {
  if (page.DROP?.id !== id) return
  await acting(() => load(id))
  if (page.DROP) return
  tell('roundMsg', (await whyGone(id)) ?? CHANGED)
  if (isShowing('drop')) backToQueue()
}

/** After an act. */
export const again = (id: string) => Promise.all([reread(id), page.CAN.deliver && loadRound()])

/** What was written is so, even if it can't be read again just now. */
export async function known(id: string, now: Partial<Delivery>): Promise<void> {
  for (const one of [page.DROP, ...page.ROUND]) if (one?.id === id) assign(one, now)
  await changed('round', 'drop')
}

/** Somebody else was quicker. */
export async function moved(id: string, words = CHANGED): Promise<void> {
  say(id, words)
  await again(id)
  fade(words)
}

/** It may have been written all the same. Once something answers, the delivery shows as it is, and these words no longer hold. */
export function sayFailed(id: string, words: string): void {
  say(id, words)
  addEventListener('rn-data-again', () => void again(id).then(() => unsay(words)), { once: true })
}
