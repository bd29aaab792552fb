// Says under a line of the summary what became of the request for its special order, or offers to request it.
import { RN_REQ_WORDS, rnIsAdmin, tidy, usDayAt } from '../../session/index.ts'
import { html, type Markup } from '../../theme/index.ts'
import { isSpecial, keyOf } from '../catalogue.ts'
import { page, type Line } from '../state.ts'
import { unitsToRequest } from '../summary/order.ts'
import { arrivedFor, awayFor, isTurnDownApproved } from './arrivals.ts'

export const requestStatusWords = (status: string) => RN_REQ_WORDS[status] ?? status

/** What stands under a line of the summary about the request for its special order. */
export function reqLine(line: Line): Markup {
  if (!isSpecial(line) || arrivedFor(line)) return html``
  const request = page.REQS.get(keyOf(line.part_no))
  if (request) {
    // Whether this login may change the request.
    const isMine = [request.requested_by, request.raised_by].includes(page.ME?.id ?? '') || rnIsAdmin(page.ME?.role)
    return html`Requested ${usDayAt(request.requested_at)} — ${tidy(Number(request.qty))} — ${requestStatusWords(request.status)}
      ${
        request.status === 'requested' &&
        !page.READONLY &&
        isMine &&
        html`<button type="button" class="btn sm" data-change="${request.id}"
        title="Change how many, when it is needed, or the note -- or withdraw it -- while it waits for approval">Change…</button>`
      }`
  }
  const away = awayFor(line)
  const isOnItsWay = away && (page.READONLY || !isTurnDownApproved(away))
  const qty = unitsToRequest(line)
  if (isOnItsWay || page.VISIT?.source === 'import' || !qty) return html``
  return html`<button type="button" class="btn sm" data-ask title="Raise a special order request for this quantity — a distributor admin approves it">Request ${tidy(
    qty,
  )} as a special order</button>`
}
