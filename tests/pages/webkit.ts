// WebKit, the engine of every browser on an iPad. Playwright drives only a WebKit of its own making. The one that Debian has is driven by the W3C's
// WebDriver protocol, and needs a screen, which exists in memory only.
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import type { Readable } from 'node:stream'
import { install, onPath } from '../install.ts'
import { freePort } from '../port.ts'

/** Installs WebKit and the screen where they are missing and can be installed. */
export const readyWebKit = () =>
  (!!onPath('WebKitWebDriver') || install('webkit2gtk-driver')) && (!!onPath('Xvfb') || install('xvfb'))

export interface WebKit {
  open(address: string): Promise<unknown>
  back(): Promise<unknown>
  /** Runs a function in the page. It travels as text: it knows its arguments and nothing else. */
  run<R, A extends unknown[]>(act: (...given: A) => R, ...given: A): Promise<Awaited<R>>
  /** Clicks on an element, once it shows and isn't disabled. */
  click(selector: string): Promise<unknown>
  /** Clicks on a box, and presses these keys. */
  type(selector: string, keys: string): Promise<unknown>
  /** Draws a line in an element. Its places are counted in pixels from the element's middle. */
  draw(selector: string, ...places: [number, number][]): Promise<unknown>
  stop(): Promise<void>
}

/** Starts a browser with nothing stored, its window as large as a tablet held upright. */
export async function startWebKit(): Promise<WebKit> {
  const screen = spawn('Xvfb', ['-displayfd', '3', '-screen', '0', '1280x1280x24'], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
  })
  const [display] = await once(screen.stdio[3] as Readable, 'data')
  const port = await freePort()
  const driver = spawn('WebKitWebDriver', [`--port=${port}`], {
    stdio: 'ignore',
    env: {
      ...process.env,
      GDK_BACKEND: 'x11',
      DISPLAY: `:${String(display).trim()}`,
      TZ: 'America/Denver',
      LC_ALL: 'en_US.UTF-8',
    },
  })

  async function send<T>(method: string, path: string, body?: object): Promise<T> {
    const answer = await fetch(`http://127.0.0.1:${port}/session${path}`, { method, body: JSON.stringify(body) })
    const { value } = (await answer.json()) as { value: T }
    if (!answer.ok) throw new Error(`${path} ${JSON.stringify(body)}: ${JSON.stringify(value)}`)
    return value
  }

  /** Tries something until it succeeds: the driver and pages take their time. */
  async function succeeds<T>(act: () => Promise<T>): Promise<T> {
    for (const end = Date.now() + 30_000; ; await new Promise(done => setTimeout(done, 50))) {
      try {
        return await act()
      } catch (error) {
        if (Date.now() > end) throw error
      }
    }
  }

  const { sessionId } = await succeeds(() => send<{ sessionId: string }>('POST', '', { capabilities: {} }))
  const tell = <T>(what: string, body: object = {}) => send<T>('POST', `/${sessionId}/${what}`, body)
  const find = (selector: string) => tell<Record<string, string>>('element', { using: 'css selector', value: selector })
  const click = (selector: string) =>
    succeeds(async () => tell(`element/${Object.values(await find(`${selector}:not(:disabled)`))[0]}/click`))
  const act = (type: string, actions: object[]) => tell('actions', { actions: [{ type, id: type, actions }] })
  await tell('window/rect', { width: 820, height: 1180 })

  return {
    open: url => tell('url', { url }),
    back: () => tell('back'),
    run: (script, ...args) => tell('execute/sync', { script: `return (${script.toString()})(...arguments)`, args }),
    click,
    async type(selector, keys) {
      await click(selector)
      await act(
        'key',
        keys.split('').flatMap(value => ['keyDown', 'keyUp'].map(type => ({ type, value }))),
      )
    },
    async draw(selector, ...places) {
      const origin = await find(selector)
      const [start, ...rest] = places.map(([x, y]) => ({ type: 'pointerMove', origin, x, y, duration: 50 }))
      await act('pointer', [start!, { type: 'pointerDown', button: 0 }, ...rest, { type: 'pointerUp', button: 0 }])
    },
    async stop() {
      await send('DELETE', `/${sessionId}`)
      driver.kill()
      screen.kill()
    },
  }
}
