// The catalogue: everybody reads it, admins edit it.
import { rnIsAdmin, rnLevel, rnNav, rnParam, rnProfile, rnRoleLabel, type Profile } from '../session/index.ts'
import { $, draw, html, rnLoading } from '../theme/index.ts'
import { wireBom } from './detail.ts'
import { wireDialogs } from './dialogs.ts'
import { exportMaster } from './export.ts'
import { wireList } from './list.ts'
import { loadAll, whenBack } from './load.ts'
import { wireNewList } from './new-list.ts'
import { wireNewProduct } from './new-product.ts'
import { selectProduct, wireDetail } from './select.ts'
import { wireSignIn } from './sign-in.ts'
import { client, page } from './state.ts'

async function boot(): Promise<void> {
  rnLoading(true)
  try {
    await bootBody()
  } finally {
    rnLoading(false)
  }
}

async function bootBody(): Promise<void> {
  const { data: { session } } = await client.auth.getSession()
  if (!session) return guard.showLogin()
  const { data } = await rnProfile(client, session)
  const me: Partial<Profile> = data ?? { id: session.user.id, role: '?' }
  page.ME = me
  page.CANEDIT = rnIsAdmin(me.role)
  const territory = rnParam('t') || me.territory_id
  rnNav('stock.html', me.role, rnParam('t'), me.territory_id)
  $<HTMLAnchorElement>('stockLink').href = territory ? `stock.html?t=${encodeURIComponent(territory)}`
    : rnLevel(me.role) === 'distributor' ? 'app.html?v=orginv' : 'stock.html'
  $('adminTools').classList.toggle('hide', !page.CANEDIT)
  draw($('who'), html`<b>${session.user.email}</b>${rnRoleLabel(me.role)}${!page.CANEDIT && ' · read-only'}`)
  guard.hideLogin()
  await loadAll()
}

wireDialogs()
wireList(id => void selectProduct(id))
wireDetail()
wireBom()
wireNewList()
wireNewProduct()
$('exportBtn').addEventListener('click', () => void exportMaster())
addEventListener('rn-data-online', () => { if (page.ME) void whenBack() })
const guard = wireSignIn(() => void boot())
void boot()
