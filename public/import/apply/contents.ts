// Writes into the catalogue what the kits of a master price workbook contain.
import { batches } from '../../data/index.ts'
import { client, deleteRefusal } from '../../page/index.ts'
import { byKit, kitChanges, partLayers, resolvePart } from '../../session/index.ts'
import { html } from '../../theme/index.ts'
import { dataOrThrow } from '../reads.ts'
import type { Parsed } from '../workbook/read.ts'
import type { WrittenProduct } from './catalogue.ts'
import { bold, prog, say } from './log.ts'
import type { OnFile } from './on-file.ts'
import { componentRows, kitWords, type Columns } from './rows.ts'

export async function writeContents(
  parsed: Parsed,
  { judgesKits }: Columns,
  onFile: OnFile,
  written: WrittenProduct[],
  distributor_id: string,
): Promise<void> {
  say('Kit contents…')
  if (judgesKits) {
    /** The ids of the workbook's products, by part number. */
    const parents = new Map(written.map(({ part_no, id }) => [part_no, id]))
    /** `clashes`: the parts that are left out because another part of the kit has the same place. */
    const { rows, clashes } = componentRows(
      parsed,
      parents,
      resolverOf(onFile, written),
      distributor_id,
      onFile.keptKits,
    )
    if (clashes.length) {
      const some = `${clashes.slice(0, 8).join(', ')}${clashes.length > 8 ? '…' : ''}`
      say(`  ${clashes.length} component(s) skipped, two parts claiming one slot: ${some}`, 'warn')
    }
    await replaceContents(onFile.kits, [...parents.values()], rows)
    // The workbook's own words for a kit's contents are saved last. The next import skips a kit if these words are on file already, so its contents
    // have to be there before them.
    for (const batch of batches(kitWords(parsed, distributor_id, onFile.keptKits), 400))
      // oxlint-disable-next-line fieldhand/one-way -- an import: what the workbook says about kits
      dataOrThrow(await client.from('rn_products').upsert(batch, { onConflict: 'distributor_id,part_no' }))
    say(html`  ${bold(rows.length)} components`, 'ok')
  } else {
    const why = parsed.seenCols.has('contains')
      ? 'Contains but no description, so a repeat of the description cannot be told from a real BOM'
      : 'no Contains column'
    say(`  skipped — this sheet has ${why}`, 'warn')
  }
  prog(60)
}

/** Finds the product that a part number in a kit's contents means. All of the catalogue is searched, because the workbook may lack the product. */
function resolverOf({ products }: OnFile, written: WrittenProduct[]): (part: string) => string | null {
  const all = new Map<string, WrittenProduct>([...products, ...written].map(product => [product.part_no, product]))
  /** The products by their spellings, for `resolvePart`. */
  const layers = partLayers([...all.values()].sort((a, b) => (a.part_no < b.part_no ? -1 : 1)))
  return part => resolvePart(layers, part)?.id ?? null
}

/** Makes `rows` the contents of the kits. `kits`: their contents on file. `parents`: the ids of all products of the workbook. */
async function replaceContents(
  kits: OnFile['kits'],
  parents: string[],
  rows: ReturnType<typeof componentRows>['rows'],
): Promise<void> {
  /** What each kit is to contain, by the kit's id. */
  const wanted = byKit(rows)
  /** For each product, which contents are to be written and which deleted. */
  const changes = parents.map(parent => kitChanges(kits.get(parent) ?? [], wanted.get(parent) ?? []))
  for (const batch of batches(
    changes.flatMap(change => change.written),
    500,
  )) {
    // oxlint-disable-next-line fieldhand/one-way -- an import: contents of kits
    dataOrThrow(await client.from('rn_product_components').upsert(batch, { onConflict: 'parent_id,position' }))
  }
  for (const ids of batches(changes.flatMap(change => change.surplus.map(({ id }) => id)))) {
    const readLeft = () => client.from('rn_product_components').select('id').in('id', ids)
    const refused = await deleteRefusal(
      // oxlint-disable-next-line fieldhand/one-way -- an import: contents that a kit no longer has
      await client.from('rn_product_components').delete().in('id', ids).select('id'),
      ids.length,
      readLeft,
    )
    if (refused) throw new Error(refused)
  }
}
