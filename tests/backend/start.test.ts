// What `npm start` says: who can sign in, or why it can't start.
import { spawn } from 'node:child_process'
import { mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { createServer, type AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { hashPassword } from '../../backend/auth/passwords.ts'
import { demonstrationLogins, fillDemonstration } from '../../backend/demo.ts'
import { takeFolder } from '../../backend/lock.ts'
import { freshEngine } from './kit.ts'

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
const start = (settings: Record<string, string>) => new Promise<{ code: number | null, said: string }>(done => {
  const { PATH, HOME, TMPDIR } = process.env
  const env = { PATH, HOME, TMPDIR, DATA_DIR: mkdtempSync(join(folder, 'data-')), ...settings }
  const child = spawn(process.execPath, ['--import', 'tsx', 'backend/start.ts'], { cwd: root, env, timeout: 200_000 })
  let said = ''
  child.stdout.on('data', text => { said += text })
  child.stderr.on('data', text => { said += text })
  child.on('close', code => done({ code, said }))
})

test('each wrong setting ends the start with one sentence that names it', async () => {
  const file = join(folder, 'file')
  const link = join(folder, 'link')
  writeFileSync(file, '')
  symlinkSync(folder, link)
  expect(await takeFolder(folder)).toBe(true)
  const cases: [Record<string, string>, string][] = [
    [{ PORT: 'abc' }, 'PORT takes a port from 1 to 65535, not "abc".'],
    [{ PORT: taken, BACKEND_PORT: taken }, `Port ${taken} is taken. Stop what runs there, or name other ports in PORT and BACKEND_PORT.`],
    [{ HOST: '192.0.2.1' }, 'HOST names no address of this machine: "192.0.2.1".'],
    [{ APP_URL: 'field.example.com' }, 'APP_URL takes an address like https://field.example.com/, not "field.example.com".'],
    [{ DATA_DIR: file }, `The data folder ${file} can't be used (EEXIST: file already exists). Name another one in DATA_DIR.`],
    [{ DATA_DIR: link }, `Fieldhand is already running on ${folder}. Stop it first, or name another folder in DATA_DIR.`],
  ]
  const ends = await Promise.all(cases.map(([settings]) => start(settings)))
  expect(ends).toEqual(cases.map(([, sentence]) => ({ code: 1, said: `${sentence}\n` })))
})

test('only who can sign in with the demonstration’s password is named beside it', async () => {
  const engine = await freshEngine({ seeded: true })
  const { pool } = engine
  const file = join(folder, 'password')
  writeFileSync(file, 'abcd-2345\n')
  await fillDemonstration(pool, file)
  await pool.query(`update auth.users set encrypted_password = $1 where email = 'sam@marsh.example'`, [await hashPassword('my own')])
  const said = (await demonstrationLogins(pool, file)).join('\n')
  expect(said).toMatch(/ann@marsh\.example[^]*password for all of them: abcd-2345$/)
  expect(said).not.toContain('sam@')
  writeFileSync(file, 'of another database\n')
  expect(await demonstrationLogins(pool, file)).toEqual([])
  await engine.close()
})
