// The week ending that the page is about: typed, or stepped to from close to close.
import { boxOf, tell, whenDated } from '../page/index.ts'
import {
  rnAddDays,
  rnCheckinWeek,
  rnIsRealDate,
  rnPeriodStep,
  rnSnapWeekEnd,
  rnToday,
  rnWeekEndName,
  usDay,
} from '../session/index.ts'
import { $, element, html } from '../theme/index.ts'
import { load } from './load.ts'
import { leavesFor } from './save/leave.ts'
import { page } from './state.ts'

/** The week that was asked for last; it may still be on its way. */
let asked = ''

export async function showWeek(week: string): Promise<void> {
  if (!(await leavesFor(week))) {
    boxOf('week').value = asked
    return
  }
  if (week !== page.WEEK) tell('saveMsg', '')
  asked = week
  boxOf('week').value = week
  await load(week)
}

/** Why another week shows than the one that was typed. */
function remark(words: string): void {
  $('sub').querySelector('.moved')?.remove()
  $('sub').append(element(html`<span class="moved gold"> · ${words}</span>`))
}

/** Weeks end on one day. Any other is taken for the nearest of these, and an emptied box gets its date back. */
async function showTyped(): Promise<void> {
  const typed = boxOf('week').value
  if (!rnIsRealDate(typed)) {
    boxOf('week').value = asked
    return
  }
  // The open period would take in every week of a mistyped century.
  if (typed > rnAddDays(rnToday(), 366)) {
    boxOf('week').value = asked
    return remark(`${usDay(typed)} is more than a year ahead — check the year.`)
  }
  const week = rnSnapWeekEnd(typed)
  if (week === asked && week === typed) return
  await showWeek(week)
  if (week === typed || week !== asked || $('sub').querySelector('.moved')) return
  remark(`moved to the ${rnWeekEndName()} — that is when this distributor's week ends.`)
}

export function wireWeek(): void {
  whenDated('week', () => void showTyped())
  // Back from another page, the browser may show the sheet as it was left: without what was paid or signed there.
  addEventListener('pageshow', event => {
    if (event.persisted && asked) void load(asked)
  })
  $('weekBefore').addEventListener('click', () => void showWeek(rnPeriodStep(asked, -1)))
  $('weekAfter').addEventListener('click', () => void showWeek(rnPeriodStep(asked, 1)))
}

export const showFirstWeek = (): Promise<void> => showWeek(rnCheckinWeek())
