/** Names of stores and people are compared like this, here and in the database: letter case and the blanks between words make no difference. */
export const norm = (name: string | null | undefined): string => (name ?? '').replace(/\s+/g, ' ').trim().toLowerCase()

/** A person's name. Somebody without one, like the first administrator, goes by the first part of the e-mail. */
export const ownName = ({ name, email }: { name?: string | null; email?: string | null }): string =>
  name || email?.split('@')[0] || ''

const lettersAndDigits = (text: string) =>
  norm(text)
    .normalize('NFD')
    .replace(/[^\p{L}\p{N}]/gu, '')
/** Whether a text contains what somebody has typed into a search box. Only letters and digits count: “st marys” finds St. Mary’s, and “pena” Peña. */
export const contains = (text: string | null | undefined, typed: string): boolean =>
  lettersAndDigits(text ?? '').includes(lettersAndDigits(typed))
