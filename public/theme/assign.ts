/** As `Object.assign`, but with checked types. `Object.assign` itself takes any name, so a misspelled field would pass for a new one. */
export const assign = <T extends object>(record: T, ...changes: (Partial<T> | false | null | undefined)[]): T =>
  Object.assign(record, ...changes)
