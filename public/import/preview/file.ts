// Reads the chosen workbook, and reads it again after every choice that changes what the import would do.
import { boxOf } from '../../page/index.ts'
import { openWorkbook, rnNotASheet, rnToday, rowsOf, withCellTexts } from '../../session/index.ts'
import { $, assign } from '../../theme/index.ts'
import { forecast, type PricePlan } from '../forecast.ts'
import { readLists, readPrices, readSpellings } from '../reads.ts'
import { changed, page } from '../state.ts'
import { readTabs, type Parsed } from '../workbook/read.ts'
import type { Spelled } from '../workbook/spelling.ts'
import { spreadMerged, tabsOf, type Sheet } from '../workbook/tabs.ts'
import { showImpossible, showProblem } from './preview.ts'

/** Counts the readings of a file. A newer one drops the one that is under way. */
let lastRequest = 0
let fileBeingRead: File | null = null

/** Notes which file is being read from now on; null for none. Answers the number of this request, and drops a reading that is under way. */
function noteRequest(file: File | null): number {
  fileBeingRead = file
  $('reading').textContent = file ? `Reading ${file.name}…` : ''
  $('dropNote').hidden = !!file
  return (lastRequest += 1)
}

/** Drops the reading of a file that is under way. */
export const dropReading = (): void => void noteRequest(null)

/** Reads a file that somebody has just chosen. Prices that were read for the file before are forgotten. */
export async function handleFile(file: File): Promise<void> {
  page.PRICES_ON_FILE = null
  return readFile(file)
}

async function readFile(file: File): Promise<void> {
  /** Why the file can't be a workbook, in words; empty if it may be one. */
  const wrong = rnNotASheet(file)
  /** The number of this reading. `lastRequest` is higher if another one was asked for since. */
  const request = noteRequest(wrong ? null : file)
  if (wrong) return showProblem(wrong)
  // "Apply" can't be pressed until the workbook is read: it would write what the page had read before.
  showImpossible('Reading…', 'busy')
  /** What is known of the workbook, or in words why nothing can be imported. */
  const found = await read(file, request)
  if (request !== lastRequest) return
  noteRequest(null)
  if (typeof found === 'string') return showProblem(found)
  assign(page, found)
  void changed('workbook')
}

export function readAgain(): void {
  const file = fileBeingRead ?? page.BOOK?.file
  if (file) void readFile(file)
}

const unreadMessage = (what: string, { message }: { message: string }) =>
  `${what} could not be read, so nothing can be imported now: ${message}`

/** What the page knows of a workbook once it has been read. */
type Found = Pick<typeof page, 'TABS' | 'LISTS_ON_FILE' | 'PRICE_PLAN' | 'PARSED'>

/** What the page needs to know of the workbook, or in words why nothing can be imported. */
async function read(file: File, request: number): Promise<string | Found> {
  let sheets: Sheet[]
  try {
    sheets = page.BOOK?.file === file ? page.BOOK.sheets : await sheetsOf(file)
  } catch (error) {
    return `${file.name} could not be read as a workbook: ${error instanceof Error ? error.message : String(error)}.`
  }
  if (request !== lastRequest) return ''
  page.BOOK = { file, sheets }
  /** Tells whether the file is the same as before. The choices of the person are for one file only. */
  const key = [file.name, file.size, file.lastModified].join('|')
  if (key !== page.TAB_FILE) {
    page.TAB_OFF.clear()
    page.MEANT.clear()
    page.UNTAGS = false
  }
  page.TAB_FILE = key

  const distributorId = page.ME?.distributor_id
  const lists = distributorId ? await readLists(distributorId) : { data: [], error: null }
  if (lists.error) return unreadMessage('The price lists on file', lists.error)
  const LISTS_ON_FILE = lists.data.map(({ name }) => name)
  const TABS = tabsOf(sheets, page.TAB_OFF, LISTS_ON_FILE, new Date().getFullYear())
  /** The answer with the catalogue's part numbers. */
  const spellings = distributorId ? await readSpellings(distributorId) : { data: [], error: null }
  if (spellings.error) return unreadMessage("The catalogue's part numbers", spellings.error)
  const PARSED = readTabs(TABS, {
    withPricing: boxOf('pricing').checked,
    priceFrom: boxOf('from').value || rnToday(),
    untags: page.UNTAGS,
    meant: page.MEANT,
    catalogue: spellings.data,
  })
  return { TABS, LISTS_ON_FILE, PARSED, PRICE_PLAN: await pricePlan(PARSED, lists.data, spellings.data) }
}

async function sheetsOf(file: File): Promise<Sheet[]> {
  const { SheetNames, Sheets } = await openWorkbook(file, withCellTexts)
  return SheetNames.map(name => {
    const rows = rowsOf(Sheets[name]!, () => true)
    return { name, rows: spreadMerged(rows, Sheets[name]!['!merges']) }
  })
}

/** What the import would do to the prices; null if there is nothing to tell. Only the preview uses this, not the import itself. */
async function pricePlan(
  parsed: Parsed,
  lists: { id: string; name: string }[],
  products: (Spelled & { id: string })[],
): Promise<PricePlan | null> {
  const members = [...parsed.lists.values()].flatMap(list => [...list.values()])
  // If no prices are imported, the plan only tells which incentives would end.
  if (!members.some(({ advi, tech }) => parsed.withPricing || advi === null || tech === null)) return null
  const day = parsed.withPricing && parsed.priceFrom < rnToday() ? parsed.priceFrom : rnToday()
  /** The prices on file from `day` on, if they were read before. */
  const known = page.PRICES_ON_FILE?.day === day && { data: page.PRICES_ON_FILE.prices, error: null }
  const prices = known || (await readPrices(day, { andLater: true }))
  if (!prices.error) page.PRICES_ON_FILE = { day, prices: prices.data }
  return { ...forecast(parsed, lists, products, prices.data, rnToday()), unread: prices.error?.message }
}
