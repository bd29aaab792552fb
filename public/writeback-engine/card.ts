// Every decision about one workbook: whose it is, what it lacks, and whether it holds that once it is written.
import { accountOf, cardIdentity, type Account } from './account.ts'
import { apply } from './apply.ts'
import { cellAt, type Reader, type WorkBook } from './book.ts'
import { neededFormulas } from './cells.ts'
import { colMap, upc, type KeyOf } from './columns.ts'
import { callKey, readGrid, type Call } from './grid.ts'
import { runsheetPart, sheetPart } from './parts.ts'
import { colLet, isoToSerial } from './places.ts'
import { fillsOf, newColumns, plan, type NewColumn, type PlannedRow, type Visit } from './plan.ts'
import { entryText, readZip } from './zip.ts'

export interface Context {
  accts: Account[]
  /** The accounts' numbers, without their leading zeros. */
  noOf: Map<string, string>
  visits: Visit[]
  /** A call this many days after one on the card is taken for the same, dated differently; 0 takes none for that. */
  near: number
  /** Tells what would be written, and writes nothing. */
  dry?: boolean
  canon?: KeyOf | null
}

export interface Written {
  account: Account | null
  /** The report, line by line. */
  lines: string[]
  bytes: Uint8Array<ArrayBuffer> | null
  adds: number
  held: number
  filled: number
  /** The card needs nothing more. */
  ok: boolean
}

export async function writeCard(
  reader: Reader,
  bytes: Uint8Array<ArrayBuffer>,
  fileName: string,
  { accts, noOf, visits, near, dry = false, canon }: Context,
): Promise<Written> {
  const result: Written = { account: null, lines: [], bytes: null, adds: 0, held: 0, filled: 0, ok: false }
  const say = (line: string) => void result.lines.push(line)
  const leave = (line: string) => {
    say(line)
    return result
  }

  let book: WorkBook
  try {
    book = await reader(bytes)
  } catch (error) {
    return leave(`could not read it (${error instanceof Error ? error.message : String(error)})`)
  }
  const identity = cardIdentity(book, fileName)
  const account = accountOf(identity, accts, noOf)
  if (!account) return leave(`no account on this territory matches "${identity.name || identity.stem}" -- left alone`)
  result.account = account
  const grid = readGrid(book)
  if (!grid) return leave('no Runsheet sheet -- left alone')
  // Its serials mean other days.
  if (book.Workbook?.WBProps?.date1904) return leave('could not use its dates, which it counts from 1904 -- left alone')

  const own = visits.filter(({ account_id }) => account_id === account.id)
  say(`${account.name}: the card holds ${grid.dated} visits; the app has ${own.length} visits`)
  const held = own.flatMap(v => {
    const beside = grid.existing.has(callKey(v)) ? undefined : callNear(v, grid.calls, near)
    return beside ? [{ v, beside }] : []
  })
  result.held = held.length
  if (held.length) {
    const pairs = held.map(({ v, beside }) => `app ${v.visit_date} beside card ${beside.label}`)
    say(`HELD, not written -- within ${near} days of a hand-written row: ${pairs.join('; ')}`)
  }

  const going = own.filter(v => !held.some(each => each.v === v))
  const taken = newColumns(going, grid, colMap(grid.headers, canon), canon)
  const cols = colMap([...grid.headers, ...taken.map(({ col, name }) => ({ col, part: name }))], canon)
  const made = plan({ cols, existing: grid.existing, free: grid.free }, going)
  const sheetPath = await runsheetPart(bytes)
  const sheetText = sheetPath && (await entryText(readZip(bytes), sheetPath))
  made.fills = fillsOf(made, grid, cols, book.Sheets['Runsheet']!, neededFormulas(sheetText ?? ''))
  const { adds, fills, skipped, noRoom, missingParts } = made
  const used = new Set([...adds, ...fills].flatMap(({ cells }) => cells.map(({ col }) => col)))
  const added = taken.filter(({ col }) => used.has(col))

  if (skipped.length) say(`already on the card: ${skipped.map(({ v }) => v.visit_date).join(', ')}`)
  if (noRoom.length) say(`NO ROOM for ${noRoom.length} -- the card's empty rows ran out`)
  if (added.length) {
    const places = added.map(({ name, suRow, col }) => `${name} (row ${suRow}, column ${colLet(col)})`)
    say(`${dry ? 'would add' : 'added'} to the card's Set Up Sheet: ${places.join(', ')}`)
  }
  if (missingParts.size) {
    const full = taken.length === grid.slots.length ? ' (no empty part rows left on its Set Up Sheet)' : ''
    say(`parts with no column on the card, NOT written${full}: ${[...missingParts].join(', ')}`)
  }
  if (!adds.length && !fills.length) {
    say('nothing to add')
    return { ...result, ok: true }
  }
  result.adds = adds.length
  result.filled = fills.length
  if (adds.length) {
    const rows = adds.map(({ v, row }) => `${v.visit_date} -> row ${row}`)
    say(`${dry ? 'would add' : 'adding'} ${adds.length}: ${rows.join(', ')}`)
  }
  if (fills.length) {
    const rows = fills.map(
      ({ v, row, cells }) => `${v.visit_date} row ${row} (${cells.map(({ part }) => part).join(', ')})`,
    )
    say(`${dry ? 'would fill in' : 'filling in'} on visits already on the card: ${rows.join('; ')}`)
  }
  if (dry) return { ...result, ok: true }

  if (!sheetPath) return leave('could not find the Runsheet sheet inside the workbook -- left alone')
  const setupPath = added.length ? await sheetPart(bytes, 'Set Up Sheet') : null
  if (added.length && !setupPath) return leave('could not find the Set Up Sheet inside the workbook -- left alone')
  const written = await apply(bytes, sheetPath, made, { added, setupPath })
  const { keptFormulas } = written
  if (keptFormulas.length) {
    say(`fill cells left as the card's own formula (shared-formula masters): ${keptFormulas.join(', ')}`)
  }
  const missed = readBack(await reader(written.bytes), { adds, fills, added, keptFormulas }, say)
  return missed ? result : { ...result, bytes: written.bytes, ok: true }
}

