// Every page, view and dialog under an automatic check of accessibility, in a dark and in a light look. A new one joins by a line in the list.
import { source } from 'axe-core'
import type { BrowserContext, Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { keep, loginOf, settles, testSite, type TestSite } from './kit.ts'

/** Who looks, where, and what they press to get there. Nobody is somebody who has not signed in. */
const sights: [who: string, address: string, ...presses: string[]][] = [
  ['nobody', 'app.html'], ['nobody', 'app.html', '#forgot'], ['nobody', 'visit.html'],
  ['nobody', 'install.html'], ['nobody', 'nowhere.html'],

  ['ann', 'app.html'], ['joy', 'app.html'], ['dee', 'app.html'],
  ['ann', 'app.html?v=orgreq'],
  ['ann', 'app.html?v=orgterr'], ['ann', 'app.html?v=orgterr', '#terrNew'], ['ann', 'app.html?v=orgterr', '#terrRows [data-act=manage]'],
  ['ann', 'app.html?v=orginv'], ['ann', 'app.html?v=orginv', '#countOpen'],
  ['ann', 'app.html?v=orgcal'], ['ann', 'app.html?v=orgcal', '#noticeNew'],
  ['ann', 'app.html?v=orginvoice'], ['ann', 'app.html?v=orgshop'], ['ann', 'app.html?v=orgsettings'], ['ann', 'app.html?v=settings'],
  ['ann', 'app.html?v=orgequip'], ['ann', 'app.html?v=orgequip', '#eqTree .turn'],
  ['ann', 'app.html?v=orgusers'], ['ann', 'app.html?v=orgusers', '#userExpand'], ['ann', 'app.html?v=orgusers', '#userAdd'],
  ['ann', 'app.html?v=orgusers', '#userExpand', '[data-person]'],

  ['ann', 'catalog.html'], ['ann', 'catalog.html', '#rows tr'], ['ann', 'catalog.html', '#newList'], ['ann', 'catalog.html', '#newProduct'],
  ['joy', 'catalog.html', '#rows tr'], ['ann', 'import.html'],

  ['ann', 'accounts.html'], ['joy', 'accounts.html'], ['joy', 'accounts.html', '#newAccount'],
  ...['Settings', 'Shelf', 'People', 'History'].map((card): [string, string, ...string[]] =>
    ['joy', 'accounts.html', '#accountList tbody a', `#card${card} h2`]),
  ['joy', 'accounts.html', 'text=Granary Row Garage', '#roa'],

  ['joy', 'visit.html'], ['joy', 'visit.html', '#pickRows [data-past]'], ['joy', 'visit.html', '#pickRows [data-open]'],
  ['joy', 'visit.html', '#openList [data-cancel]'], ['joy', 'visit.html', '#pickRows [data-open]', '#noSaleBtn'],
  ['joy', 'visit.html', '#openList [data-open]', '#toSummary'], ['joy', 'visit.html', '#openList [data-open]', '#toSummary', '#sumMore'],

  ['joy', 'invoice.html'], ['joy', 'invoice.html', '#listRows .doc a'], ['joy', 'invoice.html', '#listRows .doc a', '#docMore'],
  ['joy', 'stock.html'], ['joy', 'stock.html', '#handCard h2'], ['joy', 'stock.html', '#soCard h2'], ['joy', 'stock.html', '#loadBtn'],
  ['joy', 'stock.html', '#xferBtn'], ['joy', 'print-pack.html'],
]

let site: TestSite
const devices = new Map<string, BrowserContext>()

beforeAll(async () => {
  site = await testSite({ seeded: true })
  for (const who of new Set(sights.map(([name]) => name))) {
    const device = await site.device()
    await keep(device, { ...who !== 'nobody' && loginOf(await site.backend.person(who)), 'rn.motion': 'off' })
    devices.set(who, device)
  }
})
afterAll(() => site.stop())

/** What the check finds, as lines of a rule and the elements that break it. */
async function faults(page: Page, preset: string): Promise<string[]> {
  // The page wears it, and so does a preview on it.
  await page.evaluate(`import('/theme.js').then(theme => {
    for (const host of document.querySelectorAll('[style*="--panel:"]')) theme.rnApplyTheme({ preset: '${preset}' }, host)
  })`)
  const { violations } = await page.evaluate<import('axe-core').AxeResults>('axe.run()')
  return violations.map(({ id, nodes }) => `${preset}: ${id} at ${nodes.map(({ target }) => target.join(' ')).join(', ')}`)
}

test.each(sights)('%s at %s %s %s', async (who, address, ...presses) => {
  const page = await devices.get(who)!.newPage()
  const trouble: string[] = []
  page.on('pageerror', error => trouble.push(String(error)))
  const calm = () => page.waitForLoadState('networkidle')
  await page.goto(address)
  await calm()
  for (const press of presses) {
    await page.locator(press).first().click()
    await calm()
  }
  await page.addStyleTag({ content: '* { transition: none !important; animation: none !important; }' })
  await page.evaluate(source)
  await settles(() => page.locator('#rnLoadBar.on').count()).toBe(0)
  expect([...await faults(page, 'default'), ...await faults(page, 'light'), ...trouble]).toEqual([])
  await page.close()
})
