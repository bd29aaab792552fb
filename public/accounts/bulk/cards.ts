// Decides what becomes of each card, which is what a runsheet says of one store: a new account, an update, or a second store of the same name.
import { custKey, isSameCustomer, mayBeSameCustomer, norm } from '../../session/index.ts'
import { assign } from '../../theme/index.ts'
import type { CardReading } from '../../workbook-reader/file.ts'
import { byAge, copiedFor, stemOf, type Age } from '../../workbook-reader/runsheet/identity.ts'
import type { Account, page, Settings } from '../state.ts'
import { matchList } from './price-list.ts'
import { cardConflicts, type SettingConflict } from './settings.ts'

/** A file that is not imported, or a card of it. `skip`: why. */
interface SkippedFile {
  file: string
  /** The name of the store on the card; missing if the whole file is skipped. */
  name?: string
  skip: string
}

/** A card that can be imported, and what the person has chosen for it before the import. */
export interface ReviewedCard extends CardReading {
  /** Never set here. In `SkippedFile` it says why a file or a card isn't imported. */
  skip?: undefined
  file: string
  /** The id of the account or request that the card makes, so that sending it again makes no second one. */
  id: string
  /** Ticked for the import. */
  use: boolean
  /** What the account is called once it is imported. */
  name: string
  /** The account that the card updates, or has made; null as long as it would make a new one. */
  exists: KnownAccount | null
  /**
   * An account that has the card's name and another number, or its number and another name; null without one. The card makes a second store beside
   * it, unless somebody chooses to update that account.
   */
  twin: Account | null
  /** The account's name, unless somebody chooses that the card updates the account in `twin` instead. */
  secondName: string
  /** The id of the price list that the account gets. */
  list: string | null
  /** The id of the price list that the account has already. */
  listOnFile: string | null
  /** Whether the account number was typed on the page, and not read from the card. */
  noTyped: boolean
  /** Whether the card's settings and contacts are to replace those on file. The account number is only replaced by one that was typed on the page. */
  replace: boolean
  /**
   * Whether the card is of an earlier year and its store is set up already. Then only its calls are imported, unless somebody chooses all of it
   * (`isWhole`).
   */
  isOutdated: boolean
  /**
   * Whether somebody wants all of the card, and not only its calls. True from the beginning, unless the card is of an earlier year. If the store has
   * a newer workbook in this import, only the calls are imported all the same (`isTakenWhole`).
   */
  isWhole: boolean
  /** Whether people who came from an earlier workbook are removed if this card's spiff tab doesn't list them. */
  removesLeavers: boolean
  /** Whether the card's payout accounts replace those on file. */
  replacesPayoutAccounts: boolean
  /** What became of the card; blank until all of it is imported, or its account is requested. */
  done: '' | 'imported' | 'sent for approval' | 'waiting for approval'
}

export type ReviewRow = SkippedFile | ReviewedCard

/** `account_no`: the customer number of an account that this import has made. Its settings, which hold the number, may not be saved yet. */
export type KnownAccount = Account & { account_no?: string }

/** What cards are compared with: all that the page knows of the accounts. */
export interface OnFile {
  accounts: KnownAccount[]
  /** The settings of each account, by its id. */
  settings: Map<string, Settings>
  /** The distributor's price lists. */
  lists: (typeof page)['LISTS']
  /** Whether the signed-in person can't give an account that price list. */
  isWithheld: (list: string) => boolean
  /** The id of the open territory. */
  territory: string | undefined
  /** Whether only a workbook's calls are imported, because it is of an earlier year and the account is set up already. */
  bringsOnlyCalls: (account: string, age: Age) => boolean
}

/** The customer number that is on file for an account; blank without one. */
const numberOnFile = (account: KnownAccount | null, { settings }: OnFile): string =>
  (settings.get(account?.id ?? '')?.account_no ?? account?.account_no ?? '').trim()

/** The account number on file for the card's account; blank without one. */
export const onFileNo = ({ exists }: ReviewedCard, onFile: OnFile): string => numberOnFile(exists, onFile)

/** Possible names for a store whose own name another store has already. The file's name comes first, because reps name the location there. */
const secondNames = ({ name, card }: CardReading, file: string): string[] =>
  [stemOf(file), `${name} ${card.account_no}`, `${name} (${card.account_no})`].filter(
    wanted => wanted && norm(wanted) !== norm(name),
  )

