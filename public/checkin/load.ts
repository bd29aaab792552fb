// Reads the check-in sheet of a week and has it drawn.
import { forIds, isLive, rnFetchAll, type ReadResult } from '../data/index.ts'
import { client, early, newest, scopeWords, tell } from '../page/index.ts'
import {
  filedWithin,
  periodOf,
  rnAddDays,
  RN_SHEETS_ERROR,
  rnLoadPeriods,
  type CheckinPeriod,
} from '../session/index.ts'
import { $, assign, draw, html, rnLoading } from '../theme/index.ts'
import { carriedFrom, takenAlong } from './cover/carried.ts'
import { readOrg } from './org/read.ts'
import { hasChangedSince, weeksAround } from './period/turned-in.ts'
import { readSheet } from './period/read.ts'
import { unreadWords, type Unread } from './period/reading.ts'
import { changed, page, type Sheet } from './state.ts'
import { periodSub } from './words.ts'
import { maySaveNow, runAct, savesDone } from './writing.ts'

/**
 * Reads what doesn't depend on the week: the stores, and the number of the van. To save time, the requests are sent before it is known whether the
 * address names a real territory.
 */
export const readTerritoryFacts = early(async (territory: string) => ({
  accounts: rnFetchAll(() => client.from('accounts').select('id, name, archived_at').eq('territory_id', territory)),
  van: (async () =>
    client.from('rn_territory_settings').select('van_no').eq('territory_id', territory).maybeSingle())(),
}))
/**
 * Reads a week's sheet with its receipts, and the earlier sheets whose expenses it claims. Answers `hasPeriodChanged` if another device has turned in
 * or reopened a sheet: the period then covers other weeks.
 */
async function readSaved(territory: string, week: string, period: CheckinPeriod) {
  const nearWeeks = weeksAround(period)
  // The first day that counts in this period.
  const [first] = filedWithin(period)
  const dayBefore = rnAddDays(first, -1)
  // `sheets`: the territory's sheets from `dayBefore` on, and earlier ones whose expenses count on the sheet of a week that ends on `first` or later.
  // `items`: the receipts on all these sheets.
  const [sheets, items] = await Promise.all([
    client
      .from('rn_week_checkins')
      .select('*')
      .eq('territory_id', territory)
      .or(`week_ending.gte.${dayBefore},claim_week.gte.${first}`),
    rnFetchAll(() =>
      client
        .from('rn_week_checkin_items')
        .select('*, rn_week_checkins!inner(id)')
        .eq('rn_week_checkins.territory_id', territory)
        .or(`week_ending.gte.${dayBefore},claim_week.gte.${first}`, { referencedTable: 'rn_week_checkins' })
        .order('sort'),
    ),
  ])
  const itemsOf = (sheet: Sheet | undefined) => items.data.filter(({ checkin_id }) => checkin_id === sheet?.id)
  const ownSheet = sheets.data?.find(({ week_ending }) => week_ending === week)
  return {
    sheets,
    items,
    // Whether another device has turned in or reopened a sheet.
    hasPeriodChanged: hasChangedSince(nearWeeks, sheets, territory),
    found: {
      SHEET: ownSheet ?? null,
      ITEMS: itemsOf(ownSheet),
      CARRIED: takenAlong(sheets.data ?? [], week, first).map(sheet => carriedFrom(sheet, itemsOf(sheet))),
    },
  }
}

/**
 * Reads a territory's check-in sheet for a week. Answers null if it isn't known which weeks are turned in: every period would then seem open, and
 * reach back to the first week.
 */
