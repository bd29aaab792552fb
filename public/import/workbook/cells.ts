// What a cell says, as text or as a number.
import type { Cell } from '../../session/index.ts'

/** A date says nothing: whatever was written there, the spreadsheet has lost it. */
export const txt = (cell: Cell | undefined): string => (cell instanceof Date ? '' : String(cell ?? '').trim())

/** Text counts when it is a plain number: "4.25", but not "$4.25". */
export function num(cell: Cell | undefined): number | null {
  const value = typeof cell === 'string' && /^[\d\s.e+-]+$/i.test(cell) && cell.trim() ? Number(cell) : cell
  return typeof value === 'number' && Number.isFinite(value) ? value : null
}
