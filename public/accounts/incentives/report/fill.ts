// The button "Fill the grid" puts a report's counts into the boxes.
import { money, toCents } from '../../../session/index.ts'
import { counted, html, type Markup } from '../../../theme/index.ts'
import { noteNewValues } from '../draft.ts'
import { spiff } from '../state.ts'
import { catalogue, place } from './place.ts'
import type { Plan } from './plan.ts'
import type { Report } from './read.ts'

interface Filled {
  lines: number
  people: number
  waiting: number
}

function doneWords({ lines, people, waiting }: Filled, { parts }: Plan): Markup {
  const parked = spiff.DMS_LOOSE.length
  const [has, it] = waiting === 1 ? ['has', 'it'] : ['have', 'them']
  const pot = toCents(parts.spiff + parts.oem)
  return html`Filled the grid: ${counted(lines, 'line')} into ${counted(people, 'person’s row', 'people’s rows')}, at this grid’s own rates${
    waiting > 0 &&
    html`. <span class="gold">${counted(waiting, 'line')} ${has} no column on this grid</span> — say what to do with ${it} below`
  }${
    parked > 0 &&
    html`. <span class="gold">${parked} could not be matched to anybody on this account</span> — say who they are below, or leave them`
  }. <b>Nothing is paid until you press Save counts.</b>${
    pot !== 0 &&
    html` <span class="gold">${money(pot)} added to the parts pots</span>${
      parts.oem !== 0 && ` (${money(parts.oem)} of it ${parts.brand ?? 'OEM'})`
    } — ${
      spiff.PEOPLE.parts.length
        ? 'press Split evenly and move the shares if they are not even'
        : 'nobody gets it until this account has parts people: add them on the People card above'
    }.`
  }`
}

/** Adds the report to what is on the grid. Only the list of unknown payees begins again. */
export async function fillGrid(report: Report, plan: Plan): Promise<void> {
  const before = spiff.DMS_UNPLACED.length
  const filled = new Set<string>()
  const known = catalogue()
  let lines = 0
  spiff.DMS_LOOSE = []
  spiff.SPLIT = null
  for (const { group, payees } of plan.sections) {
    for (const { person, name, code, spiff: ours, oem, brand, lines: sold } of payees) {
      // Somebody may have been taken off the grid since the report was read.
      const there = spiff.PEOPLE[group].find(({ id }) => id === person?.id)
      if (there) {
        lines += place(group, there, sold, known)
        filled.add(there.id)
      } else spiff.DMS_LOOSE.push({ name, code, group, spiff: ours, oem, brand, lines: sold })
    }
  }
  const pot = spiff.DMS_POT
  const { parts } = plan
  spiff.DMS_POT = {
    spiff: toCents(pot.spiff + parts.spiff),
    oem: toCents(pot.oem + parts.oem),
    brand: pot.brand ?? parts.brand,
  }
  // Opens the section of the parts people, where this money is shared out.
  if (parts.spiff || parts.oem) spiff.SECT_OPEN.add('parts')
  const { file: source_file, period_start, period_end } = report
  spiff.REPORT = { source_file, period_start, period_end }
  spiff.REVIEW = doneWords({ lines, people: filled.size, waiting: spiff.DMS_UNPLACED.length - before }, plan)
  await noteNewValues()
}
