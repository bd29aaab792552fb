// How often a rep has to wait for answers in each act of a day. Requests that are sent together make one wait, and those that need earlier answers
// make more.
import { join } from 'node:path'
import { chromium, type Page } from 'playwright-core'
import { build } from 'vite'
import { serveFiles } from '../../backend/files.ts'
import { testBackend } from '../backend/kit.ts'
import { findChromium } from '../pages/browser.ts'
import { keep, loginOf } from '../pages/kit.ts'
import type { Finding, Wanted } from './run.ts'
import { slowLineOf } from './slow-line.ts'

type Step = (page: Page) => Promise<unknown>

interface Act {
  name: string
  atMost: number
  /** The first name of somebody of the demonstration distributor. Without it, it is Rae, a rep. */
  who?: string
  /** What is done before, on a good line. */
  after: Step[]
  act: Step
  /** What somebody waits for. Without it, the act ends when the page sends no more requests. */
  until?: string
}

const goTo = (address: string) => (page: Page) => page.goto(`${address}.html`)
const press = (button: string) => (page: Page) => page.locator(button).click()
const openStore = (name: string) => (page: Page) =>
  page.locator('#pickRows tr.click', { hasText: name }).locator('td').nth(1).click()

async function count(page: Page): Promise<void> {
  for (const line of [0, 1, 2]) {
    await page.locator('#sheetRows [data-box=count]').nth(line).fill('1')
    await page.locator('#sheetRows [data-box=order]').nth(line).fill('2')
  }
}

export async function sign(page: Page): Promise<void> {
  const { x, y, width, height } = (await page.locator('#signPad').boundingBox())!
  await page.mouse.move(x + width * 0.2, y + height * 0.6)
  await page.mouse.down()
  await page.mouse.move(x + width * 0.7, y + height * 0.3)
  await page.mouse.up()
}

/** Steps up to a store's open call, its summary and its invoice. Each act has a store of its own, so that it can also be measured alone. */
const called = (store: string, ...steps: Step[]) => [goTo('visit'), openStore(store), ...steps]
const summed = (store: string) => called(store, count, press('#toSummary'))
const raised = (store: string) => [...summed(store), press('#sumInvoice')]

const acts: Act[] = [
  { name: 'open a store', atMost: 1, after: [goTo('visit')], act: openStore('Sedge Chevrolet'), until: '#v-sheet.on' },
  {
    name: 'Save, until it says so',
    atMost: 1,
    after: called('Thistledown Ford', count),
    act: press('#saveVisit'),
    until: '#sheetMsg:text("Saved")',
  },
  {
    // In the last wait, the page reads what the device keeps for work without signal. Nobody waits for that.
    name: 'Save, until the sheet has settled behind it',
    atMost: 3,
    after: called('Dry Fork Diesel', count),
    act: press('#saveVisit'),
  },
  {
    name: 'Save of a call that has paper, until it says so',
    atMost: 1,
    after: [
      ...raised('Sedge Chevrolet'),
      goTo('visit'),
      openStore('Sedge Chevrolet'),
      page => page.locator('#sheetRows [data-box=order]').first().fill('30'),
    ],
    act: press('#saveVisit'),
    until: '#sheetMsg:text("Delivery paper updated")',
  },
  {
    name: 'Summary',
    atMost: 1,
    after: called('Quince Volkswagen', count, press('#saveVisit')),
    act: press('#toSummary'),
    until: '#v-sum.on',
  },
  {
    name: 'Generate invoice, until the paper shows',
    atMost: 3,
    after: summed('Alder Ford'),
    act: press('#sumInvoice'),
    until: '#signDoc',
  },
  {
    name: 'Capture signature',
    atMost: 0,
    after: raised('Copper Gulch Auto Repair'),
    act: press('#signDoc'),
    until: '#mSign.on',
  },
  {
    name: 'Save and submit, until the list shows',
    atMost: 2,
    after: [...raised('Thistledown Mazda'), press('#signDoc'), sign],
    act: press('#signSubmit'),
    until: '#pickRows tr.click',
  },
  { name: 'open Home', atMost: 2, after: [], act: goTo('app') },
  { name: 'open Accounts', atMost: 2, after: [], act: goTo('accounts') },
  { name: 'open Visits', atMost: 2, after: [], act: goTo('visit'), until: '#pickRows tr.click' },
  { name: 'open Inventory', atMost: 2, after: [], act: goTo('stock') },
  // The first opening of a day is left out: it writes the calls of repeating series.
  { name: 'open Calendar', atMost: 2, after: [goTo('calendar')], act: goTo('calendar') },
  { name: 'open Check-in', atMost: 2, after: [], act: goTo('checkin') },
  { name: 'open Stock order', atMost: 3, who: 'gil', after: [], act: goTo('order'), until: '#orderRows tr' },
]

export async function benchWaits(isWanted: Wanted): Promise<Finding[]> {
  const wanted = acts.map(act => ({ ...act, name: `waits: ${act.name}` })).filter(({ name }) => isWanted(name))
  if (!wanted.length) return []
  await build()
  const backend = await testBackend({ seeded: true })
  const settings = { key: backend.keys.publishable }
  const files = await serveFiles({ dir: join(import.meta.dirname, '../../dist'), settings, backend: backend.serve })
  const browser = await chromium.launch({ executablePath: findChromium() })

  async function measure({ name, atMost, who = 'rae', after, act, until }: Act): Promise<Finding> {
    const device = await browser.newContext({
      baseURL: files.url,
      viewport: { width: 1280, height: 800 },
      timezoneId: 'America/Denver',
      // Requests of a service worker wouldn't go over the slow line.
      serviceWorkers: 'block',
    })
    const [login] = Object.values(loginOf(await backend.person(who)))
    await keep(device, { 'sb-localhost-auth-token': login!, 'rn.motion': 'off' })
    const page = await device.newPage()
    const line = await slowLineOf(page)
    // The device has been used before, and knows who is signed in.
    for (const step of [goTo('app'), ...after]) {
      await step(page)
      await line.rest()
    }
    const shows = until ? () => page.locator(until).first().isVisible() : undefined
    const waits = await line.waits(() => act(page), shows)
    await device.close()
    return { name, ratio: waits.length, limit: atMost, why: waits.map(asked => asked.join(', ')) }
  }

  try {
    const found: Finding[] = []
    for (const act of wanted) found.push(await measure(act))
    return found
  } finally {
    await browser.close()
    await files.close()
    await backend.stop()
  }
}
