// What every page test is built on: a site for the file, and devices for each test. A test fails on any error that its pages throw.
//
//   const { site, open } = frame()
//   const page = await open('visit.html', { who: rep, now: '2026-10-13T09:00', ...tablet })
//   const tab = await open('visit.html', page.context())   // the same device; anything else is another one
//
// `frame` is called in the test file itself: a module that several test files import is loaded once, and would start a site for the first one only.
import type { BrowserContext, BrowserContextOptions, Page } from 'playwright-core'
import { afterAll, afterEach, beforeAll, expect } from 'vitest'
import type { Login } from '../backend/kit.ts'
import { agree, keep, loginOf, stopTime, testSite, type TestSite } from './kit.ts'

export interface Device extends BrowserContextOptions {
  /** Who is signed in there from the start, without the form. */
  who?: Login
  /** What the device's clock shows when the test begins, as in `2026-10-13T09:00`. Without it the clock is right. */
  now?: string
  /** The device's clock is wrong: the backend shows the real time, and not that of the device. */
  isWrong?: boolean
  /** Time passes only when the test lets it: `page.clock.runFor(…)`. */
  stopped?: boolean
  /** What the application finds in the device's storage. */
  stored?: Record<string, string>
  /** Pages slide and fade, and the loading bar shows. Both are off otherwise, because they take time. */
  moves?: boolean
}

export interface Frame {
  /** Started before the file's own `beforeAll`. */
  site: TestSite
  /** Makes a device without opening a page, where a test has to prepare something first. */
  device: (options?: Device) => Promise<BrowserContext>
  /** Opens a page on a device of its own, or as one more tab on the device that is given. */
  open: (address: string, on?: Device | BrowserContext) => Promise<Page>
}

/** The moment at which a clock in `timeZone` shows the time `shown`. */
function instantOf(shown: string, timeZone = 'America/Denver'): number {
  const there = (at: number) => Date.parse(`${new Date(at).toLocaleString('sv-SE', { timeZone })}Z`)
  const guess = Date.parse(`${shown}Z`)
  return guess + guess - there(guess)
}

/** Hides the loading bar. Without a graphics card, its animation takes a fifth of all that a page costs. */
function hideBar(): void {
  const sheet = new CSSStyleSheet()
  sheet.replaceSync('#rnLoadBar { visibility: hidden }')
  document.adoptedStyleSheets.push(sheet)
}

export function frame(options?: Parameters<typeof testSite>[0]): Frame {
  const site = {} as TestSite
  let devices: BrowserContext[] = []
  let trouble: string[] = []

  beforeAll(async () => {
    Object.assign(site, await testSite(options))
  })
  afterAll(() => site.stop?.())
  afterEach(async () => {
    await Promise.all(devices.map(device => device.close()))
    for (const line of [site.line, site.files]) {
      line.by()
      await line.mend()
    }
    const seen = trouble
    devices = []
    trouble = []
    expect(seen).toEqual([])
  })

  async function device({
    who,
    now,
    isWrong,
    stopped,
    stored,
    moves,
    ...options
  }: Device = {}): Promise<BrowserContext> {
    // A device's own copy of the application takes longer than most tests, so service workers are off, unless a test asks for them.
    const made = await site.device({ serviceWorkers: 'block', ...options })
    devices.push(made)
    // Scripts that a test prepares for its pages also run on the blank page before them, and may fail there.
    made.on('weberror', error => {
      const { stack } = error.error()
      if (error.page()?.url() !== 'about:blank') trouble.push(stack ?? String(error.error()))
    })
    const time = now ? instantOf(now, options.timezoneId) : Date.now()
    if (stopped) await stopTime(made, time)
    else if (now) await made.clock.install({ time })
    if (!isWrong) await made.addInitScript(agree)
    await keep(made, { ...(who ? loginOf(who) : {}), ...(moves ? {} : { 'rn.motion': 'off' }), ...stored })
    if (!moves) await made.addInitScript(hideBar)
    return made
  }

  return {
    site,
    device,
    async open(address, on = {}) {
      const page = await ('newPage' in on ? on : await device(on)).newPage()
      await page.goto(address)
      return page
    },
  }
}

/** Does what a browser does that translates a page: texts read differently afterwards, unless the page keeps them from being translated. */
export const translate = (page: Page): Promise<void> =>
  page.locator('button, option, td').evaluateAll(all => {
    for (const one of all as HTMLElement[])
      if (one.translate && !one.childElementCount) one.textContent = one.textContent.replace(/\w/, 'ñ$&')
  })

/** The text that an element shows, on one line. */
export async function words(page: Page, selector: string): Promise<string> {
  const element = page.locator(selector)
  let text = await element.innerText()
  // The rows of a long list have no text until the browser has drawn them. An observer is called after that, also while a page's time is stopped.
  if (!text && (await element.textContent())) {
    await element.evaluate(row => new Promise<void>(done => new IntersectionObserver(() => done()).observe(row)))
    text = await element.innerText()
  }
  return text.replace(/\s+/g, ' ').trim()
}

/** The texts of elements that reach beyond the left or right edge of the screen, where people don't notice them. */
export const besideScreen = (page: Page, selector: string) =>
  page.locator(selector).evaluateAll(all => {
    // A phone shrinks a page that is too wide. Its `innerWidth` is then the page's width, not the screen's.
    const { clientWidth } = document.documentElement
    return all
      .filter(one => one.checkVisibility())
      .filter(one => one.getBoundingClientRect().left < 0 || one.getBoundingClientRect().right > clientWidth)
      .map(one => one.textContent.trim())
  })
