// Draws the top of every sheet, in the look that the distributor has chosen.
import { html, type Markup } from '../theme/index.ts'

type Text = string | null | undefined

/** What the distributor has set for the top of its papers, and who signs for it. */
export interface Letterhead {
  name?: Text
  /** The letterhead could not be read. */
  isUnread?: boolean
  legal_name?: Text
  address?: Text
  city?: Text
  state?: Text
  postal_code?: Text
  phone?: Text
  /** An image as a data URL. */
  logo_data?: Text
  /** The look of the sheets: `modern`, `plain` or `classic`. */
  invoice_template?: Text
  /** The supplier number that the manufacturer has given the distributor. */
  supplier_no?: Text
  signatory_name?: Text
  signatory_title?: Text
}

/** Marks words that stand on the paper in place of something that is missing. */
export const gap = (words: string): Markup => html`<span class="gap">${words}</span>`

const templateOf = ({ invoice_template: chosen }: Letterhead): string =>
  chosen === 'modern' || chosen === 'plain' ? chosen : 'classic'

export const cityLine = (city: Text, state: Text, postalCode: Text): string =>
  `${[city, state].filter(Boolean).join(', ')} ${postalCode ?? ''}`.trim()

const inLines = (lines: Text[]): Markup[] => lines.filter(Boolean).map(line => html`<div>${line}</div>`)

/** What stands at the top of a sheet. `parties`: the blocks with names and addresses. */
export interface Head {
  title: string
  /** The line with the supplier number that the manufacturer has given the distributor. */
  supplier?: Markup | false
  fields: [label: string, value: unknown][]
  parties: Markup[]
}

/** The CSS class of a printed sheet. It is another one on pages that use the class `sheet` for something else. */
export const sheetClass = (): string => (window.RN_PAPER_SCOPED ? 'rnsheet' : 'sheet')

/** A whole sheet: the letterhead and the fields at its top, then `content`. */
export const framed = ({ title, supplier, fields, parties }: Head, dist: Letterhead, content: Markup): Markup => html`
  <div class="${sheetClass()} t-${templateOf(dist)}">
    ${header(title, dist)}
    ${supplier}
    <div class="meta">
      ${remitTo(dist)}
      <div class="docfields">${fields.map(([label, value]) => html`<b>${label}:</b><span>${value}</span>`)}</div>
    </div>
    <div class="parties">${parties}</div>
    ${content}
  </div>`

/** A number in a typewriter font. Without one, `missing` is printed in its place. */
export const mono = (value: Text, missing = ''): Markup =>
  value || !missing ? html`<span class="mono">${value}</span>` : gap(missing)

/** A name and address, such as the payer's, below a heading. */
export function party(heading: string, lines: Text[]): Markup {
  const shown = inLines(lines)
  return html`<div><b>${heading}:</b>${shown.length ? shown : gap('[not recorded]')}</div>`
}

/** The distributor's name as it stands on papers. */
export const legalName = ({ legal_name, name }: Letterhead): Text => legal_name || name

const logo = ({ logo_data }: Letterhead) => html`<img class="logo" src="${logo_data}" alt="">`

function header(title: string, dist: Letterhead): Markup {
  if (templateOf(dist) !== 'modern') return html`<h1>${title}</h1>`
  return html`<div class="band">
    ${dist.logo_data ? logo(dist) : html`<span class="bigname">${legalName(dist)}</span>`}
    <span class="btitle">${title}</span>
  </div>`
}

/** The name and address to pay to. In the classic look the logo is beside them. */
function remitTo(dist: Letterhead): Markup {
  const { name, legal_name, address, city, state, postal_code, phone } = dist
  const missing = dist.isUnread
    ? '[the letterhead could not be read]'
    : '[no remit-to address on file — set it in distributor settings]'
  const block =
    legal_name || address
      ? html`<div class="from"><b>${legalName(dist)}</b>${inLines([address, cityLine(city, state, postal_code), phone])}</div>`
      : html`<div class="from"><b>${name || 'Distributor'}</b><div>${gap(missing)}</div></div>`
  return templateOf(dist) === 'classic' && dist.logo_data
    ? html`<div class="lockup">${logo(dist)}${block}</div>`
    : block
}
