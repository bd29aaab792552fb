// Reads the documents that the check-in sheet has handed over to be printed.
import { batches, rnFetchAll, type Row } from '../data/index.ts'
import { client } from '../page/index.ts'
import { rnPaperHtml, rnPaperPayments, type Letterhead } from '../paper/index.ts'
import { rnDocTitle, rnVoid } from '../session/index.ts'
import { device, parsed, type Markup } from '../theme/index.ts'

/** What the check-in sheet has left on the device for this page. */
interface Pack {
  /** The documents to print, in the order in which the check-in sheet lists them. */
  ids: string[]
  /** The check-in sheet's address. */
  from?: string
  /** What the page says it prints, such as the week. */
  label?: string
}

/** Takes over what is to be printed, and deletes it from the device: read a second time, it would print a week that may have changed. */
export function takePack(): Partial<Pack> {
  const pack = parsed<Partial<Pack>>(device.read('rn.printPack'))
  device.remove('rn.printPack')
  return pack ?? {}
}

/** Reads some of the documents. If not all lines can be read, it answers none: half a document would pass for a whole one. */
async function readLot(ids: string[]): Promise<{ doc: Row<'rn_invoices'>; lines: Row<'rn_invoice_lines'>[] }[]> {
  const [docs, lines] = await Promise.all([
    client.from('rn_invoices').select('*').in('id', ids),
    rnFetchAll(() => client.from('rn_invoice_lines').select('*').in('invoice_id', ids).order('sort')),
  ])
  if (docs.error || lines.error) return []
  return docs.data.map(doc => ({ doc, lines: lines.data.filter(({ invoice_id }) => invoice_id === doc.id) }))
}

/**
 * The names of the people who delivered the documents' goods, by their ids. A function of the database answers them, because the signed-in person
 * often can't read other people's profiles.
 */
async function deliverers(docs: Row<'rn_invoices'>[]): Promise<Map<string | null, string | null>> {
  const ids = [...new Set(docs.flatMap(({ delivered_by }) => delivered_by ?? []))]
  const names = await Promise.all(ids.map(id => client.rpc('rn_person_name', { p_id: id }, { get: true })))
  return new Map(ids.map((id, i) => [id, names[i]!.data]))
}

/**
 * The printed sheets, in the order of `ids`, without those that could not be read. Documents that were voided since the check-in sheet was read get
 * no sheet, because on paper they would pass for valid ones. `voided` names them.
 */
export async function sheetsOf(ids: string[], dist: Letterhead): Promise<{ sheets: Markup[]; voided: string[] }> {
  const papers = (await Promise.all(batches(ids).map(readLot))).flat()
  const valid = papers.filter(({ doc }) => !rnVoid(doc))
  const docs = valid.map(({ doc }) => doc)
  const [names] = await Promise.all([deliverers(docs), rnPaperPayments(client, docs).catch(() => {})])
  const sheets = new Map(
    valid.map(({ doc, lines }) => [
      doc.id,
      rnPaperHtml({ ...doc, delivered_by_name: names.get(doc.delivered_by) }, lines, dist),
    ]),
  )
  return {
    sheets: ids.flatMap(id => sheets.get(id) ?? []),
    voided: papers.flatMap(({ doc }) => (rnVoid(doc) ? rnDocTitle(doc) : [])),
  }
}
