// Which territories turned in their check-in sheets, over the last periods.
import { rnPayWeek, rnPeriodFor, rnToday, usDate } from '../../session/index.ts'
import { $, draw, html, type Markup } from '../../theme/index.ts'
import { mmdd, muted, warning } from '../figures.ts'
import { byTerritory } from '../sales.ts'
import { page, whenChanged, type Sheet } from '../state.ts'
import { showNewest } from './sales.ts'

/** At most so many check-in periods get a column: the last ones for which any territory has turned in its sheet. */
const maxShown = 6

/** The week endings that get a column: those of the last check-in sheets that any territory has turned in, and then the present week. */
function periodEnds(sheets: Sheet[], thisWeek: string): string[] {
  const closed = [...new Set(sheets.flatMap(sheet => (sheet.submitted_at ? sheet.week_ending : [])))].sort()
  const shown = closed.slice(-maxShown)
  return thisWeek > (shown.at(-1) ?? '') ? [...shown, thisWeek] : shown
}

const sheetHtml = (sheet: Sheet | undefined): Markup => {
  if (!sheet) return muted('—')
  return sheet.submitted_at
    ? html`<span class="good">turned in ${usDate(rnToday(sheet.submitted_at))}</span>`
    : warning('started')
}

function turnedInCard(): Markup {
  const { SHEETS, TERRS, TERR, ACCTS } = page
  /** The week endings that have a column. */
  const ends = periodEnds(SHEETS, rnPayWeek())
  const territories = byTerritory(TERR ? [TERR] : TERRS, ACCTS).filter(({ terr }) => terr.id)
  const sheetOf = (territory: string | null, end: string) =>
    SHEETS.find(({ territory_id, week_ending }) => territory_id === territory && week_ending === end)
  const headHtml = (end: string) => {
    const { start, open } = rnPeriodFor(end)
    return html`<th>${mmdd(start)}–${mmdd(end)}${open && html` ${warning('open')}`}</th>`
  }
  const footHtml = (end: string) =>
    html`<td>${territories.filter(({ terr }) => sheetOf(terr.id, end)?.submitted_at).length} of ${territories.length}</td>`
  return html`<h2>Check-ins turned in</h2>
    <p class="sub">One sheet per territory per period. A period closes when its sheet is turned in; the open one is still running.</p>
    <div class="scroll"><table class="weeks" data-nosort>
      <thead><tr><th>Territory</th>${ends.map(headHtml)}</tr></thead>
      <tbody>${territories.map(
        ({ terr }) => html`<tr><td><a href="checkin.html?t=${terr.id}">${terr.name}</a></td>
          ${ends.map(end => html`<td>${sheetHtml(sheetOf(terr.id, end))}</td>`)}</tr>`,
      )}</tbody>
      <tfoot><tr><td>Turned in</td>${ends.map(footHtml)}</tr></tfoot>
    </table></div>
    ${!territories.length && html`<p class="muted">No territory with accounts to report on.</p>`}`
}

/** Draws which check-in sheets were turned in. Called again when the card is unfolded: before that it has no width by which it could be scrolled. */
export function drawTurnedIn(): void {
  $('turnedIn').hidden = page.UNREAD.includes('the check-in sheets')
  draw($('turnedIn'), turnedInCard())
  showNewest($('turnedIn'))
}

export const wireTurnedIn = (): void => whenChanged(['period'], drawTurnedIn)
