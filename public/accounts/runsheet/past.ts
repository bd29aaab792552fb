// Tells whether a workbook is so old that its prices, shelf and people would replace newer ones.
import { rnToday } from '../../session/index.ts'
import type { Age } from '../../workbook-reader/runsheet/identity.ts'
import { page } from '../state.ts'

export const thisYear = (): number => Number(rnToday().slice(0, 4))

/** Whether a workbook is of an earlier year. False if it names no year. */
export const isOfEarlierYear = ({ year }: Age): boolean => year > 0 && year < thisYear()

/**
 * Whether to take only the calls from a workbook: it is of an earlier year, and the account is set up already. An account that could not be read
 * counts as set up.
 */
export const bringsOnlyCalls = (account: string, age: Age): boolean =>
  isOfEarlierYear(age) &&
  ([page.READ.shelf, page.READ.people].some(read => !read.has(account)) ||
    [page.SHELVES, page.EMPLOYEES].some(lists => lists.get(account)?.length))
