import { afterAll, beforeAll } from 'vitest'
import { isSoak, plays } from '../soak/rounds.ts'
import { playSheets } from '../soak/sheets.ts'
import { testBackend, type TestBackend } from './kit.ts'

let backend: TestBackend
beforeAll(async () => {
  backend = await testBackend()
})
afterAll(() => backend?.stop())

plays('every dollar stands on one sheet, and what was turned in says the same for good', {
  first: 1,
  count: 3,
  play: seed => playSheets(backend, seed, isSoak ? 80 : 30),
})
