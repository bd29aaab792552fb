// All that the accounts page knows. Each reading replaces whole lists, so after an `await`, code has to look up its row again.
import { rnParam, rnCanWork, rnIsAdmin, type Profile } from '../session/index.ts'
import type { Row } from '../data/index.ts'
import { changes } from '../page/index.ts'

/** A store, or an account of the territory itself, such as the one for write-offs. `archived_at`: when it was retired; null while it is live. */
export type Account = Pick<Row<'accounts'>, 'id' | 'name' | 'territory_id' | 'distributor_id' | 'archived_at'>
export type Settings = Row<'rn_account_settings'>
export type Contact = Row<'rn_account_contacts'>
/** Somebody who works at a store: an advisor, a technician, or one of the parts people. */
export type Employee = Row<'rn_account_employees'>
/** A part that a store carries, with its stock level, incentives and prices. */
export type ShelfLine = Row<'rn_account_products'>
/** A part in the distributor's catalogue. */
export type Product = Pick<Row<'rn_products'>, 'id' | 'part_no' | 'part_short' | 'description' | 'category' | 'oem'>
/** A rep's request for a new account. */
export type AccountRequest = Pick<
  Row<'rn_account_requests'>,
  'id' | 'name' | 'status' | 'requested_at' | 'requested_by' | 'declined_at' | 'decline_reason' | 'account_no'
>
type Territory = Pick<Row<'territories'>, 'id' | 'name'>

/** What an account's record is filled from, besides its name. */
export const DETAILS = ['settings', 'contacts', 'people', 'shelf'] as const
export type Detail = (typeof DETAILS)[number]

/** What the rest of the page needs of the Incentives card. The card has its own Save button for its counts, such as how much somebody has sold. */
interface IncentiveCounts {
  /** The id of the account whose counts are loaded. */
  forAccount: () => string | null
  /** Whether counts were typed that are not saved yet. */
  isDirty: () => boolean
  /** Whether the week on screen holds counts for this person. */
  held: (person: string) => boolean
  /** Shows a message on the incentives card. */
  say: (message: string) => void
  /** Reads the counts of an account, and shows them. */
  load: (account: Account) => Promise<unknown>
  /** Drops the counts that were typed and not saved. */
  discard: () => void
  /** Saves the counts. Returns whether that has succeeded. */
  save: () => Promise<boolean>
}

