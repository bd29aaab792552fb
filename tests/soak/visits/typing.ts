// The rep types into the sheet, and changes the store's shelf there.
import { look, press, write } from '../hands.ts'
import { replaceDraft } from './drafts.ts'
import {
  isLine,
  isTyped,
  newParts,
  newText,
  noteTyped,
  oldPart,
  settle,
  type Boxes,
  type Play,
  type Tab,
} from './play.ts'

/** Types into one to three boxes, and answers what stands there now. */
export async function type(play: Play, tab: Tab): Promise<Boxes> {
  const { page, device } = tab
  const { store, typed, outdated } = tab.sheet!
  const { boxes } = await look(page)
  const now: Boxes = new Map()
  play.passing.clear()
  const parts = store.shelf.map(({ part_no }) => part_no)
  const added = newParts.filter(part => `${part} order` in boxes)
  for (let n = 1 + play.below(3); n > 0; n--) {
    const column = play.oneOf(['count', 'count', 'count', 'order', 'order', 'par', 'notes'] as const)
    const part = play.oneOf([...parts, ...(column === 'par' ? [] : added)])
    await typeInto(play, tab, now, column === 'notes' ? 'notes' : `${part} ${column}`, column)
  }
  play.log.push(`${tab.name} types ${[...now].map(entry => entry.join(' ')).join(', ')}`)
  replaceDraft(play, device, store)
  for (const [box, text] of now) {
    outdated.delete(box)
    typeOver(play, typed.get(box), text)
    typed.set(box, text)
  }
  return now
}

/** Writes a new text into a box, or now and then empties it. `now`: what was typed just before. */
async function typeInto(
  play: Play,
  tab: Tab,
  now: Boxes,
  box: string,
  column: 'count' | 'order' | 'par' | 'notes',
): Promise<void> {
  const { page } = tab
  const { passing } = play
  const figure = newText(play, column)
  const text = column !== 'par' && play.chance(0.08) ? '' : figure
  const before = (await look(page)).boxes
  // Once somebody has signed for an order, its box is fixed.
  if (!(await write(page, box, text))) return
  if (text) noteTyped(play, tab, box, text)
  if (now.has(box)) passing.set(box, [...(passing.get(box) ?? []), now.get(box)!])
  typeOver(play, now.get(box), text)
  now.set(box, text)
  // The page reckons the order from the count until the rep has typed one.
  const order = `${box.split(' ')[0]} order`
  const after = (await look(page)).boxes
  if (isLine(box) && column !== 'order' && after[order] !== before[order]) now.set(order, after[order]!)
}

export function typeOver(play: Play, last: string | undefined, text: string): void {
  if (last !== text && isTyped(play, last)) settle(play, last, 'gone', `typed over by ${text || 'nothing'}`)
}

/** A part joins the shelf, or another one comes off it, or stays there after all. */
export async function changeShelf(play: Play, tab: Tab): Promise<void> {
  const { page } = tab
  const { typed, marks } = tab.sheet!
  const { boxes } = await look(page)
  const part = play.oneOf(newParts)
  if (play.chance(0.5) && !(`${part} order` in boxes)) {
    const text = newText(play, 'order')
    play.log.push(`${tab.name} adds ${part} ${text}`)
    await page.locator('#addPart').fill(part)
    await page.locator('#addQty').fill(text)
    await press(page, '#addBtn')
    noteTyped(play, tab, `${part} order`, text)
    typed.set(`${part} order`, text)
    marks.set(part, true)
  } else if (`${oldPart} count` in boxes) {
    const row = page.locator('#sheetRows tr', { hasText: oldPart })
    if (!(await row.locator('[data-drop]').count())) return
    await row.locator('[data-drop]').click()
    const stays = !(await row.evaluate(({ classList }) => classList.contains('dropped')))
    play.log.push(`${tab.name} ${stays ? 'keeps' : 'drops'} ${oldPart}`)
    // A mark that is taken off again changes nothing. If it came back with a draft, another sheet may have saved the part otherwise since.
    if (!marks.delete(oldPart)) marks.set(oldPart, stays ? 'either' : false)
  }
}
