// Small pages around the real head and header, to try the shared scripts on.
//
//   const open = trial()
//   const page = await open({ list: '<table>…</table>' }, tablet)
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { built } from './built.ts'
import { frame, type Device } from './frame.ts'

type Theme = typeof import('../../public/theme/index.ts')

const part = (name: string) => readFileSync(join(import.meta.dirname, `../../public/parts/${name}.html`), 'utf8')

export interface Trial extends Device {
  title?: string
}

/** Starts the site. Answers a function that makes a device with these pages on it: each is the real head and header around some markup. */
export function trial() {
  const { device } = frame()
  return async (
    pages: Record<string, string>,
    { title = 'Trial — Fieldhand', ...options }: Trial = {},
  ): Promise<Page> => {
    const on = await device(options)
    for (const [name, body] of Object.entries(pages)) {
      const page = `<!doctype html><html lang="en"><head><title>${title}</title>${part('head')}</head><body>${part('header')}<div class="wrap">${body}</div></body></html>`
      await on.route(
        url => url.pathname === `/${name}.html`,
        route => route.fulfill({ contentType: 'text/html; charset=utf-8', body: built(page) }),
      )
    }
    return on.newPage()
  }
}

/** Runs something with the page's own theme script. */
export const use = <R>(page: Page, act: (theme: Theme) => R): Promise<Awaited<R>> =>
  page.evaluate(built(`import('./theme.js').then(${act.toString()})`))

export const has = (page: Page, selector: string) =>
  page
    .locator(selector)
    .count()
    .then(count => count > 0)
