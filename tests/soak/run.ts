// `npm run soak` runs all random plays for ten minutes, and `npm run soak -- 60` for an hour. A failure names its seed: `npm run soak -- 0 4711`
// plays that one again.
import { spawnSync } from 'node:child_process'
import { join } from 'node:path'
import { startPostgres } from '../postgres.ts'

const root = join(import.meta.dirname, '../..')
const [minutes = '10', seed = ''] = process.argv.slice(2)
// The embedded database does one thing after the other. Only on a server do acts of the same moment meet.
const postgres = process.env.DATABASE_URL ? null : await startPostgres()
if (!postgres && !process.env.DATABASE_URL)
  console.log('There is no Postgres server here and none could be installed, so acts that should meet will queue.')
const { status } = spawnSync(
  join(root, 'node_modules/.bin/vitest'),
  // All test files run at once, however many there are, because each plays for the whole time.
  [
    'run',
    '--project',
    'pages',
    '--project',
    'backend',
    '--project',
    'rules',
    '--bail',
    '1',
    '--maxWorkers',
    '99',
    '/soak',
  ],
  {
    cwd: root,
    stdio: 'inherit',
    env: { ...process.env, SOAK_MINUTES: minutes, SOAK_SEED: seed, SOAK_POSTGRES: postgres?.url },
  },
)
postgres?.stop()
process.exitCode = status ?? 1
