// Draws the days as boxes, for one territory's calendar and for that of all territories. The two fill the boxes differently.
import { rnToday } from '../../session/index.ts'
import { $, device, html, redraw as drawChanged, type Markup } from '../../theme/index.ts'
import { page } from '../state.ts'
import { dayMin, inMonth, shownDays, viewCols } from '../view/days.ts'
import { dated, shortDay, shortWeekdayOf } from '../words.ts'

/** Redraws, and gives the focus back to the control that had it. */
export function redraw(host: HTMLElement, markup: Markup): void {
  /** The id of the control in `host` that has the focus; empty if none of them has it. */
  const focused = host.contains(document.activeElement) ? document.activeElement!.id : ''
  drawChanged(host, markup)
  if (focused && document.activeElement?.id !== focused)
    document.getElementById(focused)?.focus({ preventScroll: true })
}

function dayClasses(day: string, today: string): string {
  /** The CSS classes, each with whether the day gets it. */
  const looks = {
    today: day === today,
    past: day < today,
    picked: page.PICKED.has(day),
    selected: day === page.SEL,
    outside: !inMonth(page, day),
  }
  return Object.entries(looks)
    .filter(([, is]) => is)
    .map(([look]) => ` ${look}`)
    .join('')
}

/** What the box of a day shows. */
interface DayParts {
  body: Markup
  /** A number at the right of the day's date. */
  figure?: number | false
  /** The tooltip of the day. */
  hint?: string | false
}

/** The name under which the device keeps how high the days last were, in pixels. */
const HEIGHT_KEY = 'rn.calendarHeight'

/** Keeps as much room for the days as they last took on this device, so that nothing below them jumps when they appear. */
export function keepRoomForDays(): void {
  const grid = $('grid')
  grid.style.setProperty('--height', `${device.read(HEIGHT_KEY) ?? 222}px`)
  new ResizeObserver(() => {
    if (grid.childElementCount) device.write(HEIGHT_KEY, String(grid.offsetHeight))
  }).observe(grid)
}

/** Draws the days, and sets the controls above them to what is shown. */
export function drawDays(partsOf: (day: string) => DayParts): void {
  const today = rnToday()
  const grid = $('grid')
  grid.style.setProperty('--columns', String(viewCols(page)))
  grid.style.setProperty('--least', `${dayMin(page)}px`)
  grid.classList.toggle('one', page.SPAN === 'day')
  $<HTMLSelectElement>('span').value = page.SPAN
  $('wknd').textContent = page.SHOW_WEEKEND ? 'Hide weekend' : 'Show weekend'
  redraw(
    grid,
    html`${shownDays(page).map(day => {
      const { body, figure, hint } = partsOf(day)
      return html`
      <section class="day${dayClasses(day, today)}" data-day="${day}" aria-label="${dated(day)}"${hint && html` title="${hint}"`}>
        <h2><b>${shortWeekdayOf(day)}</b> ${shortDay(day)}${!!figure && html` <span class="figure">${figure}</span>`}</h2>
        <div class="body">${body}</div>
      </section>`
    })}`,
  )
}
