// Brings one workbook up to date: finds its store, decides which calls the workbook lacks, writes them, and checks that they are there.
import { assign } from '../theme/index.ts'
import { tabName } from '../workbook-reader/runsheet/cells.ts'
import { copiedFor, runsheetsIn, yearOf } from '../workbook-reader/runsheet/identity.ts'
import { accountOf, cardIdentity, type Account } from './account.ts'
import { apply } from './apply.ts'
import type { Reader, WorkBook } from './book.ts'
import { filteredRows } from './cells.ts'
import { decide, yearsOf, type Rules } from './decide.ts'
import { neededFormulas } from './formulas.ts'
import { readGrid } from './grid.ts'
import { runsheetPart, sheetPart } from './parts.ts'
import type { Visit } from './plan.ts'
import { readBack } from './read-back.ts'
import { linesOf } from './report.ts'
import { entryText, readZip } from './zip.ts'

/** What is needed to update a card, besides the workbook itself. */
export interface Context extends Rules {
  /** The stores of the territory whose cards are updated. */
  accts: Account[]
  /** The stores' customer numbers, without their leading zeros, by the stores' ids. */
  noOf: Map<string, string>
  /** The stores' calls that were made in Fieldhand. */
  visits: Visit[]
  /** Set if nothing is to be written: the report then tells what would be. */
  dry?: boolean
}

/** What became of one card, a store's workbook. */
export interface Written {
  /** The card's store; null if none was found. */
  account: Account | null
  /** The report, line by line. */
  lines: string[]
  /** The new workbook; null if nothing was written. */
  bytes: Uint8Array<ArrayBuffer> | null
  /** How many calls were added to the card or, with `dry`, would have been. */
  adds: number
  /** How many calls were not added, because the card may have them already. */
  held: number
  /** How many calls were not written, because the card has no free row for them, or a filter hides their row. */
  unwritten: number
  /** How many calls that were on the card got figures that it lacked or, with `dry`, would have got them. */
  filled: number
  /** False where the card was left alone, for a reason that `lines` tell. */
  ok: boolean
}

/** Writes the calls and figures that a card, a store's workbook, still lacks. Answers the new workbook, and what the report says. */
export async function writeCard(
  reader: Reader,
  bytes: Uint8Array<ArrayBuffer>,
  fileName: string,
  { accts, noOf, visits, dry = false, ...rules }: Context,
): Promise<Written> {
  const result: Written = {
    account: null,
    lines: [],
    bytes: null,
    adds: 0,
    held: 0,
    unwritten: 0,
    filled: 0,
    ok: false,
  }
  const say = (...lines: string[]) => void result.lines.push(...lines)
  const leaveAlone = (line: string) => {
    say(line)
    return result
  }

  let book: WorkBook
  try {
    book = await reader(bytes)
  } catch (error) {
    return leaveAlone(`could not read it (${error instanceof Error ? error.message : String(error)})`)
  }
  const identity = cardIdentity(book, fileName)
  const account = accountOf(identity, accts, noOf)
  if (!account)
    return leaveAlone(`no account on this territory matches "${identity.name || identity.stem}" -- left alone`)
  /** The store that the file's name speaks of, if it is another one than the workbook's. */
  const namedStore = copiedFor(fileName, identity.name, account, accts)
  if (namedStore)
    return leaveAlone(`its file name says ${namedStore.name}, its Info Sheet ${account.name} -- left alone`)
  result.account = account
  const thisYear = new Date().getFullYear()
  const year = identity.year ?? thisYear
  /** Whether another sheet of the workbook may hold the calls of the card's year. */
  const isOther = (tab: string) =>
    tabName(tab) !== 'runsheet' && !/\bold\b/i.test(tab) && (yearOf(tab) ?? year) === year
  const otherSheet = runsheetsIn(book).find(isOther)
  if (otherSheet) return leaveAlone(`its calls of ${year} may be on "${otherSheet}", not on "Runsheet" -- left alone`)
  const grid = readGrid(book)
  if (!grid) return leaveAlone('no Runsheet sheet -- left alone')
  if (grid.isUnclear) return leaveAlone("could not tell where its parts and its calls' dates are -- left alone")
  // A workbook that counts its days from 1904 stores dates as other numbers than those that are written here.
  if (book.Workbook?.WBProps?.date1904)
    return leaveAlone('could not use its dates, which it counts from 1904 -- left alone')

  /** The store's calls that were made in Fieldhand. */
  const own = visits.filter(({ account_id }) => account_id === account.id)
  /** Tells whether the calls of a year belong on this card; null if nobody can tell. */
  const isItsYear = yearsOf(identity.year, grid.calls, own, thisYear)
  if (!isItsYear) return leaveAlone('could not tell which year it is for: put the year into its name -- left alone')
  /** The name of the file, inside the workbook, that holds the sheet with the calls. */
  const sheetPath = await runsheetPart(bytes)
  const sheetText = sheetPath && (await entryText(readZip(bytes), sheetPath))
  /** Whether a cell has to keep its formula, and can't take a figure. */
  const isNeeded = neededFormulas(sheetText ?? '')
  const decision = decide(book, grid, own, isNeeded, filteredRows(sheetText ?? ''), isItsYear, rules)
  /**
   * `held`: calls that aren't added, because the card may have them already. `adds`: calls that are added. `fills`: calls on the card that get
   * figures which they lack. `added`: new columns for parts.
   */
  const { held, adds, fills, added } = decision
  const unwritten = decision.noRoom.length + decision.hidden.length
  assign(result, { held: held.length, unwritten, adds: adds.length, filled: fills.length })
  say(`${account.name}: the card holds ${grid.dated} visits; the app has ${own.length} visits`)
  say(...linesOf(decision, rules.near, dry))
  if (dry || (!adds.length && !fills.length)) return { ...result, ok: true }

  if (!sheetPath) return leaveAlone('could not find the Runsheet sheet inside the workbook -- left alone')
  const setupPath = added.length ? await sheetPart(bytes, 'Set Up Sheet') : null
  if (added.length && !setupPath) return leaveAlone('could not find the Set Up Sheet inside the workbook -- left alone')
  const written = await apply(bytes, sheetPath, decision, { places: grid, added, setupPath })
  const { lines, ok } = readBack(await reader(written.bytes), decision, written.keptFormulas)
  say(...lines)
  return ok ? { ...result, bytes: written.bytes, ok } : result
}
