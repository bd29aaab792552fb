// Does what a dropped card asks for: places a call, moves it, changes its place in the order or takes it off. Where the store's calls repeat, it asks
// whether only this call moves, or the later ones as well.
import { askChoice, client } from '../../page/index.ts'
import { daysFrom, rnAddDays, rnToday } from '../../session/index.ts'
import { capital, everyWeeks, html } from '../../theme/index.ts'
import { changePlan, inTurn } from '../change.ts'
import { routeOf } from '../grid/route.ts'
import { mayPlan, say } from '../message.ts'
import { isAnchored } from '../series/dates.ts'
import { moveSeries, seriesRunsFrom, startSeriesOn } from '../series/move.ts'
import type { Account, Call } from '../series/plan-changes.ts'
import { accountWith, frequencyOf, nameOf, page } from '../state.ts'
import { dated, shortDay } from '../words.ts'
import { reorder, settleAt } from './order.ts'
import { moveOne, takeOff } from './place.ts'

/** What was dragged: a store from the list of stores beside the days, or a planned call. Both are ids. */
export type Source = { account: string } | { call: string }

const callWith = (id: string) => page.CALLS.find(call => call.id === id)
/** The store's call on a day. Skipped ones don't count. */
const callOn = (account: string, day: string) => routeOf(day).find(call => call.account_id === account)

/**
 * The day from which a series runs after a drop on `day`. If that day has passed, it is the next same weekday, so that the series wants no calls in
 * the past.
 */
const seriesStart = (day: string): string => rnAddDays(day, 7 * Math.max(0, Math.ceil(daysFrom(day, rnToday()) / 7)))

const ALREADY_HAPPENED = 'That call already happened — its date is a record now.'

/** Moves a call to another day. If the store's calls repeat, the rep is asked whether the later ones move along. */
async function moveCall(call: Call, dropped: string, position: number): Promise<void> {
  const { id, account_id, planned_on } = call
  const account = accountWith(account_id)
  /** How many weeks apart the store is called; 0 if it has no frequency. */
  const weeks = frequencyOf(account_id)
  /** The day from which the series would run, if it moves along. */
  const start = seriesStart(dropped)
  /** `one`: only this call moves. `following`: the later calls of its series move along. */
  const answer =
    account && call.rule_date && weeks
      ? await askChoice(
          'Move this call',
          html`${account.name} repeats ${everyWeeks(weeks)}. Moving it to ${dated(dropped)}.`,
          [
            { answer: 'one', words: 'This visit only' },
            {
              answer: 'following',
              words: `This and following visits${start === dropped ? '' : `, from ${dated(start)}`}`,
              cls: 'go',
            },
          ],
          'Cancel',
        )
      : 'one'
  if (!answer) return
  const day = answer === 'one' ? dropped : start
  const isMoved =
    answer === 'one'
      ? await changePlan(
          () => moveOne(call, day),
          () => callWith(id)?.planned_on === day,
        )
      : await changePlan(
          () => moveSeries(account_id, day, call),
          () => seriesRunsFrom(account_id, day),
        )
  if (isMoved && (await settleAt(account_id, day, position)))
    say(`${nameOf(account_id)} moved from ${shortDay(planned_on)} to ${dated(day)}.`)
}

/** Runs when the card of a planned call was dropped on a day, which may be its own. */
async function dropCall(call: Call, day: string, position: number): Promise<void> {
  const isHere = call.planned_on === day
  if (call.status === 'done')
    say(isHere ? 'That call already happened — the order it was made in is a record now.' : ALREADY_HAPPENED, 'bad')
  else await (isHere ? reorder(call, position) : moveCall(call, day, position))
}

/**
 * Puts a single call on a day, outside of the store's series. A call that was taken off this day comes back instead, and still counts as its
 * occurrence of the series. If that call was made since the page was read, it is planned again here, and marked as made when the plan is next read.
 */
