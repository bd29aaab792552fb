// Adds a person who was saved elsewhere on the page to the People card, where they count as saved.
import { noteSaved, savedState } from '../record/cards.ts'
import { noteAccountSaved } from '../load.ts'
import { changed, page, type Employee } from '../state.ts'
import { peopleCard } from './card.ts'
import { peopleToSave, personOf, type SavedPerson } from './roster.ts'
import { EMP, setPeople } from './rows.ts'

export async function joinPeople(row: Employee): Promise<void> {
  const people = page.EMPLOYEES.get(row.account_id) ?? []
  noteAccountSaved(row.account_id)
  if (people.some(({ id }) => id === row.id)) return
  page.EMPLOYEES.set(row.account_id, [...people, row])
  if (page.CURRENT?.id !== row.account_id) return
  const person = personOf(row)
  const savedPeople = savedState(peopleCard) as SavedPerson[] | undefined
  setPeople([...EMP, person])
  if (savedPeople) noteSaved(peopleCard, [...savedPeople, ...peopleToSave([person])])
  await changed('people')
}
