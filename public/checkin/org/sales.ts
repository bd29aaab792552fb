// What every territory sold. The row of a territory unfolds its calls, and links to its own check-in sheet.
import { scopeWords } from '../../page/index.ts'
import { usDate } from '../../session/index.ts'
import { $, counted, draw, html, type Markup } from '../../theme/index.ts'
import { paidCell, soldCells, soldHeadings, soldTotals } from '../cells.ts'
import { money, sum, totOf } from '../figures.ts'
import { cashOf } from '../period/sums.ts'
import { salesRowsHtml } from '../sales/table.ts'
import { page, whenChanged, type OrgEntry } from '../state.ts'
import { sheetCell, terrLink, totalsLabel } from './cells.ts'

/** How many stores have a row in a territory's sales. */
const countAccounts = ({ R }: OrgEntry): number => new Set(R.rows.map(({ account_id }) => account_id)).size
/** How many documents a territory's sales have. */
const countDocs = ({ R }: OrgEntry): number => R.rows.flatMap(({ docs }) => docs).length

const openerTitle = "Show this territory's calls"
const opener = html`<button type="button" class="btn quiet sm noprint" aria-expanded="false" title="${openerTitle}" aria-label="${openerTitle}">›</button>`
/** Takes the place of the button that unfolds a territory's calls (`opener`) if there are none. */
const noOpener = html`<i class="noprint"></i>`

function rowHtml(entry: OrgEntry): Markup {
  // `terr`: the territory's record. `ids`: the ids of its stores. `R`: its sales, with what its stores paid their people.
  const { terr, ids, R } = entry
  const accountCount = countAccounts(entry)
  const sold = { amt: totOf(R.rows, 'amt'), net: totOf(R.rows, 'net'), inc: totOf(R.rows, 'inc') }
  return html`<tr>
    <td>${R.rows.length ? opener : noOpener} ${terrLink(entry)}</td>
    <td class="n${!accountCount && ' muted'}">${accountCount} of ${ids.size}</td>
    <td class="n">${countDocs(entry) || '—'}</td>
    ${soldCells(sold)}
    ${paidCell(R.paidShown, R.paidOemShown)}
    <td>${sheetCell(entry)}</td>
  </tr>
  ${R.rows.length > 0 && html`<tr class="calls" data-terr="${terr.id ?? ''}" hidden><td colspan="8"></td></tr>`}`
}

/** The row of a territory without stores. If this login doesn't work the territory, there may be stores that it can't see. */
const emptyHtml = (entry: OrgEntry) => html`<tr class="muted"><td>${noOpener} ${entry.terr.name}</td>
  <td colspan="6">${page.MYTERRS.some(({ id }) => id === entry.terr.id) ? 'no accounts yet' : 'your login sees no accounts'}</td>
  <td>${sheetCell(entry)}</td></tr>`

function footHtml(entries: OrgEntry[]): Markup {
  const all = entries.map(({ R }) => R)
  return html`<tfoot><tr>
    <td>${totalsLabel()}</td>
    <td class="n">${sum(entries.map(countAccounts))}</td>
    <td class="n">${sum(entries.map(countDocs))}</td>
    ${soldTotals(all.flatMap(({ rows }) => rows))}
    ${paidCell(totOf(all, 'paidShown'), totOf(all, 'paidOemShown'))}
    <td></td>
  </tr></tfoot>`
}

/** Warns of money that was taken in or paid out at stores without a territory: it is on nobody's check-in sheet. */
function strayHtml(entries: OrgEntry[]): Markup | false {
  const stray = entries.find(({ terr }) => !terr.id)?.d
  // `taken`: the payments that came in. `tokens`: what was paid out in cash.
  const [taken, tokens] = stray ? [totOf(stray.pays, 'amount'), cashOf(stray)] : [0, 0]
  return (
    (taken !== 0 || tokens !== 0) &&
    html` <span class="gold">Stores without a territory took in ${money(taken)} and paid out ${money(tokens)} in cash. That is on no check-in sheet until
      they are moved into a territory.</span>`
  )
}

function aboutHtml(entries: OrgEntry[]): Markup {
  // The territories that have stores.
  const working = entries.filter(({ terr, ids }) => terr.id && ids.size)
  const turnedInCount = working.filter(({ sheet }) => sheet?.submitted_at).length
  // Uncompleted documents are counted on open sheets only: one that a turned-in sheet has left out may be completed by now.
  const open = totOf(
    entries.flatMap(({ d, R }) => (d.isKept ? [] : R)),
    'notCounted',
  )
  const [is, it] = open === 1 ? ['is', 'it is'] : ['are', 'they are']
  return html`<p class="sub">Only completed invoices — signed and submitted.
    ${!page.UNREAD.includes('sheets') && `${turnedInCount} of ${working.length} check-in sheets turned in.`}
    ${open > 0 && html`<span class="gold">${counted(open, 'document')} on this period ${is} not signed and submitted, so ${it} not counted.</span>`}${strayHtml(entries)}</p>`
}

const orgSalesCard = (entries: OrgEntry[]) => html`<h2>Sales this period — ${scopeWords(page)}</h2>
  ${aboutHtml(entries)}
  <div class="scroll"><table id="orgTbl" data-nosort>
    <thead><tr><th>Territory</th><th class="n">Accounts</th><th class="n">Documents</th>${soldHeadings}<th>Check-in</th></tr></thead>
    <tbody>
      ${entries.filter(({ ids }) => ids.size).map(rowHtml)}
      ${entries.filter(({ ids }) => !ids.size).map(emptyHtml)}
    </tbody>
    ${footHtml(entries)}
  </table></div>
  <p class="muted noprint">Click a territory to see its calls; click its name to open that sheet and print the cover.</p>`

/** Gives the list of a territory's calls the same column widths as the table of territories, so that the amounts are below each other. */
function alignSums(calls: HTMLTableElement): void {
  const above = [...$<HTMLTableElement>('orgTbl').tHead!.rows[0]!.cells].map(({ offsetWidth }) => offsetWidth)
  for (const [i, cell] of [...calls.tHead!.rows[0]!.cells].entries())
    if (i > 2) cell.style.width = `${(above[i]! / calls.offsetWidth) * 100}%`
}

function drawOrgSales(): void {
  // This line is printed on every sheet of paper. Nothing else there says for which week and territories the figures are.
  $('everySheet').textContent = `Check-in — ${scopeWords(page)} · Week ending ${usDate(page.WEEK)}`
  draw($('salesCard'), html`${page.ORGDATA && orgSalesCard(page.ORGDATA)}`)
}

export function wireOrgSales(): void {
  whenChanged(['org'], drawOrgSales)
  $('salesCard').addEventListener('click', ({ target }) => {
    const button = (target as Element).closest<HTMLElement>('#orgTbl [aria-expanded]')
    const calls = button?.closest('tr')!.nextElementSibling as HTMLElement | undefined
    if (!button || !calls) return
    // All territories together have thousands of calls, so those of one are drawn only when somebody opens its row.
    const entry = page.ORGDATA!.find(({ terr }) => (terr.id ?? '') === calls.dataset.terr)!
    draw(calls.querySelector('td')!, html`<table>${salesRowsHtml(entry.R, entry.terr.id)}</table>`)
    calls.hidden = !calls.hidden
    if (!calls.hidden) alignSums(calls.querySelector('table')!)
    button.ariaExpanded = String(!calls.hidden)
    button.textContent = calls.hidden ? '›' : '∨'
  })
}
