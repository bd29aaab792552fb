// A chain may keep one workbook for all its stores, a tab each. It is read as one workbook a store.
import type { Card } from './card.ts'
import type { KeyOf, WorkBook } from './cells.ts'

export interface StoreBook {
  /** Any reader takes it. */
  wb: WorkBook
  /** What the store's own tab says, for a chain of several: `card` is laid over what `parseCard` reads. */
  over: {
    tab: string
    name: string
    card: Partial<Pick<Card, 'name' | 'address' | 'city' | 'state' | 'postal_code' | 'parts_manager'>>
  } | null
}

/** The workbook has to be opened with `dressed`. `file` is its name. */
export function storeBooks(_book: WorkBook, _file: string, _keyOf: KeyOf): StoreBook[] {
  throw new Error('not built yet')
}
