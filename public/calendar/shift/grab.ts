// Picks days by a press, and moves the calls of all of them when one is dragged.
import { $, counted, element, html } from '../../theme/index.ts'
import { trackPress } from '../drag/press.ts'
import { dayUnder, floatAtPointer, showTarget } from '../drag/where.ts'
import { page, render } from '../state.ts'
import { askShift } from './ask.ts'
import { shiftMode } from './mode.ts'
import { wireUndo } from './apply.ts'

const dayOf = ({ target }: Event) => (target as Element).closest<HTMLElement>('.day')?.dataset.day

function pickDay(event: Event): void {
  const day = dayOf(event)
  if (!page.PICKING || !day) return
  if (!page.PICKED.delete(day)) page.PICKED.add(day)
  void render()
}

function dragPicked(event: PointerEvent): void {
  /** The picked day on which the press began. */
  const grabbed = dayOf(event)
  if (!page.PICKING || !grabbed || !page.PICKED.has(grabbed) || !event.isPrimary || event.button) return
  /** How many calls are planned on the picked days. */
  const calls = page.CALLS.filter(
    ({ planned_on, status }) => status === 'planned' && page.PICKED.has(planned_on),
  ).length
  /** What floats at the pointer while the days are dragged. */
  const label = element(
    html`<p class="load"><b>${counted(page.PICKED.size, 'day')}</b>${counted(calls, 'call')} — drop on the new day</p>`,
  )
  let moveLabel: ReturnType<typeof floatAtPointer>
  /** The day under the pointer; null if there is none. */
  let day: string | null = null
  trackPress(event, {
    onDragStart: () => {
      moveLabel = floatAtPointer(label)
    },
    onMove(at) {
      day = dayUnder(at.x, at.y)
      showTarget(day)
      moveLabel(at)
    },
    onEnd() {
      label.remove()
      showTarget(null)
    },
    onDrop: () => {
      if (day) void askShift(grabbed, day)
    },
  })
}

export function wireMoveCalls(): void {
  $('shiftBtn').addEventListener('click', () => void shiftMode())
  $('grid').addEventListener('click', pickDay)
  $('grid').addEventListener('pointerdown', dragPicked)
  wireUndo()
}
