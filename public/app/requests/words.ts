// The eight things that reps can request, and the words for each request: what is asked, what came of it, what was just done to it.
import type { Row } from '../../data/index.ts'
import { rnToday, usDate } from '../../session/index.ts'
import { counted } from '../../theme/index.ts'
import { monthDay, numberOf } from '../figures.ts'

/** The kinds of request, each with its name on the screen. */
export const REQ_KIND = {
  special_order: 'Special order',
  time_off: 'Time off',
  spiff_change: 'Spiff change',
  new_account: 'New account',
  term_change: 'Terms change',
  token_change: 'Token value',
  login_request: 'Store login',
  turn_down: 'Special order turned down',
} as const

export type Kind = keyof typeof REQ_KIND

/** The table that has the requests of each kind. */
export const REQ_TABLE = {
  special_order: 'rn_special_orders',
  time_off: 'rn_time_off',
  spiff_change: 'rn_spiff_changes',
  new_account: 'rn_account_requests',
  term_change: 'rn_term_changes',
  token_change: 'rn_token_changes',
  login_request: 'rn_login_requests',
  turn_down: 'rn_special_order_turndowns',
} as const satisfies Record<Kind, string>

/** The capability that somebody needs to approve a request of each kind. */
export const REQ_CAP: Record<Kind, string> = {
  special_order: 'approve_special_order',
  time_off: 'approve_time_off',
  spiff_change: 'approve_spiff_change',
  new_account: 'approve_new_account',
  term_change: 'approve_term_change',
  token_change: 'approve_spiff_change',
  login_request: 'approve_login_request',
  turn_down: 'approve_special_order',
}

/** A request: the row in the table of its kind, and the kind. */
export type Request = { [K in Kind]: Row<(typeof REQ_TABLE)[K]> & { kind: K } }[Kind]

/** The roles that a store's login can have, in words. */
const REQ_LOGIN_ROLE: Record<string, string> = { manager: 'Account manager', advisor: 'Advisor', parts: 'Parts' }
export const loginRole = (role: string): string => REQ_LOGIN_ROLE[role] ?? role

/** A calendar day: 09/05/2026. */
export const dayOf = (date: string | null): string => usDate(date) || '—'
/** The calendar day of a moment: 09/05/2026. */
export const dateOf = (instant: string | null): string => dayOf(instant && rnToday(instant))
const money = (amount: number | null): string => (amount === null ? '—' : `$${numberOf(amount).toFixed(2)}`)

/** Joins the pieces that are not empty. */
const joined = (separator: string, ...pieces: unknown[]): string => pieces.filter(Boolean).join(separator)

const isSame = (one: number | null, other: number | null) =>
  one === null || other === null ? one === other : Number(one) === Number(other)

/** Answers somebody's name, by id. */
type PersonName = (id: string | null) => string

/** The name of the store that a request is about; null for time off. */
export const accountOf = (request: Request): string | null =>
  request.kind === 'new_account' ? request.name : request.kind === 'time_off' ? null : request.account_name

/** Black tokens are worth the same as platinum ones, and orange ones the same as green ones. */
const tokenPairs: Record<string, string> = {
  black: 'black/platinum',
  platinum: 'black/platinum',
  orange: 'orange/green',
  green: 'orange/green',
}

/** What a request asks for: a line of text, and a smaller one under it. */
export function whatIsAsked(request: Request, person: PersonName): [string, string] {
  switch (request.kind) {
    case 'time_off': {
      const days = [...new Set([request.from_date, request.to_date])].map(dayOf)
      return [days.join(' – '), joined(' · ', person(request.requested_by), request.reason)]
    }
    case 'spiff_change': {
      const figures = [
        ['advisor', request.old_advisor, request.new_advisor],
        ['tech', request.old_tech, request.new_tech],
        ['alt', request.old_alt, request.new_alt],
      ] as const
      const changes = figures
        .filter(([, was, is]) => !isSame(was, is))
        .map(([label, was, is]) => `${label} ${money(was)} → ${money(is)}`)
      return [request.part_no, joined(' · ', changes.join(' · ') || 'no change', request.note)]
    }
    case 'token_change': {
      const { colour, old_value, new_value, note } = request
      const change = `${tokenPairs[colour] ?? colour} tokens ${money(old_value)} → ${money(new_value)}`
      return [request.account_name ?? '—', joined(' · ', change, note)]
    }
    case 'login_request': {
      const { role, email, note } = request
      return [request.name || email, joined(' · ', `${loginRole(role)} login`, email, note)]
    }
    case 'term_change': {
      const change = `terms ${request.old_terms || '(none)'} → ${request.new_terms}`
      return [request.account_name ?? '—', joined(' · ', change, request.note)]
    }
    case 'new_account': {
      const asked = (request.settings ?? {}) as Record<string, string | null>
      const address = joined(', ', asked.address, asked.city, asked.state, asked.postal_code)
      const terms = asked.terms && `terms ${asked.terms}`
      const contacts = Array.isArray(request.contacts) && request.contacts.length
      // How many contacts the new store gets, in words.
      const people = contacts && counted(contacts, 'contact')
      return [request.name, joined(' · ', address, terms, asked.phone, people, request.note) || 'name only']
    }
    case 'special_order':
      return [`${Number(request.qty)} × ${request.part_no}`, request.description ?? '']
    case 'turn_down':
      return [`${Number(request.qty)} × ${request.part_no}`, '']
  }
}

