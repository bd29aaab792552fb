// Signing in and staying signed in, as the published client does it.
import { readdirSync, readFileSync, rmSync, statSync, utimesSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createClient, type SupabaseClient } from '@supabase/supabase-js'
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest'
import { hashPassword } from '../../backend/auth/passwords.ts'
import { readToken } from '../../backend/auth/tokens.ts'
import { testBackend, type TestBackend } from './kit.ts'

const mailDir = join(tmpdir(), `fieldhand-mails-${process.pid}`)
const home = 'https://field.example.com/'
let backend: TestBackend
let service: SupabaseClient
const counting = hashPassword('counting')

beforeAll(async () => {
  backend = await testBackend({ mailDir, returnTo: [home] })
  service = device(backend.keys.secret)
})
afterAll(async () => {
  await backend.stop()
  rmSync(mailDir, { recursive: true, force: true })
})
beforeEach(() => void vi.spyOn(console, 'log').mockImplementation(() => {}))
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

/** A client with a memory of its own, as each device and each browser has one. */
const device = (key = backend.keys.publishable) =>
  createClient(backend.url, key, {
    auth: { persistSession: false, autoRefreshToken: false },
    realtime: { transport: class {} as never },
  })

let made = 0
async function person() {
  const email = `rep${++made}@example.com`
  const [user] = await backend.sql<{ id: string }>(
    'insert into auth.users (email, encrypted_password, email_confirmed_at) values ($1, $2, now()) returning id',
    [email, await counting],
  )
  return { id: user!.id, email, password: 'counting' }
}

async function signedIn(who: { email: string; password: string }) {
  const client = device()
  const { data, error } = await client.auth.signInWithPassword(who)
  if (error) throw error
  const refresh = (token = data.session.refresh_token) => device().auth.refreshSession({ refresh_token: token })
  return { client, session: data.session, refresh }
}

const post = (path: string, body: string | object) =>
  fetch(`${backend.url}/auth/v1${path}`, {
    method: 'POST',
    headers: { apikey: backend.keys.publishable },
    body: typeof body === 'string' ? body : JSON.stringify(body),
    redirect: 'manual',
  })

describe('signing in', () => {
  test('opens a session that names the login and runs for an hour', async () => {
    const who = await person()
    const { session, client } = await signedIn({ email: ` ${who.email.toUpperCase()} `, password: who.password })
    expect(session.user).toMatchObject({ id: who.id, email: who.email })
    const claims = readToken(session.access_token, backend.keys.signing)!
    expect(claims).toMatchObject({
      sub: who.id,
      email: who.email,
      role: 'authenticated',
      aud: 'authenticated',
      session_id: expect.any(String),
    })
    expect(claims.exp! - Date.now() / 1000).toBeCloseTo(3600, -1)
    expect((await client.auth.getUser()).data.user?.id).toBe(who.id)
    const [stored] = await backend.sql('select encrypted_password from auth.users where id = $1', [who.id])
    expect(stored!.encrypted_password).toMatch(/^scrypt\$\d+\$/)
  })

  test('a wrong password and an unknown address are refused alike, and for as much work', async () => {
    const { email } = await person()
    const miss = async (address: string) => {
      // Processor time: what else the machine is busy with does not count.
      const start = process.cpuUsage()
      const { error } = await device().auth.signInWithPassword({ email: address, password: 'guessing' })
      const { user, system } = process.cpuUsage(start)
      expect(error).toMatchObject({
        name: 'AuthApiError',
        status: 400,
        code: 'invalid_credentials',
        message: 'Invalid login credentials',
      })
      return user + system
    }
    const tries: [known: number, unknown: number][] = []
    for (let i = 0; i < 5; i++) tries.push([await miss(email), await miss('nobody@example.com')])
    const median = (which: 0 | 1) => tries.map(pair => pair[which]).sort((a, b) => a - b)[2]!
    expect(median(1)).toBeGreaterThan(median(0) / 2)
  })

  test('nobody signs up, and an address that was not confirmed opens nothing', async () => {
    expect((await device().auth.signUp({ email: 'new@example.com', password: 'counting' })).error).toMatchObject({
      code: 'signup_disabled',
    })
    await service.auth.admin.createUser({ email: 'unsure@example.com', password: 'counting' })
    const { error } = await device().auth.signInWithPassword({ email: 'unsure@example.com', password: 'counting' })
    expect(error).toMatchObject({ status: 400, code: 'email_not_confirmed' })
  })

  test.each<[string, string | object, string]>([
    ['/token?grant_type=password', '{"email": "a@b.c"', 'bad_json'],
    ['/token?grant_type=password', '[1]', 'bad_json'],
    ['/token?grant_type=password', 'null', 'bad_json'],
    ['/token?grant_type=password', { email: { $ne: '' }, password: 'counting' }, 'validation_failed'],
    ['/token?grant_type=password', { email: 'a@b.c', password: ['counting'] }, 'validation_failed'],
    [
      '/token?grant_type=password',
      { email: `${'a'.repeat(2 ** 15)}@example.com`, password: 'counting' },
      'invalid_credentials',
    ],
    ['/token?grant_type=password', { email: 'a\0b@example.com', password: 'counting' }, 'invalid_credentials'],
    ['/token?grant_type=refresh_token', { refresh_token: 7 }, 'validation_failed'],
    ['/token?grant_type=refresh_token', { refresh_token: 'not.a.token' }, 'refresh_token_not_found'],
    ['/recover', { email: 'nothing' }, 'validation_failed'],
  ])('a request that makes no sense is refused as one: %s %.60j', async (path, body, code) => {
    const answer = await post(path, body)
    expect(answer.status).toBe(400)
    expect(await answer.json()).toMatchObject({ code, message: expect.any(String) })
  })
})

