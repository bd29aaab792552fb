// The built application and a backend on two ports, and a real browser in front of them.
import { join } from 'node:path'
import { chromium, type Browser, type BrowserContext, type BrowserContextOptions, type Page } from 'playwright-core'
import { serveFiles, type FileServer } from '../../backend/files.ts'
import { testBackend, type Login, type TestBackend } from '../backend/kit.ts'
import { findChromium } from './browser.ts'

export interface TestSite {
  backend: TestBackend
  /** Where the application is served. */
  url: string
  files: FileServer
  browser: Browser
  /** A device of its own: nothing stored, nobody signed in. */
  device(options?: BrowserContextOptions): Promise<BrowserContext>
  /** Lets this device find somebody signed in, as if they had typed their password here. */
  signIn(device: BrowserContext, login: Login): Promise<void>
  stop(): Promise<void>
}

export const tablet: BrowserContextOptions = { viewport: { width: 820, height: 1180 }, hasTouch: true, isMobile: true }

export async function testSite(): Promise<TestSite> {
  const backend = await testBackend()
  const files = await serveFiles({ dir: join(import.meta.dirname, '../../dist'), settings: { url: backend.url, key: backend.keys.publishable } })
  const browser = await chromium.launch({ executablePath: findChromium() })
  return {
    backend, files, browser, url: files.url,
    device: options => browser.newContext({ baseURL: files.url, viewport: { width: 1280, height: 800 }, locale: 'en-US', timezoneId: 'America/Denver', ...options }),
    async signIn(device, login) {
      const session = { access_token: login.token, refresh_token: `none-${login.id}`, token_type: 'bearer', expires_in: 3600, expires_at: Math.floor(Date.now() / 1000) + 3600, user: { id: login.id, email: login.email, aud: 'authenticated', role: 'authenticated', app_metadata: {}, user_metadata: {}, created_at: new Date().toISOString() } }
      const key = `sb-${new URL(backend.url).hostname.split('.')[0]}-auth-token`
      await device.addInitScript(([name, value]) => {
        if (!sessionStorage.getItem('signed-in-by-test')) localStorage.setItem(name!, value!)
        sessionStorage.setItem('signed-in-by-test', '1')
      }, [key, JSON.stringify(session)])
    },
    async stop() {
      await browser.close()
      await files.close()
      await backend.stop()
    },
  }
}

/** Everything that went wrong on a page without anybody seeing it. */
export function troubleOn(page: Page): string[] {
  const trouble: string[] = []
  page.on('pageerror', error => trouble.push(String(error)))
  return trouble
}
