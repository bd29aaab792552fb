// Decides what becomes of each card, which is what a runsheet says of one store: a new account, an update, or a second store of the same name.
import { custKey, norm } from '../../session/index.ts'
import { assign } from '../../theme/index.ts'
import type { CardReading } from '../../workbook-reader/file.ts'
import { byAge, copiedFor, stemOf, type Age } from '../../workbook-reader/runsheet/identity.ts'
import type { Account, page, Settings } from '../state.ts'
import { matchList } from './price-list.ts'
import { cardConflicts, type Conflict } from './settings.ts'

interface Skipped {
  file: string
  name?: string
  skip: string
}

export interface Reviewed extends CardReading {
  skip?: undefined
  file: string
  /** The id of the account or request that the card makes, so that sending it again makes no second one. */
  id: string
  /** Ticked for the import. */
  use: boolean
  /** What the account is called once it is imported. */
  name: string
  /** The account that the card updates; null if it makes a new one. */
  exists: Known | null
  /**
   * An account of the same name or number. The card makes a second store beside it, as `secondName`, unless somebody chooses to update that account.
   */
  twin: Account | null
  secondName: string
  list: string | null
  /** The price list that the account has already. */
  listOnFile: string | null
  /** Whether the account number was typed in the review, and not read from the card. */
  noTyped: boolean
  /** Whether the card's settings are to replace those on file. */
  replace: boolean
  /**
   * Whether the card is of an earlier year and its store is set up already. Then only its calls are imported, unless somebody chooses all of it
   * (`isWhole`).
   */
  isOld: boolean
  isWhole: boolean
  /** Whether people are removed whom the card's spiff tab doesn't list; and whether the card's payout accounts replace those on file. */
  leavers: boolean
  payouts: boolean
  /** What became of the card; blank until it is imported. */
  done: '' | 'imported' | 'sent for approval' | 'waiting for approval'
}

export type ReviewRow = Skipped | Reviewed

/** `account_no`: the number of an account that this import has made, because its settings may not be saved yet. */
export type Known = Account & { account_no?: string }

/** What the page knows of the accounts. */
export interface OnFile {
  accounts: Known[]
  settings: Map<string, Settings>
  lists: (typeof page)['LISTS']
  territory: string | undefined
  /** Whether a workbook is of an earlier year, and the account is set up already. */
  isPast: (account: string, age: Age) => boolean
}

const numberOnFile = (account: Known | null, { settings }: OnFile): string =>
  (settings.get(account?.id ?? '')?.account_no ?? account?.account_no ?? '').trim()

export const onFileNo = ({ exists }: Reviewed, onFile: OnFile): string => numberOnFile(exists, onFile)

/** Possible names for a second store. That of the file comes first, because reps name the location there. */
const secondNames = ({ name, card }: CardReading, file: string): string[] =>
  [stemOf(file), `${name} ${card.account_no}`, `${name} (${card.account_no})`].filter(
    wanted => wanted && norm(wanted) !== norm(name),
  )

/**
 * Finds the account that a card belongs to. If the account of that name has another number, the card is a second store, which an earlier import may
 * have made already.
 */
function accountOf(reading: CardReading, file: string, onFile: OnFile) {
  const find = (name: string) => onFile.accounts.find(account => norm(account.name) === norm(name)) ?? null
  // The stores of a chain's workbook share its number, which therefore can't tell them apart.
  const number = reading.store === null ? custKey(reading.card.account_no) : ''
  const same = find(reading.name)
  const stored = custKey(numberOnFile(same, onFile))
  if (!same || !number || !stored || number === stored) return { exists: same, twin: null, secondName: reading.name }
  const names = secondNames(reading, file)
  const made = names.map(find).find(account => account && custKey(numberOnFile(account, onFile)) === number)
  if (made) return { exists: made, twin: null, secondName: made.name }
  return { exists: null, twin: same, secondName: names.find(name => !find(name)) ?? names.at(-1)! }
}

/**
 * For a card that makes a new store: the account on file, or the other card, with the same customer number. The stores of a chain's workbook share
 * theirs, and are left out.
 */
export function sameNumber(
  row: Reviewed,
  rows: ReviewRow[],
  onFile: OnFile,
): { name: string; account?: Known } | undefined {
  const number = row.exists || row.store !== null ? '' : custKey(row.card.account_no)
  if (!number) return undefined
  const isOther = (each: Reviewed) =>
    each !== row &&
    each.use &&
    each.store === null &&
    norm(each.name) !== norm(row.name) &&
    custKey(each.card.account_no) === number
  const account = onFile.accounts.find(each => custKey(numberOnFile(each, onFile)) === number)
  return account ? { name: account.name, account } : rows.filter(isReviewed).find(isOther)
}

/** Other workbooks of the same store. While there is no account, the number tells stores of one name apart. */
function othersOf(row: Reviewed, rows: ReviewRow[]): Reviewed[] {
  const [name, number] = [norm(row.name), custKey(row.card.account_no)]
  const isSame = ({ exists, card, ...each }: Reviewed) =>
    exists && row.exists
      ? exists.id === row.exists.id
      : norm(each.name) === name && (!number || [number, ''].includes(custKey(card.account_no)))
  return rows.filter(isReviewed).filter(each => each !== row && isSame(each))
}

