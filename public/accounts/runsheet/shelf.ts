// Brings the shelf of a workbook to a store.
import type { CardLine } from './read/shelf.ts'

/** Answers why it failed, or null. */
export async function importShelf(_account: string, _lines: CardLine[]): Promise<string | null> {
  throw new Error('not built yet')
}