/** For an approval that was taken back: says which value stays, because somebody has set it after the approval. Null if the old value is back. */
function whatStays(request: Request): string | null {
  if (!('kept' in request) || !request.kept) return null
  if (request.kind !== 'spiff_change') return `the account keeps what was set after that: ${request.kept}`
  return request.account_product_id
    ? `the line keeps what was set after that: ${request.kept}`
    : 'its line is not on the shelf any more'
}

/** What the approval of a request has led to, in words. */
function approvedWords(request: Request): string {
  switch (request.kind) {
    case 'special_order':
      return request.stock_order_id
        ? 'on a stock order, waiting to arrive at the warehouse'
        : 'waiting for the next stock order'
    case 'spiff_change':
      return 'in force in pricing'
    case 'new_account':
      return request.account_no ? `created as account # ${request.account_no}` : 'created with no account number yet'
    case 'term_change':
      return 'on the account now'
    case 'token_change':
      return 'the account pays it now'
    case 'login_request':
      return 'login created — the rep sets its password at handover'
    case 'turn_down':
      return 'the special order is closed — the product stays where it is'
    case 'time_off':
      return ''
  }
}

/** What is in force after an approval was taken back: the value from before the approval, or one that somebody has set since. */
function backToWords(request: Request): string {
  const keptWords = whatStays(request)
  if (keptWords) return keptWords
  switch (request.kind) {
    case 'spiff_change':
      return 'the line is back to what it was'
    case 'term_change':
      return `the account is back to ${request.old_terms || 'no terms'}`
    case 'token_change':
      return `the account is back to ${money(request.old_value)} a token`
    default:
      return ''
  }
}

function deliveryWords(request: Request & { kind: 'special_order' }): string {
  if (request.refused_at) return 'turned down by the customer'
  if (request.invoiced_at) return `invoiced ${dateOf(request.invoiced_at)}`
  if (request.van_id) return "on the rep's van"
  return request.loaded_at ? `on the rep's load ticket since ${dateOf(request.loaded_at)}` : 'not yet delivered'
}

/** What became of a request: a line, and smaller ones under it. */
export function outcome(request: Request, person: PersonName): string[] {
  // For example "Approved by Ann on 09/05/2026".
  const by = (act: string, who: string | null, when: string | null) => `${act} by ${person(who)} on ${dateOf(when)}`
  const lines = () => {
    switch (request.status) {
      case 'revoked':
        return [
          by('Approval taken back', request.revoked_by, request.revoked_at),
          backToWords(request),
          request.revoke_reason,
        ]
      case 'declined':
        return [by('Declined', request.declined_by, request.declined_at), request.decline_reason]
      case 'approved':
        return [by('Approved', request.approved_by, request.approved_at), approvedWords(request)]
      case 'fulfilled':
        return request.kind === 'special_order'
          ? [`${by('Filled', request.fulfilled_by, request.fulfilled_at)} · ${deliveryWords(request)}`]
          : [request.status]
      default:
        return [request.status]
    }
  }
  return lines().filter(line => !!line) as string[]
}

/** What can be done to a request. `revoke`: take an approval back. `fulfil`: note that a special order has arrived. */
export type Act = 'approve' | 'decline' | 'revoke' | 'fulfil'

/** Names a request in the message about what was just done to it: "time off 09/05 for Ann". */
export function requestInWords(request: Request, act: Act, nameOf: (id: string) => string | undefined): string {
  const account = accountOf(request) || 'the account'
  /** Says in brackets what is in force now: `approved` after an approval, `revoked` or a newer value after one was taken back. */
  const now = (approved: string, revoked: string) =>
    act === 'approve' ? ` (${approved})` : act === 'revoke' ? ` (${whatStays(request) ?? revoked})` : ''
  switch (request.kind) {
    case 'time_off': {
      const days = [...new Set([request.from_date, request.to_date])].map(monthDay)
      return `time off ${days.join('–')} for ${nameOf(request.requested_by) || 'the rep'}`
    }
    case 'spiff_change': {
      const holds = now('now in force in pricing', 'the line is back to what it was')
      return `the spiff change on ${request.part_no} at ${account}${holds}`
    }
    case 'new_account':
      return `the new account "${request.name}"`
    case 'login_request':
      return `the login request for ${request.email} at ${account}`
    case 'token_change': {
      const { colour, old_value, new_value } = request
      const holds = now('the account pays it now', 'the account is back to what it paid')
      return `the token value change on ${account} (${colour} ${money(old_value)} → ${money(new_value)})${holds}`
    }
    case 'term_change': {
      const holds = now('on the account now', 'the account is back to what it held')
      return `the terms change on ${account} (${request.old_terms || 'none'} → ${request.new_terms})${holds}`
    }
    case 'special_order':
    case 'turn_down':
      return `${Number(request.qty)} × ${request.part_no} for ${account}`
  }
}
