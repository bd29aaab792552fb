// Each rung of the report (all territories, one territory, a dealer, a product) has its own address: a reload stays there, and Back goes up again.
import { rnParam, rnPushView, rnViewUrl } from '../session/index.ts'
import { isSegment } from './figures.ts'
import { chooseGroup } from './groups/groups.ts'
import { chosen, page } from './state.ts'

/** What is chosen, as parameters of the page's address. */
const chosenParams = () => ({
  g: chosen.group,
  c: chosen.terr,
  d: chosen.dealer,
  p: chosen.product,
  sg: page.VIEW === 'report' ? chosen.segment : null,
})

/** The address of what the page shows now. */
export const hereUrl = (): string => rnViewUrl(chosenParams()).replace(/^\//, '')

/** Adds what the report shows now to the browser's history, so that Back leads to what it showed before. A store's own page keeps one address. */
export function pushRung(): void {
  if (page.VIEW !== 'report') return
  // A card that filled the screen has left an entry in the browser's history. This address replaces it, because Back should not stop there.
  if ((history.state as { rnScreen?: string } | null)?.rnScreen) history.replaceState({}, '', rnViewUrl(chosenParams()))
  else rnPushView(chosenParams())
}

/** Writes what is chosen into the page's address, without a step for Back. */
export function replaceRung(): void {
  if (page.VIEW === 'report') history.replaceState(history.state, '', rnViewUrl(chosenParams()))
}

/** Chooses what the page's address names: territory, dealer, dealerships or independents, product, group. What the page doesn't know is ignored. */
export function chooseByAddress(): void {
  const [terr, dealer, segment] = ['c', 'd', 'sg'].map(rnParam)
  const namedDealer = page.DEALERS.get(dealer ?? '')
  chosen.dealer = namedDealer?.key ?? null
  // The dealer may have moved to another territory since the address was made.
  const territoryCode = terr && namedDealer ? namedDealer.terr : terr
  chosen.terr = [...page.DEALERS.values()].some(one => one.terr === territoryCode) ? territoryCode! : null
  if (isSegment(segment)) chosen.segment = segment
  chosen.direction = null
  chooseProductAndGroup()
}

export function chooseProductAndGroup(): void {
  const product = rnParam('p')
  chosen.product = page.SALES.some(row => row.product === product) ? product : null
  chooseGroup(rnParam('g'))
}
