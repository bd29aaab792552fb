// Goods that are on their way while a location is counted. Only the person who counts can see whether these goods are there. So a message tells that
// person which of them not to count, and which to receive first.
import { isLive, NO_SIGNAL } from '../../data/index.ts'
import { client } from '../../page/index.ts'
import { tidy } from '../figures.ts'
import { billOf, keyOf } from '../parts.ts'
import { page, type CountRow } from '../state.ts'

/** Parts, with how many of each. */
type Goods = { part_no: string; qty: number }[]

function goodsInWords(goods: Goods): string {
  const [named, more] = [goods.slice(0, 10), goods.length - 10]
  const words = named.map(({ part_no, qty }) => `${billOf(part_no)} ${tidy(qty)}`).join(', ')
  return more > 0 ? `${words} and ${more} more` : words
}

/**
 * Answers a sentence about goods that were pulled or sent from the place that is counted, and one about goods that may have come there already; or
 * why they can't be read. With `rows`, only about the parts in these rows.
 */
export async function onTheWay(rows?: CountRow[]): Promise<string[] | { why: string }> {
  const answer = await client.rpc('rn_on_the_way', { p_location: page.LOC!.id }, { get: true })
  if (!isLive(answer)) return { why: answer.error?.message ?? NO_SIGNAL }
  // The normalized numbers of the parts that the sentences are about; undefined for all parts.
  const parts = rows && new Set(rows.map(({ part_no }) => keyOf(part_no)))
  // `gone`: goods that were pulled or sent from this place, and may still lie there. `coming`: goods on their way to it, which may be there already.
  const { gone, coming } = answer.data as unknown as Record<'gone' | 'coming', Goods>
  const [goneWords, comingWords] = [gone, coming].map(goods =>
    goodsInWords(goods.filter(({ part_no }) => !parts || parts.has(keyOf(part_no)))),
  )
  return [
    goneWords ? `Already pulled or sent: ${goneWords}. Don't count it, even if it is still here.` : '',
    comingWords
      ? `Not received yet: ${comingWords}. If it is already here, receive it first, or it will be counted twice.`
      : '',
  ].filter(Boolean)
}
