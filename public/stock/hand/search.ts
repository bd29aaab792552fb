// The search above the list of stock. It also answers in a sentence whether the van has the part, even if the list has no match.
import { counted, html, type Markup } from '../../theme/index.ts'
import { tidy } from '../figures.ts'
import { billOf, canonOf, containsOf, nameOf, prodOf } from '../parts.ts'
import { page, type OnHand } from '../state.ts'

const lettersAndDigits = (text: string) => text.toLowerCase().replace(/[^a-z0-9]/g, '')

/**
 * The parts that match: what is typed is in their number, or all of its words are in their name or contents. Null while nothing is typed. Dashes and
 * blanks in a part number don't matter.
 */
export function handMatches(query: string): OnHand[] | null {
  const words = query.trim().toLowerCase().split(/\s+/).filter(Boolean)
  if (!words.length) return null
  const typedPart = lettersAndDigits(query)
  return page.HAND.filter(({ part_no }) => {
    if (
      typedPart &&
      [part_no, billOf(part_no), canonOf(part_no)].some(spelling => lettersAndDigits(spelling).includes(typedPart))
    )
      return true
    const about = `${nameOf(part_no)} ${containsOf(part_no)}`.toLowerCase()
    return words.every(word => about.includes(word))
  })
}

const inGold = (words: string) => html`<b class="gold">${words}</b>`

/** The sentence above the list, which tells whether the van has what is sought. `found`: the parts that match. */
export function searchAnswer(query: string, found: OnHand[]): Markup {
  const aboard = found.filter(({ on_hand }) => on_hand > 0)
  // How many of the matching parts are not on board.
  const others = found.length - aboard.length
  if (aboard.length) {
    const units = aboard.reduce((sum, { on_hand }) => sum + on_hand, 0)
    const [first] = aboard
    return html`<b class="good">On the van:</b> ${aboard.length === 1 ? `${billOf(first!.part_no)} — ${tidy(first!.on_hand)}` : `${aboard.length} parts, ${tidy(units)} units`}${
      others > 0 && ` · ${others} more ${others === 1 ? 'match' : 'matches'} with none on board`
    }`
  }
  if (found.length) {
    const [first] = found
    return html`${inGold('None on the van.')} ${
      found.length === 1
        ? `${billOf(first!.part_no)} has been carried before and is at ${tidy(first!.on_hand)}.`
        : `${counted(found.length, 'part')} match, all at zero or below.`
    }`
  }
  const typed = query.trim()
  const product = prodOf(typed)
  return product
    ? html`${inGold('Not on the van.')} ${product.bill}${product.name && ` — ${product.name}`} is in the catalogue, but this van has never carried it.`
    : inGold(`Nothing on the van matches “${typed}”.`)
}
