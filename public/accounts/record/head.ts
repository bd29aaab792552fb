// The top of an account's record: its name, what a rep needs at the counter, and links to the store's visits and reports.
import { rnParam } from '../../session/index.ts'
import { $, draw, html } from '../../theme/index.ts'
import { canWrite, isDistributor, isInternal, page, settingsOf, type Account, type Contact } from '../state.ts'
import { crumb, returnToRecord } from '../views.ts'

const linkOf = (id: string) => $<HTMLAnchorElement>(id)

export function drawHead(account: Account): void {
  const { id, name, archived_at } = account
  const settings = settingsOf(id)
  $('detailName').textContent = name
  crumb('detailCrumb', name)
  draw(
    $('detailState'),
    html`<span class="pill ${settings ? 'good' : 'gold'}">${
      settings ? 'configured' : page.SETTINGS_READ ? 'not configured' : 'settings not read'
    }</span>${archived_at && html` <span class="pill">retired</span>`}`,
  )
  drawContact(account)

  for (const act of ['retire', 'delete']) $(act).hidden = !isDistributor()
  $('retire').textContent = archived_at ? 'Restore account' : 'Retire account'
  document.body.classList.toggle('internal', isInternal(id))

  const linkQuery = `a=${id}${returnToRecord()}`
  const isThrowAway = settings?.internal_kind === 'writeoff'
  const start = linkOf('start')
  // The throw-away account has no shelf: its parts are typed in. On a retired account, no call can be opened.
  start.hidden = !!archived_at || (!isThrowAway && !page.SHELVES.get(id)?.length)
  // The button's words while no call is open. The card with the past calls knows whether one is, and writes them.
  start.dataset.base = isThrowAway ? 'Start a throw-away' : 'Start a visit'
  start.href = `visit.html?a=${id}&t=${account.territory_id ?? rnParam('t') ?? ''}${returnToRecord()}`
  $('wants').textContent = stillNeeds(id).join(' ')
  linkOf('toTracker').href = `dashboard.html?${linkQuery}`
  linkOf('toRevenue').href = `history.html?${linkQuery}`
  // ROA is money received on account: only independent stores pay that way.
  const type = page.ATYPES.find(({ id: one }) => one === settings?.account_type_id)
  $('roa').hidden = !canWrite() || isInternal(id) || !/independent/i.test(type?.name ?? '')
}

/** What a new account still needs, as sentences. */
function stillNeeds(id: string): string[] {
  if (isInternal(id)) return []
  const wants = []
  if (page.READ.settings.has(id) && !settingsOf(id)?.price_list_id)
    wants.push('It has no prices yet: choose its price list under Account settings.')
  if (page.READ.shelf.has(id) && !page.SHELVES.get(id)?.length)
    wants.push('A visit needs products: add them under Products / Pricing.')
  return wants
}

/** Shows the store's phone number, contacts and address. */
function drawContact({ id }: Account): void {
  const { phone, address, city, state, postal_code } = settingsOf(id) ?? {}
  const addressText = [address, city, [state, postal_code].filter(Boolean).join(' ')].filter(Boolean).join(', ')
  const contactHtml = ({ role_label, name, email }: Contact) =>
    html`<span><small>${role_label}</small> ${
      email ? html`<a href="mailto:${email}">${name || email}</a>` : name
    }</span>`
  draw(
    $('counter'),
    html`${phone && html`<a class="btn" href="tel:${phone.replace(/[^\d+,;*#]/g, '')}">${phone}</a>`}
    ${(page.CONTACTS.get(id) ?? []).map(contactHtml)}
    ${addressText && html`<span><small>Address</small> ${addressText}</span>`}`,
  )
}
