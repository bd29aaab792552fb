// What was sold, one row for each call. The figures of a week, a territory and the whole distributor are sums of these rows.
import { rnPayMethodOf, rnPot, rnVoid, spokenWay } from '../../session/index.ts'
import { grouped } from '../../theme/index.ts'
import { sum, totOf, usDate } from '../figures.ts'
import { bySeq, closedOn, type Placed } from '../period/order.ts'
import type { Call, Doc, Payment, PeriodReading, Terms } from '../period/reading.ts'

/** What the rows of sales are made from: a part of all that was read of a check-in period. */
export type Sold = Pick<
  PeriodReading,
  'allInv' | 'done' | 'lines' | 'pays' | 'earlier' | 'spiff' | 'visits' | 'terms' | 'unread'
>

/** What was sold on one call, or on a document without a call in this period. OEM slips are left out. */
export interface SalesRow extends Placed {
  account_id: string
  /** The day of the call; null if the row has no documents, or no call. */
  called: string | null
  /** The documents, each with its id and its number (`no`), or its date if it has no number. */
  docs: { no: string; id: string }[]
  /** What was invoiced (`amt`), and its two shares: the distributor's (`net`), and that for payouts to the store's people (`inc`). */
  net: number
  inc: number
  amt: number
  /** How the documents were paid. If they were not: the terms of a store that pays later, or else “unpaid”. Empty if that is unknown. */
  pay: string
}

/** What was sold in a check-in period, call by call, and the incentive that the stores' people were paid. */
export interface Sales {
  rows: SalesRow[]
  /** How many calls there were, and how many of them have no row. Documents without a call in this period count as a call, too. */
  called: number
  quiet: number
  /** The incentive that each store's people were paid, by the store's id. That of the manufacturers is in `paidOem`, all other in `paidBy`. */
  paidBy: Map<string, number>
  paidOem: Map<string, number>
  /** What the people of all stores with a row were paid: the manufacturers' incentive (`paidOemShown`), and all other (`paidShown`). */
  paidShown: number
  paidOemShown: number
  /** The ids of stores whose people were paid incentive, but that have no row, each with the sum. */
  orphanPaid: [account: string, amount: number][]
  /** How many documents are neither completed nor void. */
  notCounted: number
  /** What was written off on the territory's own throw-away accounts: all together and, in `by`, for each account by its name. */
  internal: { docs: number; amt: number; net: number; calls: number; by: Map<string, { amt: number; net: number }> }
}

/** The earliest of these days or times; null if there is none. */
const earliest = (times: (string | null | undefined)[]): string | null =>
  times.flatMap(time => time || []).sort()[0] ?? null

/** Makes the rows of a period's sales, with their sums. `internal`: the throw-away accounts, by id. Their calls get no rows, only sums. */
export function salesRows(d: Sold, accts: ReadonlyMap<string, string>, internal: ReadonlyMap<string, string>): Sales {
  const allCalls = allRows(d, accts).sort(bySeq)
  const storeCalls = allCalls.filter(row => !internal.has(row.account_id))
  const { paidBy, paidOem } = payouts(d.spiff)

  // Calls with documents have a row, even if more was returned than bought. If nothing was sold at a store, but its people were paid, its first call
  // has one. `shown`: the ids of the stores that have a row.
  const shown = new Set(storeCalls.flatMap(row => (row.docs.length ? row.account_id : [])))
  const rows: SalesRow[] = []
  // The earliest call comes first, because the calls were sorted above.
  for (const row of storeCalls) {
    const standsForPayouts = paidBy.has(row.account_id) && !shown.has(row.account_id)
    if (!row.docs.length && !standsForPayouts) continue
    shown.add(row.account_id)
    rows.push(row)
  }
  const paidToShown = (paid: Map<string, number>) => sum([...shown].map(account => paid.get(account)))
  return {
    rows,
    called: storeCalls.length,
    quiet: storeCalls.length - rows.length,
    paidBy,
    paidOem,
    paidShown: paidToShown(paidBy),
    paidOemShown: paidToShown(paidOem),
    orphanPaid: [...paidBy.keys()]
      .filter(account => !shown.has(account))
      .map((account): [string, number] => [account, sum([paidBy.get(account), paidOem.get(account)])])
      .filter(([, amount]) => amount !== 0),
    notCounted: d.allInv.filter(doc => !rnVoid(doc)).length - d.done.length,
    internal: thrownAway(allCalls.filter(row => internal.has(row.account_id))),
  }
}

