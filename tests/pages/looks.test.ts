// Every page, view and dialog under an automatic check of accessibility, in a dark and in a light look. A new one joins by a line in the list.
import { source } from 'axe-core'
import type { BrowserContext, Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { keep, loginOf, settles, testSite, type TestSite } from './kit.ts'
import { masterHeadings, workbook } from './workbook.ts'

/** What takes more than a press. */
const steps: Record<string, (page: Page) => Promise<unknown>> = {
  'choose a workbook': page =>
    page.setInputFiles('#file', {
      name: 'master.xlsx',
      mimeType: 'application/zip',
      buffer: workbook({ West: [masterHeadings, ['12-5', '12-5', 'Chain lube', null, 'Chains', 12, 1, 2, 6.5]] }),
    }),
  'sign on paper': async page => {
    await page.locator('#signBy').fill('Jo')
    await page.locator('#signPaper').click()
  },
  'type a phone number': page => page.locator('#f_phone').fill('801 555 0199'),
}

const warehouse = 'stock.html?w=00000000-0000-4000-8000-000000000600'

/** Who looks, where, and what they press to get there. Nobody is somebody who has not signed in. */
const sights: [who: string, address: string, ...presses: string[]][] = [
  ['nobody', 'app.html'],
  ['nobody', 'app.html', '#forgot'],
  ['nobody', 'visit.html'],
  ['nobody', 'install.html'],
  ['nobody', 'nowhere.html'],

  ['ann', 'app.html'],
  ['joy', 'app.html'],
  ['dee', 'app.html'],
  ['ann', 'app.html?v=orgreq'],
  ['ann', 'app.html?v=orgterr'],
  ['ann', 'app.html?v=orgterr', '#terrNew'],
  ['ann', 'app.html?v=orgterr', '#terrRows [data-act=manage]'],
  ['ann', 'app.html?v=orginv'],
  ['ann', 'app.html?v=orginv', '#countOpen'],
  ['ann', 'app.html?v=orgcal'],
  ['ann', 'app.html?v=orgcal', '#noticeNew'],
  ['ann', 'app.html?v=orginvoice'],
  ['ann', 'app.html?v=orgshop'],
  ['ann', 'app.html?v=orgsettings'],
  ['ann', 'app.html?v=settings'],
  ['ann', 'app.html?v=orgequip'],
  ['ann', 'app.html?v=orgequip', '#eqTree .turn'],
  ['ann', 'app.html?v=orgusers'],
  ['ann', 'app.html?v=orgusers', '#userExpand'],
  ['ann', 'app.html?v=orgusers', '#userAdd'],
  ['ann', 'app.html?v=orgusers', '#userExpand', '[data-person]'],

  ['ann', 'catalog.html'],
  ['ann', 'catalog.html', '#rows tr'],
  ['ann', 'catalog.html', '#newList'],
  ['ann', 'catalog.html', '#newProduct'],
  ['joy', 'catalog.html', '#rows tr'],
  ['ann', 'import.html'],
  ['ann', 'import.html', 'choose a workbook'],

  ['ann', 'accounts.html'],
  ['joy', 'accounts.html'],
  ['joy', 'accounts.html', '#newAccount'],
  ...['Settings', 'Shelf', 'People', 'History'].map((card): [string, string, ...string[]] => [
    'joy',
    'accounts.html',
    '#accountList tbody a',
    `#card${card} h2`,
  ]),
  ['joy', 'accounts.html', '#accountList tbody a', '#cardSettings h2', 'type a phone number', '#backBtn'],
  ['ann', 'accounts.html', '.choices a', '#accountList tbody a', '#cardSettings h2', '#f_people [data-login]'],
  ['ann', 'accounts.html', '.choices a', '#accountList tbody a', '#cardSettings h2', '#retire'],
  ['ann', 'accounts.html', '.choices a', 'text=Throw-away', '#cardPromo h2'],
  ['joy', 'accounts.html', 'text=Granary Row Garage', '#roa'],

  ['joy', 'visit.html'],
  ['joy', 'visit.html', '#pickRows [data-past]'],
  ['joy', 'visit.html', '#pickRows [data-open]'],
  ['joy', 'visit.html', '#openList [data-cancel]'],
  ['joy', 'visit.html', '#pickRows [data-open]', '#noSaleBtn'],
  ['joy', 'visit.html', '#openList [data-open]', '#toSummary'],
  ['joy', 'visit.html', '#openList [data-open]', '#toSummary', '#sumMore'],

  ['joy', 'invoice.html'],
  ['joy', 'invoice.html', '#listRows .doc a'],
  ['joy', 'invoice.html', '#listRows .doc a', '#docMore'],
  ['joy', 'stock.html'],
  ['joy', 'stock.html', '#handCard h2'],
  ['joy', 'stock.html', '#soCard h2'],
  ['joy', 'stock.html', '#loadBtn'],
  ['joy', 'stock.html', '#xferBtn'],
  ['joy', 'print-pack.html'],
  ['gil', 'order.html'],
  ['gil', 'order.html', '#orderRows .why', '#orderPlace'],

  ['gil', warehouse],
  ['gil', warehouse, '#ordersWait button'],
  ['gil', warehouse, '#ordersWait button', '#countPost'],
  ['gil', 'warehouse.html', '#pullRows [data-load]'],
  ['dee', 'warehouse.html'],
  ['dee', 'warehouse.html', 'tr:has-text("pulled")'],
  ['dee', 'warehouse.html', 'tr:has-text("pulled")', '#dropSign'],
  ['dee', 'warehouse.html', 'tr:has-text("pulled")', '#dropSign', 'sign on paper', '#dropDone'],

  ['joy', 'calendar.html', '.call .freq'],
  ['joy', 'calendar.html', '#shiftBtn', '.day h2'],
  ['joy', 'calendar.html'],
  ['joy', 'calendar.html', '#wknd', '#toggleHidden'],
  ['joy', 'calendar.html', '#offBtn'],
  ['joy', 'calendar.html', '#noteBtn'],
  ['rae', 'calendar.html', '#wknd', '.note'],
  ['ann', 'calendar.html'],
  ['ann', 'calendar.html', '#noticeBtn'],

  ['joy', 'checkin.html', '#pastHead'],
  ['joy', 'checkin.html', '#miscAdd', '#print'],
  ['ann', 'checkin.html', '#orgTbl [aria-expanded]'],
]

let site: TestSite
const devices = new Map<string, BrowserContext>()

beforeAll(async () => {
  site = await testSite({ seeded: true })
  await site.backend.sql('update rn_distributor_settings set promo_budget_show = true')
  for (const who of new Set(sights.map(([name]) => name))) {
    const device = await site.device()
    await keep(device, { ...(who !== 'nobody' && loginOf(await site.backend.person(who))), 'rn.motion': 'off' })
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
  return violations.map(
    ({ id, nodes }) => `${preset}: ${id} at ${nodes.map(({ target }) => target.join(' ')).join(', ')}`,
  )
}

const calm = (page: Page) => page.waitForLoadState('networkidle')

async function open(who: string, address: string): Promise<Page> {
  const page = await devices.get(who)!.newPage()
  await page.goto(address)
  await calm(page)
  return page
}

/** A dialog has the focus while it is open, and gives it back to whatever was pressed. */
async function comesAndGoes(page: Page, press: string): Promise<void> {
  expect(await page.evaluate(() => !!document.activeElement!.closest('.modal.on, .ask.on'))).toBe(true)
  await page.keyboard.press('Escape')
  await page.locator('.modal.on, .ask.on').waitFor({ state: 'hidden' })
  const opener = page.locator(press).first()
  await settles(() => opener.evaluate(button => button === document.activeElement)).toBe(true)
}

for (const [who, address, ...presses] of sights) {
  test([who, address, ...presses].join(' '), async () => {
    const page = await open(who, address)
    const trouble: string[] = []
    page.on('pageerror', error => trouble.push(String(error)))
    for (const press of presses) {
      await (steps[press]?.(page) ?? page.locator(press).first().click())
      await calm(page)
    }
    await page.addStyleTag({ content: '* { transition: none !important; animation: none !important; }' })
    await page.evaluate(source)
    await settles(() => page.locator('#rnLoadBar.on').count()).toBe(0)
    expect([...(await faults(page, 'default')), ...(await faults(page, 'light')), ...trouble]).toEqual([])
    if (await page.locator('.modal.on, .ask.on').count()) await comesAndGoes(page, presses.at(-1)!)
    await page.close()
  })
}

const focused = (page: Page) =>
  page.evaluate(() => document.activeElement!.id || document.activeElement!.textContent.trim())

test('what the keyboard stands on is never covered, on a window at 200 %', async () => {
  const page = await open('ann', 'app.html?v=orgsettings')
  await page.setViewportSize({ width: 640, height: 400 })
  await page.locator('#rules [name]').first().focus()
  const covered: string[] = []
  const stops = await page.locator('#v-orgsettings :is(a, input, select, button):enabled').count()
  for (let i = 0; i < stops - 2; i++) {
    await page.keyboard.press('Tab')
    const hidden = await page.evaluate(async () => {
      await new Promise(done => requestAnimationFrame(() => requestAnimationFrame(done)))
      const box = document.activeElement!
      const { left, width, top, bottom } = box.getBoundingClientRect()
      const shows = (y: number) => {
        const hit = document.elementFromPoint(left + width / 2, y)
        return !!hit && (box.contains(hit) || hit.contains(box))
      }
      return shows(top + 3) && shows(bottom - 3) ? '' : box.outerHTML.slice(0, 80)
    })
    if (hidden) covered.push(hidden)
  }
  expect([stops > 20, covered]).toEqual([true, []])
  await page.close()
})

test('the keyboard goes on at the heading of a new view, and after a save where it was', async () => {
  const page = await open('ann', 'app.html')
  expect(await page.title()).toBe('Home — Fieldhand')
  await page.locator('.tile[data-go=orgsettings]').press('Enter')
  await settles(() => focused(page)).toBe('Settings')
  expect(await page.title()).toBe('Settings — Fieldhand')
  await page.locator('#rulesSave:enabled').press('Enter')
  await settles(() => page.locator('#rulesMsg').textContent()).toMatch(/saved/i)
  expect(await focused(page)).toBe('rulesSave')
  await page.close()
})

test('a list that a search has made short is reached and walked by keyboard, its headings too', async () => {
  const page = await open('ann', 'catalog.html')
  await page.locator('#search').fill('coolant')
  await page.locator('#listFilter').focus()
  await page.keyboard.press('Tab')
  expect(await focused(page)).toBe('listBox')
  await page.keyboard.press('Tab')
  await page.keyboard.press('Enter')
  await page.keyboard.press('Enter')
  expect(await page.locator('#list th').first().getAttribute('aria-sort')).toBe('descending')
  await page.keyboard.press('ArrowDown')
  await page.keyboard.press('Enter')
  await page.locator('#rows tr.on').waitFor()
  await page.close()
})

test('nothing behind the sign-in card can be reached', async () => {
  const page = await open('nobody', 'visit.html')
  for (let i = 0; i < 8; i++) {
    await page.keyboard.press('Tab')
    expect(await page.evaluate(() => document.activeElement!.matches('body, #login *'))).toBe(true)
  }
  await page.close()
})
