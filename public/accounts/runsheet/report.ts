// The message about a workbook that was dropped on an open account: what was read from it, and what somebody should look at before the save.
import { norm, unreadWords, usDate } from '../../session/index.ts'
import { counted, html, type Markup } from '../../theme/index.ts'
import { isTemplateText, type Card } from '../../workbook-reader/runsheet/card.ts'
import type { Unread } from '../../workbook-reader/runsheet/cells.ts'
import type { Spiff } from '../../workbook-reader/runsheet/people.ts'
import type { Priced, Pricing } from '../../workbook-reader/runsheet/pricing.ts'
import type { Shelf } from '../../workbook-reader/runsheet/shelf.ts'
import type { Age } from '../../workbook-reader/runsheet/identity.ts'
import type { parseVisits } from '../../workbook-reader/runsheet/visits.ts'
import { dateNotes, readNotes } from '../bulk/log-lines.ts'
import { CARD_FIELD_LABEL } from '../bulk/settings.ts'
import { accountChangeWords, type accountChanges } from '../people/roster.ts'
import { isWithheld } from '../state.ts'

/** A value of the workbook that was not taken, because the account has another one; written as the settings form would show it. */
export interface Kept {
  /** The column of the account's settings, and the workbook's value for it. */
  k: string
  v: string
}

/** What was read from a workbook, and what it has changed on the open account's page: all that the message about the import needs. */
export interface CardImport {
  file: string
  /** The open account's name. */
  accountName: string
  /** What the workbook says of the store itself: its number, address, terms and contacts, for instance. */
  card: Card
  /** Whether the workbook has a "Set Up Sheet" (`su`), and an "Info Sheet". */
  su: boolean
  info: boolean
  /** The price list that the workbook names; null if it names none that is known here. */
  list: { id: string; name: string } | null
  /** The shelf as the workbook lists it, or why it can't be read. */
  shelf: Shelf | Unread
  /** The workbook's Pricing tab, and how well it fits the shelf. */
  pricing: Pricing | Unread
  priced: Priced
  /** The people on the workbook's spiff tab. */
  spiff: Spiff | Unread
  /** The store's past calls, or why they can't be read. */
  visits: ReturnType<typeof parseVisits>
  /** The year that the workbook is for, and the day of its newest call. */
  age: Age
  /** The workbook's values that were not taken, because the account has others. */
  notTaken: Kept[]
  /** Cells that can't be read, by tab and row. */
  unread: string[]
  /** How many lines the shelf has after the import. */
  lines: number
  /** What came off the account because the workbook doesn't list it: part numbers of shelf lines, and names of people. */
  gone: { lines: string[]; people: string[] }
  /** People for whom the workbook has another payout account. */
  moved: ReturnType<typeof accountChanges>
}

/** The store's name in the workbook; blank if nobody has replaced the words that the blank template has there. */
export const nameOnCard = ({ name }: Card): string => (isTemplateText(name) ? '' : name)

/** Joins those texts that are not blank. */
const joined = (texts: (string | number | null | false)[], between: string) =>
  texts.filter(text => text !== null && text !== '' && text !== false).join(between)
const quoted = (texts: string[]) => texts.map(text => `“${text}”`).join(', ')
const oneOrMany = (n: number, one: string, many: string) => (n === 1 ? one : many)
const whyNothingRead = ({ why }: Unread) => `— (${why})`

function pricingWords({ pricing, priced, lines }: CardImport): string {
  if (!pricing.ok) return whyNothingRead(pricing)
  const { hasTime, legendRow, skipped } = pricing
  return [
    `${priced.matched} of ${lines} product lines priced`,
    hasTime &&
      legendRow &&
      `labor time read above row ${legendRow}, below that the sheet reuses the column for its times legend`,
    skipped.length && `${counted(skipped.length, 'row')} below the list ignored (${skipped.join(', ')})`,
  ]
    .filter(Boolean)
    .join('; ')
}

function visitWords({ visits }: Pick<CardImport, 'visits'>): string {
  if (!visits.ok) return [whyNothingRead(visits), ...readNotes(visits)].join('; ')
  const [first, last] = [visits.visits[0]!, visits.visits.at(-1)!]
  const calls = `${counted(visits.visits.length, 'past visit')}, ${usDate(first.visit_date)} to ${usDate(last.visit_date)}`
  return [calls, ...dateNotes(visits)].join('; ')
}

