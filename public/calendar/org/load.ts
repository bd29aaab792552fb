// Loads the calendar of all territories: their notices and time off, but no stores and no calls.
import { isLive, rnFetchAll } from '../../data/index.ts'
import { client, early, newest, readCoverage } from '../../page/index.ts'
import { rnManagerGroups, type Territory } from '../../session/index.ts'
import { $, draw, html } from '../../theme/index.ts'
import { loadTimeOff } from '../off/requests.ts'
import { page, render } from '../state.ts'
import { canNotice } from './days.ts'
import { loadEvents } from './notices.ts'

const readOrg = early(() =>
  Promise.all([
    rnFetchAll(() => client.from('profiles').select('id, name, email, role, territory_id')),
    readCoverage(),
    loadTimeOff(),
    loadEvents(),
  ]),
)

/** Reads the distributor's people, and works out which territories each sales manager oversees. */
const loadPeople = newest(
  () => readOrg(),
  async ([people, assignments]) => {
    const unread = people.error ?? assignments.error
    if (unread) page.MISSING.set('who looks after which territory', unread.message)
    else {
      page.MISSING.delete('who looks after which territory')
      page.ORG_PEOPLE = new Map(people.data.map(person => [person.id, person]))
      page.ORG_GROUPS = rnManagerGroups(people.data, assignments.data, page.ORG_TERRS)
      const ownProfile = people.data.filter(({ id }) => id === page.ME!.id)
      page.ORG_OWN = rnManagerGroups(ownProfile, assignments.data, page.ORG_TERRS)[0]?.ids ?? []
    }
    await render()
    return isLive(people) && isLive(assignments) && !page.MISSING.size
  },
)

/** Sends the requests for the calendar of all territories, and hides the parts of the page that only a territory's calendar has. */
export function beginOrg(): void {
  readOrg.begin()
  draw($('crumb'), html`<a href="app.html">Home</a> › Calendar`)
  $('title').textContent = 'Calendar — every territory'
  document.body.classList.add('org')
  $('noticeBtn').hidden = !canNotice()
}

export async function loadOrg(territories: Territory[]): Promise<void> {
  page.ORG_TERRS = territories
  await loadPeople()
  // The button for a new notice was disabled until now, because the page didn't know yet for which territories this person can write notices.
  $<HTMLButtonElement>('noticeBtn').disabled = false
}
