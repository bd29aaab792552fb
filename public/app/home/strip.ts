// The strip “Today” above a territory's tiles: the calls of the day.
import { callDraftKey, isLive } from '../../data/index.ts'
import { newest } from '../../page/index.ts'
import { rnToday } from '../../session/index.ts'
import { $, device, draw, element, html, rnLoading, type Markup } from '../../theme/index.ts'
import { page, type Store, type Territory } from '../state.ts'
import { readToday } from './reads.ts'
import { callsAwaitingDelivery, planToday, todayHead, type Stop, type Today } from './today.ts'

/** About how high the strip “Today” will be, in pixels. */
const expectedHeight = ({ stops, carried, note }: Today): number =>
  64 + 52 * (stops.length + carried.length) + (note ? 36 : 0) + (carried.length ? 38 : 0)

/** How many rows of tiles fit beside the strip “Today” on a wide screen. The tiles may stretch a little. */
const tileRowsBeside = (height: number): string => String(Math.ceil(height / 142 - 0.35))

/** The device keeps the last height of the strip “Today”. Until the calls are read, it gets that much room, so that the tiles don't move. */
const HEIGHT_KEY = 'rn.todayHeight'
const lastHeight = () => Number(device.read(HEIGHT_KEY) ?? 220)

/** The markup of the strip: the calls of today, then those that are still open from another day, each with its button. */
function stripHtml({ id }: Territory, { stops, carried, note }: Today): Markup {
  // The page that a call leads back to. The address bar can't tell: it may still name another view while this is drawn.
  const returnAddress = encodeURIComponent(page.VIEWING?.id === id ? `app.html?t=${id}` : 'app.html')
  // The call to go on with: one that is begun, or else the first that is not.
  const nextStop = stops.find(({ main }) => main) ?? stops.find(({ act }) => act === 'Start')
  // One call, with the button that leads to it.
  const line = (stop: Stop) => {
    const { account, state, tone, act, main, isBeside } = stop
    const visit = `visit.html?a=${account.id}&t=${id}&from=${returnAddress}`
    const words = html`${act}<span class="only-heard"> ${account.name}</span>`
    return html`<li${stop === nextStop && html` class="next"`}>
      <span class="stop"><b>${account.name}</b> <span class="${tone}">${state}</span></span>
      <a class="btn${(main || stop === nextStop) && ' go'}" href="${visit}${isBeside && '&new=1'}"${isBeside && html` data-beside="${account.id}"`}>${words}</a>
    </li>`
  }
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

/**
 * Runs when a button of the strip is pressed. With `new` in its address, the Visits page would throw away what was typed at the store and never saved.
 * Otherwise it brings that back. After the browser's Back, the strip may be older than what was typed, so only the press can tell.
 */
function keepTyped({ target }: Event): void {
  const link = (target as Element).closest<HTMLAnchorElement>('[data-beside]')
  if (!link) return
  const isTyped = !!device.read(callDraftKey(link.dataset.beside!))
  link.href = link.href.replace('&new=1', '') + (isTyped ? '' : '&new=1')
}

/** Reads the calls of today; null for a territory without stores. */
const readDay = async (territory: Territory, accounts: Store[]) =>
  accounts.length ? readToday(territory, accounts) : null

const readingHtml = () => html`
  <div class="head"><h2>Today</h2> <span class="muted">${todayHead(rnToday(), 0)}</span></div>
  <p class="muted">Reading the calls…</p>`

/** Draws the strip “Today” above a grid of tiles. If the calls can't be read it is hidden, because an empty strip would mean a free day. */
export function todayAbove(grid: string): (territory: Territory, accounts: Store[]) => Promise<void> {
  // The element of the strip “Today”.
  const host = element(html`<section class="card today" hidden></section>`)
  host.addEventListener('click', keepTyped)
  /** The id of the territory that the strip shows. */
  let shown = ''
  new ResizeObserver(() => {
    if (host.offsetHeight && !host.style.minHeight) device.write(HEIGHT_KEY, String(host.offsetHeight))
  }).observe(host)
  const load = newest(readDay, (read, territory, accounts) => {
    if (!read) {
      host.hidden = true
      return
    }
    // Planned calls, calls that are open or were made today, and the documents of open calls.
    const [calls, visits, papers] = read
    host.hidden = !!calls.error || !!visits.error
    if (!host.hidden) {
      // If the documents can't be read, no call counts as sent to the warehouse.
      const awaitingDelivery = callsAwaitingDelivery(papers.error ? [] : papers.data)
      // Of the retired stores, the Visits page lists only those with an open call. Nobody could go on with a call on the others.
      const openAt = new Set(visits.data.filter(({ status }) => status === 'open').map(({ account_id }) => account_id))
      const listed = accounts.filter(({ id, archived_at }) => !archived_at || openAt.has(id))
      const day = planToday(listed, calls.data, visits.data, awaitingDelivery, rnToday())
      // If too much room was kept for the strip, it shrinks only while it is out of sight: else the tiles would move up before the person's eyes.
      if (!host.checkVisibility()) host.style.minHeight = ''
      draw(host, stripHtml(territory, day))
      host.style.setProperty(
        '--rows',
        tileRowsBeside(Math.max(expectedHeight(day), parseInt(host.style.minHeight) || 0)),
      )
    }
    return isLive(calls) && isLive(visits)
  })
  return async (territory, accounts) => {
    if (!host.isConnected) $(grid).before(host)
    if (accounts.length && shown !== territory.id) {
      shown = territory.id
      host.style.minHeight = `${lastHeight()}px`
      host.style.setProperty('--rows', tileRowsBeside(lastHeight()))
      draw(host, readingHtml())
      host.hidden = false
    }
    rnLoading(true)
    await load(territory, accounts).finally(() => rnLoading(false))
  }
}
