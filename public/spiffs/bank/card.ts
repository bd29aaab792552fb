// A territory's payouts, ready to paste into the bank's workbook.
import { money, usDate } from '../../session/index.ts'
import { $, capital, draw, html, type Markup } from '../../theme/index.ts'
import { isTurnedIn, nameOf, page, whenChanged } from '../state.ts'
import { amountsCopied, copiedNote, setLists } from './copies.ts'
import { linesWords, payRowsFrom, totalsOf } from './rows.ts'
import { heldNote, otherWeekNote, pasteTable } from './table.ts'

/** The list that is pasted into the bank's workbook, with its sums and notes. */
function pasteCard(week: string): Markup {
  const rows = payRowsFrom(page.LINES, nameOf, isTurnedIn(week, page.TERR!.id), amountsCopied(page.TERR!.id))
  setLists([{ territory_id: page.TERR!.id, rows }])
  // The sums of the payouts: by way of payment, by kind of incentive, and all together.
  const { card, check, spiff, oem, rebate, all } = totalsOf(rows)
  const figure = (words: string, amount: number) => html`<span>${words} <b>${money(amount)}</b></span>`
  return html`<div class="head">
      <h2>Payouts for processing</h2>
      <span class="spacer"></span>
      <button type="button" class="btn go" data-copy="payTable">Copy for spreadsheet</button>
      <p class="sub">${capital(linesWords(rows))}. Copies as tab-separated, ready to paste.</p>
    </div>
    ${otherWeekNote(page.LINES, week)}${copiedNote()}
    <div class="scroll">${pasteTable(rows, week)}</div>
    <div class="totals">
      <div class="figures">
        ${figure('Card', card)}${figure('Check', check)}${figure('Spiff', spiff)}${figure('OEM', oem)}${figure('Rebate', rebate)}
      </div>
      <div class="figures">${figure('Total submitted', all)}</div>
    </div>
    ${heldNote(rows)}`
}

/** What the card says without payouts. If they could not be read, or this login may not read them, it doesn't say that there are none. */
function noneWords(week: string): Markup {
  if (page.FAILED !== null) return html`<p class="msg">Could not read the payouts: ${page.FAILED}</p>`
  if (!page.ACCTS.length && !page.MYTERRS.some(({ id }) => id === page.TERR?.id))
    return html`<p>Your login sees no accounts of this territory.</p>`
  if (page.UNREAD.includes('the accounts')) return html`<p>No payouts of the accounts known here.</p>`
  return html`${copiedNote()}
    <p>Nothing was paid in the week ending <b>${usDate(week)}</b>.</p>
    <p class="muted">Counts are entered on an account's Incentives card and appear here once they are saved.</p>`
}

export const wireBank = (): void =>
  whenChanged(['week'], () => {
    if (page.ORG) return
    $('cPaste').hidden = false
    draw($('cPaste'), page.LINES.length ? pasteCard(page.WEEK) : noneWords(page.WEEK))
  })
