// Saves the load ticket, in several requests. If only some of them go through, the ticket has too many lines rather than none, and the next press
// does the rest.
import { batches, changesOf, NO_SIGNAL, noAnswer, saveRows, sayValueNow, whyNot } from '../../data/index.ts'
import { client, deleteRefusal, readWarehouse, refusal, tell, withButtonOff } from '../../page/index.ts'
import { counted, rnSay } from '../../theme/index.ts'
import { billOf, canonOf, loadProducts, prodOf } from '../parts.ts'
import { tidy } from '../figures.ts'
import { changed, page } from '../state.ts'
import { isShowing } from '../views.ts'
import { lineText, markLoadSaved } from './leave.ts'
import { lineOf, readLines, type StoredLine } from './open.ts'
import { drawLoad } from './show.ts'
import { figure, isReceiving, whyUnread, type Load, type LoadLine, type Stored } from './ticket.ts'

/** The table with the lines of all tickets. */
const lines = () => client.from('rn_stock_doc_lines')

/**
 * Whether a line of the load ticket is saved: only with a requested or a received quantity. While the rep still requests parts, a received quantity
 * counts only if the warehouse has entered it.
 */
const hasQuantity = ({ request, received, stored }: LoadLine) =>
  figure(request) > 0 || (isReceiving() ? figure(received) : (stored?.received ?? 0)) > 0
/** What the ticket's column `notes` says: the number of its lines, which tells later whether some were lost. */
const noteOf = (n: number) => `${n} lines requested`

/** Creates the ticket, still without lines. Answers null, or why it could not be created. */
async function writeTicket({ id, doc_date }: Load, n: number): Promise<string | null> {
  const { id: location_id, distributor_id } = page.LOC!
  const warehouse = await readWarehouse()
  // If the warehouse can't be read, no ticket is made: without the warehouse's name on it, its goods would never be taken off the warehouse's stock.
  if (warehouse.error) return warehouse.error.message
  const made = await client
    .from('rn_stock_docs')
    .insert({
      id,
      distributor_id,
      location_id,
      counterparty_location_id: warehouse.data?.id ?? null,
      kind: 'load',
      status: 'draft',
      doc_date,
      created_by: page.ME!.id,
      notes: noteOf(n),
    })
    .select('id')
  // The id exists already: an earlier press has created the ticket, and only its answer was lost.
  return made.error?.code === '23505' ? null : refusal(made)
}

/**
 * Why the ticket can't be saved now, or null. If it was discarded, the next save makes a new one. The ticket's status is read for that, because a
 * save without changed lines writes nothing, and so couldn't fail.
 */
async function whyTicketClosed(load: Load): Promise<string | null> {
  // `isBeingReceived`: whether the ticket is just being received.
  const [all, isBeingReceived] = [page.LROWS, isReceiving()]
  const { data, error } = await client.from('rn_stock_docs').select('status').eq('id', load.id).maybeSingle()
  // If the ticket's status can't be read, the save goes on: should the ticket be closed, the writes that follow are refused.
  if (error) return null
  if (data) return data.status === 'draft' ? null : 'this load is already on your van'
  if (isBeingReceived) return 'this load no longer exists'
  Object.assign(load, { isSaved: false, isFilled: false, linesShown: new Set() })
  for (const line of all) line.stored = null
  return 'this ticket was discarded — save again to make a new one'
}

/** What a line says on file once it is saved. */
const storedOf = (line: LoadLine, sort: number): Stored => ({
  asked: Math.max(0, figure(line.request)),
  received: !isReceiving() ? (line.stored?.received ?? null) : line.received.trim() ? figure(line.received) : null,
  sort,
})

/** A line as `saveRows` takes it. It has only the columns that the rep fills in, so what the warehouse has noted on the line stays. */
function rowOf({ id: stock_doc_id, mode, isFilled }: Load, line: LoadLine, { asked, received, sort }: Stored) {
  const { id, part_no, stored } = line
  const isBeingReceived = mode === 'receive'
  return {
    key: { id },
    now: {
      qty_requested: asked,
      ...(isBeingReceived && { qty_received: received }),
      ...(sort !== stored?.sort && { sort }),
    },
    known: stored && { qty_requested: stored.asked, qty_received: stored.received },
    rest: {
      stock_doc_id,
      distributor_id: page.LOC!.distributor_id,
      product_id: prodOf(part_no)?.id ?? null,
      part_no: canonOf(part_no),
      added_at: isFilled ? new Date().toISOString() : null,
    },
  }
}

