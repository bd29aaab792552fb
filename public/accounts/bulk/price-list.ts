// Finds the price list that a card names in its own way: "NM QPA" on a card means the list "NMQP Product List", for instance.
import { norm } from '../../session/index.ts'

interface PriceList {
  id: string
  name: string
}

/** Words that say nothing about which list is meant. */
const fillerWords = new Set(['PRODUCT', 'LIST', 'PRICE'])

/** Keys to compare names by: their words in alphabetical order, and run together in their own order and in the reverse one. */
function looseKeys(name: string): string[] {
  const words = name
    .toUpperCase()
    .replace(/[^A-Z0-9\s]+/g, ' ')
    .split(/\s+/)
    .filter(word => word && !fillerWords.has(word))
    .map(word => (word === 'QPA' ? 'QP' : word))
  return words.length ? [[...words].sort().join(' '), words.join(''), words.toReversed().join('')] : []
}

/** The price list that a card's words mean; null where none fits, or more than one. */
export function matchList<L extends PriceList>(words: string | null | undefined, lists: L[]): L | null {
  const sameName = lists.find(({ name }) => norm(name) === norm(words))
  if (sameName || !norm(words)) return sameName ?? null
  const wanted = new Set(looseKeys(words!))
  const [meant, another] = lists.filter(({ name }) => looseKeys(name).some(key => wanted.has(key)))
  return meant && !another ? meant : null
}
