// The settings and the contacts that a new store gets when a rep's request for it is approved.
import type { Insert } from '../../data/index.ts'

type Settings = Insert<'rn_account_settings'>

/**
 * The only settings of a new store that the rep who requests it may fill in. They are written with the rights of the person who approves, so the rep
 * must not be able to add others.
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
 * The settings that a new store gets. Null if neither the rep who requested it nor the approver has filled any in: then it gets no row of settings.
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

/** A contact of the new store. `sort`: its place among the contacts. */
type Contact = Required<Omit<Insert<'rn_account_contacts'>, 'id' | 'distributor_id' | 'account_id' | 'updated_at'>>

/** The contacts that a rep has requested with a new store, in the rep's order, without those that lack a role, or both name and e-mail address. */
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
