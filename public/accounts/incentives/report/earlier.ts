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
function isOnGrid({ file, period_start, period_end }: Report): boolean {
  const { REPORT } = spiff
  const [start, end] = [REPORT?.period_start, REPORT?.period_end]
  return start && end && period_start && period_end
    ? start <= period_end && end >= period_start
    : REPORT?.source_file === file
}

/** A warning if days of the commission report were imported before. Null if they weren't, or if nobody can tell. */
export async function earlierImport(account: string, report: Report): Promise<Markup | null> {
  if (isOnGrid(report))
    return html`<b>Days of this report are on the grid already, and not saved yet.</b> ${ADDS_WARNING}`
  const { period, period_start, period_end } = report
  if (!period_start || !period_end) return null
  const { data } = await client
    .from('rn_spiff_runs')
    .select('run_date, source_file')
    .eq('account_id', account)
    .lte('period_start', period_end)
    .gte('period_end', period_start)
    .order('created_at', { ascending: false })
  // The newest run that came from a commission report with some of the same days.
  const [last] = data ?? []
  if (!last) return null
  return html`<b>Days of this period have already been imported here.</b>
    ${counted(data!.length, 'run')} on this account already ${data!.length === 1 ? 'covers' : 'cover'} days of ${period}, the most recent saved ${last.run_date}${
      last.source_file && ` from ${last.source_file}`
    }. ${ADDS_WARNING}`
}
