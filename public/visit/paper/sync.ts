// Writes the saved sheet onto paper that is still the rep's own, so that nobody pulls or signs for an older order.
import { isLive, lots, type CallLine, type Row } from '../../data/index.ts'
import { client, creation, refusal, removal } from '../../page/index.ts'
import { rnDocTitle, rnKindWord, tidy } from '../../session/index.ts'
import { keyOf } from '../catalogue.ts'
import { keepRequests, readRequests } from '../requests/load.ts'
import { page, type Account, type Paper, type Visit } from '../state.ts'
import { docLineOf, type PaperInputs, type Product } from './build.ts'
import { paperInputs } from './inputs.ts'
import { keepPaper, readPaper } from './load.ts'
import { docNamed, inOthersHands } from './standing.ts'

type OnDoc = Pick<Row<'rn_invoice_lines'>, 'id' | 'visit_line_id' | 'part_no' | 'qty' | 'sort' | 'note'>

/** Ends the writing; what was written until then stands. */
const stopped = (why: string) => new Error(why)

/** Still the rep's own to change. */
export const isFree = (doc: Paper) =>
  doc.ordered_at
    ? doc.kind !== 'credit' && !inOthersHands(doc)
    : doc.status === 'draft' && (doc.kind !== 'credit' || !inOthersHands(doc))

/** Its order belongs on paper of this kind. */
const kindBy =
  (prodBy: Map<string, Product>) =>
  ({ ordered, product_id }: CallLine) =>
    Number(ordered) < 0 ? 'credit' : prodBy.get(product_id ?? '')?.oem ? 'oem' : 'product'

/** A line of the sheet and the document's line for it, which may be written under another number. */
function partnerOf(line: CallLine, onDoc: OnDoc[], prodBy: Map<string, Product>): OnDoc | undefined {
  const numbers = [line.part_no, prodBy.get(line.product_id ?? '')?.bill_no].map(keyOf).filter(Boolean)
  return (
    onDoc.find(({ visit_line_id }) => visit_line_id === line.id) ??
    numbers.map(key => onDoc.find(({ part_no }) => keyOf(part_no) === key)).find(Boolean)
  )
}

/** Answers what was changed on the document, in words. */
async function writeOnto(doc: Paper, lines: CallLine[], inputs: PaperInputs): Promise<string[]> {
  const table = () => client.from('rn_invoice_lines')
  const read = await table()
    .select('id, visit_line_id, part_no, qty, sort, note')
    .eq('invoice_id', doc.id)
    .order('sort')
  if (read.error) throw stopped(` ${rnDocTitle(doc)} could NOT be read: ${read.error.message}`)
  const left = new Set(read.data)
  const changes: string[] = []
  let sort = read.data.length
  for (const line of lines) {
    const there = partnerOf(line, [...left], inputs.prodBy)
    const qty = Number(line.ordered)
    if (!there) {
      const made = docLineOf(line, sort++, inputs)
      const why = creation(
        await table()
          .insert({ ...made, id: crypto.randomUUID(), invoice_id: doc.id })
          .select('id'),
      )
      if (why) throw stopped(` ${rnDocTitle(doc)}: ${made.part_no} could NOT be added — ${why}`)
      changes.push(
        `${made.part_no} added, ${tidy(qty)}${!made.oem && made.unit_price === null ? ' (no price on file)' : ''}`,
      )
      continue
    }
    left.delete(there)
    if (Number(there.qty) !== qty) {
      // The rep has asked anew: what an earlier pick was short of counts no more.
      const change = { qty, qty_asked: null, short_note: null, visit_line_id: line.id }
      const why = refusal(await table().update(change).eq('id', there.id).select('id'))
      if (why) throw stopped(` ${rnDocTitle(doc)}: ${there.part_no} could NOT be changed — ${why}`)
      changes.push(`${there.part_no} ${tidy(Number(there.qty))} → ${tidy(qty)}`)
    }
    if ((there.note ?? '') !== (line.note ?? '')) {
      const why = refusal(await table().update({ note: line.note }).eq('id', there.id).select('id'))
      if (why) throw stopped(` ${rnDocTitle(doc)}: ${there.part_no}'s note could NOT be changed — ${why}`)
    }
  }
  for (const some of lots([...left])) {
    const ids = some.map(({ id }) => id)
    const why = await removal(await table().delete().in('id', ids).select('id'), ids.length, () =>
      table().select('id').in('id', ids),
    )
    if (why)
      throw stopped(
        ` ${rnDocTitle(doc)}: ${some.map(({ part_no }) => part_no).join(', ')} could NOT be taken off — ${why}`,
      )
    for (const { part_no } of some) changes.push(`${part_no} taken off`)
  }
  return changes
}