/**
 * Finds the account that a card belongs to. If the account of that name has another number, the card is a second store, which an earlier import may
 * have made already.
 */
function accountOf(reading: CardReading, file: string, onFile: OnFile) {
  const accountNamed = (name: string) => onFile.accounts.find(account => norm(account.name) === norm(name)) ?? null
  // The stores of a chain's workbook share its number, which therefore can't tell them apart.
  const customerNumber = reading.store === null ? reading.card.account_no : ''
  const sameName = accountNamed(reading.name)
  // The number of the account that has the card's name.
  const numberStored = numberOnFile(sameName, onFile)
  if (!sameName || mayBeSameCustomer(customerNumber, numberStored))
    return { exists: sameName, twin: null, secondName: reading.name }
  const names = secondNames(reading, file)
  const secondStore = names
    .map(accountNamed)
    .find(account => account && isSameCustomer(numberOnFile(account, onFile), customerNumber))
  if (secondStore) return { exists: secondStore, twin: null, secondName: secondStore.name }
  return { exists: null, twin: sameName, secondName: names.find(name => !accountNamed(name)) ?? names.at(-1)! }
}

/**
 * For a card that makes a new store: the account on file, or the other ticked card, with the same customer number. The stores of a chain's workbook
 * share theirs, and are left out.
 */
export function otherWithNumber(
  row: ReviewedCard,
  rows: ReviewRow[],
  onFile: OnFile,
): { name: string; account?: KnownAccount } | undefined {
  const customerNumber = row.exists || row.store !== null ? '' : row.card.account_no
  if (!custKey(customerNumber)) return undefined
  const isOther = (each: ReviewedCard) =>
    each !== row &&
    each.use &&
    each.store === null &&
    norm(each.name) !== norm(row.name) &&
    isSameCustomer(each.card.account_no, customerNumber)
  const account = onFile.accounts.find(each => isSameCustomer(numberOnFile(each, onFile), customerNumber))
  return account ? { name: account.name, account } : rows.filter(isImportable).find(isOther)
}

/** Other workbooks of the same store. While there is no account, the number tells stores of one name apart. */
function otherWorkbooksOf(row: ReviewedCard, rows: ReviewRow[]): ReviewedCard[] {
  const isSame = ({ exists, card, ...each }: ReviewedCard) =>
    exists && row.exists
      ? exists.id === row.exists.id
      : norm(each.name) === norm(row.name) && mayBeSameCustomer(card.account_no, row.card.account_no)
  return rows.filter(isImportable).filter(each => each !== row && isSame(each))
}

/**
 * The newest of the store's other workbooks that are ticked, if it is newer than this one. Only the newest is imported whole; the others bring only
 * their calls.
 */
export const newerOf = (row: ReviewedCard, rows: ReviewRow[]): ReviewedCard | undefined =>
  otherWorkbooksOf(row, rows)
    .filter(({ use, age }) => use && byAge(age, row.age) > 0)
    .toSorted((one, other) => byAge(other.age, one.age))[0]

/** Whether more of a card is imported than its calls. */
export const isTakenWhole = (row: ReviewedCard, rows: ReviewRow[]): boolean => row.isWhole && !newerOf(row, rows)

/** Whether somebody may choose to import more of a card than its calls. */
export const mayImportMore = (row: ReviewedCard, rows: ReviewRow[]): boolean =>
  row.isOutdated && !row.done && !newerOf(row, rows)

/** Why a copied workbook is skipped. `name`: the store that its file is named after. */
const copyWords = ({ name }: { name: string }): string =>
  `its file name says ${name}: correct the file name, or its Info Sheet`

/**
 * Skips a workbook that was copied for another store and still names the old one. Either its file is named after another store of this import, or the
 * old store has a workbook of its own with the same number and year.
 */
export function skipIfCopy(row: ReviewRow, _: number, rows: ReviewRow[]): ReviewRow {
  /** Whether a workbook's file is named after the store in it. */
  const isOwn = ({ file, name }: ReviewedCard) => norm(stemOf(file)) === norm(name)
  if (!isImportable(row) || row.store !== null || isOwn(row)) return row
  // `age`: the year that the workbook is for, and the day of its newest call.
  const { file, name, card, age } = row
  const customerNumber = custKey(card.account_no)
  // The cards with another customer number. One with the same number may be of this store, too, so a file that is named after it may be no copy.
  const others = rows
    .filter(isImportable)
    .filter(each => !customerNumber || custKey(each.card.account_no) !== customerNumber)
  // The store that the workbook was copied for, if it is a copy.
  const meant = copiedFor(file, name, row, others)
  if (meant) return { file, name, skip: copyWords(meant) }
  const isSame = (each: ReviewedCard) =>
    (!age.year || each.age.year === age.year) && custKey(each.card.account_no) === customerNumber
  // Another workbook of the same store, with a file that is named after it. If there is one, this workbook is only a copy.
  const own = otherWorkbooksOf(row, rows).find(each => isOwn(each) && isSame(each))
  return own ? { file, name, skip: `that is ${own.file}: correct this file's name, or its Info Sheet` } : row
}

