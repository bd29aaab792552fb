// How long a rep waits on an old tablet after five years of use: with a processor that is six times as slow, on a good line and on a weak one. All
// times are compared with opening Help. That page reads next to nothing, so it takes as long as any page has to on this machine at this moment: 1.5
// seconds on a quiet one.
import { join } from 'node:path'
import { chromium, type BrowserContext, type Page } from 'playwright-core'
import { build } from 'vite'
import { signToken } from '../../backend/auth/tokens.ts'
import { openEngine } from '../../backend/engine.ts'
import { serveFiles } from '../../backend/files.ts'
import { newKeys } from '../../backend/keys.ts'
import { startBackend } from '../../backend/server.ts'
import { findChromium } from '../pages/browser.ts'
import { keep, loginOf, quiet, tablet, watch } from '../pages/kit.ts'
import { filled } from './filled.ts'
import type { Finding, Wanted } from './run.ts'
import { sign as signed } from './waits.ts'

const size = { territories: 1, stores: 75, weeks: 250 }
const slowness = 6
/** Latency in milliseconds, and bits in a second. */
const lines = { 'a good line': null, 'a weak line': { latency: 300, bits: 1.5e6 } }
type Line = keyof typeof lines

/** Runs in a page. Waits until the screen shows one of these elements, and answers how many milliseconds the page is old then. */
const shown = (sign: string) => `new Promise(done => {
  const look = () => {
    const isThere = [...document.querySelectorAll(${JSON.stringify(sign)})].some(one => one.checkVisibility({ visibilityProperty: true }))
    if (isThere) setTimeout(() => done(performance.now()))
    else setTimeout(look, 20)
  }
  look()
})`

interface Opening {
  name: string
  address: string
  /** What a rep waits for. */
  sign: string
  /** How many times as long as Help it may take. */
  atMost: number
  /** Reps also open this in a dealership, so it is measured on the weak line, too. */
  inShop?: boolean
}

const help = { address: 'help.html', sign: '#sections > *' }
/**
 * `T`, `S` and `N` stand for the territory, a store with 150 parts on its shelf and one with few. Each sign is an element that is made only when it
 * shows. For one that was hidden before, the browser would have to lay out the page each time that somebody looks.
 */
const openings: Opening[] = [
  { name: 'Visits', address: 'visit.html?t=T', sign: '#pickRows tr.click', atMost: 1.7, inShop: true },
  {
    name: 'a count sheet',
    address: 'visit.html?t=T&a=S',
    sign: '#sheetRows [data-box=count]',
    atMost: 2,
    inShop: true,
  },
  { name: 'an account', address: 'accounts.html?t=T&a=S', sign: '#v-detail.on #shelfCount', atMost: 2, inShop: true },
  { name: 'Accounts', address: 'accounts.html?t=T', sign: '#accountList tbody a', atMost: 1.7 },
  { name: 'Inventory', address: 'stock.html?t=T', sign: '#v-hand.on #handHead', atMost: 1.7 },
  { name: 'Check-in', address: 'checkin.html', sign: '#coverState:not(:empty)', atMost: 1.7 },
  { name: 'Calendar', address: 'calendar.html?t=T', sign: '#poolList > *', atMost: 1.7 },
]

/** Something that a rep presses. It is measured until the screen shows what follows. */
interface Press {
  name: string
  address: string
  /** What has to show before the first press. */
  sign: string
  /** `turn` counts the presses from 0. */
  press: (page: Page, turn: number) => Promise<unknown>
  /** Goes back to where the next press can be made. */
  after?: (page: Page) => Promise<unknown>
}

/** From the rep's press after the signature until the list shows again. */
const handOver = {
  name: 'tablet: Save and submit, until the list stands',
  address: 'visit.html?t=T&a=N',
  atMost: 2,
}

const typed = (box: string) => (page: Page, turn: number) => page.locator(box).press(turn % 2 ? 'Backspace' : 's')

/** The limit for presses: 200 milliseconds where Help takes 1.5 seconds. */
const atOnce = 0.14
const presses: Press[] = [
  {
    name: 'Summary of 150 parts',
    address: 'visit.html?t=T&a=S',
    sign: '#sheetRows [data-box=count]',
    press: page => page.locator('#toSummary').tap(),
    after: async page => {
      await page.locator('#v-sum.on').waitFor()
      await page.locator('#sumBack').tap()
      await page.locator('#v-sheet.on').waitFor()
    },
  },
  {
    name: 'a key in the filter of the calendar',
    address: 'calendar.html?t=T',
    sign: '#poolList > *',
    press: typed('#pq'),
  },
  {
    name: 'the next week of the calendar',
    address: 'calendar.html?t=T',
    sign: '#poolList > *',
    press: page => page.locator('#nextWk').tap(),
  },
  {
    name: 'a key in the filter of Invoices',
    address: 'invoice.html?t=T',
    sign: '#listRows tr',
    press: typed('#q'),
  },
]

