// Reads the payouts of the week in the date box, and has them drawn.
import { isLive, rnFetchAll } from '../data/index.ts'
import { client, early, newest, scopeWords } from '../page/index.ts'
import { RN_SHEETS_ERROR, rnInternalRead, rnLastWeekEnd, rnLoadPeriods, rnToday, usDate } from '../session/index.ts'
import { $, assign, draw, html, rnLoading } from '../theme/index.ts'
import { readCash, readCopies, readEarlier, readEveryPayout, readPayouts, readRuns } from './read.ts'
import { changed, page } from './state.ts'

/** The territory's stores. To save time they are asked for before it is known whether the address names a real territory. */
export const askAccounts = early(async (territory: string) => {
  // `internal`: the accounts that territories keep for themselves, such as the throw-away account.
  const [accounts, internal] = await Promise.all([
    rnFetchAll(
      () => client.from('accounts').select('id, name, archived_at').eq('territory_id', territory),
      ['name', 'id'],
    ),
    rnInternalRead(client),
  ])
  return { accounts, internal }
})

/**
 * What a message calls the check-in sheets, if they could not be read. `rnLoadPeriods` doesn't answer whether it has read them, but notes it in
 * `RN_SHEETS_ERROR`.
 */
const unreadSheets = () => (RN_SHEETS_ERROR ? ['which weeks are turned in'] : [])

/** All that the page shows of one territory's week. */
async function readTerritory(territory: string, week: string): Promise<Partial<typeof page>> {
  const { accounts, internal: internalAnswer } = await askAccounts(territory)
  // If the stores can't be read, those read before are used: they hardly ever change.
  const ACCTS = accounts.error ? page.ACCTS : accounts.data
  const accountIds = ACCTS.map(({ id }) => id)
  // `lines`: the payouts. `copiesForBank`: who has copied the list for the bank. `cash`: what reps claim back. `runs`: what each store has entered.
  // `earlierPayments`: those to people who are new on a store's People card.
  const [lines, copiesForBank, cash, runs, earlierPayments] = await Promise.all([
    readPayouts(client, week, accountIds),
    readCopies(client, week, territory),
    readCash(client, week, territory),
    readRuns(client, week, accountIds),
    readEarlier(client, week, accountIds),
    rnLoadPeriods(client, page.ME?.distributor_id),
  ])
  // The answers, by what a message calls them if they could not be read.
  const answers = {
    'the payouts': lines,
    'what the bank has had': copiesForBank,
    'the cash to claim': cash,
    'the accounts': accounts,
    'the throw-away accounts': internalAnswer,
    'the runs': runs,
    'earlier payments': earlierPayments,
  }
  return {
    ACCTS,
    INTERNAL: internalAnswer.error ? page.INTERNAL : new Set(internalAnswer.data.map(({ account_id }) => account_id)),
    LINES: lines.data,
    COPIES: copiesForBank.data,
    CASH: cash.data,
    RUNS: runs.error ? [] : runs.data,
    PAIDBEFORE: new Set(earlierPayments.data.map(({ employee_id }) => employee_id!)),
    FAILED: lines.error?.message ?? (accounts.error && !accountIds.length ? accounts.error.message : null),
    UNREAD: [...Object.entries(answers).flatMap(([what, answer]) => (isLive(answer) ? [] : what)), ...unreadSheets()],
  }
}

/** All that the page shows of a week while it shows all territories. */
async function readEverybody(week: string): Promise<Partial<typeof page>> {
  // `answer`: the payouts. `copiesForBank`: who has copied the lists for the bank. `cash`: what reps claim back with this week's check-in.
  const [answer, copiesForBank, cash] = await Promise.all([
    readEveryPayout(client, week),
    readCopies(client, week),
    readCash(client, week),
    rnLoadPeriods(client, page.ME?.distributor_id),
  ])
  const { accounts, lines } = answer.data
  return {
    ACCTS: answer.error ? page.ACCTS : accounts,
    LINES: lines,
    COPIES: copiesForBank.data,
    CASH: cash.data,
    FAILED: answer.error?.message ?? null,
    UNREAD: [
      ...(isLive(answer) ? [] : ['the payouts']),
      ...(isLive(copiesForBank) ? [] : ['what the bank has had']),
      ...(isLive(cash) ? [] : ['the cash to claim']),
      ...unreadSheets(),
    ],
  }
}

const readWeek = (week: string) => (page.TERR ? readTerritory(page.TERR.id, week) : readEverybody(week))

/** The notes about whole lists that somebody else has copied for the bank. */
const copiedByOthers = (copies: typeof page.COPIES) => copies.filter(({ name, is_own }) => name === null && !is_own)

/** Whether the payouts are still as shown, and nobody else has copied them since. Null if they can't be read again. */
export async function isCurrent(): Promise<boolean | null> {
  const { FAILED, UNREAD, LINES, ACCTS, COPIES } = await readWeek(page.WEEK)
  if (FAILED !== null || UNREAD!.length) return null
  const shown = [page.LINES, page.ACCTS, copiedByOthers(page.COPIES)]
  return JSON.stringify([LINES, ACCTS, copiedByOthers(COPIES!)]) === JSON.stringify(shown)
}

/** The week that was asked for last. As long as it is being read, the page still shows another one (`page.WEEK`). */
export let askedWeek = ''

/** Reads a week. Meanwhile the page shows that it is busy. */
async function read(week: string): Promise<Partial<typeof page>> {
  askedWeek = week
  rnLoading(true)
  $('payouts').ariaBusy = 'true'
  // The payouts are locked while another week is being read, because they are still those of the old one.
  $('payouts').inert = week !== page.WEEK
  try {
    return await readWeek(week)
  } finally {
    rnLoading(false)
  }
}

/**
 * Names last week's end while `week` still runs: the page opens on the present week, also for whoever wants to pay last week's people. On a week's last
 * day, that very week is turned in.
 */
const unfinishedWords = (week: string): string =>
  week > rnToday() ? `Not over yet — last week ended on ${usDate(rnLastWeekEnd())}.` : ''

/** Reads a week and draws it; if two were asked for, only the later one. What could not be read is read again once there is signal. */
export const load = newest(read, async (found, week) => {
  assign(page, found, { WEEK: week })
  page.NAMES = new Map(page.ACCTS.map(({ id, name }) => [id, name]))
  if (page.FAILED !== null) assign(page, { LINES: [], RUNS: [] })
  $('payouts').ariaBusy = 'false'
  $('payouts').inert = false
  const unfinished = unfinishedWords(week)
  draw(
    $('sub'),
    html`Week ending <b>${usDate(week)}</b> · ${page.TERR?.name ?? scopeWords(page)}${
      page.FAILED === null &&
      page.UNREAD.length > 0 &&
      html` · <span class="gold">could not read ${new Intl.ListFormat('en').format(page.UNREAD)}</span>`
    }${unfinished && html` · <span class="gold">${unfinished}</span>`}`,
  )
  await changed('week')
  return page.FAILED === null && !page.UNREAD.length
})
