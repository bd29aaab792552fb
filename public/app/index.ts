// The home page: everybody comes in here, and everything that a distributor decides for its people stands behind it.
import { rnSignOut } from '../session/index.ts'
import { $ } from '../theme/index.ts'
import { wireAppearance } from './appearance.ts'
import { wireCapabilities } from './capabilities.ts'
import { wireEquipment } from './equipment.ts'
import { wireInternal } from './internal.ts'
import { wireInventory } from './inventory.ts'
import { loadTerritories } from './load.ts'
import { wireLoginDialog } from './login-dialog.ts'
import { wireMarketing } from './marketing.ts'
import { wireNotices } from './notices.ts'
import { wireOwnLogin } from './own-login.ts'
import { wirePaper } from './paper.ts'
import { wireRequests } from './requests.ts'
import { loadOrgRollup, ORG_ROLLUP, wireRollup } from './rollup.ts'
import { wireRules } from './rules.ts'
import { wireSetup } from './setup.ts'
import { wireSignIn } from './sign-in.ts'
import { boot } from './start.ts'
import { client, page } from './state.ts'
import { wireTerritories } from './territories.ts'
import { wireTerritoryDialog } from './territory-dialog.ts'
import { wireUsers } from './users.ts'
import { wireViews } from './views.ts'

$('signout').addEventListener('click', () => void rnSignOut(client))
// A Home that opened without signal fills itself when that comes back. Once, since a signal that comes and goes is not run after.
// In the other views somebody may be typing: there only the tables fill, and Home when it is next shown.
addEventListener('rn-data-online', function fill() {
  if (!page.LEVEL) return
  removeEventListener('rn-data-online', fill)
  page.BEHIND = true
  const view = document.querySelector('.view.on')
  if (view?.matches('#v-home, #v-territories')) void loadTerritories()
  else if (view && page.LEVEL === 'distributor' && !ORG_ROLLUP) void loadOrgRollup()
})
for (const wire of [
  wireViews, wireAppearance, wireOwnLogin, wireRollup, wireEquipment,
  wireTerritories, wireTerritoryDialog, wireInternal, wireUsers, wireLoginDialog, wireCapabilities,
  wireInventory, wireMarketing, wireNotices, wirePaper, wireRequests, wireRules, wireSetup,
]) wire()
wireSignIn()
void boot()
