// Databases on the device. Where there is none, or it fails, they answer as if nothing were kept.

/** For how many milliseconds another page may keep the database from opening, before this page goes on without it. */
const openWait = 3000

/** A database on this device. `Name`: the names of its object stores. */
interface DeviceStore<Name extends string> {
  /** Answers undefined where the device has no database, or doesn't open it in time. */
  open: () => Promise<IDBDatabase | undefined>
  /**
   * One transaction, in which `work` is called. If `work` returns a request, the answer is that request's result, otherwise what `work` returned;
   * undefined when the transaction failed.
   */
  tx: <T>(
    store: Name,
    mode: IDBTransactionMode,
    work: (store: IDBObjectStore) => IDBRequest<T> | T,
    durability?: IDBTransactionDurability,
  ) => Promise<T | undefined>
}

/** A database on this device, which opens at its first use. */
export function deviceStore<Name extends string>(
  name: string,
  version: number,
  makeStores: (db: IDBDatabase) => void,
): DeviceStore<Name> {
  /** The opening of the database, which all uses share. Undefined before the first use, and after the connection was lost. */
  let opening: Promise<IDBDatabase | undefined> | undefined

  const open = (): Promise<IDBDatabase | undefined> =>
    (opening ??= new Promise(done => {
      const giveUp = () => done(undefined)
      try {
        const request = indexedDB.open(name, version)
        request.onupgradeneeded = () => makeStores(request.result)
        request.onsuccess = () => {
          // Gives up the connection when a later version of the application wants to change the database, which would otherwise have to wait for this
          // page.
          request.result.onversionchange = () => request.result.close()
          // Tablets take the connection from a page that was long in the background; the next use makes a new one.
          request.result.onclose = () => {
            opening = undefined
          }
          // A connection that opens after the time limit, because the device was asleep for instance, is used from then on.
          opening = Promise.resolve(request.result)
          done(request.result)
        }
        request.onerror = () => {
          // The next use tries again, because the browser may just be cleaning up after the last connection.
          opening = undefined
          giveUp()
        }
        setTimeout(giveUp, openWait)
      } catch {
        giveUp()
      }
    }))

  async function beginTransaction(
    ...asked: Parameters<IDBDatabase['transaction']>
  ): Promise<IDBTransaction | undefined> {
    const db = await open()
    try {
      return db?.transaction(...asked)
    } catch {
      // The browser has closed this connection, and may say so only later.
      opening = undefined
      return (await open())?.transaction(...asked)
    }
  }

  /** Whether a transaction went through. If the browser takes the connection away, the transaction itself may never say how it ended. */
  const succeeds = (transaction: IDBTransaction): Promise<boolean> =>
    new Promise(done => {
      const end = (landed: boolean) => {
        transaction.db.removeEventListener('close', lost)
        done(landed)
      }
      const lost = () => end(false)
      transaction.db.addEventListener('close', lost)
      transaction.oncomplete = () => end(true)
      transaction.onabort = lost
    })

  return {
    open,
    async tx(store, mode, work, durability = 'relaxed') {
      try {
        // Tried again, because no code here aborts a transaction: one that failed has lost its connection. On a full device it fails again.
        for (let tries = 0; tries < 3; tries++) {
          const transaction = await beginTransaction(store, mode, { durability })
          if (!transaction) continue
          const result = work(transaction.objectStore(store))
          if (await succeeds(transaction)) return result instanceof IDBRequest ? result.result : result
        }
      } catch {
        // The caller gets undefined, as if nothing were kept.
      }
      return undefined
    },
  }
}
