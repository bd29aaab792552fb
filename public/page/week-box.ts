// The week ending that a page is about: typed, or stepped to.
import { rnAddDays, rnIsRealDate, rnSnapWeekEnd, rnToday, rnWeekEndName, usDay } from '../session/index.ts'
import { element, html, type Markup } from '../theme/index.ts'
import { whenDated } from './controls.ts'

interface Ways {
  load: (week: string) => Promise<unknown>
  /** The week that an arrow leads to. */
  step: (week: string, by: -1 | 1) => string
  /** Answers whether what shows may be left for that week. */
  mayLeave?: (week: string) => Promise<boolean>
}

/** Adds to the line that says which week shows. Every load writes that line anew, so whatever stays to be said of one comes after it. */
export function addRemark(line: HTMLElement, words: Markup | string, tone: 'gold' | 'good' = 'gold'): void {
  line.querySelector('.remark')?.remove()
  line.append(element(html`<span class="remark ${tone}"> · ${words}</span>`))
}

/** `bar` holds the box between its two arrows. Answers how to show a week. */
export function weekBox(
  bar: HTMLElement,
  line: HTMLElement,
  { load, step, mayLeave }: Ways,
): (week: string) => Promise<void> {
  const box = bar.querySelector<HTMLInputElement>('input[type=date]')!
  const [before, after] = bar.querySelectorAll('button')
  /** What was asked for last; it may still be on its way. */
  let asked = ''

  async function show(week: string): Promise<void> {
    if (mayLeave && !(await mayLeave(week))) {
      box.value = asked
      return
    }
    asked = week
    box.value = week
    await load(week)
  }

  /** Weeks end on one day. Any other is taken for the nearest of these, and an emptied box gets its date back. */
  async function showTyped(): Promise<void> {
    const typed = box.value
    if (!rnIsRealDate(typed)) {
      box.value = asked
      return
    }
    // All that is still open would fall into the week of a mistyped century.
    if (typed > rnAddDays(rnToday(), 366)) {
      box.value = asked
      return addRemark(line, `${usDay(typed)} is more than a year ahead — check the year.`)
    }
    const week = rnSnapWeekEnd(typed)
    if (week === asked && week === typed) return
    await show(week)
    if (week === typed || week !== asked || line.querySelector('.remark')) return
    addRemark(line, `moved to the ${rnWeekEndName()} — that is when this distributor's week ends.`)
  }

  whenDated(box.id, () => void showTyped())
  before!.addEventListener('click', () => void show(step(asked, -1)))
  after!.addEventListener('click', () => void show(step(asked, 1)))
  // Back from another page, the browser may show this one as it was left: without what was written there.
  addEventListener('pageshow', event => {
    if (event.persisted && asked) void load(asked)
  })
  return show
}
