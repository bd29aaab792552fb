import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { beforeAll, describe, expect, test } from 'vitest'
import type { Login } from '../backend/kit.ts'
import { frame, type Device } from './frame.ts'
import { aRound, type Round } from './held.ts'
import { barePage, copied, fillStorage, givePassword, inPage, quiet, settles, type Tools } from './kit.ts'
import { late } from './line.ts'

const { site, device } = frame()
let round: Round
let manager: Login
let password: string

beforeAll(async () => {
  round = await aRound(site.backend, ['Alder Ford', 'Birch Auto'])
  manager = await site.backend.login({ role: 'sales_manager', distributor_id: round.distributor, name: 'Sam' })
  password = await givePassword(site.backend, round.rep)
  await givePassword(site.backend, manager)
})

const card = readFileSync(join(import.meta.dirname, '../../public/parts/login.html'), 'utf8')
const markup = `${card}<input id="count"><output id="who"></output><output id="stores"></output>`

/** What every page does at its start, with one box to type into. */
function aPage({ client, session }: Tools): void {
  const part = (id: string) => document.getElementById(id) as HTMLInputElement
  sessionStorage.setItem('loads', String(Number(sessionStorage.getItem('loads')) + 1))
  let me: { id: string; name: string | null } | null = null
  const guard = session.rnSessionGuard(client, () => !!me)
  async function start() {
    const {
      data: { session: login },
    } = await client.auth.getSession()
    if (!login) return guard.showLogin()
    me = (await session.rnProfile(client, login)).data
    guard.hideLogin()
    part('who').textContent = me?.name ?? ''
    const { data } = await client.from('accounts').select('name').order('name')
    part('stores').textContent = data ? data.map(store => store.name).join(', ') || 'none' : 'not read'
  }
  part('signin')
    .closest('form')!
    .addEventListener('submit', event => {
      event.preventDefault()
      void session.rnSignIn(
        client,
        part('email').value,
        part('pass').value,
        me?.id,
        guard.hideLogin,
        () => void start(),
      )
    })
  void start()
}

const open = async (options?: Device, address?: string) => barePage(site, await device(options), markup, aPage, address)
/** One more tab of the same device. */
const another = (page: Page) => barePage(site, page.context(), markup, aPage)
const loads = (page: Page) => page.evaluate(() => Number(sessionStorage.getItem('loads')))
const shows = (page: Page) =>
  page.evaluate(() => ['who', 'stores'].map(id => document.getElementById(id)!.textContent).join(': '))
const cardSays = (page: Page) =>
  page.evaluate(
    () =>
      document.getElementById('login')!.style.display === 'flex' && document.getElementById('loginMsg')!.textContent,
  )
async function signIn(page: Page, { email }: Login): Promise<void> {
  await page.locator('#email').fill(email)
  await page.locator('#pass').fill(password)
  await page.locator('#signin').click()
}
const timedOut = 'Your session timed out. Sign in to carry on — nothing on screen has been lost.'

