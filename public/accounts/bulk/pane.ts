// The pane that imports runsheets. Whole folders are dropped there and read, and the person checks what was found before anything is written.
import { acceptFiles, boxOf, foldersOf, guardUnsavedWork, tell } from '../../page/index.ts'
import { rnNotASheet, rnToday, rnWeekEndsOn } from '../../session/index.ts'
import { $, assign, counted } from '../../theme/index.ts'
import type { FileReading } from '../../workbook-reader/file.ts'
import { isJunk } from '../../workbook-reader/runsheet/card.ts'
import { ageIn } from '../../workbook-reader/runsheet/identity.ts'
import { loadAll } from '../load.ts'
import { thisYear } from '../runsheet/past.ts'
import { page } from '../state.ts'
import { cardsToImport, reviewCard, skipIfCopy } from './cards.ts'
import { proposeAccounts } from './equipment/rows.ts'
import { renderCards } from './review.ts'
import { bulk, onFile, whileBusy } from './state.ts'
import { readingThread } from './thread.ts'

const showStatus = (words: string) => tell('bulkSays', words, 'busy')

function emptyPane(): void {
  assign(bulk, { CARDS: [], EQUIP: null, UNKNOWN: new Map(), MADE: [], SETTLED: new Set(), isTyped: false })
  $('bulkOut').replaceChildren()
}

/** Whether files are being read or imported just now, or nobody has seen yet how that has ended. */
export const isToBeSeen = (): boolean => bulk.isBusy || bulk.isUnseen

/** Forgets the files that were dropped last, unless they are still to be seen. */
export function clearImport(): void {
  if (isToBeSeen()) return
  emptyPane()
  boxOf('bulkFiles').value = ''
  tell('bulkSays', '')
}

/** Whether somebody has typed or chosen something for the import, and hasn't imported it. A running import goes on while other views show. */
export const hasUnsavedReview = (): boolean =>
  !isToBeSeen() && ((bulk.isTyped && cardsToImport(bulk.CARDS).length > 0) || !!bulk.EQUIP?.isChosen)

/** Whether accounts and catalogue were read from the backend: cards are not matched to the device's older copy. */
const isDataRead = () => page.LIST_READ && page.PRODUCTS_READ

/**
 * Reads the account data, and counts the seconds meanwhile: a request may stay without an answer or an error, and only the count shows that the page
 * is alive.
 */
async function readAccountData(): Promise<void> {
  const waitingWords = 'Waiting for the account data to finish loading…'
  const since = Date.now()
  showStatus(waitingWords)
  const counter = setInterval(() => {
    const seconds = Math.floor((Date.now() - since) / 1000)
    const late = seconds >= 15 ? ' — this is longer than it should take; a reload is reasonable.' : ''
    if (seconds >= 3) showStatus(`${waitingWords} ${seconds}s${late}`)
  }, 1000)
  // The accounts are read again, because some may have been made or approved since the page was opened.
  await loadAll()
  clearInterval(counter)
}

/** Adds what was read from a dropped file to the list that the person checks before the import. */
function addToReview(dropped: File, { cards, equipment, skip }: FileReading): void {
  const file = dropped.name
  // If a workbook has no calls, the folders that it lies in may tell its year.
  const aged = cards.map(card => ({ ...card, age: ageIn(foldersOf(dropped), card.age, thisYear()) }))
  bulk.CARDS.push(...aged.map(card => reviewCard(card, file, onFile())))
  if (skip !== undefined) bulk.CARDS.push({ file, skip })
  if (!equipment) return
  const { accounts, notes } = equipment
  bulk.EQUIP = { file, notes, rows: accounts.map(proposeAccounts), sent: new Set() }
}

/** How many threads read the files. Half of the device's processors stay free for the person who works on it. */
const threadsFor = (files: number) => Math.max(1, Math.min(4, navigator.hardwareConcurrency / 2, files / 8))

async function readCards(files: File[]): Promise<void> {
  await readAccountData()
  if (!isDataRead())
    return tell(
      'bulkSays',
      'The accounts and the catalogue could not be read, so nothing can be matched to them now. Try again when you have signal.',
    )
  emptyPane()
  showStatus(`Reading ${counted(files.length, 'file')}…`)
  const bar = $<HTMLProgressElement>('readBar')
  assign(bar, { max: files.length, value: 0, hidden: files.length < 2 })
  // What the reading threads have to know before they read a workbook.
  const readerData = {
    products: page.PRODUCTS.map(({ part_no, part_short }) => ({ part_no, part_short })),
    weekEndsOn: rnWeekEndsOn(),
    today: rnToday(),
  }
  // What was read from each file, in the order of `files`.
  const readings: FileReading[] = []
  // The place in `files` of the file that the next free thread reads.
  let nextFile = 0
  const readWithThread = async () => {
    const thread = readingThread(readerData)
    while (nextFile < files.length) {
      const place = nextFile++
      const file = files[place]!
      const skip = rnNotASheet(file) || (isJunk(file.name) && 'not a runsheet')
      readings[place] = skip ? { cards: [], skip } : await thread.read(file, showStatus)
      bar.value++
    }
    thread.end()
  }
  await Promise.all(Array.from({ length: threadsFor(files.length) }, readWithThread))
  for (const [i, file] of files.entries()) addToReview(file, readings[i]!)
  bulk.CARDS = bulk.CARDS.map(skipIfCopy)
  bar.hidden = true
  tell('bulkSays', '')
  renderCards(clearImport)
}

export function wireImport(): void {
  guardUnsavedWork({ isDirty: () => bulk.isWriting })
  acceptFiles($('bulkDrop'), boxOf('bulkFiles'), files => {
    if (bulk.isBusy) return tell('bulkWait', 'Still reading the last files — drop these when it has finished.')
    tell('bulkWait', '')
    void whileBusy(() => readCards(files), false).then(() => tell('bulkWait', ''))
  })
}
