// The People card of an account's record, with the store's advisors, technicians and parts people.
import { usDayAt } from '../../session/index.ts'
import { $, draw, html, type Markup } from '../../theme/index.ts'
import type { RecordCard } from '../record/cards.ts'
import { confirmRemove } from '../remove.ts'
import { renderCountHints, setRoster, syncCounts } from '../settings/counts.ts'
import { changed, isPartUnread, page, whenChanged } from '../state.ts'
import { askRetire, forgetAlias, retirePerson } from './retire.ts'
import {
  COLUMNS,
  countWithoutAddress,
  EMP_ADDR,
  EMP_COLS,
  firstText,
  groupCountWords,
  isMissing,
  KINDS,
  listedAgain,
  missingWords,
  newNumberWords,
  newPerson,
  personOf,
  singular,
  typedOverWords,
  type Column,
  type Person,
  type SavedPerson,
} from './roster.ts'
import { EMP, liveEmployees, saveEmployees, savedRow, setPeople } from './rows.ts'

/** The groups of people whose address columns are shown. */
const EMP_ADDR_OPEN = new Set<string>()

const inputTypes: Partial<Record<Column, string>> = { email: 'email', phone: 'tel', dob: 'date' }

function columnCell(person: Person, column: Column): Markup {
  const label = EMP_COLS[column]
  const hint = { name: 'Name', email: 'email', phone: 'phone' }[column as string]
  return html`<td class="${column}" data-label="${label}"><input type="${inputTypes[column] ?? 'text'}" data-column="${column}"
    value="${person[column]}" aria-label="${label}" autocomplete="off" ${hint && html`placeholder="${hint}"`} ${isMissing(person, column) && html`class="wanted"`}></td>`
}

/** The buttons at the end of a person's line. */
function actsOf({ id, retired_at }: Person): Markup {
  const retire = html`<button type="button" class="btn sm" data-act="retire"
    title="Off the incentive grid; payouts keep their name; can be brought back">Retire</button>`
  const back = html`<span class="pill">retired</span> <button type="button" class="btn sm" data-act="back">Bring back</button>`
  return html`${retired_at ? back : !!savedRow(id) && retire}
    <button type="button" class="btn quiet" data-act="remove" title="Remove" aria-label="Remove">×</button>`
}

/** The names that commission reports use for a person. Each can be forgotten. */
const aliasRow = ({ id, dms_aliases }: Person, columns: number): Markup => html`<tr class="aliases" data-id="${id}">
  <td colspan="${columns + 2}">on DMS reports as ${dms_aliases.map(
    (name, i) => html`<span class="pill">${name}</span>
    <button type="button" class="btn quiet sm" data-act="forget" data-place="${i}" aria-label="Forget ${name}" title="Forget this name — the next report asks again">×</button>`,
  )}</td></tr>`

const personRows = (person: Person, columns: Column[]): Markup => html`
  <tr data-id="${person.id}" ${
    person.retired_at &&
    html`class="retired"
    title="Retired ${usDayAt(person.retired_at)} -- off the incentive grid, payout history kept"`
  }>
    ${columns.map(column => columnCell(person, column))}
    <td class="kind" data-label="Group"><select data-act="move" aria-label="Group">${KINDS.map(
      ({ kind, one }) => html`<option value="${kind}"${kind === person.kind && html` selected`}>${one}</option>`,
    )}</select></td>
    <td class="acts">${actsOf(person)}</td>
  </tr>
  ${person.dms_aliases.length > 0 && aliasRow(person, columns.length)}`

function groupSection({ kind, label, one }: (typeof KINDS)[number]): Markup {
  const people = EMP.filter(person => person.kind === kind)
  const isOpen = EMP_ADDR_OPEN.has(kind)
  const columns = COLUMNS.filter(column => isOpen || !EMP_ADDR.includes(column))
  // How many people lack a part of their address. It is only said while the address columns are hidden.
  const missing = isOpen ? 0 : countWithoutAddress(people)
  return html`<section data-kind="${kind}">
    <div class="row"><h3>${label} (${people.length})</h3>${
      people.length > 0 &&
      html`
      <button type="button" class="btn quiet sm" data-act="address" aria-expanded="${String(isOpen)}">Address ${isOpen ? '▾' : '▸'}${
        missing > 0 && html` <span class="gold">${missing} missing</span>`
      }</button>`
    }</div>
    ${
      people.length
        ? html`<div class="scroll"><table data-nosort>
      <thead><tr>${columns.map(column => html`<th>${EMP_COLS[column]}</th>`)}<th>Group</th><td></td></tr></thead>
      <tbody>${people.map(person => personRows(person, columns))}</tbody></table></div>`
        : html`<p class="muted">${isPartUnread('people', EMP) ? 'Not read.' : 'Nobody yet.'}</p>`
    }
    <button type="button" class="btn sm" data-act="add">+ Add ${one.toLowerCase()}</button>
  </section>`
}

/** An element in the line of the person with this id. `mark`: its CSS selector. */
const controlIn = (id: string | undefined, mark: string) =>
  $('empGroups').querySelector<HTMLElement>(`[data-id="${id}"] ${mark}`)

