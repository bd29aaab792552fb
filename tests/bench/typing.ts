// How long a page works on a keystroke on a tablet: on a shelf and on a count sheet of 300 lines, and on the incentives of 60 people in 20 columns.
// That is compared with a keystroke on a page with only as much as fills the screen. And the page's own work, with its scripts, styles and layout,
// has to fit into a frame. The same work on an empty page is subtracted from that, because it is the browser's.
import type { CDPSession, Page } from 'playwright-core'
import { build } from 'vite'
import { aDistributor, aStore, aTerritory, aVan } from '../backend/make.ts'
import { keep, loginOf, tablet, testSite, type TestSite } from '../pages/kit.ts'
import type { Finding, Wanted } from './run.ts'

/** How many milliseconds a frame has, so that the screen never stalls. */
const frame = 1000 / 60
/**
 * How many times as long as this machine a tablet takes. The brake that Chromium has for that would spoil the measurement: it stops threads at
 * random.
 */
const slowness = 6

/**
 * The boxes that are typed into, and what has to be pressed before they show. `people`: so many people instead of lines, on the long page and the
 * short.
 */
const sheets = [
  {
    name: 'a part number on the shelf',
    address: 'accounts.html',
    box: '#shelfList [data-k=part_no]',
    press: ['#cardShelf h2'],
  },
  {
    name: 'an incentive on the shelf',
    address: 'accounts.html',
    box: '#shelfList [data-k=advisor_incentive]',
    press: ['#cardShelf h2', '[data-sview=pricing]'],
  },
  { name: 'a count', address: 'visit.html', box: '#sheetRows [data-box=count]', press: [] },
  {
    name: 'an incentive counted',
    address: 'accounts.html',
    box: '#spGrid_technician [data-key]',
    press: ['#cardSpiff h2', '#cardSpiff [data-group=technician] h3 button'],
    people: [60, 20],
  },
]

/** Adds technicians, and twenty services that they are paid for. */
const workers = `with people as (insert into rn_account_employees (distributor_id, account_id, name, kind, sort)
    select $1, $2, 'Worker ' || n, 'technician', n from generate_series(1, $3) n)
  insert into rn_account_spiff_columns (distributor_id, account_id, staff_group, ord, rate, label)
  select $1, $2, 'technician', n, n, 'Service ' || n from generate_series(1, 20) n`

/** A page with the cursor in a box, and what measures its work. */
interface Typist {
  page: Page
  session: CDPSession
}

/** Opens a page with so many lines, and puts the cursor into the middle one. */
async function among(
  lines: number,
  { address, box, press, people }: (typeof sheets)[number],
  { backend, ...site }: TestSite,
): Promise<Typist> {
  const { id: distributor_id } = await aDistributor(backend)
  const territory = await aTerritory(backend, String(distributor_id))
  await aVan(backend, territory)
  const store = await aStore(backend, territory)
  await backend.sql(
    `with parts as (insert into rn_products (distributor_id, part_no) select $1, 'K' || n from generate_series(1, 1500) n returning *),
    list as (insert into rn_price_lists (distributor_id, name) values ($1, 'West') returning id),
    prices as (insert into rn_price_list_items (distributor_id, price_list_id, product_id, effective_from, price)
      select distributor_id, list.id, parts.id, '2020-01-01', 20 from parts, list),
    settings as (insert into rn_account_settings (distributor_id, account_id, price_list_id, labor_rate) select $1, $2, id, 120 from list)
    insert into rn_account_products (distributor_id, account_id, part_no, product_id, service_label, par, advisor_incentive, labor_time, sort)
    select distributor_id, $2, part_no, id, 'Flush', 6, 2.5, 0.5, row_number() over () from parts limit $3`,
    [distributor_id, store.id, lines],
  )
  if (people) await backend.sql(workers, [distributor_id, store.id, lines])
  const device = await site.device({ ...tablet, reducedMotion: 'reduce' })
  const rep = await backend.login({
    role: 'fieldhand',
    distributor_id: String(distributor_id),
    territory_id: territory.id,
  })
  await keep(device, { ...loginOf(rep), 'rn.motion': 'off' })
  const page = await device.newPage()
  await page.goto(`${address}?t=${territory.id}&a=${store.id}`)
  for (const step of press) await page.locator(step).click()
  await page
    .locator(box)
    .nth(lines / 2)
    .tap()
  await page.waitForLoadState('networkidle')
  return measured(page)
}

