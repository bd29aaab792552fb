// Saves the check-in sheet in three steps: the van's number, the figures and notes, the receipts. Each can be repeated: if a save breaks off, the
// next does the rest.
import { saveRows, sayValueNow, tellsOutcome, whyNot } from '../../data/index.ts'
import { client, labelOf, refusal, tell, whyUnreadIn } from '../../page/index.ts'
import { counted } from '../../theme/index.ts'
import { noteSavedVan, typedBoxes, type TypedCover } from '../cover/boxes.ts'
import { noteSavedReceipts, receiptRows } from '../cover/misc.ts'
import { isBlank } from '../cover/receipts.ts'
import { load } from '../load.ts'
import { page, type Misc } from '../state.ts'
import { runSave } from '../writing.ts'

/** The columns that say to which distributor and territory a row belongs. */
const ownerColumns = () => ({ distributor_id: page.ME!.distributor_id!, territory_id: page.TERR!.id })

/** Saves the van's number, which is a setting of the territory and not of the week's sheet. Answers null, or why it was not saved. */
async function saveVan({ van_no, knownVan }: TypedCover): Promise<string | null> {
  const { distributor_id, territory_id } = ownerColumns()
  const row = { key: { territory_id }, now: { van_no }, known: { van_no: knownVan }, rest: { distributor_id } }
  const why = refusal(
    await saveRows(client, 'rn_territory_settings', [row], (_, stands) => sayValueNow('it', stands)),
    0,
  )
  if (why) return why
  page.TSET = { van_no }
  noteSavedVan(van_no)
  return null
}

/** Saves the figures and notes. If somebody else has just saved this week for the first time, what was typed here is added to their sheet. */
async function saveCover({ all, touched, known, noteSaved, noteUnanswered }: TypedCover): Promise<string | null> {
  const { distributor_id, territory_id } = ownerColumns()
  const row = {
    key: { territory_id, week_ending: page.WEEK },
    now: touched,
    known: page.SHEET ? known : null,
    rest: { distributor_id, ...all },
  }
  const answer = await saveRows(client, 'rn_week_checkins', [row], (field, stands) =>
    sayValueNow(field && labelOf('cover', `f_${field}`), stands),
  )
  if (!tellsOutcome(answer)) noteUnanswered()
  const why = refusal(answer, 0)
  if (why) return why
  page.SHEET = answer.data![0] ?? page.SHEET
  noteSaved()
  return null
}

/** What the columns of a receipt are called in messages. */
const receiptWords: Record<string, string> = { amount: 'a receipt’s amount', description: 'what a receipt was for' }

/** Saves the receipts that were changed here. Another device may have changed or removed the others, so they are not written. */
async function saveMisc(checkin_id: string, lines: Misc[]): Promise<string | null> {
  const { distributor_id } = ownerColumns()
  // The places of the saved receipts in their list, by id.
  const sorts = new Map(page.ITEMS.map(({ id, sort }) => [id, sort]))
  let lastSort = -1
  const rows = receiptRows(lines).map(row => {
    lastSort = sorts.get(row.key.id) ?? lastSort + 1
    return { ...row, rest: { distributor_id, checkin_id, kind: 'misc', sort: lastSort } }
  })
  const answer = await saveRows(client, 'rn_week_checkin_items', rows, (field, stands) =>
    sayValueNow(receiptWords[field] ?? 'a receipt', stands),
  )
  return refusal(answer, 0)
}

/** Saves the sheet. Answers whether everything was saved and read again. */
export async function saveSheet(): Promise<boolean> {
  const unread = whyUnreadIn('#cover :is(.facts, #expenses)')
  if (unread) {
    tell('saveMsg', unread)
    return false
  }
  tell('saveMsg', 'Saving…', 'busy')
  const typed = typedBoxes()
  const receiptLines = page.MISC.map(line => ({ ...line }))
  const [blankLines, keptLines] = [receiptLines.filter(isBlank), receiptLines.filter(line => !isBlank(line))]
  const isNewVan = typed.van_no !== (page.TSET.van_no ?? null)
  // `van`, `sheet` and `receipts` say why that part could not be saved; they are null if it was.
  const why = await runSave(async () => {
    const van = await saveVan(typed)
    if (van) return `Van: ${van}`
    const sheet = await saveCover(typed)
    if (sheet) return isNewVan ? `The van number saved but the sheet did not: ${sheet}` : sheet
    const receipts = await saveMisc(page.SHEET!.id, keptLines)
    return receipts && `The sheet saved but the receipts did not: ${receipts}`
  })
  if (why) {
    tell('saveMsg', whyNot('', why))
    return false
  }
  noteSavedReceipts(keptLines, blankLines)
  const dropped = blankLines.length && ` ${counted(blankLines.length, 'empty receipt line')} dropped.`
  tell('saveMsg', `Saved.${dropped || ''}`, 'ok')
  await load(page.WEEK)
  return true
}
