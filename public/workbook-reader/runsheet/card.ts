// Reads what a runsheet workbook says of the store itself, from its "Set Up Sheet" and its "Info Sheet".
import { isRemark, wholeZip } from '../../session/workbook/named.ts'
import type { Unit } from '../../session/workbook/figure.ts'
import { cell, figuresOn, namesOn, rowsNamed, setUpOf, type Rows, type WorkBook } from './cells.ts'
import { stemOf } from './identity.ts'

/** What a workbook says of its store. A text is empty where nothing was read. */
export interface Card {
  name: string
  account_no: string
  address: string
  city: string
  state: string
  postal_code: string
  phone: string
  /** The make of the cars that the store sells. */
  manufacturer: string
  /** The group of dealers that the store belongs to. */
  group_name: string
  /** How the store pays, in the words of the card. */
  terms: string
  /** The words that the card uses for the store's price list. */
  price_list: string
  service_manager: string
  service_manager_email: string
  parts_manager: string
  parts_manager_email: string
  accounting_contact: string
  accounting_email: string
  advisor_count: number | null
  technician_count: number | null
  /** What the store charges for an hour of work, in dollars. */
  labor_rate: number | null
  /** A fraction of the cost; 0 means sold at cost. */
  markup: number | null
  /** Set if the markup was taken from the "Pricing" tab, because the "Set Up Sheet" has none. */
  markupFrom?: 'pricing'
}

/** What was read, or the names of the workbook's tabs if none of them tells about the store. */
type CardReading =
  | {
      ok: true
      /** Whether there is a "Set Up Sheet", and an "Info Sheet". */
      su: boolean
      info: boolean
      card: Card
      /** Figures that can't be read, by tab and row. */
      unread: string[]
    }
  | { ok: false; sheets: string[] }

/** The numbers of the rows with this label in their first column. Fields are found by their labels, because templates have them in different rows. */
function labelled(rows: Rows, label: RegExp): number[] {
  return rows.slice(0, 40).flatMap((_, i) => (label.test(cell(rows, i + 1, 1)) ? i + 1 : []))
}

/** What a column holds in the first row with this label. */
const valueBeside = (rows: Rows, label: RegExp, column = 2): string => {
  const [row] = labelled(rows, label)
  return row ? cell(rows, row, column) : ''
}

const firstText = (...texts: string[]): string => texts.find(Boolean) ?? ''

/** Where a name or an address of a person should be, a 0 is a blank that a formula has copied. */
const person = (text: string): string => (text === '0' ? '' : text)

function headcount(text: string): number | null {
  const count = parseInt(text, 10)
  return count > 0 ? count : null
}

/** A markup as a fraction of the cost. A figure above 10 was written as a percentage. */
const asFraction = (markup: number): number => (markup > 10 ? Math.round(markup * 100) / 10_000 : markup)

/** The label of the markup. It may be in a cell where a figure is looked for. */
const markupLabel = /mark\s*-?\s*up/i

/** Reads the store's labor rate and its markup from the "Set Up Sheet". */
function ratesOn(setUp: Rows, unread: string[]): Pick<Card, 'labor_rate' | 'markup'> {
  const figureAt = figuresOn(setUp, 'Set Up Sheet', unread)
  const rateAt = (row: number, column: number, unit: Unit = 'share') =>
    markupLabel.test(cell(setUp, row, column)) ? null : figureAt(row, column, unit)
  const top = setUp.slice(0, 20).keys()
  /** The place of the row with the labor rate, counted from 0. */
  const at = [...top].find(i => /labor\s*rate/i.test(cell(setUp, i + 1, 1)))
  // The labor rate is in the third column and the markup in the fourth, or each one further on, where somebody has inserted a column. Then the fourth
  // holds a figure that is too large for a markup.
  const rateColumn = at !== undefined && !cell(setUp, at + 1, 3) && Number(cell(setUp, at + 1, 4)) > 100 ? 4 : 3
  const [labor_rate = null, markup = null] =
    at === undefined ? [] : [rateAt(at + 1, rateColumn, 'wage'), rateAt(at + 1, rateColumn + 1)]
  return { labor_rate, markup: markup === null ? markupBeside(setUp, rateAt) : asFraction(markup) }
}

/** The markup to the right of its label. Only the first cell there counts that isn't blank. */
function markupBeside(setUp: Rows, figureAt: (row: number, column: number) => number | null): number | null {
  for (let row = 1; row <= 20; row++) {
    for (let column = 1; column <= 12; column++) {
      if (!markupLabel.test(cell(setUp, row, column))) continue
      const right = [1, 2, 3, 4].find(places => cell(setUp, row, column + places))
      const figure = right === undefined ? null : figureAt(row, column + right)
      if (figure !== null) return asFraction(figure)
    }
  }
  return null
}

