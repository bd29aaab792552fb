// What was typed on a record and not saved comes back when the browser has dropped the page and loads it again.
import { inDoubt } from '../../data/index.ts'
import { backWords, keepUnsaved } from '../../page/index.ts'
import { page } from '../state.ts'
import { allCards, isChanged, noteSaved, savedState, unreadBoxes, type RecordCard } from './cards.ts'
import { sayIsBack } from './save.ts'

/** What the tab keeps of a card: what was typed there, and the state that `savedState` answers. */
const workOf = (card: RecordCard) => ({
  at: card.at!,
  typed: card.typed?.() ?? card.state!(),
  was: savedState(card),
  /** The names of boxes that hold something that can't be read. A page of version 1.3.3 has kept none. */
  unread: unreadBoxes(card) as string[] | undefined,
})

const unsaved = keepUnsaved(
  () => page.ME && page.CURRENT && `${page.ME.id} ${page.CURRENT.id}`,
  () => {
    const changed = allCards().filter(isChanged)
    // A workbook's calls can't be kept. Without them, the rest of the workbook would come back as if it were all.
    return !changed.length || changed.some(card => !card.retype) ? null : changed.map(workOf)
  },
)

/** Puts back what was typed on a card. Answers whether any of that isn't saved yet. */
function retype({ at, typed, was }: ReturnType<typeof workOf>): boolean {
  const card = allCards().find(one => one.at === at)!
  card.retype!(typed)
  // Whether a save had sent all of it, and only its answer was lost with the page.
  const wasSent = JSON.stringify(inDoubt(was, card.state!())) === JSON.stringify(was)
  if (wasSent && !isChanged(card)) return false
  // If somebody else has changed any of it since, the next save says so.
  noteSaved(card, was)
  return true
}

/** Puts back what was typed on the cards of this record, which have just been filled. */
export function putBack(): void {
  const back = (unsaved.take() ?? []).filter(retype)
  const places = back.map(({ at }) => at)
  if (places.length) sayIsBack(places, backWords(back.flatMap(({ unread }) => unread ?? [])))
}
