// One territory's Home: how it stands, what is on today, and a tile for everywhere else.
import { rnIsAdmin, rnToday } from '../session/index.ts'
import { $, counted, draw, element, html, rnLoading, type Markup } from '../theme/index.ts'
import { callsOpen, numberOf, onHand, paidOut, planned, toDeliver, turnedIn, unsigned } from './figures.ts'
import { page, type Store, type Territory } from './state.ts'
import { badgesOf, drawTiles, type Tile } from './tiles.ts'
import { readArrived, readFigures, readOnHand, readToday, sentForDelivery } from './territory-reads.ts'
import { planToday, todayHead, type Stop, type Today } from './today.ts'

/** Nobody can say that there are no accounts while they could not be read. */
export const unread = () => page.FAILED.has('accounts') && !page.ACCT_BY.size
/** Nor how far they are set up. */
export const unreadSettings = () => page.FAILED.has('account settings') && !page.SETT_BY.size

export function renderHome(accountsBy: Map<string, Store[]>, configured: Set<string>): void {
  // Everybody reads the names of all territories; whose stores somebody can read tells where they work.
  const territory = page.VIEWING
    ?? page.TERRS.find(({ id }) => id === page.ME?.territory_id) ?? page.TERRS.find(({ id }) => accountsBy.has(id))
  if (!territory) {
    $('homeTitle').textContent = 'No territory'
    $('homeSub').textContent = page.FAILED.has('territories')
      ? 'The territories could not be read.'
      : 'Your login has no territory assigned. A distributor admin can set one.'
    return $('homeTiles').replaceChildren()
  }
  const accounts = accountsBy.get(territory.id) ?? []
  $('homeTitle').textContent = `Territory ${territory.name}`
  const back = page.LEVEL === 'distributor' && html` · <a href="app.html" id="leaveTerritory">back to all territories</a>`
  draw($('homeSub'), html`${accountsLine(accounts, configured)}${back}`)
  renderTiles(territory, accounts, 'homeTiles')
}

export function accountsLine(accounts: Store[], configured: Set<string>): string {
  if (unread()) return 'Its accounts could not be read'
  const ready = accounts.filter(({ id }) => configured.has(id)).length
  return counted(accounts.length, 'account') + (accounts.length && !unreadSettings() ? ` · ${ready} with account settings` : '')
}

function tilesOf({ id }: Territory, accounts: Store[]): Tile[] {
  const none = !accounts.length && !unread()
  const t = `?t=${encodeURIComponent(id)}`
  const tile = (key: string, title: string, to: string | undefined, text: string, badge = ''): Tile => ({ key, title, to, text, badge })
  return [
    tile('accounts', 'Accounts', `accounts.html${t}`, 'The shops on this route. Create them, then import each runsheet.',
      none ? 'none yet' : accounts.length ? counted(accounts.length, 'account') : ''),
    tile('inventory', 'Inventory', `stock.html${t}`, 'What you are carrying. Count it, build a load, and see what is on hand.', none ? 'on hand' : ''),
    tile('calendar', 'Calendar', `calendar.html${t}`, 'Plan the week. Drag accounts onto days; frequency repeats them.', none ? 'week view' : ''),
    { ...tile('visits', 'Visits', `visit.html${t}`, 'Count the shelf, work out the fill, record the call.', none ? 'needs accounts' : ''), off: none },
    tile('invoices', 'Invoices', `invoice.html${t}`, 'Every document raised on this territory, and the ones still to sign.'),
    tile('incentives', 'Incentives', `spiffs.html${t}`, 'This week’s payouts, and the paste for the bank.'),
    tile('checkin', 'Check-in', `checkin.html${t}`, 'The period’s sheet: sales, expenses, ROAs, and turning it in.'),
    ...rnIsAdmin(page.ME?.role) ? [tile('warehouse', 'Warehouse', 'warehouse.html', 'The pull queue and the day’s deliveries.')] : [],
    tile('reporting', 'Dashboard', 'history.html', 'Sales over three years, compared across territories, accounts and products.', 'compare'),
    tile('tracker', 'Sales Tracker', `dashboard.html${t}`, 'The year against quota, sales by week, this week’s incentives and the check-in.',
      'quota & bonus'),
    tile('settings', 'Settings', undefined, 'Theme and colours, and your password — yours alone.', 'yours'),
    tile('help', 'Help & training', 'help.html', 'Your week step by step, with the buttons named. Tick each part off as you learn it.', 'your guide'),
  ]
}

