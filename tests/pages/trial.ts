// Small pages around the real head and header, to try the shared scripts on. Importing this brings the site up.
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { BrowserContext, BrowserContextOptions, Page } from 'playwright-core'
import { afterAll, afterEach, beforeAll, expect } from 'vitest'
import { testSite, troubleOn, type TestSite } from './kit.ts'

export type Theme = typeof import('../../public/theme/index.ts')

const part = (name: string) => readFileSync(join(import.meta.dirname, `../../public/parts/${name}.html`), 'utf8')

let site: TestSite
/** The device of the test that runs. */
export let device: BrowserContext
let trouble: string[] = []

beforeAll(async () => { site = await testSite() })
afterAll(() => site.stop())
afterEach(async () => {
  await device.close()
  expect(trouble).toEqual([])
})

export interface Trial extends BrowserContextOptions {
  /** What the device holds. */
  stored?: Record<string, string>
  title?: string
  /** Pages stand there at once unless a test is about motion. */
  moves?: boolean
}

/** A device that knows these pages: the real head and header around some markup. */
export async function open(pages: Record<string, string>, { stored = {}, title = 'Trial — Fieldhand', moves = false, ...options }: Trial = {}): Promise<Page> {
  device = await site.device(options)
  await device.addInitScript(items => {
    if (!sessionStorage.getItem('begun')) for (const [key, value] of Object.entries(items)) localStorage.setItem(key, value)
    sessionStorage.setItem('begun', '1')
  }, moves ? stored : { 'rn.motion': 'off', ...stored })
  for (const [name, body] of Object.entries(pages)) {
    const page = `<!doctype html><html lang="en"><head><title>${title}</title>${part('head')}</head><body>${part('header')}<div class="wrap">${body}</div></body></html>`
    await device.route(url => url.pathname === `/${name}.html`, route => route.fulfill({ contentType: 'text/html; charset=utf-8', body: page }))
  }
  const page = await device.newPage()
  trouble = troubleOn(page)
  return page
}

/** Runs something with the page's own theme script. */
export const use = <R>(page: Page, act: (theme: Theme) => R): Promise<Awaited<R>> => page.evaluate(`import('/theme.js').then(${act.toString()})`)

export const has = (page: Page, selector: string) => page.locator(selector).count().then(count => count > 0)
