// How long the Dashboard takes to draw 1,000 dealers, compared with 100. Both pages are open at once and take turns, so that a busy machine slows
// both.
import type { Page } from 'playwright-core'
import { build } from 'vite'
import { aDistributor, aTerritory } from '../backend/make.ts'
import { keep, loginOf, testSite, type TestSite } from '../pages/kit.ts'
import { timed } from './list.ts'
import type { Finding, Wanted } from './run.ts'

/** Runs in the page. Switches to another segment, which has the same dealers: every figure and chart is drawn anew. */
const draw = () => {
  document.querySelector<HTMLElement>('#segSeg [aria-pressed=false]:not([value=independent])')!.click()
  return document.body.offsetHeight
}

/** The Dashboard of a distributor with so many dealers. */
async function reportOn(dealers: number, { backend, ...site }: TestSite): Promise<Page> {
  const { id } = await aDistributor(backend)
  const territory = await aTerritory(backend, String(id))
  await backend.sql(
    `insert into rn_history_months (distributor_id, territory_code, territory_id, dealer_name, year, month, visits, cost, segment)
    select $1, '01', $2, 'Dealer ' || n, year, month, 4, 100 + n, 'dealership'
    from generate_series(1, $3::integer) n, generate_series(2024, 2026) year, generate_series(1, 12) month`,
    [id, territory.id, dealers],
  )
  const device = await site.device()
  await keep(device, {
    ...loginOf(await backend.login({ role: 'distributor_admin', distributor_id: String(id) })),
    'rn.motion': 'off',
  })
  const page = await device.newPage()
  await page.goto('history.html')
  await page.getByText(`of ${dealers} shown`).first().waitFor()
  return page
}

export async function benchDraw(isWanted: Wanted): Promise<Finding[]> {
  const name = 'report: drawn for 1,000 dealers as for 100'
  if (!isWanted(name)) return []
  await build()
  const site = await testSite()
  try {
    const pages = [await reportOn(1000, site), await reportOn(100, site)]
    const times: number[][] = [[], []]
    for (let turn = 0; turn < 40; turn++)
      for (const [i, page] of pages.entries()) times[i]!.push(await timed(page, draw))
    const [many, few] = times.map(list => list.sort((a, b) => a - b)[10]!)
    return [{ name, ratio: many! / few!, limit: 3 }]
  } finally {
    await site.stop()
  }
}
