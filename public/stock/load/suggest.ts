// The button Suggest: adds lines to the load ticket for what the calls ahead need. Lines that the rep has typed stay as they are.
import { boxOf, client, planAhead, tell, waitBriefly } from '../../page/index.ts'
import { weekDay } from '../../session/index.ts'
import { $, counted, grouped } from '../../theme/index.ts'
import { byBill, caseOf, isOemPart, keyOf, oemCaseSnap } from '../parts.ts'
import { page } from '../state.ts'
import { carriedDemand, type CarriedOrders } from './carried.ts'
import { pctNow, timesNow } from './padding.ts'
import { renderLoad } from './table.ts'
import { daysAhead } from './through.ts'
import { isForStore, newLine, withStoredLine, type LoadLine } from './ticket.ts'
import { hasOtherTickets } from './waiting.ts'

/** A line that the database suggests. */
interface Suggested {
  part_no: string
  /** How many units stores have ordered already. */
  committed: number
  /** How many units the calls ahead normally take. */
  forecast: number
  on_hand: number
  case_qty: number | null
  why: string | null
  /** How many units the van lacks, without those that another ticket brings. */
  need: number
  /** How many units the van should load. */
  load_qty: number
}

/** The ticket's line for a suggestion. */
function lineOf({ part_no, committed, forecast, on_hand, case_qty, why, need, load_qty }: Suggested): LoadLine {
  const cq = caseOf(part_no) ?? case_qty
  const [demand, expected, have, qty] = [committed, forecast, on_hand, load_qty].map(Number) as [
    number,
    number,
    number,
    number,
  ]
  return newLine(part_no, {
    demand,
    forecast: expected,
    have,
    need: Number(need),
    cq,
    why: why ?? '',
    from: 'suggest',
    request: String(isOemPart(part_no) ? oemCaseSnap(qty, cq) : qty),
  })
}

/**
 * The ticket's lines with this suggestion in place of the last one, and counts for the message: lines of the last suggestion (`again`), parts that
 * the ticket had already, typed by the rep or from Restock (`kept`), and, of the parts that the rep brings in person, those with a suggested line
 * (`carried`) and those without any line, because the van or another ticket has enough of them (`covered`).
 */
function withSuggested(rows: Suggested[], carried: CarriedOrders) {
  const otherLines = page.LROWS.filter(line => line.from !== 'suggest' && !isForStore(line))
  // The lines of the last suggestion, by normalized part number.
  const before = new Map(page.LROWS.filter(({ from }) => from === 'suggest').map(line => [keyOf(line.part_no), line]))
  const lines = grouped(otherLines, ({ part_no }) => keyOf(part_no))
  const add = (line: LoadLine) =>
    lines.set(keyOf(line.part_no), [withStoredLine(before.get(keyOf(line.part_no)), line)])
  // The normalized numbers of parts that aren't suggested, because the rep or the button Restock has put them on the ticket already.
  const kept = new Set<string>()
  // `again`: lines of the last suggestion. Of the parts that the rep brings to stores in person, `carried` have a suggested line, and `covered` none.
  const counts = { again: before.size, carried: 0, covered: 0 }
  for (const row of rows) {
    if (lines.has(keyOf(row.part_no))) kept.add(keyOf(row.part_no))
    else add(lineOf(row))
  }
  // The suggested quantities already include the orders that the rep brings in person. Their lines only get the reason here: which store has ordered.
  for (const [key, why] of carried.parts) {
    const line = lines.get(key)?.[0]
    if (!line) {
      counts.covered += 1
    } else if (line.from === 'suggest') {
      line.why = [line.why, why].filter(Boolean).join(' · ')
      counts.carried += 1
    } else {
      kept.add(key)
    }
  }
  const all = [...lines.values()].flat()
  return {
    all: [...page.LROWS.filter(isForStore), ...all].sort(byBill),
    kept: kept.size,
    ...counts,
    added: all.length - otherLines.length,
  }
}

/** The message about a suggestion. `others`: whether the van has other tickets. */
function outcome(
  { added, again, kept, carried, covered }: ReturnType<typeof withSuggested>,
  { calls, unread }: CarriedOrders,
  through: string,
  others: boolean,
): string {
  const day = weekDay(through)
  const words = added
    ? `${counted(added, 'line')}, ${pctNow().name.toLowerCase()} (${timesNow()}), for the calls through ${day}${
        again ? `, ${again} re-suggested` : ''
      }${kept ? `, ${kept} of yours left alone` : ''}.`
    : kept
      ? 'Nothing to add — the rest of the ticket is yours and was left alone.'
      : `Nothing to add for the calls through ${day}: ${
          others ? 'the van and its other tickets already cover' : 'the van already covers'
        } them, and there are no open orders to carry.`
  // The sentence about the orders that the rep brings in person.
  const own = calls
    ? ` ${counted(calls, 'call')} you are carrying yourself: ${counted(carried, 'part')} counted against the van${
        covered ? `, ${covered} already covered by it${others ? ' or by another ticket' : ''}` : ''
      }.`
    : ''
  return words + own + (unread ? ` The orders you carry yourself could not be read: ${unread}` : '')
}

/** Counts the suggestions that were asked for: only the last one is used. */
let lastRequest = 0

/** Puts suggested lines onto the ticket, all in one go after everything was read: somebody may be typing in the ticket. */
export async function suggestLoad(): Promise<void> {
  const [request, load] = [++lastRequest, page.LOAD]
  const button = $<HTMLButtonElement>('loadSuggest')
  button.disabled = true
  tell('loadMsg', 'Working it out…', 'busy')
  // The first and the last day whose calls count, and how many days that makes.
  const { from, through, days } = daysAhead()
  await waitBriefly(planAhead(page.TERR!.id))
  const [carriedOrders, { data, error }] = await Promise.all([
    carriedDemand(),
    client.rpc('rn_suggest_load', {
      p_territory: page.TERR!.id,
      p_from: from,
      p_days: days,
      p_pct: pctNow().times,
      ...(load?.id && { p_ticket: load.id }),
    }),
  ])
  if (request !== lastRequest) return
  button.disabled = false
  if (page.LOAD !== load || load?.mode !== 'build') return
  if (error) return tell('loadMsg', `Could not suggest: ${error.message}`)
  const result = withSuggested(data as unknown as Suggested[], carriedOrders)
  page.LROWS = result.all
  boxOf('lq').value = ''
  renderLoad()
  tell('loadMsg', outcome(result, carriedOrders, through, hasOtherTickets(load.id)), 'ok')
}