async function placeOnce(
  { id: account_id, distributor_id, name }: Account,
  day: string,
  position: number,
): Promise<void> {
  /** How many weeks apart the store is called; 0 if it has no frequency. */
  const weeks = frequencyOf(account_id)
  /** The day from which the store's series runs. */
  const anchor = page.SETTINGS.get(account_id)?.call_anchor
  /** The row that the store has for this day, if it has one: that of a call that was taken off. */
  const existing = page.CALLS.find(call => call.account_id === account_id && call.planned_on === day)
  const row = {
    distributor_id,
    territory_id: page.TERR!.id,
    account_id,
    planned_on: day,
    rule_date: existing?.rule_date ?? null,
    pinned: true,
    status: 'planned',
    visit_id: null,
    created_by: page.ME!.id,
  }
  const isPlaced = await changePlan(
    // oxlint-disable-next-line fieldhand/one-way -- plans a call on the day where it was dropped
    () => client.from('rn_planned_calls').upsert(row, { onConflict: 'account_id,planned_on' }).select('id'),
    () => !!callOn(account_id, day),
  )
  if (!isPlaced) return
  if (!(await settleAt(account_id, day, position))) return
  if (existing?.rule_date) return say(`${name} is back on ${dated(day)}.`)
  /** Says from which day the store's series runs, which this call doesn't change. */
  const seriesNote = anchor ? `; its every-${weeks}-week series still runs from ${shortDay(anchor)}` : ''
  if (weeks) say(`${name} added on ${dated(day)} as a one-off${seriesNote}.`)
}

/** Makes the store's repeating calls run from this day. */
async function placeSeries(account: Account, day: string, position: number): Promise<void> {
  const isPlaced = await changePlan(
    () => startSeriesOn(account.id, day),
    () => seriesRunsFrom(account.id, day),
  )
  if (isPlaced && (await settleAt(account.id, day, position)))
    say(`${account.name} now calls ${everyWeeks(frequencyOf(account.id))} from ${dated(day)}.`)
}

/** Plans a store that was dragged from the list of stores to a day. If it has a frequency, asks whether its series is meant, or a single call. */
async function planFromPool(account: Account, day: string, position: number): Promise<void> {
  const { id, name } = account
  if (callOn(id, day)) return say(`${name} is already on ${dated(day)}.`, 'bad')
  /** How many weeks apart the store is called; 0 if it has no frequency. */
  const weeks = frequencyOf(id)
  if (!weeks) return placeOnce(account, day, position)
  /** The store's settings, which say from which day its series runs. */
  const series = page.SETTINGS.get(id)!
  /** What the question says of the series, and how its second answer begins. */
  const [seriesWords, offer] = isAnchored(series)
    ? [`, and its series runs from ${shortDay(series.call_anchor!)}`, 'Move the series here — ']
    : [' and is not on the calendar yet', '']
  const answer = await askChoice(
    'Put this call on the calendar',
    html`${name} calls ${everyWeeks(weeks)}${seriesWords}. Dropping it on ${dated(day)}.`,
    [
      { answer: 'once', words: 'Just this day' },
      { answer: 'series', words: capital(`${offer}${everyWeeks(weeks)} from ${dated(seriesStart(day))}`), cls: 'go' },
    ],
    'Cancel',
  )
  if (answer === 'once') await placeOnce(account, day, position)
  else if (answer) await placeSeries(account, seriesStart(day), position)
}

export const drop = (source: Source, day: string, position: number): Promise<void> =>
  inTurn(async () => {
    say('')
    if (!mayPlan()) return
    if ('account' in source) {
      const account = accountWith(source.account)
      if (account) await planFromPool(account, day, position)
    } else {
      const call = callWith(source.call)
      if (call) await dropCall(call, day, position)
    }
  })

/** Takes a planned call off its day. Its row stays, marked as skipped, so that the series doesn't put the call there again. */
export const skipCall = (id: string): Promise<void> =>
  inTurn(async () => {
    const call = callWith(id)
    if (!call || !mayPlan()) return
    if (call.status === 'done') return say(ALREADY_HAPPENED, 'bad')
    const { account_id, planned_on } = call
    if (
      !(await changePlan(
        () => takeOff(call),
        () => callWith(id)?.status === 'skipped',
      ))
    )
      return
    const rest = frequencyOf(account_id) ? ' — the rest of its schedule is unchanged' : ''
    say(`${nameOf(account_id)} taken off ${shortDay(planned_on)}${rest}.`)
  })
