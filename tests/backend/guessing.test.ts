// How many wrong passwords count against whom. Hashing takes its time, so here passwords are stored as they are.
import { readFile } from 'node:fs/promises'
import { BlockList } from 'node:net'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { counter } from '../../backend/auth/limits.ts'
import * as passwords from '../../backend/auth/passwords.ts'
import { testBackend, type TestBackend } from './kit.ts'

let backend: TestBackend
beforeAll(async () => {
  vi.spyOn(passwords, 'isPassword').mockImplementation(async (password, stored) => password === stored)
  const trustedProxies = new BlockList()
  for (const [network, bits] of [
    ['127.0.0.0', 8],
    ['10.1.0.0', 16],
  ] as const)
    trustedProxies.addSubnet(network, bits)
  backend = await testBackend({ trustedProxies })
  await backend.sql(`insert into auth.users (email, encrypted_password, email_confirmed_at)
    select name || '@example.com', 'right', now() from unnest('{ann,bob,cal,eve,fay,gus}'::text[]) name`)
})
afterAll(() => backend.stop())

const ask = async (name: string, password: string, way: string, device?: string) => {
  const answer = await fetch(`${backend.url}/auth/v1/token?grant_type=password`, {
    method: 'POST',
    headers: { 'x-forwarded-for': way },
    body: JSON.stringify({ email: `${name}@example.com`, password, device }),
  })
  const { device: mark, access_token: token } = (await answer.json()) as { device?: string; access_token?: string }
  return { status: answer.status, device: mark, token }
}
const signIn = async (...asked: Parameters<typeof ask>) => (await ask(...asked)).status

test('whoever guesses behind a trusted proxy is told from the others there', async () => {
  const thief = '203.0.113.9'
  for (let i = 0; i < 10; i++) expect(await signIn('ann', 'wrong', thief)).toBe(400)
  expect(await signIn('ann', 'right', thief)).toBe(429)
  // A sender can write addresses into this header, too. They stand before those that the proxies add, and don't count.
  expect(await signIn('ann', 'right', `198.51.100.1, ${thief}, 10.1.0.7`)).toBe(429)
  expect(await signIn('ann', 'right', `198.51.100.1, ${thief}:5000, 10.1.0.7`)).toBe(429)
  expect(await signIn('ann', 'right', '198.51.100.1, 10.1.0.7')).toBe(200)
})

test('a hundred misses leave the others in who share the address', async () => {
  const shop = '192.0.2.1'
  await Promise.all(Array.from({ length: 120 }, (_, i) => signIn(`nobody${i}`, 'wrong', shop)))
  expect(await signIn('bob', 'right', shop)).toBe(200)
  expect([
    await signIn('cal', 'wrong', shop),
    await signIn('cal', 'wrong', shop),
    await signIn('cal', 'wrong', shop),
  ]).toEqual([400, 400, 400])
  expect(await signIn('cal', 'right', shop)).toBe(429)
})

test('whoever guesses from everywhere is slowed down, and shuts nobody out of a device that they have signed in on', async () => {
  const home = '198.51.100.7'
  const eve = (await ask('eve', 'right', home)).device!
  // Fay signs in on Eve's device (`tablet`), and on one of her own (`other`).
  const tablet = (await ask('fay', 'right', home, eve)).device!
  const other = (await ask('fay', 'right', home)).device!
  const guesses = await Promise.all(
    Array.from({ length: 130 }, (_, i) => signIn('eve', 'wrong', `203.0.113.${100 + (i % 13)}`, other)),
  )
  expect(guesses.filter(status => status === 400)).toHaveLength(100)
  expect(await signIn('eve', 'right', home)).toBe(429)
  // The marks on a device are good only there, and each only for its own login.
  const [id, ...marks] = tablet.split('.')
  for (const forged of [other, `${other.split('.')[0]}.${marks.join('.')}`, `${id}.${id}`, 'x'])
    expect(await signIn('eve', 'right', home, forged)).toBe(429)
  expect([await signIn('eve', 'right', home, eve), await signIn('eve', 'right', home, tablet)]).toEqual([200, 200])

  // Guessing ends on a known device, too. It doesn't use up the tries that other logins have there.
  for (let i = 0; i < 10; i++) expect(await signIn('eve', 'wrong', `192.0.2.${i}`, tablet)).toBe(400)
  expect(await signIn('eve', 'right', home, tablet)).toBe(429)
  expect(await signIn('fay', 'right', home, tablet)).toBe(200)
})