/** Whether a save of the ticket on the screen would change nothing. `onFile`: its lines as they are on file. */
export function isOnFile(load: Load, onFile: StoredLine[]): boolean {
  const filledLines = page.LROWS.filter(hasQuantity)
  const isSaved = (line: LoadLine, sort: number) => {
    const there = onFile.find(({ id }) => id === line.id)
    return !!there && !Object.keys(changesOf(rowOf(load, line, storedOf(line, sort)).now, there)).length
  }
  const isTakenOff = ({ id }: StoredLine) => load.linesShown.has(id) && !filledLines.some(line => line.id === id)
  return filledLines.every(isSaved) && !onFile.some(isTakenOff)
}

/** Saves the lines that are new or were changed. Answers null, or why they were not saved. */
async function writeLines(load: Load, wanted: Map<LoadLine, Stored>): Promise<string | null> {
  // The lines to save, each with what it will say on file.
  const all = [...wanted]
  for (const [{ id }] of all) load.linesShown.add(id)
  const rows = all.map(([line, now]) => rowOf(load, line, now))
  const lineOf = (id: unknown) => all.find(([line]) => line.id === id)?.[0]
  const written = await saveRows(client, 'rn_stock_doc_lines', rows, (field, stands, { id }) =>
    sayValueNow(field === 'qty_received' ? 'Received' : 'Request', stands, billOf(lineOf(id)!.part_no)),
  )
  const why = refusal(written, 0)
  if (why) return why
  for (const { id, qty_requested, qty_received, sort } of written.data!) {
    const line = lineOf(id)
    if (line) line.stored = { asked: qty_requested, received: qty_received, sort }
  }
  return null
}

/** What became of the lines that the rep has taken off the ticket. */
interface RemovalResult {
  /** Why the lines could not be deleted; null if they were. */
  why: string | null
  /** Parts that the warehouse had pulled before their lines were taken off. They come to the van, so their lines stay. */
  pulled: string[]
}

/** Deletes the lines that the rep has taken off the ticket. Lines that the warehouse has added or pulled meanwhile stay. */
async function removeLines(load: Load, wanted: Map<LoadLine, Stored>): Promise<RemovalResult> {
  // The billing numbers of lines that stay, because the warehouse has pulled them.
  const pulled: string[] = []
  const stayingIds = new Set([...wanted.keys()].map(({ id }) => id))
  const goneIds = [...load.linesShown].filter(id => !stayingIds.has(id))
  if (wanted.size < load.noted) {
    // The ticket's column `notes` is corrected first: with fewer lines than it says, the ticket would pass for one whose lines were lost.
    // oxlint-disable-next-line fieldhand/one-way -- notes how many lines are left
    const noted = await client
      .from('rn_stock_docs')
      .update({ notes: noteOf(wanted.size) })
      .eq('id', load.id)
      .eq('status', 'draft')
      .select('id')
    const why = refusal(noted)
    if (why) return { why, pulled }
    load.noted = wanted.size
  }
  // A filter that spares the lines that the warehouse has pulled. While the load is received, the rep may take off any.
  const unpulledOnly = load.mode === 'receive' ? 'id.not.is.null' : 'qty_received.is.null,qty_received.eq.0'
  for (const some of batches(goneIds)) {
    // oxlint-disable-next-line fieldhand/one-way -- lines that this page had, unless they are pulled
    const deleted = await lines().delete().in('id', some).or(unpulledOnly).select('id')
    const why = await deleteRefusal(deleted, some.length, () => lines().select('id').in('id', some).or(unpulledOnly))
    if (why) return { why, pulled }
    if (deleted.data!.length < some.length) {
      const left = await lines().select('part_no').in('id', some)
      if (left.error) return { why: left.error.message, pulled }
      pulled.push(...left.data.map(({ part_no }) => billOf(part_no)))
    }
    for (const id of some) load.linesShown.delete(id)
  }
  // If a deleted line is still on the screen, it is saved as a new one once it has a quantity.
  for (const line of page.LROWS) if (goneIds.includes(line.id)) line.stored = null
  return { why: null, pulled }
}

async function sayLinesNotSaved(why: string, wasFilled: boolean): Promise<void> {
  const state = wasFilled
    ? ' — the ticket still holds what it had.'
    : ' — the ticket was created EMPTY. Nothing on it can be pulled until this saves.'
  const isUnheard = why === NO_SIGNAL
  const words = isUnheard ? noAnswer() : `Could not save the lines: ${why}${state}`
  tell('loadMsg', words)
  await rnSay(
    isUnheard ? 'The load may not be saved' : 'The load did not save',
    `${words}\n\nThe parts and quantities are still on this screen. Try Save again; if it refuses again, send the words above to Tobin.`,
  )
}

