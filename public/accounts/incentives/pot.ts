// Shows the account's two pots of money, for ordinary incentives and from car makers: what its documents have collected for the store's people, and
// what these people were paid. A document can be taken out of the pots.
import { client, confirmChange, refocus, refusal, tell } from '../../page/index.ts'
import { money, potCollected, rnKindLabel, toCents, usDate } from '../../session/index.ts'
import { $, counted, draw, firstFew, html, type Markup } from '../../theme/index.ts'
import { spiff } from './state.ts'

/** What was collected and, without cash, paid of one kind of incentive money, in words; false if there never was any. `name`: Spiff or OEM. */
function potWords(name: string, collected: number, paid: number): Markup | false {
  if (!collected && !paid) return false
  const left = toCents(collected - paid)
  const state =
    left > 0
      ? html`<span class="pill gold">${money(left)} in the pot</span>`
      : left < 0
        ? html`<span class="pill bad">${money(-left)} paid beyond it</span>`
        : html`<span class="pill">settled</span>`
  return html`${name} collected ${money(collected)} · paid by bank ${money(paid)} ${state}`
}

/** Names the columns that the grid leaves out, because their part is no longer on the store's shelf. */
function hiddenColumnsNote(): Markup | false {
  const { length: n } = spiff.HIDDEN
  // Names each part once, though advisors and technicians may have a column each for it.
  const parts = [...new Set(spiff.HIDDEN)]
  return (
    n > 0 &&
    html`<b class="gold">${counted(n, 'column')} hidden</b> — ${firstFew(parts, 4)} ${parts.length === 1 ? 'is' : 'are'} no longer active on the price list`
  )
}

/** The line in the card's head that sums up the money for ordinary incentives, and the money from car makers. */
function potLine(): Markup {
  // What was billed for incentives (`spiffMoney`, and `oem` for those of car makers), and on how many documents (`docs`). Apart from that: what was
  // paid out before this system was in use (`outside`), and on how many documents (`outsideN`).
  const { spiff: spiffMoney, oem, docs, outside, outsideN } = potCollected(spiff.POT_DOCS)
  // What was paid of both kinds of money (`spiff` and `oem`), without cash; what is entered and not yet paid (`owed`); and the last day of the week
  // that was paid last (`last`).
  const { POT_PAID: paidMoney } = spiff
  // What was collected and paid of each kind, in words. A kind of which there never was any is left out.
  const clauses = [potWords('Spiff', spiffMoney, paidMoney.spiff), potWords('OEM', oem, paidMoney.oem)].filter(
    part => part !== false,
  )
  const isOpen = !$('potDocList').hidden
  const documents = html`<button type="button" id="potDocs" class="link" data-act="documents" aria-expanded="${String(isOpen)}">${isOpen ? 'hide the documents' : 'which documents'}</button>`
  const pieces = clauses.length
    ? [
        ...clauses.slice(0, -1),
        html`${clauses.at(-1)}${docs > 0 && ` — on ${counted(docs, 'document')} submitted or signed`}`,
        outsideN > 0 && `${outsideN} paid out before Fieldhand (${money(outside)}), left out`,
        documents,
        paidMoney.owed > 0.005 && `${money(paidMoney.owed)} entered and not yet paid`,
        paidMoney.last && `last paid ${usDate(paidMoney.last)}`,
      ]
    : ['Nothing billed or paid by bank through this system yet.', outsideN > 0 && documents]
  return html`${[...pieces, hiddenColumnsNote()].filter(part => !!part).map((part, i) => html`${i > 0 && ' · '}${part}`)}`
}

/** The list of documents that have billed incentives, each with a tick box that leaves it out of the sums. */
function documentTable(): Markup {
  if (!spiff.POT_DOCS.length) return html`<p class="muted">No submitted or signed document on this account yet.</p>`
  return html`<div class="scroll boxed"><table class="fit stacks">
    <thead><tr><th>Document</th><th>Date</th><th class="wide600">Kind</th><th class="wide600">State</th><th class="n">Spiff billed</th><th class="below">Paid out before Fieldhand</th></tr></thead>
    <tbody>${spiff.POT_DOCS.map(
      ({ id, no, date, kind, status, inc, outside }) => html`<tr${outside && html` class="muted"`}>
        <td>${no || '—'}</td><td>${usDate(date)}</td><td class="wide600">${rnKindLabel(kind)}</td><td class="wide600">${status}</td><td class="n">${money(inc)}</td>
        <td class="below" data-label="Paid out before Fieldhand"><label class="tick"><input type="checkbox" data-outside="${id}"${outside && html` checked`}> <span>${outside ? 'left out of the pot' : 'counts in the pot'}</span></label></td>
      </tr>`,
    )}</tbody></table></div>
    <p class="sub">Tick a document whose spiff was paid out by hand before the app tracked it. It stays on the account; only the pot stops counting it.</p>`
}

/** Draws how much incentive money the account has, and the list of documents that it comes from, if that is open. */
export function drawPot(): void {
  if (!$('potDocList').hidden) draw($('potDocList'), documentTable())
  draw($('spiffSub'), spiff.FAILED ? html`not read` : potLine())
}

export function toggleDocuments(): void {
  $('potDocList').hidden = !$('potDocList').hidden
  drawPot()
  $('potDocs').focus()
}

/**
 * Saves whether a document's incentives were paid before this system kept track of them. The Incentives card leaves such a document out of its sums.
 */
export async function setPotOutside(id: string, isOutside: boolean): Promise<void> {
  const accountId = spiff.FOR
  const table = () => client.from('rn_invoices')
  /** Finds the document only if the change was saved. That tells whether it was, if the answer to the save was lost. */
  const readIfDone = () => {
    const same = table().select('id').eq('id', id)
    return isOutside ? same.not('spiff_paid_outside_at', 'is', null) : same.is('spiff_paid_outside_at', null)
  }
  const spiff_paid_outside_at = isOutside ? new Date().toISOString() : null
  const why = refusal(
    await confirmChange(await table().update({ spiff_paid_outside_at }).eq('id', id).select('id'), readIfDone),
  )
  // Another account's documents show by now.
  if (spiff.FOR !== accountId) return
  const document = spiff.POT_DOCS.find(one => one.id === id)
  if (document && why === null) document.outside = isOutside
  drawPot()
  // Not if somebody is typing elsewhere by now.
  refocus($('potDocList').querySelector(`[data-outside="${id}"]`))
  if (why !== null) return tell('spiffMsg', why)
  const name = document?.no || 'That document'
  tell(
    'spiffMsg',
    isOutside
      ? `${name} is left out of the pot — its spiff was paid before Fieldhand.`
      : `${name} counts in the pot again.`,
    'ok',
  )
}
