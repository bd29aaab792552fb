// Which parts a kit's "Contains" names, among sizes, grades and other words.

export interface Component { part: string, qty: number, pos: number }

const count = String.raw`\(\s*(\d+)\s*\)\s*`
/** A whole word such as 115, B5-2 or ABC12: at most three letters, a digit, and at least two more signs. */
const token = String.raw`(?<![\p{L}\d_]-*)[a-z]{0,3}\d[a-z\d-]{2,}(?<!-)(?![\p{L}\d_])`
const countInFront = new RegExp(`^\\s*${count}`)
const parts = new RegExp(`(?:${count})?(${token})`, 'giu')
const sizeOrGrade = /^\d+(OZ|ML|L|GAL|QT|LB|W\d+)$/

const upper = (found: Iterable<RegExpMatchArray>) => [...found].map(([, qty, part]) => ({ qty, part: part!.toUpperCase() }))

/** A count in front is for every part, one before a part for that part alone. */
export function parseContains(raw: string | null, desc: string | null, pn: string): Component[] {
  const text = (raw ?? '').trim()
  const [start = '', all] = countInFront.exec(text) ?? []
  // A single product often repeats a name out of its own description; numbers that begin so are assemblies, whose description lists them.
  const own = new Set(pn.trim().startsWith('00') ? [] : upper((desc ?? '').matchAll(parts)).map(({ part }) => part))
  return upper(text.slice(start.length).matchAll(parts))
    .filter(({ part }) => !sizeOrGrade.test(part) && !own.has(part))
    .map(({ qty, part }, pos) => ({ part, qty: Number(qty) || Number(all) || 1, pos }))
}
