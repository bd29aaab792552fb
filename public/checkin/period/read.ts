// Reads a period: one territory's by its accounts, or everybody's at once.
import { forIds, isLive, rnFetchAll, type Client, type ReadError, type Reading, type Row } from '../../data/index.ts'
import {
  filedWithin,
  inWeeks,
  readAhead,
  readPrices,
  readSheetPayouts,
  rnAddDays,
  rnCompleted,
  type Basis,
  type CheckinPeriod,
  type Prices,
} from '../../session/index.ts'
import type { Doc, DocLine, Payment, PeriodReading, Unread } from './reading.ts'
import { sliceFor, type Left } from './slices.ts'

interface Answer<Found> extends Reading {
  data: Found[]
}

interface Query extends PromiseLike<{ data: unknown[] | null; error: ReadError | null; statusText: string }> {
  in(column: string, ids: string[]): unknown
}

const documents = `id, account_id, visit_id, kind, status, doc_date, week_ending, document_no, created_at, signed_at, signed_on_paper, delivered_at,
  voided_at`
const calls = 'id, account_id, account_name, visit_date, week_ending, status, created_at, outcome, outcome_reason'

const idsOf = (rows: { id: string }[]): string[] => rows.map(({ id }) => id)

const ofAccounts = <Asked extends Query>(ids: string[], ask: () => Asked) =>
  forIds(ids, some => rnFetchAll(() => ask().in('account_id', some) as Asked))

/** What was lent before a period's first day stands on the sheet that was turned in then. */
const sinceOf = ({ end, weeks, start, startKnown }: CheckinPeriod): string =>
  startKnown ? start : rnAddDays(end, 1 - 7 * weeks)

type Paid = Row<'rn_payments'> & Pick<Row<'rn_sheet_payments'>, 'document_no' | 'is_gone'>

type Everybody = Omit<PeriodReading, 'pays' | 'lost' | 'done' | 'unread' | keyof Prices> & {
  pays: Paid[]
  accounts: Pick<Row<'accounts'>, 'id' | 'name' | 'territory_id'>[]
  left: Left[]
  lists: Basis[0]['data']
}

const nothing: Everybody = {
  allInv: [],
  lines: [],
  spiff: [],
  pays: [],
  earlier: [],
  visits: [],
  agree: [],
  machines: [],
  accounts: [],
  left: [],
  lists: [],
}

const told = <Found>(data: Found[]) => ({ data, error: null, statusText: '' })

/** The same of all that the login may see, but for the lost sales, and its accounts; or of those that have left a territory. */
export async function readEverybody(
  client: Client,
  period: CheckinPeriod,
  p_territory?: string,
): Promise<PeriodReading & Pick<Everybody, 'accounts' | 'left'>> {
  const [p_from, p_to] = filedWithin(period)
  const asked = { p_from, p_to, p_since: sinceOf(period), p_end: period.end }
  const { data, error } = await (p_territory
    ? client.rpc('rn_checkin_left', { p_territory, ...asked }, { get: true })
    : client.rpc('rn_checkin_period', asked, { get: true }))
  const found = error ? nothing : (data as unknown as Everybody)
  const [allInv, visits] = [inWeeks(period, found.allInv), inWeeks(period, found.visits)]
  const spiff = inWeeks(period, found.spiff)
  const done = allInv.filter(rnCompleted)
  const isDone = new Set(idsOf(done))
  const lines = inWeeks(period, found.lines).filter(({ invoice_id }) => isDone.has(invoice_id))
  const slips = done.filter(({ kind }) => kind === 'oem')
  const {
    isWhole,
    error: _,
    ...prices
  } = await readPrices(client, slips, Promise.resolve(told(lines)), undefined, told(found.lists))
  const unread: Unread[] = error ? ['accounts', 'allInv', 'spiff', 'pays', 'visits', 'agree'] : []
  if (!isWhole) unread.push('oemPrice')
  const pays = withNumbers(inWeeks(period, found.pays), allInv)
  return { ...found, allInv, done, lines, spiff, pays, visits, lost: [], ...prices, unread }
}

/**
 * Documents, payouts, payments and calls belong to a period by their week ending, and to a territory by the accounts that it has now: what
 * these did elsewhere before has come along, unless it was turned in there. What stands on documents, calls and agreements is asked for beside
 * them.
 */
