// The price that a dealer charged for one service in a year: as the old runsheet has it, or as somebody has corrected it.
import { rnCanWork } from '../../../session/index.ts'
import { html, type Markup } from '../../../theme/index.ts'
import { correctionKey } from '../../rows.ts'
import { isStorePage, page, type Correction, type SalesRow } from '../../state.ts'

export const dollars = (n: unknown): string => `$${(Number(n) || 0).toFixed(2)}`

/** The corrected price of these sales; undefined if nobody has corrected it. */
export const correctionOf = (row: SalesRow): Correction | undefined => page.CORRECTIONS?.get(correctionKey(row))

const mayCorrect = (): boolean => !isStorePage() && rnCanWork(page.ME?.role)

/**
 * Says that prices can be corrected. If earlier corrections could not be read, says that nobody can correct a price now: one that somebody else has
 * corrected would be overwritten unseen.
 */
export function priceWords(): Markup | null {
  if (!mayCorrect()) return null
  return page.CORRECTIONS
    ? html` Click a per-service price to correct that year's pricing; the year is restated at the corrected price and the sheet's figure is kept.`
    : html` <span class="gold">The corrected prices could not be read, so you can't correct any now.</span>`
}

/** The price of one service: a button that opens the boxes to correct it or, for those who may not, only text. */
export function priceCell(row: SalesRow): Markup {
  if (!row.price || row.price <= 0)
    return html`<span class="muted" title="The extraction holds no unit count for this year, so its price is not known">—</span>`
  const correction = correctionOf(row)
  const price = dollars(correction?.service_price ?? row.price)
  const canCorrect = mayCorrect() && !!page.CORRECTIONS && (row.units ?? 0) > 0
  const note = correction?.note ? ` — ${correction.note}` : ''
  const tip = correction
    ? `Corrected from the sheet's ${dollars(row.price)}${note}`
    : canCorrect && "Click to correct this year's pricing"
  const look = html` class="price${correction && ' gold'}"${tip && html` title="${tip}"`}`
  return canCorrect
    ? html`<button type="button"${look} data-price="${correctionKey(row)}">${price}</button>`
    : html`<span${look}>${price}</span>`
}
