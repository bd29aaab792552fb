// What each card on the review becomes: a new account, an update, or another store beside one of the same name.
import { norm } from '../../session/index.ts'
import { stemOf } from '../runsheet/read/card.ts'
import type { Account, page, Settings } from '../state.ts'
import { custKey } from './customer.ts'
import { matchList } from './price-list.ts'
import type { CardReading } from './read/file.ts'
import { cardConflicts, type Conflict } from './settings.ts'

export interface Skipped {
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
  exists: Account | null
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
  /** What became of it; nothing until then. */
  done: '' | 'imported' | 'sent for approval' | 'waiting for approval'
}

export type ReviewRow = Skipped | Reviewed

/** What the page knows of the accounts. */
export interface OnFile {
  accounts: Account[]
  settings: Map<string, Settings>
  lists: (typeof page)['LISTS']
  territory: string | undefined
}

const numberOnFile = (account: Account | null, { settings }: OnFile): string =>
  (settings.get(account?.id ?? '')?.account_no ?? '').trim()

export const onFileNo = ({ exists }: Reviewed, onFile: OnFile): string => numberOnFile(exists, onFile)

/** The file is where a rep names the rooftop. */
function secondNameOf({ name, card }: CardReading, file: string, { accounts }: OnFile): string {
  const isTaken = (wanted: string) => accounts.some(account => norm(account.name) === norm(wanted))
  const stem = stemOf(file)
  if (stem && norm(stem) !== norm(name) && !isTaken(stem)) return stem
  const numbered = `${name} ${card.account_no}`
  return isTaken(numbered) ? `${name} (${card.account_no})` : numbered
}

function listsOf(card: CardReading['card'], exists: Account | null, { settings, lists }: OnFile) {
  const stored = settings.get(exists?.id ?? '')?.price_list_id
  const listOnFile = lists.find(({ id }) => id === stored)?.id ?? null
  return { listOnFile, list: listOnFile ?? matchList(card.price_list, lists)?.id ?? null }
}

export function review(reading: CardReading, file: string, onFile: OnFile): ReviewRow {
  const { name, card } = reading
  const same = onFile.accounts.find(account => norm(account.name) === norm(name)) ?? null
  const numbers = [numberOnFile(same, onFile), card.account_no].map(custKey)
  const isTwin = numbers.every(Boolean) && numbers[0] !== numbers[1]
  if (!isTwin && same?.territory_id && same.territory_id !== onFile.territory)
    return { file, name, skip: 'already in another territory' }
  const exists = isTwin ? null : same
  const secondName = isTwin ? secondNameOf(reading, file, onFile) : name
  return {
    ...reading,
    ...listsOf(card, exists, onFile),
    file,
    id: crypto.randomUUID(),
    use: true,
    name: secondName,
    exists,
    twin: isTwin ? same : null,
    secondName,
    noTyped: false,
    replace: false,
    done: '',
  }
}

/** A card with another number is another store, unless somebody says that it is the same one; and back. */
export function turnTwin(row: Reviewed, onFile: OnFile): void {
  row.exists = row.exists ? null : row.twin
  row.name = row.exists ? row.exists.name : row.secondName
  Object.assign(row, listsOf(row.card, row.exists, onFile))
}

export const conflictsOf = ({ card, spiff, exists }: Reviewed, { settings }: OnFile): Conflict[] =>
  exists ? cardConflicts(card, spiff, settings.get(exists.id)) : []

export const isReviewed = (row: ReviewRow): row is Reviewed => row.skip === undefined
export const ticked = (rows: ReviewRow[]): Reviewed[] => rows.filter(isReviewed).filter(({ use, done }) => use && !done)
