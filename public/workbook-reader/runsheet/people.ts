// Reads who earns incentives at a store, from the tab that has "spiff" in its name.
import { norm } from '../../session/names.ts'
import { writtenIn } from '../../session/workbook/figure.ts'
import { isPayoutAccount } from '../../session/workbook/named.ts'
import { rowsOf } from '../../session/workbook/workbook.ts'
import { splitAddress } from './addresses.ts'
import { cell, type Rows, type Unread, type WorkBook } from './cells.ts'
import { ageOf, byYear, type Age } from './identity.ts'
import type { parseVisits } from './visits.ts'

/** Somebody who earns incentives at the store. */
interface SpiffPerson {
  name: string
  employee_id: string
  kind: 'advisor' | 'technician'
  /** The person's place under the heading, counted from 0. */
  sort: number
  /** The person's payout account; empty if none is certain. */
  account_number: string
  address: string
  city: string
  state: string
  postal_code: string
}

/** What a tab with "spiff" in its name says. */
export interface Spiff {
  ok: true
  /** The name of the tab. */
  sheetName: string
  people: SpiffPerson[]
  /** Notes that somebody typed among the names. */
  ignored: string[]
  /** Groups of people (`Block`) whose column of payout accounts has an unusual heading, and was found by what it holds. */
  rescued: { kind: SpiffPerson['kind']; header: string; col: number }[]
  /** How many of the people are advisors, and how many technicians. */
  advisors: number
  technicians: number
  /** What is in the place of a payout account and can't be one, by tab and row. */
  unread: string[]
}

/** Headings over a column of names. */
const nameHeading = /^(service\s*writer|advisor|technician|tech|name)$/i
/** Headings over the names of technicians. */
const technicianHeading = /^tech/i
/** Headings over the names of advisors. */
const advisorHeading = /^(service\s*writer|advisor)$/i

/** A heading over names, and the people under it, up to the next heading. */
interface Block {
  /** The row of the heading above the people, and the last row that may have a person under it. */
  headRow: number
  lastRow: number
  kind: SpiffPerson['kind']
  nameColumn: number
  /** The columns of payout accounts and of addresses; 0 for a column that is missing. */
  payoutColumn: number
  addressColumn: number
}

function blocksOf(rows: Rows): Block[] {
  const columnIn = (row: number, heading: RegExp) =>
    (rows[row - 1] ?? []).findIndex((_, i) => heading.test(cell(rows, row, i + 1))) + 1
  /** The numbers of the rows that have a heading over names. */
  const heads = rows.flatMap((_, i) => (columnIn(i + 1, nameHeading) ? i + 1 : []))
  return heads.map((row, i) => {
    const nameColumn = columnIn(row, nameHeading)
    const heading = cell(rows, row, nameColumn)
    const isTechnician = technicianHeading.test(heading) || (i > 0 && !advisorHeading.test(heading))
    return {
      headRow: row,
      lastRow: (heads[i + 1] ?? rows.length + 1) - 1,
      kind: isTechnician ? 'technician' : 'advisor',
      nameColumn,
      payoutColumn: columnIn(row, /^(account\s*number|ssn)$/i),
      addressColumn: columnIn(row, /^address$/i),
    }
  })
}

const isNineDigits = (text: string) => /^\d{9}$/.test(text.replace(/[\s-]/g, ''))
/** Whether a text may be a payout account, and isn't a social security number. */
const looksLikeAccount = (text: string) => /^\d[\d\s-]{9,}$/.test(text) && !isNineDigits(text)

/** The column beside the names, if it holds payout accounts under whatever heading; else 0. */
function payoutsBeside(rows: Rows, { headRow, lastRow, nameColumn }: Block): number {
  if (nameColumn < 2) return 0
  const texts = rows.slice(headRow, lastRow).flatMap((_, i) => cell(rows, headRow + 1 + i, nameColumn - 1) || [])
  /** How many of the texts look like payout accounts. */
  const accounts = texts.filter(looksLikeAccount).length
  return accounts >= 3 && accounts >= texts.length * 0.6 ? nameColumn - 1 : 0
}

/**
 * The payout account on a row. Money goes to exactly this number, so none is better than a doubtful one. Where the column is not clearly headed, nine
 * digits are a social security number, which nobody may keep.
 */
function payoutAccount(
  rows: Rows,
  row: number,
  { headRow, payoutColumn }: Block,
  unread: (written: string) => void,
): string {
  const written = writtenIn(rows[row - 1]?.[payoutColumn - 1])
  if (isNineDigits(written) && !/^account/i.test(cell(rows, headRow, payoutColumn))) return ''
  if (isPayoutAccount(written)) return written
  if (written && written !== '0') unread(written)
  return ''
}

export function splitEmployeeId(text: string): { name: string; employee_id: string } {
  const [, name, employee_id] = /^(.*?)[\s,]+(\d[\d-]{5,})$/s.exec(text.trim()) ?? []
  return name === undefined ? { name: text.trim(), employee_id: '' } : { name: name.trim(), employee_id: employee_id! }
}

