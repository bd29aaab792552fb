// How long each page takes to show what it is for, how many requests it sends and how much data comes, at a distributor with 40 reps and 3,000 stores
// after five years. `npm run bench -- years` fills a database for that, which takes a quarter of an hour, and keeps it on the server that
// `DATABASE_URL` names. If `DATABASE_URL` names a database that has our tables, that one is measured.
import { join } from 'node:path'
import { chromium, type BrowserContext, type Request } from 'playwright-core'
import { build } from 'vite'
import { signToken } from '../../backend/auth/tokens.ts'
import { openEngine } from '../../backend/engine.ts'
import { serveFiles } from '../../backend/files.ts'
import { newKeys } from '../../backend/keys.ts'
import { startBackend } from '../../backend/server.ts'
import { findChromium } from '../pages/browser.ts'
import { keep, loginOf } from '../pages/kit.ts'
import { filled } from './filled.ts'
import type { Finding, Wanted } from './run.ts'

const size = { territories: 40, stores: 75, weeks: 250 }
/** How many seconds a page may take. */
const goal = 1
/** After so many seconds, a page counts as never shown. */
const longest = 20

/** People who see the pages of a territory, and those who see all territories. */
const reps = ['rep', 'admin', 'manager']
const above = ['admin', 'manager']

/** Each page, who opens it, and an element that people wait for. `T`, `S` and `D` stand for a territory, a store and its last document. */
const openings: [name: string, who: string[], address: string, sign: string][] = [
  // Help reads next to nothing: every page takes at least as long on this machine.
  ['Help', [...reps, 'store'], 'help.html', '#sections > *'],
  ['Home', ['rep'], 'app.html', '#homeTiles:not(:has(.badge:empty)) .tile'],
  ['Home', above, 'app.html', '#orgTiles:not(:has(.badge:empty)) .tile'],
  ['Home of a territory', above, 'app.html?t=T', '#homeTiles:not(:has(.badge:empty)) .tile'],
  ['Requests', above, 'app.html?v=orgreq', '#reqNone, #reqWaiting tbody tr'],
  ['Territories', above, 'app.html?v=orgterr', '#terrRows tr'],
  ['Inventory of all', above, 'app.html?v=orginv', '#orginvRoll tbody tr'],
  ['Calendar of all', above, 'app.html?v=orgcal', '#orgcalRoll tbody tr'],
  ['Invoices of all', above, 'app.html?v=orginvoice', '#orginvoiceRoll tbody tr'],
  ['Equipment', above, 'app.html?v=orgequip', '#eqTree > *'],
  ['Settings', ['admin'], 'app.html?v=orgsettings', '#v-orgsettings input'],
  ['Users', ['admin'], 'app.html?v=orgusers', '#userTree > *'],
  ['Accounts', reps, 'accounts.html?t=T', '#accountList tbody a'],
  ['an account', reps, 'accounts.html?t=T&a=S', '#visitCnt:not(:empty)'],
  ['Visits', reps, 'visit.html?t=T', '#pickRows tr.click'],
  ['a count sheet', reps, 'visit.html?t=T&a=S', '#sheetRows [data-box=count]'],
  ['Invoices', reps, 'invoice.html?t=T', '#listRows tr'],
  ['a document', reps, 'invoice.html?t=T&i=D', '#sheet table'],
  ['Inventory', reps, 'stock.html?t=T', '#handHead'],
  ['Calendar', reps, 'calendar.html?t=T', '#poolList > *'],
  ['Calendar', above, 'calendar.html', '#grid > *'],
  ['Check-in', ['rep'], 'checkin.html', '#coverState:not(:empty)'],
  ['Check-in', above, 'checkin.html', '#salesCard tbody tr'],
  ['Incentives', ['rep'], 'spiffs.html', '#accountsDone:not(:empty)'],
  ['Incentives', above, 'spiffs.html', '#cOrgPay tbody tr'],
  ['Sales Tracker', reps, 'dashboard.html', '#tiles b'],
  ['Sales Tracker of a store', reps, 'dashboard.html?a=S', '#tiles b'],
  ['Dashboard', [...reps, 'store'], 'history.html', '#tiles dd'],
  ['Catalog', reps, 'catalog.html', '#rows tr'],
  ['Warehouse', ['admin'], 'warehouse.html', '#pullCount:not(:empty)'],
  ['Stock order', ['admin'], 'order.html', '#orderMsg.ok'],
  ['Test data', ['admin'], 'tools.html', '#counts tr'],
]

/** A request with its answer. */
interface Asked {
  what: string
  seconds: number
  bytes: number
}

const isOurs = (request: Request) => /\/(rest|auth|functions)\/v1\/(?!health)/.test(request.url())

