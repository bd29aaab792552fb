// The built application and a backend on two ports, and a real browser in front of them.
import {
  chromium,
  type Browser,
  type BrowserContext,
  type BrowserContextOptions,
  type Page,
  type Request,
} from 'playwright-core'
import { expect } from 'vitest'
import { hashPassword } from '../../backend/auth/passwords.ts'
import { serveFiles } from '../../backend/files.ts'
import { testBackend, type Login, type TestBackend } from '../backend/kit.ts'
import { findChromium } from './browser.ts'
import { built, dist } from './built.ts'
import { lineTo, type Line } from './line.ts'

export interface TestSite {
  backend: TestBackend
  /** Where the application is served. */
  url: string
  /** The devices' lines to the application's files and to the backend: either can fail alone. */
  files: Line
  line: Line
  browser: Browser
  /** From now on the application is served from this folder. */
  update(dir: string): Promise<void>
  /** A device of its own: nothing stored, nobody signed in. */
  device(options?: BrowserContextOptions): Promise<BrowserContext>
  stop(): Promise<void>
}

export const tablet: BrowserContextOptions = { viewport: { width: 820, height: 1180 }, hasTouch: true, isMobile: true }
export const phone: BrowserContextOptions = { ...tablet, viewport: { width: 390, height: 800 } }

export async function testSite(options?: Parameters<typeof testBackend>[0]): Promise<TestSite> {
  const [backend, browser] = await Promise.all([
    testBackend(options),
    chromium.launch({ executablePath: findChromium() }),
  ])
  const line = await lineTo(backend.url)
  const settings = { url: `http://127.0.0.1:${line.port}`, key: backend.keys.publishable }
  let server = await serveFiles({ dir: dist, settings })
  const files = await lineTo(server.url)
  const url = `http://localhost:${files.port}/`
  return {
    backend,
    files,
    line,
    browser,
    url,
    async update(dir) {
      const before = server
      server = await serveFiles({ dir, settings })
      files.to(server.url)
      await before.close()
    },
    async device(options) {
      const device = await browser.newContext({
        baseURL: url,
        viewport: { width: 1280, height: 800 },
        locale: 'en-US',
        timezoneId: 'America/Denver',
        ...options,
      })
      return device.on('page', watch)
    },
    async stop() {
      await browser.close()
      await Promise.all([files.close(), line.close()])
      await server.close()
      await backend.stop()
    },
  }
}

/** Waits until the device has its copy of the application. From then on its service worker's timers run `pace` times as fast. */
export async function waitForCopy(page: Page, pace: number): Promise<void> {
  await page.evaluate(async () => {
    if (!navigator.serviceWorker.controller)
      await new Promise(done => navigator.serviceWorker.addEventListener('controllerchange', done))
  })
  await page
    .context()
    .serviceWorkers()[0]!
    .evaluate(times => {
      const wait = setTimeout
      Object.assign(globalThis, {
        setTimeout: (act: () => void, ms: number, given: unknown) => wait(act, ms / times, given),
      })
    }, pace)
}

/** Where the application's client stores who has signed in. */
export const loginKey = 'sb-127-auth-token'

/** What the client stores there for a login. It stays valid at any time that a test sets. */
export function loginOf({ id, email, token }: Omit<Login, 'client'>): Record<string, string> {
  const user = {
    id,
    email,
    aud: 'authenticated',
    role: 'authenticated',
    app_metadata: {},
    user_metadata: {},
    created_at: new Date().toISOString(),
  }
  const ends = { expires_in: 3600, expires_at: Date.parse('2100-01-01') / 1000 }
  return {
    [loginKey]: JSON.stringify({
      access_token: token,
      refresh_token: `none-${id}`,
      token_type: 'bearer',
      ...ends,
      user,
    }),
  }
}

/** Puts this into a device's storage before its first page opens: once, so that pages may change it. */
export const keep = (device: BrowserContext, items: Record<string, string>) =>
  device.addInitScript(given => {
    if (location.origin === 'null' || localStorage.getItem('test.kept')) return
    for (const [key, value] of Object.entries({ ...given, 'test.kept': 'yes' })) localStorage.setItem(key, value)
  }, items)

/** Leaves no room in a device's key storage. */
export const fillStorage = (page: Page) =>
  page.evaluate(() => {
    for (let size = 2 ** 20; size; size = Math.floor(size / 2)) {
      try {
        for (let i = 0; ; i++) localStorage.setItem(`${size}.${i}`, 'x'.repeat(size))
      } catch {
        // Half as much may still fit.
      }
    }
  })