/** What documents that are out of the rep's hands go on saying, though the sheet says something else by now. */
async function fixedNotes(docs: Paper[], wanted: CallLine[]): Promise<string> {
  const notes = await Promise.all(
    docs.map(async doc => {
      const { data, error } = await client
        .from('rn_invoice_lines')
        .select('visit_line_id, part_no, qty')
        .eq('invoice_id', doc.id)
      if (error) throw stopped(` ${rnDocTitle(doc)} could NOT be read: ${error.message}`)
      const others = data.filter(({ visit_line_id, part_no, qty }) =>
        wanted.some(
          line =>
            (line.id === visit_line_id || keyOf(line.part_no) === keyOf(part_no)) &&
            Number(line.ordered) !== Number(qty),
        ),
      )
      const says = others.map(({ part_no, qty }) => `${part_no} ${tidy(Number(qty))}`).join(', ')
      return says && ` The ${docNamed(doc)} is fixed and still says ${says}.`
    }),
  )
  return notes.some(Boolean) ? `${notes.join('')} To add to the fixed lines, start a new order.` : ''
}

async function sync(visit: Visit, account: Account): Promise<string> {
  const unchecked = (why: string) => stopped(` The delivery paper could NOT be checked: ${why}`)
  const paper = await readPaper(visit.id)
  if (paper.error) throw unchecked(paper.error)
  if (page.VISIT === visit) keepPaper(paper)
  const free = paper.docs.filter(isFree).sort((a, b) => Number(!a.ordered_at) - Number(!b.ordered_at))
  const fixed = paper.docs.filter(inOthersHands)
  if (!free.length && !fixed.length) return ''
  const read = await client.from('rn_visit_lines').select('*').eq('visit_id', visit.id!).order('sort')
  if (read.error || !isLive(read)) throw unchecked(read.error?.message ?? 'no signal')
  const ordered = read.data.filter(line => Number(line.ordered))
  const [inputs, requests] = await Promise.all([paperInputs(account, ordered), readRequests(account.id, visit.id)])
  const why = inputs.error ?? requests.error
  if (why) throw unchecked(why)
  if (page.VISIT === visit) keepRequests(requests)
  const arrived = new Set(requests.arrived.map(({ part_no }) => keyOf(part_no)))
  const kindOf = kindBy(inputs.prodBy)
  const wanted = ordered.filter(
    line =>
      Number(line.ordered) < 0 ||
      !inputs.prodBy.get(line.product_id ?? '')?.special_order ||
      arrived.has(keyOf(line.part_no)),
  )

  const notes: string[] = []
  // A write-off may stand on several documents of one kind: which line goes on which is not to be told from here.
  const several = [...new Set(free.map(({ kind }) => kind))].filter(
    kind => free.filter(doc => doc.kind === kind).length > 1,
  )
  for (const doc of free.filter(({ kind }) => !several.includes(kind))) {
    const own = wanted.filter(line => kindOf(line) === doc.kind)
    const changes = await writeOnto(doc, own, inputs)
    if (changes.length)
      notes.push(
        `${rnDocTitle(doc)}: ${changes.join(', ')}${own.length ? '' : ' — it now carries NOTHING; void it on the Invoices tab'}`,
      )
  }
  if (several.length) {
    notes.push(
      `this call has more than one ${several.map(rnKindWord).join(' and ')} still open, so those were left as they are — check them on the Invoices tab`,
    )
  }
  const hasCredit = paper.docs.some(({ kind }) => kind === 'credit')
  const isFixed = (line: CallLine) => fixed.includes(paper.by.get(line.id) ?? paper.by.get(keyOf(line.part_no))!)
  const stranded = wanted.filter(
    line =>
      !isFixed(line) && !free.some(({ kind }) => kind === kindOf(line)) && !(hasCredit && kindOf(line) === 'credit'),
  )
  if (stranded.length) {
    const [are, them] = stranded.length > 1 ? ['are', 'them'] : ['is', 'it']
    notes.push(
      `${stranded.map(({ part_no }) => part_no).join(', ')} ${are} on no document yet — press Invoice or Submit for delivery to raise ${them}`,
    )
  }
  const updated = notes.length ? ` Delivery paper updated — ${notes.join('; ')}.` : ''
  const stays = await fixedNotes(fixed, wanted.filter(isFixed))
  if (stays) throw stopped(updated + stays)
  return updated
}

export interface Synced {
  note: string
  /** The paper says something else than the sheet. */
  failed: boolean
}

/** Answers what to say after "Saved."; a failure is said there, too, since the save itself stands. The rep may be at another store by then. */
export async function syncPaper(visit: Visit, account: Account): Promise<Synced> {
  try {
    return { note: await sync(visit, account), failed: false }
  } catch (error) {
    const why = error instanceof Error ? error.message : String(error)
    return { note: why.startsWith(' ') ? why : ` The delivery paper could NOT be updated: ${why}`, failed: true }
  }
}