export async function readPeriod(
  client: Client,
  period: CheckinPeriod,
  ids: string[],
  basis?: Basis,
): Promise<PeriodReading> {
  const unread: Unread[] = []
  /**
   * What came in part, or from the device's copy, may be drawn, but is not the whole. Groups of ids are read side by side; their rows stand in
   * one order again, because the last payment of a document decides, and the first document of a call. A row that is written between two
   * pages moves another one onto both.
   */
  function take<Found extends { id: string; week_ending?: string | null }>(
    what: Unread,
    answer: Answer<Found>,
  ): Found[] {
    if (!isLive(answer) && !unread.includes(what)) unread.push(what)
    return [...new Map(answer.data.map(row => [`${row.id} ${row.week_ending}`, row])).values()].sort((a, b) =>
      a.id < b.id ? -1 : 1,
    )
  }

  const since = sinceOf(period)
  const [first, last] = filedWithin(period)
  const ahead = basis && { basis, since, prices: readAhead(client, basis, since) }
  const ofStores = <Asked extends Query>(parent: string, ask: () => Asked) =>
    forIds(ids, some => rnFetchAll(() => ask().in(`${parent}.account_id`, some) as Asked))
  const linesBeside = ofAccounts(ids, () =>
    client
      .from('rn_sheet_lines')
      .select(
        'id, invoice_id, week_ending, part_no, description, product_id, qty, net_amount, incentive_amount, amount',
      )
      .gte('week_ending', first)
      .lte('week_ending', last),
  ) as Promise<Answer<DocLine>>
  const machinesBeside = ofStores('rn_equipment_agreements', () =>
    client
      .from('rn_account_equipment')
      .select('id, agreement_id, description, part_no, cost, rn_equipment_agreements!inner(id)')
      .gte('rn_equipment_agreements.sheet_date', since)
      .lte('rn_equipment_agreements.sheet_date', period.end),
  )
  const lostBeside = ofStores('rn_visits', () =>
    client
      .from('rn_visit_lines')
      .select('id, visit_id, part_no, lost_qty, lost_unit_value, rn_visits!inner(id)')
      .gte('rn_visits.week_ending', first)
      .lte('rn_visits.week_ending', last)
      .not('lost_qty', 'is', null)
      .is('lost_week', null),
  )

  const read = await Promise.all([
    ofAccounts(ids, () =>
      client.from('rn_sheet_documents').select(documents).gte('week_ending', first).lte('week_ending', last),
    ),
    readSheetPayouts(client, period, ids),
    ofAccounts(ids, () =>
      client.from('rn_sheet_payments').select('*').gte('week_ending', first).lte('week_ending', last),
    ) as Promise<Answer<Paid>>,
    ofAccounts(ids, () => client.from('rn_visits').select(calls).gte('week_ending', first).lte('week_ending', last)),
    ofAccounts(ids, () =>
      client
        .from('rn_equipment_agreements')
        .select('id, account_id, account_name, agreement_date, sheet_date, status, signed_at')
        .gte('sheet_date', since)
        .lte('sheet_date', period.end),
    ),
    // Written down after the sheet of their call's week was turned in.
    ofAccounts(ids, () =>
      client
        .from('rn_visit_lines')
        .select('id, visit_id, part_no, lost_qty, lost_unit_value, lost_week')
        .gte('lost_week', first)
        .lte('lost_week', last),
    ),
    ofAccounts(ids, () =>
      client
        .from('rn_sheet_prepaid')
        .select('*')
        .gte('sheet_week', first)
        .lte('sheet_week', last)
        .lt('week_ending', first),
    ) as Promise<Answer<Payment>>,
  ])
  // The columns of a view pass for optional.
  const allInv = inWeeks(period, take('allInv', read[0] as Answer<Doc>))
  const spiff = take('spiff', read[1])
  const pays = withNumbers(inWeeks(period, take('pays', read[2])), allInv)
  const visits = inWeeks(period, take('visits', read[3]))
  const agree = take('agree', read[4])
  const lostLate = inWeeks(
    period,
    take('lost', read[5]).map(line => ({ ...line, week_ending: line.lost_week })),
  )
  const earlier = take('pays', read[6])
  const done = allInv.filter(rnCompleted)

  const second = await Promise.all([
    linesBeside,
    machinesBeside,
    lostBeside,
    readPrices(
      client,
      done.filter(({ kind }) => kind === 'oem'),
      linesBeside,
      ahead,
    ),
  ])
  const isDone = new Set(idsOf(done))
  const lines = inWeeks(period, take('lines', second[0])).filter(({ invoice_id }) => isDone.has(invoice_id))
  const machines = take('machines', second[1])
  const called = new Set(idsOf(visits))
  const lost = [...take('lost', second[2]).filter(({ visit_id }) => called.has(visit_id)), ...lostLate]
  const { isWhole, error: _, ...prices } = second[3]
  if (!isWhole) unread.push('oemPrice')
  return { allInv, done, lines, spiff, pays, earlier, visits, lost, agree, machines, ...prices, unread }
}

/** A territory's sheet: with what accounts that have left it did until then, and without what others had turned in before they came. */
export async function readSheet(
  client: Client,
  period: CheckinPeriod,
  territory: string,
  ids: string[],
  basis?: Basis,
): Promise<PeriodReading & Pick<Everybody, 'accounts'>> {
  const [all, { accounts, left, ...before }] = await Promise.all([
    readPeriod(client, period, ids, basis),
    readEverybody(client, period, territory),
  ])
  const [own, gone] = [sliceFor(all, new Set(ids), territory, left), sliceFor(before, new Set(), territory, left)]
  const elsewhere = new Set(idsOf(all.visits.filter(call => !own.visits.includes(call))))
  return {
    accounts,
    allInv: [...own.allInv, ...gone.allInv],
    done: [...own.done, ...gone.done],
    lines: [...own.lines, ...gone.lines],
    spiff: [...own.spiff, ...gone.spiff],
    pays: [...own.pays, ...gone.pays],
    earlier: [...own.earlier, ...gone.earlier],
    visits: [...own.visits, ...gone.visits],
    lost: own.lost.filter(({ visit_id }) => !elsewhere.has(visit_id)),
    agree: [...own.agree, ...gone.agree],
    machines: [...own.machines, ...gone.machines],
    oemList: new Map([...own.oemList, ...gone.oemList]),
    oemPrice: new Map([...own.oemPrice, ...gone.oemPrice]),
    oemHidden: new Set([...own.oemHidden, ...gone.oemHidden]),
    unread: [...new Set([...own.unread, ...gone.unread])],
  }
}

/** A check may settle a document of an earlier period. */
function withNumbers(paid: Paid[], ofPeriod: Doc[]): Payment[] {
  const here = new Set(idsOf(ofPeriod))
  return paid.map(({ document_no, is_gone, ...payment }): Payment => {
    if (is_gone) return { ...payment, docGone: true }
    return !payment.invoice_id || here.has(payment.invoice_id) ? payment : { ...payment, docNo: document_no }
  })
}
