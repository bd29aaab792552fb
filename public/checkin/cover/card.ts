// The cover of the check-in sheet, in the order of the old paper form: the rep and the route, expenses, payments on account, and sales.
import { listedName, rnIsAdmin, rnKeypad, rnToday } from '../../session/index.ts'
import { $, counted, draw, html, type Markup } from '../../theme/index.ts'
import { money, totOf, usDate } from '../figures.ts'
import { sheetWasRead, type PeriodReading } from '../period/reading.ts'
import { adpOf, paymentsOf, type PaymentLine } from '../period/sums.ts'
import { emptyPayment } from '../save/roa.ts'
import { page, whenChanged } from '../state.ts'
import { nameOnSheet, openWeekLink, pWord, turnedInWith } from '../words.ts'
import { EXP_IDS, fillBoxes, forgetBoxes } from './boxes.ts'
import { carriedHtml, ownCash, ringsDue } from './carried.ts'
import { fillMisc, forgetMisc, wireMisc } from './misc.ts'
import { paidAndOwed } from './split.ts'
import { retotal } from './totals.ts'
import { putBack } from './unsaved.ts'
import { waitingHtml, wireWaiting } from './waiting.ts'

/** How many lines the list of payments has at least. Empty ones are for writing on the printed sheet. */
const minLines = 12

/** The line of a payment. Its button removes the payment, if that can be done here. */
function paymentHtml({ id, who, doc, reference, amount, roa, gone }: PaymentLine): Markup {
  // Whether the sheet is shown as it was turned in.
  const isTurnedIn = !!page.DATA?.isKept
  const lockedTitle = isTurnedIn
    ? 'Turned in with this sheet — reopen it to correct this'
    : `Taken at signature on ${doc} — corrected on the document, not here`
  const title = gone ? 'Its document was deleted — remove this payment' : 'Remove'
  const mayRemove = (roa || gone) && !isTurnedIn
  const words = [who, doc, reference].filter(Boolean).join(' · ')
  return html`<p class="line"><span>${words}</span> <b${!mayRemove && html` title="${lockedTitle}"`}>${money(amount)}</b>
    ${
      mayRemove
        ? html`<button type="button" class="btn quiet sm noprint" data-remove="${id}"${gone && html` data-gone`} title="${title}" aria-label="${title}: ${words}, ${money(amount)}">×</button>`
        : html`<i class="noprint"></i>`
    }</p>`
}

function drawPayments(data: PeriodReading): void {
  const payments = paymentsOf(data, page.ACCTS)
  draw(
    $('roaRows'),
    html`${payments.map(paymentHtml)}
    ${Array.from({ length: Math.max(0, minLines - payments.length) }, () => html`<p class="line"></p>`)}
    ${data.isKept && payments.length > 0 && rnIsAdmin(page.ME?.role) && html`<p class="sub noprint">A correction shows here once the sheet is reopened.</p>`}`,
  )
  $('roaTotal').textContent = payments.length ? money(totOf(payments, 'amount')) : ''
}

/** The card's part about sales, and how they were paid. */
function salesHtml(data: PeriodReading): Markup {
  // `charge`: what is still owed. `roas`: paid on account, for no document. `before`: the part of the cash that was taken in earlier weeks.
  // `beyond`: paid beyond the value of the documents. `elsewhere`: paid on documents that don't count on this sheet.
  const { cash, charge, total, roas, before, beyond, elsewhere } = paidAndOwed(data)
  const line = (name: string, amount: number) => html`<p class="line"><span>${name}</span> <b>${money(amount)}</b></p>`
  // Whether all documents and their lines were read. If not, payments for missing documents would seem to be for nothing, so the notes about such
  // payments are left out.
  const isWhole = !page.UNREAD.some(what => ['allInv', 'lines'].includes(what))
  return html`<h3>Sales this week</h3>
    ${line('Cash / check', cash)}${line('Charge', charge)}
    <p class="line total"><span>Total invoiced</span> <b>${money(total)}</b></p>
    ${line('ROAs collected', roas)}
    ${before !== 0 && html`<p class="muted">${money(before)} of the cash and checks came in with an earlier week.</p>`}
    ${
      isWhole &&
      elsewhere.amount !== 0 &&
      html`<p class="gold">${money(elsewhere.amount)} was taken on ${counted(elsewhere.docs, 'document')}
      that ${elsewhere.docs === 1 ? 'is' : 'are'} ${elsewhere.why.join(' or ')}, so it is not in the split above.</p>`
    }
    ${
      isWhole &&
      beyond !== 0 &&
      html`<p class="gold">${money(beyond)} was taken beyond the value of the documents it was paid against —
      a credit on the account, not sales, so it is not in the split above.</p>`
    }
    ${waitingHtml()}
    <p class="muted">Completed invoices only — signed and submitted. Cash / check is what was actually paid, so a part payment splits its own
      invoice across both lines. The document-by-document breakdown is overleaf.</p>`
}

