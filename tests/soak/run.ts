// `npm run soak`: plays random days for ten minutes, or for as many as are named (`npm run soak -- 60`).
import { spawnSync } from 'node:child_process'
import { join } from 'node:path'

const root = join(import.meta.dirname, '../..')
const { status } = spawnSync(join(root, 'node_modules/.bin/vitest'), ['run', '--project', 'pages', 'tests/pages/soak.test.ts'], {
  cwd: root, stdio: 'inherit', env: { ...process.env, SOAK_MINUTES: process.argv[2] ?? '10' },
})
process.exitCode = status ?? 1
