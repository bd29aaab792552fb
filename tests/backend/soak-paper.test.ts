import { afterAll, beforeAll } from 'vitest'
import { playPaper } from '../soak/paper.ts'
import { isSoak, plays } from '../soak/rounds.ts'
import { testBackend, type TestBackend } from './kit.ts'

let backend: TestBackend
beforeAll(async () => {
  backend = await testBackend()
})
afterAll(() => backend?.stop())

plays('paper bills once what its call orders, whoever sends what, and however late', {
  // With these seeds, one distributor has no warehouse, and the others have one.
  first: 4,
  count: 4,
  play: seed => playPaper(backend, seed, isSoak ? 60 : 30),
})
