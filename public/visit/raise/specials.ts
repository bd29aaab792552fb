// Parts that no van carries are asked for, not billed, until they have arrived.
import { client } from '../../page/index.ts'
import { rnRaiseSpecialOrder } from '../../session/index.ts'
import { tidyQty } from '../figures.ts'
import { type PaperInputs } from '../paper/build.ts'
import { arrivedFor } from '../requests/known.ts'
import { loadRequests } from '../requests/load.ts'
import { distributorOf, page, type Visit } from '../state.ts'
import { ended } from './outcome.ts'
import type { Billable } from './short.ts'

/** Answers what is left to bill, and what was asked for. */
export async function askForSpecials(
  visit: Visit,
  billable: Billable[],
  { account, prodBy }: PaperInputs,
): Promise<{ billable: Billable[]; note: string }> {
  const isAsked = (line: Billable) =>
    line.ordered! > 0 && !!prodBy.get(line.product_id ?? '')?.special_order && !arrivedFor(line)
  const asked = billable.filter(isAsked)
  if (!asked.length) return { billable, note: '' }
  const said: string[] = []
  for (const { part_no, ordered } of asked) {
    const answer = await rnRaiseSpecialOrder(client, {
      distributor_id: distributorOf(account),
      account_id: account.id,
      part_no,
      qty: ordered!,
      visit_id: visit.id,
      requested_by: page.ME!.id!,
    })
    said.push(
      `${tidyQty(Number(ordered))} × ${part_no} ${
        answer.ok
          ? 'requested'
          : answer.dup
            ? 'already requested'
            : answer.offline
              ? 'NOT REQUESTED — no connection; request it from the summary when there is signal'
              : `NOT REQUESTED — ${answer.error}`
      }`,
    )
  }
  await loadRequests()
  const note = ` Special order — left off the invoice and sent to the distributor as a request: ${said.join('; ')}.`
  const left = billable.filter(line => !isAsked(line))
  if (!left.length) throw ended(`Only special orders were on this call, so there is no invoice to raise.${note}`)
  return { billable: left, note }
}
