import { afterAll, beforeAll, expect, test } from 'vitest'
import { playGoods } from '../soak/goods.ts'
import { testBackend, type TestBackend } from './kit.ts'

let backend: TestBackend
beforeAll(async () => {
  backend = await testBackend()
})
afterAll(() => backend?.stop())

/** Every run plays the same few weeks; `npm run soak` plays others, for as long as it is told. */
const minutes = Number(process.env.SOAK_MINUTES ?? 0)
const named = Number(process.env.SOAK_SEED ?? 0)

test(
  'the books hold what lies on the shelves, whatever was counted in between',
  async () => {
    const end = Date.now() + minutes * 60_000
    const first = named || (minutes ? Date.now() % 1_000_000 : 1)
    let acts = 0
    for (let seed = first; minutes ? Date.now() < end : seed < first + (named ? 1 : 2); seed++)
      acts += await playGoods(backend, seed, minutes || named ? 120 : 60)
    if (minutes) console.log(`Goods: ${acts} acts, and the books hold what lies on the shelves.`)
    expect(acts).toBeGreaterThan(0)
  },
  (minutes + 10) * 60_000,
)
