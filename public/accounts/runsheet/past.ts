// Whether a workbook would bring back what a store charged, carried and paid in an earlier year.
import { rnToday } from '../../session/index.ts'
import type { Age } from '../../workbook-reader/runsheet/says.ts'
import { page } from '../state.ts'

export const thisYear = (): number => Number(rnToday().slice(0, 4))

/** One that says no year is not known to be. */
export const isEarlier = ({ year }: Age): boolean => year > 0 && year < thisYear()

/** Of a store that nobody has set up yet any workbook says more than is on file. One of which nobody could read that may be set up. */
export const isPast = (account: string, age: Age): boolean =>
  isEarlier(age) &&
  ([page.READ.shelf, page.READ.people].some(read => !read.has(account)) ||
    [page.SHELVES, page.EMPLOYEES].some(lists => lists.get(account)?.length))
