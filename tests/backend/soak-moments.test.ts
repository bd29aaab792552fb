import { afterAll, beforeAll } from 'vitest'
import { openEngine } from '../../backend/engine.ts'
import { migrate } from '../../backend/migrate.ts'
import { playMoments } from '../soak/moments.ts'
import { isNamed, isSoak, plays } from '../soak/rounds.ts'
import { testBackend, type TestBackend } from './kit.ts'

const url = process.env.SOAK_POSTGRES
const meets = !!(url || process.env.DATABASE_URL)

let backend: TestBackend
beforeAll(async () => {
  if (!url) backend = await testBackend()
  else {
    const engine = await openEngine({ url })
    await migrate(engine.pool)
    backend = await testBackend({ engine })
  }
})
afterAll(() => backend?.stop())

// Two acts in the same moment seldom get in each other's way. So a round that is played again by its seed (`isNamed`) gets more turns.
plays('of two acts in the same moment one comes after the other', {
  first: 0,
  count: meets ? 9 : 4,
  atOnce: 2,
  play: seed => playMoments(backend, seed, isNamed ? 100 : isSoak ? 10 : meets ? 3 : 1),
})
