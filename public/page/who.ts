const either = new Intl.ListFormat('en', { type: 'disjunction' })

/** Those who may do what this login may not, as `rn_who_sends` names them. */
export const whoMay = (names: string[]): string => either.format(names.slice(0, 3)) || 'An administrator'