/** Fills the list of stores for a new payment. A store that is chosen already stays chosen. */
function drawAccounts(): void {
  const select = $<HTMLSelectElement>('roaAcct')
  const chosen = select.value
  const names = [...page.ACCTS].filter(([id]) => !page.GONE.has(id)).sort(([, a], [, b]) => a.localeCompare(b))
  draw(
    select,
    html`<option value="">— pick —</option>${names.map(([id, name]) => html`<option value="${id}">${listedName(name, page.RETIRED.has(id))}</option>`)}`,
  )
  select.value = page.ACCTS.has(chosen) ? chosen : ''
}

/** Says whether the sheet is turned in: by itself, together with a later week, or not yet. */
function stateHtml(): Markup | false {
  const { SHEET, UNREAD } = page
  if (SHEET?.submitted_at)
    return html`Turned in ${usDate(rnToday(SHEET.submitted_at))} <span class="noprint">· Paid already? Put new expenses on the next one.</span>`
  const later = turnedInWith(page)
  if (later) return html`Turned in with the week ending ${usDate(later)}`
  // If the week before is still to be turned in, the top of the sheet says so: expenses typed here by mistake would be claimed with the running week.
  const before = openWeekLink(page.PER!, page.WEEK)
  return (
    sheetWasRead(UNREAD) &&
    html`<span class="gold">Not turned in yet</span>${before && html` <span class="noprint">· ${before}</span>`}`
  )
}

/** The week for which the boxes of the sheet's cover were last filled. */
let filledWeek = ''

/** Fills the boxes and the receipts with what is on file. If the week on the screen could not be read again, they stay as they are. */
function fillIn(): void {
  const isNewWeek = filledWeek !== page.WEEK
  if (isNewWeek) {
    forgetBoxes()
    forgetMisc()
    emptyPayment()
  }
  filledWeek = page.WEEK
  if (!isNewWeek && !sheetWasRead(page.UNREAD)) return
  fillBoxes(retotal)
  fillMisc()
  if (sheetWasRead(page.UNREAD)) putBack()
}

function drawCover(): void {
  const { DATA, PER, TERR, WEEK } = page
  $('coverCard').hidden = !DATA
  if (!DATA) return
  draw($('coverState'), html`${stateHtml()}`)
  const name = nameOnSheet(page)
  $('coverName').textContent = name
  $('coverRoute').textContent = TERR?.name ?? ''
  $('coverWeek').textContent = usDate(WEEK)
  $('everySheet').textContent = [name, `Route ${TERR?.name}`, `Week ending ${usDate(WEEK)}`].filter(Boolean).join(' · ')
  $('coverAdp').textContent = money(adpOf(DATA))
  const cashToClaim = ringsDue(DATA.spiff)
  const exclusionWords = page.CARRIED.some(({ rings }) => rings) ? ', without what earlier weeks claim' : ''
  // The first letter, an S, is left out here: it is a capital only where a sentence begins with these words.
  const seededWords = `eeded from this ${pWord(PER!)}'s cash payouts (${money(cashToClaim)}${exclusionWords}).`
  $('f_exp_rings').title = `S${seededWords} Blank claims nothing.`
  // Once an amount is saved in the box "Rings", it doesn't follow the cash payouts any more.
  const savedRings = page.SHEET?.exp_rings ?? null
  const ringsDiffer = savedRings !== null && Number(savedRings) !== cashToClaim
  // Cash payouts of earlier weeks that were entered after these weeks had been turned in, so they are claimed on this sheet.
  const lateCash = ownCash(DATA.spiff.filter(({ paid_week }) => paid_week < PER!.start))
  // Whether a later sheet has claimed this week's expenses.
  const isClaimed = !!page.SHEET?.claim_week
  $('ringsNote').hidden = isClaimed || (!cashToClaim && !ringsDiffer)
  draw(
    $('ringsNote'),
    html`${
      ringsDiffer
        ? html`<span class="gold">This ${pWord(PER!)}'s cash payouts now come to ${money(cashToClaim)}, but Rings was saved as ${money(savedRings)}.</span>`
        : html`Rings is s${seededWords} <b>Blank claims nothing</b>, and no later sheet makes up for it.`
    }${lateCash !== 0 && ` ${money(lateCash)} of that was counted after its own week had been turned in.`}`,
  )
  draw($('carried'), html`${carriedHtml()}`)
  // Expenses that a later sheet has claimed are locked. To change them, that sheet has to be reopened.
  $('expenses').inert = isClaimed
  // `fillIn` may choose the store of a payment that was typed before, so the list of stores is filled first.
  drawAccounts()
  fillIn()
  drawPayments(DATA)
  draw($('coverSales'), salesHtml(DATA))
}

export function wireCover(): void {
  wireMisc()
  wireWaiting()
  for (const box of [...EXP_IDS, 'f_notes']) $(box).addEventListener('input', retotal)
  rnKeypad.claim($('cover'), '[data-number]')
  whenChanged(['sheet'], drawCover)
}
