// Writes calls into the workbooks that stores were kept in before. Bytes in, bytes out: it knows neither page nor backend.
import { crc32 } from '../session/index.ts'
import { cardIdentity } from './account.ts'
import { apply } from './apply.ts'
import { writeCard } from './card.ts'
import { colMap } from './columns.ts'
import { readGrid } from './grid.ts'
import { runsheetPart } from './parts.ts'
import { colLet, colNum, isoToSerial, serialToIso } from './places.ts'
import { plan } from './plan.ts'
import { entryText, readZip, writeZip } from './zip.ts'

export { withoutZeros } from './account.ts'
export { cardSheets, type Reader } from './book.ts'
export type { Context } from './card.ts'
export type { Visit } from './plan.ts'

export const RN_WRITEBACK = {
  writeCard,
  plan,
  apply,
  readGrid,
  cardIdentity,
  colMap,
  readZip,
  entryText,
  writeZip,
  runsheetPart,
  crc32,
  isoToSerial,
  serialToIso,
  colNum,
  colLet,
}
