import { normPart } from '../parts/canon.ts'

/**
 * What two spellings of one customer number have in common: workbooks put a maker's mark before it, and settings often hold it padded with zeros and
 * followed by the number of one of the chain's stores. Without a digit there is nothing to compare.
 */
export const custKey = (number: string | number | null | undefined): string =>
  String(number ?? '')
    .trim()
    .replace(/^(GM|FD|MO)-/i, '')
    .replace(/-\d+$/, '')
    .replace(/\D/g, '')
    .replace(/^0+/, '')

/** Another store that has this very number. The stores of a chain share their customer number, but each has a number of its own behind it. */
export const holderOf = <Settings extends { account_id: string; account_no: string | null }>(
  number: string | null | undefined,
  settings: Iterable<Settings>,
  except?: string,
): string | undefined =>
  normPart(number ?? '')
    ? [...settings].find(
        ({ account_id, account_no }) => account_id !== except && normPart(account_no ?? '') === normPart(number ?? ''),
      )?.account_id
    : undefined
