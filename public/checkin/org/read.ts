// Everybody's period in one reading, which is then cut by territory: a territory's figures are those of its own sheet.
import { isLive, rnFetchAll, type Reading, type Row } from '../../data/index.ts'
import { client } from '../../page/index.ts'
import { rnInternalRead, rnLoadPeriods, rnPeriodFor, RN_SHEETS_ERROR, totOf } from '../../session/index.ts'
import { grouped } from '../../theme/index.ts'
import { closesOf, hasMoved } from '../period/closes.ts'
import { readEverybody } from '../period/read.ts'
import type { PeriodReading, Unread } from '../period/reading.ts'
import { sliceFor, type Left } from '../period/slices.ts'
import { salesRows } from '../sales/rows.ts'
import { page, type OrgEntry } from '../state.ts'

type Account = Pick<Row<'accounts'>, 'id' | 'name' | 'territory_id'>

/** Accounts hardly ever change: those of the last time carry on where they could not be read. */
let known: Account[] | null = null

type Names = Pick<typeof page, 'ACCTS' | 'INTERNAL'>

/** An entry a territory, and one more for accounts without a territory that were sold something. */
function entriesOf(
  all: PeriodReading & { left: Left[] },
  accounts: Account[],
  sheets: OrgEntry['sheet'][],
  slips: Pick<Row<'rn_account_tallies'>, 'account_id' | 'n'>[],
  names: Names,
): OrgEntry[] {
  const accountsOf = grouped(accounts, ({ territory_id }) => territory_id)
  const entryOf = (terr: OrgEntry['terr']): OrgEntry => {
    const ids = new Set(accountsOf.get(terr.id)?.map(({ id }) => id))
    const d = sliceFor(all, ids, terr.id, all.left)
    return {
      terr,
      ids,
      d,
      R: salesRows(d, names.ACCTS, names.INTERNAL),
      sheet: sheets.find(sheet => sheet?.territory_id === terr.id) ?? null,
      doesOem:
        totOf(
          slips.filter(({ account_id }) => ids.has(account_id)),
          'n',
        ) > 0,
    }
  }
  const nowhere = entryOf({ id: null, name: 'No territory' })
  return [...page.TERRS.map(entryOf), ...(nowhere.R.rows.length || nowhere.R.orphanPaid.length ? [nowhere] : [])]
}

/** Answers null where the closes can't be told. */
export async function readOrg(week: string): Promise<Partial<typeof page> | null> {
  if (RN_SHEETS_ERROR) return null
  const distributor_id = page.ME!.distributor_id!
  const PER = rnPeriodFor(week)
  const near = closesOf(PER)
  const [internal, sheets, slips, { accounts, ...ORGALL }] = await Promise.all([
    rnInternalRead(client),
    rnFetchAll(() =>
      client
        .from('rn_week_checkins')
        .select('id, territory_id, week_ending, submitted_at')
        .eq('distributor_id', distributor_id)
        .in('week_ending', near),
    ),
    rnFetchAll(() => client.from('rn_account_tallies').select('id, account_id, n').eq('kind', 'oem')),
    readEverybody(client, PER),
  ])
  if (hasMoved(near, sheets)) {
    await rnLoadPeriods(client, distributor_id)
    return readOrg(week)
  }
  if (!ORGALL.unread.includes('accounts')) known = accounts
  const names: Names = {
    ACCTS: new Map(known?.map(({ id, name }) => [id, name])),
    INTERNAL: internal.error
      ? page.INTERNAL
      : new Map(internal.data.map(({ account_id, internal_kind }) => [account_id, internal_kind!])),
  }
  const answers: [Unread, Reading][] = [
    ['internal', internal],
    ['sheets', sheets],
    ['oemEver', slips],
  ]
  const ofWeek = sheets.data.filter(({ week_ending }) => week_ending === week)
  return {
    PER,
    ORGALL,
    ...names,
    ORGDATA: known && entriesOf(ORGALL, known, ofWeek, slips.data, names),
    UNREAD: [...answers.flatMap(([what, answer]) => (isLive(answer) ? [] : what)), ...ORGALL.unread],
  }
}
