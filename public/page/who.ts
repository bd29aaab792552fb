/** Joins names with “or”. */
const orList = new Intl.ListFormat('en', { type: 'disjunction' })

/** Names up to three people who may do what this login may not, such as “Ann or Bob”. If none is known, it says “An administrator”. */
export const whoMay = (names: string[]): string => orList.format(names.slice(0, 3)) || 'An administrator'
