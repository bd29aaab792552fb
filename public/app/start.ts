// From the session to the screen that belongs to the role.
import { rnLevel, rnParam, rnProfile, rnRoleLabel } from '../session/index.ts'
import { $, draw, html, rnLoading } from '../theme/index.ts'
import { tell } from './controls.ts'
import { loadEquipTerms } from './equipment.ts'
import { loadTerritories } from './load.ts'
import { loadPaper } from './paper.ts'
import { checkSetup } from './setup.ts'
import { deadLink, GUARD, loginFace, recoverFace } from './sign-in.ts'
import { client, page } from './state.ts'
import { todayDrawn } from './territory-home.ts'
import { buildNav, inTime, show } from './views.ts'

export async function boot(): Promise<void> {
  // That card stands where the views were: only a fresh page has them.
  if (document.getElementById('noAccess')) return location.reload()
  rnLoading(true)
  try {
    if (!page.RECOVERING) return await bootBody()
    forgetHeader()
    recoverFace()
  } finally {
    rnLoading(false)
  }
}

async function bootBody(): Promise<void> {
  const { data: { session } } = await client.auth.getSession()
  if (!session) {
    forgetHeader()
    loginFace('main')
    GUARD.showLogin()
    if (deadLink) tell('loginMsg', 'This link has expired or was already used. Ask for a new one.')
    return
  }
  const { data: profile } = await rnProfile(client, session)
  page.ME = profile ?? {}
  const { role } = page.ME
  page.LEVEL = rnLevel(role)
  $('ownEmail').textContent = page.ME.email ?? session.user.email ?? ''
  GUARD.hideLogin()
  if (['manager', 'advisor', 'parts'].includes(role ?? '')) return location.replace('history.html')
  forgetHeader()
  draw($('who'), html`<b>${session.user.email}</b>${rnRoleLabel(role)}`)
  if (!page.LEVEL) return noAccess(role)
  buildNav()
  await loadTerritories()
  if (page.LEVEL === 'distributor') {
    void loadPaper().then(loadEquipTerms)
    void checkSetup()
  }
  // A landing view comes in whole: calls that slid in later would push a tile from under the thumb.
  if (!rnParam('v')) await inTime(todayDrawn)
  show(rnParam('v') ?? (page.VIEWING ? 'home' : null), { replace: true })
}

/** The header came over from the page before, and with it whoever has just signed out. */
function forgetHeader(): void {
  document.querySelector('nav')!.replaceChildren()
  $('who').replaceChildren()
}

/** Every sign-out leads to this page, so those who work elsewhere are shown the way. */
function noAccess(role: string | undefined): void {
  draw(document.querySelector('.wrap')!, html`<div id="noAccess" class="card">
    <h1>No access</h1>
    <p>Fieldhand is for distributors and their reps. Your login is <b>${role ?? 'unknown'}</b>, which does not use this screen.</p>
    ${(role === 'driver' || role === 'warehouse_manager') && html`<p><a class="btn" href="warehouse.html">Open the warehouse</a></p>`}
  </div>`)
}
