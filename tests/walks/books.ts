// The one rule of a call's books: what is ordered is billed, noted as lost, or requested as a special order, once. It is worked out from the rows of
// the tables, and not by the functions that it checks.
import type { TestBackend } from '../backend/kit.ts'
import { billsAgain } from './hands.ts'
import type { World } from './store.ts'

/** A call with what it orders and bills of each part. */
export interface Call {
  id: string
  status: string
  outcome: string | null
  parts: Record<string, Counts>
  docs: Doc[]
}
/** Of one part. Goods that come back from the store are counted below zero (`returns`, `back`). */
interface Counts {
  /** What the call orders. */
  buys: number
  returns: number
  /** What its documents bill. */
  out: number
  back: number
  /** Ordered specially, and billed on no other call. */
  asked: number
  lost: number
}
interface Doc {
  no: string
  kind: string
  status: string
  inked: boolean
  /** A driver brings the goods, so the van gives none. */
  driven: boolean
  /** How many units it bills. */
  units: number
  total: number | null
  /** By how much it has changed the stock. */
  moved: number
  /** How many people have taken money for it. Payments that were moved to it from a void document don't count. */
  takers: number
  paid: number[]
}
export interface Fault {
  rule: string
  words: string
}

export async function callsOf(backend: TestBackend, { store }: World): Promise<Call[]> {
  const [row] = await backend.sql<{ calls: Call[] }>(
    `with line as (
      select visit_id as call, product_id, part_no, greatest(ordered, 0) as buys, least(ordered, 0) as returns, 0 as out, 0 as back, 0 as asked,
        lost_qty as lost
      from rn_visit_lines where account_id = $1
      union all
      select visit_id, product_id, part_no, 0, 0, greatest(qty, 0), least(qty, 0), 0, 0
      from rn_invoices i join rn_invoice_lines l on l.invoice_id = i.id where i.account_id = $1 and status <> 'void'
      union all
      -- Nobody owes what was declined, however many were ordered.
      select o.visit_id, product_id, part_no, 0, 0, 0, 0, case o.status when 'declined' then 999 else qty end, 0
      from rn_special_orders o left join rn_invoices i on i.id = o.invoice_id
      where o.account_id = $1 and (o.invoice_id is null or i.visit_id <> o.visit_id)
      union all
      -- Special orders that have arrived count for the store's other calls that order the same part, too.
      select v.id, o.product_id, o.part_no, 0, 0, 0, 0, o.qty, 0
      from rn_special_orders o join rn_visits v on v.account_id = o.account_id and v.id <> o.visit_id
      where o.account_id = $1 and o.status = 'fulfilled' and o.refused_at is null and o.invoice_id is null
        and (v.status = 'complete' or not private.is_at_hand(o))
        and exists (select from rn_visit_lines l where l.visit_id = v.id and l.part_no = o.part_no and ordered > 0)
    ), part as (
      select call, coalesce(p.part_no, l.part_no) as part, sum(buys)::float as buys, sum(returns)::float as returns, sum(out)::float as out,
        sum(back)::float as back, sum(asked)::float as asked, coalesce(sum(lost), 0)::float as lost
      from line l left join rn_products p on p.id = l.product_id
      group by 1, 2 having sum(buys) - sum(returns) + sum(out) - sum(back) + sum(asked) > 0
    )
    select coalesce(jsonb_agg(jsonb_build_object('id', v.id, 'status', v.status, 'outcome', v.outcome,
      'parts', (select coalesce(jsonb_object_agg(s.part, to_jsonb(s) - 'part' - 'call'), '{}') from part s where s.call = v.id),
      'docs', (select coalesce(jsonb_agg(jsonb_build_object('no', i.document_no, 'kind', i.kind, 'status', i.status,
          'inked', i.signature is not null or i.signed_on_paper, 'driven', i.ordered_at is not null,
          'units', (select coalesce(sum(qty), 0)::float from rn_invoice_lines where invoice_id = i.id),
          'total', (select sum(amount)::float from rn_invoice_lines where invoice_id = i.id),
          'moved', (select coalesce(sum(qty), 0)::float from rn_stock_moves where invoice_id = i.id),
          'takers', (select count(distinct received_by) from rn_payments where invoice_id = i.id and moved_from is null),
          'paid', array(select amount::float from rn_payments where invoice_id = i.id)) order by i.created_at, i.id), '[]')
        from rn_invoices i where i.visit_id = v.id)) order by v.created_at), '[]') as calls
    from rn_visits v where v.account_id = $1`,
    [store.id],
  )
  return row!.calls
}

/** What is ordered, and neither billed nor ordered specially, as in "A × 3". */
export const owedOn = ({ parts }: Call): string[] =>
  Object.entries(parts).flatMap(([part, { buys, returns, out, back, asked }]) =>
    [Math.max(0, buys - out - asked), Math.min(0, returns - back)].filter(Boolean).map(n => `${part} × ${n}`),
  )

const both = (out: number, back: number): string => [out, back].filter(Boolean).join(' and ') || '0'

/** All calls on one line of the log. */
export const brief = (calls: Call[]): string =>
  calls
    .map(({ status, outcome, parts, docs }) => {
      const counts = Object.entries(parts).map(
        ([part, { buys, returns, out, back, asked, lost }]) =>
          `${part}: ordered ${both(buys, returns)}, billed ${both(out, back)}${asked ? `, asked ${asked}` : ''}${lost ? `, lost ${lost}` : ''}`,
      )
      const papers = docs.map(
        ({ kind, status: state, inked, units, paid }) =>
          `${kind} ${state}${inked ? ' inked' : ''} ${units}${paid.length ? ` paid ${paid.join('+')}` : ''}`,
      )
      return `${status}${outcome ? ` (${outcome})` : ''} {${counts.join('; ')}} [${papers.join(', ')}]`
    })
    .join(' | ')

