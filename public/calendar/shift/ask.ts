// Says what would happen if the calls of the picked days were moved, and asks whether the stores' series move along.
import { askChoice } from '../../page/index.ts'
import { counted, html } from '../../theme/index.ts'
import { mayPlan, say } from '../message.ts'
import { page } from '../state.ts'
import { applyShift } from './apply.ts'
import { planShift, type Shift } from './plan.ts'

/** Which calls can't move, or land on another day than the drag says, as sentences for the dialog. */
function warnings({ moves, stuck, slid: { booked, past, weekend } }: Shift): unknown[] {
  /** Whether at least half of the calls would land on a day on which their store has a call already. */
  const isScattered = booked > 0 && booked * 2 >= moves.length
  /** Sentences about the calls that land on another day than the drag says. */
  const slides = isScattered
    ? [
        html`<b>${booked} of these accounts are already booked on the day they would land</b> — you have moved them by their own call frequency, so each
      would sit on top of its next visit. They will be slid to the next free working day, which scatters their weekdays. Dragging a different
      distance, or taking those calls off the week instead, is usually what you want.`,
      ]
    : [
        booked && `${booked} slid because the account was already booked that day.`,
        weekend && `${weekend} slid off a weekend.`,
        past && `${past} slid to today or later.`,
      ]
  return [...slides, stuck.length && `${stuck.length} cannot move and will stay where they are.`].filter(Boolean)
}

export async function askShift(grabbed: string, target: string): Promise<void> {
  if (!mayPlan()) return
  const plan = planShift(grabbed, target, page)
  if (!plan) return say('That is the same day.', 'bad')
  if (!plan.moves.length) return say('Nothing to move on those days.', 'bad')
  const shiftWords = `${counted(Math.abs(plan.delta), 'day')} ${plan.dir > 0 ? 'later' : 'earlier'}`
  const answer = await askChoice(
    'Move these calls',
    html`
    <p>${counted(plan.moves.length, 'call')} from ${counted(page.PICKED.size, 'day')}, moving ${shiftWords}.</p>
    <p class="gold">${warnings(plan).map((line, i) => html`${i > 0 && ' '}${line}`)}</p>`,
    [
      { answer: 'keep', words: 'Move them — everything else stays on schedule', cls: 'go' },
      // This answer is only offered when the calls move to later days: `applyShift` moves no series to an earlier day.
      ...(plan.dir > 0
        ? [{ answer: 'follow', words: `Move them and re-phase — each account's whole schedule shifts to follow` }]
        : []),
    ],
    'Cancel',
  )
  if (answer) await applyShift(plan, answer === 'follow')
}
