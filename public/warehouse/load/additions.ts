// Parts that a rep asks for by phone after the load ticket was written. Each is a line of its own, and is fetched in the warehouse separately.
import { batches, whyNot } from '../../data/index.ts'
import { boxOf, client, tell, typedIn } from '../../page/index.ts'
import { numberIn, partKey, rnToday, tidy } from '../../session/index.ts'
import { $, counted, draw, html, noteButtonSwap, rnConfirm } from '../../theme/index.ts'
import { page, whenChanged, type Load } from '../state.ts'
import { isShowing } from '../views.ts'
import { isShort, isUnpulledAddition, pulledQty, whyBlank, type PullLine } from './lines.ts'
import { reload, reopen } from './open.ts'
import { savePulled } from './save.ts'
import { isEditable } from './sheet.ts'
import { inTurn, say, withButtonsOff } from './writing.ts'

/** The table with the lines of all loads. */
const lines = () => client.from('rn_stock_doc_lines')

/** A part that somebody has typed, and that isn't known to be on its load. */
interface Addition {
  /** The id of its line. It stays the same until the line is known to be saved, so that nothing is added twice after a lost answer. */
  id: string
  load: string
  /** The part number as somebody has typed it. */
  typed: string
  qty: number
  /** A line that the load has for the same part already. */
  twin?: PullLine | undefined
  /** Whether it is still being added, or waits for its turn. If not, it was refused, or got no answer. */
  isUnderWay: boolean
}

/** The parts that were typed and aren't known to be on their load. */
let ADDITIONS: Addition[] = []
/** Whether a part that was typed is still on its way. Whoever left the page now would lose it. */
export const isAdding = (): boolean => ADDITIONS.some(({ isUnderWay }) => isUnderWay)

/** Lists the parts that were not added, because people type on without looking up. Each can be taken off. The one in the box has its message below it. */
function drawMissed(): void {
  const missed = ADDITIONS.filter(
    ({ isUnderWay, load, typed }) => !isUnderWay && load === page.DOC?.id && typed !== typedIn('extraPart'),
  )
  $('extraMissed').hidden = !missed.length
  draw(
    $('extraMissed'),
    html`Not added: ${missed.map(
      ({ id, typed, qty }) =>
        html`<button type="button" class="btn quiet sm" value="${id}" title="Take it off this list">${tidy(qty)} × ${typed} ✕</button>`,
    )}`,
  )
}

function sayAndFocus(words: string, box: string): void {
  tell('extraMsg', words)
  $(box).focus()
}

/** The product that a typed number means; or, if there is not exactly one, a sentence about that. */
async function lookUp(typed: string, distributor: string) {
  const { data, error } = await client
    .from('rn_part_canon')
    .select('part_no, product_id, ambiguous')
    .eq('distributor_id', distributor)
    .eq('k', partKey(typed))
    .limit(1)
    .maybeSingle()
  if (data && !data.ambiguous) return { part_no: data.part_no!, product_id: data.product_id! }
  if (error) return `Could not look it up: ${error.message}`
  return data
    ? `Two products answer to "${typed}" — type the full number.`
    : `Nothing in the catalogue answers to "${typed}".`
}

/** Says that a part is on the load. `line`: what is on file, which may be from an earlier press. */
function noteAdded(addition: Addition, { part_no, qty_requested }: Pick<PullLine, 'part_no' | 'qty_requested'>): void {
  const { typed, qty, twin } = addition
  ADDITIONS = ADDITIONS.filter(one => one !== addition)
  // The boxes are emptied only if nobody is typing the next part already.
  if (typedIn('extraPart') === typed) for (const box of ['extraPart', 'extraQty']) boxOf(box).value = ''
  if (qty_requested !== qty) tell('extraMsg', `${part_no} was already added: ${tidy(qty_requested)} of it.`)
  else
    tell(
      'extraMsg',
      `${part_no} added${twin ? ` as a second line — ${tidy(twin.qty_requested)} was already on this load` : ''}.`,
      'ok',
    )
}

/** Called when the load was read again: an addition whose save got no answer may turn out to be on it. */
function lookForAdditions(): void {
  for (const addition of ADDITIONS) {
    const there = page.LINES.find(({ id }) => id === addition.id)
    if (there) noteAdded(addition, there)
  }
}

/** Adds a part to its load, by the number that was typed. */
async function add({ id: loadId, distributor_id }: Load, addition: Addition): Promise<void> {
  const { typed, qty } = addition
  const fail = (words: string) => (isEditable() && isShowing('sheet') ? tell('extraMsg', words) : say(words))
  tell('extraMsg', 'Looking it up…', 'busy')
  const product = await lookUp(typed, distributor_id)
  if (typeof product === 'string') return fail(product)
  const { part_no } = product
  addition.twin = page.LINES.find(line => partKey(line.part_no) === partKey(part_no))
  const { name } = page.ME!
  const { error } = await lines().insert({
    id: addition.id,
    stock_doc_id: loadId,
    distributor_id,
    ...product,
    qty_requested: qty,
    sort: Math.max(0, ...page.LINES.map(({ sort }) => sort)) + 1,
    added_at: new Date().toISOString(),
    note: `added at the warehouse${name ? ` by ${name}` : ''} ${rnToday()}`,
  })
  await reopen(loadId)
  // The load that was just read may show the new line.
  if (!ADDITIONS.includes(addition)) return
  // 23505: the line's id exists already, because an earlier press has saved it.
  if (!error || error.code === '23505') noteAdded(addition, { part_no, qty_requested: qty })
  else fail(whyNot('Could not add it', error.message))
}

