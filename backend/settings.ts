// An installation's settings, from environment variables. Whatever is wrong with one ends the start with a plain sentence.
import { spawnSync } from 'node:child_process'
import { accessSync, constants, existsSync, mkdirSync, readdirSync, realpathSync, statSync } from 'node:fs'
import { BlockList, createServer, isIP } from 'node:net'
import { basename, join, resolve } from 'node:path'
import { readEmail } from './auth/users.ts'
import type { Founder } from './founder.ts'

/** Ends the start with a sentence for people. The mark `said` has the sentence printed without a stack trace. */
export const stopWith = (sentence: string): never => {
  throw Object.assign(new Error(sentence), { said: true })
}

const { env } = process

function portIn(name: string, otherwise: number): number {
  const port = Number(env[name] || otherwise)
  return Number.isInteger(port) && port > 0 && port < 2 ** 16
    ? port
    : stopWith(`${name} takes a port from 1 to 65535, not "${env[name]}".`)
}

function addressIn(name: string): string | undefined {
  const address = env[name] || undefined
  if (!address || (/^https?:\/\//.test(address) && URL.canParse(address))) return address
  return stopWith(`${name} takes an address like https://field.example.com/, not "${address}".`)
}

function yesIn(name: string, otherwise: boolean): boolean {
  const said = env[name]?.trim().toLowerCase()
  if (!said) return otherwise
  if (/^(yes|true|on|1)$/.test(said)) return true
  return /^(no|false|off|0)$/.test(said) ? false : stopWith(`${name} takes yes or no, not "${env[name]}".`)
}

/** The real path of the data folder, which is made if it is missing. */
function folderIn(name: string, otherwise: string): string {
  const folder = resolve(env[name] || otherwise)
  try {
    mkdirSync(folder, { recursive: true, mode: 0o700 })
    accessSync(folder, constants.R_OK | constants.W_OK | constants.X_OK)
  } catch (error) {
    const { message, code } = error as NodeJS.ErrnoException
    if (code === 'EACCES' && existsSync(folder)) {
      checkOwner([folder])
      // After a first start as root, the books are in this folder. Nobody else has a use for it, so it can be given to the user as a whole.
      if (!env[name]) stopForOwner(folder, [folder])
    }
    stopWith(`The data folder ${folder} can't be used (${message.split(',')[0]}). Name another one in ${name}.`)
  }
  checkFiles(folder)
  return realpathSync(folder)
}

/**
 * The first file in `path` that this user may not use; null if there is none. Only the database needs all files that are in its folder (`isWhole`).
 * Mails are never opened again.
 */
function closedIn(path: string, isWhole = basename(path) === 'db'): string | null {
  // The keys and the password may be on a medium that can only be read.
  const use = /json|password/.test(basename(path)) ? constants.R_OK : constants.R_OK | constants.W_OK
  try {
    accessSync(path, use)
    for (const name of isWhole && statSync(path).isDirectory() ? readdirSync(path) : []) {
      // If the database is on a disk of its own, this folder is the system's.
      const closed = name === 'lost+found' ? null : closedIn(join(path, name), true)
      if (closed) return closed
    }
    return null
  } catch (error) {
    const { code, path: file } = error as NodeJS.ErrnoException
    return code === 'EACCES' ? file! : null
  }
}

/** The name of the user with the number `id`; the number if there is no name for it, as in some containers. */
const userName = (id: number) => spawnSync('id', ['-nu', `${id}`], { encoding: 'utf8' }).stdout?.trim() || `${id}`

/**
 * Ends the start if this user may not use all files of Fieldhand in the data folder. After a start as root, for instance, some of them belong to root,
 * and the database would seem to be damaged.
 */
function checkFiles(data: string): void {
  // Only these are Fieldhand's. Other files may lie beside them, such as `lost+found` if the folder is a disk of its own. With a Postgres server, `db` may
  // be the server's own folder.
  const names = ['lock', 'keys.json', 'demonstration-password', 'mail', ...(env.DATABASE_URL ? [] : ['db'])]
  const own = names.map(name => join(data, name))
  const closed = own.filter(path => closedIn(path))
  if (!closed.length) return
  checkOwner(closed)
  stopForOwner(closedIn(closed[0]!)!, closed)
}

/**
 * Ends the start if one of these closed paths belongs to another user. That user's server may be running on it, so nobody is told to take it away.
 * What belongs to root was left behind by a start as root.
 */
function checkOwner(paths: string[]): void {
  const user = process.getuid!()
  for (const path of paths) {
    // A link may lead into a closed folder. Then nobody can tell whose the file is.
    const owner = existsSync(path) ? statSync(path).uid : user
    if (owner && owner !== user)
      stopWith(
        `Fieldhand was started as ${userName(user)}, but ${path} belongs to ${userName(owner)}. ` +
          `Start it as ${userName(owner)}, or name another folder in DATA_DIR. ` +
          `If these files were copied from another machine, give them to ${userName(user)}.`,
      )
  }
}

/** Ends the start because this user may not use `file`, with a command that gives the user everything in `paths`. */
function stopForOwner(file: string, paths: string[]): never {
  const user = userName(process.getuid!())
  const quoted = (text: string) => `'${text.replaceAll("'", `'\\''`)}'`
  const all = paths.map(quoted).join(' ')
  return stopWith(
    `Fieldhand was started as ${user}, who may not use ${file}. To give ${user} the files, run:\n` +
      `  sudo chown -RH ${quoted(user)} ${all} && sudo chmod -R u+rwX ${all}`,
  )
}

/**
 * The first administrator and the distributor that they set up; null if neither is named. `address`, `name`: the variables that have the
 * administrator's mail address and the distributor's name.
 */
function founderIn(address: string, name: string): Founder | null {
  const distributor = env[name]?.trim()
  if (!env[address] && !distributor) return null
  const email =
    readEmail(env[address]) ??
    stopWith(`${address} takes the administrator's e-mail address, not "${env[address] ?? ''}".`)
  return { email, distributor: distributor || stopWith(`${address} needs ${name} beside it: the distributor's name.`) }
}

/** Reads a setting that lists network addresses, such as `10.0.0.7, 172.16.0.0/12`. */
function networksIn(name: string): BlockList {
  const list = new BlockList()
  for (const entry of env[name]?.split(',') ?? []) {
    const [address, bits] = entry.trim().split('/') as [string, string?]
    const kind = isIP(address) === 6 ? 'ipv6' : 'ipv4'
    try {
      list.addSubnet(address, bits === undefined ? (kind === 'ipv6' ? 128 : 32) : Number(bits), kind)
    } catch {
      stopWith(`${name} takes addresses like 10.0.0.7 or 172.16.0.0/12, not "${entry.trim()}".`)
    }
  }
  return list
}

/** All settings. `data`: the data folder. `founder`: the first administrator; null if none is named. */
export const readSettings = () => ({
  host: env.HOST || '127.0.0.1',
  port: portIn('PORT', 4170),
  backendPort: portIn('BACKEND_PORT', 4171),
  databaseUrl: env.DATABASE_URL || undefined,
  appUrl: addressIn('APP_URL'),
  backendUrl: addressIn('BACKEND_URL'),
  trustedProxies: networksIn('TRUSTED_PROXY'),
  founder: founderIn('ADMIN_EMAIL', 'DISTRIBUTOR'),
  demonstration: yesIn('DEMONSTRATION', true) && !env.ADMIN_EMAIL,
  data: folderIn('DATA_DIR', join(import.meta.dirname, '../data')),
})

/**
 * Checks that the ports are free, before the application is built and the database opened. All are held at once, so that one port named twice is
 * noticed, too.
 */
export async function checkPorts(host: string, ports: number[]): Promise<void> {
  /** Functions that free the ports again. */
  const releases = await Promise.all(
    ports.map(port =>
      new Promise<() => void>((done, failed) => {
        const server = createServer()
          .once('error', failed)
          .listen(port, host, () => done(() => server.close()))
      }).catch((error: NodeJS.ErrnoException) => {
        if (error.code === 'EADDRINUSE')
          return stopWith(`Port ${port} is taken. Stop what runs there, or name other ports in PORT and BACKEND_PORT.`)
        if (error.code === 'EACCES')
          return stopWith(`Port ${port} is not open to this user. Name others in PORT and BACKEND_PORT.`)
        return stopWith(`HOST names no address of this machine: "${host}".`)
      }),
    ),
  )
  for (const release of releases) release()
}
