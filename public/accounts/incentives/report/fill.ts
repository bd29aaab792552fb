// The button "Fill the grid" puts a commission report's counts into the boxes.
import { money, toCents } from '../../../session/index.ts'
import { counted, html, type Markup } from '../../../theme/index.ts'
import { hasUnsaved, noteNewValues } from '../draft.ts'
import { spiff } from '../state.ts'
import { catalogue, placeLines } from './place.ts'
import type { ReportPayees } from './plan.ts'
import type { Report } from './read.ts'

/**
 * What became of a commission report: how many of its `lines` went into the grid, into the rows of how many `people`, and how many are `waiting` for
 * the rep's answer, because the grid has no column for them.
 */
interface FillCounts {
  lines: number
  people: number
  waiting: number
}

/** The message after the grid was filled from a commission report: what went into it, and what the rep still has to decide. */
function filledWords({ lines, people, waiting }: FillCounts, { parts }: ReportPayees): Markup {
  // How many payees could not be matched to any of the account's people.
  const unknownCount = spiff.DMS_LOOSE.length
  const [has, it] = waiting === 1 ? ['has', 'it'] : ['have', 'them']
  const partsMoney = toCents(parts.spiff + parts.oem)
  return html`Filled the grid: ${counted(lines, 'line')} into ${counted(people, 'person’s row', 'people’s rows')}, at this grid’s own rates${
    waiting > 0 &&
    html`. <span class="gold">${counted(waiting, 'line')} ${has} no column on this grid</span> — say what to do with ${it} below`
  }${
    unknownCount > 0 &&
    html`. <span class="gold">${unknownCount} could not be matched to anybody on this account</span> — say who they are below, or leave them`
  }. <b>Nothing is paid until you press Save counts.</b>${
    partsMoney !== 0 &&
    html` <span class="gold">${money(partsMoney)} added to the parts pots</span>${
      parts.oem !== 0 && ` (${money(parts.oem)} of it ${parts.brand ?? 'OEM'})`
    } — ${
      spiff.PEOPLE.parts.length
        ? 'press Split evenly and move the shares if they are not even'
        : 'nobody gets it until this account has parts people: add them on the People card above'
    }.`
  }`
}

/**
 * Adds a commission report's counts to the grid. Payees who are not found among the account's people replace the unknown payees of an earlier report.
 */
export async function fillGrid(report: Report, reportPayees: ReportPayees): Promise<void> {
  const unplacedBefore = spiff.DMS_UNPLACED.length
  const peopleFilled = new Set<string>()
  const catalogueNow = catalogue()
  let linesPlaced = 0
  spiff.DMS_LOOSE = []
  spiff.SPLIT = null
  // If nothing is unsaved, earlier reports have left nothing on the card. They pay nobody, so they may still come.
  if (!hasUnsaved()) spiff.REPORTS = []
  for (const { group, payees } of reportPayees.sections) {
    for (const { person, name, code, spiff: spiffMoney, oem, brand, lines: sold } of payees) {
      // Somebody may have been taken off the grid since the commission report was read.
      const there = spiff.PEOPLE[group].find(({ id }) => id === person?.id)
      if (there) {
        linesPlaced += placeLines(group, there, sold, catalogueNow)
        peopleFilled.add(there.id)
      } else spiff.DMS_LOOSE.push({ name, code, group, spiff: spiffMoney, oem, brand, lines: sold })
    }
  }
  const pot = spiff.DMS_POT
  const { parts: partsMoney } = reportPayees
  spiff.DMS_POT = {
    spiff: toCents(pot.spiff + partsMoney.spiff),
    oem: toCents(pot.oem + partsMoney.oem),
    brand: pot.brand ?? partsMoney.brand,
  }
  // Opens the section of the parts people, where the rep has to share out their money.
  if (partsMoney.spiff || partsMoney.oem) spiff.SECT_OPEN.add('parts')
  const { file: source_file, period_start, period_end } = report
  spiff.REPORTS.push({ source_file, period_start, period_end })
  spiff.REVIEW = filledWords(
    { lines: linesPlaced, people: peopleFilled.size, waiting: spiff.DMS_UNPLACED.length - unplacedBefore },
    reportPayees,
  )
  await noteNewValues()
}