async function readTerritory(territory: string, week: string): Promise<Partial<typeof page> | null> {
  if (RN_SHEETS_ERROR) return null
  const PER = periodOf(week, territory)
  const readingSaved = readSaved(territory, week, PER)
  const readingSheet = readSheet(client, PER, territory, week)
  const facts = await readTerritoryFacts(territory)
  const accounts = await facts.accounts
  // If the stores can't be read, those read before are used: they hardly ever change.
  const ACCTS = accounts.error ? page.ACCTS : new Map(accounts.data.map(({ id, name }) => [id, name]))
  // `vanAnswer`: the van's number. `saved`: the expenses and notes saved on the sheet. `DATA`: the sales and payouts on it. `waitingMoney`: money
  // taken on documents that were voided later.
  const [vanAnswer, saved, DATA, waitingMoney] = await Promise.all([
    facts.van,
    readingSaved,
    readingSheet,
    forIds([...ACCTS.keys()], some =>
      rnFetchAll(() => client.from('rn_waiting_money').select('*').in('account_id', some)),
    ),
  ])
  if (saved.hasPeriodChanged) {
    await rnLoadPeriods(client, page.ME?.distributor_id)
    return readTerritory(territory, week)
  }
  // The answers of the database, each with the name under which `UNREAD` lists it if it failed.
  const answers: [Unread, ReadResult][] = [
    ['accounts', accounts],
    ['sheet', saved.sheets],
    ['items', saved.items],
    ['pays', waitingMoney],
  ]
  // A turned-in sheet has the stores' names of that time, and is shown even if all of them have left the territory.
  const storeNames = new Map([...ACCTS, ...DATA.accounts.map(({ id, name }): [string, string] => [id, name])])
  const hasStores = accounts.error ? ACCTS.size > 0 : storeNames.size > 0
  return {
    PER,
    ACCTS: storeNames,
    GONE: new Set(DATA.accounts.flatMap(({ id }) => (ACCTS.has(id) ? [] : id))),
    RETIRED: accounts.error
      ? page.RETIRED
      : new Set(accounts.data.flatMap(({ id, archived_at }) => (archived_at ? id : []))),
    DATA: hasStores ? DATA : null,
    INTERNAL: new Map(DATA.accounts.flatMap(({ id, internal_kind }) => (internal_kind ? [[id, internal_kind]] : []))),
    TSET: vanAnswer.data ?? {},
    WAITING: waitingMoney.data,
    ...saved.found,
    UNREAD: [
      ...new Set([
        ...answers.flatMap(([what, answer]) => (isLive(answer) ? [] : what)),
        ...(hasStores ? DATA.unread : []),
      ]),
    ],
  }
}

/** Reads a week of the territory or, on the page of all territories, of each of them. */
async function read(week: string): Promise<Partial<typeof page> | null> {
  rnLoading(true)
  $('sheet').ariaBusy = 'true'
  // The sheet is locked while another week is being read, because it still shows the old one.
  $('sheet').inert = week !== page.WEEK
  void changed('busy')
  try {
    await savesDone()
    if (RN_SHEETS_ERROR) await rnLoadPeriods(client, page.ME?.distributor_id)
    return await (page.TERR ? readTerritory(page.TERR.id, week) : readOrg(week))
  } finally {
    rnLoading(false)
  }
}

/** Reads a week and draws it; if two were asked for, only the later one. What could not be read is read again once there is signal. */
export const load = newest(read, async (found, week) => {
  if (!found) {
    tell('unread', `Could not read which weeks are turned in: ${RN_SHEETS_ERROR}`)
    return false
  }
  assign(page, found, { WEEK: week })
  $('sheet').ariaBusy = 'false'
  $('sheet').inert = false
  $<HTMLButtonElement>('print').disabled = false
  draw($('sub'), html`${periodSub(page.PER!, week)} · ${page.TERR?.name ?? scopeWords(page)}`)
  tell('unread', unreadWords(page.UNREAD))
  await changed(page.ORG ? 'org' : 'sheet')
  return !page.UNREAD.length
})

/** Runs an act after the person has agreed to it in a dialog. If the sheet is being read again by then, the act waits for that. */
export async function runAgreedAct(work: () => Promise<unknown>): Promise<void> {
  if (!maySaveNow()) await load(page.WEEK)
  await runAct(work)
}