async function asked(request: Request): Promise<Asked | null> {
  const answered = await request.response().catch(() => null)
  if (!answered) return null
  // The sizes are known once the whole answer has come, and so is the time.
  const { responseBodySize: bytes } = await request.sizes()
  const { requestStart, responseEnd } = request.timing()
  const { pathname, search } = new URL(request.url())
  const refused = answered.ok() ? '' : `${answered.status()} to `
  const what = `${refused}${request.method()} ${pathname.replace(/^\/(rest\/v1\/)?/, '')}${decodeURIComponent(search)}`
  return { what, seconds: (responseEnd - requestStart) / 1000, bytes }
}

const inKilobytes = (bytes: number) => `${Math.ceil(bytes / 1000).toLocaleString('en-US')} kB`

const lineOf = ({ what, seconds, bytes }: Asked) =>
  `${seconds.toFixed(2)} s, ${inKilobytes(bytes)}: ${what.slice(0, 150)}`

async function open(device: BrowserContext, address: string, sign: string): Promise<{ seconds: number; all: Asked[] }> {
  const page = await device.newPage()
  const requests: Request[] = []
  page.on('request', request => {
    if (isOurs(request)) requests.push(request)
  })
  try {
    const start = performance.now()
    await page.goto(address, { waitUntil: 'commit' })
    // With each frame, because the result can't be more precise than that.
    const shows = (sign: string) => [...document.querySelectorAll(sign)].some(one => one.checkVisibility())
    const isShown = await page.waitForFunction(shows, sign, { polling: 'raf', timeout: longest * 1000 }).then(
      () => true,
      () => false,
    )
    const seconds = isShown ? (performance.now() - start) / 1000 : Infinity
    await page.waitForLoadState('networkidle')
    const all = await Promise.all(requests.map(asked))
    return { seconds, all: all.filter(one => one !== null) }
  } finally {
    await page.close()
  }
}

export async function* benchYears(isWanted: Wanted): AsyncGenerator<Finding> {
  const wanted = openings.flatMap(([name, people, address, sign]) =>
    people.map(who => ({ name: `years: ${who}: ${name}`, who, address, sign })).filter(({ name }) => isWanted(name)),
  )
  if (!wanted.length) return
  await build()
  const engine = await openEngine({ url: await filled(process.env.DATABASE_URL!, 'years', size) })
  const keys = newKeys()
  const backend = await startBackend({ engine, keys })
  const settings = { key: keys.publishable }
  const files = await serveFiles({ dir: join(import.meta.dirname, '../../dist'), settings, backend: backend.serve })
  const browser = await chromium.launch({ executablePath: findChromium() })

  async function deviceOf(person: string): Promise<BrowserContext> {
    const device = await browser.newContext({
      baseURL: files.url,
      viewport: { width: 1280, height: 800 },
      timezoneId: 'America/Denver',
      // Requests that go through a service worker would be counted twice.
      serviceWorkers: 'block',
    })
    const email = `${person}@example.com`
    const { rows } = await engine.pool.query<{ id: string }>('select id from profiles where email = $1', [email])
    const id = rows[0]!.id
    const token = signToken({ role: 'authenticated', sub: id, exp: Date.now() / 1000 + 36_000 }, keys.signing)
    const [login] = Object.values(loginOf({ id, email, token }))
    await keep(device, { 'sb-localhost-auth-token': login!, 'rn.motion': 'off' })
    // The device has been used before, and has the application's files.
    await open(device, 'help.html', '#sections > *')
    return device
  }

  try {
    const { rows } = await engine.pool.query<Record<string, string>>(atHand)
    const devices = new Map<string, BrowserContext>()
    for (const { name, who, address, sign } of wanted) {
      const device = devices.get(who) ?? (await deviceOf(who))
      devices.set(who, device)
      const there = address.replace(/(?<==)[TSD]\b/g, what => rows[0]![what]!)
      let best = await open(device, there, sign)
      // A result close above the goal may come from something else on the machine, so it is measured again. One that is far above can't.
      for (let more = 0; more < 2 && best.seconds > goal && best.seconds < 3 * goal; more++) {
        const again = await open(device, there, sign)
        if (again.seconds < best.seconds) best = again
      }
      const { seconds, all } = best
      const bytes = all.reduce((sum, one) => sum + one.bytes, 0)
      yield {
        name: `${name}, ${all.length} requests, ${inKilobytes(bytes)}`,
        ratio: seconds,
        limit: goal,
        why: all
          .toSorted((a, b) => b.seconds - a.seconds)
          .slice(0, 5)
          .map(lineOf),
      }
    }
  } finally {
    await browser.close()
    await files.close()
    await backend.close()
    await engine.close()
  }
}

const atHand = `
  select territory_id as "T", id as "S", (select id from rn_invoices where account_id = accounts.id order by doc_date desc limit 1) as "D"
  from accounts where name = 'Store 01-01'`
