// Draws the small print at the foot of a sheet.
import { html, type Markup } from '../theme/index.ts'
import type { PaperDocument, PaperOptions } from './document.ts'
import type { SheetKind } from './sheet-kinds.ts'
import { gap, legalName, type Letterhead } from './letterhead.ts'

export function terms(
  inv: PaperDocument,
  { name, title }: SheetKind,
  dist: Letterhead,
  { order }: PaperOptions,
): Markup | false {
  switch (name) {
    case 'slip':
      return false
    case 'order':
      return html`<div class="terms"><b>${title} — NOT AN INVOICE</b><br>${order?.note}</div>`
    case 'credit':
      return html`<div class="terms"><b>CREDIT MEMO</b><br>
      Product returned to ${legalName(dist) || 'the distributor'}. The credit total above is applied to the account.</div>`
    case 'return':
      return html`<div class="terms">The equipment listed above was collected from the account named above on the date shown.
      Condition and fittings are recorded as found at collection.</div>`
    case 'agreement': {
      // Spaces and line breaks in this markup show on the paper, because the wording prints as it was typed.
      const wording = inv.terms_body
        ? html`<div>${inv.terms_body}</div>`
        : gap('[no agreement wording on file for this jurisdiction — nothing here is binding]')
      return html`<div class="terms agreement"><b>${inv.terms_title || title}</b><br>${wording}</div>`
    }
    default:
      return html`<div class="terms"><b>TERMS AND CONDITIONS</b><br>
      Terms: Net 30 unless otherwise stated. Service Charge: 1.5% per month on unpaid balance.
      This service charge represents an annual percentage rate of 18%</div>`
  }
}
