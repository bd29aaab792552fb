// What the accounts page knows: one record. A reading replaces its lists whole, so a row that is held across one is looked up again.
import { rnParam, rnCanWork, rnIsAdmin, type Profile } from '../session/index.ts'
import type { Row } from '../data/index.ts'
import { changes } from '../page/index.ts'

export type Account = Pick<Row<'accounts'>, 'id' | 'name' | 'territory_id' | 'distributor_id' | 'archived_at'>
export type Settings = Row<'rn_account_settings'>
export type Contact = Row<'rn_account_contacts'>
export type Employee = Row<'rn_account_employees'>
export type ShelfLine = Row<'rn_account_products'>
export type Product = Pick<Row<'rn_products'>, 'id' | 'part_no' | 'part_short' | 'description' | 'category' | 'oem'>
export type AccountRequest = Pick<
  Row<'rn_account_requests'>,
  'id' | 'name' | 'status' | 'requested_at' | 'requested_by' | 'declined_at' | 'decline_reason' | 'account_no'
>
type Territory = Pick<Row<'territories'>, 'id' | 'name'>

/** What an account's record is filled from, besides its name. */
export const DETAILS = ['settings', 'contacts', 'people', 'shelf'] as const
export type Detail = (typeof DETAILS)[number]

/** The week's incentive counts, which have a Save of their own. */
interface Counts {
  /** The account that they are loaded for. */
  forAccount: () => string | null
  isDirty: () => boolean
  /** Whether the week on screen holds counts for this person. */
  held: (person: string) => boolean
  /** On the card's own message line. */
  say: (message: string) => void
  load: (account: Account) => Promise<unknown>
  discard: () => void
  save: () => Promise<boolean>
}

export const page = {
  /** The signed-in person's profile; null until it was read. */
  ME: null as Partial<Profile> | null,
  /** The territory in view. */
  TERR: null as Territory | null,
  /** Every account that the login may read, by name, retired ones too; those of the territory; and for an admin those of none. */
  ALL: [] as Account[],
  ACCTS: [] as Account[],
  ORPHANS: [] as Account[],
  /** Why the accounts could not be read, as long as there are none. */
  UNREAD: '',
  /** What else the list lacks because it could not be read. */
  MISSING: new Set<string>(),
  /** By account; none for one that nobody has configured. */
  SETTINGS: new Map<string, Settings>(),
  /** They were answered at least once, from the device's copy perhaps. */
  SETTINGS_READ: false,
  LISTS: [] as Pick<Row<'rn_price_lists'>, 'id' | 'name'>[],
  /** The lists that the territory carries; none where it carries all. */
  CARRIED: [] as string[],
  /** The backend itself has answered the accounts and their settings. */
  LIST_READ: false,
  ATYPES: [] as Pick<Row<'rn_account_types'>, 'id' | 'name' | 'sort'>[],

  /** The territory's requests for new accounts that wait for an answer, or were declined. */
  REQS: [] as AccountRequest[],
  /** By account: the day of its last call, and how many of its visits are open. Null until it was read. */
  LASTCALL: null as Map<string, string> | null,
  OPENVIS: null as Map<string, number> | null,

  CONTACTS: new Map<string, Contact[]>(),
  EMPLOYEES: new Map<string, Employee[]>(),
  SHELVES: new Map<string, ShelfLine[]>(),
  /** What a container of each part costs there. */
  COSTS: new Map<string, Pick<Row<'rn_account_pricing'>, 'part_no' | 'container_cost'>[]>(),
  /** The accounts whose rows the backend itself has answered: nothing is written on the strength of others. */
  READ: Object.fromEntries(DETAILS.map(detail => [detail, new Set<string>()])) as Record<Detail, Set<string>>,

  /** The whole catalogue, and by exact and by zero-stripped spelling; null where that means several products. */
  PRODUCTS: [] as Product[],
  PRODUCT_BY: new Map<string, Product>(),
  PRODUCT_LOOSE: new Map<string, Product | null>(),
  /** The backend itself has answered the catalogue. */
  PRODUCTS_READ: false,

  /** The account that is open; null on the list. */
  CURRENT: null as Account | null,
  /** The incentive counts of the open account, on distributors' pages that have them. */
  SPIFF: null as Counts | null,

  /** Changes that this login makes become requests. */
  TERM_HOLD: true,
  SPIFF_HOLD: true,
  TOKEN_HOLD: true,
  /** Of whatever has no markup of its own, as a fraction. */
  DEFAULT_MARKUP: 0.67,

  /** Comes back when the last sweep for details has ended, whole or not. */
  DETAIL_READY: Promise.resolve() as Promise<unknown>,
  /** The address's account as the page was opened. */
  WANT_A: rnParam('a'),
}

/**
 * `list`: accounts, their settings, or what lists offer; `read`: all of that anew, so whatever is read behind it is due again.
 * `calls`: last calls and open visits; `catalogue`: its products.
 * Of the open account, `people`: its saved people; `logins`: who can sign in there; `visits`: its past calls.
 */
export const { changed, whenChanged } = changes<
  'list' | 'read' | 'calls' | 'catalogue' | 'people' | 'logins' | 'visits'
>()

/** Admins create, retire and delete outright; anybody else asks. */
export const isDistributor = (): boolean => rnIsAdmin(page.ME?.role)
export const canWrite = (): boolean => rnCanWork(page.ME?.role)

/** Notes whether the list still lacks this after a reading of it. */
export const noteMissing = (what: string, isMissing: boolean): unknown =>
  isMissing ? page.MISSING.add(what) : page.MISSING.delete(what)

export const settingsOf = (account: string | undefined): Settings | undefined => page.SETTINGS.get(account ?? '')
/** None are known of the open account, and nothing has answered that there are none. */
export const isUnread = (detail: Detail, known: unknown[]): boolean =>
  !known.length && !page.READ[detail].has(page.CURRENT?.id ?? '')

/** The territory's own account, on which nothing is revenue. */
export const isInternal = (account: string | undefined): boolean => !!settingsOf(account)?.internal_kind
export const accountWith = (id: string | null | undefined): Account | undefined =>
  page.ALL.find(account => account.id === id)
