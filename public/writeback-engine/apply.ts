// Writes planned calls and figures into a store's workbook, cell by cell.
import { rowSpan, setCached, setNumber, setPart, unhideCol } from './cells.ts'
import { moveFormulas, neededFormulas } from './formulas.ts'
import { usualPlaces, type Places } from './grid.ts'
import { recalculation } from './parts.ts'
import { colLet, isoToSerial } from './places.ts'
import type { NewColumn, Plan, PlannedRow, Visit } from './plan.ts'
import { entryText, readZip, writeZip } from './zip.ts'

/**
 * `places`: where the card has its part numbers and its dates. `added`: columns that get a new part. `setupPath`: the file in the workbook's archive
 * that holds the "Set Up Sheet".
 */
interface Extras {
  places?: Places
  added?: NewColumn[]
  setupPath?: string | null
}

/** What came of writing calls into a workbook. */
interface Applied {
  /** The new workbook. */
  bytes: Uint8Array<ArrayBuffer>
  /** Cells for fills (quantities that were put onto the shelf) that keep their formulas, because other cells need these. */
  keptFormulas: string[]
}

/** The sheet with one of its rows edited. `missing` is the error where there is no such row. */
function editRow(sheet: string, row: number, missing: string, edit: (text: string) => string): string {
  const span = rowSpan(sheet, row)
  if (!span || span.empty) throw new Error(missing)
  return sheet.slice(0, span.start) + edit(sheet.slice(span.start, span.end)) + sheet.slice(span.end)
}

/** A number for the cell in this column. Null leaves the cell as it is. */
type Figure = [column: number, value: number | null]

/** What is written into one row of the sheet. */
interface Figures {
  row: number
  /** What the error calls the row, if the sheet lacks it. */
  what: string
  /** The cells, such as "B12", with their numbers. */
  figures: [reference: string, value: number][]
  /**
   * Whether a cell may keep its formula if other cells need that. In a row of fills (quantities that were put onto the shelf), the formula works out
   * the figure by itself. In a row of counts, the count would be lost.
   */
  mayKeep: boolean
}

/** The cells for a call's date, and for the week under which it is booked. */
function datesOf({ visit_date, week_ending }: Visit, { dates }: Places): Figure[] {
  const [year, month, day] = visit_date.split('-').map(Number)
  return [
    [dates.week, isoToSerial(week_ending || visit_date)],
    [dates.month, month!],
    [dates.day, day!],
    [dates.year, year! % 100],
  ]
}

/** What a call writes into its two rows: its date and the counts, and below them what was put onto the shelf. */
function figuresOf({ row, cells }: PlannedRow, dates: Figure[] = []): Figures[] {
  const figuresOn = (at: number, figures: Figure[]) =>
    figures.flatMap(([column, value]): Figures['figures'] =>
      value === null ? [] : [[`${colLet(column)}${at}`, value]],
    )
  const counts = cells.map(({ col, counted }): Figure => [col, counted])
  const fills = cells.map(({ col, ordered }): Figure => [col, ordered])
  return [
    { row, what: 'row', figures: figuresOn(row, [...dates, ...counts]), mayKeep: false },
    { row: row + 1, what: 'fill row', figures: figuresOn(row + 1, fills), mayKeep: true },
  ]
}

/**
 * Makes a new workbook with the planned calls and figures. `sheetPath`: the file inside the workbook that holds the sheet with the calls. `adds`:
 * calls that the workbook lacks. `fills`: figures that it lacks of other calls.
 */
export async function apply(
  source: Uint8Array<ArrayBuffer>,
  sheetPath: string,
  { adds, fills }: Pick<Plan, 'adds' | 'fills'>,
  { places = usualPlaces, added = [], setupPath }: Extras = {},
): Promise<Applied> {
  const archive = readZip(source)
  /** New texts for files in the workbook's archive, by the files' names. */
  const replaced = await recalculation(archive)
  /** The text of the sheet with the calls. It is edited step by step. */
  let sheet = await entryText(archive, sheetPath)
  if (sheet === null) throw new Error(`sheet part missing: ${sheetPath}`)

  if (added.length) {
    /** The text of the "Set Up Sheet", which lists the parts. */
    let setUp = setupPath ? await entryText(archive, setupPath) : null
    if (setUp === null) throw new Error(`Set Up Sheet part missing: ${setupPath}`)
    for (const { name, suRow, col } of added) {
      setUp = editRow(setUp, suRow, `Set Up Sheet row ${suRow} is not on the sheet`, row =>
        setPart(row, `B${suRow}`, name),
      )
      sheet = editRow(sheet, places.heads, 'the Runsheet heading row is not on the sheet', row =>
        setCached(row, `${colLet(col)}${places.heads}`, name),
      )
      sheet = unhideCol(sheet, col)
    }
    replaced.set(setupPath!, setUp)
  }

  /** What is written into the sheet, row by row. */
  const rows = [
    ...adds.flatMap(add => figuresOf(add, datesOf(add.v, places))),
    ...fills.flatMap(fill => figuresOf(fill)),
  ]
  sheet = moveFormulas(sheet, new Set(rows.flatMap(({ figures }) => figures.map(([reference]) => reference))))
  /** The cells that get no figure, and keep their formulas. */
  const keptFormulas: string[] = []
  const isNeeded = neededFormulas(sheet)
  for (const { row, what, figures, mayKeep } of rows) {
    sheet = editRow(sheet, row, `${what} ${row} is not on the sheet`, text => {
      for (const [reference, value] of figures) {
        const written = setNumber(text, reference, value)
        if (!written.kept && !isNeeded(reference)) text = written.row
        else if (mayKeep) keptFormulas.push(reference)
        else throw new Error(`${reference} holds a formula that other cells need`)
      }
      return text
    })
  }
  replaced.set(sheetPath, sheet)
  return { bytes: await writeZip(archive, replaced), keptFormulas }
}
