// Which tabs a login has, and where each leads.
import { rnIsAdmin, rnLevel } from '../login/roles.ts'

interface Tab {
  label: string
  /** The page that the tab stands for. For people above all territories, some tabs lead to a view of the home page instead (`page`, `query`). */
  of: string
  page: string
  query: string
}

/** The id of a territory, or the name of a role; blank if there is none. */
type Id = string | null | undefined

/** The part of an address that names a territory: `?t=` and its id. */
export const withTerritory = (id: Id) => (id ? `?t=${encodeURIComponent(id)}` : '')

/** The tabs for a login. `territory`: the one that the page shows. `homeTerritory`: the person's own. */
export function rnTabs(role: Id, territory: Id, homeTerritory: Id): Tab[] {
  /** A tab that leads to the same address whatever the territory. */
  const plainTab = (label: string, page: string) => ({ label, of: page, page, query: '' })
  if (role === 'warehouse_manager' || role === 'driver')
    return [plainTab('Warehouse', 'warehouse.html'), plainTab('Help', 'help.html')]
  // A login above all territories, without one of its own, gets the organization's views in place of a territory's pages.
  const isAboveTerritories = rnLevel(role) === 'distributor' && !homeTerritory
  const territoryQuery = isAboveTerritories ? '' : withTerritory(territory || homeTerritory)
  /** A tab for the territory's page, or for a view of the home page (`view`) if the person is above all territories. */
  const tab = (label: string, page: string, view?: string) =>
    isAboveTerritories && view
      ? { label, of: page, page: 'app.html', query: `?v=${view}` }
      : { label, of: page, page, query: territoryQuery }
  return [
    plainTab('Home', 'app.html'),
    tab('Accounts', 'accounts.html'),
    tab('Inventory', 'stock.html', 'orginv'),
    tab('Calendar', 'calendar.html', 'orgcal'),
    tab('Visits', 'visit.html'),
    tab('Invoices', 'invoice.html', 'orginvoice'),
    tab('Incentives', 'spiffs.html'),
    tab('Check-in', 'checkin.html'),
    ...(rnIsAdmin(role) ? [plainTab('Warehouse', 'warehouse.html')] : []),
  ]
}
