// Opens the catalogue for the person who has signed in.
import { rnIsAdmin, rnLevel, rnNav, rnParam, type Profile } from '../session/index.ts'
import { $ } from '../theme/index.ts'
import { loadAll } from './load.ts'
import { page } from './state.ts'

export async function comeIn({ role, territory_id }: Partial<Profile>): Promise<void> {
  page.CANEDIT = rnIsAdmin(role)
  rnNav('stock.html', role, rnParam('t'), territory_id)
  $<HTMLAnchorElement>('stockLink').href = stockAddress(rnParam('t') || territory_id, role)
  $('adminTools').classList.toggle('hide', !page.CANEDIT)
  if (!page.CANEDIT) $('who').append(' · read-only')
  await loadAll()
}

/** Where the link to the stock leads. People who look after several territories have all of their stock on the home page. */
function stockAddress(territory: string | null | undefined, role: string | null | undefined): string {
  if (territory) return `stock.html?t=${encodeURIComponent(territory)}`
  return rnLevel(role) === 'distributor' ? 'app.html?v=orginv' : 'stock.html'
}
