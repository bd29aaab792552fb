// `npm start`: builds the application when it changed, brings the backend up and serves both.
import './node.ts'
import { accessSync, constants, existsSync, readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { demonstrationLogins, fillDemonstration } from './demo.ts'
import { stopForDamaged } from './embedded.ts'
import { isOutage, openEngine, openServer, type Engine } from './engine.ts'
import { serveFiles } from './files.ts'
import { administrators, passwordLinkFor, type Founder } from './founder.ts'
import { addressOf } from './http.ts'
import { keysIn } from './keys.ts'
import { lockFolder } from './lock.ts'
import { migrate } from './migrate.ts'
import { startBackend } from './server.ts'
import { checkPorts, readSettings, stopWith } from './settings.ts'
import { fingerprintFile, sourcesFingerprint } from './sources.ts'

/** The folder of the whole project. */
const root = join(import.meta.dirname, '..')
/** The folder into which the application is built. */
const dist = join(root, 'dist')

/** Whether this user may build: that deletes the last build, which another user may have made. */
function canBuild(): boolean {
  const inside = existsSync(dist) ? readdirSync(dist, { recursive: true, withFileTypes: true }) : []
  const folders = inside.filter(one => one.isDirectory()).map(({ parentPath, name }) => join(parentPath, name))
  try {
    for (const folder of [existsSync(dist) ? dist : root, ...folders]) accessSync(folder, constants.W_OK)
    return true
  } catch {
    return false
  }
}

async function buildIfChanged(): Promise<void> {
  /** The file that says from which sources the last build was made. */
  const made = join(dist, fingerprintFile)
  if (existsSync(made) && readFileSync(made, 'utf8') === sourcesFingerprint()) return
  if (!canBuild())
    stopWith(
      `This version has not been built yet, and this user may not write to ${dist}. ` +
        `Run "npm run build" once as the user whom ${root} belongs to.`,
    )
  const [{ build: bundle }, { default: config }] = await Promise.all([import('vite'), import('../vite.config.ts')])
  // The config is passed in: to find it by itself, the bundler would first write it to `node_modules`, which may belong to another user.
  await bundle({ ...config, configFile: false })
}

/**
 * Lines for the console that tell how to get in: for the administrator whom the settings name, or while nobody can sign in yet. `backend` and `app`
 * are addresses.
 */
async function firstSteps(
  pool: Engine['pool'],
  founder: Founder | null,
  backend: string,
  app: string,
): Promise<string[]> {
  const link = founder && (await passwordLinkFor(pool, founder, backend, app))
  if (link) return [`Open this link within an hour to choose the password of ${founder.email}:`, `  ${link}`]
  if (founder) {
    const admins = (await administrators(pool, founder.distributor)).join(' or ')
    return [
      `${founder.email} is no login of ${founder.distributor} yet. Who adds it there: ${admins}.`,
      'Where nobody signs in with such an address any more, start with it in ADMIN_EMAIL once more: the link lets you in.',
    ]
  }
  const { rowCount } = await pool.query('select from auth.users where encrypted_password is not null limit 1')
  return rowCount
    ? []
    : ['Nobody can sign in yet. Name the first administrator in ADMIN_EMAIL and the distributor in DISTRIBUTOR.']
}

/** Starts everything. Answers a function that ends it again. */
async function start(): Promise<() => Promise<void>> {
  const settings = readSettings()
  return bringUp(settings).catch((error: Error & { code?: string }) => {
    // Damage to the database may show only when it is read, and a full disk only when something is written. Both end the start with a sentence.
    const { code = '', message } = error
    const isEmbedded = !settings.databaseUrl
    if (code === 'ENOSPC' || (isEmbedded && /No space left/.test(message)))
      stopForDamaged(settings.data, 'there is no room left')
    if (isEmbedded && /^(58|XX)/.test(code)) stopForDamaged(settings.data, message)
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
  if (!lockFolder(data))
    stopWith(`Fieldhand is already running on ${data}. Stop it first, or name another folder in DATA_DIR.`)
  await checkPorts(host, [port, backendPort])
  const keyFile = join(data, 'keys.json')
  /** The keys that an earlier start has made; null at the first start. */
  const existingKeys = existsSync(keyFile) ? keysIn(keyFile) : null
  /** The database that is being opened, while the application is built. */
  const opened = databaseUrl
    ? openServer(databaseUrl)
    : openEngine({ dataDir: join(data, 'db'), hadDatabase: !!existingKeys })
  const [engine] = await Promise.all([opened, buildIfChanged()])
  // Missing keys are made only now that the database has been opened. So if a folder has keys, it has had a database, too.
  const keys = existingKeys ?? keysIn(keyFile)
  const { fresh, ran } = await migrate(engine.pool)
  if (ran.length)
    console.log(fresh ? 'The database was made.' : `The database was brought up to date: ${ran.join(', ')}`)
  const passwordFile = join(data, 'demonstration-password')
  if (demonstration) await fillDemonstration(engine.pool, passwordFile)

  /** The address at which browsers find the application. */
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
  /** What the pages are told of the backend. */
  const settings = { url: backendUrl, key: keys.publishable }
  const files = await serveFiles({ dir: dist, settings, backend: backend.serve, host, port })
  const logins = await demonstrationLogins(engine.pool, passwordFile)
  if (logins.length) logins.unshift('Sign in as')
  const steps = await firstSteps(engine.pool, founder, backend.url, app)
  console.log(['', `Fieldhand is at ${app}`, ...logins, ...steps, ''].join('\n'))
  return async () => {
    await Promise.all([files.close(), backend.close()])
    await engine.close()
  }
}

// The terminal may be closed, or the disk full: a line that can't be written is no reason to end.
for (const stream of [process.stdout, process.stderr]) stream.on('error', () => {})

/** Ends everything that was started. */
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
// A signal to npm ends only its shell, which doesn't pass it on. So this process watches whether its parent is still there.
const { ppid } = process
if (process.env.npm_lifecycle_event === 'start') setInterval(() => process.ppid !== ppid && void stop(), 200).unref()