/** Says which parts were already pulled, by the warehouse or by the rep, when the rep changed their quantity. */
const pulledBeforeWords = (changed: LoadLine[]): string =>
  changed
    .filter(({ stored }) => !isReceiving() && stored!.received !== null && stored!.received !== stored!.asked)
    .map(({ part_no, stored }) => {
      const { asked, received } = stored!
      return ` ${billOf(part_no)} was pulled already: ${tidy(received)} ${received === 1 ? 'comes' : 'come'}, not ${tidy(asked)}.`
    })
    .join('')

/** The message after a save. `blank`: lines without a quantity. `pulledWords`: the sentences that `pulledBeforeWords` makes. */
function outcome(blank: LoadLine[], pulledWords: string, { why, pulled }: RemovalResult): [words: string, tone?: 'ok'] {
  if (why) {
    return [
      `Saved, but the previous lines could not be cleared (${why}). ` +
        'The ticket is carrying both versions — save again before printing.',
    ]
  }
  // Says what stays on the ticket because it was pulled already.
  const stays = `${pulledWords}${
    pulled.length
      ? ` ${pulled.join(', ')} ${pulled.length === 1 ? 'was pulled already, so it stays' : 'were pulled already, so they stay'} on the ticket.`
      : ''
  }`
  if (!blank.length) return stays ? [`Ticket saved.${stays}`] : ['Ticket saved — print it for the warehouse.', 'ok']
  return [
    `Ticket saved. ${blank.map(({ part_no }) => billOf(part_no)).join(', ')} had ${
      blank.length === 1 ? 'no quantity, so it was not saved' : 'no quantities, so they were not saved'
    } — ${isReceiving() ? 'type how many arrived' : 'type how many to ask for'} and save again.${stays}`,
  ]
}

/** The id of a ticket whose last save got no answer. */
let unansweredTicket: string | null = null

/** The message that an earlier ticket was saved after all. `n`: how many lines it has. */
export const savedAfterAll = (n: number): string =>
  `Your earlier ticket was saved after all, with ${counted(n, 'line')}. It is under Loads waiting.`

/** The message that an earlier ticket was saved after all, if the rep had left it before the save was answered. Otherwise ''. */
export async function lookForEarlier(): Promise<string> {
  if (!unansweredTicket) return ''
  const { data, error } = await client
    .from('rn_stock_docs')
    .select('rn_stock_doc_lines(count)')
    .eq('id', unansweredTicket)
    .maybeSingle()
  if (error) return ''
  unansweredTicket = null
  return data ? savedAfterAll(data.rn_stock_doc_lines[0]!.count) : ''
}

/**
 * The lines of special orders that the database has put on this ticket by itself, and that the screen hasn't shown yet. Null when they can't be read.
 */
async function readAddedSpecials({ id, linesShown }: Load): Promise<LoadLine[] | null> {
  const { data, error } = await readLines(id)
  if (error) return null
  const joined = (data ?? []).filter(line => line.special_order_id && !linesShown.has(line.id))
  for (const line of joined) linesShown.add(line.id)
  return joined.map(line => lineOf(line, false))
}

/**
 * Whether an empty ticket is worth saving, because special orders wait that the database may put on it. Drivers bring some of them, so only a save
 * tells whether any go onto the ticket.
 */
async function maySpecialsWait({ id, isSaved }: Load): Promise<boolean> {
  if (isSaved) return false
  // An earlier press may have created this very ticket, with special orders on it.
  if (unansweredTicket === id) return true
  // How many special orders lie in the warehouse for the territory's stores, and are on no load ticket yet.
  const { count } = await client
    .from('rn_special_orders')
    .select('id, accounts!inner(id)', { count: 'exact', head: true })
    .eq('accounts.territory_id', page.TERR!.id)
    .eq('status', 'fulfilled')
    .is('refused_at', null)
    .is('van_id', null)
    .is('loaded_at', null)
  // `null`: the number of special orders could not be read, so there may be some.
  return count !== 0
}

/** Deletes a saved ticket that has no lines after all. Answers the message. `isRead`: whether its lines could be read; if not, it stays. */
async function deleteEmpty(load: Load, isRead: boolean): Promise<string> {
  if (!isRead) return 'What is on this ticket could not be read. You find it under Loads waiting.'
  // oxlint-disable-next-line fieldhand/one-way -- an empty ticket that the same press has made
  await client.from('rn_stock_docs').delete().eq('id', load.id).eq('status', 'draft').select('id')
  load.isSaved = false
  return 'Nothing to ask for.'
}

