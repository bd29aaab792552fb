// What each role is called, and which parts of the pages it gets. What a login may really read and write is decided by the database.

export const RN_ROLE_LABEL: Record<string, string> = {
  admin: 'Super Admin',
  super_admin: 'Super Admin',
  distributor_admin: 'Distributor Admin',
  sales_manager: 'Sales Manager',
  fieldhand: 'Fieldhand',
  driver: 'Driver',
  warehouse_manager: 'Warehouse Manager',
  manager: 'Account Manager',
  advisor: 'Advisor',
  parts: 'Parts',
}

const RN_ADMIN_ROLES = ['admin', 'super_admin', 'distributor_admin']
const RN_REP_ROLES = ['fieldhand', 'sales_manager']
/** Columns of a store's settings row that say nothing about whether somebody set the store up. */
const RN_NOT_CONFIG = ['id', 'account_id', 'distributor_id', 'created_at', 'updated_at', 'account_type_id']

type Role = string | null | undefined

export const rnRoleLabel = (role: Role): string =>
  role && Object.hasOwn(RN_ROLE_LABEL, role) ? RN_ROLE_LABEL[role]! : (role ?? '')

export const rnIsAdmin = (role: Role): boolean => RN_ADMIN_ROLES.includes(role ?? '')

/** Whether a role looks after several territories or works in one; null for roles of stores and of the warehouse. */
export function rnLevel(role: Role): 'distributor' | 'territory' | null {
  if (rnIsAdmin(role) || role === 'sales_manager') return 'distributor'
  return role === 'fieldhand' ? 'territory' : null
}

/** Whether a role may do a rep's work. */
export const rnCanWork = (role: Role): boolean => rnIsAdmin(role) || role === 'fieldhand' || role === 'sales_manager'

/** Whether somebody with this role can be the rep of a territory. */
export const rnRepsTerritory = (role: Role): boolean => rnIsAdmin(role) || RN_REP_ROLES.includes(role ?? '')

/** Whether anybody has set anything up in a store's settings row; switches have defaults and never count. */
export const rnConfigured = (row: object | null | undefined): boolean =>
  !!row &&
  Object.entries(row).some(
    ([column, value]) =>
      !RN_NOT_CONFIG.includes(column) &&
      typeof value !== 'boolean' &&
      value !== null &&
      value !== undefined &&
      value !== '',
  )

/** Which of the store's pots of money a payout is taken from. For a payout whose type is the name of a maker of OEM parts, that is `oem`. */
export function rnPot(payoutType: string | null | undefined): 'spiff' | 'rebate' | 'oem' {
  const type = (payoutType ?? '').trim()
  if (type === 'Rebate') return 'rebate'
  return type === 'Spiff' ? 'spiff' : 'oem'
}