/** The rows of the table in the message about an import: what the workbook says of the store, such as its terms and its past calls. */
function importedRows(taken: CardImport): [string, string | number | null][] {
  // `card`: what the workbook says of the store itself. `list`: the price list that it names. `spiff`: the people on its spiff tab.
  const { card, list, spiff } = taken
  const { advisor_count: advisorCount, technician_count: technicianCount, markup } = card
  return [
    ['Price list', list?.name ?? card.price_list],
    ['Account #', card.account_no],
    ['Terms', card.terms],
    ['Manufacturer', card.manufacturer],
    ['Group', card.group_name],
    ['Address', joined([card.address, card.city, card.state, card.postal_code], ', ')],
    ['Phone', card.phone],
    ['Service manager', joined([card.service_manager, card.service_manager_email], ' · ')],
    ['Parts manager', joined([card.parts_manager, card.parts_manager_email], ' · ')],
    ['Accounting', joined([card.accounting_contact, card.accounting_email], ' · ')],
    [
      'Headcount',
      joined(
        [
          advisorCount && counted(Number(advisorCount), 'advisor'),
          technicianCount && counted(Number(technicianCount), 'tech'),
        ],
        ' · ',
      ),
    ],
    ['Labor rate', card.labor_rate],
    [
      'Parts markup',
      markup === null ? null : `${markup} — retail is cost + incentives, times ${(1 + markup).toFixed(2)}`,
    ],
    ['Pricing tab', pricingWords(taken)],
    [
      'Spiff tab',
      spiff.ok
        ? `${counted(spiff.advisors, 'advisor')}, ${counted(spiff.technicians, 'technician')}`
        : whyNothingRead(spiff),
    ],
    ['Visit history', visitWords(taken)],
  ]
}

/** What messages call a setting. `key`: its column. */
const fieldWords = (key: string) =>
  key === 'price_list_id' ? 'price list' : (CARD_FIELD_LABEL[key as keyof typeof CARD_FIELD_LABEL] ?? key)

const goneNotes = ({ gone: { lines, people }, moved }: CardImport): (Markup | false)[] => [
  lines.length > 0 &&
    html`<b>${counted(lines.length, 'line')} came off the shelf</b>, because the card does not list ${oneOrMany(lines.length, 'it', 'them')}:
      ${lines.join(', ')}. Add back what this account still carries.`,
  people.length > 0 &&
    html`<b>${counted(people.length, 'person', 'people')} came off</b>, because the spiff tab does not list them any more: ${people.join(', ')}.`,
  moved.length > 0 &&
    html`<label class="tick"><input type="checkbox" checked> <span>Change ${accountChangeWords(moved)}</span></label>`,
]

/** Names the shelf's parts that have no row on the Pricing tab, and the rows there whose part is not on the shelf. */
function shelfNotes({ shelf, pricing, priced }: CardImport): (Markup | false)[] {
  if (!shelf.ok) return []
  if (!pricing.ok)
    return [
      html`<b>No incentives were read</b> — ${pricing.why}. Nothing on the shelf got an advisor, tech or ALT rate.`,
    ]
  const { noPricingRow: unpriced, noShelfLine: unused } = priced
  return [
    unpriced.length > 0 &&
      html`<b>${unpriced.length} shelf ${oneOrMany(unpriced.length, 'part has', 'parts have')} no row on the Pricing tab</b>, so
        ${oneOrMany(unpriced.length, 'it pays', 'they pay')} nobody: ${unpriced.join(', ')}.`,
    unused.length > 0 &&
      html`<b>${unused.length} Pricing ${oneOrMany(unused.length, 'row names', 'rows name')} a part this account does not carry</b>, so
        ${oneOrMany(unused.length, 'it was', 'they were')} not imported: ${unused.join(', ')}.`,
  ]
}

function priceListNote({ card, list }: CardImport): Markup | false {
  if (list)
    return (
      isWithheld(list.id) &&
      html`<b>This territory does not carry the price list that the card names:</b> “${list.name}”. Only an admin can choose it.`
    )
  return card.price_list
    ? html`<b>The card names a price list that does not exist here:</b> “${card.price_list}”. Import that master sheet first, or pick the right list below.`
    : html`<b>Set Up Sheet H10 is empty</b>, so the card does not say which price list this account is on.`
}