/** Gives a login a password, so that a test can sign in with the form. */
export async function givePassword(backend: TestBackend, login: Login, password = 'route 66'): Promise<string> {
  await backend.sql('update auth.users set encrypted_password = $2 where id = $1', [
    login.id,
    await hashPassword(password),
  ])
  return password
}

/** The shared scripts as a page's own code has them, and a client. */
export interface Tools {
  data: typeof import('../../public/data/index.ts')
  session: typeof import('../../public/session/index.ts')
  client: import('../../public/data/index.ts').Client
}

/** A page of nothing but this markup and the shared scripts, at `/bare.html`; `start` runs at every load. */
export async function barePage(
  { files }: TestSite,
  device: BrowserContext,
  markup = '',
  start: (tools: Tools) => unknown = () => {},
  address = 'bare.html',
): Promise<Page> {
  const body = Buffer.from(
    built(`<!doctype html><title>Bare</title><link rel="stylesheet" href="look.css"><body>${markup}<script src="settings.js"></script><script type="module">
    import * as data from './data.js'
    import * as session from './session.js'
    window.tools = { data, session, client: data.rnClient(RN_BACKEND.url, RN_BACKEND.key) };
    (${start.toString()})(window.tools)
  </script>`),
  )
  // The page comes from a real server. A browser doesn't let a page that the test only makes up reach the servers on this machine.
  files.by(async ({ path }, pass) =>
    path.startsWith('/bare.html')
      ? { status: 200, headers: { 'content-type': 'text/html; charset=utf-8' }, body }
      : pass(),
  )
  const page = await device.newPage()
  await page.goto(address)
  return page
}

/** The requests of each page that have no answer yet. */
const underway = new WeakMap<Page, Set<Request>>()

export const requestsOn = (page: Page): string[] =>
  [...(underway.get(page) ?? [])].map(request => `${request.method()} ${request.url()}`)

export function watch(page: Page): void {
  const asked = new Set<Request>()
  page.on('request', request => asked.add(request))
  for (const end of ['requestfinished', 'requestfailed'] as const)
    page.on(end as 'requestfinished', request => asked.delete(request))
  underway.set(page, asked)
}

/** From now on, a press on a button gives the focus to what is around it, if that can take it, as in Safari. */
export const pressAsInSafari = (page: Page) =>
  page.evaluate(() =>
    addEventListener('mousedown', event => {
      const button = (event.target as Element).closest('button')
      if (!button) return
      event.preventDefault()
      const around = button.parentElement!.closest<HTMLElement>('[tabindex]')
      if (around) around.focus({ preventScroll: true })
      else (document.activeElement as HTMLElement).blur()
    }),
  )

/** Runs something in a bare page. The function travels as text: it knows its arguments and nothing else. */
export const inPage = <R, A>(page: Page, act: (tools: Tools, given: A) => R, given?: A): Promise<Awaited<R>> =>
  page.evaluate(`(${act.toString()})(window.tools, ${JSON.stringify(given)})`)

/** Asks until the answer is right. A page takes its time where much runs at once. */
export const settles = <T>(ask: () => T) => expect.poll(ask, { timeout: 30_000 })

/** Prints a page, and answers on which sheets each of these elements is. Each is put into a link, because a PDF lists nothing else plainly. */
export async function sheetsOf(page: Page, ...selectors: string[]): Promise<{ sheets: number; on: number[][] }> {
  await page.evaluate(
    all =>
      all.forEach((selector, i) => {
        const link = document.createElement('a')
        link.href = `https://mark-${i}.example/`
        const place = document.querySelector(selector)!
        link.append(...place.childNodes)
        place.append(link)
      }),
    selectors,
  )
  const paper = (await page.pdf({ preferCSSPageSize: true })).toString('latin1')
  const parts = [...paper.matchAll(/(\d+) 0 obj([^]*?)endobj/g)].map(([, id, part]) => ({ id: id!, part: part! }))
  const sheets = parts.flatMap(({ part }) =>
    /\/Type \/Page\b/.test(part)
      ? [(/\/Annots \[([^\]]*)/.exec(part)?.[1] ?? '').split(' 0 R').map(id => id.trim())]
      : [],
  )
  const marked = (i: number) => parts.filter(({ part }) => part.includes(`mark-${i}.example`)).map(({ id }) => id)
  return {
    sheets: sheets.length,
    on: selectors.map((_, i) => {
      const links = marked(i)
      return sheets.flatMap((own, n) => (links.some(id => own.includes(id)) ? [n + 1] : []))
    }),
  }
}