export function renderEmployees(): void {
  const { activeElement: focused } = document
  const id = focused?.closest<HTMLElement>('#empGroups [data-id]')?.dataset.id
  $('empCount').textContent = isPartUnread('people', EMP) ? 'not read' : groupCountWords(EMP)
  sayMissing()
  // While somebody types in a box, only the buttons are redrawn.
  if (id && focused?.matches('input')) for (const person of EMP) draw(controlIn(person.id, '.acts')!, actsOf(person))
  else draw($('empGroups'), html`${KINDS.map(groupSection)}`)
  if (id && focused?.matches('select')) controlIn(id, 'select')?.focus({ preventScroll: true })
  syncCounts()
  renderCountHints()
}

/** Says how many people lack something that a payout needs. */
function sayMissing(): void {
  draw(
    $('empSub'),
    html`Advisors and technicians come off the card’s spiff tab. Parts people you add yourself.
    Change the group to move somebody between them. <span class="gold">${missingWords(EMP)}</span>`,
  )
}

function addPerson(kind: string): void {
  const person = newPerson(kind)
  setPeople([...EMP, person])
  renderEmployees()
  controlIn(person.id, 'input')!.focus()
}

function removePerson(person: Person): void {
  const { id, kind } = person
  const drop = () => {
    setPeople(EMP.filter(person => person.id !== id))
    renderEmployees()
  }
  const who = firstText(person)
  if (who) confirmRemove(who, singular(kind), drop)
  else drop()
}

/** Whether the Incentives card has counts for this person, in the week that it shows. */
const hasIncentiveCounts = (id: string) => page.SPIFF?.forAccount() === page.CURRENT?.id && !!page.SPIFF?.held(id)

async function onAct(button: HTMLButtonElement): Promise<void> {
  const person = EMP.find(({ id }) => id === button.closest<HTMLElement>('[data-id]')?.dataset.id)
  const { kind = '' } = button.closest<HTMLElement>('[data-kind]')!.dataset
  switch (button.dataset.act) {
    case 'add':
      return addPerson(kind)
    case 'remove':
      return removePerson(person!)
    case 'retire':
      return askRetire(person!, hasIncentiveCounts(person!.id))
    case 'address':
      if (!EMP_ADDR_OPEN.delete(kind)) EMP_ADDR_OPEN.add(kind)
      return renderEmployees()
    default:
  }
  // Bringing back a retired person is saved at once, and so is forgetting a name that commission reports use. The button is off meanwhile.
  button.disabled = true
  if (button.dataset.act === 'back') await retirePerson(person!.id, false)
  else await forgetAlias(person!.id, Number(button.dataset.place))
  button.disabled = false
}

/** Takes over what somebody has typed or chosen in a person's line. */
function takeTyped({ target }: Event): void {
  const { value, dataset, classList } = target as HTMLInputElement
  const person = EMP.find(({ id }) => id === (target as Element).closest<HTMLElement>('[data-id]')?.dataset.id)
  if (!person) return
  // Imports of workbooks don't change people whose source is `manual`.
  person.source = 'manual'
  if (dataset.act === 'move') {
    person.kind = value
    return renderEmployees()
  }
  const column = dataset.column as Column
  person[column] = value
  classList.toggle('wanted', isMissing(person, column))
  sayMissing()
  syncCounts()
  renderCountHints()
}

export const peopleCard: RecordCard<SavedPerson[], Person[]> = {
  at: 'empGroups',
  seed({ id, territory_id }) {
    const query = new URLSearchParams(territory_id ? { t: territory_id, a: id } : {})
    $<HTMLAnchorElement>('fillPeople').href = `roster-import.html?${query}`
    setPeople((page.EMPLOYEES.get(id) ?? []).map(personOf))
    renderEmployees()
  },
  state: liveEmployees,
  typed: () => EMP,
  retype(people) {
    const onFile = new Map(EMP.map(({ id, retired_at, dms_aliases }) => [id, { retired_at, dms_aliases }]))
    // Retiring people and forgetting their names is saved at once, so that is never unsaved.
    setPeople(people.map(person => ({ ...person, ...onFile.get(person.id) })))
    renderEmployees()
  },
  waits: () => listedAgain(EMP, page.EMPLOYEES.get(page.CURRENT?.id ?? '') ?? []).length > 0,
  async save({ id }, now, was) {
    const nameless = now.find(({ name }) => !name)
    if (nameless) {
      const why = `${firstText(nameless)} needs a name. Type it, or remove the line.`
      return { failed: `The people list failed: ${why}`, after: 'Saved', known: was }
    }
    const stored = page.EMPLOYEES.get(id) ?? []
    const notes = [...typedOverWords(stored, now), ...newNumberWords(stored, now)]
    const why = await saveEmployees(id, now, was)
    if (why !== null) return { failed: `The people list failed: ${why}`, after: 'Saved' }
    // An error while other cards are redrawn doesn't make the save fail.
    await changed('people').catch(() => {})
    const gone = was.filter(({ id }) => !now.some(person => person.id === id))
    const names = gone.flatMap(({ id }) => savedRow(id)?.name ?? []).join(', ')
    if (names) notes.unshift(`Retired instead of removed, because they have payouts: ${names}.`)
    return { note: notes.join(' ') }
  },
}

export function wirePeople(): void {
  setRoster(() => EMP)
  whenChanged(['people'], renderEmployees)
  $('empGroups').addEventListener('input', takeTyped)
  $('empGroups').addEventListener('click', event => {
    const button = (event.target as Element).closest('button')
    if (button) void onAct(button)
  })
}
