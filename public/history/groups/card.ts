import { counted, html, type Markup } from '../../theme/index.ts'
import { spanWords } from '../figures.ts'
import type { Report } from '../report.ts'
import { card } from '../rungs/frame.ts'
import { rankedTable } from '../rungs/tables.ts'
import { chosen, page } from '../state.ts'
import { groupOf } from './groups.ts'

/** Ranks the dealers of the chosen group. Members that the history no longer names are not listed, but the text above the list counts them. */
export function groupCard(report: Report): Markup {
  const { rows, year, upto, figureName } = report
  const missing = page.MEMBERS.size - rows.length
  const missingWords =
    missing > 0 &&
    html` <span class="gold">${counted(missing, 'member')} of the group ${missing === 1 ? 'is' : 'are'} no longer in the loaded history.</span>`
  const sub = html`${counted(rows.length, 'dealer')} you put in this group, ranked by ${figureName.toLowerCase()} ${year}, ${spanWords(upto)}.${missingWords}`
  const edit = html`<button type="button" class="btn shutHide noprint" data-edit-group>Edit group</button>`
  return card('hRank', groupOf(chosen.group)?.name ?? '', sub, rankedTable(rows, 'acct', report), edit)
}
