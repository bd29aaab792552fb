// The card "What will change": everybody who was paid, by store, and what the import does with them.
import { tell } from '../../page/index.ts'
import { usDate } from '../../session/index.ts'
import { $, counted, draw, html, type Markup } from '../../theme/index.ts'
import { accountOf } from '../dealers/match.ts'
import { page, whenChanged } from '../state.ts'
import { BLANKS, isWritten, type Act, type Blank, type PlanEntry, type StaffKind } from './plan.ts'

const kindWords: Record<StaffKind, string> = { advisor: 'Advisor', technician: 'Technician', parts: 'Parts' }

const lastFour = (account: string | null | undefined) => `••••${(account ?? '').slice(-4)}`

/** The words for what the import does with a person, and why. */
const actWords: Record<Act, (entry: PlanEntry) => Markup | string> = {
  add: () => html`<span class="good">add</span>`,
  fill: ({ fills }) =>
    html`<span class="good">fill in</span> ${Object.keys(fills)
      .map(field => BLANKS[field as Blank])
      .join(', ')}`,
  none: () => 'already on the account, nothing blank to fill',
  retired: () => 'retired — left alone',
  differs: ({ personOnFile }) =>
    html`<span class="gold">a different payout account is on file (${personOnFile!.account_number!.slice(-4)}) — left alone</span>`,
  other: () => html`<span class="gold">also paid under another payout account — left alone</span>`,
  unclear: () => html`<span class="gold">several people here have this name or payout account — left alone</span>`,
}

const kindBox = ({ key, kind, person }: PlanEntry) =>
  html`<select data-kind="${key}" aria-label="${person.data.name} goes in as" autocomplete="off">${Object.entries(
    kindWords,
  ).map(
    ([value, label]) => html`<option value="${value}"${value === kind && html` selected`}>${label}</option>`,
  )}</select>`

function entryRow(entry: PlanEntry): Markup {
  // `act`: what the import does with the person. `on`: whether that is ticked.
  const { key, act, on, personOnFile, person } = entry
  const { name, account_number, email, phone, dob, address, city, state, postal_code } = person.data
  const none = html`<span class="muted">none</span>`
  return html`<tr class="${isWritten(entry) && !on && 'off'}">
    <td>${isWritten(entry) && html`<input type="checkbox" data-on="${key}" aria-label="${name}" autocomplete="off"${on && html` checked`}>`}</td>
    <td>${name}</td>
    <td class="${!isWritten(entry) && 'muted'}">${actWords[act](entry)}</td>
    <td>${act === 'add' ? kindBox(entry) : html`<span class="muted">${personOnFile && kindWords[personOnFile.kind as StaffKind]}</span>`}</td>
    <td>${account_number ? lastFour(account_number) : none}</td>
    <td>${email}</td>
    <td>${phone}</td>
    <td>${usDate(dob)}</td>
    <td>${[address, city, state, postal_code].filter(Boolean).join(', ')}</td>
  </tr>`
}

const headings = ['', 'Name', 'What happens', 'As', 'Payout', 'Email', 'Phone', 'Born', 'Address']

function accountRows(name: string, entries: PlanEntry[]): Markup {
  const count = (act: Act) => entries.filter(entry => entry.act === act).length
  const rest = entries.length - count('add') - count('fill')
  const byName = [...entries].sort((a, b) => a.person.data.name.localeCompare(b.person.data.name))
  const counts = html`${count('add')} to add${count('fill') > 0 && `, ${count('fill')} to fill in`}${
    rest > 0 && `, ${rest} already complete or left alone`
  }`
  return html`<tbody>
    <tr><th scope="rowgroup" colspan="${headings.length}"><b>${name}</b> · ${counts}</th></tr>
    ${byName.map(entryRow)}
  </tbody>`
}

/** The ticked entries with this act, such as `add`. */
export const ticked = (act: Act): PlanEntry[] => page.PLAN.filter(entry => entry.on && entry.act === act)

/** How many people wait until the rep chooses a store for their dealership. */
function countUnplaced(): number {
  const open = page.DEALERS.filter(dealer => !accountOf(dealer, page.MAP, page.ACCTS))
  return open.reduce((sum, { paidPeopleCount }) => sum + paidPeopleCount, 0)
}

function sayCounts(): void {
  const [add, fill, wait] = [ticked('add').length, ticked('fill').length, countUnplaced()]
  $('count').textContent = `${add} to add · ${fill} to fill in`
  const isAre = wait === 1 ? 'person is' : 'people are'
  draw(
    $('planNote'),
    html`${wait > 0 && html`<span class="gold">${wait} ${isAre} waiting for a dealership to be chosen above.</span> `}${
      add + fill > 0
        ? `Apply adds ${counted(add, 'person', 'people')} and fills blanks on ${fill}. Nothing already typed is changed.`
        : 'Nothing to change.'
    }`,
  )
  $<HTMLButtonElement>('apply').disabled = add + fill === 0
}

function drawPlan(): void {
  const groups = page.ACCTS.map(({ id, name }) => ({
    name,
    entries: page.PLAN.filter(entry => entry.account === id),
  })).filter(({ entries }) => entries.length)
  draw(
    $('planBody'),
    groups.length
      ? html`<div class="scroll"><table data-nosort>
          <thead><tr>${headings.map(heading => (heading ? html`<th>${heading}</th>` : html`<td></td>`))}</tr></thead>
          ${groups.map(({ name, entries }) => accountRows(name, entries))}
        </table></div>`
      : html`<p class="empty">Nobody to place${page.DEALERS.length > 0 && ' yet: choose an account for each dealership above'}.</p>`,
  )
  tell('applyMsg', '')
  sayCounts()
  $('changes').hidden = false
}

/** Notes that an entry was ticked or unticked, or what a new person is added as. */
function onChoice({ target }: Event): void {
  const box = target as HTMLInputElement
  // One of the two is set, to the entry's key: `on` for a tick, `kind` for what the person is added as.
  const { on, kind } = box.dataset
  const entry = page.PLAN.find(({ key }) => key === (on ?? kind))
  if (!entry) return
  if (kind) entry.kind = box.value as StaffKind
  else entry.on = box.checked
  const { key } = entry
  page.KEEP.set(key, { ...page.KEEP.get(key), ...(kind ? { kind: entry.kind } : { on: entry.on }) })
  box.closest('tr')!.classList.toggle('off', !entry.on)
  sayCounts()
}

export function wirePlan(): void {
  whenChanged(['plan'], drawPlan)
  $('planBody').addEventListener('change', onChoice)
}
