// What a workbook says of itself: whose it is, how old, and which of its tabs count. The import of runsheets and the page "Excel cards" go by it.
import { norm } from '../../session/names.ts'
import { monthOf } from './dates.ts'

/** The name of a file, without its folders and its ending. */
const withoutEnding = (file: string): string =>
  file
    .replace(/^.*[/\\]/, '')
    .replace(/\.xls[xm]?$/i, '')
    .trim()

/** What people and their systems add to the name of a copy. */
const copyWords = /^copy of\s+|([\s_-]*(20\d\d|\(\d\d?\))|[\s_-]+(copy( \d)?|old|final))+$/gi

/** The name of a file or a tab without its ending, its year, and what people add to a copy. For a store's workbook, this is the store's name. */
export const stemOf = (name: string): string => withoutEnding(name).replace(copyWords, '').trim()

/** The last year that the name of a file or a tab has in it; null if it has none. */
export function yearOf(name: string): number | null {
  const year = withoutEnding(name)
    .match(/(?<!\d)20\d\d(?!\d)/g)
    ?.at(-1)
  return year ? Number(year) : null
}

/** Sorts names from old to new, by the year in each. A name without a year comes right before those with `thisYear`. */
export const byYear =
  (thisYear: number) =>
  (one: string, other: string): number =>
    (yearOf(one) ?? thisYear - 0.5) - (yearOf(other) ?? thisYear - 0.5)

/** How old a workbook is. */
export interface Age {
  /** The year that the workbook is for; 0 if nothing tells it. Then any workbook with a year counts as newer. */
  year: number
  /** The day of the workbook's newest call; empty if it has no calls. */
  last: string
}

/**
 * The day that tells which year a workbook is for: the third last of its days. The last two may belong to a new year, whose first calls were still
 * written on the old workbook.
 */
export const tellingDay = (days: string[]): string => days.toSorted().at(-3) ?? days.toSorted().at(-1) ?? ''

/**
 * How old a workbook is. Its calls tell the year, or the file's name if that has a later one: people begin a year with a copy of the last workbook.
 * Without either, `others` may tell it: other days and names in the workbook.
 */
export function ageOf(calls: { visit_date: string }[], file: string, thisYear: number, others: string[] = []): Age {
  const days = calls.map(({ visit_date }) => visit_date)
  // A number further ahead than next year is no year: "2040 Elm Street".
  const newest = (...names: string[]) =>
    Math.max(0, ...names.map(name => yearOf(name) ?? 0).filter(year => year <= thisYear + 1))
  return { year: newest(tellingDay(days), file) || newest(...others), last: days.toSorted().at(-1) ?? '' }
}

/** How old a workbook is, with the help of its folders: where it has no calls, the first folder that names a year counts as well. */
export function ageIn(folders: string[], age: Age, thisYear: number): Age {
  const year = folders.map(folder => ageOf([], folder, thisYear).year).find(Boolean) ?? 0
  return age.last ? age : { ...age, year: Math.max(age.year, year) }
}

/** Sorts workbooks from old to new. */
export const byAge = (one: Age, other: Age): number => one.year - other.year || one.last.localeCompare(other.last)

/** The names of the tabs that hold calls: "Runsheet", and those that people have begun for a year, for a month, or because the first one was full. */
export function runsheetsIn({ SheetNames }: { SheetNames: string[] }): string[] {
  const wordsOf = (name: string) =>
    (norm(stemOf(name)).match(/[\p{L}\d]+/gu) ?? []).filter(word => !/^20\d\d$/.test(word))
  /** Whether a word is "runsheet", a number or a month. */
  const isWhen = (word: string) => word === 'runsheet' || /\d/.test(word) || monthOf(word) > 0
  const found = SheetNames.filter(name => wordsOf(name).includes('runsheet') && wordsOf(name).every(isWhen))
  // If each tab that was found has a number in its name, each belongs to another store of a chain, and the workbook isn't read as that of one store.
  return found.every(name => wordsOf(name).some(word => /^\d+$/.test(word))) ? [] : found
}

/**
 * If a card's "Info Sheet" names another store than its file does: the store that the file is named after, because such a card was copied from the
 * other store's. `name` is the name on the sheet, and `found` the store that the card seems to belong to.
 */
export function copiedFor<Account extends { id: string; name: string }>(
  file: string,
  name: string,
  found: Account | null | undefined,
  accounts: Account[],
): Account | undefined {
  const stem = norm(stemOf(file))
  return found && stem !== norm(name)
    ? accounts.find(account => account.id !== found.id && norm(account.name) === stem)
    : undefined
}
