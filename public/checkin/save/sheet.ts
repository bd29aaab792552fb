// Saves the sheet: the van's number, the sheet, its receipts. Each lands where it landed before, so a save that broke off is simply made again.
import { isLive, lots, NO_SIGNAL } from '../../data/index.ts'
import { client, refusal, removal, tell } from '../../page/index.ts'
import { readSheetPayouts, RN_SHEETS_ERROR, rnLoadPeriods, rnPeriodFor } from '../../session/index.ts'
import { counted } from '../../theme/index.ts'
import { typedBoxes, type Typed } from '../cover/boxes.ts'
import { ringsDue } from '../cover/carried.ts'
import { isOnFile, landed, sending, takenOff } from '../cover/misc.ts'
import { isBlank } from '../cover/receipts.ts'
import { hasNoFigure } from '../cover/totals.ts'
import { load } from '../load.ts'
import { page, type Misc } from '../state.ts'
import { writing } from '../writing.ts'

const now = () => new Date().toISOString()
const owner = () => ({ distributor_id: page.ME!.distributor_id!, territory_id: page.TERR!.id })

/** The last van number had no answer, so which one is on file is not known. */
let isVanOpen = false

/** It belongs to the territory, whatever the week. */
async function saveVan(van_no: string | null): Promise<string | null> {
  if (!isVanOpen && van_no === (page.TSET.van_no || null)) return null
  const answer = await client
    .from('rn_territory_settings')
    .upsert({ ...owner(), van_no, updated_at: now() }, { onConflict: 'territory_id' })
    .select('id')
  isVanOpen = !answer.status
  const why = refusal(answer)
  if (!why) page.TSET = { van_no }
  return why
}

/**
 * What Rings says where nobody typed it: the cash that was paid out by now, in the weeks that are open by now. The box was filled when the page
 * was read, and once it is saved it follows the payouts no more.
 */
async function ringsNow(): Promise<{ cash: number | null; why?: string }> {
  await rnLoadPeriods(client, page.ME?.distributor_id)
  const paid = RN_SHEETS_ERROR
    ? null
    : await readSheetPayouts(client, rnPeriodFor(page.WEEK, page.TERR!.id), [...page.ACCTS.keys()])
  if (paid && isLive(paid)) return { cash: ringsDue(paid.data) || null }
  const why = RN_SHEETS_ERROR ?? paid?.error?.message ?? NO_SIGNAL
  return {
    cash: null,
    why:
      why === NO_SIGNAL
        ? why
        : `The cash payouts for Rings could not be read: ${why}. Type what you claim, or 0, or save when they are there.`,
  }
}

/** Of two who save a week for the first time, the second adds what they typed to the sheet of the first. */
async function saveCover({ all, touched, settle, doubt }: Typed): Promise<string | null> {
  const key = { ...owner(), week_ending: page.WEEK }
  const sheets = () => client.from('rn_week_checkins')
  const first = page.SHEET
    ? null
    : await sheets()
        .insert({ ...key, ...all, updated_at: now() })
        .select()
  const answer =
    first && first.error?.code !== '23505'
      ? first
      : await sheets()
          .upsert({ ...key, ...touched, updated_at: now() }, { onConflict: 'territory_id,week_ending' })
          .select()
  if (!answer.status) doubt()
  const why = refusal(answer)
  if (why) return why
  page.SHEET = answer.data![0]!
  settle()
  return null
}

/** What nobody touched is not written: another device may have changed it, or taken it off. */
async function saveMisc(checkin_id: string, lines: Misc[]): Promise<string | null> {
  const { distributor_id } = owner()
  const sorts = new Map(page.ITEMS.map(({ id, sort }) => [id, sort]))
  let last = -1
  const rows = lines.flatMap(line => {
    const { id, description, amount } = line
    last = sorts.get(id) ?? last + 1
    return isOnFile(line)
      ? []
      : { id, distributor_id, checkin_id, kind: 'misc', description: description.trim() || null, amount, sort: last }
  })
  if (rows.length) {
    sending(rows)
    const why = refusal(await client.from('rn_week_checkin_items').upsert(rows).select('id'), rows.length)
    if (why) return why
  }
  for (const some of lots(takenOff(lines))) {
    const items = () => client.from('rn_week_checkin_items')
    const why = await removal(await items().delete().in('id', some).select('id'), some.length, () =>
      items().select('id').in('id', some),
    )
    if (why) return `the previous receipts could not be removed (${why}) — this week still lists them. Save again.`
  }
  return null
}

/** Answers true when all of it is saved and read again. */
export async function saveSheet(): Promise<boolean> {
  if (hasNoFigure()) {
    tell('saveMsg', 'One of the figures is not a number — nothing was saved.')
    return false
  }
  tell('saveMsg', 'Saving…', 'busy')
  const typed = typedBoxes()
  const lines = page.MISC.map(line => ({ ...line }))
  const [blank, kept] = [lines.filter(isBlank), lines.filter(line => !isBlank(line))]
  const rings = page.SHEET || 'exp_rings' in typed.touched ? null : await ringsNow()
  if (rings?.why) {
    tell('saveMsg', rings.why)
    return false
  }
  if (rings) typed.all.exp_rings = rings.cash
  const why = await writing(async () => {
    const van = await saveVan(typed.van_no)
    if (van) return `Van: ${van}`
    const sheet = await saveCover(typed)
    if (sheet) return sheet
    const receipts = await saveMisc(page.SHEET!.id, kept)
    return receipts && `The sheet saved but the receipts did not: ${receipts}`
  })
  if (why) {
    tell('saveMsg', why)
    return false
  }
  landed(kept, blank)
  const dropped = blank.length && ` ${counted(blank.length, 'empty receipt line')} dropped.`
  tell('saveMsg', `Saved.${dropped || ''}`, 'ok')
  await load(page.WEEK)
  return true
}
