// What the device keeps of the history for each login, for work without signal.
import { deviceStore } from '../data/index.ts'

// Kept apart: among the copies of other reads, something of several megabytes would be dropped first.
const copies = deviceStore<'b'>('rn-history', 2, db => {
  // Earlier versions kept the history in one piece.
  if (db.objectStoreNames.contains('b')) db.deleteObjectStore('b')
  db.createObjectStore('b')
})

export const readCopy = <Copy>(key: string): Promise<Copy | undefined> =>
  copies.tx<Copy>('b', 'readonly', store => store.get(key) as IDBRequest<Copy>)

export const storeCopy = (key: string, copy: unknown): Promise<unknown> =>
  copies.tx('b', 'readwrite', store => store.put(copy, key))
