// Receives a load: one request puts the goods on the van and closes the ticket. Pressed twice, or on two devices, it counts once.
import { whyNot } from '../../data/index.ts'
import { client, tell, withViewLocked } from '../../page/index.ts'
import { assign, counted, rnConfirm } from '../../theme/index.ts'
import { tidy } from '../figures.ts'
import { showHand, type Balance } from '../hand/read.ts'
import { billOf, canonOf } from '../parts.ts'
import { changed, page } from '../state.ts'
import { isShowing, show } from '../views.ts'
import { loadDirty, markLinesSaved, markLoadSaved } from './leave.ts'
import { lineOf, type StoredLine } from './open.ts'
import { saveNow, withButtonsOff } from './save.ts'
import { showLoad } from './show.ts'
import { renderLoad } from './table.ts'
import { figure, isReceiving, whyUnread, type Load, type LoadLine } from './ticket.ts'
import { dropWaiting } from './waiting.ts'

/** Lets the rep count in a load that the warehouse has not marked as pulled. */
function startReceiving(load: Load): void {
  const isUnsaved = loadDirty()
  load.mode = 'receive'
  for (const line of page.LROWS) if (!line.received.trim()) line.received = line.request
  showLoad()
  // `showLoad` notes the ticket as saved. That is taken back if it had unsaved changes.
  if (isUnsaved) markLoadSaved([])
  tell('loadMsg', 'Counting in what came back — type what actually arrived.', 'ok')
}

const hasArrived = ({ received }: LoadLine) => figure(received) > 0

/** What the rep has to do before the load can be received, or null. */
function whyNotYet(load: Load): string | null {
  if (!load.isSaved) return 'Save the ticket first.'
  const unread = whyUnread()
  if (unread) return unread
  if (!page.LROWS.some(hasArrived)) return 'Nothing received yet.'
  const [n, ticked] = [page.LROWS.length, page.LROWS.filter(({ checked }) => checked).length]
  return ticked === n
    ? null
    : `Tick each line as it goes on the van — ${ticked} of ${n} ticked. ` +
        'Change the number on any that came short, or tick Select all at the top if it is all there.'
}

/** The database's answer when a load is received. */
interface ReceiveAnswer {
  /** Lines that somebody has added or corrected while the ticket was open. If there are any, nothing was received. */
  changed?: StoredLine[]
  /** Whether this login has received the load, now or with an earlier press. */
  mine: boolean
  /**
   * If the load had been received before: the parts of which another quantity was entered then. That quantity (`taken`) counts, and not the one typed
   * now (`counted`).
   */
  otherwise: { part_no: string; counted: number; taken: number }[]
  /** What the van holds now. */
  hand: Balance[]
}

/** Shows lines that others have changed. Quantities that the rep has typed stay, but these lines have to be ticked again. */
function showOthersChanges(changes: LoadLine[]): void {
  const wasDirty = loadDirty()
  const added: LoadLine[] = []
  const corrected: LoadLine[] = []
  for (const line of changes) {
    const there = page.LROWS.find(({ id }) => id === line.id)
    if (!there) {
      added.push(line)
      continue
    }
    // What the box was filled with, before the rep typed anything.
    const proposed = there.stored?.received ?? there.stored?.asked
    const received = figure(there.received) === proposed ? line.received : there.received
    assign(there, { request: line.request, received, stored: line.stored, checked: false })
    corrected.push(there)
  }
  for (const { id } of added) page.LOAD!.linesShown.add(id)
  page.LROWS.push(...added)
  if (wasDirty) markLinesSaved(added)
  else markLoadSaved()
  renderLoad()
  const parts = corrected.map(({ part_no }) => billOf(part_no)).join(', ')
  tell(
    'loadMsg',
    [
      added.length && `The warehouse added ${counted(added.length, 'line')} — tick them too.`,
      parts && `Changed: ${parts} — look again, and tick what is on the van.`,
    ]
      .filter(Boolean)
      .join(' '),
  )
}

/** What to tell the rep once the load is received; '' if all went as typed. */
function outcome({ mine, otherwise }: ReceiveAnswer): string {
  if (!otherwise.length) return mine ? '' : 'This load is already on your van.'
  const taken = otherwise.map(
    ({ part_no, counted: typed, taken: qty }) => `${billOf(part_no)} ${tidy(qty)}, not ${tidy(typed)}`,
  )
  return (
    'This load had already been received, with the numbers that were sent first: ' +
    `${taken.join('; ')}. If the van holds something else, count it.`
  )
}

/** Closes the ticket once it was received, here or elsewhere. `received`: null if the ticket does not exist any more. */
async function backToHand(load: Load, received: ReceiveAnswer | null): Promise<void> {
  const isStillOpen = page.LOAD === load && isShowing('load')
  if (page.LOAD === load) {
    assign(page, { LOAD: null, LROWS: [] })
    markLoadSaved()
  }
  dropWaiting(load.id)
  void changed('waiting')
  if (received) await showHand(received.hand)
  if (isStillOpen) show('hand')
  tell('stockMsg', received ? outcome(received) : 'This load no longer exists.')
}

async function receive(load: Load): Promise<boolean> {
  // Whether the load is still on the screen. If the rep has opened another ticket meanwhile, that one must neither show messages about this load nor
  // be saved by `saveNow`.
  const isOpen = () => page.LOAD === load
  // A blank box means that nothing came. It is set to 0, because a save would take a blank for the full quantity.
  for (const line of page.LROWS) line.received = line.received.trim() || '0'
  // Lines that the rep has taken off are first deleted from the stored ticket.
  const shown = new Set(page.LROWS.map(({ id }) => id))
  if (([...load.linesShown].some(id => !shown.has(id)) && !(await saveNow())) || !isOpen()) return false

  tell('loadMsg', 'Receiving…', 'busy')
  const answer = await client.rpc('rn_load_receive', {
    p_load: load.id,
    p_lines: page.LROWS.map(({ id, part_no, request, received }) => ({
      id,
      part_no: canonOf(part_no),
      asked: figure(request),
      received: figure(received),
    })),
    p_seen: page.LROWS.flatMap(({ id, stored }) =>
      stored ? [{ id, qty_requested: stored.asked, qty_received: stored.received }] : [],
    ),
  })
  if (answer.error) {
    if (isOpen()) tell('loadMsg', whyNot('Could not record what arrived', answer.error.message))
    return false
  }
  const received = answer.data as unknown as ReceiveAnswer | null
  if (received?.changed) {
    if (isOpen()) showOthersChanges(received.changed.map(line => lineOf(line, true)))
    return false
  }
  await backToHand(load, received)
  return true
}

async function receiveLoad(): Promise<boolean> {
  const load = page.LOAD!
  const why = whyNotYet(load)
  if (why) {
    tell('loadMsg', why)
    return false
  }
  const arrived = page.LROWS.filter(hasArrived).length
  const short = page.LROWS.filter(({ request, received }) => figure(received) < figure(request)).length
  const what = `${counted(arrived, 'line')} onto the van${short ? `, ${short} short of what was asked` : ''}.`
  const isAgreed = await rnConfirm(`Receive this load?\n\n${what}\n\nThe stock goes on hand now.`)
  return isAgreed && withButtonsOff(() => withViewLocked('v-load', () => receive(load)))
}

export const pressReceive = (): unknown => (isReceiving() ? receiveLoad() : startReceiving(page.LOAD!))