async function measured(page: Page): Promise<Typist> {
  const session = await page.context().newCDPSession(page)
  // Only the time counts in which the page's thread really worked, and not that of other programs.
  await session.send('Performance.enable', { timeDomain: 'threadTicks' })
  return { page, session }
}

/** Milliseconds on a tablet: all that the page's thread worked (`all`), and its scripts, styles and layout alone (`own`). */
interface Work {
  all: number
  own: number
}

/** How much the page has worked since it was opened. */
async function worked({ session }: Typist): Promise<Work> {
  const { metrics } = await session.send('Performance.getMetrics')
  const sum = (...names: string[]) =>
    metrics.filter(({ name }) => names.includes(name)).reduce((ms, { value }) => ms + value * 1000 * slowness, 0)
  return { all: sum('TaskDuration'), own: sum('ScriptDuration', 'RecalcStyleDuration', 'LayoutDuration') }
}

/** How much the page works on one key, until the screen shows it. */
async function stroke(typist: Typist, key: string): Promise<Work> {
  const before = await worked(typist)
  await typist.page.keyboard.press(key)
  await typist.page.evaluate(() => new Promise(done => requestAnimationFrame(() => setTimeout(done))))
  const after = await worked(typist)
  await typist.page.waitForTimeout(300)
  return { all: after.all - before.all, own: after.own - before.own }
}

/** The lower quartile of all keystrokes, because whatever else the machine does only adds time. */
const usual = (strokes: Work[], part: keyof Work) =>
  strokes.map(work => work[part]).sort((a, b) => a - b)[strokes.length >> 2]!

async function onEmptyPage(site: TestSite): Promise<Typist> {
  const page = await (await site.device({ ...tablet, reducedMotion: 'reduce' })).newPage()
  await page.setContent('<input autofocus>')
  await page.locator('input').tap()
  return measured(page)
}

export async function benchTyping(isWanted: Wanted): Promise<Finding[]> {
  const wanted = sheets.filter(({ name }) => isWanted(`typing: ${name}`))
  if (!wanted.length) return []
  await build()
  const site = await testSite()
  try {
    const found = []
    const empty = await onEmptyPage(site)
    for (const sheet of wanted) {
      const [many = 300, few = 30] = sheet.people ?? []
      const typists = [await among(many, sheet, site), await among(few, sheet, site), empty]
      const strokes: Work[][] = [[], [], []]
      for (let turn = 0; turn < 16; turn++) {
        for (const [i, typist] of typists.entries()) {
          await typist.page.bringToFront()
          strokes[i]!.push(await stroke(typist, turn % 2 ? 'Backspace' : '7'))
        }
      }
      const [ofMany, ofFew, none] = strokes as [Work[], Work[], Work[]]
      const all = `${many} ${sheet.people ? 'people' : 'lines'}`
      found.push({
        name: `typing: ${sheet.name} among ${all} as among ${few}`,
        ratio: usual(ofMany, 'all') / usual(ofFew, 'all'),
        limit: 2,
      })
      found.push({
        name: `typing: ${sheet.name} among ${all}, in frames of a tablet`,
        ratio: Math.max(0, usual(ofMany, 'own') - usual(none, 'own')) / frame,
        limit: 1.2,
      })
      for (const { page } of typists.slice(0, 2)) await page.context().close()
    }
    return found
  } finally {
    await site.stop()
  }
}