/** All that the accounts page knows. */
export const page = {
  /** The signed-in person's profile; null until it was read. */
  ME: null as Partial<Profile> | null,
  /** The territory in view. */
  TERR: null as Territory | null,
  /** All accounts that the login may read, retired ones too, by name. */
  ALL: [] as Account[],
  /** The accounts of the territory in view. */
  ACCTS: [] as Account[],
  /** Accounts without a territory. Only an admin sees them; for others the list is empty. */
  ORPHANS: [] as Account[],
  /** Why the accounts could not be read. Blank while the page has any accounts, even older ones. */
  UNREAD: '',
  /** What the list of accounts lacks because it could not be read, in words such as "the price lists". */
  MISSING: new Set<string>(),
  /** The settings by account. An account that nobody has set up has none. */
  SETTINGS: new Map<string, Settings>(),
  /** Whether the settings were read at least once, perhaps from the device's copy. */
  SETTINGS_READ: false,
  /** The distributor's price lists. */
  LISTS: [] as Pick<Row<'rn_price_lists'>, 'id' | 'name'>[],
  /** The ids of the price lists that the territory carries; empty where it carries all. */
  CARRIED: [] as string[],
  /** Whether accounts and settings were read from the backend itself, and the price lists from there or from the device's copy. */
  LIST_READ: false,
  /** The types that an account can have, such as dealership or independent. */
  ATYPES: [] as Pick<Row<'rn_account_types'>, 'id' | 'name' | 'sort'>[],

  /** The territory's requests for new accounts that wait for an answer, or were declined. */
  REQS: [] as AccountRequest[],
  /** By account: the day of its last call. Null until it was read. */
  LASTCALL: null as Map<string, string> | null,
  /** By account: how many of its visits are open. Null until it was read. */
  OPENVIS: null as Map<string, number> | null,

  /** By account: its contacts, as they are saved. */
  CONTACTS: new Map<string, Contact[]>(),
  /** By account: the people on its People card, as they are saved. */
  EMPLOYEES: new Map<string, Employee[]>(),
  /** By account: the parts on its shelf, as they are saved. */
  SHELVES: new Map<string, ShelfLine[]>(),
  /** By account: what a container of each part costs. */
  COSTS: new Map<string, Pick<Row<'rn_account_pricing'>, 'part_no' | 'container_cost'>[]>(),
  /**
   * By kind of detail, such as `shelf`: the ids of the accounts whose details were read from the backend itself. Details from the device's copy are
   * shown, but no save relies on them.
   */
  READ: Object.fromEntries(DETAILS.map(detail => [detail, new Set<string>()])) as Record<Detail, Set<string>>,

  /** The distributor's whole catalogue. */
  PRODUCTS: [] as Product[],
  /** The products by their exact part number. */
  PRODUCT_BY: new Map<string, Product>(),
  /** The products by part number without leading zeros; null where that could be several products. */
  PRODUCT_LOOSE: new Map<string, Product | null>(),
  /** Whether the catalogue was read from the backend, not from the device's copy. */
  PRODUCTS_READ: false,

  /** The account whose record is open; null while the list of accounts shows. */
  CURRENT: null as Account | null,
  /** The incentive counts of the open account; null until the Incentives card is wired. */
  SPIFF: null as IncentiveCounts | null,

  /** Whether a change of an account's payment terms by this login has to be approved first. */
  TERM_HOLD: true,
  /** Whether a change of incentives on a shelf by this login has to be approved first. */
  SPIFF_HOLD: true,
  /** Whether a change of what tokens are worth by this login has to be approved first. */
  TOKEN_HOLD: true,
  /** The markup of an account that has none of its own, as a fraction. */
  DEFAULT_MARKUP: 0.67,

  /** Resolves when the page has read the contacts, people and shelves of all accounts, as far as it could. */
  DETAIL_READY: Promise.resolve() as Promise<unknown>,
  /** The id of the account that the address named when the page was opened. */
  WANT_A: rnParam('a'),
  /** The week in which a link opens that account's Incentives card; null if it names none, and once the card has taken it. */
  WANT_WEEK: null as string | null,
  /** Whether somebody has come back to that account from a page to which a link on its record had led. */
  IS_BACK: false,
}

/**
 * The kinds of changes that cards can ask to be told about.
 * `list`: accounts, their settings, price lists or types. `read`: the list was read again, so last calls and open visits are to be read again, too.
 * `calls`: last calls and open visits. `catalogue`: the distributor's products.
 * Of the open account, `people`: its saved people; `logins`: who can sign in there; `visits`: its past calls.
 */
export const { changed, whenChanged } = changes<
  'list' | 'read' | 'calls' | 'catalogue' | 'people' | 'logins' | 'visits'
>()

/** Whether this login is an admin: admins create, retire and delete accounts at once, and anybody else has to ask for it. */
export const isDistributor = (): boolean => rnIsAdmin(page.ME?.role)
/** Whether this login can't choose a price list: only an admin may use one that the territory doesn't carry. */
export const isWithheld = (list: string): boolean =>
  !isDistributor() && page.CARRIED.length > 0 && !page.CARRIED.includes(list)
/** Whether this login may do a rep's work, and not only look at it. */
export const canWrite = (): boolean => rnCanWork(page.ME?.role)

/** Notes whether the list of accounts lacks something that could not be read. `what`: words for it, such as "the price lists". */
export const noteMissing = (what: string, isMissing: boolean): unknown =>
  isMissing ? page.MISSING.add(what) : page.MISSING.delete(what)

/** The account's settings. An account that nobody has set up has none. */
export const settingsOf = (account: string | undefined): Settings | undefined => page.SETTINGS.get(account ?? '')
/** Whether a part of the open record is empty only because it could not be read. `known`: what the page has of it. */
export const isPartUnread = (detail: Detail, known: unknown[]): boolean =>
  !known.length && !page.READ[detail].has(page.CURRENT?.id ?? '')

/** Whether an account is one of the territory's own, for write-offs, promotions or equipment. Nothing on such an account is revenue. */
export const isInternal = (account: string | undefined): boolean => !!settingsOf(account)?.internal_kind
export const accountWith = (id: string | null | undefined): Account | undefined =>
  page.ALL.find(account => account.id === id)