/** The price list that the account has already, and the one that it gets. */
function priceListsFor(card: CardReading['card'], existingAccount: Account | null, onFile: OnFile) {
  const { settings, lists, isWithheld } = onFile
  const stored = settings.get(existingAccount?.id ?? '')?.price_list_id
  const listOnFile = lists.find(({ id }) => id === stored)?.id ?? null
  const listOnCard = matchList(card.price_list, lists)?.id
  return { listOnFile, list: listOnFile ?? (listOnCard && !isWithheld(listOnCard) ? listOnCard : null) }
}

/**
 * Whether a card is of an earlier year, for an account that is set up already (`isOutdated`). Then only its calls are imported, until somebody
 * chooses all of it (`isWhole`).
 */
function ageFlags({ age }: CardReading, existingAccount: Account | null, { bringsOnlyCalls }: OnFile) {
  const isOutdated = !!existingAccount && bringsOnlyCalls(existingAccount.id, age)
  return { isOutdated, isWhole: !isOutdated }
}

/** Proposes what becomes of a card. The cards of copied workbooks, and of stores in other territories, are skipped. */
export function reviewCard(reading: CardReading, file: string, onFile: OnFile): ReviewRow {
  const accountFound = accountOf(reading, file, onFile)
  // `existingAccount`: the account that the card updates; null if it makes a new one. `secondName`: what the account is called, or will be.
  const { exists: existingAccount, secondName } = accountFound
  if (existingAccount?.territory_id && existingAccount.territory_id !== onFile.territory)
    return { file, name: secondName, skip: 'already in another territory' }
  // The store on file that the workbook's file is named after, if the card was copied for it from another store's.
  const copiedForStore = reading.store === null && copiedFor(file, reading.name, existingAccount, onFile.accounts)
  if (copiedForStore) return { file, name: secondName, skip: copyWords(copiedForStore) }
  return {
    ...reading,
    ...priceListsFor(reading.card, existingAccount, onFile),
    ...accountFound,
    file,
    id: crypto.randomUUID(),
    use: true,
    name: secondName,
    noTyped: false,
    replace: false,
    ...ageFlags(reading, existingAccount, onFile),
    removesLeavers: true,
    replacesPayoutAccounts: true,
    done: '',
  }
}

/** Turns a card that makes a second store into one that updates the account with the same name or number, or back. */
export function toggleTwin(row: ReviewedCard, onFile: OnFile): void {
  row.exists = row.exists ? null : row.twin
  row.name = row.exists ? row.exists.name : row.secondName
  assign(row, priceListsFor(row.card, row.exists, onFile), ageFlags(row, row.exists, onFile))
}

/** Looks again for a card's account: since the card was read, somebody else, or another card, may have made one of that name. */
export function findAccountAgain(row: ReviewedCard, onFile: OnFile): void {
  if (row.exists || !onFile.accounts.some(({ name }) => norm(name) === norm(row.name))) return
  const found = accountOf(row, row.file, onFile)
  const territory = found.exists?.territory_id
  if (territory && territory !== onFile.territory) return
  const { listOnFile } = priceListsFor(row.card, found.exists, onFile)
  assign(row, found, { name: found.secondName, listOnFile, list: listOnFile ?? row.list })
}

/** The settings for which a card has another value than its account. Settings that either of them leaves blank don't count. */
export const conflictsOf = ({ card, spiff, exists }: ReviewedCard, { settings }: OnFile): SettingConflict[] =>
  exists ? cardConflicts(card, spiff, settings.get(exists.id)) : []

export const isImportable = (row: ReviewRow): row is ReviewedCard => row.skip === undefined
/** The cards that are ticked and not imported yet. */
export const cardsToImport = (rows: ReviewRow[]): ReviewedCard[] =>
  rows.filter(isImportable).filter(({ use, done }) => use && !done)
