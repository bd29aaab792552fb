import { afterAll, beforeAll } from 'vitest'
import { playMachines } from '../soak/machines.ts'
import { plays } from '../soak/rounds.ts'
import { testBackend, type TestBackend } from './kit.ts'

let backend: TestBackend
beforeAll(async () => {
  backend = await testBackend()
})
afterAll(() => backend?.stop())

plays('each machine is in one place, and signed paper lists what was signed for', {
  first: 1,
  count: 2,
  play: seed => playMachines(backend, seed, 30),
})
