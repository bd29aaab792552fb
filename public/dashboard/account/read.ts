// Reads the figures of one account, also from times when it was on another territory.
import { RN_BEGUN, rnFetchAll } from '../../data/index.ts'
import { client } from '../../page/index.ts'
import { isInPot, potCollected, rnSnapWeekEnd, rnToday } from '../../session/index.ts'
import { cardsOf } from '../runsheets.ts'
import { readOldCalls } from '../read.ts'
import { loadSlipValues } from '../slips.ts'

/** Reads the account itself and its settings. */
export const readAccount = (id: string) =>
  Promise.all([
    client.from('accounts').select('id, name, territory_id').eq('id', id).maybeSingle(),
    client
      .from('rn_account_settings')
      .select(
        'account_no, price_list_id, terms, call_frequency_weeks, internal_kind, is_delivery, rn_price_lists(name)',
      )
      .eq('account_id', id)
      .maybeSingle(),
  ])

/** Reads all that an account's figures are made from. `year`: the lines of calls are only read from that year on. */
const readAll = (id: string, year: string) =>
  Promise.all([
    rnFetchAll(() =>
      client
        .from('rn_invoice_summary')
        .select(
          `id, account_id, kind, status, document_no, doc_date, week_ending, billed_total, cost_total, invoice_total, incentive_total, signed_at,
          signed_on_paper, delivered_at, voided_at, created_at`,
        )
        .eq('account_id', id),
    ),
    rnFetchAll(() =>
      client.from('rn_invoices').select('id').eq('account_id', id).not('spiff_paid_outside_at', 'is', null),
    ),
    rnFetchAll(() => client.from('rn_visits').select('id, visit_date, week_ending').eq('account_id', id).or(RN_BEGUN)),
    rnFetchAll(() =>
      client
        .from('rn_visit_lines')
        .select('id, part_no, counted, ordered, delivered, rn_visits!inner(visit_date, week_ending)')
        .eq('rn_visits.account_id', id)
        .or(RN_BEGUN, { referencedTable: 'rn_visits' })
        .gte('rn_visits.visit_date', `${year}-01-01`),
    ),
    client.from('rn_spiff_pot').select('paid_spiff, paid_oem').eq('account_id', id).maybeSingle(),
    rnFetchAll(() =>
      client
        .from('rn_account_equipment')
        .select('id, part_no, description, serial_no, placed_on, cost, removed_on, ownership')
        .eq('account_id', id),
    ),
    client
      .from('rn_planned_calls')
      .select('planned_on')
      .eq('account_id', id)
      .eq('status', 'planned')
      .gte('planned_on', rnToday())
      .order('planned_on')
      .limit(1)
      .maybeSingle(),
    rnFetchAll(() =>
      client.from('rn_special_orders').select('id').eq('account_id', id).in('status', ['requested', 'approved']),
    ),
    rnFetchAll(
      () =>
        client
          .from('rn_history_visit_months')
          .select('territory_code, dealer_name, year, month, visits, cost')
          .eq('account_id', id),
      ['year', 'month', 'territory_code', 'dealer_name'],
    ),
    rnFetchAll(() =>
      client.from('rn_account_products').select('id, part_no, rn_products(description)').eq('account_id', id),
    ),
    rnFetchAll(
      () =>
        client.from('rn_account_pricing').select('part_no, total_service, revenue_per_container').eq('account_id', id),
      'part_no',
    ),
    client.rpc('rn_shelf_names', { p_account: id, p_year: Number(year) }, { get: true }),
  ])

/** The row with the week in which it counts now: weeks may have ended on another day when it was filed. */
const inWeek = <Found extends { week_ending: string | null }>(row: Found): Found => ({
  ...row,
  week_ending: row.week_ending && rnSnapWeekEnd(row.week_ending),
})

/** Reads all figures of an account. If some could not be read, it answers the error and no figures: half of them would look like all of them. */
export async function readFigures(id: string, weeks: string[]) {
  const year = rnToday().slice(0, 4)
  const [answers, oldCalls] = await Promise.all([
    readAll(id, year),
    weeks.length ? readOldCalls(client, weeks, { account_id: id }) : null,
  ])
  const error = answers.find(answer => answer.error)?.error
  if (error) return error.message
  /**
   * The answers, in the order of `readAll`. `paidOutside`: documents whose incentives were paid out before this system was used. `paid`: what was
   * paid out to the store's people. `next`: the next planned call. `orders`: special orders that have not arrived yet. `months`: what the account
   * bought by the old runsheets. `prices`: what the store charges for services with its parts. `names`: how the shelf spells the part numbers of
   * calls.
   */
  const [docs, paidOutside, visits, lines, paid, machines, next, orders, months, shelf, prices, names] = answers
  /** A part's number as the shelf spells it. Calls may spell it differently. */
  const shelfPart = (written: string) => (names.data as Record<string, string>)[written] ?? written
  const paidOutsideIds = new Set(paidOutside.data.map(doc => doc.id))
  return {
    /** The present calendar year. */
    year,
    /** All documents and calls of the account, from all years. */
    docs: docs.data.map(inWeek),
    visits: visits.data.map(inWeek),
    /** This year's lines of calls, each with its part as the shelf spells it. */
    lines: lines.data.map(line => ({ ...line, part_no: shelfPart(line.part_no) })),
    /** The store's incentives: what was billed for them, and what was paid out to its people. */
    pot: {
      collected: potCollected(
        docs.data
          .filter(isInPot)
          .map(doc => ({ kind: doc.kind, inc: Number(doc.incentive_total), outside: paidOutsideIds.has(doc.id) })),
      ),
      // What was paid out to the people of the store. If they were never paid, there is no row.
      paid: { spiff: Number(paid.data?.paid_spiff ?? 0), oem: Number(paid.data?.paid_oem ?? 0) },
    },
    /** The machines that are on loan at the store now. */
    machines: machines.data.filter(({ removed_on, ownership }) => !removed_on && ownership !== 'owned'),
    /** The day of the next planned call. */
    next: next.data?.planned_on ?? null,
    /** How many special orders have not arrived yet. */
    orders: orders.data.length,
    /** What the account bought by the old runsheets, a row for each month. */
    months: months.data,
    /** What each part on the shelf is called, by part number. */
    descriptions: new Map(shelf.data.map(line => [shelfPart(line.part_no), line.rn_products?.description ?? ''])),
    /** By part number: what the store charges for one service, and for all services that a container is enough for. */
    prices: new Map(
      prices.data.map(({ part_no, total_service, revenue_per_container }) => [
        shelfPart(part_no),
        { service: Number(total_service), container: Number(revenue_per_container) },
      ]),
    ),
    /** Why some OEM slips have no value yet; null when all have one. */
    slipError: await loadSlipValues(docs.data),
    /** The account's calls on the old runsheets in the chosen weeks, and why they could not be read. */
    cards: oldCalls && !oldCalls.error ? cardsOf(oldCalls.data, weeks) : [],
    cardError: oldCalls?.error?.message ?? null,
  }
}

/** All figures of one account, as the account's page shows them. */
export type Figures = Exclude<Awaited<ReturnType<typeof readFigures>>, string>