/** A row for each call. Documents whose call was made in another period have a row, too, and so does each document without a call. */
function allRows(
  { done, lines, pays, earlier, visits, terms, unread }: Sold,
  accts: ReadonlyMap<string, string>,
): SalesRow[] {
  const linesOf = grouped(lines, ({ invoice_id }) => invoice_id)
  // The last payment for each document, by the document's id.
  const lastPayments = new Map([...earlier, ...pays].map(payment => [payment.invoice_id, payment]))
  const termsOf = new Map(terms.map(own => [own.account_id, own]))
  // If the payments could not all be read, nothing is said of a document that seems unpaid.
  const owedWordsFor = (account: string) => (unread.includes('pays') ? '' : owedWords(termsOf.get(account)))
  // The documents by their call; those without a call each have a key of their own.
  const sold = grouped(
    done.filter(({ kind }) => kind !== 'oem'),
    ({ visit_id, id }) => visit_id ?? `doc:${id}`,
  )

  function rowOf(docs: Doc[], call?: Call): SalesRow {
    const account_id = call?.account_id ?? docs[0]!.account_id
    const billedLines = docs.flatMap(({ id }) => linesOf.get(id) ?? [])
    // When the first of the documents was handed over.
    const handedOver = earliest(docs.map(({ delivered_at }) => delivered_at))
    return {
      acct: accts.get(account_id) ?? call?.account_name ?? '(unknown)',
      account_id,
      date: closedOn(handedOver) ?? earliest(docs.map(({ doc_date }) => doc_date)) ?? call?.visit_date ?? null,
      at: handedOver ?? earliest(docs.map(({ created_at }) => created_at)) ?? call?.created_at ?? null,
      called: docs.length && call ? call.visit_date : null,
      docs: docs.map(({ id, document_no, doc_date }) => ({ no: document_no ?? usDate(doc_date), id })),
      net: totOf(billedLines, 'net_amount'),
      inc: totOf(billedLines, 'incentive_amount'),
      amt: totOf(billedLines, 'amount'),
      pay: docs.length
        ? (payWords(docs.flatMap(({ id }) => lastPayments.get(id) ?? []).at(-1)) ?? owedWordsFor(account_id))
        : '',
    }
  }

  const callIds = new Set(visits.map(({ id }) => id))
  return [
    ...visits.map(call => rowOf(sold.get(call.id) ?? [], call)),
    ...[...sold].filter(([call]) => !callIds.has(call)).map(([, docs]) => rowOf(docs)),
  ]
}

/** What is said of a document without a payment: the terms of a store that pays later, or else “unpaid”. */
const owedWords = (store: Terms | undefined): string =>
  rnPayMethodOf(store) === 'net30' ? store?.terms?.trim() || 'Net 30' : 'unpaid'

/** How a document was paid, for instance “check · 1045”. */
const payWords = (payment: Payment | undefined): string | undefined =>
  payment && [spokenWay(payment.method), payment.reference].filter(Boolean).join(' · ')

/** The incentive that each store's people were paid. A store with only OEM incentive is in `paidBy`, too, with 0. */
function payouts(spiff: Sold['spiff']): Pick<Sales, 'paidBy' | 'paidOem'> {
  const paidBy = new Map<string, number>()
  const paidOem = new Map<string, number>()
  for (const { account_id, paid, payout_type } of spiff) {
    const pot = rnPot(payout_type) === 'oem' ? paidOem : paidBy
    pot.set(account_id, sum([pot.get(account_id), paid]))
    if (!paidBy.has(account_id)) paidBy.set(account_id, 0)
  }
  return { paidBy, paidOem }
}

/** The sums of the throw-away accounts. The account that was used last comes first. */
function thrownAway(rows: SalesRow[]): Sales['internal'] {
  const byName = grouped(rows.toReversed(), ({ acct }) => acct)
  return {
    calls: rows.length,
    docs: rows.flatMap(({ docs }) => docs).length,
    amt: totOf(rows, 'amt'),
    net: totOf(rows, 'net'),
    by: new Map([...byName].map(([name, own]) => [name, { amt: totOf(own, 'amt'), net: totOf(own, 'net') }])),
  }
}
