/** A number with its noun: "1 call", "3 calls". */
export const counted = (n: number, one: string, many = `${one}s`): string => `${n} ${n === 1 ? one : many}`

/** The words with a capital first letter, to begin a sentence with. */
export const capital = (words: string): string => words.charAt(0).toUpperCase() + words.slice(1)

/** Joins a list in words: "A, B and C". */
export const withAnd = (things: string[]): string => things.join(', ').replace(/, ([^,]*)$/, ' and $1')

/** The first `n` things, and how many more there are: "A, B and 3 more". */
export const firstFew = (things: string[], n: number): string =>
  things.slice(0, n).join(', ') + (things.length > n ? ` and ${things.length - n} more` : '')

/** How often a store is called on. */
export const everyWeeks = (weeks: number): string => (weeks === 1 ? 'every week' : `every ${weeks} weeks`)
