// How long Accounts takes with a list of 2,000 stores, compared with 20. Both pages are open at once and take turns, so that a busy machine slows
// both.
import type { Page } from 'playwright-core'
import { build } from 'vite'
import { aDistributor, aTerritory } from '../backend/make.ts'
import { keep, loginOf, testSite, type TestSite } from '../pages/kit.ts'
import type { Finding, Wanted } from './run.ts'

/** What a rep does with the list. Each of these runs in the page, and ends when the browser has laid out the result. */
const acts = {
  sort: () => {
    document.querySelector<HTMLElement>('[data-by=freq]')!.click()
    return document.body.offsetHeight
  },
  search: () => {
    const box = document.querySelector<HTMLInputElement>('#filter')!
    box.value = box.value ? '' : 'store 00'
    box.dispatchEvent(new Event('input'))
    return document.body.offsetHeight
  },
  open: async () => {
    document.querySelector<HTMLElement>('#accountList [data-id]')!.click()
    while (!document.querySelector('#v-detail.on')) await new Promise(requestAnimationFrame)
    document.getElementById('backBtn')!.click()
    while (!document.querySelector('#v-list.on')) await new Promise(requestAnimationFrame)
  },
}

/** Accounts with so many stores. */
async function listOf(stores: number, { backend, ...site }: TestSite): Promise<Page> {
  const { id } = await aDistributor(backend)
  const territory = await aTerritory(backend, String(id))
  await backend.sql(
    `insert into accounts (distributor_id, territory_id, name)
    select $1, $2, 'Store ' || lpad(n::text, 4, '0') from generate_series(1, $3::integer) n`,
    [id, territory.id, stores],
  )
  const device = await site.device()
  const admin = await backend.login({ role: 'distributor_admin', distributor_id: String(id) })
  await keep(device, { ...loginOf(admin), 'rn.motion': 'off' })
  const page = await device.newPage()
  await page.goto(`accounts.html?t=${territory.id}`)
  await page.getByText('No call is overdue.').waitFor()
  await page.locator('#sweeping').waitFor({ state: 'hidden' })
  return page
}

/** Runs something in a page, and answers how many milliseconds it took. It travels as text, and knows nothing outside of it. */
export const timed = (page: Page, act: () => unknown) =>
  page.evaluate<number>(`(async () => {
  const start = performance.now()
  await (${act.toString()})()
  return performance.now() - start
})()`)

export async function benchList(isWanted: Wanted): Promise<Finding[]> {
  const wanted = Object.entries(acts)
    .map(([name, act]) => ({ name: `list: ${name} among 2,000 stores as among 20`, act }))
    .filter(({ name }) => isWanted(name))
  if (!wanted.length) return []
  await build()
  const site = await testSite()
  try {
    const pages = [await listOf(2000, site), await listOf(20, site)]
    const found = []
    for (const { name, act } of wanted) {
      const times: number[][] = [[], []]
      for (let turn = 0; turn < 40; turn++)
        for (const [i, page] of pages.entries()) times[i]!.push(await timed(page, act))
      const [many, few] = times.map(list => list.sort((a, b) => a - b)[10]!)
      found.push({ name, ratio: many! / few!, limit: 2 })
    }
    return found
  } finally {
    await site.stop()
  }
}
