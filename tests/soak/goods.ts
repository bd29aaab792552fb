// Two vans and a warehouse at random, by the requests that pages send: answers get lost, paper is sent late, and people count in between. The play
// knows what really lies on each shelf, and the books have to say the same of every part that nothing pending moves.
import type { TestBackend } from '../backend/kit.ts'
import { wrongStock } from '../backend/make.ts'
import { bringAll } from './goods/arrivals.ts'
import { compare, count } from './goods/count.ts'
import { deliver } from './goods/deliveries.ts'
import { askForLoad, findLoads } from './goods/loads.ts'
import { begin, goOn, parts, someGoods, take, unitsAt, type Play } from './goods/play.ts'
import { sell } from './goods/sales.ts'
import { aPlay } from './goods/set-up.ts'
import { orderSpecially, turnDown } from './goods/special-orders.ts'
import { orderStock, receive } from './goods/supply.ts'
import { transfer } from './goods/transfers.ts'

/** What may happen at any time. One of these is drawn, so what is listed twice happens more often. */
const acts: ((play: Play) => Promise<unknown>)[] = [
  async play => play.log.push(`counted: ${await count(play, play.oneOf(play.places))}`),
  async play => play.log.push(`counted: ${await count(play, play.oneOf(play.places))}`),
  async play =>
    play.log.push(
      `received: ${await receive(
        play,
        someGoods(play, () => 20),
      )}`,
    ),
  async play => play.log.push(`ordered and received: ${await orderStock(play)}`),
  async play => begin(play, 'a special order', await orderSpecially(play)),
  async play => begin(play, 'turned down', await turnDown(play)),
  async play => play.log.push(`handed over: ${await handOver(play)}`),
  async play => play.log.push(`a load: ${await someLoad(play)}`),
  async play => begin(play, 'a transfer', await transfer(play)),
  async play => begin(play, 'a sale', await sell(play)),
  async play => begin(play, 'a test', await sell(play, { isTest: true })),
  async play => begin(play, 'a delivery', await deliver(play)),
  async play => breakOne(play),
]

/** Answers how many acts there were; throws with all of them where the books say otherwise than the shelf. */
export async function playGoods(backend: TestBackend, seed: number, steps: number): Promise<number> {
  const play = await aPlay(backend, seed)
  const { log, pending } = play
  try {
    await receive(
      play,
      someGoods(play, () => 20),
    )
    for (let i = 0; i < steps; i++) {
      if (pending.length && play.chance(0.45)) await goOn(play, play.oneOf(pending))
      else await play.oneOf(acts)(play)
      await findLoads(play)
      await compare(play)
    }
    while (pending.length) await goOn(play, pending[0]!)
    await bringAll(play)
    await compare(play)
    const wrong = await wrongStock(backend)
    if (wrong.length) throw new Error(`What is kept differs from the movements: ${JSON.stringify(wrong)}`)
  } catch (error) {
    throw new Error([`Goods ${seed}:`, ...log, String(error)].join('\n  '), { cause: error })
  }
  return log.length
}

/** A rep asks for goods that lie in the warehouse. */
function someLoad(play: Play): Promise<string> {
  const van = play.oneOf(play.vans)
  return askForLoad(
    play,
    van,
    someGoods(play, part => Math.min(9, unitsAt(play.warehouse, part))),
  )
}

/** A store gets another rep, or drivers bring its goods from now on, or no longer. */
async function handOver(play: Play): Promise<string> {
  const { admin, settings, stores, vans } = play
  const store = play.oneOf(stores)
  if (play.chance(0.5)) {
    store.isMarked = !store.isMarked
    store.isDriven = store.isMarked && settings.hasDrivers
    const values = { is_delivery: store.isMarked }
    await admin.client.from('rn_account_settings').update(values).eq('account_id', store.id).throwOnError()
  } else {
    store.van = vans.find(van => van !== store.van)!
    const values = { territory_id: store.van.territory_id }
    await admin.client.from('accounts').update(values).eq('id', store.id).throwOnError()
  }
  return `${stores.indexOf(store)} ${store.isDriven ? 'by drivers' : 'by its rep'} of ${store.van.name}`
}

/** One of a part breaks. The books hear of it when somebody counts. */
function breakOne(play: Play): void {
  const place = play.oneOf(play.places)
  const part = play.oneOf(parts)
  if (!unitsAt(place, part)) return
  take(place, { [part]: 1 })
  place.uncounted.add(part)
  play.log.push(`broken: ${part} at ${place.name}`)
}