async function addPartToLoad(): Promise<void> {
  const [typed, qty] = [typedIn('extraPart'), numberIn(boxOf('extraQty').value)]
  if (!typed) return sayAndFocus('Which part?', 'extraPart')
  if (!qty || qty < 0) return sayAndFocus('How many?', 'extraQty')
  // The box gets the focus before the request is sent: when the answer comes, somebody may be typing elsewhere, or the next part here.
  boxOf('extraPart').focus()
  boxOf('extraPart').select()
  const load = page.DOC!
  /** An earlier press for the same part. */
  const before = ADDITIONS.find(one => one.load === load.id && one.typed === typed)
  // Somebody has pressed again because the answer takes its time.
  if (before?.isUnderWay && before.qty === qty) return
  const isAgain = before && !before.isUnderWay
  const id = isAgain ? before.id : crypto.randomUUID()
  const addition: Addition = { id, load: load.id, typed, qty, isUnderWay: true }
  ADDITIONS = [...ADDITIONS.filter(one => !isAgain || one !== before), addition]
  await inTurn(() => add(load, addition)).finally(() => {
    addition.isUnderWay = false
    drawMissed()
  })
  // The second half of a double press must not count: the box is empty by now, so the page would ask which part to add.
  noteButtonSwap()
}

/** Saves the quantities of `additions`, which are lines added after the ticket was written, and marks these lines as pulled. */
async function savePulledAdditions(additions: PullLine[]): Promise<void> {
  // Only the quantities of these lines are saved, not those on the rest of the sheet.
  if (!(await savePulled(true, additions))) return
  const [pulledStamp, { id: loadId }] = [{ pulled_at: new Date().toISOString(), pulled_by: page.ME!.id }, page.DOC!]
  const answers = []
  for (const some of batches(additions))
    answers.push(
      // oxlint-disable-next-line fieldhand/one-way -- marks lines as pulled
      await lines()
        .update(pulledStamp)
        .in(
          'id',
          some.map(({ id }) => id),
        )
        .is('pulled_at', null)
        .select('id'),
    )
  const error = answers.find(answer => answer.error)?.error
  await reopen(loadId)
  // The lines of `additions` that this person has marked as pulled.
  const mine = page.LINES.filter(
    ({ id, pulled_by }) => pulled_by === page.ME!.id && additions.some(line => line.id === id),
  )
  // How many lines of `additions` are marked as pulled now.
  const n = Math.max(
    mine.length,
    answers.reduce((sum, { data }) => sum + (data?.length ?? 0), 0),
  )
  if (n === additions.length) return say(`${counted(n, 'addition')} pulled and folded into the sheet.`, 'ok')
  if (error) tell('addedMsg', whyNot('Could not mark them', error.message))
  else await reload()
}

async function markAddedPulled(): Promise<void> {
  const additions = page.LINES.filter(isUnpulledAddition)
  tell('addedMsg', '')
  if (!additions.length) return tell('addedMsg', 'Nothing waiting.')
  const blankWords = whyBlank(additions)
  if (blankWords) return tell('addedMsg', blankWords)
  const short = additions.filter(isShort).length
  const question = [
    `Mark ${counted(additions.length, 'addition')} pulled?`,
    additions.map(line => `${line.bill_no} — ${tidy(pulledQty(line))} of ${tidy(line.qty_requested)}`).join('\n'),
    short ? `${short} short of what was asked.` : '',
    'They move up into the sheet above.',
  ]
  if (await rnConfirm(question.filter(Boolean).join('\n\n'))) await withButtonsOff(() => savePulledAdditions(additions))
}

export function wireAdditions(): void {
  $('extraAdd').addEventListener('click', () => void addPartToLoad())
  // The button may be disabled, because the part before is still being added.
  $('extraQty').addEventListener('keydown', ({ key }) => {
    if (key === 'Enter') void addPartToLoad()
  })
  whenChanged(['load'], () => {
    lookForAdditions()
    drawMissed()
  })
  $('extraPart').addEventListener('input', drawMissed)
  $('extraMissed').addEventListener('click', ({ target }) => {
    ADDITIONS = ADDITIONS.filter(({ id }) => id !== (target as HTMLButtonElement).value)
    drawMissed()
  })
  $('addedPull').addEventListener('click', () => void markAddedPulled())
}
