// Draws the days of a territory's calendar, with their calls.
import { rnToday } from '../../session/index.ts'
import { $, counted, draw, html, type Markup } from '../../theme/index.ts'
import { sayDrawn } from '../message.ts'
import { changed, page, whenChanged } from '../state.ts'
import { noteStrips } from '../notes/notes.ts'
import { offStrips } from '../off/requests.ts'
import { evtStrips } from '../org/notices.ts'
import { flipWeekend } from '../view/controls.ts'
import { shownDays, viewDays, viewLabel } from '../view/days.ts'
import { callCard } from './card.ts'
import { drawDays } from './days.ts'
import { drawPool } from './pool.ts'
import { routesByDay } from './route.ts'

const howTo = () =>
  page.PICKING
    ? 'Click the days you are clearing, then drag any one of them to where it should go — the rest follow by the same distance.'
    : 'Drag an account onto a day; its frequency repeats it forward.'

/** Says how many calls are planned on a weekend that the grid doesn't show. */
function weekendNote(calls: number): Markup | string {
  return calls
    ? html`<span class="muted">${counted(calls, 'call')} planned on the weekend — <button type="button" id="showWknd" class="link">show it</button>.</span>`
    : ''
}

function drawPlan(): void {
  if (page.ORG) return
  /** Every day of the view, hidden weekends too. */
  const days = viewDays(page)
  /** The days that are drawn. */
  const shown = new Set(shownDays(page))
  /** The calls of each day, by the day. */
  const callsOf = routesByDay()
  draw($('sub'), html`${viewLabel(page, days)}. <span class="noprint">${howTo()}</span>`)
  drawDays(day => {
    const calls = callsOf.get(day) ?? []
    return {
      body: html`${evtStrips(day)}${offStrips(day)}${noteStrips(day)}${calls.map(callCard)}`,
      figure: page.PICKING && calls.length,
    }
  })
  drawPool(rnToday())
  /** How many calls are on the days that the grid doesn't show. */
  const hiddenCalls = days.filter(day => !shown.has(day)).reduce((sum, day) => sum + (callsOf.get(day)?.length ?? 0), 0)
  sayDrawn(weekendNote(hiddenCalls))
  void changed('drawn')
}

export function wireGrid(): void {
  whenChanged(['view'], drawPlan)
  $('msg').addEventListener('click', ({ target }) => {
    if ((target as Element).matches('#showWknd')) flipWeekend()
  })
}