describe('whoever signs in', () => {
  test('the same person carries on where the session was lost, anybody else gets the page anew and none of what was read', async () => {
    const page = await open({}, 'bare.html?t=12&a=7#note')
    await settles(() => cardSays(page)).toBe('')
    await signIn(page, round.rep)
    await settles(() => shows(page)).toBe('Rae: Alder Ford, Birch Auto')
    await page.locator('#count').fill('5')

    const second = await another(page)
    await settles(() => shows(second)).toBe('Rae: Alder Ford, Birch Auto')
    await inPage(second, ({ client }) => client.auth.signOut())
    await settles(() => cardSays(page)).toBe(timedOut)
    expect(await page.locator('#email').inputValue()).toBe(round.rep.email)
    await page.emulateMedia({ media: 'print' })
    expect(await page.locator('#stores').isVisible()).toBe(false)
    await page.emulateMedia({ media: null })
    await signIn(page, round.rep)
    await settles(() => cardSays(page)).toBe(false)
    expect([
      await page.locator('#count').inputValue(),
      await page.locator('#pass').inputValue(),
      await loads(page),
    ]).toEqual(['5', '', 1])

    await inPage(second, ({ client }) => client.auth.signOut())
    await settles(() => cardSays(page)).toBe(timedOut)
    await inPage(second, ({ client }, given) => client.auth.signInWithPassword(given), {
      email: round.rep.email,
      password,
    })
    await settles(() => cardSays(page)).toBe(false)
    expect([await page.locator('#count').inputValue(), await loads(page)]).toEqual(['5', 1])

    const oneStore = () =>
      inPage(page, async ({ client }) => (await client.from('accounts').select('name').eq('name', 'Birch Auto')).data)
    expect(await oneStore()).toEqual([{ name: 'Birch Auto' }])
    await copied(page)
    await page.evaluate(
      () =>
        new Promise<void>(done => {
          const dashboard = indexedDB.open('rn-history')
          dashboard.onsuccess = () => {
            dashboard.result.close()
            done()
          }
        }),
    )
    await inPage(second, ({ client }) => client.auth.signOut())
    await settles(() => cardSays(page)).toBe(timedOut)
    await signIn(page, manager)
    await settles(() => page.url()).toBe(`${site.url}bare.html?a=7#note`)
    for (const tab of [page, second]) await settles(() => shows(tab)).toBe('Sam: none')
    expect((await page.evaluate(() => indexedDB.databases())).map(({ name }) => name)).toEqual(['runsheet'])
    await site.line.cut()
    for (const tab of [page, second]) {
      await tab.reload()
      await settles(() => shows(tab)).toMatch(/^Sam: (none|not read)$/)
    }
    expect(await oneStore()).toBe(null)
  })

  test.each([
    ['somebody else', false],
    ['somebody else, and then its own person again,', true],
  ])('a tab that slept while %s signed in leaves what was read since on the device', async (_, isBack) => {
    const tablet = await device()
    // The first tab hears of other logins only once it wakes.
    await tablet.addInitScript(() => {
      if (localStorage.getItem('test.slept')) return
      localStorage.setItem('test.slept', 'yes')
      const wakes = new Promise(wake => addEventListener('wake', wake))
      const listen = BroadcastChannel.prototype.addEventListener // oxlint-disable-line typescript/unbound-method
      BroadcastChannel.prototype.addEventListener = function (type: string, hear: EventListener) {
        listen.call(this, type, event => void wakes.then(() => hear(event)))
      }
    })
    const asleep = await barePage(site, tablet, markup, aPage)
    await signIn(asleep, round.rep)
    await settles(() => shows(asleep)).toBe('Rae: Alder Ford, Birch Auto')
    const stored = (tab: Page, store: string) =>
      inPage(
        tab,
        async ({ client }, name) => (await client.from('accounts').select('name').eq('name', name)).data,
        store,
      )
    // It falls asleep while it reads.
    const { asked, land } = late(site.line, 'Alder')
    const reading = stored(asleep, 'Alder Ford')
    await asked
    const page = await another(asleep)
    await inPage(page, ({ client }) => client.auth.signOut())
    await settles(() => cardSays(page)).toBe(timedOut)
    await signIn(page, manager)
    await settles(async () => [await loads(page), await shows(page)]).toEqual([2, 'Sam: none'])
    const [shown, stores] = isBack ? ['Rae: Alder Ford, Birch Auto', [{ name: 'Birch Auto' }]] : ['Sam: none', []]
    if (isBack) {
      await inPage(page, ({ client }) => client.auth.signOut())
      await settles(() => cardSays(page)).toBe(timedOut)
      await signIn(page, round.rep)
      await settles(() => shows(page)).toBe(shown)
    }
    expect(await stored(page, 'Birch Auto')).toEqual(stores)
    await copied(page)
    land()
    await reading
    await copied(asleep)
    await asleep.evaluate(() => dispatchEvent(new Event('wake')))
    // It shows the same before it has heard of anybody.
    if (isBack) await asleep.waitForTimeout(500)
    await settles(() => shows(asleep)).toBe(shown)
    await site.line.cut()
    expect(await stored(page, 'Birch Auto')).toEqual(stores)
    expect(await stored(page, 'Alder Ford')).toEqual(isBack ? [{ name: 'Alder Ford' }] : null)
  })

  test('nobody is shown what somebody else has read meanwhile, though the page never heard of them', async () => {
    const tablet = await device()
    await tablet.addInitScript(() => {
      BroadcastChannel.prototype.addEventListener = () => {}
    })
    const first = await barePage(site, tablet, markup, aPage)
    await signIn(first, manager)
    await settles(() => shows(first)).toBe('Sam: none')
    const second = await another(first)
    await inPage(second, ({ client }) => client.auth.signOut())
    await settles(() => cardSays(second)).toBe(timedOut)
    await signIn(second, round.rep)
    await settles(() => shows(second)).toBe('Rae: Alder Ford, Birch Auto')
    await copied(second)
    await inPage(second, ({ client }) => client.auth.signOut())
    await first.evaluate(() => document.dispatchEvent(new Event('visibilitychange')))
    await settles(() => cardSays(first)).toMatch(/^Your session timed out/)
    await signIn(first, manager)
    await settles(() => first.evaluate(() => localStorage.getItem('rn.lastUid'))).toBe(manager.id)
    await site.line.cut()
    expect(
      await inPage(first, async ({ client }) => (await client.from('accounts').select('name').order('name')).data),
    ).toBe(null)
  })

  test('a login that was left at an old address of the backend is not taken for the present one', async () => {
    const page = await open()
    await signIn(page, round.rep)
    await settles(() => shows(page)).toBe('Rae: Alder Ford, Birch Auto')
    await copied(page)
    // Browsers list keys in an order of their own, so one is made that comes first.
    await page.evaluate(() => {
      const keys = () => Object.keys(localStorage).filter(name => name.endsWith('-auth-token'))
      const [now] = keys()
      for (let i = 0; keys()[0] === now; i++) {
        localStorage.setItem(`sb-${i}-auth-token`, localStorage.getItem(now!)!)
        if (keys()[0] === now) localStorage.removeItem(`sb-${i}-auth-token`)
      }
    })
    await inPage(page, ({ client }) => client.auth.signOut())
    await settles(() => cardSays(page)).toBe(timedOut)
    await signIn(page, manager)
    await settles(() => page.evaluate(() => localStorage.getItem('rn.lastUid'))).toBe(manager.id)
    await settles(() => shows(page)).toBe('Sam: none')
  })

  test('a device that has signed in before lets its login in, however often a stranger has guessed since', async () => {
    const eve = await site.backend.login({ role: 'sales_manager', distributor_id: round.distributor, name: 'Eve' })
    await givePassword(site.backend, eve, password)
    const page = await open()
    await settles(() => cardSays(page)).toBe('')
    await signIn(page, eve)
    await settles(() => shows(page)).toBe('Eve: none')
    await inPage(page, ({ client }) => client.auth.signOut())
    await settles(() => cardSays(page)).toBe(timedOut)
    const { auth } = site.backend.anon
    const guess = async (word: string) =>
      (await auth.signInWithPassword({ email: eve.email, password: word })).error?.code
    for (let i = 0; i < 10; i++) expect(await guess('wrong')).toBe('invalid_credentials')
    expect(await guess(password)).toBe('over_request_rate_limit')
    await signIn(page, eve)
    await settles(() => cardSays(page)).toBe(false)
  })

  test('a page that waits for somebody begins when they sign in on another', async () => {
    const page = await open()
    const second = await another(page)
    for (const tab of [page, second]) await settles(() => cardSays(tab)).toBe('')
    expect(await second.evaluate(() => document.activeElement!.id)).toBe('email')
    // The first page notices the sign-in while the second one, where it happened, still reads who the person is.
    const { land } = late(site.line, 'profiles')
    await signIn(second, round.rep)
    await settles(() => shows(page)).toBe('Rae: Alder Ford, Birch Auto')
    land()
    await settles(() => shows(second)).toBe('Rae: Alder Ford, Birch Auto')
    expect([await cardSays(page), await loads(page), await loads(second)]).toEqual([false, 2, 1])
  })

  test('somebody without signal can sign out, also where nothing ever answers', async () => {
    const page = await open()
    await page.clock.install()
    await signIn(page, manager)
    await settles(() => shows(page)).toBe('Sam: none')
    site.line.by(() => new Promise(() => {}))
    await inPage(page, ({ client, session }) => {
      void session.rnSignOut(client)
    })
    await page.clock.runFor(10_000)
    await page.locator('#rnConfYes').click()
    await page.clock.runFor(10_000)
    await page.waitForURL('**/app.html')
    site.line.by()
    expect(await page.evaluate(() => Object.keys(localStorage).filter(key => key.endsWith('-auth-token')))).toEqual([])
    await page.goto('bare.html')
    await settles(() => cardSays(page)).toBe('')
    await site.line.cut()
    const refused = await inPage(page, ({ client, session }) =>
      session.rnSignIn(
        client,
        'a@b.com',
        'x',
        null,
        () => {},
        () => {},
      ),
    )
    expect(refused?.message).toBe('No signal. Try again when you are back in signal.')
  })

  test('a device whose key storage is full takes another person all the same', async () => {
    const page = await open()
    await signIn(page, manager)
    await settles(() => shows(page)).toBe('Sam: none')
    await inPage(page, ({ client }) => client.auth.signOut())
    await fillStorage(page)
    const before = await loads(page)
    const state = async () => [(await loads(page)) - before, await shows(page)]
    await signIn(page, round.rep)
    await settles(state).toEqual([1, 'Rae: Alder Ford, Birch Auto'])
    await quiet(page)
    await page.reload()
    await settles(state).toEqual([2, 'Rae: Alder Ford, Birch Auto'])
    await quiet(page)
    expect((await loads(page)) - before).toBe(2)
  })

  test('a browser that keeps nothing lets somebody in for as long as the page stands', async () => {
    const forgetful = await device()
    await forgetful.addInitScript(() => {
      const keep = Storage.prototype.setItem // oxlint-disable-line typescript/unbound-method
      Storage.prototype.setItem = function (key, value) {
        if (key !== 'loads') throw new DOMException('Not here.', 'QuotaExceededError')
        keep.call(this, key, value)
      }
    })
    const page = await barePage(site, forgetful, markup, aPage)
    await signIn(page, round.rep)
    await settles(() => shows(page)).toBe('Rae: Alder Ford, Birch Auto')
    expect(await cardSays(page)).toBe(false)
  })

  test('a login that the backend refuses brings the card up with its e-mail', async () => {
    const page = await open()
    await signIn(page, round.rep)
    await settles(() => shows(page)).toBe('Rae: Alder Ford, Birch Auto')
    const refused = await page.evaluate(() => {
      const key = Object.keys(localStorage).find(name => name.endsWith('-auth-token'))!
      return [
        key,
        JSON.stringify({
          ...(JSON.parse(localStorage.getItem(key)!) as object),
          expires_at: 1,
          refresh_token: 'revoked',
        }),
      ] as const
    })
    const refuse = () => page.evaluate(([key, login]) => localStorage.setItem(key, login), refused)
    const card = async () => [await cardSays(page), await page.locator('#email').inputValue()]
    await page.reload()
    await settles(() => shows(page)).toBe('Rae: Alder Ford, Birch Auto')
    await refuse()
    await page.evaluate(() => document.dispatchEvent(new Event('visibilitychange')))
    await settles(card).toEqual([timedOut, round.rep.email])
    await refuse()
    await page.reload()
    await settles(async () => (await card())[1]).toBe(round.rep.email)
  })

  test('a request without a login brings the card up only where somebody was signed in', async () => {
    const page = await open()
    const ask = () => inPage(page, async ({ client }) => (await client.from('accounts').select('name')).status)
    await settles(() => cardSays(page)).toBe('')
    expect([await ask(), await cardSays(page)]).toEqual([401, ''])
    await signIn(page, round.rep)
    await settles(() => shows(page)).toBe('Rae: Alder Ford, Birch Auto')
    await page.evaluate(() => {
      for (const key of Object.keys(localStorage)) if (key.endsWith('-auth-token')) localStorage.removeItem(key)
    })
    expect(await ask()).toBe(401)
    await settles(() => cardSays(page)).toBe(timedOut)
  })

  test('a link signs nobody in, nor out', async () => {
    const page = await open()
    await signIn(page, round.rep)
    await settles(() => shows(page)).toBe('Rae: Alder Ford, Birch Auto')
    const {
      data: { session: theirs },
    } = await site.backend.anon.auth.signInWithPassword({ email: manager.email, password })
    const { access_token, refresh_token } = theirs!
    for (const type of ['magiclink', 'recovery']) {
      const link = { access_token, refresh_token, expires_in: '3600', token_type: 'bearer', type }
      await page.goto('about:blank')
      await page.goto(`bare.html#${new URLSearchParams(link)}`)
      await settles(() => shows(page)).toBe('Rae: Alder Ford, Birch Auto')
      await quiet(page)
      expect(await inPage(page, async ({ client }) => (await client.auth.getSession()).data.session?.user.id)).toBe(
        round.rep.id,
      )
    }
    expect(await inPage(page, ({ session }) => [session.RN_RECOVERY_LINK, location.hash])).toEqual([true, ''])
  })
})

