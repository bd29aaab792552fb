// Photographs every part of the look, in every preset, for a desk and for a tablet: `npx tsx tests/look/gallery.ts`.
// With `--open` it serves the page instead, to look at by hand.
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { chromium, type BrowserContextOptions, type Page } from 'playwright-core'
import { build } from 'vite'
import { serveFiles } from '../../backend/files.ts'
import { RN_PRESETS } from '../../public/theme/look.ts'
import { findChromium } from '../pages/browser.ts'
import { built } from '../pages/built.ts'

type Theme = typeof import('../../public/theme/index.ts')

const shots = join(import.meta.dirname, '../shots')
const sizes: Record<string, BrowserContextOptions> = {
  desk: { viewport: { width: 1280, height: 800 } },
  tablet: { viewport: { width: 820, height: 1180 }, hasTouch: true, isMobile: true },
  phone: { viewport: { width: 390, height: 844 }, hasTouch: true, isMobile: true },
}

const use = (page: Page, act: (theme: Theme) => void): Promise<void> =>
  page.evaluate(built(`import('./theme.js').then(${act.toString()})`, dir))

/** What to do on the page before each picture. */
const states: Record<string, (page: Page) => Promise<void>> = {
  page: async page => {
    await page.click('#list th:last-child')
    await page.locator('#count input.num').first().focus()
    await page.evaluate(() => scrollTo(0, 0))
  },
  loading: async page => {
    await page.click('#go')
    await use(page, theme => theme.rnLoading(true))
  },
  dialog: page =>
    use(page, theme => {
      theme.rnLoading(false)
      theme.showDialog(document.getElementById('dialog') as HTMLDialogElement, {})
    }),
  question: page =>
    use(page, theme => {
      void theme.hideDialog(document.getElementById('dialog') as HTMLDialogElement)
      void theme.rnConfirm(
        'Discard this load ticket?\n\nNothing has moved, so nothing is lost. The warehouse is told that it need not pull it.',
      )
    }),
  message: async page => {
    await page.click('#rnConfNo')
    await use(page, theme => {
      void theme.rnSay(
        'The count was not saved',
        'No answer came from the server. What you typed is still here.\n\nTry again when there is signal.',
      )
    })
  },
  screen: async page => {
    await page.click('#rnSayOk')
    await use(page, theme => {
      document.querySelector('#details .msg')!.textContent = 'Saved.'
      theme.rnScreenOpen(document.getElementById('details')!)
    })
  },
}

const dir = mkdtempSync(join(tmpdir(), 'fieldhand-gallery-'))
await build({ build: { outDir: dir, emptyOutDir: true } })
writeFileSync(join(dir, 'gallery.html'), built(readFileSync(join(import.meta.dirname, 'gallery.html'), 'utf8'), dir))
const files = await serveFiles({ dir, settings: { url: 'http://localhost:1', key: 'none' } })

if (process.argv.includes('--open')) {
  console.log(`${files.url}gallery.html`)
} else {
  mkdirSync(shots, { recursive: true })
  const browser = await chromium.launch({ executablePath: findChromium() })
  for (const [size, options] of Object.entries(sizes)) {
    await Promise.all(
      Object.keys(RN_PRESETS).map(async preset => {
        const device = await browser.newContext(options)
        await device.addInitScript(theme => localStorage.setItem('rn.theme', theme), JSON.stringify({ preset }))
        const page = await device.newPage()
        await page.goto(`${files.url}gallery.html`)
        await page.waitForTimeout(1000)
        for (const [state, prepare] of Object.entries(states)) {
          await prepare(page)
          await page.waitForTimeout(400)
          await page.screenshot({ path: join(shots, `${size}-${preset}-${state}.png`), fullPage: state === 'page' })
        }
        await device.close()
      }),
    )
  }
  await browser.close()
  await files.close()
  rmSync(dir, { recursive: true })
  console.log(`The pictures are in ${shots}.`)
}
