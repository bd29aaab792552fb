/** As `Object.assign`, to which any name and any value are right: a misspelt field would pass for a new one. */
export const assign = <T extends object>(record: T, ...changes: (Partial<T> | false | null | undefined)[]): T =>
  Object.assign(record, ...changes)
