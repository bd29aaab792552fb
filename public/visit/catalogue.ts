// What the catalogue knows of a part, whatever its spelling.
import { client } from '../page/index.ts'
import { rnCanonRow, rnKeyOf, rnLoadCanon } from '../session/index.ts'

type Part = { part_no: string }

export const keyOf = rnKeyOf
export const caseOf = ({ part_no }: Part): number | null => Number(rnCanonRow(part_no)?.case_qty) || null
export const isOem = ({ part_no }: Part): boolean => !!rnCanonRow(part_no)?.oem
export const isSpecial = ({ part_no }: Part): boolean => !!rnCanonRow(part_no)?.special_order

/** One read for all who ask; after a failed one the next asks again. */
let reading: Promise<unknown> | null = null
export const loadCanon = (): Promise<unknown> => reading ??= rnLoadCanon(client).then(rows => { if (!rows.length) reading = null })
