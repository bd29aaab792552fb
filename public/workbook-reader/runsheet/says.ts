// What a workbook says of itself by its names: whose it is, of which year, and which of its tabs count. The import and the write-back go by it.
import { norm } from '../../session/names.ts'

const withoutEnding = (file: string): string =>
  file
    .replace(/^.*[/\\]/, '')
    .replace(/\.xls[xm]?$/i, '')
    .trim()

/** What a file calls the store, or a tab its contents: without its ending and the year. */
export const stemOf = (name: string): string =>
  withoutEnding(name)
    .replace(/\s*20\d\d$/, '')
    .trim()

/** The year that a name ends with, or begins with; null without one. */
export function yearOf(name: string): number | null {
  const written = withoutEnding(name)
  const [year] = /(?<!\d)20\d\d$/.exec(written) ?? /^20\d\d(?!\d)/.exec(written) ?? []
  return year ? Number(year) : null
}

/** From old to new. What names no year is of this one, unless something else says that it is. */
export const byYear =
  (thisYear: number) =>
  (one: string, other: string): number =>
    (yearOf(one) ?? thisYear - 0.5) - (yearOf(other) ?? thisYear - 0.5)

/** Whether a workbook is an earlier year's. */
export const isPast = (file: string, thisYear: number): boolean => (yearOf(file) ?? thisYear) < thisYear

/** The tabs of calls: people may begin another one with the year. */
export const runsheetsIn = ({ SheetNames }: { SheetNames: string[] }): string[] =>
  SheetNames.filter(name => norm(stemOf(name)) === 'runsheet')

/** The store that a file is called after, where its Info Sheet (`name`) led to another one: that card was copied. */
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
