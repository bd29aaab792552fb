// The roles that logins are issued with, and who may issue which. Super admins are made outside the application.

export interface Role {
  role: string
  label: string
  scope_kind: 'distributor' | 'territory' | 'account'
  rank: number
  app: 'fieldhand'
}

const roles: Role[] = (
  [
    ['distributor_admin', 'Distributor Admin', 'distributor', 80],
    ['sales_manager', 'Sales Manager', 'distributor', 60],
    ['warehouse_manager', 'Warehouse Manager', 'distributor', 50],
    ['fieldhand', 'Fieldhand', 'territory', 40],
    ['driver', 'Driver', 'distributor', 35],
    ['manager', 'Account Manager', 'account', 30],
    ['advisor', 'Advisor', 'account', 20],
    ['parts', 'Parts', 'account', 10],
  ] as const
).map(([role, label, scope_kind, rank]) => ({ role, label, scope_kind, rank, app: 'fieldhand' }))

const only = (...names: string[]) => roles.filter(({ role }) => names.includes(role))
const storeRoles = only('manager', 'advisor', 'parts')

/** The roles that a login may issue, most senior first. `manages` and `approves` are its capabilities for users and for login requests. */
export function issuedBy(role: string, manages: boolean, approves: boolean): Role[] {
  switch (role) {
    case 'admin':
    case 'super_admin':
      return roles
    case 'distributor_admin':
      return manages ? roles : approves ? storeRoles : []
    case 'sales_manager':
      return manages ? [...only('fieldhand'), ...storeRoles] : storeRoles
    case 'fieldhand':
      return storeRoles
    case 'warehouse_manager':
      return manages ? only('driver') : []
    default:
      return []
  }
}