describe('guessing', () => {
  const guess = async (email: string, password = 'guessing') =>
    (await device().auth.signInWithPassword({ email, password })).error?.code

  test('ends after ten misses, also when they come at once, and is forgotten after a while', async () => {
    const [who, other] = [await person(), await person()]
    const codes = await Promise.all(Array.from({ length: 14 }, () => guess(who.email)))
    expect(codes.filter(code => code === 'invalid_credentials')).toHaveLength(10)
    expect(codes.filter(code => code === 'over_request_rate_limit')).toHaveLength(4)
    expect(await guess(who.email, who.password)).toBe('over_request_rate_limit')
    expect(await guess(other.email, other.password)).toBeUndefined()
    vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 11 * 60_000 })
    expect(await guess(who.email, who.password)).toBeUndefined()
  })

  test('the right password never counts', async () => {
    const who = await person()
    for (let i = 0; i < 3; i++) {
      expect(await Promise.all(Array.from({ length: 4 }, () => guess(who.email, who.password)))).toEqual([
        undefined,
        undefined,
        undefined,
        undefined,
      ])
    }
  })
})

describe('refreshing', () => {
  test('gives a new token each time; asked again before it was used, the same one', async () => {
    const { session, refresh } = await signedIn(await person())
    const [first, second] = await Promise.all([refresh(), refresh()])
    expect(first.error ?? second.error).toBeNull()
    expect(first.data.session!.refresh_token).not.toBe(session.refresh_token)
    expect(second.data.session!.refresh_token).toBe(first.data.session!.refresh_token)
    expect((await refresh(first.data.session!.refresh_token)).data.user).toEqual(
      expect.objectContaining({ id: session.user.id }),
    )
  })

  test('a token that turns up after its successor was used ends the session, for its thief as well', async () => {
    const { refresh } = await signedIn(await person())
    const next = (await refresh((await refresh()).data.session!.refresh_token)).data.session!
    expect((await refresh()).error).toMatchObject({
      name: 'AuthApiError',
      status: 400,
      code: 'refresh_token_already_used',
    })
    expect((await refresh(next.refresh_token)).error).toMatchObject({ status: 400, code: 'refresh_token_not_found' })
  })

  test('a token cannot be made up from another', async () => {
    const [mine, other] = [await signedIn(await person()), await signedIn(await person())]
    const [, count, mark] = mine.session.refresh_token.split('.')
    const [foreign] = other.session.refresh_token.split('.')
    expect((await mine.refresh(`${foreign}.${count}.${mark}`)).error).toMatchObject({ code: 'refresh_token_not_found' })
    expect((await other.refresh()).error).toBeNull()
  })
})

