// The box for the week that a page shows, named by its last day. The date is typed, or changed by two arrows.
import { rnAddDays, rnIsRealDate, rnSnapWeekEnd, rnToday, rnWeekEndName, usDay } from '../session/index.ts'
import { element, html, type Markup } from '../theme/index.ts'
import { onDateChosen } from './controls.ts'

/** What the page does when another week is chosen in the box. Each `week` is named by its last day. */
interface WeekSteps {
  /** Reads a week and shows it. */
  load: (week: string) => Promise<unknown>
  /** The week that an arrow leads to. */
  step: (week: string, by: -1 | 1) => string
  /** Answers whether the page may go on to this week: it may still hold unsaved work of the one that it shows. */
  mayLeave?: (week: string) => Promise<boolean>
}

/** Adds a remark to the line that says which week is shown. Every load rewrites that line, so a remark has to be added after it. */
export function addRemark(line: HTMLElement, words: Markup | string, tone: 'gold' | 'good' = 'gold'): void {
  line.querySelector('.remark')?.remove()
  line.append(element(html`<span class="remark ${tone}"> · ${words}</span>`))
}

/** Wires the box, which lies in `bar` between two arrows. `line`: the line that says which week is shown. Answers a function that shows a week. */
export function weekBox(
  bar: HTMLElement,
  line: HTMLElement,
  { load, step, mayLeave }: WeekSteps,
): (week: string) => Promise<void> {
  const box = bar.querySelector<HTMLInputElement>('input[type=date]')!
  const [earlierButton, laterButton] = bar.querySelectorAll('button')
  /** The week that was asked for last. It may still be loading. */
  let askedWeek = ''

  async function show(week: string): Promise<void> {
    if (mayLeave && !(await mayLeave(week))) {
      box.value = askedWeek
      return
    }
    askedWeek = week
    box.value = week
    await load(week)
  }

  /** Shows the week of the typed date. Weeks end on one weekday: another date is moved to the nearest one. An emptied box gets its date back. */
  async function showTyped(): Promise<void> {
    const typed = box.value
    if (!rnIsRealDate(typed)) {
      box.value = askedWeek
      return
    }
    // A date more than a year ahead is taken for a mistyped year, and its week isn't shown.
    if (typed > rnAddDays(rnToday(), 366)) {
      box.value = askedWeek
      return addRemark(line, `${usDay(typed)} is more than a year ahead — check the year.`)
    }
    const week = rnSnapWeekEnd(typed)
    if (week === askedWeek && week === typed) return
    await show(week)
    if (week === typed || week !== askedWeek || line.querySelector('.remark')) return
    addRemark(line, `moved to the ${rnWeekEndName()} — that is when this distributor's week ends.`)
  }

  onDateChosen(box.id, () => void showTyped())
  earlierButton!.addEventListener('click', () => void show(step(askedWeek, -1)))
  laterButton!.addEventListener('click', () => void show(step(askedWeek, 1)))
  // Back may show this page as it was left. The week is read again, because something may have been saved on another page since.
  addEventListener('pageshow', event => {
    if (event.persisted && askedWeek) void load(askedWeek)
  })
  return show
}
