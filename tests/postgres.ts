// A Postgres server of the tests' own, in a folder that goes away with them.
import { execFileSync } from 'node:child_process'
import { existsSync, mkdtempSync, readdirSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { install } from './install.ts'
import { freePort } from './port.ts'

const isRoot = process.getuid?.() === 0

function binaries(): string | undefined {
  const home = '/usr/lib/postgresql'
  const versions = existsSync(home) ? readdirSync(home).sort((a, b) => Number(b) - Number(a)) : []
  return versions.map(version => join(home, version, 'bin')).find(bin => existsSync(join(bin, 'initdb')))
}

/** Installs Postgres where it is missing and can be installed. */
export const readyPostgres = () => !!binaries() || install('postgresql')

/** Answers the server's address and how to stop it; null where there is no Postgres and none can be installed. */
export async function startPostgres(): Promise<{ url: string; stop: () => void } | null> {
  readyPostgres()
  const bin = binaries()
  if (!bin) return null
  const folder = mkdtempSync(join(tmpdir(), 'fieldhand-postgres-'))
  const data = join(folder, 'data')
  // Postgres refuses to run as root.
  const run = (program: string, ...args: string[]) => {
    const [file, rest] = isRoot
      ? ['runuser', ['-u', 'postgres', '--', join(bin, program), ...args]]
      : [join(bin, program), args]
    execFileSync(file, rest, { stdio: ['ignore', 'ignore', 'inherit'], cwd: folder })
  }
  if (isRoot) execFileSync('chown', ['postgres', folder])
  const port = await freePort()
  run('initdb', '-D', data, '-U', 'postgres', '-A', 'trust', '-E', 'UTF8', '--locale', 'C.UTF-8')
  run(
    'pg_ctl',
    '-D',
    data,
    '-w',
    '-l',
    join(folder, 'log'),
    '-o',
    `-p ${port} -k ${folder} -c listen_addresses=127.0.0.1 -c fsync=off -c max_connections=300`,
    'start',
  )
  return {
    url: `postgres://postgres@127.0.0.1:${port}/postgres`,
    stop() {
      run('pg_ctl', '-D', data, '-m', 'immediate', 'stop')
      rmSync(folder, { recursive: true, force: true })
    },
  }
}