describe('the end of a session', () => {
  test.each([
    ['local', [false, true]],
    ['others', [true, false]],
    ['global', [false, false]],
  ] as const)('signing out: %s', async (scope, stays) => {
    const who = await person()
    const [here, there] = await Promise.all([signedIn(who), signedIn(who)])
    expect((await here.client.auth.signOut({ scope })).error).toBeNull()
    expect([!(await here.refresh()).error, !(await there.refresh()).error]).toEqual(stays)
    expect(!(await there.client.auth.getUser()).error).toBe(stays[1])
  })

  test('a deleted login gets a real refusal', async () => {
    const who = await person()
    const { client, refresh } = await signedIn(who)
    expect((await service.auth.admin.deleteUser(who.id)).error).toBeNull()
    expect((await refresh()).error).toMatchObject({
      name: 'AuthApiError',
      status: 400,
      code: 'refresh_token_not_found',
    })
    expect((await client.auth.getUser()).error).toMatchObject({ status: 403, code: 'user_not_found' })
  })

  test('a new password ends the other sessions and the old password', async () => {
    const who = await person()
    const [here, there] = await Promise.all([signedIn(who), signedIn(who)])
    expect((await here.client.auth.updateUser({ password: 'short' })).error).toMatchObject({
      name: 'AuthWeakPasswordError',
      status: 422,
    })
    expect((await there.refresh()).error).toBeNull()
    expect((await here.client.auth.updateUser({ password: 'a new one' })).error).toBeNull()
    expect((await here.refresh()).error).toBeNull()
    expect((await there.refresh()).error).toMatchObject({ code: 'refresh_token_not_found' })
    expect((await device().auth.signInWithPassword(who)).error).toMatchObject({ code: 'invalid_credentials' })
    await signedIn({ ...who, password: 'a new one' })
  })

  test('a password that the hosted service would not take is refused, and the old one stays', async () => {
    const who = await person()
    const { client } = await signedIn(who)
    for (const [password, refusal] of [
      [who.password, { status: 422, code: 'same_password' }],
      ['é'.repeat(37), { status: 400, code: 'validation_failed' }],
    ] as const)
      expect((await client.auth.updateUser({ password })).error).toMatchObject(refusal)
    await signedIn(who)
    expect((await client.auth.updateUser({ password: 'é'.repeat(36) })).error).toBeNull()
  })
})

describe('a reset link', () => {
  const mails = () =>
    readdirSync(mailDir)
      .sort()
      .map(name => join(mailDir, name))

  async function mailedTo(email: string, redirectTo = `${home}app.html`) {
    const { error } = await device().auth.resetPasswordForEmail(email, { redirectTo })
    if (error) throw error
    const line = vi.mocked(console.log).mock.lastCall!.join()
    const file = mails().at(-1)!
    const link = /^http\S+$/m.exec(readFileSync(file, 'utf8'))![0]
    expect(line).toContain(file)
    expect(line).not.toContain(opened(link).token_hash)
    return { file, link }
  }

  const opened = (link: string) => {
    const { origin, pathname, search, hash } = new URL(link)
    return { page: origin + pathname + search, token_hash: new URLSearchParams(hash.slice(1)).get('token_hash')! }
  }
  const spend = (client: ReturnType<typeof device>, link: string) =>
    client.auth.verifyOtp({ type: 'recovery', token_hash: opened(link).token_hash })

  test('opens a real session once, in which the password is set', async () => {
    const who = await person()
    const elsewhere = await signedIn(who)
    const { file, link } = await mailedTo(who.email)
    expect(readFileSync(file, 'utf8')).toContain(`To: ${who.email}\n`)
    expect(statSync(file).mode & 0o777).toBe(0o600)

    expect(opened(link).page).toBe(`${home}app.html`)
    const client = device()
    const { data } = await spend(client, link)
    expect(data).toMatchObject({ user: { id: who.id }, session: { token_type: 'bearer', expires_in: 3600 } })
    expect((await spend(device(), link)).error).toMatchObject({ status: 403, code: 'otp_expired' })
    expect((await client.auth.updateUser({ password: 'remembered' })).error).toBeNull()
    await signedIn({ ...who, password: 'remembered' })
    expect((await elsewhere.refresh()).error).not.toBeNull()
  })

  test('runs out after an hour, and with a new password', async () => {
    const who = await person()
    const old = await mailedTo(who.email)
    await backend.sql(
      `update auth.one_time_tokens set created_at = created_at - interval '61 minutes' where user_id = $1`,
      [who.id],
    )
    expect((await spend(device(), old.link)).error).toMatchObject({ code: 'otp_expired' })
    const unused = await mailedTo(who.email)
    await (await signedIn(who)).client.auth.updateUser({ password: 'remembered' })
    expect((await spend(device(), unused.link)).error).toMatchObject({ code: 'otp_expired' })
  })

  test('is asked for alike whether or not there is such a login', async () => {
    const who = await person()
    const ask = async (email: string) => {
      const start = performance.now()
      const answer = await post('/recover', { email })
      return { status: answer.status, text: await answer.text(), slow: performance.now() - start >= 240 }
    }
    const known = await ask(who.email)
    const before = mails().length
    expect(await ask('nobody@example.com')).toEqual(known)
    expect(known).toEqual({ status: 200, text: '{}', slow: true })
    expect(mails()).toHaveLength(before)
  })

  test('is cleared away with its mail a day later', async () => {
    await mailedTo((await person()).email)
    const [old] = mails()
    utimesSync(old!, 0, 0)
    await mailedTo((await person()).email)
    expect(mails()).not.toContain(old)
  })

  test('leads nowhere but to the addresses in the settings', async () => {
    for (const [asked, page] of [
      [`${home}app.html`, `${home}app.html`],
      [`${home}app.html?v=home`, `${home}app.html?v=home`],
      // On the visitor's own machine something else may listen.
      ['http://127.0.0.1:4000/app.html', home],
      ['https://evil.example.org/app.html', home],
      ['https://field.example.com.evil.example.org/', home],
      ['https://field.example.com@evil.example.org/', home],
      ['//evil.example.org/', home],
      ['javascript:alert(1)//localhost', home],
      ['', home],
    ] as const) {
      expect(opened((await mailedTo((await person()).email, asked)).link).page, asked).toBe(page)
    }
  })
})