/** The call on the card that this one probably is: the same, or written down some days before. */
function callNear({ visit_date }: Visit, calls: Call[], near: number): Call | undefined {
  if (near <= 0) return undefined
  return calls.find(({ iso }) => {
    const days = isoToSerial(visit_date) - isoToSerial(iso)
    return days >= 0 && days <= near
  })
}

interface Expected {
  adds: PlannedRow[]
  fills: PlannedRow[]
  added: NewColumn[]
  keptFormulas: string[]
}

/** Looks for all that was written, and says what it found. Answers whether anything is missing: then nobody gets to see the new workbook. */
function readBack(
  book: WorkBook,
  { adds, fills, added, keptFormulas }: Expected,
  say: (line: string) => void,
): boolean {
  const grid = readGrid(book)
  const sheet = book.Sheets['Runsheet']
  const holds = (row: number, col: number, value: number | null) =>
    value === null || keptFormulas.includes(`${colLet(col)}${row}`) || cellAt(sheet, row, col)?.v === value
  const isThere = (row: number) => (cell: PlannedRow['cells'][number]) =>
    holds(row, cell.col, cell.counted) && holds(row + 1, cell.col, cell.ordered)

  const rows = adds.filter(({ v, row, cells }) => grid?.existing.has(callKey(v)) && cells.every(isThere(row)))
  const columns = added.filter(({ col, name }) =>
    grid?.headers.some(heading => heading.col === col && upc(heading.part) === upc(name)),
  )
  const filled = fills.flatMap(({ row, cells }) => cells.map(isThere(row)))
  const found = filled.filter(Boolean).length
  for (const [there, of, what] of [
    [rows.length, adds.length, 'rows'],
    [columns.length, added.length, 'new part columns'],
    [found, filled.length, 'filled-in parts'],
  ] as const) {
    if (there === of) continue
    say(`STOP -- only ${there} of ${of} ${what} read back; nothing was written`)
    return true
  }
  if (adds.length) say(`${rows.length} of ${adds.length} rows read back with their dates`)
  if (filled.length) say(`${found} of ${filled.length} filled-in parts read back`)
  return false
}
