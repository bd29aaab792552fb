// Finds who was paid, by the bank's payments, and adds what the bank knows of these people.
import { writtenIn, type Cell } from '../session/index.ts'
import { assign } from '../theme/index.ts'
import { dateOf, emailOf, nameKey, payoutOf, phoneOf, tidy, zipOf } from './workbook/cells.ts'
import type { Line, Tab } from './workbook/tabs.ts'

/** What the import would write about a person. */
export interface PersonData {
  name: string
  /** The account at the bank to which the payouts go. */
  account_number: string | null
  email: string | null
  phone: string | null
  /** The date of birth. */
  dob: string | null
  address: string | null
  city: string | null
  state: string | null
  postal_code: string | null
}

/** Somebody whom the bank has paid, by the workbook of its payments. */
export interface PaidPerson {
  /** The payout account; of somebody who was paid without one, the name. */
  key: string
  name: string
  /** The payout account; null if the bank's sheet names none. */
  acct: string | null
  /** The dealerships where the person works, as the bank's sheet spells them. */
  dealers: string[]
  /** The day of the person's latest payment. */
  last: string
  /** The place of the person's latest payment on the bank's sheet. Of two payments on one day, the later row counts. */
  lastRow: number
  /** What the import would write about the person. */
  data: PersonData
}

/** What the workbook says about payments since the chosen day. */
export interface PaidSummary {
  people: PaidPerson[]
  /** How many payments count: those since the chosen day that haven't come back. */
  payments: number
  /** How many of the people are on a contact tab, too. */
  inContacts: number
  /** How many payments have a number that looks like a social security number where the payout account goes. */
  ssns: number
  /** The names on payments whose payout account can't be one, social security numbers aside. */
  others: string[]
  /** The names on payments that have come back. */
  returned: string[]
  /**
   * If the bank's sheet doesn't tell which payments have come back: the names on payments above zero, and on those below it. The rep says which of
   * the two were paid out, and may change that later. Null if the sheet tells.
   */
  unclear: { above: string[]; below: string[] } | null
  /** How many payments have no date. */
  undated: number
  /** Dates and amounts that can't be read, each with the person's name. */
  unread: string[]
}

type Address = Pick<PersonData, 'address' | 'city' | 'state' | 'postal_code'>

const addressOf = ({ street, city, state, zip }: Line): Address => ({
  address: tidy(street) || null,
  city: tidy(city) || null,
  state: tidy(state).toUpperCase() || null,
  postal_code: zipOf(zip),
})

const noAddress: Address = { address: null, city: null, state: null, postal_code: null }

/** Finds the payout account on a line of the bank's sheet; null if there is none. */
type AccountOf = (line: Line) => string | null

/** Finds the payout account on a line. An account that was typed as a number has lost its leading zeros, but another line may have it whole. */
function accountFinder(tabs: Tab[]): AccountOf {
  // The payout account as this line has it, perhaps without its leading zeros.
  const accountOn: AccountOf = ({ acct }) => {
    const payout = payoutOf(acct)
    return payout && 'account' in payout ? payout.account : null
  }
  const withoutZeros = (account: string) => account.replace(/^0+/, '')
  // Each payout account as written with its leading zeros, by the account without them.
  const longest = new Map<string, string>()
  for (const line of tabs.flatMap(({ lines }) => lines)) {
    const account = accountOn(line)
    if (account && account.length > (longest.get(withoutZeros(account))?.length ?? 0))
      longest.set(withoutZeros(account), account)
  }
  return line => {
    const account = accountOn(line)
    return account && longest.get(withoutZeros(account))!
  }
}

/** Whether a line is about a person: it has a name, and is no total. */
const isPersonLine = ({ name }: Line) => !/^$|^(grand |sub-?)?total\b/i.test(tidy(name))

const linesOf = (tabs: Tab[], kind: Tab['kind']): Line[] =>
  tabs.filter(tab => tab.kind === kind).flatMap(({ lines }) => lines.filter(isPersonLine))

/** Whether payouts are amounts above or below zero on the bank's sheet. Some banks write them with a minus. */
export type Side = 'above' | 'below'

