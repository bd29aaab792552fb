import { afterAll, beforeAll, vi } from 'vitest'
import { playClaims } from '../soak/claims.ts'
import { isSoak, plays } from '../soak/rounds.ts'
import { testBackend, type TestBackend } from './kit.ts'

// The rounds use the check-in page's own sums, but there is no page here.
vi.hoisted(() => {
  vi.stubGlobal('location', new URL('http://localhost/'))
  vi.stubGlobal('addEventListener', () => {})
})
vi.mock('../../public/page/client.ts', () => ({ client: null }))

let backend: TestBackend
beforeAll(async () => {
  backend = await testBackend()
})
afterAll(() => {
  vi.unstubAllGlobals()
  return backend?.stop()
})

plays('every dollar that a rep is owed stands on one turned-in sheet', {
  first: 1,
  count: 4,
  play: seed => playClaims(backend, seed, isSoak ? 40 : 16),
})
