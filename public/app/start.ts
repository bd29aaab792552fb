// From the person who has come in to the screen that belongs to their role.
import { inTime, isLedToStore, noAccess } from '../page/index.ts'
import { rnLevel, rnParam, type Profile } from '../session/index.ts'
import { html } from '../theme/index.ts'
import { loadTerritories } from './load.ts'
import { changed, page } from './state.ts'
import { show } from './views.ts'

export async function open({ role }: Partial<Profile>): Promise<void> {
  if (isLedToStore(role)) return
  page.LEVEL = rnLevel(role)
  if (!page.LEVEL) return leadAway(role)
  await changed('place')
  await loadTerritories()
  void changed('arrival')
  // A landing view comes in whole: calls that slid in later would push a tile from under the thumb.
  if (!rnParam('v')) await inTime(page.TODAY)
  show(rnParam('v') ?? (page.VIEWING ? 'home' : null), { replace: true })
}

/** Every sign-out leads to this page, and so do many links: those who work elsewhere go on there. */
function leadAway(role: string | undefined): void {
  if (role === 'driver' || role === 'warehouse_manager') return location.replace('warehouse.html')
  // The tabs came over from the page before.
  document.querySelector('nav')!.replaceChildren()
  const login = html`Your login is <b>${role ?? 'unknown'}</b>, which does not use this screen.`
  noAccess(html`<p>Fieldhand is for distributors and their reps. ${login}</p>`)
}