export function parseCard(book: WorkBook): CardReading {
  /** The rows of the two tabs that tell about the store. */
  const [setUpTab, infoTab] = [setUpOf(book)?.rows, rowsNamed(book, 'info sheet', () => true)]
  if (!setUpTab && !infoTab) return { ok: false, sheets: book.SheetNames }
  const [setUpRows, infoRows] = [setUpTab ?? [], infoTab ?? []]

  const unread: string[] = []
  /** The number beside a label on the "Info Sheet". Empty if a remark is there instead, or the template's instruction ("Start with …"). */
  const numberBeside = (label: RegExp) => {
    const [row = 0] = labelled(infoRows, label)
    const written = row ? namesOn(infoRows, 'Info Sheet', unread)(row, 2) : ''
    if (/^start with/i.test(written) || !isRemark(written)) return written.replace(/^start with.*/is, '')
    unread.push(`Info Sheet row ${row}: ${written}`)
    return ''
  }
  // The labels are just "Manager" and "Email": their order tells whose they are.
  const [managerRows, emailRows] = [labelled(infoRows, /^manager$/i), labelled(infoRows, /^e-?mail$/i)]
  /** The name and the mail address of one of the three contacts. */
  const contact = (place: number) => ({
    name: firstText(person(cell(infoRows, managerRows[place] ?? 0, 2)), person(cell(setUpRows, 3 + place, 4))),
    email: firstText(person(cell(infoRows, emailRows[place] ?? 0, 2)), person(cell(setUpRows, 3 + place, 8))),
  })
  const [service, parts, accounting] = [contact(0), contact(1), contact(2)]
  // The price list. On some templates, this cell names the store's own software instead, and doesn't count.
  const list = cell(setUpRows, 10, 8)

  return {
    ok: true,
    su: !!setUpTab,
    info: !!infoTab,
    unread,
    card: {
      name: valueBeside(infoRows, /^name of account/i),
      account_no: numberBeside(/^account\s*#/i),
      address: firstText(valueBeside(infoRows, /^address/i), valueBeside(setUpRows, /^address/i)),
      city: firstText(valueBeside(infoRows, /^city/i), valueBeside(setUpRows, /^address/i, 5)),
      postal_code: wholeZip(firstText(numberBeside(/^zip/i), valueBeside(setUpRows, /^zip/i))),
      phone: firstText(numberBeside(/^phone/i), valueBeside(setUpRows, /^address/i, 8)),
      state: valueBeside(setUpRows, /^state$/i),
      manufacturer: valueBeside(setUpRows, /^manufactur/i),
      group_name: valueBeside(setUpRows, /^group$/i),
      terms: valueBeside(setUpRows, /^pay\s*method$/i),
      price_list: firstText(
        valueBeside(infoRows, /^type\s*card/i),
        /operating system|dms/i.test(list) ? '' : list,
        cell(infoRows, 18, 2),
      ),
      service_manager: service.name,
      service_manager_email: service.email,
      parts_manager: parts.name,
      parts_manager_email: parts.email,
      accounting_contact: accounting.name,
      accounting_email: accounting.email,
      advisor_count: headcount(firstText(valueBeside(infoRows, /^#\s*advisors/i), cell(setUpRows, 6, 4))),
      technician_count: headcount(firstText(valueBeside(infoRows, /^#\s*technicians/i), cell(setUpRows, 6, 8))),
      ...ratesOn(setUpRows, unread),
    },
  }
}

/** The contacts that a card names, with the titles that the contacts of every new store have. */
export const contactsFromCard = (card: Card): { role_label: string; name: string; email: string }[] => [
  { role_label: 'Service Manager', name: card.service_manager, email: card.service_manager_email },
  { role_label: 'Parts Manager', name: card.parts_manager, email: card.parts_manager_email },
  { role_label: 'Accounting', name: card.accounting_contact, email: card.accounting_email },
]

/** Whether a text is an instruction of the blank template, which somebody has left where a name belongs. */
export const isTemplateText = (text: string): boolean => /fill\s*(this\s*)?in|info\s*sheet/i.test(text)

export const cardName = ({ name }: Pick<Card, 'name'>, file: string): string =>
  name && !isTemplateText(name) ? name : stemOf(file)

/** Words in the names of files that are no store's card. */
const junk = [
  /revenue report|roll ?up|v&o revenue|all ?accounts|grand total|territory (summary|total)|spiff sheet/i,
  /template|prototype|zz ?master|master runsheet|runsheet (auto|manual) rev|^(zz|master)\b|^\d+ ?month/i,
]

/** Whether a file is no store's card: sums, reports and templates are kept in the same folders. */
export const isJunk = (file: string): boolean => junk.some(words => words.test(file))
