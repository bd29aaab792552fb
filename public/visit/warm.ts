// Makes an account's reads while there is signal, so that it opens without. One account at a time, and only while the list is on screen. They
// are the sheet's own reads, because a copy is found only by the very request that stored it.
import {
  isLive,
  lots,
  NO_SIGNAL,
  RN_DATA,
  RN_READY_KEY,
  rnLoadSigners,
  rnReads,
  rnSignersKey,
  rnTrueNow,
  rnWaitingMoney,
} from '../data/index.ts'
import { client, readLetterhead } from '../page/index.ts'
import { rnAddDays, rnToday } from '../session/index.ts'
import { $, assign, device, parsed } from '../theme/index.ts'
import { readLines } from './call/lines.ts'
import { freshenCopy, readOpenVisits } from './call/read.ts'
import { readHistory, totalOf } from './history.ts'
import { shelves } from './list/load.ts'
import { readSettings } from './paper/inputs.ts'
import { readPricing } from './pricing.ts'
import { HISTORY_STEP, page } from './state.ts'
import { isShowing } from './views.ts'

const WARM_FRESH_MS = 12 * 3_600_000
const settle = 2500
const between = 400

let WARM_RUN = 0
/** The letterhead, once for the page. */
let WARM_DIST: ReturnType<typeof readLetterhead> | null = null

const pause = (ms: number) => new Promise(done => setTimeout(done, ms))
const isFresh = (at = -Infinity) => Math.abs(rnTrueNow() - at) < WARM_FRESH_MS

/** What an account was made ready for: once another call has ended, its history is another one. Of two on one day either may stand first. */
function stateOf(id: string): string {
  const visits = page.VISITS_BY.get(id) ?? []
  const open = visits.filter(({ status }) => status === 'open')
  const past = visits.filter(visit => visit !== open[0]).slice(0, HISTORY_STEP)
  return [id, totalOf(visits) - open.length, ...past.map(visit => visit.id.slice(0, 8))].join(' ')
}

const warmSeen = () => parsed<Record<string, number>>(device.read(RN_READY_KEY)) ?? {}
function warmMark(state: string): void {
  const fresh = Object.entries(warmSeen()).filter(([, at]) => isFresh(at))
  device.write(RN_READY_KEY, JSON.stringify({ ...Object.fromEntries(fresh), [state]: rnTrueNow() }))
}

function warmSay(): void {
  if (!isSecureContext) {
    return void assign($('warmMsg'), {
      textContent: 'Not ready for no signal: that needs HTTPS',
      title: 'Over plain HTTP browsers keep no copy of the application, so it can’t be opened without signal.',
    })
  }
  const seen = warmSeen()
  const ready = page.ACCTS.filter(({ id }) => isFresh(seen[stateOf(id)])).length
  $('warmMsg').textContent = page.ACCTS.length ? `${ready} of ${page.ACCTS.length} ready for no signal` : ''
}

/** What paper is made from and signed by, should the signal go before there is any. */
export const preparePaper = (account: string) =>
  Promise.all([readSettings(account), rnWaitingMoney(client, account), readDist(), rnLoadSigners(client, account)])

async function readDist() {
  const answer = await (WARM_DIST ??= readLetterhead(page.ME?.distributor_id ?? ''))
  if (answer.error) WARM_DIST = null
  return answer
}

/** Answers false when something found neither signal nor a copy, or somebody has gone on to a call: what is read then is in the way. */
async function prepare(id: string, goesOn: () => boolean): Promise<boolean> {
  const open = await readOpenVisits(id)
  if (!open.status || !goesOn()) return false
  const visit = open.data?.[0]?.id ?? null
  const lines = visit ? await readLines(visit) : null
  if (lines?.error?.message === NO_SIGNAL || !goesOn()) return false
  if (!(await readHistory(id, visit)).isAnswered || !goesOn()) return false
  if (!(await readPricing(id)).isAnswered || !goesOn()) return false
  // Behind a rep who is reading the list nothing is in a hurry.
  if ((await readSettings(id)).error?.message === NO_SIGNAL || !goesOn()) return false
  if ((await rnWaitingMoney(client, id)).error?.message === NO_SIGNAL || !goesOn()) return false
  if ((await readDist()).error === NO_SIGNAL) return false
  await rnLoadSigners(client, id)
  return device.read(rnSignersKey(id)) !== null
}

/** Open calls as this page has read them last. */
const COPIED = new Map<string, string | null>()

/** Whoever goes on with a call without signal needs it as it stands, also where it was counted elsewhere or has only just left the device. */
async function prepareOpen(goesOn: () => boolean): Promise<boolean> {
  const open = page.ACCTS.flatMap(({ id }) => page.VISITS_BY.get(id) ?? []).filter(({ status }) => status === 'open')
  for (const { id, account_id, updated_at } of open) {
    if (COPIED.get(id) === updated_at) continue
    const [, lines] = await freshenCopy(account_id, id)
    if (!isLive(lines) || !goesOn()) return false
    COPIED.set(id, updated_at)
  }
  return true
}

async function soonCalls(): Promise<Set<string>> {
  const soon = new Set<string>()
  for (const some of lots(page.ACCTS.map(({ id }) => id))) {
    const { data } = await client
      .from('rn_planned_calls')
      .select('account_id')
      .in('account_id', some)
      .gte('planned_on', rnToday())
      .lte('planned_on', rnAddDays(rnToday(), 7))
    for (const { account_id } of data ?? []) soon.add(account_id)
  }
  return soon
}

async function walk(run: number): Promise<void> {
  const goesOn = () => run === WARM_RUN && isShowing('pick') && !document.hidden && !RN_DATA.wasOffline
  await Promise.all([pause(settle), shelves])
  if (!goesOn() || !(await prepareOpen(goesOn))) return
  const seen = warmSeen()
  const due = page.ACCTS.filter(({ id }) => !isFresh(seen[stateOf(id)]))
  if (!due.length) return
  const soon = await soonCalls()
  for (const { id } of [...due.filter(one => soon.has(one.id)), ...due.filter(one => !soon.has(one.id))]) {
    // What the page began with is the oldest copy of the day, and without it nothing opens at all.
    if (!(await rnReads.hasRoomAfter(rnTrueNow() - WARM_FRESH_MS)) || !goesOn()) return
    // The list may be read anew meanwhile.
    const state = stateOf(id)
    if (!(await prepare(id, goesOn).catch(() => false))) return
    warmMark(state)
    warmSay()
    await pause(between)
  }
}

export function warmQuietly(): void {
  WARM_RUN += 1
  warmSay()
  void walk(WARM_RUN)
}

/** Before an account is opened. */
export const warmPause = (): void => void (WARM_RUN += 1)
