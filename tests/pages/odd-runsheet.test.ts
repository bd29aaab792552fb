// A workbook that people have worked on for years, through the import and back through the write-back: only what was read right is on file.
import { readFile } from 'node:fs/promises'
import { expect, test } from 'vitest'
import { aCall, aDistributor, aRow, aTerritory } from '../backend/make.ts'
import { frame, words } from './frame.ts'
import { runsheetTabs, serialOf } from './runsheet-book.ts'
import { withColumn, withRows, workbook, type Cells } from './workbook.ts'

const { site, open } = frame()

const fileName = 'Main Street Motors 2026.xlsx'

/** Odd values, and the cells of the template that hold them. `onFile` and `left` say what the import makes of them. */
const odd: [tab: string, cell: string, holds: Cells[0][0]][] = [
  ['Runsheet', 'D10', 'January'],
  ['Runsheet', 'F10', 2026],
  ['Runsheet', 'E12', { t: 'n', v: serialOf('2026-01-15') + 0.7, z: 'm/d/yy h:mm' }],
  ['Runsheet', 'D14', 'n/a'],
]

/** The rows that the import's log names as left out. */
const left = ['row 16 (n/a 23 26 under week ending 01/23/2026)']

const onFile = {
  calls: ['2026-01-02: 5068 4/6, 5070 1/3', '2026-01-09: 5068 6/4, 5070 4/0', '2026-01-15: 5068 3/5, 5070 2/2'],
}

function book(): Buffer {
  const tabs = runsheetTabs()
  for (const [tab, cell, holds] of odd) {
    const row = tabs[tab]![Number(cell.slice(1)) - 1]!
    row[cell.charCodeAt(0) - 65] = holds
  }
  const noted = withRows(tabs['Runsheet']!, 10, [null, null, 'Closed for inventory'], [])
  // People have moved the column of the week ending by one, and have added another column.
  const moved = noted.map(([a = null, b = null, c = null, ...rest]) => [a, c, b, ...rest])
  return workbook({ ...tabs, Runsheet: withColumn(moved, 4) })
}

test('what people have moved is found, and what nobody can read changes nothing', async () => {
  const { id: distributor_id } = await aDistributor(site.backend)
  const territory = await aTerritory(site.backend, String(distributor_id), { name: 'North' })
  const admin = await site.backend.login({
    role: 'distributor_admin',
    distributor_id: String(distributor_id),
    name: 'Ann',
  })
  for (const part_no of ['5068', '5070']) await aRow(site.backend, 'rn_products', { distributor_id, part_no })
  const stored = async () => ({
    calls: (
      await site.backend.sql(
        `select visit_date || ': ' || string_agg(part_no || ' ' || counted::float || '/' || ordered::float, ', ' order by part_no) as call
          from rn_visits v join rn_visit_lines l on l.visit_id = v.id where v.distributor_id = $1 and v.source = 'import'
          group by visit_date order by 1`,
        [distributor_id],
      )
    ).map(({ call }) => call),
  })

  const imports = async (content: Buffer) => {
    const page = await open(`accounts.html?t=${territory.id}`, { who: admin, now: '2026-10-09T10:00' })
    await page.locator('#newAccount').click()
    await page.getByRole('button', { name: 'Import runsheets' }).click()
    await page.locator('#bulkFiles').setInputFiles({ name: fileName, mimeType: '', buffer: content })
    await page.getByRole('button', { name: 'Import 1 account' }).click()
    await page.locator('#bulkBanner', { hasText: 'Something on 1 card could not be read and was left out' }).waitFor()
    const log = await words(page, '#bulkLog')
    for (const what of left) expect(log).toContain(what)
    await page.context().close()
    return log
  }
  expect(await imports(book())).toContain('3 past visits')
  expect(await stored()).toEqual(onFile)

  // Two calls were made since the import. One is on the day that can't be read in the workbook.
  const [store] = await site.backend.sql('select * from accounts where distributor_id = $1', [distributor_id])
  for (const day of ['2026-01-23', '2026-10-09']) {
    const call = await aCall(site.backend, store!, { visit_date: day, week_ending: day, visited_by: admin.id })
    await aRow(site.backend, 'rn_visit_lines', {
      distributor_id,
      visit_id: call.id,
      part_no: '5068',
      counted: 5,
      ordered: 7,
    })
  }
  const page = await open(`writeback.html?t=${territory.id}`, { who: admin, now: '2026-10-09T16:00' })
  await page.locator('#drop:enabled').waitFor()
  await page.locator('#from').fill('2026-01-01')
  await page.locator('#files').setInputFiles({ name: fileName, mimeType: '', buffer: book() })
  await page.getByText('Done. Download the updated cards').waitFor()
  expect(await words(page, '#cards')).toContain(
    "app 2026-01-23 beside card row 16, whose date can't be read, w/e 2026-01-23 adding 1: 2026-10-09 -> row 18",
  )
  const [file] = await Promise.all([page.waitForEvent('download'), page.locator('#cards [data-out]').click()])
  expect(await imports(await readFile(await file.path()))).toContain('4 already on file')
  expect(await stored()).toEqual(onFile)
})