/** Gives one store a shelf of 150 parts. All others have 25. */
const longShelf = `
  insert into rn_account_products (distributor_id, account_id, part_no, product_id, par, advisor_incentive, tech_incentive, size_gallons, qts_per_service,
                                   labor_time, sort)
  select a.distributor_id, a.id, p.part_no, p.id, 12, 2.5, 2.5, 0.25, 1, 0.5, 100 + row_number() over (order by p.part_no)
  from accounts a, (select * from rn_products order by part_no desc limit 125) p where a.name = 'Store 01-02'
  on conflict do nothing`
/** That store has an open call, which orders all of them. */
const longCall = `
  with call as (
    insert into rn_visits (distributor_id, account_id, territory_id, visit_date, week_ending, source, status, visited_by)
    select a.distributor_id, a.id, a.territory_id, current_date, current_date + 3, 'app', 'open', p.id
    from accounts a join profiles p using (territory_id)
    where a.name = 'Store 01-02' and not exists (select from rn_visits where account_id = a.id and status = 'open')
    returning *)
  insert into rn_visit_lines (distributor_id, visit_id, part_no, product_id, par_at_visit, counted, suggested, ordered, sort)
  select c.distributor_id, c.id, s.part_no, s.product_id, 12, 5, 7, 7, s.sort from call c join rn_account_products s using (account_id)`
const mayInvoice = `
  insert into rn_role_capabilities (distributor_id, role, capability) select id, 'fieldhand', 'invoice' from distributors on conflict do nothing`
/** Plans the calls of the next four weeks, one for each store in each. */
const plan = `
  insert into rn_planned_calls (distributor_id, territory_id, account_id, planned_on, status)
  select distributor_id, territory_id, id, current_date + (week * 7 + n % 5)::integer, 'planned'
  from (select *, row_number() over (order by name) as n from accounts) a, generate_series(0, 3) week
  on conflict do nothing`

