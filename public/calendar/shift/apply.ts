// Moves the calls of the days that are cleared, and back.
import { NO_SIGNAL } from '../../data/index.ts'
import { rnToday } from '../../session/index.ts'
import { $, counted, html } from '../../theme/index.ts'
import { atWork, inTurn, type Answer } from '../change.ts'
import { moveOne, putBack } from '../drag/place.ts'
import { loadAll } from '../load.ts'
import { say } from '../message.ts'
import { moveSeries, runsFrom } from '../series/anchor.ts'
import { stands } from '../series/work.ts'
import { accountWith, frequencyOf, nameOf, page } from '../state.ts'
import { shortDay } from '../words.ts'
import { shiftMode } from './mode.ts'
import type { Move, Shift } from './plan.ts'

/** The moves that can be taken back, for as long as their line stands. */
let UNDO: Move[] = []

/** Done, why not, or null: the plan will tell. */
type Outcome = true | string | null

/** No row was met. Browsers may send a move twice by themselves, and the second one finds the call where the first has put it. */
const changed = 'has changed meanwhile'

function outcomeOf({ data, error, status }: Answer): Outcome {
  if (error)
    return status ? (/duplicate key/i.test(error.message) ? 'already has a call that day' : error.message) : null
  return !!data?.length || changed
}

/** One after the other, because one may need the day that another leaves. Where two in a row get no answer, nobody is there. */
async function each(moves: Move[], act: (move: Move) => Promise<Outcome>): Promise<Outcome[]> {
  const outcomes: Outcome[] = []
  for (const move of moves)
    outcomes.push(outcomes.length > 1 && outcomes.slice(-2).every(outcome => outcome === null) ? null : await act(move))
  return outcomes
}

const isCalledOn = (account: string, day: string) =>
  page.CALLS.some(call => call.account_id === account && call.planned_on === day && stands(call))

/** Does it with each, and reads the plan again, which knows what became of whatever got no answer. */
async function settled(
  moves: Move[],
  act: (move: Move) => Promise<Outcome>,
  shows: (move: Move) => boolean | string,
): Promise<(true | string)[]> {
  const outcomes = await each(moves, act)
  await shiftMode(false)
  await loadAll()
  return outcomes.map((outcome, i) =>
    outcome && outcome !== changed ? outcome : (!page.UNREAD && shows(moves[i]!)) || outcome || NO_SIGNAL,
  )
}

const isThere = ({ call }: Move) => page.CALLS.some(({ id }) => id === call)

async function moveAlone({ call: id, from, to }: Move, rule?: Parameters<typeof moveOne>[2]): Promise<Outcome> {
  return outcomeOf(await moveOne({ id, planned_on: from }, to, rule))
}

/** A series takes its own calls of the future along. Any other goes by itself, and the first one begins the series. */
async function moveAlong(move: Move, isFirst: boolean): Promise<Outcome> {
  const { account: store, from, to, was_pinned } = move
  const account = accountWith(store)
  if (!account || !frequencyOf(store)) return moveAlone(move)
  const moved = was_pinned || from < rnToday() ? await moveAlone(move, isFirst ? { rule_date: to } : {}) : true
  return moved === true ? outcomeOf(await moveSeries(account, to)) : moved
}

/** `follow`: the series run from where their calls land. */
export const applyShift = ({ moves, dir }: Shift, follow: boolean): Promise<void> =>
  inTurn(async () => {
    const isRephased = follow && dir > 0 && moves.some(({ account }) => frequencyOf(account))
    // The earliest day is handled last: it is where a store's series begins.
    const begins = new Map(moves.map(move => [move.account, move]))
    const outcomes = await atWork(() =>
      settled(
        moves,
        async move =>
          !isThere(move) ? '' : isRephased ? moveAlong(move, begins.get(move.account) === move) : moveAlone(move),
        ({ account, to }) => {
          const isLeftBehind = isRephased && frequencyOf(account) && !runsFrom(account, begins.get(account)!.to)
          return isCalledOn(account, to) && (!isLeftBehind || 'its schedule did not follow')
        },
      ),
    )

    const moved = moves.filter((_, i) => outcomes[i] === true)
    const failed = moves.length - moved.length
    const reasons = moves.flatMap(({ account, to }, i) => {
      const why = outcomes[i]
      return why && why !== true ? `${nameOf(account)} → ${shortDay(to)}: ${why}` : []
    })
    UNDO = isRephased ? [] : moved
    const parts = [
      `${counted(moved.length, 'call')} moved`,
      isRephased && 'schedules re-phased',
      failed > 0 && `${failed} could not move`,
    ]
    say(
      html`${parts.filter(Boolean).join(' · ')}${reasons.length > 0 && ` — ${reasons.join('; ')}`}${
        UNDO.length > 0 && html` · <button type="button" id="undoShift" class="link">undo</button> (this session only)`
      }`,
      failed ? 'bad' : 'ok',
    )
  })

/** Backwards, because a call may stand on the day that another one left. */
const undoShift = (): Promise<void> =>
  inTurn(async () => {
    const moves = UNDO.toReversed()
    UNDO = []
    if (!moves.length) return
    const outcomes = await atWork(() =>
      settled(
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
