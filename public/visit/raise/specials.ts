// Requests the ordered parts that no van carries (special orders) when a call's paper is made, and tells the rep which of them this paper leaves out.
import type { Insert, Raised } from '../../data/index.ts'
import { rnCanonRow, tidy } from '../../session/index.ts'
import { keyOf } from '../catalogue.ts'
import type { PaperInputs } from '../paper/build.ts'
import { unitsHandedOverByOther, type Owed } from '../paper/status.ts'
import { requestStatusWords } from '../requests/words.ts'
import { distributorOf, page, type Line, type Visit } from '../state.ts'

/** The requests for what is ordered and was not requested yet. If the call has an open request for the part, the database adds the quantity to it. */
export const requestsFor = (visit: Visit, asked: Owed[], { account }: PaperInputs): Insert<'rn_special_orders'>[] =>
  asked.map(({ line: { part_no }, qty }) => {
    const product = rnCanonRow(part_no)
    return {
      id: crypto.randomUUID(),
      distributor_id: distributorOf(account),
      account_id: account.id,
      product_id: product?.id ?? null,
      part_no,
      description: product?.description ?? null,
      qty,
      visit_id: visit.id ?? visit.newId!,
      requested_by: page.ME!.id!,
    }
  })

/**
 * Special orders that have arrived, but lie where this paper can't bill them: on the van for a delivery, else in the warehouse. Each as a text like
 * "2 × P12".
 */
const handedByOther = (lines: Line[], forDelivery: boolean): string[] =>
  lines
    .map(line => ({ line, qty: unitsHandedOverByOther(line, forDelivery) }))
    .filter(({ qty }) => qty > 0)
    .map(({ line, qty }) => `${tidy(qty)} × ${line.part_no}`)

/** Where special orders have arrived that this paper can't bill, and what bills them, as words for the rep. */
export function otherNote(lines: Line[], forDelivery: boolean): string {
  const goes = forDelivery
    ? 'on your van: that goes on your own invoice.'
    : 'in the warehouse: Submit for delivery sends that.'
  return handedByOther(lines, forDelivery)
    .map(one => ` ${one} ${goes}`)
    .join('')
}

/**
 * Takes out of `followed.missing` the special orders that this paper can't bill. Otherwise the rep would be told to press the same button again for
 * them, which can't help. `otherNote` says what bills them.
 */
export function withoutOthers(raised: Raised, lines: Line[], forDelivery: boolean): Raised {
  const { followed } = raised
  if (!followed) return raised
  // The special orders that this paper can't bill, as `otherNote` names them to the rep.
  const told = handedByOther(lines, forDelivery)
  return { ...raised, followed: { ...followed, missing: followed.missing.filter(one => !told.includes(one)) } }
}

/**
 * Lists the special orders that were left off the invoice. `awaited`: their lines, each with the quantity that was requested just now. A line with 0
 * was requested earlier, and the note says how far that request is.
 */
export function requestNote(awaited: Pick<Owed, 'line' | 'qty'>[], { requests }: Pick<Raised, 'requests'>): string {
  if (!awaited.length) return ''
  const said = awaited.map(({ line, qty }) => {
    const request = qty && requests.find(one => one.part_no === line.part_no)
    if (request) return `${tidy(qty)} × ${line.part_no} ${request.said}`
    const { qty: before = line.ordered, status = 'fulfilled' } = page.REQS.get(keyOf(line.part_no)) ?? {}
    return `${tidy(Number(before))} × ${line.part_no} ${['requested', 'approved'].includes(status) ? 'already requested' : requestStatusWords(status)}`
  })
  return ` Special order — left off the invoice and sent to the distributor as a request: ${said.join('; ')}.`
}
