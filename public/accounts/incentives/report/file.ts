// Reads a commission report that was dropped on the Incentives card, and shows what filling the grid from it would do.
import { openWorkbook, rnNotASheet, withCellTexts } from '../../../session/index.ts'
import { html } from '../../../theme/index.ts'
import { accountWith } from '../../state.ts'
import { untilIdle } from '../busy.ts'
import { spiff } from '../state.ts'
import { earlierImport } from './earlier.ts'
import { catalogue } from './place.ts'
import { payeesIn } from './plan.ts'
import { readReport, tabOf, type Tab } from './read.ts'
import { showReview } from './review.ts'

/** The tabs of a workbook; null if the file can't be read as one. */
async function tabsOf(file: File): Promise<Tab[] | null> {
  try {
    const { SheetNames, Sheets } = await openWorkbook(file, withCellTexts)
    return SheetNames.map(name => tabOf(name, Sheets[name]!))
  } catch {
    return null
  }
}

/** Counts the files that were dropped. One that is still being read isn't shown if another was dropped since. */
let lastDrop = 0

/** Reads a dropped commission report, and shows what filling the grid from it would do. If another account was opened meanwhile, nothing is shown. */
export async function takeReport(file: File): Promise<void> {
  const dropNumber = ++lastDrop
  // The id of the account on which the file was dropped.
  const { FOR } = spiff
  /** Whether this file is still the one that was dropped last, on the account that is still open. */
  const isWanted = () => dropNumber === lastDrop && spiff.FOR === FOR
  const refuse = (why: string) => showReview(html`<span class="gold">${why}</span>`)
  if (!FOR) return refuse('Open an account first.')
  const whyNotASheet = rnNotASheet(file)
  if (whyNotASheet) return refuse(whyNotASheet)
  showReview(html`<span class="muted">Reading ${file.name}…</span>`)
  const tabs = await tabsOf(file)
  if (!isWanted()) return
  if (!tabs) return refuse('That file could not be read as a workbook.')
  const report = readReport(file.name, tabs)
  if (!report) return refuse('That sheet is empty.')
  // Looks for earlier imports of the same days before this report is shown. Otherwise somebody could fill the grid without being warned of them.
  const earlier = await earlierImport(FOR, report)
  await untilIdle()
  if (!isWanted()) return
  const reportPayees = payeesIn(report, spiff.PEOPLE, catalogue())
  showReview({ report, reportPayees, account: accountWith(FOR)?.name ?? '', earlier })
}