test('whoever has known a password guesses the next one as a stranger', async () => {
  const thief = '192.0.2.66'
  const seen = [await ask('gus', 'right', thief), await ask('gus', 'right', thief)]
  vi.spyOn(passwords, 'hashPassword').mockResolvedValueOnce('another one')
  const { status } = await fetch(`${backend.url}/auth/v1/user`, {
    method: 'PUT',
    headers: { authorization: `Bearer ${seen[0]!.token}` },
    body: JSON.stringify({ password: 'another one' }),
  })
  expect(status).toBe(200)
  const guesses: number[] = []
  for (const { device } of seen) for (let i = 0; i < 10; i++) guesses.push(await signIn('gus', 'wrong', thief, device))
  expect(guesses.filter(each => each === 400)).toHaveLength(10)
  expect(await signIn('gus', 'another one', '198.51.100.8')).toBe(200)
})

test('what was never looked at makes nobody’s misses forgotten', () => {
  const tries = counter(60_000, 3)
  tries.add('eve', 10)
  for (const name of ['a', 'b', 'c', 'd']) for (const by of [1, -1]) tries.add(name, by)
  expect(tries.count('eve')).toBe(10)
})

test('fifty requests for a new password leave the others theirs who share the address', async () => {
  const forget = async (name: string) =>
    (
      await fetch(`${backend.url}/auth/v1/recover`, {
        method: 'POST',
        headers: { 'x-forwarded-for': '192.0.2.2' },
        body: JSON.stringify({ email: `${name}@example.com` }),
      })
    ).status
  await Promise.all(Array.from({ length: 50 }, (_, i) => forget(`nobody${i}`)))
  expect([await forget('cal'), await forget('cal')]).toEqual([200, 429])
})

test('whoever tries hundreds of passwords at once neither keeps the others waiting nor the files', async () => {
  vi.mocked(passwords.isPassword).mockRestore()
  await backend.sql(
    `insert into auth.users (email, encrypted_password, email_confirmed_at) values ('dee@example.com', $1, now())`,
    [await passwords.hashPassword('right')],
  )
  const statuses: number[] = []
  const guesses = Promise.all(
    Array.from({ length: 300 }, async (_, i) => statuses.push(await signIn(`nobody${i}`, 'wrong', '192.0.2.3'))),
  )
  // The first guesses are being checked, and the rest has been turned away.
  while (statuses.length < 270) await new Promise(done => setTimeout(done, 20))
  expect(statuses.filter(status => status === 429).length).toBeGreaterThan(260)
  expect(await signIn('dee', 'right', '192.0.2.4')).toBe(200)
  await readFile(import.meta.filename)
  expect(statuses.length).toBeLessThan(300)
  await guesses
})

test('neither one login that floods nor a stranger at six addresses keeps the others from signing in', async () => {
  const floods = new AbortController()
  const clerk = await backend.login({ role: 'parts' })
  const answers: number[] = []
  const changes = Array.from({ length: 200 }, () =>
    fetch(`${backend.url}/auth/v1/user`, {
      method: 'PUT',
      headers: { authorization: `Bearer ${clerk.token}` },
      body: JSON.stringify({ password: 'another one' }),
      signal: floods.signal,
    }).then(
      ({ status }) => answers.push(status),
      () => {},
    ),
  )
  const guesses = Array.from({ length: 126 }, (_, i) => signIn(`nobody${i}`, 'wrong', `192.0.2.${10 + (i % 6)}`))
  await expect.poll(() => answers.filter(status => status === 429).length, { timeout: 20_000 }).toBeGreaterThan(170)
  expect(await signIn('dee', 'right', '192.0.2.5')).toBe(200)

  // Requests that still wait end when their sender hangs up.
  floods.abort()
  await Promise.all([...guesses, ...changes])
  const took = async () => {
    const begun = Date.now()
    expect(await signIn('dee', 'right', '192.0.2.5')).toBe(200)
    return Date.now() - begun
  }
  expect(await took()).toBeLessThan(3000 + 2 * (await took()))
})
