// The card with the ranked list: of all accounts, of all territories, of one territory's dealers, or of the stores that a login oversees.
import { counted, grouped, html, type Markup } from '../../theme/index.ts'
import { addUp, dirNote, dirPass, segPlural, segWords, spanWords, type Ranked } from '../figures.ts'
import type { Report } from '../report.ts'
import { chosen, page } from '../state.ts'
import { card } from './frame.ts'
import { byYtd, rankedTable } from './tables.ts'

/** How many more accounts each press on “See more” shows. */
export const rowsPerPress = 50

const comparedWords = ({ year }: Report): string => `Same months ${year - 1} beside it, and the whole of ${year - 1}.`

/** A row for each territory, with the sums of its dealers. Dealers without a territory are left out. */
export function terrRows({ rows }: Report): Ranked[] {
  return [...grouped(rows, row => row.terr)]
    .flatMap(([terr, own]) =>
      terr ? { name: terr, label: `Territory ${terr}`, dealers: own.length, terr, data: { terr }, ...addUp(own) } : [],
    )
    .sort((a, b) => (a.name < b.name ? -1 : 1))
}

/** The ranked list of a territory's dealers. */
export function boardCard(what: string, report: Report): Markup {
  const { figureName, year, upto } = report
  const rows = report.rows.filter(dirPass)
  const nothingWords = rows.some(({ ytd }) => !ytd) && ' A row at nothing has no cards for this year.'
  const sub = html`${figureName} ${year}, ${spanWords(upto)}, ranked. ${comparedWords(report)}${nothingWords}${dirNote()}`
  return card('hRank', what, sub, rankedTable(rows, 'dealer', report))
}

/** The ranked list for the whole organization: of its accounts, or of its territories. */
export function topCard(report: Report): Markup {
  const { figureName, year, upto } = report
  /** What the accounts in the report are called: as a heading, and a single one. */
  const { title, one } = segWords()
  const rankedByButton = (top: typeof chosen.top, words: string) =>
    html`<button type="button" value="${top}" aria-pressed="${String(chosen.top === top)}">${words}</button>`
  const rankedBySwitch = html`<div class="switch shutHide noprint" role="group" aria-label="Ranked by" data-top>
    ${rankedByButton('acct', title)}${rankedByButton('terr', 'Territories')}
  </div>`
  if (chosen.top === 'terr') {
    const rows = terrRows(report).filter(({ ytd, pytd, prior }) => ytd || pytd || prior)
    const sub = html`${figureName} ${year}, ${spanWords(upto)}, of the ${segPlural()} in each, ranked. ${comparedWords(report)}`
    return card('hRank', 'Territories', sub, rankedTable(rows, 'terr', report), rankedBySwitch)
  }
  const rows = byYtd(report.rows.filter(row => (row.ytd || row.pytd || row.visits) && dirPass(row)))
  const shown = rows.slice(0, chosen.more)
  const notShown = rows.length - shown.length
  const sub = html`Every ${one} in every territory you can see, ranked by ${figureName.toLowerCase()} ${year},
  ${spanWords(upto)}. ${shown.length} of ${rows.length} shown.${dirNote()}`
  const moreButton =
    notShown > 0 &&
    html`<p class="row noprint">
      <button type="button" class="btn" data-more>See ${Math.min(notShown, rowsPerPress)} more</button>
    </p>`
  return card('hRank', `${title} ranked`, sub, html`${rankedTable(shown, 'acct', report)}${moreButton}`, rankedBySwitch)
}

/** The stores that a login oversees, ranked. The text above them names the stores without any history. */
export function storesCard(report: Report): Markup {
  const { figureName, year, upto, rows } = report
  /** The ids of the stores that have figures in the report. */
  const matched = new Set(rows.map(({ data }) => page.DEALERS.get(data.dealer!)?.account_id))
  /** The names of the stores that have no figures in the report. */
  const names = page.STORES.filter(({ id }) => !matched.has(id)).map(({ name }) => name)
  const unmatchedWords =
    names.length > 0 &&
    html` <span class="gold"
        >No card history is matched yet for ${names.join(', ')} —
        ${names.length === 1 ? 'it is still yours; pick it' : 'they are still yours; pick one'} in the Store box above for
        the live report.</span
      >`
  const sub = html`${counted(rows.length, 'store')}, ranked by ${figureName.toLowerCase()} ${year}, ${spanWords(upto)}. Tap one
  for its own Revenue Report and pricing.${unmatchedWords}`
  const none = html`<p class="empty">None of your stores has history off the old runsheets yet.</p>`
  return card('hRank', 'Your stores', sub, rows.length ? rankedTable(rows, 'acct', report) : none)
}