function spiffNotes({ spiff }: CardImport): (Markup | false)[] {
  if (!spiff.ok) return []
  // `rescued`: columns of payout account numbers that have an unknown heading or none at all. `ignored`: notes among the names.
  const { rescued, ignored } = spiff
  const headers = rescued.map(
    ({ kind, header }) => `${kind} block heads it ${header ? `“${header}”` : 'with nothing at all'}`,
  )
  return [
    rescued.length > 0 &&
      html`<b>Payout account column read by its contents</b> — the ${headers.join(', ')}, which is not a header this recognises.
        The column beside the names holds account numbers, so it was used. Worth a glance.`,
    ignored.length > 0 &&
      html`<b>${counted(ignored.length, 'row')} on the spiff tab ${oneOrMany(ignored.length, 'was', 'were')} skipped</b> — notes typed into the name column
        rather than people: ${quoted(ignored)}.`,
  ]
}

function importNotes(taken: CardImport): (Markup | false)[] {
  // `hasSetUpSheet`, `hasInfoSheet`: whether the workbook has a "Set Up Sheet", and an "Info Sheet".
  const { card, notTaken, unread, su: hasSetUpSheet, info: hasInfoSheet, accountName } = taken
  const name = nameOnCard(card)
  return [
    ...goneNotes(taken),
    unread.length > 0 && html`<b>${unreadWords(unread)}.</b> The account keeps what it has there.`,
    notTaken.length > 0 &&
      html`<b>Kept ${counted(notTaken.length, 'value')} already set on this account</b>
        (${notTaken.map(({ k }) => fieldWords(k)).join(', ')}) rather than the card's.
        <span id="cardInstead"><button type="button" class="link">Use the card's values instead</button>.</span>`,
    !!(card.service_manager || card.parts_manager) &&
      html`<b>Check the two managers.</b> The card labels both of them just "Manager" — it never says which is service and which is parts.
        The first went into <b>Service</b> and the second into <b>Parts</b>; swap them if that is backwards.`,
    !card.account_no &&
      html`<b>No account number on this card.</b> Request it — invoicing will need it. Saving without one is fine.`,
    priceListNote(taken),
    ...shelfNotes(taken),
    hasSetUpSheet &&
      card.labor_rate === null &&
      card.markup === null &&
      html`<b>Set Up Sheet row 9 gave no labor rate or markup</b>, so nothing at this account can price out until they are filled in.`,
    !!name &&
      norm(name) !== norm(accountName) &&
      html`<b>The card calls this account "${name}"</b>, but you opened "${accountName}". Nothing was renamed — check you have the right card.`,
    !hasSetUpSheet &&
      html`<b>No Set Up Sheet</b> — price list, state, manufacturer, group and terms could not be read.`,
    !hasInfoSheet && html`<b>No Info Sheet</b> — account number, address, city, ZIP and phone could not be read.`,
    ...spiffNotes(taken),
  ]
}

/** The message after a workbook of an earlier year was read: only its calls were taken. */
export const callsOnlyReport = ({ file, age, visits }: Pick<CardImport, 'file' | 'age' | 'visits'>): Markup => html`
  <p>Read the calls on <b>${file}</b>: ${visitWords({ visits })}.<span class="untilSaved"> <b>Nothing is saved until you press Save.</b></span></p>
  ${!!visits.unread?.length && html`<p><b>${unreadWords(visits.unread)}.</b></p>`}
  <p>It is from ${age.year}, so prices, shelf and people stay as they are.
    <button type="button" id="cardWhole" class="link">Take them from this workbook anyway</button>.</p>`

export const reportOf = (taken: CardImport): Markup => html`
  <p>Read from <b>${taken.file}</b><span class="untilSaved"> — filled into the form below. <b>Nothing is saved until you press Save.</b></span></p>
  <table data-nosort><tbody>${importedRows(taken).map(
    ([label, value]) =>
      html`<tr><th scope="row">${label}</th><td>${value === null || value === '' ? '—' : value}</td></tr>`,
  )}</tbody></table>
  ${importNotes(taken).map(note => note && html`<p>${note}</p>`)}`
