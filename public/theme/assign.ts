/** As `Object.assign`, with checked types: that one takes any name, and a misspelled field would pass for a new one. */
export const assign = <T extends object>(record: T, ...changes: (Partial<T> | false | null | undefined)[]): T =>
  Object.assign(record, ...changes)
