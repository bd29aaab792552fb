// Reads how much stock and how many documents and calls each territory has, in one request, for three tables and most figures on the tiles.
// Each table is drawn into an element of its own view: `orginvRoll`, `orginvoiceRoll`, `orgcalRoll`.
import { isLive } from '../../data/index.ts'
import { client, newest } from '../../page/index.ts'
import { rnCheckinWeek, rnPayWeek, rnToday } from '../../session/index.ts'
import { $, capital, draw, html, type Markup } from '../../theme/index.ts'
import type { HomeCard } from '../card.ts'
import { mayReadStores, NOT_YOURS } from '../people/reach.ts'
import { areStoresUnread, changed, page, whenChanged, type Territory } from '../state.ts'
import { rollUp, STATUSES, type Rollup, type TerritoryFigures } from './sums.ts'

/**
 * Asks for the figures, and for the check-in sheets that are turned in. On the third day of a week, payouts are in the new week already, and the
 * Check-in page still opens on the last one. So the sheets have a request of their own.
 */
const readRollup = () =>
  Promise.all([
    client.rpc('rn_home_rollup', { p_week: rnPayWeek(), p_today: rnToday() }, { get: true }),
    client
      .from('rn_week_checkins')
      .select('territory_id')
      .eq('week_ending', rnCheckinWeek())
      .not('submitted_at', 'is', null),
  ])

/** Reads the figures of all territories, and keeps them in `page`. */
const loadRollup = newest(readRollup, async ([read, sheets]) => {
  // Without the list of stores, the figures count as unread: calls and documents are counted by store, so every territory would show 0.
  page.IS_ROLLUP_UNREAD = !!read.error || !read.data || !!sheets.error || areStoresUnread()
  if (page.IS_ROLLUP_UNREAD) {
    await changed('unread')
    return false
  }
  const answer = read.data as unknown as Rollup
  page.WEEK = {
    turnedIn: sheets.data!.map(({ territory_id }) => territory_id),
    paid: Number(answer.spiff_paid) || 0,
  }
  page.ROLLUP = rollUp(answer, page.TERRS, page.ACCT_BY)
  page.TWICE = answer.twice
  page.PLACES = { locs: answer.locs, hand: answer.hand }
  await changed('rollup')
  return isLive(read) && isLive(sheets)
})

/** A column of a table with a row for each territory: its heading, its figure for a territory, and the figure's CSS class. */
interface Column {
  head: string
  figure: (of: TerritoryFigures) => number
  tone?: (n: number) => string
}

/** A table with a row for each territory. If this login may read the territory's stores, the row leads to the page `leadsTo`, opened on it. */
function tableByTerritory(leadsTo: string, columns: Column[]): Markup {
  // One wide cell in place of a territory's figures. It says why there are none.
  const noFigures = (why: string) => html`<td colspan="${columns.length}" class="muted"><i>${why}</i></td>`
  const figureCells = (of: TerritoryFigures | undefined) =>
    columns.map(({ figure, tone }) => {
      const n = of ? figure(of) : 0
      return html`<td class="n ${tone?.(n)}">${n}</td>`
    })
  const notYoursRow = ({ name }: Territory) => html`<tr><td><b>${name}</b></td>${noFigures(NOT_YOURS)}<td></td></tr>`
  const row = ({ id, name }: Territory) => html`<tr class="click">
    <td><a href="${leadsTo}?t=${id}"><b>${name}</b></a></td>
    ${
      page.ACCT_BY.get(id)?.length
        ? figureCells(page.ROLLUP!.get(id))
        : noFigures('no accounts yet — nothing imported for this territory')
    }
    <td class="n muted">open ›</td>
  </tr>`
  const empty = html`<tr><td colspan="${columns.length + 2}" class="muted">No territories yet.</td></tr>`
  return html`<div class="scroll"><table class="fit">
    <thead><tr><th>Territory</th>${columns.map(({ head }) => html`<th class="n">${head}</th>`)}<td></td></tr></thead>
    <tbody>${page.TERRS.length ? page.TERRS.map(one => (mayReadStores(one.id) ? row : notYoursRow)(one)) : empty}</tbody>
  </table></div>`
}

/** The CSS class for figures that nobody has to act on. */
const alwaysMuted = () => 'muted'

/** The column that counts the documents with one status. */
const documentsColumn = (status: (typeof STATUSES)[number]): Column => ({
  head: capital(status),
  figure: ({ inv }) => inv[status],
  ...(status === 'void' && { tone: alwaysMuted }),
})

function drawTables(): void {
  draw(
    $('orginvRoll'),
    tableByTerritory('stock.html', [
      { head: 'Stock locations', figure: of => of.locs },
      { head: 'Parts on hand', figure: of => of.parts },
    ]),
  )
  draw(
    $('orginvoiceRoll'),
    tableByTerritory('invoice.html', [
      ...STATUSES.map(documentsColumn),
      { head: 'All', figure: ({ inv }) => inv.all, tone: alwaysMuted },
    ]),
  )
  draw(
    $('orgcalRoll'),
    tableByTerritory('calendar.html', [
      { head: 'Planned', figure: of => of.planned },
      { head: 'Called', figure: of => of.called },
      { head: 'Overdue', figure: of => of.overdue, tone: n => (n ? 'gold' : '') },
    ]),
  )
}

/** The three tables with a row for each territory: stock, documents and calendar. */
export const rollup: HomeCard = {
  wire() {
    whenChanged(['distributor'], () => void loadRollup())
    whenChanged(['rollup'], drawTables)
    whenChanged(['warehouse'], loadRollup.outdate)
    // A press anywhere on a row is a press on its link.
    document.addEventListener('click', event => {
      const pressed = event.target as Element
      if (pressed.closest('a')) return
      pressed.closest(':is(#orginvRoll, #orginvoiceRoll, #orgcalRoll) tr.click')?.querySelector('a')?.click()
    })
  },
}
