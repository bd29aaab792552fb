// Moves the calls of the days that are cleared, and back.
import { NO_SIGNAL } from '../../data/index.ts'
import { $, counted, grouped, html } from '../../theme/index.ts'
import { atWork, inTurn, type Answer } from '../change.ts'
import { moveOne, putBack } from '../drag/place.ts'
import { loadAll } from '../load.ts'
import { reasonOf, say } from '../message.ts'
import { callsOf, moveSeries, runsFrom } from '../series/move.ts'
import { stands } from '../series/work.ts'
import { frequencyOf, nameOf, page } from '../state.ts'
import { shortDay } from '../words.ts'
import { shiftMode } from './mode.ts'
import type { Move, Shift } from './plan.ts'

/** The moves that can be taken back, for as long as their line stands. */
let UNDO: Move[] = []

/** Done, why not, or null: the plan will tell. */
type Outcome = true | string | null

/** No row was met. Browsers may send a move twice by themselves, and the second one finds the call where the first has put it. */
const changed = 'has changed in the meantime'

function outcomeOf({ data, error, status }: Answer): Outcome {
  if (error) return status ? reasonOf(error) : null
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

async function moveAlone({ call: id, from, to }: Move): Promise<Outcome> {
  return outcomeOf(await moveOne({ id, planned_on: from }, to))
}

/** The earliest of a store's calls takes its series along. What was placed by hand goes by itself. */
async function moveAlong(moves: Move[]): Promise<Outcome> {
  const { account, call: first, to } = moves.at(-1)!
  const byHand = new Map(moves.filter(({ was_pinned }) => was_pinned).map(move => [move.call, move]))
  const own = callsOf(account).map(call => {
    const move = call.id === first ? undefined : byHand.get(call.id)
    return move ? { ...call, planned_on: move.to } : call
  })
  const call = own.find(({ id }) => id === first)
  return call ? outcomeOf(await moveSeries(account, to, call, own)) : changed
}

/** `follow`: the series run from where their calls land. */
export const applyShift = ({ moves, dir }: Shift, follow: boolean): Promise<void> =>
  inTurn(async () => {
    const isRephased = follow && dir > 0 && moves.some(({ account }) => frequencyOf(account))
    const isFollowed = ({ account }: Move) => isRephased && frequencyOf(account) > 0
    // The earliest day comes last: it is where a store's series begins.
    const ofStore = grouped(moves, ({ account }) => account)
    const along = new Map<string, Outcome>()
    const outcomes = await atWork(() =>
      settled(
        moves,
        async move => {
          const { account } = move
          if (!isThere(move)) return ''
          if (!isFollowed(move)) return moveAlone(move)
          if (!along.has(account)) along.set(account, await moveAlong(ofStore.get(account)!))
          return along.get(account)!
        },
        move =>
          isFollowed(move)
            ? runsFrom(move.account, ofStore.get(move.account)!.at(-1)!.to)
            : isCalledOn(move.account, move.to),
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
