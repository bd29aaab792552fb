import type { BrowserContext, Page } from 'playwright-core'
import { beforeEach, describe, expect, test } from 'vitest'
import { signToken, type Claims } from '../../backend/auth/tokens.ts'
import { rnAddDays, rnPayWeek } from '../../public/session/dates/dates.ts'
import type { Login } from '../backend/kit.ts'
import { aDocument, aRow, aTerritory } from '../backend/make.ts'
import { frame } from './frame.ts'
import {
  aCount,
  anotherStore,
  aRound,
  onFile,
  save,
  sign,
  somePaper,
  submit,
  type Count,
  type HeldPaper,
  type Round,
  type Store,
} from './held.ts'
import {
  barePage,
  copied,
  during,
  givePassword,
  inPage,
  loginKey,
  loginOf,
  pass,
  passUntil,
  quiet,
  settles,
  stopTime,
} from './kit.ts'
import { refusing, type Call } from './line.ts'

const { site, device: aDevice } = frame()
let device: BrowserContext
let round: Round

beforeEach(async () => {
  round = await aRound(site.backend, ['Alder Ford', 'Birch Auto'])
  device = await aDevice({ who: round.rep })
})

/** The last day of a week, and not long ago: pages doubt the date of a call that is older than a year. */
const day = rnAddDays(rnPayWeek(), -7)

/** Opens a page that notes the events by which it tells of the signal and of sent work. */
async function open(): Promise<Page> {
  const page = await barePage(site, device)
  await inPage(page, () => {
    const heard: [string, unknown][] = []
    Object.assign(window, { heard })
    for (const name of ['rn-data-offline', 'rn-data-online', 'rn-outbox-sent']) {
      window.addEventListener(name, event => heard.push([name, (event as CustomEvent<unknown>).detail]))
    }
  })
  return page
}
/** The events since the last look. */
const heard = (page: Page): Promise<[string, Record<string, unknown>][]> => page.evaluate('heard.splice(0)')

const never = () => new Promise<undefined>(() => {})

/** A connection on which answers take seconds of the page's own, stopped time. Answers a function that lets so many seconds pass. */
function slowLine(page: Page, secondsFor: (call: Call) => number) {
  const waiting: { left: number; go: () => void; isGone: () => boolean }[] = []
  site.line.by(async (call, go) => {
    const left = call.method === 'OPTIONS' ? 0 : secondsFor(call)
    if (left) await new Promise<void>(done => waiting.push({ left, go: done, isGone: call.isGone }))
    return go()
  })
  const later = async (seconds: number) => {
    for (let i = 0; i < seconds; i++) {
      await quiet(page, () => waiting.filter(({ isGone }) => !isGone()).length)
      await page.clock.runFor(1000)
      for (const call of waiting.filter(one => --one.left === 0)) {
        waiting.splice(waiting.indexOf(call), 1)
        call.go()
      }
    }
  }
  return Object.assign(later, { waiting: () => waiting.length })
}

interface StoredLogin {
  access_token: string
  refresh_token: string
  expires_at: number
}
const storedLogin = (page: Page) =>
  page.evaluate(key => JSON.parse(localStorage.getItem(key)!) as StoredLogin, loginKey)
const storeLogin = (page: Page, login: StoredLogin | null) =>
  page.evaluate(([key, value]) => localStorage.setItem(key!, value!), [loginKey, JSON.stringify(login)])

/** Signs in with a password, and dates that login as if its hour were over. */
async function endLogin(page: Page): Promise<void> {
  const password = await givePassword(site.backend, round.rep)
  await inPage(page, ({ client }, given) => client.auth.signInWithPassword(given), { email: round.rep.email, password })
  const { access_token: token, ...login } = await storedLogin(page)
  const claims = JSON.parse(Buffer.from(token.split('.')[1]!, 'base64url').toString()) as Claims
  const ended = Math.floor(Date.now() / 1000) - 60
  await storeLogin(page, {
    ...login,
    expires_at: ended,
    access_token: signToken({ ...claims, exp: ended }, site.backend.keys.signing),
  })
}

const rename = (page: Page) =>
  inPage(
    page,
    async ({ client }, id) => {
      const { data, error } = await client
        .from('accounts')
        .update({ name: 'Alder Ford West' })
        .eq('id', id)
        .select('name')
      return error?.message ?? data
    },
    round.stores[0]!.id,
  )

test('a write that the database undid for another one is sent once more', async () => {
  const page = await open()
  let refusals = 1
  site.line.by(async (call, go) => {
    if (call.method !== 'PATCH' || !refusals--) return go()
    const headers = { 'content-type': 'application/json', 'access-control-allow-origin': '*' }
    return { status: 500, headers, body: Buffer.from('{"message":"deadlock detected","code":"40P01"}') }
  })
  expect(await rename(page)).toEqual([{ name: 'Alder Ford West' }])
  refusals = 2
  expect(await rename(page)).toBe('deadlock detected')
})

