import { normPart } from '../parts/canon.ts'

/**
 * The part of a customer number by which two spellings of it are compared: 1234 for GM-1234, with a maker's mark as in workbooks, and for 0001234-02,
 * with zeros and the number of one store of a chain as in many settings. Empty if there is no digit.
 */
export const custKey = (number: string | number | null | undefined): string =>
  String(number ?? '')
    .trim()
    .replace(/^(GM|FD|MO)-/i, '')
    .replace(/-\d+$/, '')
    .replace(/\D/g, '')
    .replace(/^0+/, '')

/** The id of another store that has the same number, also behind the hyphen: the stores of a chain share only what stands before it. */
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
