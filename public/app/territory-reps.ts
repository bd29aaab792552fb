// Who runs a territory, chosen in its dialog, and the logins of its reps.
import { $, draw, html } from '../theme/index.ts'
import { ask } from './ask.ts'
import { boxOf, tell, typedIn, working } from './controls.ts'
import { loadTerritories } from './load.ts'
import { callAdmin, doReset, passwordProblem, runsTerritories, suggestPw } from './logins.ts'
import { nameOf, toldApart } from './people.ts'
import { client, page, type Person } from './state.ts'
import { EDITING } from './territory-dialog.ts'
import { refusal, removal } from '../page/written.ts'

const boxes = () => [...$('editReps').querySelectorAll('input')]

/** Draws everybody who could run the territory. Ticks that were changed and not saved yet stay as they are. */
export function editTerritoryReps(): void {
  if (!EDITING) return
  const { id } = EDITING
  const changed = new Map(boxes().filter(box => box.checked !== box.defaultChecked).map(box => [box.value, box.checked]))
  draw($('editReps'), html`${page.PROFS.filter(runsTerritories).map(person => {
    const elsewhere = person.territory_id !== id && page.TERRS.find(territory => territory.id === person.territory_id)
    return html`<div class="person">
      <label class="tick">
        <input type="checkbox" value="${person.id}"${person.territory_id === id && html` checked`}>
        <span><b>${nameOf(person)}</b>${person.name && html` <span class="muted">· ${person.email}</span>`}${
          elsewhere && html` <span class="gold">· currently on ${elsewhere.name}</span>`}${
          person.role !== 'fieldhand' && html` <span class="muted">· ${person.role}</span>`}</span>
      </label>
      <span class="side">${person.id === page.ME?.id ? html`<span class="muted">you</span>` : html`
        <button type="button" class="btn sm" data-reset="${person.id}" title="Issue a new temporary password">Reset</button>
        <button type="button" class="btn sm danger" data-delete="${person.id}" title="Delete this login" aria-label="Delete the login of ${nameOf(person)}">×</button>`}</span>
    </div>`
  })}${!page.PROFS.some(runsTerritories) && html`<p class="muted">Nobody yet — create a login below.</p>`}`)
  for (const box of boxes()) box.checked = changed.get(box.value) ?? box.checked
  syncRepsNow()
}

/** Follows the ticks, not what is stored. */
function syncRepsNow(): void {
  const ticked = new Set(boxes().filter(box => box.checked).map(box => box.value))
  const reps = toldApart(page.PROFS.filter(({ id }) => ticked.has(id)))
  draw($('editOn'), reps.length
    ? html`On this territory: ${reps.map(({ person, email }, i) => html`${i > 0 && ', '}<b>${nameOf(person)}</b>${email && ` (${email})`}`)}`
    : html`<span class="gold">Nobody is on this territory</span>`)
}

/** Writes the ticks that differ from where people are, one person at a time. */
export async function saveReps(territory: string): Promise<string | null> {
  const ticks = new Map(boxes().map(box => [box.value, box.checked]))
  for (const person of page.PROFS) {
    const here = person.territory_id === territory
    if ((ticks.get(person.id) ?? here) === here) continue
    const write = client.from('profiles').update({ territory_id: here ? null : territory }).eq('id', person.id)
    // Whoever was moved to another territory meanwhile keeps it.
    const problem = here
      ? await removal(await write.eq('territory_id', territory).select('id'), 1,
        () => client.from('profiles').select('id').eq('id', person.id).eq('territory_id', territory))
      : refusal(await write.select('id'))
    if (problem !== null) return `Rep assignment failed: ${problem}`
    person.territory_id = here ? null : territory
    if (person.id === page.ME?.id) page.ME.territory_id = person.territory_id
  }
  return null
}

type Panel = 'nuShow' | 'nuForm' | 'nuResult'

/** Below the reps stands one of three: the way to a new login, its form, or the password to hand over. */
export function showPanel(shown: Panel): void {
  for (const id of ['nuShow', 'nuForm', 'nuResult']) $(id).hidden = id !== shown
}

