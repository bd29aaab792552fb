// People that the bank's workbook still needs a row for, in its columns.
import { usDay } from '../../session/index.ts'
import { $, draw, html } from '../../theme/index.ts'
import { nameOf, page, whenChanged } from '../state.ts'
import { newPeople, type NewPerson } from './rows.ts'

const cell = (text: string | null | undefined) =>
  text?.trim() ? html`<td>${text}</td>` : html`<td class="gold" data-copy-as="">missing</td>`

const rowHtml = ({ deal, name, person, why }: NewPerson) => html`<tr>
  ${[
    deal,
    name,
    person?.account_number,
    person?.employee_id,
    person?.address,
    person?.city,
    person?.state,
    person?.postal_code,
    page.TERR!.name,
    person?.email,
    person?.phone,
    person?.dob && usDay(person.dob),
  ].map(cell)}
  <td class="nowrap">${why.join(' · ')} <button type="button" class="btn sm" data-copy="newTable" title="Copy just this person">Copy</button></td>
</tr>`

export const wireNewPeople = (): void =>
  whenChanged(['week'], () => {
    const people = page.ORG ? [] : newPeople(page.LINES, page.WEEK, page.PAIDBEFORE, nameOf)
    $('cSetup').hidden = !people.length
    $('setupCount').textContent = `· ${people.length}`
    draw($('setupRows'), html`${people.map(rowHtml)}`)
  })