/** Puts a page into the background, as another application does. `false` brings it back. */
export const putAway = (page: Page, isAway = true): Promise<void> =>
  page.evaluate(hidden => {
    if (hidden) Object.defineProperty(document, 'hidden', { configurable: true, value: true })
    else Reflect.deleteProperty(document, 'hidden')
    document.dispatchEvent(new Event('visibilitychange'))
  }, isAway)

/** Does what an iPad does when it needs memory: the page ends in the background without running any more code, and is loaded again later. */
export async function drop(page: Page): Promise<void> {
  await putAway(page)
  await page.evaluate(() => {
    addEventListener('beforeunload', event => event.stopImmediatePropagation(), true)
    Object.assign(Storage.prototype, { setItem() {}, removeItem() {} })
  })
  await page.reload()
}

/** Waits until the device has written its copies of the answers. Tests cut the line only after that. */
export const copied = (page: Page) => page.evaluate(() => window.RN_DATA!.cache())

declare global {
  interface Window {
    /** How far the device's clock is ahead of the backend's, in milliseconds. */
    strays?: number
  }
}

/** Runs in a page. The backend's answers then show the time of the device's clock, so that it counts as right. `strays` makes it wrong. */
export function agree(): void {
  const told = Object.getOwnPropertyDescriptor(Headers.prototype, 'get')!.value as Headers['get']
  Headers.prototype.get = function get(name) {
    return name === 'date' ? new Date(Date.now() - (window.strays ?? 0)).toUTCString() : told.call(this, name)
  }
}

/** Time stands still on a page, or on every page that a device opens, until a test lets it pass. */
export async function stopTime({ clock }: Page | BrowserContext, at = Date.now()): Promise<void> {
  // The clock is installed an hour early, because it runs at once, and can't be paused at a moment that has passed.
  await clock.install({ time: at - 3_600_000 })
  await clock.pauseAt(at)
}

/** Today in the time zone of the tests, to be compared with the database's own day. In the last minute of a day it waits for the next one. */
export async function wholeDay(): Promise<string> {
  const dayIn = (ms: number) => new Date(Date.now() + ms).toLocaleDateString('sv', { timeZone: 'America/Denver' })
  while (dayIn(0) !== dayIn(60_000)) await new Promise(done => setTimeout(done, 1000))
  return dayIn(0)
}

/**
 * Waits until no more of a page's requests are unanswered than a test holds back. The page's own time limits are made for poor connections: on a slow
 * machine they would run out if time went on before that. Playwright's `finished()` is no way to wait for one answer: Chromium counts some requests as
 * canceled although the page has read the whole answer, and `finished()` then waits forever.
 */
export async function quiet(page: Page, heldUp = () => 0): Promise<void> {
  const asked = underway.get(page)
  for (let calm = 0; calm < 3; calm++) {
    // The device's own database and locks take their time, too.
    await page.evaluate(() => Promise.all([window.RN_DATA?.cache(), window.rnOutbox?.count(), navigator.locks.query()]))
    if (!asked || asked.size <= heldUp()) continue
    calm = -1
    await new Promise(done => setTimeout(done, 2))
  }
}

/**
 * Stops a page's time, once nothing is under way and the loading bar is gone. A test can then hold back a read for long, and the page doesn't give it
 * up.
 */
export async function holdTime(page: Page): Promise<void> {
  await quiet(page)
  await stopTime(page)
  await page.clock.runFor(2000)
}

/** Lets so many seconds pass on a page whose time is stopped. Not while a test holds back a request: this waits for every answer. */
export async function pass(page: Page, seconds: number): Promise<void> {
  for (let i = 0; i < seconds * 2; i++) {
    await page.clock.runFor(500)
    await quiet(page)
  }
}

/** Lets time pass until something is so, and no longer: what a page says may soon be gone again. */
export async function passUntil(page: Page, ask: () => Promise<boolean>): Promise<void> {
  await quiet(page)
  for (let i = 0; i < 200 && !(await ask()); i++) await pass(page, 0.5)
}

/** Lets time pass until the page is done with something. */
export async function during<T>(page: Page, doing: Promise<T>): Promise<T> {
  let done = false
  const end = () => {
    done = true
  }
  doing.then(end, end)
  await passUntil(page, async () => done)
  return doing
}
