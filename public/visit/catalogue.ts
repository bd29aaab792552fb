// What the catalogue knows of a part, whatever its spelling.
import { client } from '../page/index.ts'
import { RN_CANON_ROWS, rnCanonOfDevice, rnCanonRow, rnKeyOf, rnLoadCanon, rnRenewCanon } from '../session/index.ts'
import { rnRested } from '../theme/index.ts'
import { changed } from './state.ts'

type Part = { part_no: string }

export const keyOf = rnKeyOf
export const caseOf = ({ part_no }: Part): number | null => Number(rnCanonRow(part_no)?.case_qty) || null
export const isOem = ({ part_no }: Part): boolean => !!rnCanonRow(part_no)?.oem
export const isSpecial = ({ part_no }: Part): boolean => !!rnCanonRow(part_no)?.special_order

/** One read for all who ask; after a failed one the next asks again. */
let reading: Promise<unknown> | null = null
export const loadCanon = (): Promise<unknown> => (reading ??= read())

async function read(): Promise<void> {
  // It hardly ever changes, and a sheet is waited for.
  if (await rnCanonOfDevice(client)) return void rnRested().then(renew)
  const rows = await rnLoadCanon(client)
  if (rows.length) void changed('catalogue')
  else reading = null
}

async function renew(): Promise<void> {
  const isAnother = await rnRenewCanon(client)
  if (isAnother) void changed('catalogue')
  if (isAnother === null) reading = null
}

/** Why no part can be looked up, when that is not the part's fault; asks for the catalogue once more. */
export function unreadWords(): string | null {
  if (RN_CANON_ROWS) return null
  void loadCanon()
  return 'The catalogue could not be read yet, and no part is found without it. Try again in a moment.'
}
