// Finds the group for a new store login: a login reaches several stores only through a group that holds them all.
import type { Store } from '../state.ts'

/** A group of stores. */
export interface Group {
  id: string
  name: string
}

/** Whether a login needs a group to reach its stores (`needed`), and why these can't be in one (`conflict`). */
export type GroupPlan =
  | { needed: false }
  | { needed: true; conflict: string }
  /** `reuse`: the group that some of the stores are in already, or null for a new one. `add`: the stores to put into it. */
  | { needed: true; conflict: null; reuse: Group | null; add: Store[] }

/** How these stores come into one group. A store is never moved out of another group: stores from two groups are a conflict. */
export function groupPlan(stores: Store[], groups: Group[]): GroupPlan {
  if (stores.length < 2) return { needed: false }
  const groupIds = [...new Set(stores.flatMap(({ group_id }) => group_id ?? []))]
  const currentGroups = groupIds.map(id => ({ id, name: groups.find(group => group.id === id)?.name ?? 'a group' }))
  if (currentGroups.length > 1) {
    const names = currentGroups.map(({ name }) => name).join(' and ')
    const conflict =
      `These stores already sit in different groups (${names}), ` +
      'so one login cannot be given all of them from here' +
      " — move them into one group on the Servatra's Organization tab first, or pick stores from one group."
    return { needed: true, conflict }
  }
  return {
    needed: true,
    conflict: null,
    reuse: currentGroups[0] ?? null,
    add: stores.filter(({ group_id }) => !group_id),
  }
}
