// The dialog that adds a note to a day, changes it and removes it.
import { DELETED, noAnswer, NOT_ALLOWED, REMOVE_AGAIN, saveRows, sayValueNow, type SayValue } from '../../data/index.ts'
import { boxOf, client, refusal, tell, typedIn } from '../../page/index.ts'
import { closeModal, openModal, rnToday } from '../../session/index.ts'
import { $ } from '../../theme/index.ts'
import { sayMissing, whileWriting } from '../form.ts'
import { say } from '../message.ts'
import { page, type Note } from '../state.ts'
import { dated } from '../words.ts'
import { loadNotes } from './notes.ts'

/** What somebody types for a note: the day that it is for, and its text (`body`). */
type NoteText = Pick<Note, 'day' | 'body'>

/** The note that is changed; none for a new one. */
let NOTE_EDIT: Note | null = null
/** The note's id. A new note has one as soon as the dialog opens: when an answer is lost and Save is pressed again, there is still only one note. */
let noteId = ''
/** The ids of new notes whose save had no answer, by day and text. If somebody types the same note again, it is saved under the same id. */
const unanswered = new Map<string, string>()
const textKey = ({ day, body }: NoteText) => `${day} ${body}`

function editNote(note: Note | null): void {
  NOTE_EDIT = note
  noteId = note?.id ?? crypto.randomUUID()
  $('noteTitle').textContent = note ? 'Change the note' : 'Note on a day'
  $('noteRemove').hidden = !note
}

function openNote(note: Note | null, day: string | null = null): void {
  editNote(note)
  $('noteFor').textContent =
    `On territory ${page.TERR!.name}'s calendar, for whoever plans it. Nothing on the week moves.`
  boxOf('noteDay').value = note?.day ?? day ?? rnToday()
  boxOf('noteBody').value = note?.body ?? ''
  tell('noteMsg', '')
  openModal('mNote', $('noteBody'))
}

/** The answer to a save. `data`: the rows that were written. `status`: 0 if nothing answered. */
interface Answer {
  data: unknown[] | null
  error: { message: string } | null
  status: number
}

/**
 * Why a save failed; null when it worked. If the save has brought no row back, the note is read to find out: the answer may have been lost, or
 * somebody else has changed or removed the note. `lostWords`: the message if the note can't be read, or if it shows that the save never arrived.
 */
async function whyNotSaved(
  answer: Answer,
  isDone: (note: NoteText | null) => boolean,
  lostWords: string,
): Promise<string | null> {
  if (answer.data?.length) return null
  /** Whether no note was found that this login may change. */
  const isMissing = [NOT_ALLOWED, DELETED].includes(answer.error?.message ?? NOT_ALLOWED)
  if (answer.status && !isMissing) return answer.error!.message
  const { data, error } = await client.from('rn_calendar_notes').select('day, body').eq('id', noteId).maybeSingle()
  if (!error && isDone(data)) return null
  if (error || !answer.status) return lostWords
  if (data) return refusal(answer)
  editNote(null)
  return 'Somebody has removed this note. Press Save to put it back.'
}

/** The words for what somebody else has changed on a note meanwhile: its day, or its text. */
const sayValue: SayValue = (field, stands) =>
  field === 'day' ? `it stands on ${dated(String(stands))}` : sayValueNow('its text', stands)

/** Saves the note. Answers why it could not be saved; null when it was. */
async function writeNote(text: NoteText): Promise<string | null> {
  /** Whether a note says what was to be saved. */
  const isDone = (note: NoteText | null) => note?.day === text.day && note.body === text.body
  const lostWords = noAnswer()
  if (NOTE_EDIT) {
    const { day, body } = NOTE_EDIT
    const row = { key: { id: noteId }, now: text, known: { day, body } }
    const answer = await saveRows(client, 'rn_calendar_notes', [row], sayValue)
    return answer.error && whyNotSaved(answer, isDone, lostWords)
  }
  noteId = unanswered.get(textKey(text)) ?? noteId
  /** The distributor and the territory that a new note belongs to. */
  const owner = { distributor_id: page.ME!.distributor_id!, territory_id: page.TERR!.id }
  const answer = await saveRows(client, 'rn_calendar_notes', [
    { key: { id: noteId }, now: text, known: null, rest: owner },
  ])
  const why = await whyNotSaved(answer, isDone, lostWords)
  if (why === lostWords) unanswered.set(textKey(text), noteId)
  else unanswered.delete(textKey(text))
  return why
}

function closeNote(): void {
  NOTE_EDIT = null
  closeModal('mNote')
}

async function closeAndSay(words: string): Promise<void> {
  closeNote()
  await loadNotes('draw')
  say(words)
}

async function saveNote(): Promise<void> {
  const text = { day: boxOf('noteDay').value, body: typedIn('noteBody') }
  if (!text.day) return sayMissing('noteMsg', 'Which day?', 'noteDay')
  if (!text.body) return sayMissing('noteMsg', 'The note is empty.', 'noteBody')
  tell('noteMsg', 'Saving…', 'busy')
  const act = NOTE_EDIT ? 'Changed' : 'Added'
  const why = await whileWriting('mNote', () => writeNote(text))
  if (why) return tell('noteMsg', why)
  await closeAndSay(`${act} the note on ${dated(text.day)}.`)
}

async function removeNote(): Promise<void> {
  if (!NOTE_EDIT) return
  const { day, body } = NOTE_EDIT
  tell('noteMsg', 'Removing…', 'busy')
  const row = { key: { id: noteId }, now: null, known: { day, body } }
  const { error, status } = await whileWriting('mNote', () =>
    saveRows(client, 'rn_calendar_notes', [row], sayValue, REMOVE_AGAIN),
  )
  const why = status ? error?.message : noAnswer()
  if (why) return tell('noteMsg', why)
  await closeAndSay(`Removed the note on ${dated(day)}.`)
}

export function wireNotes(): void {
  $('noteBtn').addEventListener('click', () => openNote(null, page.SEL))
  $('grid').addEventListener('click', ({ target }) => {
    const pressed = (target as Element).closest<HTMLElement>('[data-note]')
    const note = page.NOTES.find(one => one.id === pressed?.dataset.note)
    if (note && !page.PICKING) openNote(note)
  })
  $('noteSave').addEventListener('click', () => void saveNote())
  $('noteRemove').addEventListener('click', () => void removeNote())
  $('noteCancel').addEventListener('click', async () => {
    closeNote()
    // A note whose save had no answer may be saved all the same, so the notes are read again.
    if (unanswered.size) await loadNotes('draw')
  })
}