/** The strips of today that are being filled: a screen that is opened waits for them. */
export let todayDrawn: Promise<unknown> = Promise.resolve()

export function renderTiles(territory: Territory, accounts: Store[], container: string): void {
  const grid = $(container)
  drawTiles(grid, tilesOf(territory, accounts))
  todayDrawn = Promise.all([todayDrawn, drawToday(territory, accounts, grid)])
  if (accounts.length) void loadHomeBadges(territory, accounts, grid)
}

/** What each strip was last asked to show. */
const wanted = new WeakMap<Element, object>()

/** The calls of the day, in the element before the tiles. It hides when they cannot be told: an unread day is not a free one. */
export async function drawToday(territory: Territory, accounts: Store[], grid: HTMLElement): Promise<void> {
  const before = grid.previousElementSibling
  const strip = before?.matches('.today') ? before as HTMLElement : element(html`<section class="card today" hidden></section>`)
  if (strip !== before) grid.before(strip)
  const mine = {}
  wanted.set(strip, mine)
  if (!accounts.length) {
    strip.hidden = true
    return
  }
  rnLoading(true)
  try {
    const [calls, visits] = await readToday(territory, accounts)
    const away = visits.error ? new Set<string>() : await sentForDelivery(visits.data.filter(({ status }) => status === 'open').map(({ id }) => id))
    if (wanted.get(strip) !== mine) return
    strip.hidden = !!(calls.error || visits.error)
    if (strip.hidden) return
    const day = planToday(accounts, calls.data, visits.data, away, rnToday())
    draw(strip, todayStrip(territory, day))
    strip.style.setProperty('--rows', String(rowsOf(day)))
  } catch {
    strip.hidden = true
  } finally {
    rnLoading(false)
  }
}

/** How many rows of tiles stand beside the strip where there is room beside it; they may stretch a little. */
const rowsOf = ({ stops, carried, note }: Today): number =>
  Math.ceil((64 + 52 * (stops.length + carried.length) + (note ? 36 : 0) + (carried.length ? 38 : 0)) / 142 - 0.35)

function todayStrip({ id }: Territory, { stops, carried, note }: Today): Markup {
  // Where the strip stands, which need not be what the address says while it is drawn.
  const from = encodeURIComponent(page.VIEWING?.id === id ? `app.html?t=${id}` : 'app.html')
  const line = ({ account, state, tone, act, main }: Stop) => html`<li>
    <span class="stop"><b>${account.name}</b> <span class="${tone}">${state}</span></span>
    <a class="btn${main && ' go'}" href="visit.html?a=${account.id}&t=${id}&from=${from}">${act}<span class="only-heard"> ${account.name}</span></a>
  </li>`
  return html`
    <div class="head">
      <h2>Today</h2>
      <span class="muted">${todayHead(rnToday(), stops.length)}</span>
      <span class="spacer"></span>
      <a href="calendar.html?t=${id}">Open the calendar ›</a>
    </div>
    ${stops.length > 0 && html`<ul>${stops.map(line)}</ul>`}
    ${note && html`<p class="muted">${note}</p>`}
    ${carried.length > 0 && html`<h3>Still open from another day</h3><ul>${carried.map(line)}</ul>`}`
}

export async function loadHomeBadges(territory: Territory, accounts: Store[], grid: Element): Promise<void> {
  const write = badgesOf(grid)
  const today = rnToday()
  const [van, calls, visits, documents, payouts, sheet, last] = await readFigures(territory, accounts)

  if (!calls.error) write('calendar', planned(calls.data.length, calls.data.filter(({ planned_on }) => planned_on < today).length))
  if (!documents.error) {
    write('invoices', unsigned(documents.data.length))
    write('warehouse', toDeliver(documents.data.filter(({ status }) => status === 'ordered').length))
  }
  if (!payouts.error) write('incentives', paidOut(payouts.data.reduce((sum, { paid, method }) => sum + (method === 'cash' ? 0 : numberOf(paid)), 0)))
  if (!sheet.error && !last.error) write('checkin', turnedIn(sheet.data, last.data?.week_ending ?? null))

  await Promise.all([
    !van.error && (van.data.length ? readOnHand(territory, van.data) : Promise.resolve({ data: [], error: null }))
      .then(({ data, error }) => { if (!error) write('inventory', onHand(data.length)) }),
    !visits.error && Promise.all([sentForDelivery(visits.data.map(({ id }) => id)), readArrived(territory, accounts)])
      .then(([away, arrived]) => { if (!arrived.error) write('visits', callsOpen(visits.data.length - away.size, arrived.data.length)) }),
  ])
}
