// Imports people from the workbook of the bank that sends them their payouts. Adds those whom a store lacks, and fills in what is blank about the
// others.
import { acceptFiles, boxOf, startPage } from '../page/index.ts'
import { loadXlsx } from '../session/index.ts'
import { $ } from '../theme/index.ts'
import { build, makePlan } from './build.ts'
import { comeIn, wireTerritory } from './come-in.ts'
import { wireDealers } from './dealers/table.ts'
import { wireApply } from './plan/apply.ts'
import { wirePlan } from './plan/table.ts'
import { page } from './state.ts'
import { readFile } from './workbook/file.ts'
import { wireSummary } from './workbook/summary.ts'

function wireChoices(): void {
  acceptFiles($('drop'), boxOf('file'), ([file]) => readFile(file!))
  // Fetches the spreadsheet library ahead of the first file. If that fails, the reading of the file says so.
  loadXlsx().catch(() => {})
  $('since').addEventListener('change', build)
  $('kind').addEventListener('change', () => {
    for (const kept of page.KEEP.values()) delete kept.kind
    makePlan()
  })
}

for (const wire of [wireChoices, wireTerritory, wireSummary, wireDealers, wirePlan, wireApply]) wire()
startPage({ name: 'People from the bank sheet', page, open: comeIn })
