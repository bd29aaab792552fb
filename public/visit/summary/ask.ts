// On the summary: asks the distributor for a part that no van carries, and changes or withdraws a request that isn't approved yet.
import { boxOf, client, tell } from '../../page/index.ts'
import { rnEditSpecialOrder, rnRaiseSpecialOrder, tidy, usDayAt } from '../../session/index.ts'
import { loadRequests } from '../requests/load.ts'
import { keyOf } from '../catalogue.ts'
import { lockedFor } from '../paper/status.ts'
import { requestStatusWords } from '../requests/words.ts'
import { persist } from '../save/persist.ts'
import { distributorOf, page, type Line } from '../state.ts'
import { renderSummary } from './draw.ts'
import { backToSheet } from './open.ts'
import { unitsToRequest } from './order.ts'

/** Reads the special orders again, and draws the summary. */
async function redraw(): Promise<void> {
  await loadRequests()
  renderSummary()
}

/** Saves the call, and requests as a special order what a line orders and no document bills. */
export async function raiseRequest(line: Line): Promise<void> {
  const [visit, account] = [page.VISIT!, page.ACCOUNT!]
  const { part_no } = line
  const qty = unitsToRequest(line)
  if (!qty) return
  if (!page.READONLY) {
    if (!boxOf('visitDate').value) {
      backToSheet()
      return tell('sheetMsg', 'A date of call is needed before a special order can be requested.')
    }
    const saved = await persist('open', 'sumMsg')
    if (!saved || saved.isHeld || page.VISIT !== visit) return
  }
  tell('sumMsg', 'Requesting…', 'busy')
  // `dup`: an open request of this call for the same part; then nothing was requested. `product`: the part in the catalogue, if it is there.
  const { ok, offline, dup, error, product } = await rnRaiseSpecialOrder(client, {
    distributor_id: distributorOf(account),
    account_id: account.id,
    part_no,
    qty,
    visit_id: visit.id,
    requested_by: page.ME!.id!,
  })
  if (page.VISIT !== visit) return
  await redraw()
  if (ok) {
    const asTyped = product
      ? ''
      : ' The catalogue could not place that part number, so the request carries it as typed.'
    return tell(
      'sumMsg',
      `Special order requested: ${tidy(qty)} × ${part_no} for ${account.name} — waiting for a distributor admin to approve it.${asTyped}`,
      'ok',
    )
  }
  tell(
    'sumMsg',
    offline
      ? 'No connection — a special order request is not held on the device the way a visit is. The order itself is saved; request it again when there is signal.'
      : dup
        ? `Already requested on this call: ${tidy(Number(dup.qty))} × ${dup.part_no} on ${usDayAt(dup.requested_at)} — ${requestStatusWords(dup.status)}. Nothing was raised again.`
        : `Could not raise the request: ${error}`,
  )
}

/** Lets the rep change or withdraw a request. `id`: the special order's. */
export async function editRequest(id: string): Promise<void> {
  const request = [...page.REQS.values()].find(one => one.id === id)
  if (!request) return
  const outcome = await rnEditSpecialOrder(client, { ...request, account_name: page.ACCOUNT!.name })
  if (!outcome) return
  await redraw()
  const isStillOrdered = page.LINES.some(
    line => keyOf(line.part_no) === keyOf(request.part_no) && line.ordered && !lockedFor(line),
  )
  tell(
    'sumMsg',
    'withdrawn' in outcome
      ? `Withdrawn — the special order request for ${request.part_no} is gone.${isStillOrdered ? ` Take ${request.part_no} off the order, too, or it is requested again.` : ''}`
      : `Changed — ${tidy(Number(outcome.saved.qty))} × ${request.part_no}, still waiting for approval.`,
    'ok',
  )
}