describe('reads', () => {
  test('without signal each is answered as it last was, or fails', async () => {
    const page = await open()
    const ask = () =>
      inPage(page, async ({ client }) => {
        const stores = () => client.from('accounts').select('name').order('name')
        const act = () => client.rpc('rn_can', { cap: 'invoice' })
        const answers = {
          firstAct: await act(),
          list: await stores(),
          first: await stores().limit(1).maybeSingle(),
          one: await stores().limit(1).single(),
          count: await client.from('accounts').select('id', { count: 'exact', head: true }),
          refused: await client.from('accounts').select('nonsense' as 'id'),
          open: await client.from('rn_invoices').select('id'),
          lastAct: await act(),
        }
        return Object.fromEntries(
          Object.entries(answers).map(([name, { status, statusText, data, count }]) => [
            name,
            [status, statusText === 'cached', data, count],
          ]),
        )
      })
    const live = await ask()
    expect(live).toMatchObject({
      list: [200, false, [{ name: 'Alder Ford' }, { name: 'Birch Auto' }], null],
      first: [200, false, { name: 'Alder Ford' }, null],
      count: [200, false, null, 2],
      refused: [400, false, null, null],
      firstAct: [200, false, true, null],
    })
    await site.line.cut()
    const kept = (name: string) => [200, true, live[name]![2], live[name]![3]]
    const none = [0, false, null, null]
    expect(await ask()).toEqual({
      list: kept('list'),
      first: kept('first'),
      one: kept('one'),
      count: kept('count'),
      refused: none,
      open: none,
      firstAct: none,
      lastAct: none,
    })
    const said = await heard(page)
    // An act without an answer doesn't say that the screen lacks something, nor takes that back.
    expect(said.map(([name, { what, served, at }]) => [name, what, served, typeof at])).toEqual([
      ['rn-data-offline', 'rpc:rn_can', true, 'object'],
      ...Array.from({ length: 4 }, () => ['rn-data-offline', 'accounts', true, 'number']),
      ...['accounts', 'rn_invoices'].map(what => ['rn-data-offline', what, false, 'object']),
    ])
    expect(await inPage(page, ({ data }) => data.RN_DATA.stats())).toMatchObject({
      requests: 16,
      failed: 9,
      from_cache: 4,
    })
  })

  test('a list finds names that hold anything', async () => {
    const odd = [' first', 'last ', '1/2", (brass)', '"Quoted"', 'C:\\parts', 'a\\,b"', ',']
    for (const name of odd) await anotherStore(site.backend, round, name)
    const page = await open()
    expect(
      await inPage(
        page,
        async ({ client }, names) => {
          const stores = () => client.from('accounts').select('name').order('name')
          const alone = []
          for (const name of names)
            alone.push((await stores().in('name', [name, 'nobody'])).data?.map(found => found.name).join('|'))
          return [
            alone,
            (await stores().in('name', names)).data?.length,
            (await stores().notIn('name', names)).data?.map(({ name }) => name),
          ]
        },
        odd,
      ),
    ).toEqual([odd, odd.length, ['Alder Ford', 'Birch Auto']])
  })

  test('that are refused are worth another try in a while', async () => {
    await stopTime(device)
    const page = await open()
    site.line.by(refusing('accounts'))
    await inPage(page, async ({ client }) => {
      const read = async () => {
        document.title = (await client.from('accounts').select('name')).error?.message ?? 'read'
      }
      window.addEventListener('rn-data-again', () => void read())
      await read()
    })
    await pass(page, 20)
    expect(await page.title()).toBe('out of order')
    // Refused reads must not keep the rest of the page from learning that the signal is back.
    await site.line.cut()
    const writing = inPage(
      page,
      async ({ client }, id) => {
        await client.from('rn_visits').delete().eq('id', id)
        window.addEventListener('rn-data-again', () => document.body.append('Back.'))
      },
      round.stores[0]!.id,
    )
    await during(page, writing)
    await site.line.mend()
    await passUntil(page, async () => (await page.textContent('body'))!.includes('Back.'))
    expect([await page.title(), await page.textContent('body')]).toEqual([
      'out of order',
      expect.stringMatching('Back.'),
    ])
    site.line.by()
    await passUntil(page, async () => (await page.title()) === 'read')
    expect(await page.title()).toBe('read')
  })

  test.each([
    ['visit.html', 'rn_recent_visits'],
    ['accounts.html?a=', 'rn_account_settings'],
    ['stock.html', 'territories'],
    ['checkin.html', 'territories'],
  ])('one that fails alone is asked for ever more seldom: %s', async (address, table) => {
    await stopTime(device)
    const page = await device.newPage()
    let [asked, answered] = [0, 0]
    let isOut = true
    site.line.by(async ({ method, path }, go) => {
      if (method === 'OPTIONS' || path.split('?')[0] !== `/rest/v1/${table}`) return go()
      if (isOut) asked += 1
      else answered += 1
      return isOut
        ? { status: 502, headers: { 'access-control-allow-origin': '*' }, body: Buffer.from('Bad gateway') }
        : go()
    })
    await page.goto(address + (address.endsWith('=') ? round.stores[0]!.id : ''))
    await pass(page, 30)
    expect(asked).toBeLessThan(20)
    asked = 0
    await pass(page, 60)
    expect(asked).toBeGreaterThan(0)
    expect(asked).toBeLessThan(4)
    isOut = false
    // What was missing is read again, and some pages reload for that.
    for (let i = 0; i < 200 && answered < 2; i++) await pass(page, 0.5).catch(() => {})
    expect(answered).toBeGreaterThan(1)
  })

  test('a login that has run out costs no wait without signal, and no refusal with a poor one', async () => {
    await stopTime(device)
    const page = await open()
    const read = () =>
      during(
        page,
        inPage(page, async ({ client }) => {
          const start = performance.now()
          const { statusText } = await client.from('accounts').select('name')
          return [statusText, performance.now() - start < 4000]
        }),
      )
    await read()
    await endLogin(page)
    await copied(page)
    await site.line.cut()
    await page.reload()
    expect(await read()).toEqual(['cached', true])
    await site.line.mend()
    let lost = 0
    site.line.by(async ({ path }, go) => (path.startsWith('/auth/v1/token') && lost++ < 4 ? undefined : go()))
    await page.reload()
    expect((await read())[0]).toBe('OK')
    expect(lost).toBeGreaterThan(4)
  })

  test('two tabs that renew the login in the same moment both go on with it', async () => {
    const page = await open()
    const other = await barePage(site, device)
    await endLogin(page)
    let renewals = 0
    let arrive = () => {}
    const held = new Promise<void>(done => {
      arrive = done
    })
    site.line.by(async ({ method, path }, go) => {
      const isFirst = method === 'POST' && path.startsWith('/auth/v1/token') && !renewals++
      const reply = await go()
      if (isFirst) await held
      return reply
    })
    const read = (tab: Page) =>
      inPage(tab, async ({ client }) => {
        const { data, error } = await client.from('accounts').select('name')
        return error?.message ?? data?.length
      })
    const slow = read(page)
    await settles(() => renewals).toBe(1)
    expect(await read(other)).toBe(2)
    arrive()
    expect([await slow, renewals]).toEqual([2, 2])
  })

  test.each([
    ['an hour behind', -1],
    ['a month behind', -720],
    ['a day ahead', 24],
  ])('a device whose clock is %s renews its login when that has run out, and once', async (_, hours) => {
    await device.addInitScript(off => {
      const RealDate = Date
      const now = () => RealDate.now() + off * 3_600_000
      window.Date = new Proxy(RealDate, {
        construct: (target, given: []) => new target(...((given.length ? given : [now()]) as [])),
        get: (target, name) => (name === 'now' ? now : Reflect.get(target, name)),
      })
    }, hours)
    const page = await open()
    await endLogin(page)
    let renewals = 0
    site.line.by(async ({ method, path }, go) => {
      if (method === 'POST' && path.startsWith('/auth/v1/token')) renewals += 1
      return go()
    })
    for (let i = 0; i < 5; i++) expect(await rename(page)).toEqual([{ name: 'Alder Ford West' }])
    expect(renewals).toBe(1)
  })

  test('wifi that leads nowhere costs one wait, and a write has more time than a read', async () => {
    await stopTime(device)
    const page = await open()
    await inPage(page, async ({ client }) => {
      await client.from('accounts').select('name')
    })
    await copied(page)
    const calls: string[] = []
    const onStores = () => calls.filter(path => path.startsWith('/rest/v1/accounts')).length
    site.line.by(({ path }) => {
      calls.push(path)
      return never()
    })
    await page.reload()
    await inPage(page, ({ client }) => {
      const answers: Record<string, number | string> = {}
      Object.assign(window, {
        answers,
        heard: [],
        again: () =>
          client
            .from('accounts')
            .select('name')
            .then(({ statusText }) => {
              answers.again = statusText
            }),
      })
      window.addEventListener('rn-data-offline', event =>
        (window as unknown as { heard: unknown[] }).heard.push(event.detail.what),
      )
      void client
        .from('accounts')
        .select('name')
        .then(({ statusText }) => {
          answers.read = statusText
        })
      void client
        .from('rn_visits')
        .delete()
        .eq('id', crypto.randomUUID())
        .then(({ status }) => {
          answers.write = status
        })
    })
    const answers = () => page.evaluate('answers')
    await settles(() => calls.length).toBe(2)
    await page.clock.runFor(4900)
    expect(await answers()).toEqual({})
    await page.clock.runFor(200)
    await settles(answers).toEqual({ read: 'cached' })
    expect(await page.evaluate('heard')).toEqual(['nothing answered in 5 s', 'accounts'])

    await page.evaluate('again()')
    expect([await answers(), onStores()]).toEqual([{ read: 'cached', again: 'cached' }, 1])
    // For 20 seconds, reads were answered from the device's copy at once. Now the network is tried again, for four seconds.
    await page.clock.runFor(20_000)
    await settles(answers).toEqual({ read: 'cached', again: 'cached', write: 0 })
    // This read is not sent before the backend has answered anything: the browser still asks permission for the two that were given up.
    await page.evaluate('delete answers.again, void again()')
    await copied(page)
    await page.clock.runFor(3900)
    expect(await answers()).toEqual({ read: 'cached', write: 0 })
    await page.clock.runFor(200)
    await settles(answers).toEqual({ read: 'cached', again: 'cached', write: 0 })
    expect(onStores()).toBe(1)

    site.line.by()
    await settles(async () => {
      await page.clock.runFor(500)
      return inPage(page, ({ data }) => data.RN_DATA.wasOffline)
    }).toBe(false)
    expect(await inPage(page, async ({ client }) => (await client.from('accounts').select('name')).statusText)).toBe(
      'OK',
    )
  })

  test('a line that hung is the page’s again as soon as it answers, though the browser goes on asking leave for what was given up', async () => {
    await stopTime(device)
    const page = await open()
    let asked = 0
    site.line.by(() => {
      asked += 1
      return never()
    })
    const reading = inPage(page, async ({ client }) => {
      const reads = Array.from({ length: 12 }, (_, i) => client.from('accounts').select('name').range(i, i))
      return (await Promise.all(reads)).map(({ status }) => status)
    })
    await settles(() => asked).toBe(3)
    await page.clock.runFor(5100)
    expect(new Set(await reading)).toEqual(new Set([0]))
    site.line.by()
    await settles(async () => {
      await page.clock.runFor(500)
      return inPage(page, ({ data }) => data.RN_DATA.wasOffline)
    }).toBe(false)
  })

  test('a line that hung is there again as soon as it answers, also for who has gone from page to page meanwhile', async () => {
    const page = await open()
    site.line.by(never)
    for (let pages = 0; pages < 5; pages++) {
      const reading = inPage(page, ({ client }) =>
        Promise.all(Array.from({ length: 4 }, (_, i) => client.from('accounts').select('name').range(i, i))),
      )
      await settles(() => page.evaluate(() => Number(sessionStorage.getItem('rn.unheard')))).toBeGreaterThan(1)
      await Promise.all([expect(reading).rejects.toThrow(), page.reload()])
    }
    site.line.by()
    await settles(() =>
      inPage(page, async ({ client }) => (await client.from('accounts').select('name')).statusText),
    ).toBe('OK')
  })

  test('an outage is noticed also once the device’s clock was set back', async () => {
    await device.clock.install()
    const page = await open()
    const read = () => inPage(page, async ({ client }) => (await client.from('rn_visits').select('id')).status)
    const isOffline = () => inPage(page, ({ data }) => data.RN_DATA.wasOffline)
    // Other requests are answered, so one failure doesn't mean that there is no signal.
    site.line.by(async ({ path }, go) => (path.startsWith('/rest/v1/rn_visits') ? undefined : go()))
    await read()
    await settles(isOffline).toBe(false)
    await page.clock.setSystemTime(Date.now() - 86_400_000)
    await site.line.cut()
    await read()
    await settles(isOffline).toBe(true)
  })

  test('a page that waits for a busy backend is not without signal', async () => {
    await stopTime(device)
    const page = await open()
    const waiting: (() => void)[] = []
    site.line.by(async ({ method, path }, go) => {
      if (method === 'GET' && path.startsWith('/rest/')) await new Promise<void>(done => waiting.push(done))
      return go()
    })
    const asked = inPage(page, async ({ client }) => {
      const answers = await Promise.all(
        Array.from({ length: 3 }, (_, i) =>
          client
            .from('accounts')
            .select()
            .limit(i + 1),
        ),
      )
      return answers.map(({ statusText }) => statusText)
    })
    await settles(() => waiting.length).toBe(3)
    for (const seconds of [6, 5]) {
      const told = page.waitForResponse(/health/)
      await page.clock.runFor(seconds * 1000)
      await told
      await quiet(page, () => waiting.length)
    }
    site.line.by()
    for (const go of waiting) go()
    expect(new Set(await asked)).toEqual(new Set(['OK']))
    expect(await heard(page)).toEqual([])
  })

  test('whoever asks for the signal while that is being asked already gets the same answer', async () => {
    const page = await open()
    await inPage(page, async ({ client }) => (await client.from('accounts').select('name')).status)
    site.line.by(async () => {
      await new Promise(done => setTimeout(done, 500))
      return undefined
    })
    const isOffline = await inPage(page, async ({ data }) => {
      void data.rnProbe()
      await data.rnProbe()
      return data.RN_DATA.wasOffline
    })
    expect(isOffline).toBe(true)
  })

  test('a long answer has as long as it keeps arriving, and no longer', async () => {
    await stopTime(device)
    const page = await open()
    // Answers arrive in twelve pieces, one every six seconds. The second answer breaks off after its third piece.
    await page.evaluate(() => {
      const send = window.fetch
      let answers = 0
      window.fetch = async (input, init) => {
        if (!(input as string | URL).toString().includes('/rn_history_visits')) return send(input, init)
        const lost = answers++ ? 3 : Infinity
        const text = JSON.stringify([{ units: 'x'.repeat(100) }])
        const body = new ReadableStream<Uint8Array>({
          start(pieces) {
            init!.signal!.addEventListener('abort', () => pieces.error(new Error('cut off')))
            for (let n = 0; n < Math.min(12, lost); n++)
              setTimeout(() => {
                pieces.enqueue(new TextEncoder().encode(text.slice(n * 10, n < 11 ? n * 10 + 10 : undefined)))
                if (n === 11) pieces.close()
              }, n * 6000)
          },
        })
        return new Response(body, { headers: { 'content-type': 'application/json' } })
      }
    })
    const read = () =>
      inPage(page, async ({ client }) => {
        const { data, error } = await client.from('rn_history_visits').select('units')
        return error?.message ?? data
      })
    const whole = read()
    await pass(page, 66)
    expect(await whole).toEqual([{ units: 'x'.repeat(100) }])
    const part = read()
    await pass(page, 41)
    expect(await page.evaluate('RN_DATA.wasOffline')).toBe(false)
    await pass(page, 2)
    expect(await part).toBe('No signal')
  })
})

