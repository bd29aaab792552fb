// `npm run soak`: plays random days for ten minutes, or for as many as are named (`npm run soak -- 60`). A failure names its seed, and
// `npm run soak -- 0 4711` plays that day again.
import { spawnSync } from 'node:child_process'
import { join } from 'node:path'

const root = join(import.meta.dirname, '../..')
const [minutes = '10', seed = ''] = process.argv.slice(2)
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
    '8',
    '/soak',
  ],
  {
    cwd: root,
    stdio: 'inherit',
    env: { ...process.env, SOAK_MINUTES: minutes, SOAK_SEED: seed },
  },
)
process.exitCode = status ?? 1
