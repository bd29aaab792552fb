// What the card Products / Pricing says of the shelf: how many lines it has, and what is wrong with them. Also the head of the printed sheet.
import { rnToday, usDay } from '../../session/index.ts'
import { $, counted, html, redraw } from '../../theme/index.ts'
import { isPartUnread, page, settingsOf } from '../state.ts'
import { rateText } from './figures.ts'
import { resolveProduct, shelf, shelfDupes } from './lines.ts'
import { num } from './pricing.ts'

/** Draws what the card says of the shelf, and the head of its printed sheet. `twice`: the parts that are listed on several lines. */
export function shelfSummary(twice = shelfDupes()): void {
  const lines = shelf.SHELF.filter(({ part_no }) => part_no.trim())
  // How many lines have a part that the catalogue lacks.
  const unknown = lines.filter(({ part_no }) => !resolveProduct(part_no)).length
  redraw($('shelfCount'), isPartUnread('shelf', lines) ? 'not read' : counted(lines.length, 'line'))
  redraw(
    $('shelfSub'),
    html`What this account carries and how deep. The stock level is a target you can change — what actually gets ordered is decided
    at the visit.${page.PRODUCTS.length > 0 && unknown > 0 && html` <span class="gold">${counted(unknown, 'part')} not in the catalogue.</span>`}${
      twice.size > 0 &&
      html` <span class="msg">${[...twice.values()].join(', ')} listed more than once — this list cannot save until that is fixed.</span>`
    }`,
  )
  const [rate, markup] = [rateText('labor_rate'), rateText('markup')]
  const accountNumber = settingsOf(page.CURRENT?.id)?.account_no
  const facts = [
    counted(lines.length, 'line'),
    rate && `labor ${rate}/hr`,
    markup && `markup ${num(markup)}%`,
    accountNumber && `account ${accountNumber}`,
    usDay(rnToday()),
  ]
  redraw(
    $('printHead'),
    html`<b>${page.CURRENT?.name}</b> — products &amp; pricing<br>${facts.filter(Boolean).join(' · ')}`,
  )
}
