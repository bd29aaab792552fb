// Warns when days of a commission report's period have been imported before. It never refuses, because a report may be needed again after people were
// corrected.
import { client } from '../../../page/index.ts'
import { counted, html, type Markup } from '../../../theme/index.ts'
import { spiff } from '../state.ts'
import type { Report } from './read.ts'

const ADDS_WARNING =
  'Importing again ADDS to what is there rather than replacing it, so everybody on this report would be paid twice.'

/**
 * Whether the grid holds unsaved counts of a commission report that has some of the same days. If either report names no period, the names of their
 * files are compared instead.
 */
const isOnGrid = ({ file, period_start, period_end }: Report): boolean =>
  spiff.REPORTS.some(({ source_file, period_start: start, period_end: end }) =>
    start && end && period_start && period_end ? start <= period_end && end >= period_start : source_file === file,
  )

/** A warning if days of the commission report were imported before. Null if they weren't, or if nobody can tell. */
export async function earlierImport(account: string, report: Report): Promise<Markup | null> {
  if (isOnGrid(report))
    return html`<b>Days of this report are on the grid already, and not saved yet.</b> ${ADDS_WARNING}`
  const { period, period_start, period_end } = report
  if (!period_start || !period_end) return null
  const { data: runs } = await client
    .from('rn_spiff_runs')
    .select('run_date, source_file, period_start, period_end')
    .eq('account_id', account)
    .lte('period_start', period_end)
    .gte('period_end', period_start)
    .order('created_at', { ascending: false })
  // A run may come from several reports, with days between them that none of them has. Then only its first and its last day are certain.
  const certain =
    runs?.filter(
      run => !run.source_file?.includes(' / ') || run.period_start! >= period_start || run.period_end! <= period_end,
    ) ?? []
  const [some, have, of] = certain.length ? [certain, 'have', 'of'] : [runs ?? [], 'may have', 'before and after']
  // The newest of these runs.
  const [last] = some
  if (!last) return null
  return html`<b>Days of this period ${have} already been imported here.</b>
    ${counted(some.length, 'run')} on this account already ${some.length === 1 ? 'covers' : 'cover'} days ${of} ${period}, the most recent saved ${last.run_date}${
      last.source_file && ` from ${last.source_file}`
    }. ${ADDS_WARNING}`
}
