// The device's copies of what dealers bought and sold, for work without signal. Each login has its own.
import { deviceStore, rnReads, RN_HISTORY_DB } from '../data/index.ts'

// The copies of what dealers bought and sold take several megabytes. So they have a database of their own on the device: in the one for other
// answers, they would be the first to be dropped.
const copies = deviceStore<'b'>(RN_HISTORY_DB, 2, db => {
  // Earlier versions kept all that dealers bought and sold in one copy, which is of no use now.
  if (db.objectStoreNames.contains('b')) db.deleteObjectStore('b')
  db.createObjectStore('b')
})

export const readCopy = <Copy>(key: string): Promise<Copy | undefined> =>
  copies.tx<Copy>('b', 'readonly', store => store.get(key) as IDBRequest<Copy>)

/** Stores a copy, unless somebody else has signed in while this page was still reading. */
export async function storeCopy(key: string, copy: unknown): Promise<void> {
  if (rnReads.areKept()) await copies.tx('b', 'readwrite', store => store.put(copy, key))
}
