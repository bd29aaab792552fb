// Takes the guides' pictures from the real screens, on the demonstration's data: `npm run pictures`, or `npm run pictures rep-home` for one.
import { join } from 'node:path'
import type { BrowserContextOptions, Page } from 'playwright-core'
import { build } from 'vite'
import { prepare } from '../backend/kit.ts'
import { keep, loginOf, testSite } from '../pages/kit.ts'

const folder = join(import.meta.dirname, '../../public/help')
const desk: BrowserContextOptions = { viewport: { width: 1180, height: 820 } }
const tablet: BrowserContextOptions = { viewport: { width: 1180, height: 820 }, hasTouch: true, isMobile: true }

interface Picture {
  who: string
  address: string
  /** Selectors of what is clicked on the way to the picture, one after the other. */
  presses?: string[]
  /** Selector of the part that the page is scrolled to, so that it stands at the top of the picture. */
  from?: string
}

/** Each picture under its file name in the guides, and the screen that it shows. */
const pictures: Record<string, Picture> = {
  'rep-home': { who: 'joy', address: 'app.html' },
  'rep-calendar': { who: 'joy', address: 'calendar.html' },
  'rep-load': { who: 'joy', address: 'stock.html', presses: ['#loadBtn'] },
  'rep-count': { who: 'joy', address: 'visit.html', presses: ['#openList [data-open]'] },
  'rep-summary': { who: 'joy', address: 'visit.html', presses: ['#openList [data-open]', '#toSummary'] },
  'rep-paper': { who: 'joy', address: 'invoice.html', presses: ['#listRows .doc:has-text("signed") a'] },
  'rep-account': { who: 'joy', address: 'accounts.html', presses: ['#accountList tbody a', '#cardShelf h2'] },
  'rep-checkin': { who: 'joy', address: 'checkin.html' },
  'rep-dashboard': { who: 'joy', address: 'dashboard.html', from: '#period' },
  'wh-queue': { who: 'gil', address: 'warehouse.html' },
  'wh-delivery': { who: 'dee', address: 'warehouse.html', presses: ['tr:has-text("pulled")'] },
  'store-report': { who: 'pat', address: 'history.html', from: '#headCard' },
  'da-home': { who: 'ann', address: 'app.html' },
  'da-requests': { who: 'ann', address: 'app.html?v=orgreq' },
  'da-settings': { who: 'ann', address: 'app.html?v=orgsettings' },
  'da-users': { who: 'ann', address: 'app.html?v=orgusers' },
  'org-checkin': { who: 'ann', address: 'checkin.html' },
}

const isTouched = (name: string) => name.startsWith('rep-') || name === 'wh-delivery'

/** Waits for all that the page has asked for. */
async function calm(page: Page): Promise<void> {
  await page.waitForLoadState('networkidle')
  await page.waitForTimeout(700)
}

const wanted = process.argv.slice(2)

await Promise.all([prepare(), build()])
const site = await testSite({ seeded: true })
try {
  for (const [name, { who, address, presses = [], from }] of Object.entries(pictures)) {
    if (wanted.length && !wanted.includes(name)) continue
    const device = await site.device({ serviceWorkers: 'block', ...(isTouched(name) ? tablet : desk) })
    await keep(device, { ...loginOf(await site.backend.person(who)), 'rn.motion': 'off' })
    const page = await device.newPage()
    await page.goto(address)
    await calm(page)
    for (const press of presses) {
      await page.locator(press).first().click()
      await calm(page)
    }
    await page.addStyleTag({ content: `#rnLoadBar { visibility: hidden } ${from} { scroll-margin-top: 116px }` })
    if (from) await page.locator(from).evaluate(part => part.scrollIntoView())
    await page.screenshot({ path: join(folder, `${name}.jpg`), type: 'jpeg', quality: 60 })
    await device.close()
  }
} finally {
  await site.stop()
}
