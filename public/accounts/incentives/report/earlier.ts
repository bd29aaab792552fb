// Whether a report's period has been imported before. To import it again after the people were put right is a real need, so that this
// warns and never blocks.
import { client } from '../../../page/index.ts'
import { counted, html } from '../../../theme/index.ts'
import { redraw, spiff } from '../state.ts'
import type { Review } from './review.ts'

export async function flagEarlier(review: Review): Promise<void> {
  const { period, period_start, period_end } = review.report
  if (!period_start || !period_end || !spiff.FOR) return
  const { data } = await client
    .from('rn_spiff_runs')
    .select('run_date, source_file')
    .eq('account_id', spiff.FOR)
    .eq('period_start', period_start)
    .eq('period_end', period_end)
    .order('created_at', { ascending: false })
  const [last] = data ?? []
  if (!last || spiff.REVIEW !== review) return
  review.earlier = html`<b>This period has already been imported here.</b>
    ${counted(data!.length, 'run')} on this account already ${data!.length === 1 ? 'covers' : 'cover'} ${period}, the most recent saved ${last.run_date}${
      last.source_file && ` from ${last.source_file}`
    }. Importing again ADDS to what is there rather than replacing it, so everybody on this report would be paid twice.`
  await redraw('card')
}
