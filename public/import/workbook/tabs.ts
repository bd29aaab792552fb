// What each tab of a master price workbook is, and which price list it feeds.
import type { WorkSheet } from '@e965/xlsx'
import { sheetNameOf, type Cell } from '../../session/index.ts'
import { headingsOf, HDR, SKU_HDR } from './headings.ts'

/** A tab as the file has it. */
export interface Sheet {
  name: string
  rows: Cell[][]
}

export interface Tab {
  /** Its name as the workbook spells it. */
  raw: string
  /** The price list's name. */
  name: string
  kind: 'off' | 'history' | 'oem' | 'skipped' | 'overview' | 'matrix' | 'list'
  /** How many parts were read from it. */
  n: number
  /** The tab's own name, where the list on file is spelled otherwise. */
  typed: string | null
  onFile: boolean
  headings: string[]
  /** The rows below the headings, and the number of the first of them. A list that stands beside another one follows it. */
  rows: Cell[][]
  from: number
  height: number
}

export const OEM_TAB = 'OEM Master'

/** The first tab of an export. As a list it would be one that nobody has, and its kits lack what they contain. */
const OVERVIEW = 'All sheets'

/** Accounts find their list by name, so capitals and blanks must not make a second one. */
const tabKey = (name: string): string => name.trim().toLowerCase().replace(/\s+/g, ' ')

/** The list on file that a tab is called after. Of a long name, or one with a slash, tabs have what the format allows: that means one list, or none. */
function listOf(tab: string, lists: string[]): string | undefined {
  const isIt = (name: string) => tabKey(name) === tabKey(tab)
  const cut = lists.filter(list => isIt(sheetNameOf(list)))
  return lists.find(list => list === tab) ?? lists.find(isIt) ?? (cut.length === 1 ? cut[0] : undefined)
}

function kindOf(raw: string, name: string, headings: string[], off: Set<string>, year: number): Tab['kind'] {
  if (off.has(raw)) return 'off'
  const [named] = /(?<![\p{L}\d_])20\d\d$/u.exec(name) ?? []
  if (named && Number(named) < year) return 'history'
  if (name === OEM_TAB) return 'oem'
  if (raw === OVERVIEW && headings[0] === 'Part number') return 'overview'
  if (!headings.some(heading => HDR.part_no.test(heading))) return 'skipped'
  return headings.some(heading => SKU_HDR.test(heading)) ? 'matrix' : 'list'
}

const isPart = (heading: string | undefined) => HDR.part_no.test(heading ?? '')

/**
 * A cell that is merged over several parts holds for each of them. A heading goes on over its other columns, since a blank one heads the descriptions:
 * that of the parts may be meant to.
 */
export function spread(rows: Cell[][], merges: WorkSheet['!merges'] = []): Cell[][] {
  const { headings, from } = headingsOf(rows)
  const isNamed = headings.some(heading => HDR.description.test(heading))
  for (const { s: top, e: end } of merges) {
    if (top.r === from - 1 && (isNamed || !isPart(headings[top.c]))) rows[top.r]?.fill('…', top.c + 1, end.c + 1)
    if (top.r < from || top.c === 0 || isPart(headings[top.c])) continue
    for (const row of rows.slice(top.r + 1, end.r + 1)) row[top.c] = rows[top.r]![top.c]!
  }
  return rows
}

/** How many columns a list takes, where its headings stand there again for another one beside it; else all. */
function widthOf(headings: string[]): number {
  const first = headings.findIndex(isPart)
  const again = headings.findIndex((heading, i) => i > first && first >= 0 && heading === headings[first])
  const own = headings.slice(first, again).map((heading, i) => [heading, headings[again + i]])
  const isAnother =
    again > 0 && own.filter(([heading]) => heading).length > 1 && own.every(([one, other = '']) => one === other)
  return isAnother ? again - first : headings.length
}

export function tabsOf(sheets: Sheet[], off: Set<string>, listsOnFile: string[], year: number): Tab[] {
  return sheets
    .filter(({ rows }) => rows.length)
    .map(({ name: raw, rows }) => {
      const own = raw.trim()
      const name = listOf(own, listsOnFile) ?? own
      const { headings, from } = headingsOf(rows)
      const kind = kindOf(raw, name, headings, off, year)
      // Corporate prices begin in the second row, wherever the headings stand.
      const first = kind === 'oem' ? 1 : from
      const width = kind === 'oem' ? headings.length : widthOf(headings)
      const below = rows.slice(first)
      const part = headings.findIndex(isPart)
      // What stands further right without headings is no list.
      const lists = Array.from({ length: Math.ceil(headings.length / width) }, (_, i) => i * width)
        .filter(at => headings[at + part] === headings[part])
        .map(at => below.map(row => row.slice(at, at + width)))
      const typed = name === own ? null : own
      return {
        raw,
        name,
        kind,
        n: 0,
        typed,
        onFile: listsOnFile.includes(name),
        headings: headings.slice(0, width),
        rows: lists.flat(),
        from: first + 1,
        height: below.length,
      }
    })
}
