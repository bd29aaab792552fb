import { afterAll, beforeAll } from 'vitest'
import { playPurchases } from '../soak/purchases.ts'
import { isSoak, plays } from '../soak/rounds.ts'
import { testBackend, type TestBackend } from './kit.ts'

let backend: TestBackend
beforeAll(async () => {
  backend = await testBackend()
})
afterAll(() => backend?.stop())

plays('a warehouse that buys what is suggested never runs empty, nor over', {
  first: 1,
  count: 1,
  play: seed => playPurchases(backend, seed, isSoak ? 52 : 8),
})
