// The list of weeks that were turned in, with links to their sheets.
import { periodOf, RN_SHEETS, rnPeriodFor, rnToday, sheetsToTurnInAgain } from '../session/index.ts'
import { $, counted, grouped, html, redraw } from '../theme/index.ts'
import { usDate } from './figures.ts'
import { page, whenChanged } from './state.ts'
import { showWeek } from './week.ts'

/** How many weeks the list shows at most. */
const maxShown = 12

export function drawPast(): void {
  // The sheets that are turned in: those of the territory or, on the page of all territories, of each of them. A territory's list also keeps sheets
  // that were reopened and have to be turned in again.
  const sheets = [
    ...(RN_SHEETS ?? []).filter(({ territory_id }) => !page.TERR || territory_id === page.TERR.id),
    ...(page.TERR ? sheetsToTurnInAgain(page.TERR.id) : []),
  ]
  const sheetsByWeek = [...grouped(sheets, ({ week_ending }) => week_ending)].sort(([a], [b]) => (a < b ? 1 : -1))
  $('past').hidden = !sheetsByWeek.length
  const olderCount = sheetsByWeek.length - maxShown
  redraw($('pastHead'), `Past check-ins (${sheetsByWeek.length})`)
  redraw(
    $('pastList'),
    html`${sheetsByWeek.slice(0, maxShown).map(([week, turnedIn]) => {
      const { start, startKnown, weeks: span } = page.TERR ? periodOf(week, page.TERR.id) : rnPeriodFor(week)
      // When the first territory turned the week in; undefined if the sheet was reopened.
      const [first] = turnedIn.flatMap(({ submitted_at }) => submitted_at ?? []).sort()
      return html`<li>
      <a href="#" data-week="${week}">${startKnown && `${usDate(start)} – `}${usDate(week)}</a>
      <span>${counted(span, 'week')}</span>
      ${page.ORG && html`<span>${counted(turnedIn.length, 'territory', 'territories')}</span>`}
      ${first ? html`<span>turned in ${usDate(rnToday(first))}</span>` : html`<span class="gold">reopened, to be turned in again</span>`}
    </li>`
    })}`,
  )
  $('pastOlder').hidden = olderCount <= 0
  $('pastOlder').textContent = `${olderCount} older — type the date above to reach ${olderCount === 1 ? 'it' : 'them'}.`
}

export function wirePast(): void {
  // This redraws the list after a sheet was turned in or reopened, too, because the week is then read again.
  whenChanged(['sheet', 'org'], drawPast)
  // Links to a week are in the list of past weeks and, on the sheet of the running week, in the note that the last week is still to be turned in.
  for (const place of [$('past'), $('sheet')])
    place.addEventListener('click', event => {
      const week = (event.target as Element).closest<HTMLElement>('[data-week]')?.dataset.week
      if (!week) return
      event.preventDefault()
      void showWeek(week)
    })
}
