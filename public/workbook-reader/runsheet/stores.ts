// A chain may keep one workbook for all its stores, with a tab for each. It is read as if each store had a workbook of its own.
import { textIn } from '../../session/workbook/figure.ts'
import { rowsOf, textsOf } from '../../session/workbook/workbook.ts'
import { storeAddress } from './addresses.ts'
import type { Card } from './card.ts'
import { sheetOf, tabName, type KeyOf, type WorkBook, type WorkSheet } from './cells.ts'
import { runsheetsIn, stemOf } from './identity.ts'
import { parseShelf } from './shelf.ts'

/** The workbook of one store. */
export interface StoreBook {
  /** The store's workbook, as the readers of this folder expect it: with its tab as the "Runsheet". */
  wb: WorkBook
  /**
   * If a chain keeps one workbook for several stores: what this store's own tab says. `card` replaces what `parseCard` reads. Null in any other
   * workbook.
   */
  over: {
    tab: string
    name: string
    card: Partial<Pick<Card, 'name' | 'address' | 'city' | 'state' | 'postal_code' | 'parts_manager'>>
  } | null
}

/** The names of tabs that any runsheet workbook may have. None of them is a chain's tab for one of its stores. */
const usualTabs = /^(set up sheet|info sheet|runsheet|pricing|product sheet|index|equipment|spiff.*)$/

/** Whether a tab holds a store's calls. Its name doesn't tell, but a row that names at least three of the parts that the store carries does. */
const isGrid = (sheet: WorkSheet, parts: Set<string>, keyOf: KeyOf): boolean =>
  rowsOf(sheet, () => true)
    .slice(0, 12)
    .some(row => {
      const texts = row.slice(2, 200).flatMap(value => textIn(value) || [])
      return texts.filter(text => parts.has(keyOf(text))).length >= 3
    })

/** The first four rows of a tab, as texts. */
const topRows = (sheet: WorkSheet | undefined) =>
  (sheet ? textsOf(sheet).slice(0, 4) : []).map(row => row.map(text => text.trim()))

/** The name of the chain: what the "Set Up Sheet" says beside "Name of Store", or else the file's name. */
function chainName(book: WorkBook, file: string): string {
  for (const row of topRows(sheetOf(book, 'set up sheet'))) {
    const at = row.findIndex(text => /^name of store$/i.test(text))
    const name = at < 0 ? undefined : row.slice(at + 1).find(Boolean)
    if (name) return name
  }
  return stemOf(file)
}

/** What a store's own tab says above the calls. `chain`: the name of the chain. */
function readOwnTab(sheet: WorkSheet, tab: string, chain: string): StoreBook['over'] {
  const top = topRows(sheet)
  const manager = top.find(([label = '']) => /^(mgr|manager)$/i.test(label))?.[1]
  const [, number] = /#\s*(\d+)/.exec(tab) ?? []
  const name = `${chain} ${number ? `#${number}` : tab.trim()}`
  return {
    tab,
    name,
    card: {
      name,
      ...storeAddress(top[1]?.[1] ?? ''),
      ...(manager && manager !== '0' && { parts_manager: manager }),
    },
  }
}

/** Splits the workbook of a chain into one for each store. Any other workbook is answered as it is. `file`: the name of the workbook's file. */
export function storeBooks(book: WorkBook, file: string, keyOf: KeyOf): StoreBook[] {
  /** The answer for the workbook of a single store. */
  const unsplit = [{ wb: book, over: null }]
  if (!sheetOf(book, 'set up sheet') || runsheetsIn(book).length) return unsplit
  const shelf = parseShelf(book, keyOf)
  /** The keys of the parts that the chain's stores carry. */
  const parts = new Set((shelf.ok ? shelf.items : []).map(({ part_no }) => keyOf(part_no)))
  if (parts.size < 3) return unsplit
  /** The names of the tabs that hold a store's calls. */
  const tabs = book.SheetNames.filter(
    name => !usualTabs.test(tabName(name)) && isGrid(book.Sheets[name]!, parts, keyOf),
  )
  if (!tabs.length) return unsplit

  /** The tabs that all stores share. */
  const others = book.SheetNames.filter(name => !tabs.includes(name))
  const chain = chainName(book, file)
  return tabs.map(tab => {
    const sheet = book.Sheets[tab]!
    return {
      wb: { ...book, SheetNames: [...others, 'Runsheet'], Sheets: { ...book.Sheets, Runsheet: sheet } },
      over: tabs.length > 1 ? readOwnTab(sheet, tab, chain) : null,
    }
  })
}
