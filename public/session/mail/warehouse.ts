// Puts orders to the warehouse into the text of an e-mail, and finds the addresses for it.
import { rnIsAdmin } from '../login/roles.ts'

/** Lines of a message, never two blank ones in a row. */
export const mailText = (...lines: string[]): string =>
  lines.filter((line, i) => line || lines[i - 1] !== '').join('\n')

/** The e-mail addresses in a setting, where commas or semicolons separate them. */
export const addressesIn = (setting: string | null | undefined): { label: string; email: string }[] =>
  (setting ?? '')
    .split(/[,;]/)
    .map(email => email.trim())
    .filter(email => email.includes('@'))
    .map(email => ({ label: email, email }))

/** What to say when the distributor has set no address for the warehouse. Administrators are told where to set it. */
export const noWarehouseMail = (role: string | null | undefined): string =>
  rnIsAdmin(role)
    ? 'No warehouse email is set yet — add one under Home › Settings, or type the address in your mail app.'
    : "Your distributor has not set a warehouse email yet (Home › Settings, a distributor admin's) — type the address in your mail app."

/** A section of an order, with a heading of its own. */
export interface OrderPage {
  heading?: string
  lines: { qty: number | string; part_no: string; description?: string | null }[]
}

/**
 * An order that is longer than this goes into the message without the parts' descriptions. A mail link stops at about two thousand characters, and
 * the rest of the message needs some of them.
 */
const LONGEST = 1200

/** The order in lines of text, for a mail that carries no file. */
export function orderInText(pages: OrderPage[], withDescriptions = true): string {
  const text = pages
    .map(({ heading, lines }) =>
      [
        ...(heading ? [`${heading}:`] : []),
        ...lines.map(
          ({ qty, part_no, description }) =>
            `  ${qty} x ${part_no}${description && withDescriptions ? `  ${description}` : ''}`,
        ),
      ].join('\n'),
    )
    .join('\n\n')
  return withDescriptions && encodeURIComponent(text).length > LONGEST ? orderInText(pages, false) : text
}
