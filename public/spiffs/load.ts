// Reads the week in the box and has it drawn.
import { forIds, isLive, rnFetchAll } from '../data/index.ts'
import { client, early, newest } from '../page/index.ts'
import { rnAddDays, rnInternalRead, rnMidday, usDate } from '../session/index.ts'
import { $, draw, html, rnLoading } from '../theme/index.ts'
import { newSince } from './people/rows.ts'
import { changed, page, scopeWords } from './state.ts'

/** Asked for before anybody knows whether the address names a territory. */
export const askAccounts = early(async (territory: string) => {
  const [accounts, internal] = await Promise.all([
    rnFetchAll(
      () => client.from('accounts').select('id, name, archived_at').eq('territory_id', territory),
      ['name', 'id'],
    ),
    rnInternalRead(client),
  ])
  return { accounts, internal: new Set(internal.data.map(({ account_id }) => account_id)) }
})
const readEveryAccount = () =>
  rnFetchAll(
    () =>
      client
        .from('accounts')
        .select('id, name, archived_at, territory_id')
        .eq('distributor_id', page.ME!.distributor_id!),
    ['name', 'id'],
  )

/** A week takes all that ends in its seven days: the day that closes it may have been another one. */
const readPayouts = (week: string) =>
  client
    .from('rn_spiff_lines')
    .select(
      `id, account_id, run_id, employee_id, payee_name, payout_type, method, colour, qty, paid, rn_spiff_runs!inner(week_ending),
      rn_account_employees(account_number, employee_id, address, city, state, postal_code, created_at, source, email, phone, dob)`,
    )
    .gt('rn_spiff_runs.week_ending', rnAddDays(week, -7))
    .lte('rn_spiff_runs.week_ending', week)

const readRuns = (week: string) =>
  client
    .from('rn_spiff_runs')
    .select('id, account_id, run_date, updated_at')
    .gt('week_ending', rnAddDays(week, -7))
    .lte('week_ending', week)

/** Only whoever was added lately can be new. */
const readEarlier = (week: string) =>
  client
    .from('rn_spiff_lines')
    .select('id, employee_id, rn_spiff_runs!inner(week_ending), rn_account_employees!inner(created_at)')
    .lte('rn_spiff_runs.week_ending', rnAddDays(week, -7))
    .gte('rn_account_employees.created_at', rnMidday(newSince(week)).toISOString())

const inOrder = ['payee_name', 'id']

async function readTerritory(territory: string, week: string): Promise<Partial<typeof page>> {
  const { accounts, internal } = await askAccounts(territory)
  // Accounts hardly ever change: those of the last time carry on.
  const ACCTS = accounts.error ? page.ACCTS : accounts.data
  const ids = ACCTS.map(({ id }) => id)
  const [lines, runs, earlier] = await Promise.all([
    forIds(ids, some => rnFetchAll(() => readPayouts(week).in('account_id', some), inOrder)),
    forIds(ids, some => rnFetchAll(() => readRuns(week).in('account_id', some), ['run_date', 'id'])),
    forIds(ids, some => rnFetchAll(() => readEarlier(week).in('account_id', some))),
  ])
  const unread = { 'the accounts': accounts, 'the runs': runs, 'earlier payments': earlier }
  return {
    ACCTS,
    INTERNAL: internal,
    LINES: lines.data,
    RUNS: runs.error ? [] : runs.data,
    PAIDBEFORE: new Set(earlier.data.map(({ employee_id }) => employee_id!)),
    FAILED: lines.error?.message ?? (accounts.error && !ids.length ? accounts.error.message : null),
    UNREAD: Object.entries(unread).flatMap(([what, answer]) => (isLive(answer) ? [] : what)),
  }
}

async function readEverybody(week: string): Promise<Partial<typeof page>> {
  const [accounts, lines] = await Promise.all([readEveryAccount(), rnFetchAll(() => readPayouts(week), inOrder)])
  return {
    ACCTS: accounts.error && page.ACCTS.length ? page.ACCTS : accounts.data,
    LINES: lines.data,
    FAILED: lines.error?.message ?? null,
    UNREAD: isLive(accounts) ? [] : ['the accounts'],
  }
}

async function read(week: string): Promise<Partial<typeof page>> {
  rnLoading(true)
  $('payouts').ariaBusy = 'true'
  // What is pressed now would be meant for the other week.
  $('payouts').inert = week !== page.WEEK
  try {
    return await (page.TERR ? readTerritory(page.TERR.id, week) : readEverybody(week))
  } finally {
    rnLoading(false)
  }
}

/** Of two loads the later one draws. What could not be read is read again as soon as something answers. */
export const load = newest(read, async (found, week) => {
  Object.assign(page, found, { WEEK: week })
  if (page.FAILED !== null) Object.assign(page, { LINES: [], RUNS: [] })
  $('payouts').ariaBusy = 'false'
  $('payouts').inert = false
  draw(
    $('sub'),
    html`Week ending <b>${usDate(week)}</b> · ${page.TERR?.name ?? scopeWords()}${
      page.UNREAD.length > 0 && html` · <span class="gold">could not read ${page.UNREAD.join(' and ')}</span>`
    }`,
  )
  await changed('week')
  return page.FAILED === null && !page.UNREAD.length
})