/** The newest workbook of the same store, if it is newer than this one. Only the newest is imported whole; the others bring only their calls. */
export const newerOf = (row: Reviewed, rows: ReviewRow[]): Reviewed | undefined =>
  othersOf(row, rows)
    .filter(({ use, age }) => use && byAge(age, row.age) > 0)
    .toSorted((one, other) => byAge(other.age, one.age))[0]

/** Whether a card brings more than its calls. */
export const isTakenWhole = (row: Reviewed, rows: ReviewRow[]): boolean => row.isWhole && !newerOf(row, rows)

/** Whether somebody may choose to import more of a card than its calls. */
export const offersMore = (row: Reviewed, rows: ReviewRow[]): boolean => row.isOld && !row.done && !newerOf(row, rows)

const copyWords = ({ name }: { name: string }): string =>
  `its file name says ${name}: correct the file name, or its Info Sheet`

/**
 * Skips a workbook that was copied for another store and still names the old one. Either its file is named after another store of this import, or the
 * old store has a workbook of its own with the same number and year.
 */
export function withoutCopies(row: ReviewRow, _: number, rows: ReviewRow[]): ReviewRow {
  const isOwn = ({ file, name }: Reviewed) => norm(stemOf(file)) === norm(name)
  if (!isReviewed(row) || row.store !== null || isOwn(row)) return row
  const { file, name, card, age } = row
  const number = custKey(card.account_no)
  // If the file is named after a store with the same number, it may be that store's own workbook and no copy. So cards with this number are left out.
  const others = rows.filter(isReviewed).filter(each => !number || custKey(each.card.account_no) !== number)
  const meant = copiedFor(file, name, row, others)
  if (meant) return { file, name, skip: copyWords(meant) }
  const isSame = (each: Reviewed) =>
    (!age.year || each.age.year === age.year) && custKey(each.card.account_no) === number
  const own = othersOf(row, rows).find(each => isOwn(each) && isSame(each))
  return own ? { file, name, skip: `that is ${own.file}: correct this file's name, or its Info Sheet` } : row
}

function listsOf(card: CardReading['card'], exists: Account | null, { settings, lists }: OnFile) {
  const stored = settings.get(exists?.id ?? '')?.price_list_id
  const listOnFile = lists.find(({ id }) => id === stored)?.id ?? null
  return { listOnFile, list: listOnFile ?? matchList(card.price_list, lists)?.id ?? null }
}

function ageFlags({ age }: CardReading, exists: Account | null, { isPast }: OnFile) {
  const isOld = !!exists && isPast(exists.id, age)
  return { isOld, isWhole: !isOld }
}

export function review(reading: CardReading, file: string, onFile: OnFile): ReviewRow {
  const found = accountOf(reading, file, onFile)
  const { exists, secondName } = found
  if (exists?.territory_id && exists.territory_id !== onFile.territory)
    return { file, name: secondName, skip: 'already in another territory' }
  const other = reading.store === null && copiedFor(file, reading.name, exists, onFile.accounts)
  if (other) return { file, name: secondName, skip: copyWords(other) }
  return {
    ...reading,
    ...listsOf(reading.card, exists, onFile),
    ...found,
    file,
    id: crypto.randomUUID(),
    use: true,
    name: secondName,
    noTyped: false,
    replace: false,
    ...ageFlags(reading, exists, onFile),
    leavers: true,
    payouts: true,
    done: '',
  }
}

/** Turns a card from a second store into an update of its `twin`, or back. */
export function turnTwin(row: Reviewed, onFile: OnFile): void {
  row.exists = row.exists ? null : row.twin
  row.name = row.exists ? row.exists.name : row.secondName
  assign(row, listsOf(row.card, row.exists, onFile), ageFlags(row, row.exists, onFile))
}

/** Looks again for a card's account: somebody else, or another card, may have made one of that name since it was read. */
export function findAccountAgain(row: Reviewed, onFile: OnFile): void {
  if (row.exists || !onFile.accounts.some(({ name }) => norm(name) === norm(row.name))) return
  const found = accountOf(row, row.file, onFile)
  const territory = found.exists?.territory_id
  if (territory && territory !== onFile.territory) return
  const { listOnFile } = listsOf(row.card, found.exists, onFile)
  assign(row, found, { name: found.secondName, listOnFile, list: listOnFile ?? row.list })
}

export const conflictsOf = ({ card, spiff, exists }: Reviewed, { settings }: OnFile): Conflict[] =>
  exists ? cardConflicts(card, spiff, settings.get(exists.id)) : []

export const isReviewed = (row: ReviewRow): row is Reviewed => row.skip === undefined
export const ticked = (rows: ReviewRow[]): Reviewed[] => rows.filter(isReviewed).filter(({ use, done }) => use && !done)
