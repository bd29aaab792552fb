// Writes a plan into a workbook, cell by cell.
import { neededFormulas, rowSpan, setCached, setNumber, setPart, unhideCol } from './cells.ts'
import { DAY, headingRow, MONTH, WEEK, YEAR } from './grid.ts'
import { recalculation } from './parts.ts'
import { colLet, isoToSerial } from './places.ts'
import type { NewColumn, Plan, PlannedRow } from './plan.ts'
import { entryText, readZip, writeZip } from './zip.ts'

export interface Extras {
  added?: NewColumn[]
  setupPath?: string | null
}

export interface Applied {
  bytes: Uint8Array<ArrayBuffer>
  /** Fill cells that stayed formulas because others live on them. */
  keptFormulas: string[]
}

/** The sheet with one of its rows edited. `missing` is said where there is none. */
function editRow(sheet: string, row: number, missing: string, edit: (text: string) => string): string {
  const span = rowSpan(sheet, row)
  if (!span || span.empty) throw new Error(missing)
  return sheet.slice(0, span.start) + edit(sheet.slice(span.start, span.end)) + sheet.slice(span.end)
}

export async function apply(
  source: Uint8Array<ArrayBuffer>,
  sheetPath: string,
  { adds, fills }: Pick<Plan, 'adds' | 'fills'>,
  { added = [], setupPath }: Extras = {},
): Promise<Applied> {
  const archive = readZip(source)
  const replaced = await recalculation(archive)
  let sheet = await entryText(archive, sheetPath)
  if (sheet === null) throw new Error(`sheet part missing: ${sheetPath}`)

  if (added.length) {
    let setUp = setupPath ? await entryText(archive, setupPath) : null
    if (setUp === null) throw new Error(`Set Up Sheet part missing: ${setupPath}`)
    for (const { name, suRow, col } of added) {
      setUp = editRow(setUp, suRow, `Set Up Sheet row ${suRow} is not on the sheet`, row =>
        setPart(row, `B${suRow}`, name),
      )
      sheet = editRow(sheet, headingRow, 'the Runsheet heading row is not on the sheet', row =>
        setCached(row, `${colLet(col)}${headingRow}`, name),
      )
      sheet = unhideCol(sheet, col)
    }
    replaced.set(setupPath!, setUp)
  }

  const keptFormulas: string[] = []
  const isNeeded = neededFormulas(sheet)
  /** Writes figures into a row of the sheet. A formula that others live on stays: its fill is then the sheet's own, a count has no other place. */
  const write = (row: number, what: string, figures: [column: number, value: number | null][], mayKeep = false) => {
    sheet = editRow(sheet!, row, `${what} ${row} is not on the sheet`, text => {
      for (const [column, value] of figures) {
        if (value === null) continue
        const reference = `${colLet(column)}${row}`
        const written = setNumber(text, reference, value)
        if (!written.kept && !isNeeded(column, row)) text = written.row
        else if (mayKeep) keptFormulas.push(reference)
        else throw new Error(`${reference} holds a formula that other cells need`)
      }
      return text
    })
  }
  const writeFigures = ({ row, cells }: PlannedRow, dates: [number, number][] = []) => {
    write(row, 'row', [...dates, ...cells.map(({ col, counted }): [number, number | null] => [col, counted])])
    write(
      row + 1,
      'fill row',
      cells.map(({ col, ordered }) => [col, ordered]),
      true,
    )
  }
  for (const planned of adds) {
    const { visit_date, week_ending } = planned.v
    const [year, month, day] = visit_date.split('-').map(Number)
    writeFigures(planned, [
      [WEEK, isoToSerial(week_ending || visit_date)],
      [MONTH, month!],
      [DAY, day!],
      [YEAR, year! % 100],
    ])
  }
  for (const filled of fills) writeFigures(filled)
  replaced.set(sheetPath, sheet)
  return { bytes: await writeZip(archive, replaced), keptFormulas }
}
