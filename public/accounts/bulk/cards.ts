// What each card on the review becomes: a new account, an update, or another store beside one of the same name.
import { custKey, norm } from '../../session/index.ts'
import { assign } from '../../theme/index.ts'
import type { CardReading } from '../../workbook-reader/file.ts'
import { byAge, copiedFor, stemOf, type Age } from '../../workbook-reader/runsheet/says.ts'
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
  /** Of the account or the request that it makes: however often it is sent, it is the same one. */
  id: string
  /** Ticked for the import. */
  use: boolean
  /** What the account is called once it is imported. */
  name: string
  /** The account that it updates. */
  exists: Known | null
  /** The account of the same name beside which it is another store, and what it is called then. */
  twin: Account | null
  secondName: string
  list: string | null
  /** The price list that the account has already. */
  listOnFile: string | null
  /** Somebody typed the account number. */
  noTyped: boolean
  /** The card's settings replace those on file. */
  replace: boolean
  /** It is of an earlier year, and the store stands already: its calls come alone, unless somebody wants it `isWhole`. */
  isOld: boolean
  isWhole: boolean
  /** Whoever its spiff tab doesn't list goes, and its payout accounts replace those on file. */
  leavers: boolean
  payouts: boolean
  /** What became of it; nothing until then. */
  done: '' | 'imported' | 'sent for approval' | 'waiting for approval'
}

export type ReviewRow = Skipped | Reviewed

/** `account_no` is known of one that these cards have made: its settings may not stand yet. */
export type Known = Account & { account_no?: string }

/** What the page knows of the accounts. */
export interface OnFile {
  accounts: Known[]
  settings: Map<string, Settings>
  lists: (typeof page)['LISTS']
  territory: string | undefined
  /** Whether an account stands already, and a workbook of that age is of an earlier year. */
  isPast: (account: string, age: Age) => boolean
}

const numberOnFile = (account: Known | null, { settings }: OnFile): string =>
  (settings.get(account?.id ?? '')?.account_no ?? account?.account_no ?? '').trim()

export const onFileNo = ({ exists }: Reviewed, onFile: OnFile): string => numberOnFile(exists, onFile)

/** The file is where a rep names the rooftop. */
const secondNames = ({ name, card }: CardReading, file: string): string[] =>
  [stemOf(file), `${name} ${card.account_no}`, `${name} (${card.account_no})`].filter(
    wanted => wanted && norm(wanted) !== norm(name),
  )

/** The account of that name; or else the one beside it of another number, which an earlier import may have made already. */
function accountOf(reading: CardReading, file: string, onFile: OnFile) {
  const find = (name: string) => onFile.accounts.find(account => norm(account.name) === norm(name)) ?? null
  // All stores of a chain's workbook share its number: that tells none of them from another.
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
 * Who else has the customer number of a card that makes a store: an account on file, or another card of the drop. The stores of a chain's workbook
 * share theirs.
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

/** Other workbooks of the same store. Before anything is on file, a number tells rooftops of one name apart. */
function othersOf(row: Reviewed, rows: ReviewRow[]): Reviewed[] {
  const [name, number] = [norm(row.name), custKey(row.card.account_no)]
  const isSame = ({ exists, card, ...each }: Reviewed) =>
    exists && row.exists
      ? exists.id === row.exists.id
      : norm(each.name) === name && (!number || [number, ''].includes(custKey(card.account_no)))
  return rows.filter(isReviewed).filter(each => each !== row && isSame(each))
}

/** The newest workbook of a store says how it stands. Others bring their calls alone. */
export const newerOf = (row: Reviewed, rows: ReviewRow[]): Reviewed | undefined =>
  othersOf(row, rows)
    .filter(({ use, age }) => use && byAge(age, row.age) > 0)
    .toSorted((one, other) => byAge(other.age, one.age))[0]

/** Whether it brings more than its calls. */
export const isTakenWhole = (row: Reviewed, rows: ReviewRow[]): boolean => row.isWhole && !newerOf(row, rows)

/** Whether somebody may want more of it than its calls. */
export const offersMore = (row: Reviewed, rows: ReviewRow[]): boolean => row.isOld && !row.done && !newerOf(row, rows)

const calledAfter = ({ name }: { name: string }): string =>
  `its file is called after ${name}: correct its name, or its Info Sheet`

/** A store has one workbook a year: beside that, one of its number that is called otherwise, and says no other year, was copied for another store. */
export function withoutCopies(row: ReviewRow, _: number, rows: ReviewRow[]): ReviewRow {
  const isOwn = ({ file, name }: Reviewed) => norm(stemOf(file)) === norm(name)
  if (!isReviewed(row) || row.store !== null || isOwn(row)) return row
  const { file, name, card, age } = row
  const number = custKey(card.account_no)
  // Its number may say that it is that store's own.
  const others = rows.filter(isReviewed).filter(each => !number || custKey(each.card.account_no) !== number)
  const meant = copiedFor(file, name, row, others)
  if (meant) return { file, name, skip: calledAfter(meant) }
  const isSame = (each: Reviewed) =>
    (!age.year || each.age.year === age.year) && custKey(each.card.account_no) === number
  const own = othersOf(row, rows).find(each => isOwn(each) && isSame(each))
  return own ? { file, name, skip: `that is ${own.file}: correct this one's name, or its Info Sheet` } : row
}

function listsOf(card: CardReading['card'], exists: Account | null, { settings, lists }: OnFile) {
  const stored = settings.get(exists?.id ?? '')?.price_list_id
  const listOnFile = lists.find(({ id }) => id === stored)?.id ?? null
  return { listOnFile, list: listOnFile ?? matchList(card.price_list, lists)?.id ?? null }
}

function standing({ age }: CardReading, exists: Account | null, { isPast }: OnFile) {
  const isOld = !!exists && isPast(exists.id, age)
  return { isOld, isWhole: !isOld }
}

export function review(reading: CardReading, file: string, onFile: OnFile): ReviewRow {
  const found = accountOf(reading, file, onFile)
  const { exists, secondName } = found
  if (exists?.territory_id && exists.territory_id !== onFile.territory)
    return { file, name: secondName, skip: 'already in another territory' }
  const other = reading.store === null && copiedFor(file, reading.name, exists, onFile.accounts)
  if (other) return { file, name: secondName, skip: calledAfter(other) }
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
    ...standing(reading, exists, onFile),
    leavers: true,
    payouts: true,
    done: '',
  }
}

/** A card with another number is another store, unless somebody says that it is the same one; and back. */
export function turnTwin(row: Reviewed, onFile: OnFile): void {
  row.exists = row.exists ? null : row.twin
  row.name = row.exists ? row.exists.name : row.secondName
  assign(row, listsOf(row.card, row.exists, onFile), standing(row, row.exists, onFile))
}

/** Somebody else, or another card, may have made an account of its name since the card was read: the same store, or one beside it. */
export function meetAccount(row: Reviewed, onFile: OnFile): void {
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
