// What the page knows of the chosen stores. A list or a number that could not be read is null: the page then has no button to delete that data.
import { changes } from '../page/index.ts'
import type { Profile, Territory } from '../session/index.ts'

/** The kinds of data that can be deleted, each with its table and its name in the question. */
export const KINDS = {
  visits: { table: 'rn_visits', label: 'every visit and its lines' },
  shelf: { table: 'rn_account_products', label: 'every shelf line' },
  contacts: { table: 'rn_account_contacts', label: 'every contact' },
  employees: { table: 'rn_account_employees', label: 'every advisor, technician and parts person' },
  settings: { table: 'rn_account_settings', label: 'the route settings — price list, terms, bill-to' },
  documents: { table: 'rn_invoices', label: 'every invoice, OEM slip and credit memo' },
  payments: { table: 'rn_payments', label: 'every payment and ROA recorded' },
  spiffruns: { table: 'rn_spiff_runs', label: 'every incentive payout run and its lines' },
} as const

export type Kind = keyof typeof KINDS

export interface Call {
  id: string
  account_id: string
  visit_date: string
  status: string
  /** When the call was last saved. */
  updated_at: string
  /** How many lines the call has. */
  lines: number
}

/** What has to be known of a document to delete it. */
export interface Paper {
  id: string
  status: string
  /** The call that the document was made on. */
  visit_id: string | null
}

interface Account {
  id: string
  name: string
}

/** What was read about the chosen territory and store. */
export interface Found {
  /** The chosen territory. */
  TERR: Territory | null
  /** The territory's stores. */
  ACCTS: Account[] | null
  /** The chosen store; null for all of them. */
  ACCT: Account | null
  /** The newest calls, as many as are shown. */
  VISITS: Call[] | null
  /** How many more calls there are to show. */
  LEFT: number
  /** The number of rows by kind of data, and of all lines of calls (`lines`). Missing while it is being counted; null if it could not be. */
  COUNTS: Partial<Record<Kind | 'lines', number | null>>
}

export const page: Found & { ME: Partial<Profile> | null; TERRS: Territory[] } = {
  ME: null,
  TERRS: [],
  TERR: null,
  ACCTS: null,
  ACCT: null,
  VISITS: null,
  LEFT: 0,
  COUNTS: {},
}

/** The name of the chosen store, or that of the territory if all its stores are chosen. */
export const chosenPlace = (): string => page.ACCT?.name ?? `territory ${page.TERR?.name}`

export const chosenAccountIds = ({ ACCT, ACCTS }: Pick<Found, 'ACCT' | 'ACCTS'>): string[] =>
  (ACCT ? [ACCT] : (ACCTS ?? [])).map(({ id }) => id)

/** The event `found`: the chosen stores were read, or could not be. */
export const { changed, whenChanged } = changes<'found'>()
