// The card that shows what the stores of each territory pay out in a week. All of it can be copied for the bank at once.
import { scopeWords } from '../../page/index.ts'
import { money, sum } from '../../session/index.ts'
import { $, counted, draw, html, type Markup } from '../../theme/index.ts'
import { amountsCopied, copiedNote, setLists } from '../bank/copies.ts'
import { linesWords, totalsOf, type PayRow } from '../bank/rows.ts'
import { accountCell, heldNote, nameCell, otherWeekNote, pasteTable, typeTag } from '../bank/table.ts'
import { isTurnedIn, nameOf, page, whenChanged } from '../state.ts'
import { entriesOf, type TerritoryPayouts } from './entries.ts'

const openerTitle = "Show this territory's payees"
/** The button that unfolds the payees of a territory. */
const opener = html`<button type="button" class="btn quiet sm" aria-expanded="false" title="${openerTitle}" aria-label="${openerTitle}">›</button>`

const territoryCell = ({ terr }: TerritoryPayouts) =>
  terr.id
    ? html`<a href="spiffs.html?t=${terr.id}&amp;week=${page.WEEK}" title="Open this territory's own payout page">${terr.name}</a>`
    : html`<span class="gold">${terr.name}</span>`

const amountCell = (amount: number) => html`<td class="n">${!!amount && money(amount)}</td>`

/** Cells with the sums of some payouts: by way of payment, by kind of incentive, and all together. */
function sumCells(rows: PayRow[]): Markup {
  const { card, check, spiff, oem, rebate, all } = totalsOf(rows)
  return html`${[card, check, spiff, oem, rebate].map(amountCell)}<td class="n"><b>${rows.length ? money(all) : '—'}</b></td>`
}

/** The payees of one territory. */
const detailTable = (rows: PayRow[]) => html`<table>
  <thead><tr><th>Dealership</th><th>Name</th><th>Account #</th><th class="n">Amount</th><th>Method</th><th>Type</th></tr></thead>
  <tbody>${rows.map(
    row => html`<tr><td>${row.deal}</td>${nameCell(row)}${accountCell(row)}<td class="n">${money(row.amt)}</td><td>${row.method}</td>
      <td>${typeTag(row.type)}</td></tr>`,
  )}</tbody>
</table>`

/** The number of people in these rows. Somebody may have several: one for each way to pay, and each kind of incentive. */
const countPeople = (rows: PayRow[]): number =>
  new Set(rows.map(({ deal, name, acct }) => [deal, name, acct].join('|'))).size

/** A territory that has payouts. The row below it is for its payees, and hidden at first. */
const liveRow = (entry: TerritoryPayouts) => html`<tr>
    <td>${entry.rows.length ? opener : html`<i></i>`} ${territoryCell(entry)}</td>
    <td class="n${!entry.rows.length && ' muted'}">${countPeople(entry.rows)}</td>
    ${sumCells(entry.rows)}
    <td class="n cash">${entry.cash ? money(entry.cash) : '—'}</td>
  </tr>
  ${entry.rows.length > 0 && html`<tr class="payees" data-terr="${entry.terr.id ?? ''}" hidden><td colspan="9"></td></tr>`}`

const emptyRow = ({ terr, accounts }: TerritoryPayouts) => html`<tr class="muted">
  <td><i></i> ${terr.name}</td><td colspan="7">${accounts ? 'nothing entered this week' : 'no accounts yet'}</td><td class="n cash">—</td>
</tr>`

/** The words on the copy button. Somebody who sees only some territories copies only these. */
const copyWords = (): string =>
  page.MYTERRS.length < page.TERRS.length
    ? `Copy ${counted(page.MYTERRS.length, 'territory', 'territories')}`
    : `Copy the whole organization (${counted(page.TERRS.length, 'territory', 'territories')})`

function orgPayCard(entries: TerritoryPayouts[], week: string): Markup {
  const rows = entries.flatMap(entry => entry.rows)
  setLists(entries.map(({ terr, rows: own }) => ({ territory_id: terr.id, rows: own })))
  const hasPayouts = ({ rows: own, cash }: TerritoryPayouts) => own.length > 0 || cash !== 0
  return html`<div class="head">
      <h2>Payouts for processing — ${scopeWords(page)}</h2>
      <span class="spacer"></span>
      <button type="button" class="btn go" data-copy="payTable"${!rows.length && html` disabled`}>${copyWords()}</button>
      <p class="sub">Incentives are paid <b>weekly</b> whatever the check-in period is. The copy is ${linesWords(rows)}, in the same
        format a rep's copy produces — no territory column, because the bank file has none.</p>
    </div>
    ${otherWeekNote(page.LINES, week)}${copiedNote()}
    <div class="scroll"><table id="orgPayTbl" data-nosort>
      <thead><tr>
        <th>Territory</th><th class="n">Payees</th><th class="n">Card</th><th class="n">Check</th><th class="n">Spiff</th><th class="n">OEM</th>
        <th class="n">Rebate</th><th class="n">Total submitted</th><th class="n cash">Cash to rep</th>
      </tr></thead>
      <tbody>${entries.filter(hasPayouts).map(liveRow)}${entries.filter(entry => !hasPayouts(entry)).map(emptyRow)}</tbody>
      <tfoot><tr>
        <td>${page.MYTERRS.length < page.TERRS.length ? 'Your territories' : 'Whole distributor'}</td><td class="n">${countPeople(rows)}</td>
        ${sumCells(rows)}<td class="n cash">${money(sum(entries.map(({ cash }) => cash)))}</td>
      </tr></tfoot>
    </table></div>
    <p class="muted">Cash is kept out of the submitted total on purpose — it was handed over at the shelf and is reimbursed to the rep, not paid
      through the bank. The rep claims it on the check-in, under Rings.</p>
    ${heldNote(rows)}
    <div id="orgPaste" hidden></div>`
}

/** Draws the table that is copied. It is hidden, and may have thousands of rows, so it is drawn only when somebody copies it. */
function drawPaste(entries: TerritoryPayouts[]): void {
  const territoryOf = new Map(entries.flatMap(({ rows, terr }) => rows.map(row => [row, terr.name] as const)))
  draw($('orgPaste'), html`${pasteTable([...territoryOf.keys()], page.WEEK, row => territoryOf.get(row)!)}`)
}

export function wireOrg(): void {
  let entries: TerritoryPayouts[] = []
  whenChanged(['week'], () => {
    if (!page.ORG) return
    $('cOrgPay').hidden = false
    const { FAILED, LINES, CASH, MYTERRS, ACCTS, WEEK } = page
    entries = entriesOf(LINES, CASH, MYTERRS, ACCTS, nameOf, territory => isTurnedIn(WEEK, territory), amountsCopied)
    draw(
      $('cOrgPay'),
      FAILED === null ? orgPayCard(entries, WEEK) : html`<p class="msg">Could not read the payouts: ${FAILED}</p>`,
    )
  })
  $('cOrgPay').addEventListener('click', ({ target }) => {
    if ((target as Element).closest('[data-copy]')) drawPaste(entries)
    const button = (target as Element).closest<HTMLElement>('#orgPayTbl [aria-expanded]')
    const payees = button?.closest('tr')!.nextElementSibling as HTMLElement | undefined
    if (!button || !payees) return
    const entry = entries.find(({ terr }) => (terr.id ?? '') === payees.dataset.terr)!
    draw(payees.querySelector('td')!, detailTable(entry.rows))
    payees.hidden = !payees.hidden
    button.ariaExpanded = String(!payees.hidden)
    button.textContent = payees.hidden ? '›' : '∨'
  })
}
