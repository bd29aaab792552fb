// The folder in which somebody keeps their cards, the stores' Excel workbooks. The browser remembers it for each login. When the person presses the
// button to update the cards, the browser asks whether the page may use the folder.
import { tell, withButtonOff } from '../page/index.ts'
import { $, draw, html } from '../theme/index.ts'
import { problemOf, run, type Card } from './run.ts'
import { page } from './state.ts'

/** The device's database that remembers where somebody keeps the Excel cards, and the one table in it. */
const FOLDER_DB = 'rn-cards'
const FOLDER_STORE = 'folder'

const folderDb = () =>
  new Promise<IDBDatabase>((done, fail) => {
    const request = indexedDB.open(FOLDER_DB, 1)
    request.onupgradeneeded = () => request.result.createObjectStore(FOLDER_STORE)
    request.onsuccess = () => done(request.result)
    request.onerror = () => fail(request.error!)
  })

async function inStore<T>(mode: IDBTransactionMode, work: (store: IDBObjectStore) => IDBRequest<T>): Promise<T> {
  const db = await folderDb()
  try {
    return await new Promise((done, fail) => {
      const transaction = db.transaction(FOLDER_STORE, mode)
      const request = work(transaction.objectStore(FOLDER_STORE))
      transaction.oncomplete = () => done(request.result)
      transaction.onabort = () => fail(transaction.error!)
    })
  } finally {
    db.close()
  }
}

/** The folder that the signed-in person has chosen on this device; undefined if none. */
const folderGet = () =>
  inStore<FileSystemDirectoryHandle | undefined>('readonly', store => store.get(page.ME?.id ?? '')).catch(
    () => undefined,
  )

const folderPut = (folder: FileSystemDirectoryHandle) =>
  inStore('readwrite', store => store.put(folder, page.ME?.id ?? ''))

const sayUnusable = (error: unknown) => tell('msg', `Could not use that folder: ${problemOf(error)}`)

/** Offers to use a folder, if the browser lets pages open one. A tablet has nowhere to save a card, and gets a message instead. */
export async function showFolder(): Promise<void> {
  const isTablet = !!window.RNPrintBridge || !!window.RNShareBridge || /\bwv\b/.test(navigator.userAgent)
  $('deviceNote').textContent = isTablet
    ? 'This needs a laptop: the tablet app has nowhere to save the updated cards.'
    : ''
  if (isTablet || !window.showDirectoryPicker) return
  $('dropTitle').textContent = 'Or pick card files by hand'
  await paintFolder()
  $('folderBox').hidden = false
}

/** Shows which folder is chosen, and the buttons for it. */
async function paintFolder(): Promise<void> {
  const folder = await folderGet()
  $<HTMLButtonElement>('folderRun').disabled = !folder
  $('folderRun').className = folder ? 'btn go' : 'btn'
  draw($('folderLine'), folder ? html`Folder: <b>${folder.name}</b>` : html`No folder chosen yet.`)
  $('folderPick').textContent = folder ? 'Change folder' : 'Choose my runsheets folder'
  $('folderPick').className = folder ? 'btn sm' : 'btn go'
}

async function pickFolder(): Promise<void> {
  try {
    const folder = await window.showDirectoryPicker!({ id: 'rn-runsheets', mode: 'readwrite', startIn: 'documents' })
    await folderPut(folder)
    await paintFolder()
    tell('msg', `Fieldhand will use "${folder.name}" for your cards on this computer.`, 'ok')
  } catch (error) {
    const isCancelled = error instanceof DOMException && error.name === 'AbortError'
    if (!isCancelled) sayUnusable(error)
  }
}

/** Whether a file is a card. Summaries and templates are kept in the same folder, and Excel puts a "~$" file beside each workbook that is open. */
const isCard = (name: string) => /\.xlsx$/i.test(name) && !/^~\$|prototype|rollup|template|master/i.test(name)

/** Writes the calls and figures that are missing into all cards in the chosen folder. */
async function updateFolder(): Promise<void> {
  const folder = await folderGet()
  if (!folder) return
  const files: FileSystemFileHandle[] = []
  try {
    const mode = { mode: 'readwrite' } as const
    const isAllowed =
      (await folder.queryPermission(mode)) === 'granted' || (await folder.requestPermission(mode)) === 'granted'
    if (!isAllowed) return tell('msg', 'Fieldhand was not allowed into that folder, so nothing was changed.')
    for await (const entry of folder.values()) {
      if (entry.kind === 'file' && isCard(entry.name)) files.push(entry)
    }
  } catch (error) {
    return sayUnusable(error)
  }
  if (!files.length) return tell('msg', `There are no runsheets (.xlsx) in "${folder.name}".`)
  files.sort((a, b) => a.name.localeCompare(b.name))
  await run(files.map(cardIn))
}

/** A card that is read when its turn comes, and replaced only as a whole: the browser writes a copy beside it until that is complete. */
function cardIn(handle: FileSystemFileHandle): Card {
  /** The file as it was when it was read: if it has changed since, it is not replaced. */
  let asRead: File
  return {
    name: handle.name,
    async read() {
      asRead = await handle.getFile()
      return new Uint8Array(await asRead.arrayBuffer())
    },
    async save(bytes) {
      const { lastModified, size } = await handle.getFile()
      if (lastModified !== asRead.lastModified || size !== asRead.size)
        throw new Error('it was changed in the meantime. Press Update my cards again.')
      const file = await handle.createWritable()
      try {
        await file.write(bytes)
        await file.close()
      } catch (error) {
        await file.abort().catch(() => {})
        throw error
      }
    },
  }
}

export function wireFolder(): void {
  $('folderPick').addEventListener('click', () => void pickFolder())
  $('folderRun').addEventListener('click', () => void withButtonOff('folderRun', null, updateFolder))
}
