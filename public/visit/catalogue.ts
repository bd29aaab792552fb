// Looks up parts in the catalogue, however their numbers are spelled.
import { client } from '../page/index.ts'
import { RN_CANON_ROWS, rnCanonOfDevice, rnCanonRow, rnKeyOf, rnLoadCanon, rnRenewCanon } from '../session/index.ts'
import { whenIdle } from '../theme/index.ts'
import { changed } from './state.ts'

type Part = { part_no: string }

/** The key of a part, made from its number: the same for every spelling. */
export const keyOf = rnKeyOf
/** How many units are in a case; null if that isn't known. */
export const caseOf = ({ part_no }: Part): number | null => Number(rnCanonRow(part_no)?.case_qty) || null
/** Whether the manufacturer bills the part, and not the distributor. */
export const isOem = ({ part_no }: Part): boolean => !!rnCanonRow(part_no)?.oem
/** Whether no van carries the part: stores get it only as a special order. */
export const isSpecial = ({ part_no }: Part): boolean => !!rnCanonRow(part_no)?.special_order

/** The one read of the catalogue, which all callers share. Null again after a read that failed, so that the next caller repeats it. */
let reading: Promise<unknown> | null = null
/** Reads the catalogue, unless that was done or begun before. */
export const loadCanon = (): Promise<unknown> => (reading ??= read())

async function read(): Promise<void> {
  // The device's copy is good enough: the catalogue hardly ever changes, and the rep is waiting for a sheet. It is renewed when nothing else loads.
  if (await rnCanonOfDevice(client)) return void whenIdle().then(renew)
  const rows = await rnLoadCanon(client)
  if (rows.length) void changed('catalogue')
  else reading = null
}

/** Reads the catalogue from the server, after the page has begun with the device's copy. */
async function renew(): Promise<void> {
  // Whether the catalogue has changed; null if it could not be read.
  const isAnother = await rnRenewCanon(client)
  if (isAnother) void changed('catalogue')
  if (isAnother === null) reading = null
}

/** Says that the catalogue could not be read, and reads it again. Null when it is there: then a part that isn't found is really unknown. */
export function unreadWords(): string | null {
  if (RN_CANON_ROWS) return null
  void loadCanon()
  return 'The catalogue has not loaded yet, so no part can be found. Try again in a moment.'
}
