// Parts that no van carries are asked for, not billed, until they have arrived.
import type { Insert, Raised } from '../../data/index.ts'
import { rnCanonRow, tidy } from '../../session/index.ts'
import type { PaperInputs } from '../paper/build.ts'
import { keyOf } from '../catalogue.ts'
import { paperOf } from '../paper/standing.ts'
import { arrivedFor } from '../requests/known.ts'
import { wordsFor } from '../requests/words.ts'
import { distributorOf, page, type Line, type Visit } from '../state.ts'

export const isAsked = ({ prodBy }: PaperInputs, line: Line): boolean =>
  line.ordered! > 0 && !!prodBy.get(line.product_id ?? '')?.special_order && !arrivedFor(line)

/** Once for each call, whatever became of it. What was delivered on this call has been asked for, too. */
const isNew = (line: Line): boolean => !page.REQS.has(keyOf(line.part_no)) && !paperOf(line)

export const requestsFor = (visit: Visit, lines: Line[], { account }: PaperInputs): Insert<'rn_special_orders'>[] =>
  lines.filter(isNew).map(({ part_no, ordered }) => {
    const product = rnCanonRow(part_no)
    return {
      id: crypto.randomUUID(),
      distributor_id: distributorOf(account),
      account_id: account.id,
      product_id: product?.id ?? null,
      part_no,
      description: product?.description ?? null,
      qty: ordered!,
      visit_id: visit.id ?? visit.newId!,
      requested_by: page.ME!.id!,
    }
  })

/** What became of a part that was not asked for just now. */
function known({ part_no }: Line): string {
  const status = page.REQS.get(keyOf(part_no))?.status ?? 'fulfilled'
  return ['requested', 'approved'].includes(status) ? 'already requested' : wordsFor(status)
}

export function requestNote(asked: Line[], { requests }: Pick<Raised, 'requests'>): string {
  if (!asked.length) return ''
  const said = asked.map(
    line =>
      `${tidy(line.ordered)} × ${line.part_no} ${requests.find(one => one.part_no === line.part_no)?.said ?? known(line)}`,
  )
  return ` Special order — left off the invoice and sent to the distributor as a request: ${said.join('; ')}.`
}