export async function* benchTablet(isWanted: Wanted): AsyncGenerator<Finding> {
  const wantedOpenings = (Object.keys(lines) as Line[]).flatMap(line =>
    openings
      .filter(({ inShop }) => inShop || !lines[line])
      .map(opening => ({ ...opening, line, name: `tablet: ${opening.name}, on ${line}` }))
      .filter(({ name }) => isWanted(name)),
  )
  const wantedPresses = presses
    .map(press => ({ ...press, name: `tablet: ${press.name}, until it shows` }))
    .filter(({ name }) => isWanted(name))
  if (!wantedOpenings.length && !wantedPresses.length && !isWanted(handOver.name)) return
  await build()
  const engine = await openEngine({ url: await filled(process.env.DATABASE_URL!, 'tablet', size) })
  for (const sql of [longShelf, longCall, plan, mayInvoice]) await engine.pool.query(sql)
  const { rows } = await engine.pool.query<Record<'T' | 'S' | 'N' | 'id' | 'email', string>>(
    `select territory_id as "T", a.id as "S", (select id from accounts where name = 'Store 01-03') as "N", p.id, email
    from accounts a join profiles p using (territory_id) where a.name = 'Store 01-02'`,
  )
  const known = rows[0]!
  const keys = newKeys()
  const backend = await startBackend({ engine, keys })
  const settings = { key: keys.publishable }
  const files = await serveFiles({ dir: join(import.meta.dirname, '../../dist'), settings, backend: backend.serve })
  const browser = await chromium.launch({ executablePath: findChromium() })
  const device = await deviceOf()

  async function deviceOf(): Promise<BrowserContext> {
    const context = await browser.newContext({
      ...tablet,
      baseURL: files.url,
      timezoneId: 'America/Denver',
      // Requests of a service worker wouldn't go over the slowed line.
      serviceWorkers: 'block',
    })
    const token = signToken({ role: 'authenticated', sub: known.id, exp: Date.now() / 1000 + 36_000 }, keys.signing)
    const [login] = Object.values(loginOf({ ...known, token }))
    await keep(context, { 'sb-localhost-auth-token': login!, 'rn.motion': 'off' })
    return context
  }

  /** Opens a page, and answers after how many milliseconds it shows `sign`. */
  async function open(address: string, sign: string, line: Line): Promise<{ page: Page; ms: number }> {
    const page = await device.newPage()
    watch(page)
    const session = await device.newCDPSession(page)
    await session.send('Emulation.setCPUThrottlingRate', { rate: slowness })
    const weak = lines[line]
    if (weak) {
      const throughput = weak.bits / 8
      await session.send('Network.enable')
      await session.send('Network.emulateNetworkConditions', {
        offline: false,
        latency: weak.latency,
        downloadThroughput: throughput,
        uploadThroughput: throughput,
      })
    }
    await page.goto(
      address.replace(/(?<==)[TSN]\b/g, what => known[what as 'T']),
      { waitUntil: 'commit' },
    )
    return { page, ms: await page.evaluate<number>(shown(sign)) }
  }

  /** The same, and the page is closed again. */
  async function opened(address: string, sign: string, line: Line): Promise<number> {
    const { page, ms } = await open(address, sign, line)
    // The page may still be reading, and writing its copies of answers. The next one would have to wait for the former, and needs the latter.
    await page.waitForLoadState('networkidle')
    await quiet(page)
    await page.close()
    return ms
  }

  /**
   * Has the device read all that calls need without signal, for one store after the other. Visits does that by itself, and reps have it done at home.
   * On the weak line it would take minutes, and slow whatever is measured.
   */
  async function makeReady(): Promise<void> {
    const page = await device.newPage()
    await page.goto(`visit.html?t=${known.T}`)
    const isReady = () => {
      const [ready, all] = document.getElementById('warmMsg')?.textContent?.match(/\d+/g) ?? []
      return !!all && ready === all
    }
    await page.waitForFunction(isReady, null, { timeout: 600_000, polling: 500 })
    await page.close()
  }

  /** The shortest time that Help has taken on each line. Whatever else the machine does only adds time. */
  const floors = new Map<Line, number>()
  /** Opens Help once more. The very first time doesn't count: the device has no copy of its files then. */
  async function floor(line: Line): Promise<number> {
    if (!floors.has(line)) await opened(help.address, help.sign, line)
    const ms = Math.min(floors.get(line) ?? Infinity, await opened(help.address, help.sign, line))
    floors.set(line, ms)
    return ms
  }

  try {
    if (wantedOpenings.some(({ line }) => lines[line])) await makeReady()
    for (const { name, address, sign, line, atMost } of wantedOpenings) {
      await opened(address, sign, line)
      let best = Infinity
      let ratio = Infinity
      for (let turn = 0; turn < 4 && ratio > atMost; turn++) {
        const least = await floor(line)
        best = Math.min(best, await opened(address, sign, line))
        ratio = best / least
      }
      yield { name, ratio, limit: atMost }
    }
    if (isWanted(handOver.name)) {
      const { name, address, atMost } = handOver
      let best = Infinity
      for (let turn = 0; turn < 2; turn++) {
        const { page } = await open(address, '#sheetRows [data-box=count]', 'a good line')
        await page.locator('#sheetRows [data-box=order]').first().fill('1')
        for (const button of ['#toSummary', '#sumInvoice', '#signDoc']) await page.locator(button).tap()
        await page.locator('#mSign.on').waitFor()
        await signed(page)
        const start = performance.now()
        await page.locator('#signSubmit').tap()
        await page.locator('#pickRows tr.click').first().waitFor()
        best = Math.min(best, performance.now() - start)
        await page.close()
      }
      yield { name, ratio: best / (await floor('a good line')), limit: atMost }
    }
    for (const { name, address, sign, press, after } of wantedPresses) {
      const least = await floor('a good line')
      const { page } = await open(address, sign, 'a good line')
      await page.waitForLoadState('networkidle')
      const times: number[] = []
      for (let turn = 0; turn < 8; turn++) {
        await page.evaluate(listen)
        await press(page, turn)
        times.push(await page.evaluate<number>('window.took'))
        await after?.(page)
        await page.waitForLoadState('networkidle')
      }
      await page.close()
      yield { name, ratio: Math.min(...times) / least, limit: atOnce }
    }
  } finally {
    await browser.close()
    await files.close()
    await backend.close()
    await engine.close()
  }
}

/** Runs in a page before a press. `window.took` is then how many milliseconds pass from the press until the screen shows what follows. */
const listen = `window.took = new Promise(done => {
  const heard = event => {
    removeEventListener('keydown', heard, true)
    removeEventListener('click', heard, true)
    requestAnimationFrame(() => {
      const { port1, port2 } = new MessageChannel()
      port1.onmessage = () => done(performance.now() - event.timeStamp)
      port2.postMessage(0)
    })
  }
  addEventListener('keydown', heard, true)
  addEventListener('click', heard, true)
}), undefined`
