// Who runs a territory, chosen in its dialog.
import { saveRows, whyNot } from '../../data/index.ts'
import { client, deleteRefusal, refusal } from '../../page/index.ts'
import { $, draw, html, type Markup } from '../../theme/index.ts'
import type { HomeCard } from '../card.ts'
import { noteLeft } from '../people/expenses-left.ts'
import { runsTerritories } from '../people/logins.ts'
import { nameOf, toldApart } from '../people/places.ts'
import { mayChangeLogin, mayMovePerson } from '../people/reach.ts'
import { page, whenChanged, type Person } from '../state.ts'
import { showPanel } from './rep-logins.ts'

/** The boxes to tick, one for each person who could run the territory. A box's value is the person's id. */
const boxes = () => [...$('editReps').querySelectorAll('input')]

const muted = (words: string) => html` <span class="muted">· ${words}</span>`

/** The buttons for another person's login. */
const loginButtons = (person: Person): Markup => html`
  <button type="button" class="btn sm" data-reset="${person.id}" title="Issue a new temporary password">Reset</button>
  <button type="button" class="btn sm danger" data-delete="${person.id}"
    title="Delete this login" aria-label="Delete the login of ${nameOf(person)}">×</button>`

function repLine(person: Person, territory: string): Markup {
  const isHere = person.territory_id === territory
  // The other territory that this person is on now, if any.
  const elsewhere = !isHere && page.TERRS.find(({ id }) => id === person.territory_id)
  const words = html`<b>${nameOf(person)}</b>${person.name && muted(person.email)}${
    elsewhere && html` <span class="gold">· currently on ${elsewhere.name}</span>`
  }`
  return html`<div class="person">
    <label class="tick">
      <input type="checkbox" value="${person.id}"${isHere && html` checked`}${!mayMovePerson(person, territory) && html` disabled`}>
      <span>${words}${person.role !== 'fieldhand' && muted(person.role)}</span>
    </label>
    <span class="side">${person.id === page.ME?.id ? html`<span class="muted">you</span>` : mayChangeLogin(person) && loginButtons(person)}</span>
  </div>`
}

/** Draws everybody who could run the territory. Ticks that were changed and not saved yet stay as they are. */
function drawReps(): void {
  if (!page.EDITING) return
  const { id } = page.EDITING
  // The ticks that were changed and not saved yet, by the person's id.
  const changed = new Map(
    boxes()
      .filter(box => box.checked !== box.defaultChecked)
      .map(box => [box.value, box.checked]),
  )
  const people = page.PROFS.filter(runsTerritories)
  const none = html`<p class="muted">Nobody yet — create a login below.</p>`
  draw($('editReps'), html`${people.map(person => repLine(person, id))}${!people.length && none}`)
  for (const box of boxes()) box.checked = changed.get(box.value) ?? box.checked
  sayWhoIsOn()
}

/** Draws the list of reps anew when the dialog of a territory opens. */
export function showReps(): void {
  $('editReps').replaceChildren()
  drawReps()
  showPanel('nuShow')
}

/** Names the people who are ticked as the territory's reps, even if that isn't saved yet. */
function sayWhoIsOn(): void {
  const tickedIds = new Set(
    boxes()
      .filter(box => box.checked)
      .map(box => box.value),
  )
  const reps = toldApart(page.PROFS.filter(({ id }) => tickedIds.has(id))).map(
    ({ person, email }, i) => html`${i > 0 && ', '}<b>${nameOf(person)}</b>${email && ` (${email})`}`,
  )
  draw(
    $('editOn'),
    reps.length ? html`On this territory: ${reps}` : html`<span class="gold">Nobody is on this territory</span>`,
  )
}

/** The ids of people whose move to or off a territory has failed or got no answer, until the people are read again. */
const unanswered = new Set<string>()

/**
 * Puts a person on a territory. If `page` has them there already, an earlier save took them off and got no answer: in the database, they may be on no
 * territory.
 */
const putOnTerritory = (person: Person, territory_id: string) =>
  saveRows(
    client,
    'profiles',
    [
      {
        key: { id: person.id },
        now: { territory_id },
        known: { territory_id: person.territory_id === territory_id ? null : person.territory_id },
      },
    ],
    (_, stands) =>
      `${nameOf(person)} is on ${page.TERRS.find(({ id }) => id === stands)?.name ?? (stands ? 'another territory' : 'none')} now`,
  )

/** Saves the ticks that were changed: puts people on the territory or takes them off, one after the other. Answers what went wrong, or null. */
export async function saveReps(territory: string): Promise<string | null> {
  if (!page.FAILED.has('profiles')) unanswered.clear()
  const tickedById = new Map(boxes().map(box => [box.value, box.checked]))
  // The table of people with a login.
  const rows = () => client.from('profiles')
  for (const person of page.PROFS) {
    const { id, territory_id } = person
    const isHere = territory_id === territory
    const isTicked = tickedById.get(id) ?? isHere
    if (isTicked === isHere && !unanswered.has(id)) continue
    // The territory that the person is to be on; null for none.
    const wanted = isTicked ? territory : null
    unanswered.add(id)
    // Only people who are still on this territory are taken off. Somebody may have moved them to another one meanwhile.
    const problem = isTicked
      ? refusal(await putOnTerritory(person, territory), 0)
      : await deleteRefusal(
          // oxlint-disable-next-line fieldhand/one-way -- takes a rep off this territory, and off no other
          await rows().update({ territory_id: null }).eq('id', id).eq('territory_id', territory).select('id'),
          1,
          () => rows().select('id').eq('id', id).eq('territory_id', territory),
        )
    if (problem !== null) return whyNot('Rep assignment failed', problem)
    unanswered.delete(id)
    if (territory_id !== wanted) noteLeft(person)
    person.territory_id = wanted
    if (id === page.ME?.id) page.ME.territory_id = wanted
  }
  return null
}

/** The list, in the dialog of a territory, in which its reps are ticked. */
export const reps: HomeCard = {
  wire() {
    // After people were read again, the list is redrawn: a tick counts as changed only if it differs from what is on file now.
    whenChanged(['distributor', 'roles'], drawReps)
    $('editReps').addEventListener('change', sayWhoIsOn)
  },
}
