// Moves the calls of the picked days, and undoes such a move.
import { NO_SIGNAL } from '../../data/index.ts'
import { $, counted, grouped, html } from '../../theme/index.ts'
import { inTurn, withLoadingBar, type Answer } from '../change.ts'
import { moveOne, putBack } from '../drag/place.ts'
import { loadAll } from '../load.ts'
import { reasonOf, say } from '../message.ts'
import { callsOf, moveSeries, seriesRunsFrom } from '../series/move.ts'
import { countsAsCall } from '../series/plan-changes.ts'
import { frequencyOf, nameOf, page } from '../state.ts'
import { shortDay } from '../words.ts'
import { shiftMode } from './mode.ts'
import type { Move, Shift } from './plan.ts'

/** The moves that the "undo" link takes back, while it is on the screen. */
let UNDO: Move[] = []

/**
 * True when the call was moved, otherwise the reason why not: '' when the call is no longer on the plan. Null when no answer came: the plan then
 * shows whether the call was moved.
 */
type Outcome = true | string | null

/**
 * Why a call was not moved, if its update has found no row. That may be wrong: a browser may send a move twice by itself, and the second one finds
 * the call moved already. So `moveAndReload` looks at the plan.
 */
const CHANGED_WORDS = 'has changed in the meantime'

function outcomeOf({ data, error, status }: Answer): Outcome {
  if (error) return status ? reasonOf(error) : null
  return !!data?.length || CHANGED_WORDS
}

/**
 * Runs the moves one after the other, because one may need the day that another leaves. After two without an answer there is no signal, and the rest
 * is not tried.
 */
async function moveEach(moves: Move[], act: (move: Move) => Promise<Outcome>): Promise<Outcome[]> {
  const outcomes: Outcome[] = []
  for (const move of moves)
    outcomes.push(outcomes.length > 1 && outcomes.slice(-2).every(outcome => outcome === null) ? null : await act(move))
  return outcomes
}

const isCalledOn = (account: string, day: string) =>
  page.CALLS.some(call => call.account_id === account && call.planned_on === day && countsAsCall(call))

/** Runs `act` for each move and reads the plan again. Where an answer is missing or in doubt, `isOnPlan` looks for the move on the plan. */
async function moveAndReload(
  moves: Move[],
  act: (move: Move) => Promise<Outcome>,
  isOnPlan: (move: Move) => boolean | string,
): Promise<(true | string)[]> {
  const outcomes = await moveEach(moves, act)
  await shiftMode(false)
  await loadAll()
  return outcomes.map((outcome, i) =>
    outcome === null || outcome === CHANGED_WORDS
      ? (!page.UNREAD && isOnPlan(moves[i]!)) || outcome || NO_SIGNAL
      : outcome,
  )
}

const callExists = ({ call }: Move) => page.CALLS.some(({ id }) => id === call)

async function moveAlone({ call: id, from, to }: Move): Promise<Outcome> {
  return outcomeOf(await moveOne({ id, planned_on: from }, to))
}

/**
 * Moves a store's series: the earliest of its picked calls goes to its new day, and the later calls of the series follow it. Picked calls that were
 * placed by hand earlier each go to the day that `planShift` has found for them.
 */
async function moveWithSeries(moves: Move[]): Promise<Outcome> {
  /** The move of the earliest picked call; `first` is the id of that call. */
  const { account, call: first, to } = moves.at(-1)!
  /** The moves of calls that had been placed by hand before, by the call's id. */
  const byHand = new Map(moves.filter(({ was_pinned }) => was_pinned).map(move => [move.call, move]))
  /** The store's calls, with those that were placed by hand already on their new days. */
  const own = callsOf(account).map(call => {
    const move = call.id === first ? undefined : byHand.get(call.id)
    return move ? { ...call, planned_on: move.to } : call
  })
  const call = own.find(({ id }) => id === first)
  return call ? outcomeOf(await moveSeries(account, to, call, own)) : CHANGED_WORDS
}

/**
 * Moves the calls of the picked days. `follow`: if they move to later days, each store's series moves along, and runs from the new day of its
 * earliest picked call.
 */
export const applyShift = ({ moves, dir }: Shift, follow: boolean): Promise<void> =>
  inTurn(async () => {
    /** Whether the series of the stores move along. */
    const isRephased = follow && dir > 0 && moves.some(({ account }) => frequencyOf(account))
    const isFollowed = ({ account }: Move) => isRephased && frequencyOf(account) > 0
    // The moves of each store. When calls move to later days, the last move in the list is that of the earliest call, and the store's series runs
    // from its new day.
    const ofStore = grouped(moves, ({ account }) => account)
    /** What came of moving each store's series, by the store's id. */
    const seriesOutcomes = new Map<string, Outcome>()
    const outcomes = await withLoadingBar(() =>
      moveAndReload(
        moves,
        async move => {
          const { account } = move
          if (!callExists(move)) return ''
          if (!isFollowed(move)) return moveAlone(move)
          if (!seriesOutcomes.has(account)) seriesOutcomes.set(account, await moveWithSeries(ofStore.get(account)!))
          return seriesOutcomes.get(account)!
        },
        move =>
          isFollowed(move)
            ? seriesRunsFrom(move.account, ofStore.get(move.account)!.at(-1)!.to)
            : isCalledOn(move.account, move.to),
      ),
    )

    const moved = moves.filter((_, i) => outcomes[i] === true)
    const failedCount = moves.length - moved.length
    const reasons = moves.flatMap(({ account, to }, i) => {
      const why = outcomes[i]
      return why && why !== true ? `${nameOf(account)} → ${shortDay(to)}: ${why}` : []
    })
    UNDO = isRephased ? [] : moved
    const parts = [
      `${counted(moved.length, 'call')} moved`,
      isRephased && 'schedules re-phased',
      failedCount > 0 && `${failedCount} could not move`,
    ]
    say(
      html`${parts.filter(Boolean).join(' · ')}${reasons.length > 0 && ` — ${reasons.join('; ')}`}${
        UNDO.length > 0 && html` · <button type="button" id="undoShift" class="link">undo</button> (this session only)`
      }`,
      failedCount ? 'bad' : 'ok',
    )
  })

/** The last move is undone first: its call may be on the day to which the call of an earlier move has to return. */
const undoShift = (): Promise<void> =>
  inTurn(async () => {
    const moves = UNDO.toReversed()
    UNDO = []
    if (!moves.length) return
    const outcomes = await withLoadingBar(() =>
      moveAndReload(
        moves,
        async ({ call: id, from, to, was_pinned }) =>
          outcomeOf(await putBack({ id, planned_on: to }, from, was_pinned)),
        ({ account, from }) => isCalledOn(account, from),
      ),
    )
    say(`Put ${counted(outcomes.filter(outcome => outcome === true).length, 'call')} back.`)
  })

export function wireUndo(): void {
  $('msg').addEventListener('click', ({ target }) => {
    if ((target as Element).matches('#undoShift')) void undoShift()
  })
}
