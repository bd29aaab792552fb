// The page's views behind one address: which one shows, and how Back steps through them.
import { rnNav, rnParam, rnViewUrl } from '../session/index.ts'
import { device, rnBarDone, rnBarStart, rnLoading } from '../theme/index.ts'
import { renderSkin } from './appearance.ts'
import { loadEquipTree } from './equipment.ts'
import { ORG_DOMAINS } from './grid.ts'
import { loadTerritories } from './load.ts'
import { loadShopCards } from './marketing.ts'
import { loadNotices } from './notices.ts'
import { loadRequests } from './requests.ts'
import { page, type Territory } from './state.ts'
import { todayDrawn } from './territory-home.ts'

/** What a view reads each time it shows. */
export function viewLoader(key: string): (() => Promise<unknown>) | undefined {
  if (key === 'orgreq') return loadRequests
  if (key === 'orgcal') return loadNotices
  if (key === 'orgshop') return loadShopCards
  if (key === 'orgequip') return loadEquipTree
}

const viewOf = (key: string | null) => document.querySelector(`.view[id="${CSS.escape(`v-${key}`)}"]`)

/** A Home that has nothing to show to this login: of all territories to a rep, of one to somebody who is in none. */
const isForOthers = (key: string): boolean => (page.LEVEL === 'distributor'
  ? key === 'home' && !page.VIEWING && !page.ME?.territory_id
  : key === 'territories')

export function buildNav(): void {
  rnNav('app.html', page.ME?.role, page.VIEWING?.id ?? page.ME?.territory_id, page.ME?.territory_id)
}

/** The view becomes a step of the history unless it is to `replace` the one that shows; `loaded` says that its reads are under way. */
export function show(wanted: string | null, { replace = false, loaded = false } = {}): void {
  const elsewhere = ORG_DOMAINS.find(({ key }) => key === wanted)?.to
  // Coming by an address that only leads on, somebody must not be led on again by Back.
  if (elsewhere) return replace ? location.replace(elsewhere) : location.assign(elsewhere)
  const key = wanted && viewOf(wanted) && !isForOthers(wanted) ? wanted : page.LEVEL === 'distributor' ? 'territories' : 'home'
  if (key === 'settings') renderSkin()
  for (const view of document.querySelectorAll('.view')) view.classList.toggle('on', view === viewOf(key))
  if (!loaded) void viewLoader(key)?.()
  const address = rnViewUrl(key === 'home' ? { t: page.VIEWING?.id } : { v: key !== 'territories' && key })
  if (address !== location.pathname + location.search) history[replace ? 'replaceState' : 'pushState']({}, '', address)
  scrollTo(0, 0)
  if (page.BEHIND && (key === 'home' || key === 'territories')) void loadTerritories()
}

/** A view may wait so long for its reads; then it comes in and goes on filling itself. */
export const inTime = (reads: Promise<unknown> | undefined) =>
  Promise.race([Promise.resolve(reads).catch(() => {}), new Promise(done => setTimeout(done, 1500))])

/** Shows a view when its reads are in, as the load bar runs out. */
export async function openView(key: string): Promise<void> {
  if (['off', 'tripped'].includes(device.read('rn.motion') ?? '')) return show(key)
  if (page.OPENING) return
  page.OPENING = true
  try {
    rnBarStart(0, true)
    await inTime(viewLoader(key)?.())
    await rnBarDone()
    show(key, { loaded: true })
  } finally {
    page.OPENING = false
  }
}

/** Draws the page anew for the territory dropped into, or for none. Answers false when somebody has gone elsewhere meanwhile. */
async function turnTo(territory: Territory | null): Promise<boolean> {
  const address = location.href
  page.VIEWING = territory
  buildNav()
  rnLoading(true)
  try {
    await loadTerritories()
    await inTime(todayDrawn)
  } finally {
    rnLoading(false)
  }
  await rnBarDone()
  return page.VIEWING?.id === territory?.id && location.href === address
}

export async function openTerritory(id: string): Promise<void> {
  if (await turnTo(page.TERRS.find(territory => territory.id === id) ?? null)) show('home')
}

export async function leaveTerritory(): Promise<void> {
  if (await turnTo(null)) show('territories')
}

async function showAddress(): Promise<void> {
  // Before somebody is in there is nothing to step through.
  if (!page.LEVEL) return
  const view = rnParam('v')
  if (view) return show(view, { replace: true })
  const id = rnParam('t')
  const territory = page.TERRS.find(known => known.id === id && id !== page.ME?.territory_id) ?? null
  if (territory?.id !== page.VIEWING?.id && !await turnTo(territory)) return
  show(territory ? 'home' : null, { replace: true })
}

/** For a plain press on a link: opening it in another tab stays the browser's. */
const isPlain = (event: MouseEvent) =>
  !event.defaultPrevented && event.button === 0 && !event.ctrlKey && !event.metaKey && !event.shiftKey && !event.altKey

/** The links between the views, wherever they are drawn. */
export function wireViews(): void {
  addEventListener('popstate', () => void showAddress())
  document.addEventListener('click', event => {
    const link = (event.target as Element).closest<HTMLElement>('a.orgGo, a.orgBack, #appearance, #settingsBack, #leaveTerritory')
    if (!link || !isPlain(event)) return
    event.preventDefault()
    if (link.matches('.orgGo')) void openView(link.dataset.go!)
    else if (link.id === 'leaveTerritory') void leaveTerritory()
    else show(link.id === 'appearance' ? 'settings' : null)
  })
}
