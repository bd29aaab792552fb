// How long the import page takes for 5,000 products on five price lists, compared with only sending the same rows, 5,000 in each request.
import { build } from 'vite'
import { batches } from '../../public/data/paged.ts'
import { aDistributor, type Row } from '../backend/make.ts'
import { keep, loginOf, testSite } from '../pages/kit.ts'
import { masterHeadings, workbook } from '../pages/workbook.ts'
import type { Finding, Wanted } from './run.ts'

/** The tables that an import fills. Rows of later ones refer to rows of earlier ones. */
const tables = ['rn_price_lists', 'rn_products', 'rn_product_components', 'rn_price_list_items']

/**
 * Each tenth row, starting with P10000, is a kit of two parts, which gives 500 kits with 1,000
 * component rows. P10001 and P10002 aren't kits themselves. The cells have to stand in the order
 * of `masterHeadings`.
 */
const parts = Array.from({ length: 5000 }, (_, n) => [
  `P${10_000 + n}`,
  `${10_000 + n}`,
  `Cleaner ${n}`,
  n % 10 ? null : '(2) P10001 P10002',
  'Cleaner',
  12,
  2,
  1,
  5 + (n % 40),
])
/**
 * Five sheets carry the same 5,000 parts, so products are stored once, but prices five times:
 * 25,000 rows.
 */
const master = workbook(Object.fromEntries([1, 2, 3, 4, 5].map(n => [`List ${n}`, [masterHeadings, ...parts]])))

const name = 'import: 5,000 products on five lists'

export async function benchImport(isWanted: Wanted): Promise<Finding[]> {
  // This comes before the build and the site, so that a run that wants other benches doesn't pay
  // for them.
  if (!isWanted(name)) return []
  await build()
  const site = await testSite()
  try {
    const { backend } = site
    const { id: distributor_id } = await aDistributor(backend)
    const admin = await backend.login({ role: 'distributor_admin', distributor_id })
    const device = await site.device()
    await keep(device, loginOf(admin))

    const page = await device.newPage()

    /** Imports the workbook, and answers how many milliseconds that took. */
    const importIt = async () => {
      // Each turn loads the page anew, so nothing that it held from the turn before is left.
      await page.goto('import.html')
      await page.getByLabel('Include pricing').check()
      await page
        .locator('#file')
        .setInputFiles({ name: 'master.xlsx', mimeType: 'application/octet-stream', buffer: master })
      // The clock hasn't started yet. Whatever the page does with the file before it enables the
      // button is left out of the time.
      await page.locator('#apply:enabled').waitFor()
      return page.evaluate(
        () =>
          new Promise<number>(done => {
            // The clock runs inside the page, so the way between the test and the browser isn't
            // counted.
            const start = performance.now()
            const message = document.getElementById('applyMsg')!
            // The observer has to be in place before the click, or a quick message could be
            // missed. A message that is merely emptied doesn't end the wait; the first one with
            // text does.
            new MutationObserver(() => {
              if (message.textContent) done(performance.now() - start)
            }).observe(message, { childList: true })
            document.getElementById('apply')!.click()
          }),
      )
    }
    /** Deletes all rows, and answers them. */
    const takeRows = async () => {
      const rows: Row[][] = []
      for (const table of tables) rows.push(await backend.sql(`select * from ${table}`))
      // Backwards, because rows of later tables refer to rows of earlier ones.
      for (const table of tables.toReversed()) await backend.sql(`delete from ${table}`)
      return rows
    }
    /** Sends rows from the page, and answers how many milliseconds that took. */
    const sendRows = (rows: Row[][]) =>
      page.evaluate(
        async ({ tables, bodies, token }) => {
          const start = performance.now()
          for (const [i, table] of tables.entries()) {
            const headers = { authorization: `Bearer ${token}`, 'content-type': 'application/json' }
            // The bodies were turned into JSON before the clock started. They go one after
            // another, because the tables depend on each other: three requests for the first three
            // tables and five for the 25,000 prices.
            for (const body of bodies[i]!) {
              const { status } = await fetch(`${window.RN_BACKEND.url}/rest/v1/${table}`, {
                method: 'POST',
                headers,
                body,
              })
              // A refused request is quick, and would make the import look slow by comparison.
              if (status !== 201) throw new Error(`The rows of ${table} were refused: ${status}.`)
            }
          }
          return performance.now() - start
        },
        {
          tables,
          bodies: rows.map(table => batches(table, 5000).map(some => JSON.stringify(some))),
          token: admin.token,
        },
      )

    const times: [number, number][] = []
    for (let turn = 0; turn < 3; turn++) {
      const one = await importIt()
      const rows = await takeRows()
      // Five lists, 5,000 products, 500 kits of two components, and five times 5,000 prices. An
      // import that stored less would seem faster than it is.
      if (String(rows.map(({ length }) => length)) !== '5,5000,1000,25000') throw new Error('The import left rows out.')
      times.push([one, await sendRows(rows)])
      // Removes what was just sent, so that the next import also begins with these tables empty.
      await takeRows()
    }
    // The middle one of three times, taken for each way on its own: 900, 700 and 800 ms give 800.
    // Without the comparing function, `sort` would order numbers as text.
    const [one, other] = [0, 1].map(i => times.map(pair => pair[i]!).sort((a, b) => a - b)[1]!)
    return [{ name, ratio: one! / other!, limit: 3 }]
  } finally {
    await site.stop()
  }
}