/** Whether a text in the column of names is no person's name, but a total, the title of a manager who has to sign, or a text without letters. */
const isNobody = (text: string) =>
  /^((dealership\s*|grand\s*)?total|(svc\.?|parts)\s*mngr\.?$)/i.test(text) || !/\p{L}/u.test(text)

const isName = (text: string) => text.length <= 40 && text.split(/\s+/).length <= 4 && !/[.!?]$/.test(text)

type Reading = Spiff | (Unread & { sheetName?: string })

const keyOf = ({ kind, name }: Pick<SpiffPerson, 'kind' | 'name'>) => `${kind} ${norm(name)}`

/** A payout account, whose it is, and in which row of which tab. */
interface PayoutAccount {
  personKey: string
  account: string
  place: string
}

/** Reads the people from the newest "spiff" tab that lists anybody. `year` is the workbook's own, for tabs that name none. */
export function parseSpiff(book: WorkBook, year: number): Reading {
  const inOrder = byYear(year)
  /** The names of the "spiff" tabs, the newest first. */
  const tabs = book.SheetNames.filter(name => /spiff/i.test(name)).sort((a, b) => inOrder(b, a))
  /** The payout accounts on each tab, in the order of `tabs`. */
  const payoutAccounts: PayoutAccount[][] = tabs.map(() => [])
  const readings = tabs.map((tab, i) => peopleOn(book, tab, payoutAccounts[i]!))
  /** What was read from the newest spiff tab that lists anybody. */
  const read = readings.find(each => each.ok && each.people.length) ?? readings[0]
  if (!read?.ok) return read ?? { ok: false, why: 'no spiff tab' }
  /** The payout accounts on all spiff tabs of the same year as the tab that was read. */
  const accountsOfYear = payoutAccounts.filter((_, i) => !inOrder(tabs[i]!, read.sheetName)).flat()
  for (const person of read.people) {
    const own = accountsOfYear.filter(({ personKey }) => personKey === keyOf(person))
    /** Whether the spiff tabs from the same year as the tab that was read give this person no more than one payout account. */
    const isOne = new Set(own.map(({ account }) => account.replace(/\D/g, ''))).size < 2
    person.account_number = (isOne && own[0]?.account) || ''
    // If the spiff tabs of one year have several payout accounts for this person, nobody can tell which one is right. The person then gets none, and
    // all are listed.
    const found = own.map(({ account, place }) => `••••${account.slice(-4)} on ${place}`)
    if (!isOne) read.unread.push(`payout account of ${person.name}: ${found.join(', ')}`)
  }
  return read
}

/** Who earns incentives at a store, and how old its workbook is. The tab of the people may be all that tells the age, so both are read together. */
export function peopleAndAge(
  book: WorkBook,
  visits: ReturnType<typeof parseVisits>,
  file: string,
  thisYear: number,
): { spiff: Reading; age: Age } {
  const [calls, day] = visits.ok ? [visits.visits] : [[], visits.day]
  const spiff = parseSpiff(book, ageOf(calls, file, thisYear).year || thisYear)
  return { spiff, age: ageOf(calls, file, thisYear, [day ?? '', spiff.sheetName ?? '']) }
}

function peopleOn(book: WorkBook, sheetName: string, payoutAccounts: PayoutAccount[]): Reading {
  const rows = rowsOf(book.Sheets[sheetName]!, () => true)
  const blocks = blocksOf(rows)
  if (!blocks.length) return { ok: false, why: 'found the tab, but no header row it recognises', sheetName }

  const spiff: Spiff = {
    ok: true,
    sheetName,
    people: [],
    ignored: [],
    rescued: [],
    advisors: 0,
    technicians: 0,
    unread: [],
  }
  /** The people who were read already, each by kind and name. */
  const knownPeople = new Set<string>()
  for (const block of blocks) {
    const { headRow, lastRow, kind } = block
    if (!block.payoutColumn && (block.payoutColumn = payoutsBeside(rows, block)))
      spiff.rescued.push({ kind, header: cell(rows, headRow, block.payoutColumn), col: block.payoutColumn })
    let sort = 0
    for (let row = headRow + 1; row <= lastRow; row++) {
      const text = cell(rows, row, block.nameColumn)
      const { name, employee_id } = splitEmployeeId(text)
      if (isNobody(text) || isNobody(name)) continue
      if (!isName(name)) {
        spiff.ignored.push(text)
        continue
      }
      const key = keyOf({ kind, name })
      const account = payoutAccount(rows, row, block, written =>
        spiff.unread.push(`${sheetName} row ${row}: ${written}`),
      )
      if (account) payoutAccounts.push({ personKey: key, account, place: `${sheetName} row ${row}` })
      if (knownPeople.has(key)) continue
      knownPeople.add(key)
      spiff.people.push({
        name,
        employee_id,
        kind,
        sort: sort++,
        account_number: account,
        ...splitAddress(cell(rows, row, block.addressColumn)),
      })
    }
  }
  spiff.advisors = spiff.people.filter(({ kind }) => kind === 'advisor').length
  spiff.technicians = spiff.people.length - spiff.advisors
  return spiff
}
