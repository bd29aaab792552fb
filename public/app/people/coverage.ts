// The territories that a manager oversees, ticked in the dialog of their login.
import { saveRows, whyNot } from '../../data/index.ts'
import { client, refusal, tell, withDialogOff } from '../../page/index.ts'
import { rnRoleLabel, rnToday } from '../../session/index.ts'
import { $, draw, html } from '../../theme/index.ts'
import type { HomeCard } from '../card.ts'
import { refreshPeople } from '../load.ts'
import { page, whenChanged, type Person, type Territory } from '../state.ts'
import { COVERS_TERRITORIES, coveredBy, nameOf } from './places.ts'

const couldNotRead = 'Could not read which territories this person covers.'

/** The boxes to tick, one for each territory. */
const ticks = () => [...$('u_coverbox').querySelectorAll('input')]
/** Whether a tick was changed and not saved yet. */
const isChanged = (tick: HTMLInputElement) => tick.checked !== tick.defaultChecked

/** Draws a box to tick for each territory. Ticks that were changed and not saved yet stay as they are. */
export function drawCoverage(person: Person): void {
  const box = $('u_coverbox')
  // The ticks that were changed and not saved yet, by the territory's id.
  const changed = new Map(
    ticks()
      .filter(isChanged)
      .map(tick => [tick.value, tick.checked]),
  )
  box.hidden = !COVERS_TERRITORIES.includes(person.role)
  if (box.hidden) return box.replaceChildren()
  const coveredIds = coveredBy(person, page.ASSIGNS, rnToday())
  const isUnread = page.FAILED.has('coverage')
  // Each tick has an id for its new row. So Save, pressed again after a lost answer, adds no row twice.
  const tick = ({ id, name }: Territory) => html`<label class="tick">
    <input type="checkbox" value="${id}" data-row="${crypto.randomUUID()}"${coveredIds.includes(id) && html` checked`}${isUnread && html` disabled`}>
    <span>Territory ${name}</span>
  </label>`
  const why = `${rnRoleLabel(person.role)} is not tied to one territory, so its territories are set here.`
  draw(
    box,
    html`<h3>Territories covered</h3>
    <p class="sub">${why} Tick what this person oversees.</p>
    <div class="ticks">${page.TERRS.map(tick)}</div>
    <div class="row">
      <button type="button" id="u_covsave" class="btn"${isUnread && html` disabled`}>Save territories</button>
      <span id="u_covmsg" class="msg" role="status">${isUnread && couldNotRead}</span>
    </div>`,
  )
  for (const one of ticks()) one.checked = changed.get(one.value) ?? one.checked
}

/** Saves which territories a manager oversees, as they are ticked. The row of an unticked territory is deleted, not given an end date. */
async function writeTicks(person: Person): Promise<string | null> {
  const { id: person_id, role } = person
  // `now`: null where the row is to be deleted. `known`: null where there was no row when the ticks were drawn.
  const rows = ticks().map(({ value, checked, defaultChecked, dataset }) => ({
    key: { person_id, role, scope_kind: 'territory', scope_id: value },
    now: checked ? {} : null,
    known: defaultChecked ? {} : null,
    rest: {
      id: dataset.row,
      person_name: nameOf(person),
      distributor_id: person.distributor_id ?? page.ME!.distributor_id!,
    },
  }))
  // A newly ticked territory may still have an old row of the manager, with an end date. It would pass for the new row, so it is deleted first.
  const ended = rows.filter(({ now, known }) => now && !known).map(({ key }) => ({ key, now: null, known: {} }))
  const why = refusal(await saveRows(client, 'role_assignments', [...ended, ...rows]), 0)
  return why && whyNot('Could not save', why)
}

async function save(person: Person): Promise<void> {
  const changedTicks = ticks().filter(isChanged)
  const toAdd = changedTicks.filter(box => box.checked)
  const toRemove = changedTicks.filter(box => !box.checked)
  tell('u_covmsg', 'Saving…', 'busy')
  await withDialogOff('mUser', async () => {
    const problem = await writeTicks(person)
    await refreshPeople()
    drawCoverage(person)
    // The territories were read again: a tick that still differs from them was not saved. If none does, only the answer was lost.
    if (problem !== null && (page.FAILED.has('coverage') || ticks().some(isChanged))) return tell('u_covmsg', problem)
    const changes = [toAdd.length && `+${toAdd.length}`, toRemove.length && `−${toRemove.length}`].filter(Boolean)
    tell('u_covmsg', changes.length ? `${changes.join(' ')} saved.` : 'No change.', 'ok')
  })
}

/** The territories that a manager oversees, in the dialog of their login. */
export const coverage: HomeCard = {
  wire() {
    whenChanged(['distributor'], () => {
      // Ticks are disabled if the manager's territories could not be read. These may have been read now, so the ticks are drawn again.
      if (page.LOGIN && $('u_coverbox').querySelector(':disabled')) drawCoverage(page.LOGIN)
    })
    $('u_coverbox').addEventListener('click', event => {
      if ((event.target as Element).id === 'u_covsave' && page.LOGIN) void save(page.LOGIN)
    })
  },
}
