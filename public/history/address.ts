// Each rung of the report has an address: a reload stays there, and Back walks up again.
import { rnParam, rnPushView, rnViewUrl } from '../session/index.ts'
import { isSegment } from './figures.ts'
import { chooseGroup } from './groups/groups.ts'
import { chosen, page } from './state.ts'

const view = () => ({
  g: chosen.group,
  c: chosen.terr,
  d: chosen.dealer,
  p: chosen.product,
  sg: page.VIEW === 'report' ? chosen.segment : null,
})

/** Where the reader stands now. */
export const hereUrl = (): string => rnViewUrl(view()).replace(/^\//, '')

/** A rung becomes a step of its own. The views of a store stay at their address. */
export function pushRung(): void {
  if (page.VIEW !== 'report') return
  // A card that was a screen has an entry of its own at this address, which nobody wants to meet on the way back.
  if ((history.state as { rnScreen?: string } | null)?.rnScreen) history.replaceState({}, '', rnViewUrl(view()))
  else rnPushView(view())
}

/** A change that is no step. */
export function replaceRung(): void {
  if (page.VIEW === 'report') history.replaceState(history.state, '', rnViewUrl(view()))
}

/** What the address names, as far as there is such a thing. */
export function chooseByAddress(): void {
  const [terr, dealer, segment] = ['c', 'd', 'sg'].map(rnParam)
  const named = page.DEALERS.get(dealer ?? '')
  chosen.dealer = named?.key ?? null
  // It may have moved since the address was made.
  const where = terr && named ? named.terr : terr
  chosen.terr = [...page.DEALERS.values()].some(one => one.terr === where) ? where! : null
  if (isSegment(segment)) chosen.segment = segment
  chosen.direction = null
  chooseProductAndGroup()
}

export function chooseProductAndGroup(): void {
  const product = rnParam('p')
  chosen.product = page.SALES.some(row => row.product === product) ? product : null
  chooseGroup(rnParam('g'))
}