test('a profile comes from the device at once, and a fact that changed meanwhile reloads the page once', async () => {
  const page = await open({ who: round.rep })
  await settles(() => shows(page)).toBe('Rae: Alder Ford, Birch Auto')
  const change = (column: string, value: string) =>
    site.backend.sql(`update profiles set ${column} = $2 where id = $1`, [round.rep.id, value])
  const state = async () => [
    await loads(page),
    await shows(page),
    await page.evaluate(() => (JSON.parse(localStorage.getItem('rn.me')!) as { emp_id: string }).emp_id),
  ]
  await change('emp_id', '77')
  await page.reload()
  await settles(state).toEqual([2, 'Rae: Alder Ford, Birch Auto', '77'])
  await change('name', 'Rae Lund')
  await page.reload({ waitUntil: 'commit' })
  await settles(state).toEqual([4, 'Rae Lund: Alder Ford, Birch Auto', '77'])
  await quiet(page)
  expect(await loads(page)).toBe(4)
  await change('name', 'Rae')
})

test('a password can be shown and hidden again', async () => {
  const page = await open()
  await page.locator('#pass').fill('secret')
  const eye = page.locator('#pass + button')
  const state = async () => [
    await page.locator('#pass').getAttribute('type'),
    await eye.getAttribute('aria-label'),
    await page.evaluate(() => document.activeElement?.id),
  ]
  await eye.click()
  expect(await state()).toEqual(['text', 'Hide the password', 'pass'])
  await eye.click()
  expect(await state()).toEqual(['password', 'Show the password', 'pass'])
  await inPage(page, ({ session }) => session.rnEyes())
  expect(await page.locator('#login button[title$="the password"]').count()).toBe(1)
})