/** The rules that a document breaks. `stands`: the documents of its call that aren't void. `wasAway`: documents were made without signal. */
function wrongPaper(doc: Doc, stands: Doc[], { kind: store }: World, wasAway: boolean): string[] {
  const { kind, status, units, moved, takers, paid, inked, total, driven } = doc
  const leaves = ['issued', 'signed'].includes(status) ? -units : 0
  // Goods that the manufacturer bills only count where the van has books of them.
  const isMoved = moved === leaves || (kind === 'oem' && !moved)
  const isReplaced = stands.some(one => one.kind === kind && one.inked && one.paid.length)
  const isUnpaid = store === 'cod' && kind === 'product' && status !== 'void' && inked && total && !paid.length
  // The payments that came on top. Without signal, nobody knows what a colleague has taken for the same document, so each person may have taken one.
  const extra = paid.toSorted((a, b) => b - a).slice(wasAway ? Math.max(1, takers) : 1)
  // Money that was taken on a void document may pay this one, too, but no more of it than is due.
  const isPaidTwice = extra.length > 0 && extra.reduce((sum, one) => sum + one) >= (total ?? 0)
  return [
    !driven && !isMoved && 'stock moved otherwise than billed',
    isPaidTwice && 'paid twice',
    status === 'void' && paid.length && isReplaced && 'money left on void paper',
    isUnpaid && 'a COD store has signed, and nobody asked for money',
  ].filter(one => typeof one === 'string')
}

/** The page says that all is billed. */
const isSettled = /Nothing left to raise|now says what the sheet says\. Nothing on it|Nothing new to raise/
/** The page says that something failed, and not why. */
const isUnreasoned = /(^|[.] )(Could not|Failed)\b[^:]*$/
/** Whether a message tells that documents bill another number of a part than is ordered. */
const isTold = (words: string, part: string) =>
  /still says|stay as they are|already stands/.test(words) && words.includes(part.replace(/^0+/, ''))

export interface Told {
  /** All messages since the last audit. */
  heard: string[]
  /** What the page shows after documents were made; empty after other acts. */
  now: string
  /** The rep has said yes to all questions. */
  agreed: boolean
}

/** Answers a function that compares a store's calls with what the rep was told, and answers the faults. */
export function auditor(backend: TestBackend, world: World) {
  /**
   * How many more of a part may be billed than ordered. The rep was told of it for one order (the key is the call, the part and that order), or has
   * agreed to bill the call again (the call and the part).
   */
  const allowed = new Map<string, number>()
  /** Whether documents were made without signal. */
  let wasAway = false

  /** Each person has one open request for a part and call at most: what somebody else orders is requested apart. */
  async function wrongRequests(): Promise<Fault[]> {
    const rows = await backend.sql<{ part_no: string; n: number; wanted: number }>(
      `select part_no, count(*)::int as n, (
        select count(distinct visit_id)::int from rn_visit_lines l where l.account_id = o.account_id and l.part_no = o.part_no and ordered > 0) as wanted
      from rn_special_orders o where account_id = $1 and status = 'requested' group by part_no, account_id, requested_by`,
      [world.store.id],
    )
    return rows.flatMap(({ part_no, n, wanted }) => {
      const rule = !wanted ? 'asked for, and wanted by nobody' : n > wanted ? 'asked for twice' : ''
      return rule ? { rule, words: `${n} open requests for ${part_no}, ordered on ${wanted} calls` } : []
    })
  }

  return async (calls: Call[], { heard, now, agreed }: Told): Promise<Fault[]> => {
    const faults: Fault[] = []
    const fault = (rule: string, words: string) => void faults.push({ rule, words })
    const isAgain = agreed && heard.some(billsAgain)
    wasAway ||= heard.some(words => /made \d+ documents? on this device/.test(words))
    for (const call of calls) {
      for (const [part, { buys, returns, out, back }] of Object.entries(call.parts)) {
        const over = Math.max(out - buys, returns - back, 0)
        // A message about one order doesn't cover the next one. Whoever has agreed to bill the call again has agreed for good.
        const [whole, key] = [`${call.id} ${part}`, `${call.id} ${part} ${both(buys, returns)}`]
        const most = (name: string) => allowed.get(name) ?? 0
        if (isAgain) allowed.set(whole, Math.max(over, most(whole)))
        if (heard.some(words => isTold(words, part))) allowed.set(key, Math.max(over, most(key)))
        if (over > Math.max(most(key), most(whole)))
          fault('billed beyond the order', `${part}: ordered ${both(buys, returns)}, billed ${both(out, back)}`)
      }
      const stands = call.docs.filter(({ status }) => status !== 'void')
      const owed = owedOn(call)
      if (call.status === 'complete' && stands.length && owed.length)
        fault('complete, and something is owed', owed.join())
      if (call.outcome === 'no_sale' && stands.some(({ kind, units }) => kind !== 'credit' && units > 0))
        fault('a sale on a stop where nothing was sold', brief([call]))
      for (const doc of call.docs)
        for (const rule of wrongPaper(doc, stands, world, wasAway)) fault(rule, brief([call]))
    }
    const claim = isSettled.exec(now)?.[0]
    const [only, ...more] = calls
    // The page may say so where special orders are still to be requested: it names them beside that.
    if (claim && only && !more.length && owedOn(only).length && !now.includes('Not requested yet'))
      fault('said to be settled', `“${claim}”, but ${owedOn(only).join()} is on no paper`)
    const unreasoned = heard.find(words => !words.startsWith('?') && isUnreasoned.test(words))
    if (unreasoned) fault('no reason given', unreasoned)
    return [...faults, ...(await wrongRequests())]
  }
}