/** Saves the ticket with its lines, and shows what came of it. Answers whether it is saved. */
async function write(load: Load): Promise<boolean> {
  const unread = whyUnread()
  if (unread) {
    tell('loadMsg', unread)
    return false
  }
  // What the lines said when the save began, to find out what was typed during it.
  const textsBefore = new Map(page.LROWS.map(line => [line, lineText(line)]))
  const filledLines = page.LROWS.filter(hasQuantity)
  // Lines that the rep has added, and left without a quantity.
  const blank = page.LROWS.filter(line => !hasQuantity(line) && line.from === 'manual')
  if (!filledLines.length && !(await maySpecialsWait(load))) {
    tell('loadMsg', 'Nothing to ask for.')
    return false
  }
  // What each line will say on file.
  const wanted = new Map(filledLines.map((line, sort) => [line, storedOf(line, sort)]))
  tell('loadMsg', 'Saving…', 'busy')
  if (!load.isSaved) load.noted = Math.max(load.noted, filledLines.length)
  // The catalogue is needed, too: it has the spelling under which a part is saved.
  const whyNotReady =
    (await loadProducts())?.message ??
    (await (load.isSaved ? whyTicketClosed(load) : writeTicket(load, filledLines.length)))
  unansweredTicket = whyNotReady === NO_SIGNAL ? load.id : null
  if (whyNotReady) {
    void changed('waiting')
    if (page.LOAD === load) tell('loadMsg', whyNot('Could not save', whyNotReady))
    return false
  }
  load.isSaved = true
  // The saved lines on which the rep has changed the requested quantity.
  const changes = filledLines.filter(({ stored, request }) => stored && stored.asked !== figure(request))
  const why = await writeLines(load, wanted)
  unansweredTicket = why === NO_SIGNAL ? load.id : null
  if (why) {
    void changed('waiting')
    if (page.LOAD === load) await sayLinesNotSaved(why, load.isFilled)
    return false
  }
  // What became of the lines that the rep has taken off the ticket.
  const removed = await removeLines(load, wanted)
  // The special orders that the database has put onto a new ticket; null if they can't be read.
  const found = load.isFilled ? [] : await readAddedSpecials(load)
  if (!filledLines.length && !found?.length) {
    const words = await deleteEmpty(load, !!found)
    void changed('waiting')
    if (page.LOAD === load) tell('loadMsg', words)
    return false
  }
  const addedSpecials = found ?? []
  load.isFilled = true
  void changed('waiting')
  if (page.LOAD !== load) return true

  // What was typed during the save stays on the screen, and counts as unsaved.
  // Lines that were only proposed, and have no quantity, vanish with the save.
  const isProposed = (line: LoadLine) => textsBefore.has(line) && !hasQuantity(line) && line.from !== 'manual'
  const onTicket = new Set(page.LROWS)
  // The lines of this save that are still on the screen.
  const written = [...filledLines, ...blank].filter(line => onTicket.has(line))
  page.LROWS = [...new Set([...written, ...page.LROWS])].filter(line => !isProposed(line)).concat(addedSpecials)
  // For each line of this save, the text that counts as saved.
  const savedTexts = [...filledLines, ...blank].map(line => {
    const isUntouched = lineText(line) === textsBefore.get(line)
    if (load.pulled_at && !line.received.trim() && isUntouched) line.received = line.request
    return isUntouched ? lineText(line) : textsBefore.get(line)!
  })
  if (!isShowing('load')) return true
  drawLoad()
  markLoadSaved([...savedTexts, ...addedSpecials.map(lineText)])
  tell('loadMsg', ...outcome(blank, pulledBeforeWords(changes), removed))
  return true
}

/** Runs `work` with the buttons Save and Receive switched off: neither can be pressed while one of them writes. */
export const withButtonsOff = <T>(work: () => Promise<T>): Promise<T> =>
  withButtonOff('loadSave', null, () => withButtonOff('loadReceive', null, work))

/** Saves the load ticket that is on the screen. Answers whether it is saved. */
export const saveNow = (): Promise<boolean> => write(page.LOAD!)
/** Like `saveNow`, for a press on Save: meanwhile, neither Save nor Receive can be pressed. */
export const saveLoad = (): Promise<boolean> => withButtonsOff(saveNow)
