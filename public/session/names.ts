/** Names of stores and people are compared like this, here and in the database: letter case and the blanks between words make no difference. */
export const norm = (name: string | null | undefined): string => (name ?? '').replace(/\s+/g, ' ').trim().toLowerCase()

/** Whoever has no name, as the first administrator, goes by the login. */
export const ownName = ({ name, email }: { name?: string | null; email?: string | null }): string =>
  name || email?.split('@')[0] || ''
