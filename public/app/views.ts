// Which of the page's views shows: the address names it, and the browser's Back button leads to the one before.
import { waitBriefly } from '../page/index.ts'
import { rnNav, rnParam, rnViewUrl } from '../session/index.ts'
import { device, rnBarDone, rnBarStart, rnLoading } from '../theme/index.ts'
import type { HomeCard } from './card.ts'
import { DISTRIBUTOR_TILES } from './distributor/domains.ts'
import { loadTerritories } from './load.ts'
import { mayReadStores } from './people/reach.ts'
import { changed, page, whenChanged, type Territory } from './state.ts'

/** All cards of the page, in every view. */
let cards: HomeCard[] = []

/** Lets all cards of a view read their data. */
const loadCards = (key: string) => Promise.all(cards.filter(({ view }) => view === key).map(({ load }) => load?.()))

/** The element of a view, by its key; null if there is no such view. */
const viewOf = (key: string | null) => document.querySelector(`.view[id="${CSS.escape(`v-${key}`)}"]`)

/**
 * Whether the view `key` is a Home that this login doesn't have. The distributor's Home, `territories`, is not for reps. A territory's Home, `home`,
 * is for admins and managers only if they run a territory or have opened one.
 */
const isForOthers = (key: string): boolean =>
  page.LEVEL === 'distributor' ? key === 'home' && !page.VIEWING && !page.ME?.territory_id : key === 'territories'

/** Shows a view. `replace`: without a new step in the browser's history. `loaded`: its data has been read already. */
export function show(wanted: string | null, { replace = false, loaded = false } = {}): void {
  const otherPage = DISTRIBUTOR_TILES.find(({ key }) => key === wanted)?.to
  // An address that only redirects is replaced in the history: else Back would lead to it, and it would redirect again.
  if (otherPage) return replace ? location.replace(otherPage) : location.assign(otherPage)
  const home = page.LEVEL === 'distributor' ? 'territories' : 'home'
  const key = wanted && viewOf(wanted) && !isForOthers(wanted) ? wanted : home
  for (const view of document.querySelectorAll('.view')) view.classList.toggle('on', view === viewOf(key))
  if (!loaded) void loadCards(key)
  const address = rnViewUrl(key === 'home' ? { t: page.VIEWING?.id } : { v: key !== 'territories' && key })
  if (address !== location.pathname + location.search) history[replace ? 'replaceState' : 'pushState']({}, '', address)
  scrollTo(0, 0)
}

/** Answers `reads` if the view `key` is open, and nothing otherwise. So callers wait only for data that the open view shows. */
export const ifShown = (key: string, reads: Promise<unknown>): Promise<unknown> | undefined =>
  rnParam('v') === key ? reads : undefined

/**
 * Shows a view once the load bar is full. The bar waits for the view's data, but not for long. If this device shows no motion, there is no bar, and
 * the view shows at once.
 */
async function openView(key: string): Promise<void> {
  if (['off', 'tripped'].includes(device.read('rn.motion') ?? '')) return show(key)
  if (page.OPENING) return
  page.OPENING = true
  try {
    rnBarStart(0, true)
    await waitBriefly(loadCards(key))
    await rnBarDone()
    show(key, { loaded: true })
  } finally {
    page.OPENING = false
  }
}

/** Redraws the page for one territory, or with null for all. Answers false when the person has gone elsewhere meanwhile. */
async function showTerritory(territory: Territory | null): Promise<boolean> {
  const address = location.href
  page.VIEWING = territory
  void changed('place')
  rnLoading(true)
  try {
    await loadTerritories()
    await waitBriefly(page.TODAY)
  } finally {
    rnLoading(false)
  }
  await rnBarDone()
  return page.VIEWING?.id === territory?.id && location.href === address
}

/** Opens a territory's Home, as its rep sees it. */
export async function openTerritory(id: string): Promise<void> {
  if (await showTerritory(page.TERRS.find(territory => territory.id === id) ?? null)) show('home')
}

/** Goes back from one territory to the distributor's Home. */
async function leaveTerritory(): Promise<void> {
  if (await showTerritory(null)) show('territories')
}

/** Shows what the address names, after the browser's Back or Forward. */
async function showAddress(): Promise<void> {
  // Until somebody has signed in there are no views to go back to.
  if (!page.LEVEL) return
  const view = rnParam('v')
  if (view) return show(view, { replace: true })
  const id = rnParam('t')
  const territory =
    page.TERRS.find(known => known.id === id && id !== page.ME?.territory_id && mayReadStores(id)) ?? null
  if (territory?.id !== page.VIEWING?.id && !(await showTerritory(territory))) return
  show(territory ? 'home' : null, { replace: true })
}

/** Whether this is a plain press on a link. With Ctrl, for instance, the browser opens it in another tab, and must be left to do so. */
const isPlainPress = ({ defaultPrevented, button, ctrlKey, metaKey, shiftKey, altKey }: MouseEvent) =>
  !defaultPrevented && button === 0 && !ctrlKey && !metaKey && !shiftKey && !altKey

/** Makes the browser's Back button and all links to views work, wherever on the page the links are drawn. */
export function wireViews(all: HomeCard[]): void {
  cards = all
  whenChanged(['place'], () =>
    rnNav('app.html', page.ME?.role, page.WANT_T ?? page.VIEWING?.id ?? page.ME?.territory_id, page.ME?.territory_id),
  )
  addEventListener('popstate', () => void showAddress())
  document.addEventListener('click', event => {
    const links = 'a.orgGo, a.orgBack, #appearance, #settingsBack, #leaveTerritory'
    const link = (event.target as Element).closest<HTMLElement>(links)
    if (!link || !isPlainPress(event)) return
    event.preventDefault()
    if (link.matches('.orgGo')) void openView(link.dataset.go!)
    else if (link.id === 'leaveTerritory') void leaveTerritory()
    else show(link.id === 'appearance' ? 'settings' : null)
  })
}
