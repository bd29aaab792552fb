// Opens the view that belongs to the role of the person who has signed in.
import { noAccess, sentToStorePage, waitBriefly } from '../page/index.ts'
import { rnLevel, rnParam, type Profile } from '../session/index.ts'
import { html } from '../theme/index.ts'
import { loadTerritories } from './load.ts'
import { changed, page } from './state.ts'
import { show } from './views.ts'

/** Called when somebody has signed in. */
export async function open({ role }: Partial<Profile>): Promise<void> {
  if (sentToStorePage(role)) return
  page.LEVEL = rnLevel(role)
  if (!page.LEVEL) return leadAway(role)
  await changed('place')
  await loadTerritories()
  void changed('arrival')
  // The first view waits for the calls of today: drawn later, they would move a tile away from under the thumb.
  if (!rnParam('v')) await waitBriefly(page.TODAY)
  show(rnParam('v') ?? (page.VIEWING ? 'home' : null), { replace: true })
}

/**
 * For people who don't work on this page, but are led to it by signing out and by many links. Those of the warehouse are sent to its page, all others
 * are told that this one is not for them.
 */
function leadAway(role: string | undefined): void {
  if (role === 'driver' || role === 'warehouse_manager') return location.replace('warehouse.html')
  // The header was copied from the previous page, and still has its tabs.
  document.querySelector('nav')!.replaceChildren()
  const login = html`Your login is <b>${role ?? 'unknown'}</b>, which does not use this screen.`
  noAccess(html`<p>Fieldhand is for distributors and their reps. ${login}</p>`)
}
