// A slow line for a page. It counts how often somebody on the page has to wait for answers.
import type { Page, Route } from 'playwright-core'

/** How many milliseconds an answer takes in the basement of a dealership. */
const delay = 400

interface SlowLine {
  /** Lets all requests through until the page sends no more. */
  rest(): Promise<void>
  /**
   * Does `act`, and answers the requests of each wait, until the page is `done`, or without that until it sends no more. Answers are held back until
   * the page can do nothing more without them, and then come all at once. That makes one wait, however busy the machine is.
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
  /** How many requests wait for the server, on a good line. */
  let underway = 0

  async function pass(route: Route): Promise<void> {
    underway += 1
    // The page may have cancelled the request, or be closed.
    await route.continue().catch(() => {})
    await route
      .request()
      .response()
      .catch(() => {})
    underway -= 1
  }
  // Requests to `health` don't count. Pages send them when an answer takes long, as on a busy machine, to find out whether there is signal.
  await page.route(/\/(rest|auth|functions)\/v1\/(?!health)/, async route => {
    if (isSlow) held.push(route)
    else await pass(route)
  })

  /** Waits until the page has done all that it can do without further answers. */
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
        // The browser was just going to another page.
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
