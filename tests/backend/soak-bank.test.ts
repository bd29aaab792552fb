import { afterAll, beforeAll } from 'vitest'
import { playBank } from '../soak/bank.ts'
import { plays } from '../soak/rounds.ts'
import { testBackend, type TestBackend } from './kit.ts'

let backend: TestBackend
beforeAll(async () => {
  backend = await testBackend()
})
afterAll(() => backend?.stop())

plays('whoever pastes a list less what they were told of it pays everybody once', {
  first: 5,
  count: 3,
  play: seed => playBank(backend, seed, 60),
})

plays('two who paste the same lists, each less what they were told of both, pay everybody once', {
  first: 1,
  count: 3,
  play: seed => playBank(backend, seed, 60, true),
})
