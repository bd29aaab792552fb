// Compares the cells of a column, so that a list can be sorted by them.

/** What a cell is sorted by. */
export type SortValue = { kind: 'empty' } | { kind: 'number'; number: number } | { kind: 'text'; text: string }

const empty: SortValue = { kind: 'empty' }
/** What a letter behind a figure means: 1.2k is 1200. */
const suffixes: Record<string, number> = { k: 1e3, m: 1e6 }

/** What a cell is sorted by. Days become numbers such as 20260306, and a dash counts as empty. */
export function cellValue(written: string): SortValue {
  const text = written.trim()
  if (/^[-–—]*$/.test(text)) return empty
  const dateMatch = /^(\d{1,2})\/(\d{1,2})(?:\/(\d{2,4}))?(?!\d)/.exec(text)
  if (dateMatch) {
    const [month, day, year = 0] = dateMatch.slice(1).filter(Boolean).map(Number) as [number, number, number?]
    return { kind: 'number', number: (dateMatch[3]?.length === 2 ? 2000 + year : year) * 10_000 + month * 100 + day }
  }
  const bare = text
    .replace(/[$,%×\s]/g, '')
    .replace(/^\+/, '')
    .replace(/^\((.*)\)$/, '-$1')
  const number = /^(-?(?:\d+\.?\d*|\.\d+))([a-z]{0,2})$/i.exec(bare)
  if (number) return { kind: 'number', number: Number(number[1]) * (suffixes[number[2]!.toLowerCase()] ?? 1) }
  return { kind: 'text', text: text.toLowerCase() }
}

const collator = new Intl.Collator(undefined, { numeric: true })

/** Whether a column is sorted as numbers: it is if it has at least as many numbers as texts. */
export const isNumeric = (column: SortValue[]): boolean => {
  const count = (kind: SortValue['kind']) => column.filter(value => value.kind === kind).length
  return count('number') >= count('text')
}

/** Sorts rows, by a `direction` of 1 up or -1 down. Either way the column's own kind (numbers or text) comes first, and empty cells last. */
export function sorted<T>(rows: T[], valueOf: (row: T) => SortValue, numeric: boolean, direction: number): T[] {
  /** In which order the kinds of values come. */
  const rank = { empty: 2, number: numeric ? 0 : 1, text: numeric ? 1 : 0 }
  const compare = (a: SortValue, b: SortValue) => {
    if (a.kind === 'number' && b.kind === 'number') return (a.number - b.number) * direction
    if (a.kind === 'text' && b.kind === 'text') return collator.compare(a.text, b.text) * direction
    return rank[a.kind] - rank[b.kind]
  }
  return rows
    .map(row => ({ row, value: valueOf(row) }))
    .sort((a, b) => compare(a.value, b.value))
    .map(({ row }) => row)
}
