// Writes the price lists and the products of a master price workbook into the database.
import { client } from '../../page/index.ts'
import { html, type Markup } from '../../theme/index.ts'
import { dataOrThrow } from '../reads.ts'
import type { Member, Parsed } from '../workbook/read.ts'
import { bold, inBatches, prog, say } from './log.ts'
import type { OnFile } from './on-file.ts'
import { productRows, type Columns, type Kept } from './rows.ts'

/** Writes the price lists. Answers their ids by their names. */
export async function writeLists(
  { lists, seenCols }: Parsed,
  onFile: OnFile,
  distributor_id: string,
): Promise<Map<string, string>> {
  const imported_at = new Date().toISOString()
  /** Whether the workbook has columns of spiffs. */
  const carriesSpiffs = seenCols.has('advi') || seenCols.has('tech')
  const rows = [...lists].map(([name, members]) => ({
    distributor_id,
    name,
    source_sheet: name,
    imported_at,
    ...(carriesSpiffs && { oem: isOem(name, members, onFile) }),
  }))
  const written = dataOrThrow(
    // oxlint-disable-next-line fieldhand/one-way -- an import: price lists
    await client.from('rn_price_lists').upsert(rows, { onConflict: 'distributor_id,name' }).select('id, name'),
  )
  say(html`  ${bold(written.length)} lists`, 'ok')
  prog(10)
  return new Map(written.map(({ id, name }) => [name, id]))
}

/**
 * Whether a price list is to be marked as one with spiffs (`oem`). It is if the workbook has a spiff for it. A list that has the mark already keeps
 * it if the workbook leaves any of its spiffs as it is on file or, without any on file, if the workbook has a blank column for spiffs.
 */
function isOem(name: string, members: Map<string, Member>, { lists, prices }: OnFile): boolean {
  const spiffsRead = [...members.values()].flatMap(({ advi, tech }) => [advi, tech])
  if (spiffsRead.some(spiff => typeof spiff === 'number')) return true
  /** The list of this name that is on file. */
  const known = lists.find(list => list.name === name)
  /** The prices on file for this list that have a spiff. */
  const spiffs = prices.filter(
    row => row.price_list_id === known?.id && (row.advisor_spiff !== null || row.tech_spiff !== null),
  )
  return !!known?.oem && spiffsRead.includes(spiffs.length ? undefined : null)
}

/** A product as the database has it after the import. */
export interface WrittenProduct {
  id: string
  part_no: string
  part_short: string | null
}

export async function writeProducts(
  parsed: Parsed,
  columns: Columns,
  { products }: OnFile,
  distributor_id: string,
): Promise<WrittenProduct[]> {
  say('Products…')
  /** `kept`: the values of the catalogue that stay in place of the workbook's. */
  const { rows, kept } = productRows(parsed, columns, products, distributor_id)
  sayKept(kept)
  const written: WrittenProduct[] = []
  await inBatches(rows, 400, [10, 45], async batch => {
    // oxlint-disable-next-line fieldhand/one-way -- an import: products, without curated short names
    const upsert = client.from('rn_products').upsert(batch, { onConflict: 'distributor_id,part_no' })
    written.push(...dataOrThrow(await upsert.select('id, part_no, part_short')))
  })
  say(html`  ${bold(rows.length)} products`, 'ok')
  return written
}

const joined = (items: Markup[]) => items.map((item, i) => html`${i > 0 && ', '}${item}`)

/** Tells in the log which values of the catalogue the import has left as they are. */
function sayKept({ shorts, values, cases }: Kept): void {
  const keptWords = (n: number, what: string) => html`  kept ${bold(n)} ${what}${n > 1 && 's'}`
  if (shorts.length) {
    const notes = shorts.map(({ part, kept }) => html`${part} keeps ${bold(kept)}`)
    say(
      html`${keptWords(shorts.length, 'curated short name')} the sheet would have overwritten — ${joined(notes)}`,
      'warn',
    )
  }
  if (values) {
    const why = 'a blank cell, or a tab without that column, never empties the catalogue'
    say(html`${keptWords(values, 'catalogue value')} the sheet left blank (${why})`)
  }
  if (cases.length) {
    const notes = cases
      .slice(0, 12)
      .map(({ part, kept, sheet }) => html`${part} keeps ${bold(kept)} a case (the sheet says ${sheet})`)
    const more = cases.length > 12 && ` and ${cases.length - 12} more`
    say(
      html`${keptWords(cases.length, 'case size')} already on file — ${joined(notes)}${
        more
      }. Change one in the Catalogue if the sheet is right.`,
      'warn',
    )
  }
}
