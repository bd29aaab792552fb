// Every guide, and who reads which.
import type { Guide } from './guide.ts'
import { distributorAdmin } from './guides/distributor-admin.ts'
import { driver } from './guides/driver.ts'
import { rep } from './guides/rep.ts'
import { salesManager } from './guides/sales-manager.ts'
import { store } from './guides/store.ts'
import { warehouseManager } from './guides/warehouse-manager.ts'

/** All guides by role. People who may read all of them find them in this order. */
export const GUIDES: Record<string, Guide> = {
  distributor_admin: distributorAdmin,
  sales_manager: salesManager,
  fieldhand: rep,
  warehouse_manager: warehouseManager,
  driver,
  manager: store,
}

type Role = string | null | undefined

/** Roles that read the guide of another one. */
const readsAs: Record<string, string> = {
  advisor: 'manager',
  parts: 'manager',
  admin: 'distributor_admin',
  super_admin: 'distributor_admin',
}

/** The key in `GUIDES` of the guide for a role; undefined if there is none. */
export function ownGuide(role: Role): string | undefined {
  const key = readsAs[role ?? ''] ?? role ?? ''
  return GUIDES[key] && key
}

/** The keys of the guides that a role reads. Admins and managers train others, so they read all of them. */
export function guidesFor(role: Role): string[] {
  const own = ownGuide(role)
  if (own === 'distributor_admin' || own === 'sales_manager') return Object.keys(GUIDES)
  return own ? [own] : []
}