describe('the device database', () => {
  test('an older one keeps its reads, the copy is pruned by age, and a lost connection is made anew', async () => {
    await device.addInitScript(() => {
      if (sessionStorage.getItem('made')) return
      sessionStorage.setItem('made', '1')
      const old = indexedDB.open('runsheet', 1)
      old.onupgradeneeded = () => {
        const reads = old.result.createObjectStore('reads', { keyPath: 'k' })
        reads.createIndex('at', 'at')
        for (let at = 0; at < 812; at++) reads.put({ k: `read ${at}`, at, v: { data: at, count: null } })
      }
      old.onsuccess = () => old.result.close()
    })
    const page = await open()
    expect(
      await inPage(page, async ({ data: { rnReads, rnOutbox } }) => {
        const before = [
          await rnReads.size(),
          await rnOutbox.count(),
          await rnReads.prune(),
          await rnReads.prune(),
          await rnReads.size(),
        ]
        return [...before, await rnReads.get('read 11'), (await rnReads.get('read 12'))?.v.data]
      }),
    ).toEqual([812, 0, 12, 0, 800, undefined, 12])

    const browser = await device.newCDPSession(page)
    await browser.send('Storage.clearDataForOrigin', { origin: new URL(site.url).origin, storageTypes: 'indexeddb' })
    const [store] = round.stores
    expect(
      await inPage(
        page,
        async ({ data: { rnOutbox } }, { label, payload }) => {
          const job = await rnOutbox.add('visit-save', label, payload)
          return !!job && (await rnOutbox.count())
        },
        aCount(store!, round.rep, day, [1, 2]),
      ),
    ).toBe(1)
  })

  test('a connection that is taken from under a write costs no later one', async () => {
    const page = await open()
    const browser = await device.newCDPSession(page)
    const write = (times: number) =>
      inPage(
        page,
        async ({ data: { rnTx } }, times) => {
          let written: unknown
          for (let at = 0; at < times; at++)
            written = await rnTx('outbox', 'readwrite', store => store.put({ id: 'job', at }))
          return written
        },
        times,
      )
    const writing = write(60)
    await browser.send('Storage.clearDataForOrigin', { origin: new URL(site.url).origin, storageTypes: 'indexeddb' })
    await writing
    expect(await write(1)).toBe('job')
  })

  test('where there is none, reads fail honestly and nobody is told that work is safe', async () => {
    await device.addInitScript(() => {
      IDBFactory.prototype.open = () => {
        throw new DOMException('Not here.', 'SecurityError')
      }
    })
    const page = await open()
    const read = () => inPage(page, async ({ client }) => (await client.from('accounts').select('name')).status)
    expect(await read()).toBe(200)
    await site.line.cut()
    expect(await read()).toBe(0)
    expect(await inPage(page, save, aCount(round.stores[0]!, round.rep, day, [1]))).toMatchObject({ told: 'lost' })
    expect(await inPage(page, ({ data }) => data.rnOutbox.summary())).toEqual({
      held: 0,
      asks: 0,
      oldest: null,
      now: expect.any(Number),
      failed: 0,
      docs: 0,
      unsigned: 0,
      open: 0,
      isSignedOut: false,
    })
  })
})

