// What the device keeps of the history for each login, for work without signal.
import { deviceStore } from '../data/index.ts'

// The history has a database of its own on the device. In the one that keeps other answers, it would be the first to be dropped, because it takes
// several megabytes.
const copies = deviceStore<'b'>('rn-history', 2, db => {
  // Earlier versions kept the history in one piece. That copy is of no use now.
  if (db.objectStoreNames.contains('b')) db.deleteObjectStore('b')
  db.createObjectStore('b')
})

export const readCopy = <Copy>(key: string): Promise<Copy | undefined> =>
  copies.tx<Copy>('b', 'readonly', store => store.get(key) as IDBRequest<Copy>)

export const storeCopy = (key: string, copy: unknown): Promise<unknown> =>
  copies.tx('b', 'readwrite', store => store.put(copy, key))
