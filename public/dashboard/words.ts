// Notes beside the figures, which say what the figures leave out.
import type { SlipValue } from '../session/index.ts'
import { counted, html, type Markup } from '../theme/index.ts'
import { muted, warning, type Stat } from './figures.ts'
import { page, type Slip, type Unread } from './state.ts'

/** Says that some of the figures are from the old runsheets, or that these could not be read. */
export function cardWords(): Markup | string {
  if (page.CARD_ERR !== null)
    return html` ${warning(`The runsheets could not be read (${page.CARD_ERR}), so the weeks before the app are missing.`)}`
  return page.CARDS.length
    ? " Up to each account's last runsheet visit the weeks are the old runsheets — their invoice total, and V&O net — which carry no OEM split."
    : ''
}

/** Names the parts on these slips that have no known price, and counts the slips whose value this login may not see. */
export function unpricedWords(slips: SlipValue[]): Markup {
  const blind = new Set(slips.flatMap(slip => (slip.isHidden ? [] : slip.blind)))
  const hidden = slips.filter(({ isHidden }) => isHidden).length
  return html`${blind.size > 0 && html` · ${warning(`not on the price list: ${[...blind].join(', ')}`)}`}${
    hidden > 0 && html` · ${warning(`without ${counted(hidden, 'OEM slip')}, whose value is not known here`)}`
  }`
}

/** Says what is missing in the OEM sales of these documents. */
export const oemWords = (docs: Slip[]): Markup =>
  page.OEM_ERR === null
    ? unpricedWords(docs.flatMap(({ id }) => page.OEMV.get(id) ?? []))
    : html` · ${warning(`OEM could not be priced: ${page.OEM_ERR}`)}`

/** The figure, or a dash if what it is made of could not be read. */
export const valueOrDash = (what: Unread, stat: Stat): Stat =>
  page.UNREAD.includes(what) ? { ...stat, value: muted('—'), about: `could not read ${what}` } : stat
