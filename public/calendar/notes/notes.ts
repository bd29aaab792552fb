// The notes that people leave on a day for whoever plans the territory.
import { rnFetchAll } from '../../data/index.ts'
import { client } from '../../page/index.ts'
import { rnIsAdmin } from '../../session/index.ts'
import { html, type Markup } from '../../theme/index.ts'
import { extrasLoader, yearAround } from '../day-extras.ts'
import { page, type Note } from '../state.ts'

function readNotes() {
  const [firstDay, lastDay] = yearAround()
  return rnFetchAll(
    () =>
      client
        .from('rn_calendar_notes')
        .select('id, day, body, created_by, created_by_name')
        .eq('territory_id', page.TERR!.id)
        .gte('day', firstDay)
        .lte('day', lastDay),
    ['day', 'created_at', 'id'],
  )
}

export const loadNotes = extrasLoader('the notes', readNotes, notes => {
  page.NOTES = notes
})

const canEditNote = ({ created_by }: Note): boolean =>
  !created_by || created_by === page.ME?.id || rnIsAdmin(page.ME?.role)

function noteStrip(note: Note): Markup {
  const { id, body, created_by, created_by_name } = note
  const writer = created_by_name || 'someone else'
  const words = html`${body}${!!created_by && created_by !== page.ME?.id && ` — ${writer}`}`
  return canEditNote(note)
    ? html`<button type="button" id="note-${id}" class="strip note" data-note="${id}" title="Tap to change or remove">${words}</button>`
    : html`<p class="strip note" title="From ${writer}">${words}</p>`
}

export const noteStrips = (day: string): Markup[] => page.NOTES.filter(note => note.day === day).map(noteStrip)
