// The Home of one territory: a rep's own, or the one that an admin or manager has opened.
import { onChosen } from '../../session/index.ts'
import { $, draw, html } from '../../theme/index.ts'
import type { HomeCard } from '../card.ts'
import { mayReadStores } from '../people/reach.ts'
import { page, whenChanged, type Territory } from '../state.ts'
import { openTerritory } from '../views.ts'
import { accountsLine, territoryGrid } from './territory.ts'

/** Draws a territory's tiles, with its calls of today above them. */
const drawGrid = territoryGrid('homeTiles')

/** Offers a rep the other territories at whose stores the rep may work, too. Admins and managers have a list of all territories. */
function drawOthers(shown: Territory | undefined): void {
  const others = page.TERRS.filter(({ id }) => id !== shown?.id && mayReadStores(id))
  $('homeOthers').hidden = page.LEVEL !== 'territory' || !others.length
  draw(
    $('homeOthers').querySelector('select')!,
    html`<option value="">Other territories</option>${others.map(({ id, name }) => html`<option value="${id}">Territory ${name}</option>`)}`,
  )
}

function drawHome(): void {
  // A login without a territory of its own gets the first one whose stores it may read: it can read the names of all territories, but not all stores.
  const territory =
    page.VIEWING ??
    page.TERRS.find(({ id }) => id === page.ME?.territory_id) ??
    page.TERRS.find(({ id }) => page.ACCT_BY.has(id))
  drawOthers(territory)
  if (!territory) {
    const isUnread = page.FAILED.has('territories')
    $('homeTitle').textContent = isUnread ? 'Home' : 'No territory'
    $('homeSub').textContent = isUnread
      ? 'The territories could not be read.'
      : 'Your login has no territory assigned. A distributor admin can set one.'
    return $('homeTiles').replaceChildren()
  }
  const accounts = page.ACCT_BY.get(territory.id) ?? []
  $('homeTitle').textContent = `Territory ${territory.name}`
  const back = html` · <a href="app.html" id="leaveTerritory">back to all territories</a>`
  draw($('homeSub'), html`${accountsLine(accounts)}${page.LEVEL === 'distributor' && back}`)
  drawGrid(territory, accounts)
}

/** The Home of one territory. */
export const home: HomeCard = {
  wire() {
    onChosen($('homeOthers'), 'select', ({ value }) => value && openTerritory(value))
    whenChanged(['territory'], drawHome)
    whenChanged(['distributor'], () => {
      if (page.VIEWING || page.ME?.territory_id) drawHome()
    })
  },
}
