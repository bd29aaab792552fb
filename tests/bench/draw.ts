// What a report on 1,000 dealers takes to draw, against one on 100: both pages stand side by side and take turns.
import type { Page } from 'playwright-core'
import { build } from 'vite'
import { aDistributor, aTerritory } from '../backend/make.ts'
import { keep, loginOf, testSite, type TestSite } from '../pages/kit.ts'
import { timed } from './list.ts'
import type { Finding, Wanted } from './run.ts'

/** Every figure and chart of the page is drawn anew, for the same dealers under another name. */
const draw = () => {
  document.querySelector<HTMLElement>('#segSeg [aria-pressed=false]:not([value=independent])')!.click()
  return document.body.offsetHeight
}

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
