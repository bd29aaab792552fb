// Reads the period of all territories at once. Each has the same figures as on its own sheet.
import { isLive, rnFetchAll, type ReadResult, type Row } from '../../data/index.ts'
import { client } from '../../page/index.ts'
import { rnInternalRead, rnLoadPeriods, rnPeriodFor, RN_SHEETS_ERROR, totOf } from '../../session/index.ts'
import { grouped } from '../../theme/index.ts'
import { hasChangedSince, weeksAround } from '../period/turned-in.ts'
import { readEverybody, type Everybody } from '../period/read.ts'
import type { Unread } from '../period/reading.ts'
import { joinSlices, sliceFor } from '../period/slices.ts'
import { salesRows } from '../sales/rows.ts'
import { page, type OrgEntry } from '../state.ts'

type Account = Pick<Row<'accounts'>, 'id' | 'name' | 'territory_id'>

/** The stores as last read. They hardly ever change, so they are used again if a reading fails. */
let lastAccounts: Account[] | null = null

/** The stores' names, and which of them are throw-away accounts. */
type Names = Pick<typeof page, 'ACCTS' | 'INTERNAL'>

/**
 * The `internal_kind` of each throw-away account, by the account's id. A store on a turned-in sheet keeps the kind that it had when the sheet was
 * turned in, so that the sheet's sales stay the same. `now`: the accounts' present kinds.
 */
function internalKinds(now: [account: string, kind: string][], { kept }: Everybody): Map<string, string> {
  const onKeptSheets = [...kept.values()].flatMap(({ accounts }) => accounts)
  const onSheets = new Set(onKeptSheets.map(({ id }) => id))
  return new Map([
    ...now.filter(([id]) => !onSheets.has(id)),
    ...onKeptSheets.flatMap(({ id, internal_kind }): typeof now => (internal_kind ? [[id, internal_kind]] : [])),
  ])
}

/** An entry for each territory, and one for the stores without a territory. `slips`: how many OEM slips each store has ever had. */
function entriesOf(
  all: Everybody,
  accounts: Account[],
  sheets: OrgEntry['sheet'][],
  slips: Pick<Row<'rn_account_tallies'>, 'account_id' | 'n'>[],
  names: Names,
): OrgEntry[] {
  const accountsOf = grouped(accounts, ({ territory_id }) => territory_id)
  const entryOf = (terr: OrgEntry['terr']): OrgEntry => {
    // The ids of the territory's stores.
    const own = new Set(accountsOf.get(terr.id)?.map(({ id }) => id))
    // What the territory's stores did in the period and, in `R`, what they bought.
    const d = all.kept.get(terr.id) ?? sliceFor(all, own, terr.id, all.left)
    const R = salesRows(d, names.ACCTS, names.INTERNAL)
    return {
      terr,
      // Stores that have left the territory count, too, as long as its sheet has rows of theirs.
      ids: new Set([...own, ...R.rows.map(({ account_id }) => account_id)]),
      d,
      R,
      sheet: sheets.find(sheet => sheet?.territory_id === terr.id) ?? null,
      doesOem:
        d.done.some(({ kind }) => kind === 'oem') ||
        totOf(
          slips.filter(({ account_id }) => own.has(account_id)),
          'n',
        ) > 0,
    }
  }
  return [...page.TERRS, { id: null, name: 'No territory' }].map(entryOf)
}

/** Reads the check-in of all territories for a week. Answers null if it isn't known which weeks are turned in. */
export async function readOrg(week: string): Promise<Partial<typeof page> | null> {
  if (RN_SHEETS_ERROR) return null
  const distributor_id = page.ME!.distributor_id!
  const PER = rnPeriodFor(week)
  // The week endings whose sheets decide what the period covers.
  const near = weeksAround(PER)
  // `internalAnswer`: the throw-away accounts. `sheetsAnswer`: the sheets of the weeks `near`. `slipCounts`: how many OEM slips each store has ever
  // had. `periodOfAll`: what was sold and paid in the period.
  const [internalAnswer, sheetsAnswer, slipCounts, periodOfAll] = await Promise.all([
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
  if (hasChangedSince(near, sheetsAnswer)) {
    await rnLoadPeriods(client, distributor_id)
    return readOrg(week)
  }
  const { accounts, unread } = periodOfAll
  if (!unread.includes('accounts')) lastAccounts = accounts
  const names: Names = {
    ACCTS: new Map(lastAccounts?.map(({ id, name }) => [id, name])),
    INTERNAL: internalKinds(
      internalAnswer.error
        ? [...page.INTERNAL]
        : internalAnswer.data.map(({ account_id, internal_kind }) => [account_id, internal_kind!]),
      periodOfAll,
    ),
  }
  const answers: [Unread, ReadResult][] = [
    ['internal', internalAnswer],
    ['sheets', sheetsAnswer],
    ['oemEver', slipCounts],
  ]
  const ofWeek = sheetsAnswer.data.filter(({ week_ending }) => week_ending === week)
  const entries = lastAccounts && entriesOf(periodOfAll, lastAccounts, ofWeek, slipCounts.data, names)
  return {
    PER,
    ORGALL: joinSlices(
      periodOfAll,
      (entries ?? []).map(({ d }) => d),
    ),
    ...names,
    // The stores without a territory are listed only if something was sold or paid there.
    ORGDATA:
      entries && entries.filter(({ terr, R, d }) => terr.id || R.rows.length || R.orphanPaid.length || d.pays.length),
    UNREAD: [...answers.flatMap(([what, answer]) => (isLive(answer) ? [] : what)), ...unread],
  }
}
