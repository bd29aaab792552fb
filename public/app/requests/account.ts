// What an approved request for a new account writes besides the account itself.
import type { Insert } from '../../data/index.ts'

type Settings = Insert<'rn_account_settings'>

/**
 * The only columns of the new store's settings that a request may fill. They are written with the approver's rights, so the person who asked must not
 * be able to add others.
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

/**
 * The settings that the new store gets, or null if neither the request nor the approver has filled any in: then the store gets no row of settings.
 */
export function settingsAsked(asked: unknown, account_no: string | null): Partial<Settings> | null {
  const given: Record<string, unknown> = { ...(asked as Record<string, unknown> | null), account_no }
  const copy = Object.fromEntries(columns.filter(name => Object.hasOwn(given, name)).map(name => [name, given[name]]))
  // `active` is not something that was filled in: every new store is active.
  const isFilled = Object.entries(copy).some(
    ([name, value]) => name !== 'active' && value !== null && value !== '' && value !== false,
  )
  return isFilled ? copy : null
}

/** A contact of the new account. `sort`: its place among the contacts. */
type Contact = Required<Omit<Insert<'rn_account_contacts'>, 'id' | 'distributor_id' | 'account_id' | 'updated_at'>>

/** The contacts of a request, in its order, without those that lack a role, or both name and e-mail address. */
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