/** On which side of zero an amount is; null without an amount, and `unread` for words that may say that the payment has come back. */
function sideOf({ amount }: Line): Side | 'unread' | null {
  // The amount without currency and points: digits, perhaps a sign, and any words.
  const written = writtenIn(amount).replace(/usd?|[^\p{L}\d\p{Pd}−(]/giu, '')
  if (!/[\p{L}1-9]/u.test(written)) return null
  if (/^\d+$/.test(written)) return 'above'
  return /^[\p{Pd}−(]+\d+$|^\d+[\p{Pd}−]$/u.test(written) ? 'below' : 'unread'
}

/** Words in place of an amount, or beside it, which say that the payment has come back. */
const returnedWords =
  /back|bounce|cancel|declin|denied|fail|not paid|\bnsf\b|refund|refus|reject|return|revers|stop|unpaid|void/i

/**
 * The payments on a tab. If none of its amounts can be read, for instance because the column says how people were paid, amounts count as blank there.
 * Otherwise nobody on the tab would count as paid. Payments that have come back by what the column says keep those words.
 */
function paymentsOn(tab: Tab): Line[] {
  const lines = linesOf([tab], 'payments')
  if (lines.some(line => !['unread', null].includes(sideOf(line)))) return lines
  return lines.map(line => (returnedWords.test(writtenIn(line.amount)) ? line : { ...line, amount: null }))
}

/**
 * On which side of zero the payouts are. Payments on the other side have come back. All tabs are looked at together, because returned payments may be
 * on a tab of their own. Null if some amounts are above zero, but not most: either the bank writes payouts below zero, or most have come back.
 */
function sideOfPayouts(lines: Line[]): Side | null {
  const on = (side: Side) => lines.filter(line => sideOf(line) === side).length
  if (!on('above')) return 'below'
  return on('above') > on('below') ? 'above' : null
}

/** Finds a person on the contact tabs, by the payout account or else by the name. A name that is there twice finds nobody. */
function contactFinder(tabs: Tab[], accountOf: AccountOf): (acct: string | null, name: string) => Line | undefined {
  const byAccount = new Map<string, Line>()
  const byName = new Map<string, Line | undefined>()
  for (const line of linesOf(tabs, 'contact')) {
    const acct = accountOf(line)
    const name = nameKey(tidy(line.name))
    if (acct && !byAccount.has(acct)) byAccount.set(acct, line)
    byName.set(name, byName.has(name) ? undefined : line)
  }
  return (acct, name) => byAccount.get(acct ?? '') ?? byName.get(nameKey(name))
}

/**
 * Everybody paid since a day, or ever, in the order in which the bank's sheet first names them. `chosen`: on which side of zero the payouts are, as
 * somebody has said for a sheet that doesn't tell.
 */
export function gather(tabs: Tab[], since: string, thisYear: number, chosen: Side | null = null): PaidSummary {
  // How many payments count, how many have a social security number or no date, and how many people are on a contact tab.
  const counts = { payments: 0, inContacts: 0, ssns: 0, undated: 0 }
  // The names on payments whose payout account can't be one, social security numbers aside, and on payments that have come back.
  const others: string[] = []
  const returned: string[] = []
  // Dates and amounts that can't be read, each with the person's name.
  const unread: string[] = []
  // The date in a cell. If something else stands there, it goes into `unread`, with the person's name.
  const dateIn = (cell: Cell | undefined, name: Cell | undefined) => {
    const date = dateOf(cell, thisYear)
    if (!date && writtenIn(cell)) unread.push(`${tidy(name)}: ${writtenIn(cell)}`)
    return date
  }
  const accountOf = accountFinder(tabs)
  // Everybody who was paid, by their key. `home`: the address that stands on a payment.
  const people = new Map<string, Omit<PaidPerson, 'data'> & { home: Address }>()
  const lines = tabs.flatMap(paymentsOn)
  // On which side of zero the payouts are, if the bank's sheet tells.
  const sideTold = sideOfPayouts(lines)
  // On which side of zero the payouts are; null if nobody can tell.
  const payoutSide = sideTold ?? chosen
  const namesBySide = { above: [] as string[], below: [] as string[] }
  for (const [row, line] of lines.entries()) {
    const side = sideOf(line)
    // Whether the payment is recent enough to count.
    const isInTime = (dateOf(line.date, thisYear) ?? '') >= since
    if (side === 'unread') {
      if (isInTime) unread.push(`${tidy(line.name)}: ${writtenIn(line.amount)}`)
      continue
    }
    if (side && isInTime) namesBySide[side].push(tidy(line.name))
    if (side && side !== payoutSide) {
      if (payoutSide && isInTime) returned.push(tidy(line.name))
      continue
    }
    const date = dateIn(line.date, line.name)
    if (!date && !writtenIn(line.date)) counts.undated += 1
    if (!date || date < since) continue
    counts.payments += 1
    const payoutAccount = payoutOf(line.acct)
    const name = tidy(line.name)
    if (payoutAccount && 'refused' in payoutAccount) {
      if (payoutAccount.refused === 'ssn') counts.ssns += 1
      else others.push(name)
    }
    const acct = accountOf(line)
    const key = acct ?? `n:${nameKey(name)}`
    const person = people.get(key) ?? { key, name, acct, dealers: [], last: '', lastRow: 0, home: noAddress }
    people.set(key, person)
    if (date >= person.last) assign(person, { name, last: date, lastRow: row })
    const dealer = tidy(line.dealer)
    if (dealer && !person.dealers.includes(dealer)) person.dealers.push(dealer)
    if (!person.home.address) person.home = addressOf(line).address ? addressOf(line) : noAddress
  }

  const contactOf = contactFinder(tabs, accountOf)
  const everybody = [...people.values()].map(({ home, ...person }): PaidPerson => {
    const contact = contactOf(person.acct, person.name)
    if (contact) counts.inContacts += 1
    const dealers = person.dealers.length ? person.dealers : [tidy(contact?.dealer)]
    return { ...person, dealers, data: { ...knownOf(person, contact, home), dob: dateIn(contact?.dob, person.name) } }
  })
  return {
    ...counts,
    others,
    returned,
    unclear: !sideTold && (namesBySide.above.length || namesBySide.below.length) ? namesBySide : null,
    unread,
    people: everybody,
  }
}

/** What the bank knows of a person, from the contact tab (`contact`). Without an address there, the one on a payment counts (`home`). */
function knownOf(
  { name, acct }: Pick<PaidPerson, 'name' | 'acct'>,
  contact: Line = {},
  home: Address,
): Omit<PersonData, 'dob'> {
  const theirs = addressOf(contact)
  return {
    name: tidy(contact.name) || name,
    account_number: acct,
    email: emailOf(contact.email),
    phone: phoneOf(contact.phone),
    ...(theirs.address ? theirs : home),
  }
}