test('a session that no device has renewed for half a year is over, and cleared away', async () => {
  const who = await person()
  const { refresh } = await signedIn(who)
  await backend.sql(`update auth.sessions set renewed_at = now() - interval '181 days' where user_id = $1`, [who.id])
  expect((await refresh()).error).toMatchObject({ code: 'refresh_token_not_found' })
  await signedIn(who)
  expect(await backend.sql('select from auth.sessions where user_id = $1', [who.id])).toHaveLength(1)
})

test('only the service key manages logins', async () => {
  const who = await person()
  const { session } = await signedIn(who)
  for (const key of [backend.keys.publishable, session.access_token]) {
    const { admin } = device(key).auth
    for (const { error } of [
      await admin.createUser({ email: 'x@example.com', password: 'counting' }),
      await admin.getUserById(who.id),
      await admin.updateUserById(who.id, { password: 'taken over' }),
      await admin.deleteUser(who.id),
    ])
      expect(error).toMatchObject({ status: 403, code: 'not_admin' })
  }
  expect((await service.auth.admin.getUserById(who.id)).data.user).toMatchObject({ email: who.email })
  const other = await person()
  const taken = { email: other.email.toUpperCase(), password: 'counting' }
  for (const { error } of [
    await service.auth.admin.updateUserById(who.id, taken),
    await service.auth.admin.createUser(taken),
  ]) {
    expect(error).toMatchObject({ status: 422, code: 'email_exists' })
  }
})

test('what can be no address makes no login', async () => {
  const { admin } = service.auth
  for (const email of [
    'ann,bob@x.example',
    'ann@x..example',
    'ann@-x.example',
    'ann @x.example',
    'ann@x.example.',
    'ann@',
    'änn@x.example',
  ]) {
    expect((await admin.createUser({ email, password: 'counting' })).error, email).toMatchObject({
      status: 400,
      code: 'validation_failed',
    })
  }
  for (const email of ["o'neil+field@x-1.example", 'ann@localhost'])
    expect((await admin.createUser({ email, password: 'counting' })).error, email).toBeNull()
})

test('the health address answers without a key', async () => {
  const answer = await fetch(`${backend.url}/auth/v1/health`, { headers: { origin: 'http://localhost:8080' } })
  expect([answer.status, answer.headers.get('access-control-allow-origin')]).toEqual([200, 'http://localhost:8080'])
})
