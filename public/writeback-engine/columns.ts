// Which column holds a part, however either of them is spelled.
import type { Heading } from './grid.ts'

export type KeyOf = (part: string) => string
export type Columns = (part: string) => number | undefined

export const upc = (part: string): string => part.trim().toUpperCase()
export const strip0 = (key: string): string => key.replace(/^0+(?=\d)/, '')
const squash = (part: string) => strip0(upc(part).replace(/[^A-Z0-9]/g, ''))

/**
 * The heading as it is written goes first; each looser reading answers only where a single column can be meant. A count in the wrong
 * column looks like any other.
 */
export function colMap(headers: Heading[], canon?: KeyOf | null): Columns {
  const exact = new Map(headers.map(({ part, col }) => [upc(part), col]))
  const looser = [(part: string) => strip0(upc(part)), squash, ...(canon ? [canon] : [])].map(keyOf => {
    const columns = new Map<string, number | undefined>()
    for (const { part, col } of headers) {
      const key = keyOf(part)
      columns.set(key, columns.has(key) && columns.get(key) !== col ? undefined : col)
    }
    columns.delete('')
    return (part: string) => columns.get(keyOf(part))
  })
  return part => {
    const column = exact.get(upc(part))
    if (column) return column
    for (const columnOf of looser) {
      const found = columnOf(part)
      if (found) return found
    }
    return undefined
  }
}
