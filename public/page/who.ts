/** Joins names with “or”. */
const orList = new Intl.ListFormat('en', { type: 'disjunction' })

/** Names people who may do what this login may not, such as "Ann or Bob". `names` come from `rn_who_sends`. */
export const whoMay = (names: string[]): string => orList.format(names.slice(0, 3)) || 'An administrator'
