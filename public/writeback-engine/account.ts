// Finds the store that a workbook belongs to.
import { mayBeSameCustomer } from '../session/index.ts'
import { isTemplateText } from '../workbook-reader/runsheet/card.ts'
import { stemOf, yearOf } from '../workbook-reader/runsheet/identity.ts'
import { valueAt, type CellValue, type WorkBook } from './book.ts'

/** A store that a workbook may belong to. */
export interface Account {
  id: string
  name: string
}

/** What a workbook says about its store. */
interface Identity {
  /** The store's name; empty if nobody has filled it in. */
  name: string
  /** The store's customer number, without leading zeros. */
  no: string
  /** What the file is called, without its year. */
  stem: string
  /** The year in the file's name; null without one. */
  year: number | null
}

/** A store's customer number without its leading zeros. */
export const withoutZeros = (number: CellValue): string =>
  String(number ?? '')
    .trim()
    .replace(/^0+/, '')

/** Reads whose workbook this is, from its "Info Sheet" and the name of its file. */
export function cardIdentity({ Sheets }: WorkBook, fileName: string): Identity {
  const info = Sheets['Info Sheet']
  const name = String(valueAt(info, 3, 2) ?? '').trim()
  return {
    name: isTemplateText(name) ? '' : name,
    no: withoutZeros(valueAt(info, 2, 2)),
    stem: stemOf(fileName),
    year: yearOf(fileName),
  }
}

const normalized = (name: string) => name.trim().replace(/\s+/g, ' ').toLowerCase()

/**
 * The workbook's store: by its name, then by its customer number, then by the file's name. Of several stores with the same name, the number tells
 * which it is. `noOf`: the stores' customer numbers, by the stores' ids.
 */
export function accountOf(
  { name, no, stem }: Identity,
  accts: Account[],
  noOf: Map<string, string>,
): Account | undefined {
  /** Whether a store is another one than the workbook's, whatever its name: both have a number, and the numbers differ. */
  const isOther = ({ id }: Account) => !mayBeSameCustomer(no, noOf.get(id))
  const accountsNamed = (wanted: string) =>
    accts.filter(account => wanted && normalized(account.name) === normalized(wanted) && !isOther(account))
  const accountsNumbered = accts.filter(({ id }) => no && noOf.get(id) === no)
  const byName = accountsNamed(name)
  const byNumber = accountsNumbered.length === 1 ? accountsNumbered[0] : undefined
  /** Whether every store of that name has a number. Then the workbook's number counts for more than its name. */
  const areAllNumbered = byName.every(({ id }) => noOf.get(id))
  return (
    byName.find(account => accountsNumbered.includes(account)) ??
    (areAllNumbered ? byNumber : undefined) ??
    byName[0] ??
    accountsNamed(stem)[0]
  )
}
