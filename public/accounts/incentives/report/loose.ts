// The section "Who are these?": people whom a commission report pays, and who are not found by that name among the account's people. Stores' own
// systems often know a technician by a number alone.
import { saveRows } from '../../../data/index.ts'
import { client, insertRefusal, refusal, tell } from '../../../page/index.ts'
import { money } from '../../../session/index.ts'
import { html, type Markup } from '../../../theme/index.ts'
import { joinPeople } from '../../people/join.ts'
import { correctPerson } from '../../people/rows.ts'
import { accountWith, changed, page, type Employee } from '../../state.ts'
import { noteNewValues } from '../draft.ts'
import { redraw, spiff, type LoosePayee } from '../state.ts'
import { question } from './answer.ts'
import { placeLines } from './place.ts'
import { plainName } from './plan.ts'
import { openSplit, splitEditor } from './split.ts'

const peopleTable = () => client.from('rn_account_employees')
const moneyOrDash = (amount: number) => (amount ? money(amount) : '—')

function payeeRow(payee: LoosePayee, i: number): Markup {
  // `isOnce`: whether the rep's answer, who the payee is, holds for this report only: then the next report asks again.
  const { name, group, spiff: spiffMoney, oem: oemMoney, choice, isOnce } = payee
  const personOptions = spiff.PEOPLE[group].map(person => [person.id, person.name || '(unnamed)'] as const)
  return html`<tr>
      <td>${name}<small>${group}</small></td>
      <td class="n">${moneyOrDash(spiffMoney)}</td>
      <td class="n">${moneyOrDash(oemMoney)}</td>
      <td class="below"><label class="tick" title="Saved on the person, so the next report from this account matches them by itself"><input type="checkbox" data-loose="${i}" autocomplete="off"${!isOnce && html` checked`}> <span>Remember on future reports</span></label>
        ${question({
          id: `spWho_${i}`,
          label: `Who is ${name}?`,
          rowMark: html` data-loose="${i}"`,
          choice,
          options: [
            ['', '— leave it —'],
            ...personOptions,
            ['new', `Add "${name}" as a new person`],
            ['split', 'Split among the others…'],
          ],
        })}</td>
    </tr>
    ${splitEditor(payee)}`
}

export const looseSection = (): Markup | false =>
  spiff.DMS_LOOSE.length > 0 &&
  html`<fieldset class="report">
    <h3>Who are these?</h3>
    <p class="sub">The report pays them and this account does not know them by that name — usually because the DMS carries an employee number instead. Say who each one is, or leave it and enter it by hand.</p>
    <div class="scroll"><table class="stacks" data-nosort>
      <thead><tr><th>On the report</th><th class="n">Spiff</th><th class="n">OEM</th><th class="below">Who is it</th></tr></thead>
      <tbody>${spiff.DMS_LOOSE.map(payeeRow)}</tbody>
    </table></div>
  </fieldset>`

/** The id of each new person, so that sending them again adds nobody twice. */
const newPersonIds = new WeakMap<LoosePayee, string>()

/** Adds a payee to the account's people. Returns the new person, or why that failed. */
async function addPerson(payee: LoosePayee, account_id: string): Promise<Employee | string> {
  const id = newPersonIds.get(payee) ?? crypto.randomUUID()
  newPersonIds.set(payee, id)
  const row = {
    id,
    distributor_id: accountWith(account_id)!.distributor_id,
    account_id,
    name: payee.name,
    kind: payee.group,
    source: 'manual',
    sort: spiff.PEOPLE[payee.group].length,
  }
  const why = insertRefusal(await peopleTable().insert(row).select('id'))
  if (why !== null) return why
  const { data, error } = await peopleTable().select('*').eq('id', id).single()
  if (error) return error.message
  await joinPeople(data)
  return data
}

/**
 * Saves the names by which a commission report calls a person, so that nobody is asked about them at the next report. Names that others have added
 * meanwhile stay. Returns why it failed, or null.
 */
async function rememberNames(person: Employee, names: string[]): Promise<string | null> {
  const { data, error } = await peopleTable().select('name, dms_aliases').eq('id', person.id).maybeSingle()
  if (error) return error.message
  if (!data) return 'the person could not be updated'
  const namesOnFile = data.dms_aliases ?? []
  // Names that need no saving: those that the person has already, and "part", which names nobody.
  const knownNames = new Set([...namesOnFile, data.name, 'part', ''].map(plainName))
  const newNames = [...new Set(names.map(name => name.trim()))].filter(name => !knownNames.has(plainName(name)))
  if (!newNames.length) return null
  // "manual": from now on, importing a workbook leaves this person alone.
  const [now, along] = [{ dms_aliases: [...namesOnFile, ...newNames] }, { source: 'manual' }]
  const row = { key: { id: person.id }, now, known: { dms_aliases: data.dms_aliases }, along }
  const why = refusal(await saveRows(client, 'rn_account_employees', [row]), 0)
  if (why !== null) return why
  if (page.CURRENT?.id !== person.account_id) return null
  correctPerson(person.id, { ...now, ...along })
  await changed('people')
  return null
}

/** Payees who are being added as new people: another press does nothing until that has ended. */
const beingAdded = new WeakSet<LoosePayee>()

/** The person whom the rep has chosen for a payee. For "new", the payee is added to the account's people first; a text says why that failed. */
async function chosenPerson(
  payee: LoosePayee,
  choice: string,
  account: string,
): Promise<Employee | string | undefined> {
  if (choice !== 'new') return spiff.PEOPLE[payee.group].find(({ id }) => id === choice)
  beingAdded.add(payee)
  const added = await addPerson(payee, account)
  beingAdded.delete(payee)
  return added
}

/** Gives a payee's lines to the person who was chosen in the list. */
export async function assignLoose(payee: LoosePayee): Promise<void> {
  // The id of the account that the card shows.
  const { FOR } = spiff
  const { choice, isOnce } = payee
  if (!choice || !FOR || beingAdded.has(payee)) return
  if (choice === 'split') return openSplit(payee)
  const person = await chosenPerson(payee, choice, FOR)
  // Another account may show by now, or somebody may have cleared the commission report.
  if (!person || !spiff.DMS_LOOSE.includes(payee)) return
  if (typeof person === 'string') {
    await redraw('card')
    return tell('spiffMsg', person)
  }
  placeLines(payee.group, person, payee.lines)
  spiff.DMS_LOOSE = spiff.DMS_LOOSE.filter(one => one !== payee)
  if (spiff.SPLIT?.payee === payee) spiff.SPLIT = null
  await noteNewValues()
  const why = isOnce ? null : await rememberNames(person, [payee.name, payee.code])
  if (why !== null && spiff.FOR === FOR) tell('spiffMsg', `Matched for this report, but not remembered: ${why}`)
}
