// What each tab of a master price workbook is, and which price list it feeds.
import type { WorkSheet } from '@e965/xlsx'
import { sheetNameOf, type Cell } from '../../session/index.ts'
import { headingsOf, HDR, SKU_HDR } from './headings.ts'

/** A tab as the file has it. */
export interface Sheet {
  name: string
  rows: Cell[][]
}

/** A tab of the workbook, and what the import makes of it. */
export interface Tab {
  /** The tab's name as the workbook spells it. */
  raw: string
  /** The name of the price list that the tab is for, or else the tab's own. */
  name: string
  /**
   * `off`: somebody has unticked the tab. `history`: it is for an earlier year. `oem`: it is the tab "OEM Master". `skipped`: it has no part numbers.
   * `overview`: it has the prices of all lists. `matrix`: its prices are for one group of dealers.
   */
  kind: 'off' | 'history' | 'oem' | 'skipped' | 'overview' | 'matrix' | 'list'
  /** How many parts were read from the tab. */
  n: number
  /** The tab's own name, where the list on file is spelled otherwise. */
  typed: string | null
  /** Whether there is a price list of this name already. */
  onFile: boolean
  headings: string[]
  /**
   * The rows below the headings. Lists that are side by side on the tab follow each other here. `from`: the number that the first row has on the
   * tab.
   */
  rows: Cell[][]
  from: number
  /** How many of the rows one price list has. Lists that are side by side on the tab follow each other in `rows`. */
  height: number
}

/** The name of the tab with the parts that the manufacturer bills, and their prices. */
export const OEM_TAB = 'OEM Master'

/**
 * The first tab of a workbook that the catalogue page has exported. It has the prices of all lists. An import leaves it out, because it is no price
 * list, and its kits lack their contents.
 */
const OVERVIEW = 'All sheets'

/** The form in which names of tabs and price lists are compared: otherwise, other capitals or extra blanks would make a second list. */
const tabKey = (name: string): string => name.trim().toLowerCase().replace(/\s+/g, ' ')

/**
 * The list on file that a tab is named after. In a workbook, tab names have to be short and without slashes. So a tab may also have what is left of a
 * list's name, if that fits one list only.
 */
function listOf(tab: string, lists: string[]): string | undefined {
  const isIt = (name: string) => tabKey(name) === tabKey(tab)
  /** The lists whose names, shortened to fit a tab, are the name of this tab. */
  const cut = lists.filter(list => isIt(sheetNameOf(list)))
  return lists.find(list => list === tab) ?? lists.find(isIt) ?? (cut.length === 1 ? cut[0] : undefined)
}

function kindOf(raw: string, name: string, headings: string[], unticked: Set<string>, year: number): Tab['kind'] {
  if (unticked.has(raw)) return 'off'
  const [named] = /(?<![\p{L}\d_])20\d\d$/u.exec(name) ?? []
  if (named && Number(named) < year) return 'history'
  if (name === OEM_TAB) return 'oem'
  if (raw === OVERVIEW && headings[0] === 'Part number') return 'overview'
  if (!headings.some(heading => HDR.part_no.test(heading))) return 'skipped'
  return headings.some(heading => SKU_HDR.test(heading)) ? 'matrix' : 'list'
}

/** Whether a heading is that of the part numbers. */
const isPart = (heading: string | undefined) => HDR.part_no.test(heading ?? '')

/**
 * Repeats the text of merged cells. A cell that is merged over the rows of several parts holds for each of them. If a heading is merged over several
 * columns, all but the first get "…", because a column with a blank heading counts as descriptions. But if the heading of the part numbers is merged,
 * and no other heading names the descriptions, the columns beside the part numbers stay blank: the descriptions are there.
 */
export function spreadMerged(rows: Cell[][], merges: WorkSheet['!merges'] = []): Cell[][] {
  const { headings, from } = headingsOf(rows)
  const isNamed = headings.some(heading => HDR.description.test(heading))
  for (const { s: top, e: end } of merges) {
    if (top.r === from - 1 && (isNamed || !isPart(headings[top.c]))) rows[top.r]?.fill('…', top.c + 1, end.c + 1)
    if (top.r < from || top.c === 0 || isPart(headings[top.c])) continue
    for (const row of rows.slice(top.r + 1, end.r + 1)) row[top.c] = rows[top.r]![top.c]!
  }
  return rows
}

/** How many columns a list takes: all of them, unless the tab has the same headings again for another list beside it. */
function widthOf(headings: string[]): number {
  const first = headings.findIndex(isPart)
  /** The column in which the same headings begin again; -1 if they don't. */
  const again = headings.findIndex((heading, i) => i > first && first >= 0 && heading === headings[first])
  /** The headings of the first list, each with the one in its place if another list begins at `again`. */
  const own = headings.slice(first, again).map((heading, i) => [heading, headings[again + i]])
  const isAnother =
    again > 0 && own.filter(([heading]) => heading).length > 1 && own.every(([one, other = '']) => one === other)
  return isAnother ? again - first : headings.length
}

export function tabsOf(sheets: Sheet[], unticked: Set<string>, listsOnFile: string[], year: number): Tab[] {
  return sheets
    .filter(({ rows }) => rows.length)
    .map(({ name: raw, rows }) => {
      /** The tab's name without blanks around it. */
      const own = raw.trim()
      /** The name of the price list on file that the tab is for; the tab's own if there is none. */
      const name = listOf(own, listsOnFile) ?? own
      /** `from`: where the rows below the headings begin, counted from 0. */
      const { headings, from } = headingsOf(rows)
      const kind = kindOf(raw, name, headings, unticked, year)
      // On the tab "OEM Master", the prices begin in the second row, wherever the headings are.
      const first = kind === 'oem' ? 1 : from
      const listWidth = kind === 'oem' ? headings.length : widthOf(headings)
      /** The rows below the headings. */
      const below = rows.slice(first)
      const partColumn = headings.findIndex(isPart)
      // The rows of each list on the tab: several may be side by side. Columns further right are no list unless they have the same headings.
      const lists = Array.from({ length: Math.ceil(headings.length / listWidth) }, (_, i) => i * listWidth)
        .filter(at => headings[at + partColumn] === headings[partColumn])
        .map(at => below.map(row => row.slice(at, at + listWidth)))
      /** The tab's own name, if the price list on file is spelled otherwise. */
      const typed = name === own ? null : own
      return {
        raw,
        name,
        kind,
        n: 0,
        typed,
        onFile: listsOnFile.includes(name),
        headings: headings.slice(0, listWidth),
        rows: lists.flat(),
        from: first + 1,
        height: below.length,
      }
    })
}
