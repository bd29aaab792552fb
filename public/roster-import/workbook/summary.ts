// The card "What the workbook says": what was read of the bank's workbook, and what was not.
import { boxOf } from '../../page/index.ts'
import { unreadWords, usDate } from '../../session/index.ts'
import { $, counted, draw, firstFew, html, type Markup } from '../../theme/index.ts'
import { build } from '../build.ts'
import type { PaidSummary, Side } from '../paid.ts'
import { page, whenChanged } from '../state.ts'
import type { Tab } from './tabs.ts'

function tabLine({ name, kind, fields, skipped }: Tab): Markup {
  if (!kind) return html`<li>${name} — nothing to read</li>`
  return html`<li>${name} — ${kind === 'payments' ? 'payments' : 'contact info'}; read: ${fields.join(', ')}${
    skipped.length > 0 && html`<span class="gold">; not read: ${skipped.join(', ')}</span>`
  }</li>`
}

function paidLine({ people, payments, inContacts }: PaidSummary): Markup {
  const since = boxOf('since').value
  const missing = people.length - inContacts
  return html`<p><b>${counted(people.length, 'person', 'people')}</b> paid${since && ` since ${usDate(since)}`}
    (${counted(payments, 'payment')}); ${inContacts} found on the contact tab${
      missing > 0 && html`<span class="gold">, ${missing} not found there</span> (name and payout account only)`
    }.</p>`
}

/** Asks which payments were paid out, where the bank's sheet doesn't tell. */
function question({ above, below }: NonNullable<PaidSummary['unclear']>): Markup {
  const option = (side: Side, names: string[]) =>
    html`<option value="${side}"${page.BOOK!.payoutSide === side && html` selected`}>${side} zero: ${firstFew([...new Set(names)], 3)}</option>`
  return html`<p class="msg"><label>Some amounts are above zero and some below, so the sheet does not say which payments came back. Which ones were paid out?
    <select id="payouts" autocomplete="off"><option value="">— choose —</option>${option('above', above)}${option('below', below)}</select></label></p>`
}

function drawSummary(): void {
  const { file, tabs } = page.BOOK!
  const paid = page.PAID!
  // `ssns`, `undated`: how many payments have a social security number, or no date. `others`, `returned`: the names on payments whose payout account
  // can't be one, and on those that have come back. `unclear`: the names on all payments, if the sheet doesn't tell which have come back. `unread`:
  // dates and amounts that can't be read.
  const { ssns, others, returned, unclear, undated, unread } = paid
  draw(
    $('saidBody'),
    html`<p><b>${file}</b></p>
    <ul>${tabs.map(tabLine)}</ul>
    ${unclear && question(unclear)}
    ${paidLine(paid)}
    ${
      ssns > 0 &&
      html`<p class="msg">${counted(ssns, 'payment')} had a nine-digit number where the payout account goes — the shape of an SSN. Not read and not stored; those people come in without a payout account.</p>`
    }
    ${others.length > 0 && html`<p class="gold">${counted(others.length, 'payment')} had something that is not an account number in the account column; not read. Paid to: ${[...new Set(others)].join(', ')}.</p>`}
    ${unread.length > 0 && html`<p class="gold">${unreadWords(unread)} — left out.</p>`}
    ${returned.length > 0 && html`<p class="muted">${counted(returned.length, 'payment')} came back and ${returned.length === 1 ? 'is' : 'are'} left out. Paid to: ${[...new Set(returned)].join(', ')}.</p>`}
    ${undated > 0 && html`<p class="muted">${counted(undated, 'row')} with no date were passed over.</p>`}`,
  )
  $('said').hidden = false
}

export function wireSummary(): void {
  whenChanged(['paid'], drawSummary)
  $('saidBody').addEventListener('change', ({ target }) => {
    page.BOOK!.payoutSide = ((target as HTMLSelectElement).value || null) as Side | null
    build()
    $('payouts').focus({ preventScroll: true })
  })
}
