// Parts that a rep asks for by phone after the load ticket was written. Each is a line of its own, and is fetched in the warehouse separately.
import { batches } from '../../data/index.ts'
import { boxOf, client, enterPresses, tell, typedIn } from '../../page/index.ts'
import { numberIn, partKey, rnToday, tidy } from '../../session/index.ts'
import { $, counted, noteButtonSwap, rnConfirm } from '../../theme/index.ts'
import { page, whenChanged } from '../state.ts'
import { isShort, isUnpulledAddition, pulledQty, whyBlank, type PullLine } from './lines.ts'
import { reload, reopen } from './open.ts'
import { savePulled } from './save.ts'
import { isEditable } from './sheet.ts'
import { say, withButtonsOff } from './writing.ts'

/** The table with the lines of all loads. */
const lines = () => client.from('rn_stock_doc_lines')

/** A part that is being added. `typed`: its number as somebody has typed it; `part_no`: as the catalogue spells it. */
interface Addition {
  id: string
  typed: string
  part_no: string
  qty: number
  /** A line that the load has for the same part already. */
  twin?: PullLine
}

/** The line that is being added, by load. It keeps its id until it is known to be saved, so that nothing is added twice after a lost answer. */
const UNANSWERED = new Map<string, Addition>()

function sayAndFocus(words: string, box: string): void {
  tell('extraMsg', words)
  $(box).focus()
}

/** The product that a typed number means. Null if there is not exactly one, which the person is told. */
async function lookUp(typed: string) {
  const { data, error } = await client
    .from('rn_part_canon')
    .select('part_no, product_id, ambiguous')
    .eq('distributor_id', page.DOC!.distributor_id)
    .eq('k', partKey(typed))
    .limit(1)
    .maybeSingle()
  if (data && !data.ambiguous) return { part_no: data.part_no!, product_id: data.product_id! }
  tell(
    'extraMsg',
    error
      ? `Could not look it up: ${error.message}`
      : data
        ? `Two products answer to "${typed}" — type the full number.`
        : `Nothing in the catalogue answers to "${typed}".`,
  )
  return null
}

/** Says that a part is on the load. `savedQty`: the quantity on file, which may be that of an earlier press. */
function noteAdded(load: string, { typed, part_no, qty, twin }: Addition, savedQty = qty): void {
  UNANSWERED.delete(load)
  // The boxes are emptied only if nobody is typing the next part already.
  if (typedIn('extraPart') === typed) for (const box of ['extraPart', 'extraQty']) boxOf(box).value = ''
  if (savedQty !== qty) tell('extraMsg', `${part_no} was already added: ${tidy(savedQty)} of it.`)
  else
    tell(
      'extraMsg',
      `${part_no} added${twin ? ` as a second line — ${tidy(twin.qty_requested)} was already on this load` : ''}.`,
      'ok',
    )
}

/** Called when the load was read again: an addition whose save got no answer may turn out to be on it. */
function lookForAddition(): void {
  const { id } = page.DOC!
  const addition = UNANSWERED.get(id)
  const there = page.LINES.find(line => line.id === addition?.id)
  if (there) noteAdded(id, addition!, there.qty_requested)
}

/** Adds a part to the load, by the number that was typed. */
async function add(typed: string, qty: number): Promise<void> {
  const { id: loadId, distributor_id } = page.DOC!
  tell('extraMsg', 'Looking it up…', 'busy')
  const product = await lookUp(typed)
  if (!product) return
  const { part_no } = product
  // An earlier addition to this load that got no answer.
  const before = UNANSWERED.get(loadId)
  const id = before?.typed === typed ? before.id : crypto.randomUUID()
  const addition = {
    id,
    typed,
    part_no,
    qty,
    twin: page.LINES.find(line => partKey(line.part_no) === partKey(part_no)),
  }
  UNANSWERED.set(loadId, addition)
  const { name } = page.ME!
  const { error } = await lines().insert({
    id,
    stock_doc_id: loadId,
    distributor_id,
    ...product,
    qty_requested: qty,
    sort: Math.max(0, ...page.LINES.map(({ sort }) => sort)) + 1,
    added_at: new Date().toISOString(),
    note: `added at the warehouse${name ? ` by ${name}` : ''} ${rnToday()}`,
  })
  await reopen(loadId)
  // 23505: the line's id exists already, because an earlier press has saved it.
  if (UNANSWERED.has(loadId) && (!error || error.code === '23505')) noteAdded(loadId, addition)
  if (!UNANSWERED.has(loadId)) return
  const words = `Could not add it: ${error!.message}`
  if (isEditable()) tell('extraMsg', words)
  else say(words)
}

async function addPartToLoad(): Promise<void> {
  const [typed, qty] = [typedIn('extraPart'), numberIn(boxOf('extraQty').value)]
  if (!typed) return sayAndFocus('Which part?', 'extraPart')
  if (!qty || qty < 0) return sayAndFocus('How many?', 'extraQty')
  // The box gets the focus before the request is sent: when the answer comes, somebody may be typing elsewhere.
  boxOf('extraPart').focus()
  boxOf('extraPart').select()
  await withButtonsOff(() => add(typed, qty))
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
  if (error) tell('addedMsg', `Could not mark them: ${error.message}`)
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
  enterPresses('extraQty', 'extraAdd')
  whenChanged(['load'], lookForAddition)
  $('addedPull').addEventListener('click', () => void markAddedPulled())
}