function showTempPassword(who: string, password: string, note = ''): void {
  $('nuWho').textContent = who
  $('nuPwOut').textContent = password
  $('nuCopy').dataset.copy = password
  $('nuNote').textContent = note
  showPanel('nuResult')
  $('nuResult').scrollIntoView({ block: 'nearest' })
}

async function createLogin(): Promise<void> {
  if (!EDITING) return
  const [name, email, password] = [typedIn('nuName'), typedIn('nuEmail'), typedIn('nuPw')]
  if (!email.includes('@')) return tell('nuMsg', 'A valid email is needed — it is the username.')
  const problem = passwordProblem(password)
  if (problem) return tell('nuMsg', problem)
  tell('nuMsg', 'Creating…', 'busy')
  const { id: territory_id } = EDITING
  const isOn = () => page.PROFS.some(person => person.email.toLowerCase() === email.toLowerCase() && person.territory_id === territory_id)
  const before = isOn()
  const answer = await working('mEdit', () =>
    callAdmin({ action: 'create', role: 'fieldhand', email, name: name || null, territory_id, ...password && { password } }))
  tell('nuMsg', answer.error ?? '')
  if (!answer.error) showTempPassword(name || email, answer.tempPassword!)
  // Also after an error: the login may have been made, and only the answer been lost.
  await loadTerritories()
  editTerritoryReps()
  if (answer.error && !before && isOn()) {
    tell('nuMsg', 'Created, but the answer with its password was lost. Press Reset beside the name to hand one over.', 'ok')
  }
}

async function resetLogin(person: Person): Promise<void> {
  const answer = await ask({
    title: 'Reset password?',
    text: html`<p>A new temporary password will be issued for <b>${nameOf(person)}</b>. Their current one stops working immediately, and nothing is emailed — you hand the new one over.</p>
      <label class="f">New password — keep the suggestion or type your own
        <input id="cfPw" class="mono" value="${suggestPw()}" autocomplete="off" autocapitalize="none" spellcheck="false"></label>
      <p id="cfMsg" class="msg" role="status"></p>`,
    act: 'Reset', doing: 'Resetting…',
    ready() {
      const problem = passwordProblem(typedIn('cfPw'))
      tell('cfMsg', problem ?? '')
      return problem === null
    },
    run: () => doReset(person.id, typedIn('cfPw')),
  })
  if (!answer) return
  if (answer.error) return tell('editMsg', answer.error)
  tell('editMsg', '')
  showTempPassword(nameOf(person), answer.tempPassword!,
    answer.overrode ? 'The login service generated its own password instead of the one you typed. The one shown above is the one that works.' : '')
}

async function deleteLogin(person: Person): Promise<void> {
  const answer = await ask({
    title: 'Delete this login?',
    text: html`<p><b>${nameOf(person)}</b> will no longer be able to sign in. Anything they have already recorded stays. This cannot be undone.</p>`,
    doing: 'Deleting…',
    run: () => callAdmin({ action: 'delete', userId: person.id }),
  })
  if (!answer) return
  tell('editMsg', answer.error ?? '')
  await loadTerritories()
  editTerritoryReps()
  // Gone after all: only the answer was lost.
  if (!page.PROFS.some(({ id }) => id === person.id)) tell('editMsg', '')
}

export function wireReps(): void {
  $('editReps').addEventListener('change', syncRepsNow)
  $('editReps').addEventListener('click', event => {
    const { reset, delete: gone } = (event.target as Element).closest('button')?.dataset ?? {}
    const person = page.PROFS.find(({ id }) => id === (reset ?? gone))
    if (person) void (reset ? resetLogin(person) : deleteLogin(person))
  })
  $('nuShow').addEventListener('click', () => {
    for (const id of ['nuName', 'nuEmail', 'nuPw']) boxOf(id).value = ''
    tell('nuMsg', '')
    showPanel('nuForm')
    $('nuName').focus()
  })
  for (const id of ['nuCancel', 'nuDone']) $(id).addEventListener('click', () => showPanel('nuShow'))
  $('nuCreate').addEventListener('click', () => void createLogin())
}
