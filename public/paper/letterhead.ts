// What stands at the top of every sheet, in the look that the distributor chose.
import { html, type Markup } from '../theme/index.ts'

type Text = string | null | undefined

export interface Letterhead {
  name?: Text
  legal_name?: Text
  address?: Text
  city?: Text
  state?: Text
  postal_code?: Text
  phone?: Text
  /** An image as a data address. */
  logo_data?: Text
  invoice_template?: Text
}

export const gap = (words: string): Markup => html`<span class="gap">${words}</span>`

export const templateOf = ({ invoice_template: chosen }: Letterhead): string => (chosen === 'modern' || chosen === 'plain' ? chosen : 'classic')

export const cityLine = (city: Text, state: Text, postalCode: Text): string => `${[city, state].filter(Boolean).join(', ')} ${postalCode ?? ''}`.trim()

export const inLines = (lines: Text[]): Markup[] => lines.filter(Boolean).map(line => html`<div>${line}</div>`)

const logo = ({ logo_data }: Letterhead) => html`<img class="logo" src="${logo_data}" alt="">`

export function header(title: string, dist: Letterhead): Markup {
  if (templateOf(dist) !== 'modern') return html`<h1>${title}</h1>`
  return html`<div class="band">
    ${dist.logo_data ? logo(dist) : html`<span class="bigname">${dist.legal_name || dist.name}</span>`}
    <span class="btitle">${title}</span>
  </div>`
}

/** Whom to pay, beside the logo where the look has it there. */
export function remitTo(dist: Letterhead): Markup {
  const { name, legal_name, address, city, state, postal_code, phone } = dist
  const block = legal_name || address
    ? html`<div class="from"><b>${legal_name || name}</b>${inLines([address, cityLine(city, state, postal_code), phone])}</div>`
    : html`<div class="from"><b>${name || 'Distributor'}</b><div>${gap('[no remit-to address on file — set it in distributor settings]')}</div></div>`
  return templateOf(dist) === 'classic' && dist.logo_data ? html`<div class="lockup">${logo(dist)}${block}</div>` : block
}
