// `npm run soak`: plays random days for ten minutes, or for as many as are named (`npm run soak -- 60`). A failure names its seed, and
// `npm run soak -- 0 4711` plays that day again.
import { spawnSync } from 'node:child_process'
import { join } from 'node:path'
import { startPostgres } from '../postgres.ts'

const root = join(import.meta.dirname, '../..')
const [minutes = '10', seed = ''] = process.argv.slice(2)
// The embedded engine does one thing after the other: acts only meet on a server.
const postgres = process.env.DATABASE_URL ? null : await startPostgres()
if (!postgres && !process.env.DATABASE_URL)
  console.log('There is no Postgres server here and none could be installed, so acts that should meet will queue.')
const { status } = spawnSync(
  join(root, 'node_modules/.bin/vitest'),
  // All at once: one after the other they would take as many times as long.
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
    '12',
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
