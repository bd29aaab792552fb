/** Names of stores and people are compared like this, here and in the database: letter case and the blanks between words make no difference. */
export const norm = (name: string | null | undefined): string => (name ?? '').replace(/\s+/g, ' ').trim().toLowerCase()
