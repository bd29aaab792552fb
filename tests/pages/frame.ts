// What every page test stands on: a site for the file, devices for each test, and nothing that goes wrong unseen.
//
//   const { site, open } = frame()
//   const page = await open('visit.html', { who: rep, now: '2026-10-13T09:00', ...tablet })
//   const tab = await open('visit.html', page.context())   // the same device; anything else is another one
//
// Called in the test file itself: what several files import is loaded once, and would ready the first of them only.
import type { BrowserContext, BrowserContextOptions, Page } from 'playwright-core'
import { afterAll, afterEach, beforeAll, expect } from 'vitest'
import type { Login } from '../backend/kit.ts'
import { agree, keep, loginOf, stopTime, testSite, type TestSite } from './kit.ts'

export interface Device extends BrowserContextOptions {
  /** Signed in there already, without the form. */
  who?: Login
  /** What the clock shows there when the test begins, as in `2026-10-13T09:00`. It is right without it. */
  now?: string
  /** And the backend's clock shows another time: else it agrees with the device's. */
  isWrong?: boolean
  /** Time passes only when the test lets it: `page.clock.runFor(…)`. */
  stopped?: boolean
  /** What the application finds in the device's storage. */
  stored?: Record<string, string>
  /** Pages slide and fade, and the bar of a load that lasts can be seen. */
  moves?: boolean
}

export interface Frame {
  /** Up before the file's own `beforeAll`. */
  site: TestSite
  /** For what a test has to arrange before the first page opens. */
  device: (options?: Device) => Promise<BrowserContext>
  /** Opens a page on a device of its own, or as one more tab on the device that is given. */
  open: (address: string, on?: Device | BrowserContext) => Promise<Page>
}

/** The moment at which a clock in that zone shows this. */
function instantOf(shown: string, timeZone = 'America/Denver'): number {
  const there = (at: number) => Date.parse(`${new Date(at).toLocaleString('sv-SE', { timeZone })}Z`)
  const guess = Date.parse(`${shown}Z`)
  return guess + guess - there(guess)
}

/** Drawn by the processor, its way across the screen is a fifth of what a page costs. */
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
    // The copy that a device makes of the application takes longer than most tests: who needs it says so.
    const made = await site.device({ serviceWorkers: 'block', ...options })
    devices.push(made)
    // What a test prepares for its pages may fail on the blank one before them.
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

/** What can be read there, on one line. */
export const words = (page: Page, selector: string) =>
  page
    .locator(selector)
    .innerText()
    .then(text => text.replace(/\s+/g, ' ').trim())

/** What stands beside the screen, where nobody sees that it could be pushed into sight. */
export const besideScreen = (page: Page, selector: string) =>
  page.locator(selector).evaluateAll(all => {
    // A phone shows a page that is too wide smaller, and calls that its window.
    const { clientWidth } = document.documentElement
    return all
      .filter(one => one.checkVisibility())
      .filter(one => one.getBoundingClientRect().left < 0 || one.getBoundingClientRect().right > clientWidth)
      .map(one => one.textContent.trim())
  })
