// What stands over an account's record: its name, how it stands, and the ways on from it.
import { rnParam, rnReturnHere } from '../../session/index.ts'
import { $, draw, html } from '../../theme/index.ts'
import { isDistributor, isInternal, page, settingsOf, type Account } from '../state.ts'
import { crumb } from '../views.ts'

const linkOf = (id: string) => $<HTMLAnchorElement>(id)

export function drawName({ name }: Account): void {
  $('detailName').textContent = name
  crumb('detailCrumb', name)
}

export function drawState({ id }: Account): void {
  const configured = !!settingsOf(id)
  draw($('detailState'), html`<span class="pill ${configured ? 'good' : 'gold'}">${configured ? 'configured' : 'not configured'}</span>`)
}

export function drawHead(account: Account): void {
  const { id, archived_at } = account
  drawName(account)
  drawState(account)
  for (const act of ['retire', 'delete']) $(act).hidden = !isDistributor()
  $('retire').textContent = archived_at ? 'Restore account' : 'Retire account'
  document.body.classList.toggle('internal', isInternal(id))

  const here = `a=${id}${rnReturnHere()}`
  const throwAway = settingsOf(id)?.internal_kind === 'writeoff'
  const start = linkOf('start')
  // The throw-away account has no shelf: its parts are typed in.
  start.hidden = !throwAway && !page.SHELVES.get(id)?.length
  start.textContent = start.dataset.base = throwAway ? 'Start a throw-away' : 'Start a visit'
  start.href = `visit.html?a=${id}&t=${account.territory_id ?? rnParam('t') ?? ''}${rnReturnHere()}`
  linkOf('toTracker').href = `dashboard.html?${here}`
  linkOf('toRevenue').href = `history.html?${here}`
}
