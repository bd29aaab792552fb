import { afterAll, beforeAll } from 'vitest'
import { playGoods } from '../soak/goods.ts'
import { isSoak, plays } from '../soak/rounds.ts'
import { testBackend, type TestBackend } from './kit.ts'

let backend: TestBackend
beforeAll(async () => {
  backend = await testBackend()
})
afterAll(() => backend?.stop())

plays('the books hold what lies on the shelves, whatever was counted in between', {
  // With these seeds, one distributor has no warehouse, and the others have one.
  first: 4,
  count: 2,
  play: seed => playGoods(backend, seed, isSoak ? 120 : 60),
})
