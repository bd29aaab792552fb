// A line on which every answer takes its time, and what somebody on a page waits for there.
import type { Page, Route } from 'playwright-core'

/** What an answer takes in the basement of a dealership. */
const delay = 400

interface SlowLine {
  /** Lets everything through until the page asks for nothing more. */
  rest(): Promise<void>
  /**
   * What was asked at each wait, until the page is `done`; without that until it asks for nothing more. All answers that are underway come
   * together, once the page can do nothing more without them: so it is a count, however busy the machine is.
   */
  waits(act: () => Promise<unknown>, done?: () => Promise<boolean>): Promise<string[][]>
}

const nameOf = (route: Route) => {
  const request = route.request()
  return `${request.method()} ${new URL(request.url()).pathname.replace(/^\/(rest\/v1\/)?/, '')}`
}

export async function slowLineOf(page: Page): Promise<SlowLine> {
  let held: Route[] = []
  let isSlow = false
  let underway = 0

  async function pass(route: Route): Promise<void> {
    underway += 1
    // The page may have called it off, or be gone.
    await route.continue().catch(() => {})
    await route
      .request()
      .response()
      .catch(() => {})
    underway -= 1
  }
  // Whether anything answers at all is asked whenever an answer takes long, as it does on a busy machine.
  await page.route(/\/(rest|auth|functions)\/v1\/(?!health)/, async route => {
    if (isSlow) held.push(route)
    else await pass(route)
  })

  /** The page has done whatever it can do by now. */
  async function still(): Promise<void> {
    for (let looks = 0; looks < 4; looks++) {
      const asked = held.length
      await new Promise(done => setTimeout(done, delay / 4))
      const isIdle = await page
        .evaluate(async () => {
          await Promise.all([window.RN_DATA?.cache(), window.rnOutbox?.count(), navigator.locks.query()])
          await new Promise<unknown>(done => requestIdleCallback(done))
          return document.readyState === 'complete'
        })
        // Just then it went on to another page.
        .catch(() => false)
      if (!isIdle || underway || held.length > asked) looks = -1
    }
  }

  return {
    async rest() {
      isSlow = false
      await Promise.all(held.splice(0).map(pass))
      await still()
    },
    async waits(act, done) {
      isSlow = true
      const began = act()
      if (!done) await began
      const waited: string[][] = []
      for (const end = Date.now() + 120_000; Date.now() < end;) {
        await still()
        if (done ? await done() : !held.length) {
          await began
          return waited
        }
        if (held.length) waited.push(held.map(nameOf))
        await Promise.all(held.splice(0).map(pass))
      }
      throw new Error(`It did not come to its end after ${waited.length} waits:\n${waited.map(String).join('\n')}`)
    },
  }
}
