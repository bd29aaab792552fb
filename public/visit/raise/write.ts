// Writes the documents, one for each kind, and says what was made.
import { client, creation } from '../../page/index.ts'
import { rnDocName, rnKindWord } from '../../session/index.ts'
import { capital, counted } from '../../theme/index.ts'
import { keyOf } from '../catalogue.ts'
import { tidyQty, usd } from '../figures.ts'
import { customerNo, docGroupsOf, docHeadOf, docLineOf, type DocGroup, type PaperInputs } from '../paper/build.ts'
import { loadRequests } from '../requests/load.ts'
import { page, type Paper, type Visit } from '../state.ts'
import { refuse } from './outcome.ts'
import type { Billable } from './short.ts'

export interface Made extends DocGroup {
  id: string
}

/** The document that keeps a group from being raised again. What is thrown away stands on one for each of its books. */
async function standingFor(groups: DocGroup[], standing: Paper[]): Promise<(group: DocGroup) => Paper | undefined> {
  const books = new Map<string, string | null>()
  if (standing.length && groups.some(({ product_kind }) => product_kind)) {
    const { data } = await client
      .from('rn_invoices')
      .select('id, product_kind')
      .in(
        'id',
        standing.map(({ id }) => id),
      )
    for (const { id, product_kind } of data ?? []) books.set(id, product_kind === 'product' ? null : product_kind)
  }
  return ({ kind, product_kind }) =>
    standing.find(
      doc => doc.kind === kind && (kind !== 'product' || (books.get(doc.id) ?? null) === (product_kind ?? null)),
    )
}

async function write(
  visit: Visit,
  { kind, product_kind, lines }: DocGroup,
  inputs: PaperInputs,
  forDelivery: boolean,
): Promise<string> {
  const id = crypto.randomUUID()
  // From here on there may be paper that this device could not tell of without signal.
  Object.assign(page, { PAPER_LIVE_EMPTY: false, BORN_HERE: false })
  const head = await client
    .from('rn_invoices')
    .insert({
      ...docHeadOf(visit, inputs),
      id,
      ...(product_kind && { product_kind }),
      kind,
      customer_no: customerNo(kind, inputs.st),
      ...(forDelivery && kind !== 'credit' && { status: 'ordered', ordered_at: new Date().toISOString() }),
    })
    .select('id')
  const why = creation(head)
  if (why) throw refuse(`Could not raise: ${why}`)
  const written = await client
    .from('rn_invoice_lines')
    .insert(lines.map((line, sort) => ({ ...line, id: crypto.randomUUID(), invoice_id: id, sort })))
    .select('id')
  const failed = creation(written, lines.length)
  if (failed) {
    // Lines that got no answer may stand. The document stays, and the next press brings it up to date.
    if (written.status) await client.from('rn_invoices').delete().eq('id', id)
    throw refuse(`Could not write the lines: ${failed}`)
  }
  return id
}

function saidOf({ kind, product_kind, lines }: DocGroup): string {
  const n = counted(lines.length, 'line')
  if (kind === 'oem') return `OEM slip, ${n}`
  const unpriced = lines.filter(({ unit_price }) => unit_price === null)
  const total = lines.reduce(
    (sum, { qty, unit_price, unit_incentive }) =>
      sum + (unit_price === null ? 0 : qty * (Number(unit_price) + Number(unit_incentive ?? 0))),
    0,
  )
  return `${product_kind ? `${product_kind} write-off` : rnKindWord(kind)}, ${n}, ${usd(Math.abs(total))}${
    unpriced.length ? ` (${unpriced.length} with no price: ${unpriced.map(({ part_no }) => part_no).join(', ')})` : ''
  }`
}

/** Arrived special orders are billed by now; the database marks them with their paper. */
async function arrivedWords(billable: Billable[], made: Made[]): Promise<string> {
  const onPaper = new Set(made.flatMap(({ lines }) => lines.map(({ visit_line_id }) => visit_line_id)))
  const arrived = billable
    .filter(({ id, ordered }) => onPaper.has(id) && ordered! > 0)
    .flatMap(line => page.ARRIVED.get(keyOf(line.part_no)) ?? [])
  if (!arrived.length) return ''
  await loadRequests()
  return ` Special order delivered off the request: ${arrived.map(({ qty, part_no }) => `${tidyQty(Number(qty))} × ${part_no}`).join('; ')}.`
}

export interface Raised {
  made: Made[]
  said: string
}

/** What goes onto paper, and what there is already to say of it. */
export interface Order {
  visit: Visit
  billable: Billable[]
  standing: Paper[]
  forDelivery: boolean
  specialNote: string
}

export async function writeDocuments(
  { visit, billable, standing, forDelivery, specialNote }: Order,
  inputs: PaperInputs,
): Promise<Raised> {
  const groups = docGroupsOf(
    billable.map((line, i) => docLineOf(line, i, inputs)),
    inputs,
  )
  const standsFor = await standingFor(groups, standing)
  const [made, stood]: [Made[], string[]] = [[], []]
  for (const group of groups) {
    const doc = standsFor(group)
    if (doc) {
      stood.push(
        `the ${rnDocName(doc)} already stands for this call (${doc.status}), so its ${counted(group.lines.length, 'line')} ${
          group.lines.length > 1 ? 'were' : 'was'
        } not raised again`,
      )
    } else {
      made.push({ ...group, id: await write(visit, group, inputs, forDelivery) })
    }
  }
  const stoodNote = stood.length ? ` ${capital(stood.join('; '))}.` : ''
  if (!made.length) return { made, said: `Nothing new to raise.${stoodNote}${specialNote}` }
  const creditNote =
    forDelivery && made.some(({ kind }) => kind === 'credit')
      ? ' The credit memo was NOT sent to the warehouse — it is a draft on the Invoices tab; issue and sign it when the product is taken back.'
      : ''
  const arrived = await arrivedWords(billable, made)
  return {
    made,
    said: `${forDelivery ? 'Sent to the warehouse' : 'Generated'} — ${made.map(saidOf).join(' · ')}.${creditNote}${stoodNote}${specialNote}${arrived}`,
  }
}
