// Opens the page for the person who has signed in, with the territories that they can choose.
import { rnFetchAll } from '../data/index.ts'
import { acceptFiles, boxOf, client, noAccess, readTerritories, startLater } from '../page/index.ts'
import {
  RN_WEEK_END_ERROR,
  rnIsAdmin,
  rnIsoOf,
  rnLoadWeekEnd,
  rnMidday,
  rnNav,
  rnParam,
  rnToday,
  type Profile,
} from '../session/index.ts'
import { $, draw, html } from '../theme/index.ts'
import { showFolder } from './folder.ts'
import { run } from './run.ts'
import { page } from './state.ts'

/** The roles of people who keep no cards (the stores' Excel workbooks): those of stores and of the warehouse. */
const withoutCards = ['manager', 'advisor', 'parts', 'warehouse_manager', 'driver']

export async function comeIn({ role, territory_id, distributor_id }: Partial<Profile>): Promise<void> {
  if (withoutCards.includes(role ?? '')) {
    const words = html`<p>Excel cards are a territory's, for the rep who keeps them.</p>`
    return noAccess(html`${words}<p><a class="btn" href="app.html">Home</a></p>`, 'Not this login')
  }
  // The database lets people read all territories, but only their own stores: these tell which territories are theirs.
  const [territories, stores] = await Promise.all([
    readTerritories(),
    rnIsAdmin(role) ? null : rnFetchAll(() => client.from('accounts').select('id, territory_id')),
    rnLoadWeekEnd(client, distributor_id),
  ])
  const error = territories.error ?? stores?.error
  if (error) return startLater('your territories', error.message)
  // Where somebody has mistyped a year on a card, the day on which the week ends helps to tell the right one.
  if (RN_WEEK_END_ERROR) return startLater('on which day the week ends', RN_WEEK_END_ERROR)
  /** The ids of the person's own territories; null for admins, who may choose any. */
  const own = stores && new Set(stores.data.map(store => store.territory_id))
  page.TERRS = (territories.data ?? []).filter(({ id }) => !own || own.has(id))

  const wantedTerritory = rnParam('t') || territory_id
  const chosen = page.TERRS.find(({ id }) => id === wantedTerritory) ?? page.TERRS[0]
  draw(
    $('terr'),
    html`${page.TERRS.map(
      ({ id, name }) => html`<option value="${id}"${id === chosen?.id && html` selected`}>Territory ${name}</option>`,
    )}`,
  )
  $('terrBox').hidden = page.TERRS.length < 2
  leadBack()
  boxOf('from').value ||= firstDay(rnToday())
  $<HTMLFieldSetElement>('choices').disabled = false
  await showFolder()
}

/** The first day of the month before last. */
function firstDay(today: string): string {
  const day = rnMidday(`${today.slice(0, 7)}-01`)
  day.setMonth(day.getMonth() - 2)
  return rnIsoOf(day)
}

/** Makes the tabs, and the link "Visits" above the page, open the chosen territory. */
function leadBack(): void {
  const territory = boxOf('terr').value
  rnNav('visit.html', page.ME?.role, territory, page.ME?.territory_id)
  $<HTMLAnchorElement>('crumbVisits').href = `visit.html${territory && `?t=${encodeURIComponent(territory)}`}`
}

export function wireChoices(): void {
  $('terr').addEventListener('change', leadBack)
  acceptFiles($('drop'), boxOf('files'), files =>
    run(files.map(file => ({ name: file.name, read: async () => new Uint8Array(await file.arrayBuffer()) }))),
  )
}
