// Leads from the report on all territories to one territory, a dealer and a product, and back up. Also handles the report's other buttons.
import { rnReturnUrl, rnViewUrl } from '../../session/index.ts'
import { $, assign, rnScreenShutAll } from '../../theme/index.ts'
import { mayLeavePrice } from '../charts/prices/strip.ts'
import { setChartMode } from '../charts/trend.ts'
import { chooseByAddress, pushRung } from '../address.ts'
import { changed } from '../changed.ts'
import { setSegment } from '../segment.ts'
import { chosen, page, type Direction, type Metric, type Segment } from '../state.ts'
import { rowsPerPress } from './ranked.ts'

/** Shows the report on what was chosen, such as a territory or a dealer, from the top of the page. */
export async function showRung(): Promise<void> {
  assign(chosen, { direction: null, more: rowsPerPress })
  rnScreenShutAll()
  pushRung()
  await changed('report')
  scrollTo(0, 0)
}

/** Goes down to what the pressed element names: a territory, a dealer, a product, or the dealers that grow or decline. */
function drill({ terr, dealer, product, dir }: DOMStringMap): void {
  if (dir) {
    chosen.direction = chosen.direction === dir ? null : (dir as Direction)
    if (chosen.direction) chosen.top = 'acct'
    chosen.more = rowsPerPress
    return void changed('report')
  }
  const found = page.DEALERS.get(dealer ?? '')
  if (page.VIEW === 'stores' && found?.account_id)
    return location.assign(rnViewUrl({ s: found.account_id, p: chosen.product }))
  if (terr) chosen.terr = terr
  if (found) assign(chosen, { dealer: found.key, terr: found.terr || chosen.terr })
  if (product) chosen.product = product
  void showRung()
}

/** Goes up to what was pressed in the path above the title: all territories, for instance. */
function goUp(to: string): void {
  if (to === 'all') {
    assign(chosen, { terr: null, dealer: null, group: null })
    page.MEMBERS = new Set()
  }
  if (to === 'group') assign(chosen, { terr: null, dealer: null })
  if (to === 'terr') chosen.dealer = null
  chosen.product = null
  void showRung()
}

function goBack(): void {
  if (page.VIEW === 'rep' && !chosen.product)
    return location.assign(rnReturnUrl() ?? `accounts.html?a=${encodeURIComponent(page.STORE!)}`)
  chosen.product = null
  void showRung()
}

/** Handles the buttons that change how the report looks, not what it is about. Answers whether one of them was pressed. */
function changeView(button: HTMLButtonElement | null): boolean {
  if (button?.dataset.all !== undefined) chosen.direction = null
  else if (button?.dataset.more !== undefined) chosen.more += rowsPerPress
  else if (button?.closest('[data-top]')) assign(chosen, { top: button.value as typeof chosen.top, more: rowsPerPress })
  else if (button?.closest('[data-chart]')) setChartMode(button.value)
  else return false
  void changed('report')
  return true
}

export function wireSteps(): void {
  const onPress = async (event: Event) => {
    const target = event.target as Element
    if (target.closest('a') || changeView(target.closest('button'))) return
    const pressed = target.closest<HTMLElement | SVGElement>('.click')
    if (pressed && (await mayLeavePrice())) drill(pressed.dataset)
  }
  $('body').addEventListener('click', onPress)
  // On a store's page the list of products is outside of the report's element, so it needs a listener of its own.
  $('shopProducts').addEventListener('click', onPress)
  $('crumb').addEventListener('click', async event => {
    const up = (event.target as Element).closest<HTMLElement>('[data-up]')
    if (up && (await mayLeavePrice())) goUp(up.dataset.up!)
  })
  $('backUp').addEventListener('click', goBack)
  $('segSeg').addEventListener('click', event => {
    const button = (event.target as Element).closest('button')
    if (button) void setSegment(button.value as Segment | 'all')
  })
  $('metricSeg').addEventListener('click', event => {
    const button = (event.target as Element).closest('button')
    if (!button) return
    chosen.metric = button.value as Metric
    void changed('report')
  })
  $('year').addEventListener('change', async event => {
    const year = Number((event.target as HTMLSelectElement).value)
    if (await mayLeavePrice()) chosen.year = year
    void changed('report')
  })
  addEventListener('popstate', () => {
    if (page.VIEW !== 'report' || !page.YEARS.length) return
    chooseByAddress()
    chosen.more = rowsPerPress
    void changed('report').then(() => scrollTo(0, 0))
  })
}
