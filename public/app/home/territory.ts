// The Home of one territory: the calls of today, and below them a tile for each page, which shows a figure from that page.
import { isLive } from '../../data/index.ts'
import { newest } from '../../page/index.ts'
import { rnIsAdmin, rnToday } from '../../session/index.ts'
import { $, counted } from '../../theme/index.ts'
import {
  numberOf,
  onHandWords,
  openCallsWords,
  paidOutWords,
  plannedWords,
  toDeliverWords,
  turnedInWords,
  unsignedWords,
} from '../figures.ts'
import { areStoresUnread, isSetUpUnread, notRetired, page, type Store, type Territory } from '../state.ts'
import { badgeWriter, drawTiles, type Tile } from '../tiles.ts'
import { readFigures } from './reads.ts'
import { todayAbove } from './strip.ts'
import { callsAwaitingDelivery } from './today.ts'

/** The line below a territory's name: how many stores it has, and how many of them have settings. */
export function accountsLine(accounts: Store[]): string {
  if (areStoresUnread()) return 'Its accounts could not be read'
  const active = notRetired(accounts)
  const setUpCount = active.filter(({ id }) => page.CONFIGURED.has(id)).length
  const setUpWords = active.length && !isSetUpUnread() ? ` · ${setUpCount} with account settings` : ''
  return counted(active.length, 'account') + setUpWords
}

/** The tiles of one territory, one for each page. Their badges get the figures later, from `writeFigures`. */
function tilesOf({ id }: Territory, accounts: Store[]): Tile[] {
  const hasNoStores = !accounts.length && !areStoresUnread()
  const query = `?t=${encodeURIComponent(id)}`
  return [
    {
      key: 'accounts',
      title: 'Accounts',
      to: `accounts.html${query}`,
      text: 'The shops on this route. Create them, then import each runsheet.',
      badge: hasNoStores ? 'none yet' : accounts.length ? counted(notRetired(accounts).length, 'account') : '',
    },
    {
      key: 'inventory',
      title: 'Inventory',
      to: `stock.html${query}`,
      badge: hasNoStores ? 'on hand' : '',
      text: 'What you are carrying. Count it, build a load, and see what is on hand.',
    },
    {
      key: 'calendar',
      title: 'Calendar',
      to: `calendar.html${query}`,
      badge: hasNoStores ? 'week view' : '',
      text: 'Plan the week. Drag accounts onto days; frequency repeats them.',
    },
    {
      key: 'visits',
      title: 'Visits',
      to: `visit.html${query}`,
      badge: hasNoStores ? 'needs accounts' : '',
      off: hasNoStores,
      text: 'Count the shelf, work out the fill, record the call.',
    },
    {
      key: 'invoices',
      title: 'Invoices',
      to: `invoice.html${query}`,
      text: 'Every document raised on this territory, and the ones still to sign.',
    },
    {
      key: 'incentives',
      title: 'Incentives',
      to: `spiffs.html${query}`,
      text: 'This week’s payouts, and the paste for the bank.',
    },
    {
      key: 'checkin',
      title: 'Check-in',
      to: `checkin.html${query}`,
      text: 'The period’s sheet: sales, expenses, ROAs, and turning it in.',
    },
    ...(rnIsAdmin(page.ME?.role)
      ? [
          {
            key: 'warehouse',
            title: 'Warehouse',
            to: 'warehouse.html',
            text: 'The pull queue and the day’s deliveries.',
          },
        ]
      : []),
    {
      key: 'reporting',
      title: 'Dashboard',
      to: 'history.html',
      badge: 'compare',
      text: 'Sales over three years, compared across territories, accounts and products.',
    },
    {
      key: 'tracker',
      title: 'Sales Tracker',
      to: `dashboard.html${query}`,
      badge: 'quota & bonus',
      text: 'The year against quota, sales by week, this week’s incentives and the check-in.',
    },
    {
      key: 'settings',
      // Admins have a tile “Settings” already, for the distributor. So this one has another name for them.
      title: rnIsAdmin(page.ME?.role) ? 'Appearance' : 'Settings',
      badge: 'yours',
      text: 'Theme and colours, and your password — yours alone.',
    },
    {
      key: 'help',
      title: 'Help & training',
      to: 'help.html',
      badge: 'your guide',
      text: 'Your week step by step, with the buttons named. Tick each part off as you learn it.',
    },
  ]
}

/** Writes the figures into the tiles. Answers whether all of them were read from the server. */
function writeFigures(grid: string, figures: Awaited<ReturnType<typeof readFigures>>): boolean {
  const writeBadge = badgeWriter($(grid))
  // `stock`: the parts on the vans. `calls` are planned, `visits` open and `documents` unsigned. `payouts`: those of this week. `sheet`: the check-in
  // sheet that the Check-in page opens on. `lastTurnedIn`: the latest sheet that is turned in. `papers`: the documents of open calls. `arrived`:
  // special orders that came in.
  const [stock, calls, visits, documents, payouts, sheet, lastTurnedIn, papers, arrived] = figures
  if (page.VANS && !stock.error) writeBadge('inventory', onHandWords(stock.data.length))
  if (!calls.error) {
    const overdue = calls.data.filter(({ planned_on }) => planned_on < rnToday())
    writeBadge('calendar', plannedWords(calls.data.length, overdue.length))
  }
  if (!visits.error && !arrived.error) {
    const awaitingDelivery = callsAwaitingDelivery(papers.error ? [] : papers.data)
    // Special orders that nobody has asked to turn down.
    const wantedOrders = arrived.data.filter(order => !order.rn_special_order_turndowns.length)
    writeBadge(
      'visits',
      openCallsWords(visits.data.filter(({ id }) => !awaitingDelivery.has(id)).length, wantedOrders.length),
    )
  }
  if (!documents.error) {
    writeBadge('invoices', unsignedWords(documents.data.length))
    writeBadge('warehouse', toDeliverWords(documents.data.filter(({ status }) => status === 'ordered').length))
  }
  if (!payouts.error) {
    // What the bank pays out. Cash was handed over at the store.
    const transferred = payouts.data.filter(({ method }) => method !== 'cash')
    writeBadge('incentives', paidOutWords(transferred.reduce((sum, { paid }) => sum + numberOf(paid), 0)))
  }
  if (!sheet.error && !lastTurnedIn.error)
    writeBadge('checkin', turnedInWords(sheet.data, lastTurnedIn.data?.week_ending ?? null))
  return figures.every(isLive)
}

/** Answers a function that draws a territory into the grid: its tiles with their figures, and the calls of today above them. */
export function territoryGrid(grid: string): (territory: Territory, accounts: Store[]) => void {
  const drawToday = todayAbove(grid)
  const loadFigures = newest(
    async (territory: Territory, accounts: Store[]) => (accounts.length ? readFigures(territory, accounts) : null),
    figures => !figures || writeFigures(grid, figures),
  )
  /** The territory in the grid, with its accounts. */
  let drawn: [Territory, Store[]] | null = null
  // The work of a day without signal has arrived, so calls that were open are finished.
  addEventListener('rn-outbox-sent', () => {
    if (!drawn) return
    void drawToday(...drawn)
    void loadFigures(...drawn)
  })
  return (territory, accounts) => {
    drawn = [territory, accounts]
    drawTiles($(grid), tilesOf(territory, accounts))
    page.TODAY = Promise.all([page.TODAY, drawToday(territory, accounts)])
    void loadFigures(territory, accounts)
  }
}
