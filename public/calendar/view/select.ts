// A press on a day highlights it: a note, time off or a notice is then for that day.
import { $ } from '../../theme/index.ts'
import { page } from '../state.ts'

/** A press on one of these doesn't highlight the day. */
const ownPressSelector = 'a, button, input, select, label, .call, .strip'

function selectDay(day: string): void {
  page.SEL = page.SEL === day ? null : day
  for (const box of $('grid').querySelectorAll<HTMLElement>('.day'))
    box.classList.toggle('selected', box.dataset.day === page.SEL)
}

export function wireSelection(): void {
  $('grid').addEventListener('click', ({ target }) => {
    const pressed = target as Element
    const day = pressed.closest<HTMLElement>('.day')?.dataset.day
    if (day && !page.PICKING && !pressed.closest(page.ORG ? '.evt' : ownPressSelector)) selectDay(day)
  })
}
