// Makes stores ready for work without signal. While the Visits list is on screen, this reads one store after another as its sheet would, and the
// device keeps the answers. The requests have to be exactly those of the sheet, because a copy answers only the same request.
import {
  batches,
  isLive,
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
import { readOpenVisits, renewCopy } from './call/read.ts'
import { readHistory, totalOf } from './history.ts'
import { PRICE_MARKS, shelvesCopied } from './list/load.ts'
import { readSettings } from './paper/inputs.ts'
import { readPricing } from './pricing.ts'
import { HISTORY_STEP, page } from './state.ts'
import { isShowing } from './views.ts'

/** How long a store counts as ready for work without signal. */
const WARM_FRESH_MS = 12 * 3_600_000
/** In milliseconds: how long reading ahead waits before it begins, and how long between two stores. */
const startDelay = 2500
const pauseBetween = 400

/** Changes whenever reading ahead for the stores begins anew or has to stop. Reading that began under an older number then ends. */
let WARM_RUN = 0
/** The letterhead, read once for all stores. */
let WARM_DIST: ReturnType<typeof readLetterhead> | null = null

const pause = (ms: number) => new Promise(done => setTimeout(done, ms))
/** Whether a store that was made ready for work without signal at this time still counts as ready. */
const isFresh = (at = -Infinity) => Math.abs(rnTrueNow() - at) < WARM_FRESH_MS

/**
 * Names the past calls that a store's sheet shows, and the state of its prices. When another call has ended, or two calls of one day have changed
 * places, the sheet sends other requests. Then, and when prices have changed, the store is made ready for work without signal once more.
 */
function stateOf(id: string): string {
  const visits = page.VISITS_BY.get(id) ?? []
  const open = visits.filter(({ status }) => status === 'open')
  const past = visits.filter(visit => visit !== open[0]).slice(0, HISTORY_STEP)
  const calls = [totalOf(visits) - open.length, ...past.map(visit => visit.id.slice(0, 8))]
  // Version 1.4.0 has noted no prices. Until they are read, the stores that it has made ready still count.
  return [id, ...calls, PRICE_MARKS[id]].join(' ').trimEnd()
}

/** When each store was last made ready for work without signal, by the store's state (`stateOf`). */
const warmSeen = () => parsed<Record<string, number>>(device.read(RN_READY_KEY)) ?? {}
/** Notes that a store was made ready for work without signal. `state`: the store's state then (`stateOf`). */
function warmMark(state: string): void {
  // An earlier state of the store no longer counts, even if its prices change back: the device has other copies by now.
  const isOfStore = (one: string) => one.split(' ')[0] === state.split(' ')[0]
  const fresh = Object.entries(warmSeen()).filter(([one, at]) => isFresh(at) && !isOfStore(one))
  device.write(RN_READY_KEY, JSON.stringify({ ...Object.fromEntries(fresh), [state]: rnTrueNow() }))
}

/** Says how many stores are ready for work without signal. */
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

/** Reads what is needed to make paper and to have it signed, in case the signal goes. */
export const preparePaper = (account: string) =>
  Promise.all([readSettings(account), rnWaitingMoney(client, account), readDist(), rnLoadSigners(client, account)])

/** Reads the distributor's letterhead, once for all stores. */
async function readDist() {
  const answer = await (WARM_DIST ??= readLetterhead(page.ME?.distributor_id ?? ''))
  if (answer.error) WARM_DIST = null
  return answer
}

/**
 * Reads all that work at one store needs without signal. Answers false when there was no answer, or when the rep has gone on to a call, which further
 * reading would slow down.
 */
async function prepare(id: string, mayGoOn: () => boolean): Promise<boolean> {
  const open = await readOpenVisits(id)
  if (!open.status || !mayGoOn()) return false
  const visit = open.data?.[0]?.id ?? null
  const lines = visit ? await readLines(visit) : null
  if (lines?.error?.message === NO_SIGNAL || !mayGoOn()) return false
  if (!(await readHistory(id, visit)).isAnswered || !mayGoOn()) return false
  if (!(await readPricing(id)).isAnswered || !mayGoOn()) return false
  // The requests go out one after another, because nobody waits for them. All at once, they would hold up those for the rep's own work.
  if ((await readSettings(id)).error?.message === NO_SIGNAL || !mayGoOn()) return false
  if ((await rnWaitingMoney(client, id)).error?.message === NO_SIGNAL || !mayGoOn()) return false
  if ((await readDist()).error === NO_SIGNAL) return false
  await rnLoadSigners(client, id)
  return device.read(rnSignersKey(id)) !== null
}

/** The open calls of which the device has a copy, each with the time of the save that it was made from. */
const COPIED = new Map<string, string | null>()

/**
 * Copies all open calls to the device as they are now, so that the rep can go on with them without signal, even if they were counted elsewhere.
 * Answers false if it has stopped before the last one.
 */
async function prepareOpen(mayGoOn: () => boolean): Promise<boolean> {
  const open = page.ACCTS.flatMap(({ id }) => page.VISITS_BY.get(id) ?? []).filter(({ status }) => status === 'open')
  for (const { id, account_id, updated_at } of open) {
    if (COPIED.get(id) === updated_at) continue
    const [, lines] = await renewCopy(account_id, id)
    if (!isLive(lines) || !mayGoOn()) return false
    COPIED.set(id, updated_at)
  }
  return true
}

/** The ids of the stores on which a call is planned within a week. */
async function storesCalledSoon(): Promise<Set<string>> {
  const soon = new Set<string>()
  for (const some of batches(page.ACCTS.map(({ id }) => id))) {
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

/** Makes one store after another ready for work without signal. Stops when the rep goes elsewhere, or when `WARM_RUN` isn't `run` any more. */
async function prepareAll(run: number): Promise<void> {
  // Whether the rep is still looking at the Visits list, with signal, and `prepareAll` has not begun anew.
  const mayGoOn = () => run === WARM_RUN && isShowing('pick') && !document.hidden && !RN_DATA.wasOffline
  await Promise.all([pause(startDelay), shelvesCopied])
  if (!mayGoOn() || !(await prepareOpen(mayGoOn))) return
  // When each store was last made ready for work without signal, by the store's state (`stateOf`).
  const seen = warmSeen()
  // The stores that aren't ready for work without signal, or were made ready yesterday: new prices may begin today.
  const due = page.ACCTS.filter(({ id }) => {
    const at = seen[stateOf(id)]
    return !isFresh(at) || rnToday(at) < rnToday()
  })
  if (!due.length) return
  const soon = await storesCalledSoon()
  for (const { id } of [...due.filter(one => soon.has(one.id)), ...due.filter(one => !soon.has(one.id))]) {
    // Stops when new copies would push today's off the device. The first to go would be those that this page was opened with, and without them the
    // page doesn't open when the signal is gone.
    if (!(await rnReads.hasRoomAfter(rnTrueNow() - WARM_FRESH_MS)) || !mayGoOn()) return
    // What `stateOf` says is noted before `prepare`: the Visits list may be read again while that runs, and the store may have other calls then.
    const state = stateOf(id)
    if (!(await prepare(id, mayGoOn).catch(() => false))) return
    warmMark(state)
    warmSay()
    await pause(pauseBetween)
  }
}

/** Begins to make the stores ready for work without signal. */
export function warmQuietly(): void {
  WARM_RUN += 1
  warmSay()
  void prepareAll(WARM_RUN)
}

/** Stops reading ahead what stores need for work without signal: to be called before a call is opened. */
export const warmPause = (): void => void (WARM_RUN += 1)