describe('from page to page', () => {
  test('the way back outlives a rewritten address, and its message is said once', async () => {
    const page = await barePage(site, await device(), '', undefined, 'bare.html?t=1 2&a=7#shelf')
    const from = await inPage(page, ({ session }) => session.rnReturnHere())
    expect(from).toBe(`&from=${encodeURIComponent('bare.html?t=1%202&a=7#shelf')}`)
    await page.goto(`bare.html?i=5${from}`)
    expect(
      await inPage(page, ({ session }) => {
        const before = history.length
        session.rnPushView({ t: 1, i: 5, a: '' })
        session.rnPushView({ t: 1, i: 5 })
        const found = [location.search, history.length - before, session.rnParam('from'), session.rnReturnUrl()]
        session.rnReturnTo(session.rnReturnUrl()!, 'Submitted.')
        return found
      }),
    ).toEqual(['?t=1&i=5', 1, null, 'bare.html?t=1 2&a=7#shelf'])
    await page.waitForURL('**/bare.html?t=1%202&a=7#shelf')
    expect(
      await inPage(page, ({ session }) => [session.rnTakeArrivalMessage(), session.rnTakeArrivalMessage()]),
    ).toEqual(['Submitted.', null])
  })

  test('a territory is picked under the bar, or switched, among those whose stores the login reads', async () => {
    const page = await barePage(
      site,
      await device({ who: round.rep }),
      '<header><nav></nav></header><div id="scope"></div>',
    )
    const [other] = await site.backend.sql<{ id: string }>(
      `insert into territories (distributor_id, name) values ($1, '<b>5') returning id`,
      [round.distributor],
    )
    const found = await inPage(
      page,
      async ({ client, session }, home) => {
        const { data } = await client.from('territories').select('id, name')
        const mine = async (role: string) =>
          (await session.rnMyTerritories(client, data!, role, null)).map(({ id }) => id)
        const lit = () => [...document.querySelectorAll('nav .on')].map(tab => tab.getAttribute('href'))
        session.rnNav('stock.html', 'distributor_admin')
        const above = lit()
        session.rnNav('calendar.html', 'fieldhand', null, home)
        session.rnScopeControl(document.getElementById('scope'), 'bare.html', home, data!, 'sales_manager')
        const panel = session.rnPickTerritory(data!, 'bare.html', 'A call is made on one account, in one territory')
        return {
          all: data!.length,
          rep: await mine('fieldhand'),
          admin: (await mine('distributor_admin')).length,
          lit: [above, lit()].flat(),
          below: panel.getBoundingClientRect().top === document.querySelector('header')!.getBoundingClientRect().bottom,
          picks: [...panel.querySelectorAll('.btn')].map(link => link.textContent),
          shown: document.querySelector<HTMLSelectElement>('#rnScope')!.value,
          offered: document.querySelector('#rnScope option')!.textContent,
        }
      },
      round.territory,
    )
    expect(found).toMatchObject({
      all: 2,
      rep: [round.territory],
      admin: 2,
      lit: ['app.html?v=orginv', `calendar.html?t=${round.territory}`],
      below: true,
      shown: round.territory,
      offered: 'Your territories',
    })
    expect(found.picks).toContain('Territory <b>5')
    await page.locator('#rnTerrPick .btn', { hasText: '<b>5' }).click()
    await page.waitForURL(`**/bare.html?t=${other!.id}`)
  })
})

test('a login that the server no longer knows is asked for again, however much of its time is left', async () => {
  const who = { ...round.rep, token: `${round.rep.token.slice(0, -6)}AAAAAA` }
  const page = await (await device({ who })).newPage()
  await page.goto('visit.html')
  await page.locator('#login').waitFor()
  expect(await page.locator('#loginMsg').textContent()).toMatch(/^Your session timed out/)
  await page.locator('#pass').fill(password)
  await page.locator('#signin').click()
  await page.locator('.view.on').waitFor()
  expect([await page.locator('#login').isVisible(), await page.locator('#noAccess').count()]).toEqual([false, 0])
})
