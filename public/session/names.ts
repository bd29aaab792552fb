/** Names of stores and people are compared like this, here and in the database: letter case and the blanks between words make no difference. */
export const norm = (name: string | null | undefined): string => (name ?? '').replace(/\s+/g, ' ').trim().toLowerCase()

/** A person's name. Somebody without one, like the first administrator, goes by the first part of the e-mail. */
export const ownName = ({ name, email }: { name?: string | null; email?: string | null }): string =>
  name || email?.split('@')[0] || ''

/** A text in lower case, without accents and apostrophes. */
const plain = (text: string | null | undefined) =>
  norm(text)
    .normalize('NFD')
    .replace(/[\p{M}'‘’]/gu, '')

/**
 * Whether a text contains what somebody has typed into a search box. From the start of a word on, only letters and digits count: “st marys” finds
 * St. Mary’s, and “mc donald” McDonald, but “gm” doesn't find King Motors.
 */
export function contains(text: string | null | undefined, typed: string): boolean {
  const [where, sought] = [plain(text), plain(typed)]
  if (where.includes(sought)) return true
  const [letters, all] = [sought, where].map(one => one.replace(/[^\p{L}\p{N}]/gu, '')) as [string, string]
  // Lists ask this for thousands of names at each key, so the words are only looked at where a match is possible.
  if (!all.includes(letters)) return false
  const words = where.split(/[^\p{L}\p{N}]+/u)
  return words.some((_, start) => words.slice(start).join('').startsWith(letters))
}

/** A store's name in a list to choose from. A retired store is marked, because its successor may have nearly the same name. */
export const listedName = (name: string, isRetired: unknown): string => (isRetired ? `${name} (retired)` : name)
