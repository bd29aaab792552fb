// Parts that no van carries are asked for, not billed, until they have arrived.
import type { Insert, Raised } from '../../data/index.ts'
import { rnCanonRow, tidy } from '../../session/index.ts'
import type { PaperInputs } from '../paper/build.ts'
import { arrivedFor } from '../requests/known.ts'
import { distributorOf, page, type Line, type Visit } from '../state.ts'

export const isAsked = ({ prodBy }: PaperInputs, line: Line): boolean =>
  line.ordered! > 0 && !!prodBy.get(line.product_id ?? '')?.special_order && !arrivedFor(line)

export const requestsFor = (visit: Visit, lines: Line[], { account }: PaperInputs): Insert<'rn_special_orders'>[] =>
  lines.map(({ part_no, ordered }) => {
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

export function requestNote(asked: Insert<'rn_special_orders'>[], { requests }: Pick<Raised, 'requests'>): string {
  if (!asked.length) return ''
  const said = asked.map(
    ({ part_no, qty }) => `${tidy(qty)} × ${part_no} ${requests.find(one => one.part_no === part_no)?.said ?? ''}`,
  )
  return ` Special order — left off the invoice and sent to the distributor as a request: ${said.join('; ')}.`
}
