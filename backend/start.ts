// `npm start`: builds the application when it changed, brings the backend up and serves both.
import { createHash } from 'node:crypto'
import { existsSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { demonstrationLogins, fillDemonstration } from './demo.ts'
import { damaged } from './embedded.ts'
import { isOutage, openEngine, type Engine } from './engine.ts'
import { serveFiles } from './files.ts'
import { welcome, type Founder } from './founder.ts'
import { addressOf } from './http.ts'
import { keysIn } from './keys.ts'
import { takeFolder } from './lock.ts'
import { migrate } from './migrate.ts'
import { startBackend } from './server.ts'
import { checkPorts, readSettings, stopWith } from './settings.ts'

const root = join(import.meta.dirname, '..')
const dist = join(root, 'dist')

/** Stands for all that a build is made from: a younger file may be another version's, and an older one as well. */
function sources(): string {
  const mark = createHash('sha256')
  const add = (path: string) => {
    mark.update(`${path}\n`)
    if (statSync(path).isDirectory()) for (const name of readdirSync(path).sort()) add(join(path, name))
    else mark.update(readFileSync(path))
  }
  for (const name of ['public', 'vite.config.ts', 'package-lock.json']) add(join(root, name))
  return mark.digest('hex')
}

async function build(): Promise<void> {
  // A file that nobody is served.
  const made = join(dist, '.sources')
  const now = sources()
  if (existsSync(made) && readFileSync(made, 'utf8') === now) return
  const { build: bundle } = await import('vite')
  await bundle({ root })
  writeFileSync(made, now)
}

async function openDatabase(url: string | undefined, dataDir: string, known: boolean): Promise<Engine> {
  const engine = await openEngine({ url, dataDir, known })
  const refused = (error: Error) => stopWith(`The Postgres server in DATABASE_URL can't be used: ${error.message}.`)
  if (url) await engine.pool.query('select').catch(refused)
  return engine
}

/** How somebody gets in where nobody can sign in yet. */
async function firstSteps(
  pool: Engine['pool'],
  founder: Founder | null,
  backend: string,
  app: string,
): Promise<string[]> {
  const link = founder && (await welcome(pool, founder, backend, app))
  if (link) return [`Open this link within an hour to choose the password of ${founder.email}:`, `  ${link}`]
  if (founder) return [`${founder.email} is no login of ${founder.distributor}. Whoever can sign in there adds it.`]
  const { rowCount } = await pool.query('select from auth.users where encrypted_password is not null limit 1')
  return rowCount
    ? []
    : ['Nobody can sign in yet. Name the first administrator in ADMIN_EMAIL and the distributor in DISTRIBUTOR.']
}

async function start(): Promise<() => Promise<void>> {
  const settings = readSettings()
  return bringUp(settings).catch((error: Error & { code?: string }) => {
    // Some damage shows only when the database is read, and a full disk when something is written.
    const { code = '', message } = error
    const isOurs = !settings.databaseUrl
    if (code === 'ENOSPC' || (isOurs && /No space left/.test(message))) damaged(settings.data, 'there is no room left')
    if (isOurs && /^(58|XX)/.test(code)) damaged(settings.data, message)
    if (isOutage(error)) stopWith(message)
    throw error
  })
}

async function bringUp({
  host,
  port,
  backendPort,
  databaseUrl,
  appUrl,
  backendUrl,
  trustedProxies,
  founder,
  demonstration,
  data,
}: ReturnType<typeof readSettings>): Promise<() => Promise<void>> {
  if (!takeFolder(data))
    stopWith(`Fieldhand is already running on ${data}. Stop it first, or name another folder in DATA_DIR.`)
  await checkPorts(host, [port, backendPort])
  const keyFile = join(data, 'keys.json')
  const known = existsSync(keyFile) ? keysIn(keyFile) : null
  const [engine] = await Promise.all([openDatabase(databaseUrl, join(data, 'db'), !!known), build()])
  // Made after the database: where keys are, one was.
  const keys = known ?? keysIn(keyFile)
  const { fresh, ran } = await migrate(engine.pool)
  if (ran.length)
    console.log(fresh ? 'The database was made.' : `The database was brought up to date: ${ran.join(', ')}`)
  const password = join(data, 'demonstration-password')
  if (demonstration) await fillDemonstration(engine.pool, password)

  const app = appUrl ?? `${addressOf(host, port).replace('127.0.0.1', 'localhost')}/`
  const backend = await startBackend({
    engine,
    keys,
    host,
    port: backendPort,
    publicUrl: backendUrl ?? new URL(app).origin,
    mailDir: join(data, 'mail'),
    returnTo: [app],
    trustedProxies,
  })
  const settings = { url: backendUrl, key: keys.publishable }
  const files = await serveFiles({ dir: dist, settings, backend: backend.serve, host, port })
  const logins = await demonstrationLogins(engine.pool, password)
  if (logins.length) logins.unshift('Sign in as')
  const steps = await firstSteps(engine.pool, founder, backend.url, app)
  console.log(['', `Fieldhand is at ${app}`, ...logins, ...steps, ''].join('\n'))
  return async () => {
    await Promise.all([files.close(), backend.close()])
    await engine.close()
  }
}

// Whoever started this may have left, and a disk may be full: a line that nobody can read is no reason to end.
for (const stream of [process.stdout, process.stderr]) stream.on('error', () => {})

const close = await start().catch((error: Error) => {
  console.error('said' in error ? error.message : error)
  process.exit(1)
})

let stopping = false
async function stop(): Promise<void> {
  if (stopping) return
  stopping = true
  await close()
  process.exit(0)
}
process.on('SIGINT', () => void stop())
process.on('SIGTERM', () => void stop())
// A signal to npm ends its shell, which tells nobody.
const { ppid } = process
if (process.env.npm_lifecycle_event === 'start') setInterval(() => process.ppid !== ppid && void stop(), 200).unref()
