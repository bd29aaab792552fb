// What `npm start` says: who can sign in, or why it can't start.
import { execFileSync, execSync, spawn } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { once } from 'node:events'
import {
  chmodSync,
  chownSync,
  cpSync,
  mkdirSync,
  mkdtempSync,
  realpathSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { createServer, type AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { runInNewContext } from 'node:vm'
import { brotliCompressSync } from 'node:zlib'
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import { hashPassword } from '../../backend/auth/passwords.ts'
import { demonstrationLogins, fillDemonstration } from '../../backend/demo.ts'
import { serveFiles } from '../../backend/files.ts'
import { administrators, passwordLinkFor } from '../../backend/founder.ts'
import { newKeys } from '../../backend/keys.ts'
import { lockFolder } from '../../backend/lock.ts'
import { readSettings } from '../../backend/settings.ts'
import { freePort } from '../port.ts'
import { freshEngine, testBackend } from './kit.ts'

const root = join(import.meta.dirname, '../..')
const folder = realpathSync(mkdtempSync(join(tmpdir(), 'fieldhand-start-')))
const other = createServer()
let taken = ''

beforeAll(async () => {
  await new Promise<void>(ready => other.listen(0, '127.0.0.1', ready))
  taken = String((other.address() as AddressInfo).port)
})
afterAll(() => {
  other.close()
  rmSync(folder, { recursive: true, force: true })
})

/** Starts with these settings and answers how it ended and what it said. */
async function start(settings: Record<string, string>): Promise<{ code: number | null; said: string }> {
  const { PATH, HOME, TMPDIR } = process.env
  const [port, backendPort] = [await freePort(), await freePort()]
  const own = { PORT: `${port}`, BACKEND_PORT: `${backendPort}`, DATA_DIR: mkdtempSync(join(folder, 'data-')) }
  return new Promise(done => {
    const env = { PATH, HOME, TMPDIR, ...own, ...settings }
    const child = spawn(process.execPath, ['--import', 'tsx', 'backend/start.ts'], { cwd: root, env, timeout: 200_000 })
    let said = ''
    child.stdout.on('data', text => {
      said += text
    })
    child.stderr.on('data', text => {
      said += text
    })
    child.on('close', code => done({ code, said }))
  })
}

test('each wrong setting ends the start with one sentence that names it', async () => {
  const file = join(folder, 'file')
  const link = join(folder, 'link')
  const cut = join(folder, 'cut')
  mkdirSync(cut)
  writeFileSync(join(cut, 'keys.json'), '{"publishable": "sb_pub')
  const unmounted = join(folder, 'unmounted')
  mkdirSync(join(unmounted, 'db'), { recursive: true })
  const moved = join(folder, 'moved')
  mkdirSync(join(moved, 'db-moved'), { recursive: true })
  writeFileSync(join(moved, 'db-moved', 'moved-to'), 'db.example/books')
  for (const one of [unmounted, moved]) writeFileSync(join(one, 'keys.json'), JSON.stringify(newKeys()))
  writeFileSync(file, '')
  symlinkSync(folder, link)
  expect(lockFolder(folder)).toBe(true)
  const cases: [Record<string, string>, string][] = [
    [{ PORT: 'abc' }, 'PORT takes a port from 1 to 65535, not "abc".'],
    [
      { PORT: taken, BACKEND_PORT: taken },
      `Port ${taken} is taken. Stop what runs there, or name other ports in PORT and BACKEND_PORT.`,
    ],
    [{ DEMONSTRATION: 'none' }, 'DEMONSTRATION takes yes or no, not "none".'],
    [{ HOST: '192.0.2.1' }, 'HOST names no address of this machine: "192.0.2.1".'],
    [
      { APP_URL: 'field.example.com' },
      'APP_URL takes an address like https://field.example.com/, not "field.example.com".',
    ],
    [
      { ADMIN_EMAIL: 'eva@north..example', DISTRIBUTOR: 'North' },
      'ADMIN_EMAIL takes the administrator\'s e-mail address, not "eva@north..example".',
    ],
    [{ ADMIN_EMAIL: 'eva@north.example' }, "ADMIN_EMAIL needs DISTRIBUTOR beside it: the distributor's name."],
    [
      { TRUSTED_PROXY: '10.0.0.7, 10.0.0.0/40' },
      'TRUSTED_PROXY takes addresses like 10.0.0.7 or 172.16.0.0/12, not "10.0.0.0/40".',
    ],
    [
      { DATA_DIR: cut },
      `The keys in ${cut}/keys.json are damaged. Put the file back from a copy, or delete it: everybody signs in again then.`,
    ],
    [
      { DATA_DIR: moved },
      `The books of ${moved}/db were moved to a Postgres server: db.example/books. Start with the DATABASE_URL that they were moved to.`,
    ],
    [
      { DATA_DIR: unmounted },
      `There is no database in ${unmounted}/db. If the books are on a Postgres server, start with its DATABASE_URL. Else mount their disk, or put the folder back from a copy. To begin anew, name another folder in DATA_DIR.`,
    ],
    [
      { DATA_DIR: file },
      `The data folder ${file} can't be used (EEXIST: file already exists). Name another one in DATA_DIR.`,
    ],
    [
      { DATABASE_URL: 'postgres://eva@127.0.0.1:1/books' },
      "The Postgres server in DATABASE_URL can't be used: connect ECONNREFUSED 127.0.0.1:1. It takes an address like postgres://fieldhand:password@db.example.com/books.",
    ],
    [
      { DATA_DIR: link },
      `Fieldhand is already running on ${folder}. Stop it first, or name another folder in DATA_DIR.`,
    ],
  ]
  const ends = await Promise.all(cases.map(([settings]) => start(settings)))
  expect(ends).toEqual(cases.map(([, sentence]) => ({ code: 1, said: `${sentence}\n` })))
})

test.each(['data', 'database'])('a user who may not use the %s is told what mends it, or whose it is', which => {
  const home = mkdtempSync(join(folder, "eva's "))
  const dir = join(home, 'data')
  const file = join(dir, 'db/PG_VERSION')
  mkdirSync(join(dir, 'db'), { recursive: true })
  writeFileSync(file, '16', { mode: 0 })
  // On a disk of its own, a folder also has this one, which stays the system's.
  for (const disk of [dir, join(dir, 'db')]) mkdirSync(join(disk, 'lost+found'), { mode: 0o500 })
  const nobody = 65534
  if (process.getuid!() === 0) for (const path of [home, dir, join(dir, 'db')]) chownSync(path, nobody, nobody)
  // After a first start as root, the whole folder belongs to root, and nobody has named one.
  if (which === 'data') chmodSync(dir, 0)
  chmodSync(folder, 0o711)
  for (const part of ['backend', 'package.json']) cpSync(join(root, part), join(home, part), { recursive: true })
  // Root may read everything, so the settings are read as another user.
  const reader = (user: string) => `
    import { readSettings } from "${pathToFileURL(join(home, 'backend/settings.ts')).href}"
    if (process.getuid() === 0) process.setuid(${nobody})
    const user = ${user}
    process.getuid = () => user
    try { console.log(readSettings().data) } catch (error) { console.log(error.message) }`
  const read = (user = 'process.getuid()') =>
    execFileSync(process.execPath, ['--import', 'tsx', '--input-type=module', '-e', reader(user)], {
      cwd: root,
      env: { ...process.env, DATA_DIR: which === 'data' ? '' : dir, DATABASE_URL: '' },
      encoding: 'utf8',
    })
  // If somebody else starts Fieldhand, the user whose files these are may have it running, and would lose them by that command.
  expect(read('4242')).toContain(`started as 4242, but ${which === 'data' ? dir : join(dir, 'db')} belongs to `)
  const [sentence, command] = read().split('\n')
  expect(sentence).toContain(`may not use ${which === 'data' ? dir : file}.`)
  execSync(command!.replaceAll('sudo ', ''))
  expect(read()).toBe(`${dir}\n`)
})

test('goes on when nobody reads what it prints', async () => {
  const [port, backendPort] = [await freePort(), await freePort()]
  const { PATH, HOME, TMPDIR } = process.env
  const own = { PORT: `${port}`, BACKEND_PORT: `${backendPort}`, DATA_DIR: mkdtempSync(join(folder, 'data-')) }
  const founder = { ADMIN_EMAIL: 'eva@north.example', DISTRIBUTOR: 'North Supply' }
  const child = spawn(process.execPath, ['--import', 'tsx', 'backend/start.ts'], {
    cwd: root,
    env: { PATH, HOME, TMPDIR, ...own, ...founder },
  })
  onTestFinished(() => void child.kill('SIGKILL'))
  let said = ''
  for await (const text of child.stdout) if ((said += String(text)).includes('Open this link')) break
  child.stdout.destroy()
  child.stderr.destroy()
  const auth = `http://127.0.0.1:${port}/auth/v1`
  const forget = () =>
    fetch(`${auth}/recover`, { method: 'POST', body: JSON.stringify({ email: founder.ADMIN_EMAIL }) })
  // The backend writes a line about each mail, and nobody reads its output any more.
  expect([(await forget()).status, (await forget()).status]).toEqual([200, 200])
  await new Promise(done => setTimeout(done, 500))
  expect([(await fetch(`${auth}/health`)).status, child.exitCode]).toEqual([200, null])
})

test('a Node for which not all is installed is named before anything else', async () => {
  const said = async (node: string) => {
    const versions = `{ value: { ...process.versions, node: '${node}' } }`
    const pretend = `data:text/javascript,${encodeURIComponent(`Object.defineProperty(process, 'versions', ${versions})`)}`
    return (await start({ NODE_OPTIONS: `--import=${pretend}`, PORT: 'none' })).said.split('.')[0]
  }
  const needs = 'Fieldhand needs Node 24 or newer; 20'
  const all = await Promise.all(['20.18.3', '21.7.3', '22.11.0', '20.19.0', '22.12.0', '24.0.0'].map(said))
  expect(all.map(one => one === needs)).toEqual([true, true, true, false, false, false])
})

test('every common no leaves the demonstration out', () => {
  onTestFinished(() => void vi.unstubAllEnvs())
  vi.stubEnv('DATA_DIR', folder)
  const filled = ['', 'yes', 'no', 'No', 'false', '0'].map(said => {
    vi.stubEnv('DEMONSTRATION', said)
    return readSettings().demonstration
  })
  expect(filled).toEqual([true, true, false, false, false, false])
})

test('of several that start at once one has the folder, and a killed one leaves it free', async () => {
  const dir = mkdtempSync(join(folder, 'taken-'))
  const taker = `
    import { lockFolder } from '${pathToFileURL(join(root, 'backend/lock.ts')).href}'
    console.log(lockFolder('${dir}'))
    process.stdin.resume()`
  const takers = await Promise.all(
    Array.from({ length: 4 }, async () => {
      const env = { ...process.env, TMPDIR: mkdtempSync(join(folder, 'temp-')) }
      const child = spawn(process.execPath, ['--import', 'tsx', '--input-type=module', '-e', taker], {
        cwd: root,
        env,
        stdio: ['pipe', 'pipe', 'inherit'],
      })
      const [said] = (await once(child.stdout, 'data')) as [Buffer]
      return { child, has: said.toString().trim() === 'true' }
    }),
  )
  expect(takers.filter(({ has }) => has)).toHaveLength(1)
  expect(lockFolder(dir)).toBe(false)
  await Promise.all(
    takers.map(({ child }) => {
      child.kill('SIGKILL')
      return once(child, 'close')
    }),
  )
  expect(lockFolder(dir)).toBe(true)
})

test('one address answers for files and backend, and its pages ask there', async () => {
  const dir = mkdtempSync(join(folder, 'dist-'))
  writeFileSync(join(dir, 'index.html'), 'The application')
  writeFileSync(join(dir, 'index.html.br'), brotliCompressSync('The application'))
  const backend = await testBackend()
  const { token } = await backend.login({ role: 'admin' })
  const { url, close } = await serveFiles({ dir, settings: { key: 'the key' }, backend: backend.serve })
  const ask = async (path: string) =>
    (await fetch(url + path, { headers: { authorization: `Bearer ${token}` } })).text()
  expect(await ask('')).toBe('The application')
  const packed = async (takes: string) =>
    (await fetch(url, { headers: { 'accept-encoding': takes } })).headers.get('content-encoding')
  expect([await packed('gzip, br'), await packed('gzip')]).toEqual(['br', null])
  const window: { RN_BACKEND?: object } = {}
  runInNewContext(await ask('settings.js'), { window, location: new URL(url) })
  expect(window.RN_BACKEND).toEqual({ url: url.slice(0, -1), key: 'the key', keepsMails: true })
  const many = Array.from({ length: 1500 }, () => randomUUID())
  expect(await ask(`rest/v1/profiles?select=role&id=not.in.(${many.join()})`)).toBe('[{"role":"admin"}]')
  expect(await ask('auth/v1/user')).toContain('@example.com')
  expect(await ask('restless.html')).toBe('There is no such page.')
  await close()
  await backend.stop()
})

test('the first administrator is made with the distributor and gets in by a link, later, too', async () => {
  const backend = await testBackend()
  const eva = { email: 'eva@north.example', distributor: 'North Supply' }
  const app = 'http://localhost:4170/'
  const link = () => passwordLinkFor(backend.pool, eva, backend.url, app)
  await link()
  // When the name is typed for a second start, its capitals may differ.
  await passwordLinkFor(backend.pool, { ...eva, distributor: 'NORTH Supply' }, backend.url, app)
  const address = new URL((await link())!)
  expect(address.origin + address.pathname).toBe(`${app}app.html`)
  const { type, token_hash } = Object.fromEntries(new URLSearchParams(address.hash.slice(1)))
  const answer = await fetch(`${backend.url}/auth/v1/verify`, {
    method: 'POST',
    body: JSON.stringify({ type, token_hash }),
  })
  const { access_token: token } = (await answer.json()) as { access_token: string }
  const headers = { authorization: `Bearer ${token}` }
  const profiles = await (
    await fetch(`${backend.url}/rest/v1/profiles?select=email,role,distributors(name)`, { headers })
  ).json()
  expect(profiles).toEqual([{ email: eva.email, role: 'distributor_admin', distributors: { name: eva.distributor } }])
  await expect(passwordLinkFor(backend.pool, { ...eva, distributor: 'South' }, backend.url, app)).rejects.toThrow(
    'eva@north.example is a login of North Supply. Name that in DISTRIBUTOR, or another address in ADMIN_EMAIL.',
  )

  await fetch(`${backend.url}/auth/v1/user`, { method: 'PUT', headers, body: JSON.stringify({ password: 'counting' }) })
  // The administrator has lost the password since, and is let in again. Nobody new is.
  expect(await link()).toContain('#type=recovery&')
  const ivy = { ...eva, email: 'ivy@north.example' }
  expect(await passwordLinkFor(backend.pool, ivy, backend.url, app)).toBeNull()
  expect(await administrators(backend.pool, 'north supply')).toEqual([eva.email])
  expect(
    await backend.sql(
      'select (select count(*)::int from distributors) as firms, (select count(*)::int from auth.users) as logins',
    ),
  ).toEqual([{ firms: 1, logins: 1 }])

  // A rep can add nobody: once the only administrator has left, another one is let in.
  await backend.sql(`insert into auth.users (email, encrypted_password) values ('rex@north.example', 'x')`)
  await backend.sql(`
    insert into profiles (id, email, role, distributor_id)
    select u.id, u.email, 'fieldhand', d.id from auth.users u, distributors d where u.email like 'rex@%'`)
  expect(await passwordLinkFor(backend.pool, ivy, backend.url, app)).toBeNull()
  await backend.sql('delete from auth.users where email = $1', [eva.email])
  expect(await passwordLinkFor(backend.pool, ivy, backend.url, app)).toContain('#type=recovery&')
  expect(await backend.sql('select email, role from profiles order by email')).toEqual([
    { email: ivy.email, role: 'distributor_admin' },
    { email: 'rex@north.example', role: 'fieldhand' },
  ])
  await backend.stop()
})

test('only who can sign in with the demonstration’s password is named beside it', async () => {
  const engine = await freshEngine({ seeded: true })
  const { pool } = engine
  const file = join(folder, 'password')
  writeFileSync(file, 'abcd-2345\n')
  await fillDemonstration(pool, file)
  await pool.query(`update auth.users set encrypted_password = $1 where email = 'sam@marsh.example'`, [
    await hashPassword('my own'),
  ])
  const said = (await demonstrationLogins(pool, file)).join('\n')
  expect(said).toMatch(/ann@marsh\.example[^]*password for all of them: abcd-2345$/)
  expect(said).not.toContain('sam@')
  writeFileSync(file, 'of another database\n')
  expect(await demonstrationLogins(pool, file)).toEqual([])
  await engine.close()
})
