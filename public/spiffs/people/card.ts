// The card that lists people who are missing in the bank's workbook. It has the same columns as the workbook, so that rows can be pasted there.
import { usDay } from '../../session/index.ts'
import { $, draw, html } from '../../theme/index.ts'
import { nameOf, page, whenChanged } from '../state.ts'
import { accountOf } from '../bank/rows.ts'
import { newPeople, type NewPerson } from './rows.ts'

const cell = ([label, text]: [label: string, text: string | null | undefined]) =>
  text?.trim()
    ? html`<td class="below" data-label="${label}">${text}</td>`
    : html`<td class="gold below" data-label="${label}" data-copy-as="">missing</td>`

const rowHtml = ({ deal, name, person, why }: NewPerson) => html`<tr>
  ${Object.entries({
    Dealership: deal,
    Name: name,
    'Account #': accountOf(person),
    'Employee ID': person?.employee_id,
    Address: person?.address,
    City: person?.city,
    State: person?.state,
    Zip: person?.postal_code,
    Territory: page.TERR!.name,
    Email: person?.email,
    Phone: person?.phone,
    DOB: person?.dob && usDay(person.dob),
  }).map(cell)}
  <td class="nowrap">${why.join(' · ')} <button type="button" class="btn sm" data-copy="newTable" title="Copy just this person">Copy</button></td>
</tr>`

export const wireNewPeople = (): void =>
  whenChanged(['week'], () => {
    const people = page.ORG ? [] : newPeople(page.LINES, page.WEEK, page.PAIDBEFORE, nameOf)
    $('cSetup').hidden = !people.length
    $('setupCount').textContent = `· ${people.length}`
    draw($('setupRows'), html`${people.map(rowHtml)}`)
  })
