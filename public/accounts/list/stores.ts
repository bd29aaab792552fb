// A territory's stores as the list shows them: what is known of each, which of them it shows, and in what order.
import { contains, rnAddDays, rnConfigured } from '../../session/index.ts'
import type { Account, Settings } from '../state.ts'

/** A line of the list: a store, or an account of the territory itself, such as the one for write-offs. */
export interface Store {
  id: string
  name: string
  isRetired: boolean
  /** Whether somebody has unticked "Active" in the store's settings: it is off the route. That doesn't retire it. */
  isInactive: boolean
  /** What an account of the territory itself is for, such as write-offs; null for a store. */
  internalKind: string | null
  /** Whether anybody has set the account up; null where that could not be read. */
  isConfigured: boolean | null
  accountNo: string
  /** The name of the store's price list; blank without one, and a dash if nobody can tell. */
  priceList: string
  /**
   * Whether a price list is still to be chosen. The account for write-offs does without: its goods are valued by the list that most stores of the
   * territory have.
   */
  lacksList: boolean
  /** Weeks between calls; 0 for none. */
  weeks: number
  /** Whether the store has settings, but no call frequency. 0 weeks are one: they say that the store's calls don't repeat. */
  lacksWeeks: boolean
  /** The day of the last call. Null until it was read, empty for a store that was never called on. */
  lastCall: string | null
  /** Work that was begun at the store and can be resumed: a visit on file, or a count on this device alone. Null if there is none. */
  resumes: 'visit' | 'draft' | null
}

/** What the page knows besides the accounts and their settings. */
export interface Known {
  /** Whether settings were read at all. If so, a store without any was never set up. */
  areSettingsRead: boolean
  /** The names of the price lists, by id. */
  listNames: Map<string, string>
  /** By account: the day of its last call. Null until it was read. */
  lastCallDays: Map<string, string> | null
  /** By account: how many of its visits are open. Null until it was read. */
  openVisits: Map<string, number> | null
  /** The ids of the stores for which this device holds a count that was never saved. */
  storesWithDraft: Set<string>
}

/** An account as the list shows it. `row`: its settings. */
export function storeOf({ id, name, archived_at }: Account, row: Settings | undefined, known: Known): Store {
  // By account: the day of its last call (`lastCallDays`), and how many of its visits are open. `storesWithDraft`: the accounts with unsaved counts.
  const { areSettingsRead, listNames, lastCallDays, openVisits, storesWithDraft } = known
  // Stands for what is unknown because the settings could not be read. Otherwise it is blank.
  const unreadDash = row || areSettingsRead ? '' : '—'
  const internalKind = row?.internal_kind || null
  // A dash where the store has a price list, but no price lists could be read.
  const priceList =
    listNames.get(row?.price_list_id ?? '') ?? (row?.price_list_id && !listNames.size ? '—' : unreadDash)
  return {
    id,
    name,
    internalKind,
    priceList,
    lacksList: !priceList && internalKind !== 'writeoff',
    weeks: row?.call_frequency_weeks ?? 0,
    isRetired: !!archived_at,
    isInactive: row?.active === false,
    isConfigured: unreadDash ? null : rnConfigured(row),
    accountNo: row?.account_no ?? unreadDash,
    lacksWeeks: !!row && !internalKind && row.call_frequency_weeks === null,
    lastCall: lastCallDays && (lastCallDays.get(id) ?? ''),
    resumes: archived_at ? null : openVisits?.has(id) ? 'visit' : storesWithDraft.has(id) ? 'draft' : null,
  }
}

/** Whether the store's next call is late. On the very day that it is due, it is not late yet; the calendar counts in the same way. */
export const isOverdue = ({ internalKind, weeks, lastCall }: Store, today: string): boolean =>
  !internalKind && weeks > 0 && !!lastCall && rnAddDays(lastCall, weeks * 7) < today

/** The columns that the list can be sorted by: name, account number, price list, last call. */
export type Column = 'name' | 'no' | 'list' | 'freq'
/** `dir`: 1 sorts upward, -1 downward. */
export interface Order {
  key: Column
  dir: 1 | -1
}

/** By column: the text of a store that the list is sorted by. */
const valueOf: Record<Column, (store: Store) => string> = {
  name: ({ name }) => name,
  no: ({ accountNo }) => accountNo,
  list: ({ priceList }) => priceList,
  freq: ({ lastCall }) => lastCall ?? '',
}

const collator = new Intl.Collator(undefined, { sensitivity: 'accent' })

/**
 * Sorts stores by a column. In both directions, stores without a value come after the others, and the territory's own accounts, such as the one for
 * write-offs, come last.
 */
export function inOrder(stores: Store[], { key, dir }: Order): Store[] {
  const value = valueOf[key]
  return [...stores].sort(
    (a, b) =>
      Number(!!a.internalKind) - Number(!!b.internalKind) ||
      Number(!value(a)) - Number(!value(b)) ||
      collator.compare(value(a), value(b)) * dir ||
      collator.compare(a.name, b.name),
  )
}

/** What the buttons above the list look for: an overdue call, or a visit to resume. */
export type Need = 'overdue' | 'resume'
export const hasNeed = (store: Store, need: Need, today: string): boolean =>
  need === 'overdue' ? isOverdue(store, today) : !!store.resumes

/** Finds stores by a part of their name or account number. */
export const matching = (stores: Store[], typed: string): Store[] =>
  stores.filter(({ name, accountNo }) => contains(name, typed) || contains(accountNo, typed))
