// `npm start`: builds the application when it changed, brings the backend up and serves both.
import { existsSync, readdirSync, statSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { demonstrationLogins, fillDemonstration } from './demo.ts'
import { openEngine } from './engine.ts'
import { serveFiles } from './files.ts'
import { keysIn } from './keys.ts'
import { takeFolder } from './lock.ts'
import { migrate } from './migrate.ts'
import { startBackend } from './server.ts'

const root = join(import.meta.dirname, '..')
const { HOST: host = '127.0.0.1', PORT = '4170', BACKEND_PORT = '4171', DATA_DIR = join(root, 'data'), DATABASE_URL: url, APP_URL: appUrl, DEMONSTRATION } = process.env
const dist = join(root, 'dist')

const newest = (path: string): number => (statSync(path).isDirectory()
  ? Math.max(0, ...readdirSync(path).map(name => newest(join(path, name))))
  : statSync(path).mtimeMs)

async function build(): Promise<void> {
  const made = join(dist, 'app.js')
  const sources = ['public', 'vite.config.ts', 'package-lock.json'].map(name => newest(join(root, name)))
  if (existsSync(made) && statSync(made).mtimeMs > Math.max(...sources)) return
  const { build: bundle } = await import('vite')
  await bundle({ root })
}

const data = resolve(DATA_DIR)
if (!await takeFolder(data)) {
  console.error(`Fieldhand is already running on ${data}. Stop it first, or name another folder in DATA_DIR.`)
  process.exit(1)
}
const keys = keysIn(join(data, 'keys.json'))
const [engine] = await Promise.all([openEngine({ url, dataDir: join(data, 'db') }), build()])
const demonstration = join(data, 'demonstration-password')
const { fresh, ran } = await migrate(engine.pool)
if (ran.length) console.log(fresh ? 'The database was made.' : `The database was brought up to date: ${ran.join(', ')}`)
if (DEMONSTRATION !== 'no') await fillDemonstration(engine.pool, demonstration)

const app = appUrl ?? `http://${host === '127.0.0.1' ? 'localhost' : host}:${PORT}/`
const backend = await startBackend({ engine, keys, host, port: Number(BACKEND_PORT), mailDir: join(data, 'mail'), returnTo: [app] })
const files = await serveFiles({ dir: dist, settings: { url: backend.url, key: keys.publishable }, host, port: Number(PORT) })
const logins = await demonstrationLogins(engine.pool, demonstration)
console.log([`\nFieldhand is at ${app}`, ...(logins.length ? ['Sign in as', ...logins] : []), ''].join('\n'))

let stopping = false
async function stop(): Promise<void> {
  if (stopping) return
  stopping = true
  await Promise.all([files.close(), backend.close()])
  await engine.close()
  process.exit(0)
}
process.on('SIGINT', () => void stop())
process.on('SIGTERM', () => void stop())
