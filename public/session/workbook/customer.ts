import { normPart } from '../parts/canon.ts'

/**
 * The digits by which two spellings of a customer number are compared: 1234 for both GM-1234 and 0001234-02. Workbooks put a maker's mark before the
 * number. Settings often have leading zeros and, behind a hyphen, the number of one store of a chain. Empty if there is no digit.
 */
export const custKey = (number: string | number | null | undefined): string =>
  String(number ?? '')
    .trim()
    .replace(/^(GM|FD|MO)-/i, '')
    .replace(/-\d+$/, '')
    .replace(/\D/g, '')
    .replace(/^0+/, '')

/** The number of one store of a chain, which stands behind the hyphen of its customer number: 2 for 0001234-02. */
const storeInChain = (number: string | null | undefined): string | undefined =>
  /\d-0*(\d+)$/.exec(number?.trim() ?? '')?.[1]

/** Whether two customer numbers may be those of one store. Without a store's number behind its hyphen, a number fits each store of the chain. */
export function isSameCustomer(one: string | null | undefined, other: string | null | undefined): boolean {
  const [store, otherStore] = [storeInChain(one), storeInChain(other)]
  return custKey(one) === custKey(other) && (!store || !otherStore || store === otherStore)
}

/** Whether nothing speaks against two customer numbers being those of one store: they fit, or one of them is missing. */
export const mayBeSameCustomer: typeof isSameCustomer = (one, other) =>
  !custKey(one) || !custKey(other) || isSameCustomer(one, other)

/** The id of another store with the same customer number. Stores of a chain share what stands before the hyphen, so the whole number is compared. */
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
