// What an approved request for a new account writes besides the account itself.
import type { Insert } from '../../data/index.ts'

type Settings = Insert<'rn_account_settings'>

/**
 * What the form for a store's settings holds. The request comes from its asker: no other column may ride along on the
 * approver's rights.
 */
const columns = [
  'price_list_id',
  'account_type_id',
  'account_no',
  'oem_account_no',
  'terms',
  'call_frequency_weeks',
  'labor_rate',
  'markup',
  'manufacturer',
  'group_name',
  'phone',
  'address',
  'city',
  'state',
  'postal_code',
  'notes',
  'bill_to_name',
  'bill_to_address',
  'bill_to_city',
  'bill_to_state',
  'bill_to_postal_code',
  'advisor_count',
  'technician_count',
  'po_required',
  'is_delivery',
  'active',
] as const satisfies (keyof Settings)[]

/** The settings to write, or null when nothing is filled in: a row would say that somebody had set the store up. */
export function settingsAsked(asked: unknown, account_no: string | null): Partial<Settings> | null {
  const given: Record<string, unknown> = { ...(asked as Record<string, unknown> | null), account_no }
  const copy = Object.fromEntries(columns.filter(name => Object.hasOwn(given, name)).map(name => [name, given[name]]))
  // Every store is active to begin with.
  const isFilled = Object.entries(copy).some(
    ([name, value]) => name !== 'active' && value !== null && value !== '' && value !== false,
  )
  return isFilled ? copy : null
}

type Contact = Required<Omit<Insert<'rn_account_contacts'>, 'id' | 'distributor_id' | 'account_id' | 'updated_at'>>

/** The contacts that say who somebody is, in the request's order. */
export function contactsAsked(asked: unknown): Contact[] {
  const given = Array.isArray(asked) ? (asked as (Partial<Contact> | null)[]) : []
  return given
    .filter(one => one !== null && typeof one === 'object')
    .filter(({ role_label, name, email }) => role_label && (name || email))
    .map(({ role_label, name, email }, sort) => ({
      role_label: role_label!,
      name: name || null,
      email: email || null,
      sort,
    }))
}
