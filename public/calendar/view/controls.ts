// What the view shows: how many days, which ones, and whether the weekend is among them.
import { rnToday } from '../../session/index.ts'
import { $, device } from '../../theme/index.ts'
import { focusOn, page, render } from '../state.ts'
import { nextFocus, spanOf } from './days.ts'
import { renderWithSpiffs } from './marks.ts'

function showDay(day: string): void {
  focusOn(day)
  void renderWithSpiffs()
}

export function flipWeekend(): void {
  page.SHOW_WEEKEND = !page.SHOW_WEEKEND
  device.write('rnWeekend', page.SHOW_WEEKEND ? '1' : '0')
  void render()
}

export function wireControls(): void {
  const span = $<HTMLSelectElement>('span')
  span.addEventListener('change', () => {
    page.SPAN = spanOf(span.value)
    device.write('rnSpan', page.SPAN)
    void renderWithSpiffs()
  })
  $('prevWk').addEventListener('click', () => showDay(nextFocus(page, -1)))
  $('nextWk').addEventListener('click', () => showDay(nextFocus(page, 1)))
  $('thisWk').addEventListener('click', () => showDay(rnToday()))
  $('wknd').addEventListener('click', flipWeekend)
}
