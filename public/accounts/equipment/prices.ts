// Looks up what a machine costs: on the distributor's price list for equipment, else on the store's own.
import { client, readLetterhead, type Distributor } from '../../page/index.ts'
import { money } from '../../session/index.ts'
import { readCatalogue } from '../load.ts'
import { resolveProduct } from '../shelf/lines.ts'
import { page, settingsOf } from '../state.ts'

/** The request that reads the distributor's name and settings, under way or answered; undefined before the first one, and after a failure. */
let distributorRead: ReturnType<typeof readLetterhead> | undefined

/** The distributor's name and settings, read only once. After a failure the next call reads again. */
export async function equipDistributor(): Promise<{ dist: Distributor; error: string | null }> {
  const read = await (distributorRead ??= readLetterhead(page.ME?.distributor_id ?? ''))
  if (read.error) distributorRead = undefined
  return read
}

/** The price lists in which a machine's cost is looked up, in this order. */
export const listsFor = ({ equipment_price_list_id: equipmentList }: Distributor): string[] => [
  ...new Set([equipmentList, settingsOf(page.CURRENT?.id)?.price_list_id].flatMap(id => id || [])),
]

/** The name of a price list, by its id. */
const nameOf = (list: string) => page.LISTS.find(({ id }) => id === list)?.name ?? 'the price list'

const currentPrices = () => client.from('rn_current_prices')

/**
 * What a machine costs, and a sentence about it for the person, still without its end. Without a `cost` none was found, or none could be read
 * (`isUnread`), and the sentence is whole.
 */
type PriceAnswer = { cost: number; words: string } | { isUnread?: true; words: string }

const unreadWords = (part: string) => `Could not look up what ${part} costs — type the cost it goes out at.`

async function priceOf(part: string): Promise<PriceAnswer> {
  const unreadAnswer = { isUnread: true, words: unreadWords(part) } as const
  const product = resolveProduct(part)
  if (!product && !page.PRODUCTS_READ) return unreadAnswer
  if (!product) return { words: `${part} is not in the catalogue — type its description and the cost it goes out at.` }
  const { dist: distributor, error } = await equipDistributor()
  if (error) return unreadAnswer
  const listIds = listsFor(distributor)
  if (!listIds.length)
    return {
      words: `No equipment price sheet is set and this account has no price list — type the cost ${part} goes out at.`,
    }
  const pricesAnswer = await currentPrices()
    .select('price_list_id, price')
    .eq('product_id', product.id)
    .in('price_list_id', listIds)
  if (pricesAnswer.error) return unreadAnswer
  for (const listId of listIds) {
    const price = pricesAnswer.data.find(({ price_list_id }) => price_list_id === listId)?.price ?? null
    if (price !== null)
      return {
        cost: Number(price),
        words: `${part} is ${money(price)} on ${nameOf(listId)} today`,
      }
  }
  return { words: `${part} is not priced on ${listIds.map(nameOf).join(' or ')} — type the cost it goes out at.` }
}

/** The boxes in which somebody types a machine that goes out. */
interface MachineBoxes {
  part: HTMLInputElement
  description: HTMLInputElement
  cost: HTMLInputElement
}

/**
 * Fills a box, unless somebody has typed in it. What was filled in for another part number is replaced. In a box in use the value is selected, so that
 * typing replaces it.
 */
function fillIn(box: HTMLInputElement, value: string): void {
  if (box.value && box.value !== box.dataset.filled) return
  box.value = value
  box.dataset.filled = value
  if (box === document.activeElement) box.select()
}

async function fillCost({ part, description, cost }: MachineBoxes, say: Say): Promise<void> {
  const typedPart = part.value.trim()
  // Notes for which part number the price was looked up.
  part.dataset.asked = typedPart
  if (!typedPart) return
  // The catalogue comes last when the page opens, and somebody may type a machine before that.
  if (!page.PRODUCTS_READ) await readCatalogue()
  if (part.value.trim() !== typedPart) return
  fillIn(description, resolveProduct(typedPart)?.description ?? '')
  const priced = await priceOf(typedPart)
  // Somebody may have typed another part number meanwhile.
  if (part.value.trim() !== typedPart) return
  if ('isUnread' in priced) delete part.dataset.asked
  const price = 'cost' in priced ? priced.cost.toFixed(2) : ''
  fillIn(cost, price)
  // A cost that somebody has typed stays, and the machine goes out at that.
  const ending = cost.value === price ? ' — that is what it goes out at.' : '.'
  say(price ? priced.words + ending : priced.words, !!price)
}

/** Tells the person what a machine costs, or why no price was found. */
type Say = (words: string, isPriced: boolean) => void

/** Resolves when all prices that were asked for have come, or have failed. */
let lastFill: Promise<unknown> = Promise.resolve()

/** Fills in a machine's description and cost where nobody has typed them, and says which price list the cost is from. */
export function equipFillCost(boxes: MachineBoxes, say: Say): void {
  lastFill = Promise.allSettled([lastFill, fillCost(boxes, say)])
}

/** Whether the price was looked up for the part number that is in the box now. */
const isLookedUp = ({ dataset, value }: HTMLInputElement): boolean => dataset.asked === value.trim()

/**
 * Called before machines go out: waits for their prices, and looks up those that are still missing. Somebody may press the button before a price has
 * come, or while the part number's box is still in use. Returns why a machine has no cost, if its price could not be looked up and nobody has typed
 * one; else null.
 */
export async function whyUnpriced(machines: MachineBoxes[], say: Say): Promise<string | null> {
  await lastFill
  for (const machine of machines) if (!isLookedUp(machine.part)) equipFillCost(machine, say)
  await lastFill
  const unpriced = machines.find(({ part, cost }) => !isLookedUp(part) && !cost.value)
  return unpriced ? unreadWords(unpriced.part.value.trim()) : null
}
