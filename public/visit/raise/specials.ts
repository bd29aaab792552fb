// Parts that no van carries are asked for, not billed, until they have arrived.
import type { Insert, Raised } from '../../data/index.ts'
import { rnCanonRow, tidy } from '../../session/index.ts'
import { keyOf } from '../catalogue.ts'
import type { PaperInputs } from '../paper/build.ts'
import { leftTo, type Owed } from '../paper/standing.ts'
import { wordsFor } from '../requests/words.ts'
import { distributorOf, page, type Line, type Visit } from '../state.ts'

/** What is ordered beyond what was asked for: the database lets an open request grow by it. */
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

/** What has arrived where this paper doesn't get it from: 2 × S */
const others = (lines: Line[], forDelivery: boolean): string[] =>
  lines
    .map(line => ({ line, qty: leftTo(line, forDelivery) }))
    .filter(({ qty }) => qty > 0)
    .map(({ line, qty }) => `${tidy(qty)} × ${line.part_no}`)

/** And what does. */
export function otherNote(lines: Line[], forDelivery: boolean): string {
  const goes = forDelivery
    ? 'on your van: that goes on your own invoice.'
    : 'in the warehouse: Submit for delivery sends that.'
  return others(lines, forDelivery)
    .map(one => ` ${one} ${goes}`)
    .join('')
}

/** Without these: whoever is told who hands them over isn't sent back to the button that was just pressed. */
export function withoutOthers(raised: Raised, lines: Line[], forDelivery: boolean): Raised {
  const { followed } = raised
  if (!followed) return raised
  const told = others(lines, forDelivery)
  return { ...raised, followed: { ...followed, missing: followed.missing.filter(one => !told.includes(one)) } }
}

/** `awaited`: lines that are on no paper for that reason, with how many were asked for just now. What was asked for earlier says what became of it. */
export function requestNote(awaited: Pick<Owed, 'line' | 'qty'>[], { requests }: Pick<Raised, 'requests'>): string {
  if (!awaited.length) return ''
  const said = awaited.map(({ line, qty }) => {
    const request = qty && requests.find(one => one.part_no === line.part_no)
    if (request) return `${tidy(qty)} × ${line.part_no} ${request.said}`
    const { qty: before = line.ordered, status = 'fulfilled' } = page.REQS.get(keyOf(line.part_no)) ?? {}
    return `${tidy(Number(before))} × ${line.part_no} ${['requested', 'approved'].includes(status) ? 'already requested' : wordsFor(status)}`
  })
  return ` Special order — left off the invoice and sent to the distributor as a request: ${said.join('; ')}.`
}