describe('held work', () => {
  const hold = (page: Page, jobs: (Count | HeldPaper)[]) =>
    inPage(
      page,
      async ({ data: { rnOutbox } }, held) => {
        for (const [i, { label, payload }] of held.entries()) {
          const job = await ('docs' in label
            ? rnOutbox.add('invoice', label, payload as never)
            : rnOutbox.add('visit-save', label, payload as never))
          // Nobody does two things in one millisecond, but a test may.
          await rnOutbox.update({ ...job!, at: job!.at + i + 1 })
        }
      },
      jobs,
    )
  const allGone = (page: Page) => passUntil(page, async () => !(await jobs(page)).length)
  const drain = (page: Page) => inPage(page, ({ data }) => data.rnOutboxDrain('a test'))
  const jobs = (page: Page) =>
    inPage(page, async ({ data }) =>
      (await data.rnOutbox.all()).map(({ label, status, attempts }) => [label.account, status, attempts]),
    )

  function aWholeCall(store = round.stores[0]!): [Count, HeldPaper] {
    const count = aCount(store, round.rep, day, [2, 3])
    const paper = somePaper(count, round.rep)
    for (const doc of paper.payload.docs) Object.assign(doc, sign(doc, 'Pat'), { submit: submit(doc, round.rep) })
    return [count, paper]
  }
  const landed = {
    visits: [{ day, status: 'complete', counted: [2, 3] }],
    documents: [
      {
        kind: 'product',
        status: 'signed',
        document_no: expect.stringMatching(/^MS-\d{6}$/),
        received_by: 'Pat',
        lines: [2, 3],
        paid: [25],
        moved: [-2, -3],
      },
      {
        kind: 'oem',
        status: 'signed',
        document_no: expect.stringMatching(/^MS-\d{6}$/),
        received_by: 'Pat',
        lines: [2, 3],
        paid: [],
        moved: [],
      },
    ],
  }

  test('goes by itself once the backend answers, oldest first and a count before its paper', async () => {
    await stopTime(device)
    const page = await open()
    await site.line.cut()
    const [count, paper] = aWholeCall()
    expect(await inPage(page, save, count)).toMatchObject({ told: 'held' })
    await hold(page, [paper, aCount(round.stores[1]!, round.rep, day, [4])])
    await pass(page, 30)
    expect(await jobs(page)).toEqual([
      ['Alder Ford', 'held', 0],
      ['Alder Ford', 'held', 0],
      ['Birch Auto', 'held', 0],
    ])
    await heard(page)
    await site.line.mend()
    await allGone(page)
    await settles(() => page.evaluate('heard')).toEqual([
      ['rn-data-online', undefined],
      ['rn-outbox-sent', { sent: 3, refused: 0, names: ['Alder Ford', 'Birch Auto'], docs: 2, why: 'back online' }],
    ])
    const file = await onFile(site.backend, round)
    expect(file).toMatchObject({
      ...landed,
      visits: [...landed.visits, { store: 'Birch Auto', counted: [4] }],
      signers: [{ name: 'Pat' }],
    })
  })

  test('money that its invoice was paid with waits no longer, also without signal', async () => {
    const page = await open()
    const store = round.stores[0]!
    const { id: invoice_id } = await aDocument(site.backend, store, { status: 'void' })
    const taken = { method: 'check', amount: 20, received_on: day, week_ending: day }
    const { id: account_id, distributor_id } = store
    await aRow(site.backend, 'rn_payments', { distributor_id, account_id, invoice_id, ...taken })
    const waiting = () =>
      inPage(page, async ({ data, client }, id) => (await data.rnWaitingMoney(client, id)).data?.length, account_id)
    expect(await waiting()).toBe(1)
    await hold(page, aWholeCall())
    await drain(page)
    await site.line.cut()
    expect(await waiting()).toBe(0)
  })

  test.each([
    ['the browser asks again by itself', false],
    ['the line is dead from there on', true],
  ])('lands once, whichever answer is lost: %s', async (_, dies) => {
    const page = await open()
    let calls = 0
    let lost = 0
    site.line.by(async (call, go) => {
      // Not counted: on a slow machine, the page also asks whether the backend answers at all.
      if (call.method === 'OPTIONS' || call.path.endsWith('/health')) return go()
      calls += 1
      const answer = lost && calls > lost && dies ? undefined : await go()
      return calls === lost ? undefined : answer
    })
    // The first round loses nothing, and tells how many answers there are to lose.
    let answers = 0
    for (let which = 0; which <= answers; which++) {
      const store = await anotherStore(site.backend, round, `Store ${which}`)
      await hold(page, aWholeCall(store))
      for (let tries = 0; tries < 20 && (await jobs(page)).length; tries++) {
        calls = 0
        lost = tries ? 0 : which
        await inPage(page, ({ data }) => data.rnBackOnline())
        await drain(page)
        answers ||= calls
      }
      expect(await onFile(site.backend, round, store), `answer ${which}`).toMatchObject(landed)
    }
    // One answer to the count, and one to its paper with signature and payment.
    expect(answers).toBe(2)
  })

  test('signed again, paper has its last signature and one payment, however far the first had come', async () => {
    const page = await open()
    let calls = 0
    let last = Infinity
    // Not counted: on a slow machine, the page also asks whether the backend answers at all.
    const isAsked = ({ method, path }: Call) => method !== 'OPTIONS' && !path.endsWith('/health')
    site.line.by((call, go) => (isAsked(call) && ++calls > last ? Promise.resolve(undefined) : go()))
    let all = 0
    for (last = Infinity; last >= 0; last = last === Infinity ? all : last - 1) {
      const store = await anotherStore(site.backend, round, `Store ${last}`)
      const [count, paper] = aWholeCall(store)
      const [doc] = paper.payload.docs
      await hold(page, [count])
      calls = -1000
      await inPage(page, ({ data }) => data.rnBackOnline())
      await drain(page)
      await hold(page, [paper])
      calls = 0
      await drain(page)
      all ||= calls
      // In every other round, the second signature has a payment of its own, as if it was given in another tab.
      Object.assign(doc!, sign({ ...doc!, payment: last % 2 ? doc!.payment : null }, 'Sue', 250))
      calls = -1000
      await inPage(page, ({ data }) => data.rnBackOnline())
      await inPage(page, ({ data, client }, given) => data.rnSendInvoiceJob(client, given), paper.payload)
      await drain(page)
      const { documents } = await onFile(site.backend, round, store)
      expect(documents[0], `after ${last} calls`).toMatchObject({
        status: 'signed',
        received_by: 'Sue',
        paid: [250],
        moved: [-2, -3],
      })
    }
    expect(all).toBe(1)
  })

  test('of two who had one call signed the second hears that both documents are', async () => {
    const page = await open()
    const [count, first] = aWholeCall()
    const second = somePaper(count, round.rep)
    for (const doc of second.payload.docs) Object.assign(doc, sign(doc, 'Sue'))
    await inPage(page, save, count)
    const told = await inPage(
      page,
      async ({ data, client }, papers) => {
        await data.rnSendInvoiceJob(client, papers[0]!)
        const answer = await data.rnSendInvoiceJob(client, papers[1]!)
        return answer.ok && answer.followed?.docs.map(({ kind, says, signed_at }) => [kind, says.length, !!signed_at])
      },
      [first.payload, second.payload],
    )
    expect(told).toEqual(['product', 'oem', 'product', 'oem'].map(kind => [kind, 2, true]))
  })

  test('paper whose order was taken back meanwhile is gone once it is sent, and nobody is led to it', async () => {
    const page = await open()
    const count = aCount(round.stores[0]!, round.rep, day, [2])
    const { payload } = somePaper(count, round.rep, [])
    count.payload.rows[0]!.ordered = 0
    await inPage(page, save, count)
    const sent = await inPage(page, ({ data, client }, given) => data.rnSendInvoiceJob(client, given), payload)
    expect(sent).toMatchObject({ firstId: null, followed: { gone: [{ id: payload.docs[0]!.head.id }] } })
  })

  const isSave = ({ method, path }: Pick<Call, 'method' | 'path'>) =>
    method === 'POST' && path.startsWith('/rest/v1/rpc/rn_visit_save')

  test.each([
    ['the signal is gone again', 'held'],
    ['the older one is stuck on the line', 'sent'],
  ])('saved again while it is on its way, the newer count wins: %s', async (_, told) => {
    await stopTime(device)
    const page = await open()
    const [store] = round.stores
    await site.line.cut()
    const five = aCount(store!, round.rep, day, [5])
    await inPage(page, save, five)
    await site.line.mend()
    let release = () => {}
    const held = new Promise<void>(done => {
      release = done
    })
    const sending = new Promise<void>(reached => {
      site.line.by(async ({ method, path }, go) => {
        if (!isSave({ method, path })) return go()
        // From here on, either no other request gets through, or all others do. The save itself has no answer for now.
        site.line.by(told === 'held' ? async () => undefined : undefined)
        const answer = told === 'held' ? await go() : undefined
        reached()
        await held
        return answer ?? go()
      })
    })
    const draining = drain(page)
    await sending
    // In the case without signal, the page was closed and opened in between, so its sheet has another id for the same call.
    const nine = aCount(store!, round.rep, day, [9], told === 'held' ? undefined : five.payload)
    const saving = inPage(page, save, nine)
    // The new save waits two seconds for the older one, which is still being sent.
    await page.clock.runFor(2500)
    expect(await saving).toEqual({ told, visit: five.payload.head.id })
    release()
    expect(await draining).toEqual({ sent: 0, refused: 0 })
    expect(await jobs(page)).toEqual([['Alder Ford', 'held', 0]])
    site.line.by()
    await allGone(page)
    expect(await jobs(page)).toEqual([])
    expect((await onFile(site.backend, round)).visits).toMatchObject([{ id: five.payload.head.id, counted: [9] }])
  })

  test.each([
    ['the wifi dies after it had answered', () => true, 14],
    ['one request is swallowed, and everything else answered', isSave, 29],
  ])('takes a save that gets no answer, and sends it later: %s', async (_, isLost, seconds) => {
    await stopTime(device)
    const page = await open()
    await inPage(page, async ({ client }) => {
      await client.from('rn_invoices').select('id')
    })
    const later = slowLine(page, call => (isLost(call) ? Infinity : 0))
    const saving = inPage(page, save, aCount(round.stores[0]!, round.rep, day, [5]))
    await settles(later.waiting).toBe(1)
    await later(seconds)
    expect(await jobs(page)).toEqual([])
    await later(2)
    expect(await saving).toMatchObject({ told: 'held' })
    site.line.by()
    // Cutting the connection drops the request that still waits, so it can't arrive later.
    await site.line.cut()
    await site.line.mend()
    await allGone(page)
    expect((await onFile(site.backend, round)).visits).toMatchObject([{ counted: [5] }])
  })

  const html = { 'content-type': 'text/html' }
  const json = { 'content-type': 'application/json' }
  test.each([
    ['a bad gateway', 502, html],
    ['a gateway that waited in vain', 504, json],
    ['a host that finds its origin gone', 522, {}],
    ['a paused project', 540, json],
    ['a proxy that has lost its way', 404, html],
    ['wifi that wants to be signed into', 200, html],
  ])('waits while something else answers in the backend’s place: %s', async (_, status, type) => {
    await stopTime(device)
    const page = await open()
    const stores = () => inPage(page, async ({ client }) => (await client.from('accounts').select('name')).statusText)
    expect(await stores()).toBe('OK')
    await copied(page)
    await hold(page, [aCount(round.stores[1]!, round.rep, day, [4])])
    site.line.by(async ({ headers }) => ({
      status,
      headers: {
        ...type,
        'access-control-allow-origin': headers.origin,
        'access-control-allow-headers': '*, authorization',
      },
      body: Buffer.from('{"message":"no backend"}'),
    }))
    expect(await stores()).toBe('cached')
    expect(await inPage(page, save, aCount(round.stores[0]!, round.rep, day, [5]))).toMatchObject({ told: 'held' })
    await drain(page)
    await pass(page, 30)
    expect((await heard(page)).map(([name]) => name)).not.toContain('rn-data-online')
    expect(await jobs(page)).toEqual([
      ['Alder Ford', 'held', 0],
      ['Birch Auto', 'held', 0],
    ])
    site.line.by()
    await allGone(page)
    expect((await onFile(site.backend, round)).visits).toMatchObject([{ counted: [5] }, { counted: [4] }])
  })

  test('is not made of a save on a slow line', async () => {
    await stopTime(device)
    const page = await open()
    await inPage(page, async ({ client }) => {
      await client.from('rn_invoices').select('id')
    })
    const later = slowLine(page, () => 7)
    let told = ''
    const saving = inPage(page, save, aCount(round.stores[0]!, round.rep, day, [5])).then(outcome => {
      told = outcome.told
    })
    while (!told) await later(1)
    await saving
    expect([told, await heard(page)]).toEqual(['sent', []])
  })

  test('leaves in minutes that have ten seconds of signal each, and what is signed goes first', async () => {
    await stopTime(device)
    const page = await open()
    const unsigned = round.stores.map(store => aCount(store, round.rep, day, [1]))
    const signed = []
    // More work than can be sent in one minute.
    for (let i = 0; i < 14; i++) signed.push(...aWholeCall(await anotherStore(site.backend, round, `Signed ${i}`)))
    await hold(page, [...unsigned, ...signed])
    let second = 0
    const later = slowLine(page, () => (second % 60 < 50 ? Infinity : 1))
    await page.reload()
    const pass = async (minutes: number) => {
      for (const end = second + 60 * minutes; second < end; second++) await later(1)
      return (await jobs(page)).map(([store]) => store)
    }
    const left = await pass(1)
    expect(left.slice(0, 2)).toEqual(['Alder Ford', 'Birch Auto'])
    expect(left.length).toBeLessThan(2 + signed.length)
    expect(await pass(3)).toEqual([])
  })

  test('leaves a shelf as the last call at its store made it, whichever of them is signed', async () => {
    const page = await open()
    const [store] = round.stores
    const calls = [rnAddDays(day, -1), day].map((on, i) => {
      const count = aCount(store!, round.rep, on, [2, 3])
      const { id, part_no } = store!.shelf[0]!
      const { account_id, distributor_id, updated_at } = count.payload.head
      count.payload.parRows = [{ id, part_no, account_id, distributor_id, updated_at, par: 4 + i, active: true }]
      return count
    })
    const paper = somePaper(calls[1]!, round.rep)
    for (const doc of paper.payload.docs) Object.assign(doc, sign(doc, 'Pat'))
    await hold(page, [...calls, paper])
    expect(await drain(page)).toEqual({ sent: 3, refused: 0 })
    expect(
      await site.backend.sql('select par::float from rn_account_products where id = $1', [store!.shelf[0]!.id]),
    ).toEqual([{ par: 5 }])
  })

  test('leaves on a line whose answers take twenty seconds, and the page goes on with its copies', async () => {
    await stopTime(device)
    const page = await open()
    await hold(page, [aCount(round.stores[1]!, round.rep, day, [4]), ...aWholeCall()])
    const later = slowLine(page, () => 20)
    await page.reload()
    for (let second = 0; second < 180 && (await jobs(page)).length; second++) await later(1)
    expect(await jobs(page)).toEqual([])
    expect(await inPage(page, ({ data }) => data.RN_DATA.wasOffline)).toBe(true)
    expect(await onFile(site.backend, round)).toMatchObject({ ...landed, visits: [...landed.visits, { counted: [4] }] })
  })

  test('goes from a page that did not notice the outage, when the one that did is closed', async () => {
    await stopTime(device)
    const [page, other] = [await open(), await open()]
    await site.line.cut()
    expect(await inPage(page, save, aCount(round.stores[0]!, round.rep, day, [5]))).toMatchObject({ told: 'held' })
    await page.close()
    await pass(other, 10)
    expect(await jobs(other)).toEqual([['Alder Ford', 'held', 0]])
    await site.line.mend()
    await allGone(other)
    expect((await onFile(site.backend, round)).visits).toMatchObject([{ counted: [5] }])
  })

  test('that the system has deleted is named until somebody has read it, and no store is called ready', async () => {
    await site.line.cut()
    const page = await open()
    await hold(page, aWholeCall())
    const readyKey = await inPage(page, ({ data }) => data.RN_READY_KEY)
    await page.evaluate(key => {
      localStorage.setItem(key, '{"a store": 1}')
      return new Promise((done, failed) => {
        const request = indexedDB.deleteDatabase('runsheet')
        request.onsuccess = done
        request.onerror = failed
      })
    }, readyKey)
    const said = async (reads: boolean) => {
      const told = (await open()).locator('#rnSay')
      await settles(() => told.textContent()).toContain(`Alder Ford, ${day} · 2 documents, 2 signed · $25.00 paid`)
      if (reads) await told.getByRole('button').click()
    }
    await said(false)
    await said(true)
    const list = () => page.evaluate(keys => keys.map(key => localStorage.getItem(key)), ['rn.held', readyKey])
    await settles(list).toEqual([null, null])
  })

  test('takes a line off its call also when the device has an older copy of the call', async () => {
    await stopTime(device)
    const page = await open()
    const [store] = round.stores
    const both = aCount(store!, round.rep, day, [5, 6])
    expect(await inPage(page, save, both)).toMatchObject({ told: 'sent' })
    await copied(page)
    site.line.by(async ({ method, path }, go) =>
      method === 'GET' && path.startsWith('/rest/v1/rn_visit_lines') ? undefined : go(),
    )
    expect(await inPage(page, save, aCount(store!, round.rep, day, [5], both.payload))).toMatchObject({ told: 'sent' })
    site.line.by()
    await allGone(page)
    expect((await onFile(site.backend, round)).visits).toMatchObject([{ counted: [5] }])
  })

  test('has the browser asked to keep it, at every sign-in and before there is any', async () => {
    await device.addInitScript(() => {
      const held: number[] = []
      Object.assign(window, { held })
      StorageManager.prototype.persist = async () => {
        held.push(await window.rnOutbox!.count())
        return true
      }
    })
    const page = await open()
    const password = await givePassword(site.backend, round.rep)
    await inPage(
      page,
      ({ client, session }, { email, password }) =>
        session.rnSignIn(
          client,
          email,
          password,
          null,
          () => {},
          () => {},
        ),
      { email: round.rep.email, password },
    )
    await settles(() => page.evaluate('held')).toEqual([0])
    await hold(page, [aCount(round.stores[0]!, round.rep, day, [5])])
    await settles(() => page.evaluate('held.slice(0, 2)')).toEqual([0, 0])
  })

  test('waits for a login, and counts nothing against itself meanwhile', async () => {
    await stopTime(device)
    const page = await open()
    await hold(page, [aCount(round.stores[0]!, round.rep, day, [5])])
    const login = await storedLogin(page)
    // Signed out, and then with a login that the backend does not know.
    for (const stored of [null, { ...login, access_token: login.access_token.slice(0, -6) + 'AAAAAA' }]) {
      await storeLogin(page, stored)
      for (let i = 0; i < 3; i++) {
        await page.reload()
        await pass(page, 10)
      }
      expect(await jobs(page)).toEqual([['Alder Ford', 'held', 0]])
    }
    await inPage(
      page,
      async ({ client }, stored) => {
        await client.auth.setSession(stored)
      },
      login,
    )
    await allGone(page)
    expect(await jobs(page)).toEqual([])
  })

  test('is set aside after three refusals, its paper with it, and the rest goes', async () => {
    const page = await open()
    const [count, paper] = aWholeCall()
    count.payload.head.account_id = round.distributor
    await hold(page, [count, paper, aCount(round.stores[1]!, round.rep, day, [4])])
    expect([await drain(page), await drain(page), await drain(page), await drain(page)]).toEqual([
      { sent: 1, refused: 1 },
      { sent: 0, refused: 1 },
      { sent: 0, refused: 1 },
      { sent: 0, refused: 0 },
    ])
    expect(await jobs(page)).toEqual([
      ['Alder Ford', 'failed', 3],
      ['Alder Ford', 'held', 0],
    ])
    expect(
      await inPage(page, async ({ data }) => [
        (await data.rnOutbox.all())[0]!.lastError,
        (await data.rnOutbox.summary()).failed,
      ]),
    ).toEqual(['That store has been deleted meanwhile.', 1])
  })

  test('that is turned away before it reaches the backend keeps nothing else', async () => {
    const page = await open()
    const [alder, birch] = round.stores as [Store, Store]
    const cedar = await anotherStore(site.backend, round, 'Cedar')
    site.line.by(async ({ path, body }, go) =>
      path.includes('rn_visit_save') && [alder, birch].some(({ id }) => String(body).includes(id))
        ? { status: 503, headers: { ...json, 'access-control-allow-origin': '*' }, body: Buffer.from('{}') }
        : go(),
    )
    await hold(
      page,
      [alder, birch, cedar].map(store => aCount(store, round.rep, day, [4])),
    )
    for (let pass = 0; pass < 3; pass++) await drain(page)
    await settles(() => jobs(page)).toEqual([
      ['Alder Ford', 'held', 0],
      ['Birch Auto', 'held', 0],
    ])
  })

  test('that alone gets no answer is sent again every few seconds, not without a pause', async () => {
    await stopTime(device)
    const page = await open()
    await hold(page, [aCount(round.stores[0]!, round.rep, day, [4])])
    let sends = 0
    site.line.by(async (call, go) => {
      if (!call.path.includes('rn_visit_save')) return go()
      sends += 1
      return { status: 503, headers: { ...json, 'access-control-allow-origin': '*' }, body: Buffer.from('{}') }
    })
    await drain(page)
    await pass(page, 20)
    expect(sends).toBeGreaterThan(2)
    expect(sends).toBeLessThan(10)
    site.line.by()
    await allGone(page)
  })

  test('that was set aside is tried again once its login may do something else, and not before', async () => {
    const page = await open()
    const alder = round.stores[0]!
    const place = (territory: string) =>
      site.backend.sql('update accounts set territory_id = $1 where id = $2', [territory, alder.id])
    const { id: elsewhere } = await aTerritory(site.backend, round.distributor, { name: 'Elsewhere' })
    await hold(page, aWholeCall())
    await place(elsewhere)
    for (let i = 0; i < 3; i++) expect(await drain(page)).toEqual({ sent: 0, refused: 1 })
    expect(await drain(page)).toEqual({ sent: 0, refused: 0 })
    // Another change of the login's rights, which doesn't open the store Alder: the held work is tried once more and refused.
    await anotherStore(site.backend, round, 'Cedar')
    expect([await drain(page), await drain(page)]).toEqual([
      { sent: 0, refused: 1 },
      { sent: 0, refused: 0 },
    ])
    await place(round.territory)
    expect(await drain(page)).toEqual({ sent: 2, refused: 0 })
    expect(await onFile(site.backend, round, alder)).toMatchObject(landed)
  })

  test('for a store that went as a copy lands at the one that was kept, with what joins its shelf', async () => {
    const page = await open()
    const [copy, kept] = round.stores as [Store, Store]
    const [count, paper] = aWholeCall(copy)
    const { id: account_id, distributor_id } = copy
    count.payload.newShelfRows = [{ account_id, distributor_id, part_no: 'M-1', par: 4 }]
    count.payload.parRows = [{ id: copy.shelf[0]!.id, account_id, distributor_id, part_no: 'K7-5', par: 9 }]
    await hold(page, [count, paper])
    const admin = await site.backend.login({ role: 'distributor_admin', distributor_id })
    const gone = await admin.client.rpc('rn_account_delete', { p_id: copy.id, p_copy_of: kept.id })
    expect([gone.error, gone.data]).toEqual([null, null])
    expect(await drain(page)).toEqual({ sent: 2, refused: 0 })
    expect(await onFile(site.backend, round, kept)).toMatchObject(landed)
    const shelf = 'select part_no, par::int from rn_account_products where account_id = $1 order by part_no'
    expect(await site.backend.sql(shelf, [kept.id])).toEqual([
      { part_no: 'K7-5', par: 6 },
      { part_no: 'K9-1', par: 6 },
      { part_no: 'M-1', par: 4 },
    ])
  })

  test('that a clock a day ahead has dated reads right once that is known, and stays so when that other day has come', async () => {
    const now = Date.now()
    await stopTime(device, now)
    const page = await open()
    const aDay = 86_400_000
    const [today, yesterday] = [now, now - aDay].map(at =>
      new Date(at).toLocaleDateString('sv', { timeZone: 'America/Denver' }),
    ) as [string, string]
    /** Stores what an answer tells of the time: when it came, and how far the device's clock is ahead of the real time. */
    const tell = (heard: number, ahead: number) =>
      page.evaluate(clock => localStorage.setItem('rn.clock', clock), JSON.stringify({ heard, ahead }))
    const days = () =>
      inPage(page, async ({ data: { rnOutbox } }) => {
        const [job] = await rnOutbox.all()
        return [job!.label.visit_date, (await rnOutbox.get(job!.id))!.label.visit_date]
      })
    await tell(now - aDay - 3_600_000, 0)
    await hold(page, [aCount(round.stores[0]!, round.rep, today, [5])])
    expect(await days()).toEqual([today, today])
    await tell(now - aDay, aDay)
    expect(await days()).toEqual([yesterday, today])
    await inPage(page, ({ data }) => data.rnOutbox.correctDates())
    await tell(now + aDay, -2 * aDay)
    expect(await days()).toEqual([yesterday, yesterday])
  })

  test('that 1.1.0 has dated in 2084, by a clock that was right again, is on its day without a question', async () => {
    const page = await open()
    const dayOn = (moment: number) => page.evaluate(at => new Date(at).toLocaleDateString('sv'), moment)
    const now = Date.now()
    await page.evaluate(
      clock => localStorage.setItem('rn.clock', clock),
      JSON.stringify({ heard: now - 60_000, ahead: -now }),
    )
    await hold(page, [aCount(round.stores[0]!, round.rep, await dayOn(2 * now), [5])])
    const held = await inPage(page, async ({ data: { rnOutbox } }) => {
      const [job] = await rnOutbox.all()
      return [job!.label.visit_date, (await rnOutbox.summary()).asks]
    })
    expect(held).toEqual([expect.toBeOneOf([await dayOn(now), await dayOn(Date.now())]), 0])
  })

  test('stays whose it is when it gets its day, whoever is signed in by then', async () => {
    const page = await open()
    const enter = (id: string) => page.evaluate(who => localStorage.setItem('rn.lastUid', who), id)
    await enter('Rae')
    await hold(page, aWholeCall())
    await enter('Moe')
    const owners = await inPage(page, async ({ data: { rnOutbox } }) => {
      const [count] = await rnOutbox.all()
      await rnOutbox.moveToDay(count as never, '2026-10-12')
      return (await rnOutbox.all()).map(({ by, label }) => [by, label.visit_date])
    })
    expect(owners).toEqual(Array(2).fill(['Rae', '2026-10-12']))
  })

  test('waits for whoever did it, and for a function that is not there yet, and neither costs it a try', async () => {
    const page = await open()
    const mine = await storedLogin(page)
    const enter = async ({ id }: Login, login: StoredLogin) => {
      await page.evaluate(id => localStorage.setItem('rn.lastUid', id), id)
      await storeLogin(page, login)
    }
    const thrice = async () => [await drain(page), await drain(page), await drain(page)]
    const none = { sent: 0, refused: 0 }
    await enter(round.rep, mine)
    await hold(page, aWholeCall())

    const other = (await aRound(site.backend, ['Cedar Motors'])).rep
    await enter(other, JSON.parse(loginOf(other)[loginKey]!) as StoredLogin)
    expect(await thrice()).toEqual([none, none, none])

    await enter(round.rep, mine)
    site.line.by(async ({ method, path }, pass) =>
      method === 'POST' && path.endsWith('/rn_visit_save')
        ? {
            status: 404,
            headers: { 'content-type': 'application/json', 'access-control-allow-origin': '*' },
            body: Buffer.from('{"message":"Could not find the function","code":"PGRST202"}'),
          }
        : pass(),
    )
    expect(await thrice()).toEqual([none, none, none])
    site.line.by()
    expect(await drain(page)).toEqual({ sent: 2, refused: 0 })
  })

  // The auth client tries for half a minute, rests for one, and tries again.
  test.each([40, 95])(
    'an hour without signal ends the login: %i s later the signal brings a new one, and nobody is refused',
    async seconds => {
      await stopTime(device)
      const page = await open()
      await endLogin(page)
      await site.line.cut()
      await page.reload()
      await inPage(page, ({ client, session }) => {
        document.body.innerHTML = '<div id="login"><p id="loginMsg"></p></div>'
        session.rnSessionGuard(client, () => true)
        void client.from('accounts').select('name').then()
      })
      await pass(page, seconds)
      expect(await page.locator('#login').getAttribute('style')).toBeNull()
      expect(await during(page, inPage(page, save, aCount(round.stores[0]!, round.rep, day, [5])))).toMatchObject({
        told: 'held',
      })

      const refused: string[] = []
      page.on('response', answer => {
        if (answer.status() === 401) refused.push(answer.url())
      })
      await site.line.mend()
      await allGone(page)
      expect(await jobs(page)).toEqual([])
      expect(await inPage(page, async ({ client }) => (await client.from('accounts').select('name')).statusText)).toBe(
        'OK',
      )
      expect(refused).toEqual([])
    },
  )
})
