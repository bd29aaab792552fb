// What was typed on a record and not saved comes back when the browser has dropped the page and loads it again.
import { backWords, keepUnsaved } from '../../page/index.ts'
import { page } from '../state.ts'
import { allCards, isChanged, noteSaved, savedState } from './cards.ts'
import { sayIsBack } from './save.ts'

const unsaved = keepUnsaved(
  () => page.ME && page.CURRENT && `${page.ME.id} ${page.CURRENT.id}`,
  () => {
    const changed = allCards().filter(card => card.retype && isChanged(card))
    return changed.length ? changed.map(card => ({ at: card.at, now: card.state!(), was: savedState(card) })) : null
  },
)

/** Puts back what was typed on the cards of this record. They have to be filled with what is on file. */
export function putBack(): void {
  for (const { at, now, was } of unsaved.take() ?? []) {
    const card = allCards().find(one => one.at === at)!
    if (JSON.stringify(card.state!()) === JSON.stringify(now)) continue
    card.retype!(now)
    // If somebody else has changed any of it since, the next save says so.
    noteSaved(card, was)
    sayIsBack(backWords())
  }
}
