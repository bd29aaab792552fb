// What the kits of a workbook contain.
import { lots } from '../../data/index.ts'
import { client } from '../../page/index.ts'
import { html } from '../../theme/index.ts'
import { given } from '../reads.ts'
import type { Parsed } from '../workbook/read.ts'
import { bold, prog, say } from './log.ts'
import { componentRows, type Columns } from './rows.ts'

export async function writeContents(
  parsed: Parsed, { judgesKits }: Columns, parents: Map<string, string>, named: Map<string, string>, distributor_id: string,
): Promise<void> {
  say('Kit contents…')
  if (judgesKits) {
    for (const ids of lots([...parents.values()])) {
      given(await client.from('rn_product_components').delete().eq('distributor_id', distributor_id).in('parent_id', ids))
    }
    const { rows, clashes } = componentRows(parsed, parents, named, distributor_id)
    if (clashes.length) {
      const some = `${clashes.slice(0, 8).join(', ')}${clashes.length > 8 ? '…' : ''}`
      say(`  ${clashes.length} component(s) skipped, two parts claiming one slot: ${some}`, 'warn')
    }
    for (const batch of lots(rows, 500)) given(await client.from('rn_product_components').insert(batch))
    say(html`  ${bold(rows.length)} components`, 'ok')
  } else {
    say(`  skipped — this sheet has ${parsed.seenCols.has('contains')
      ? 'Contains but no description, so a repeat of the description cannot be told from a real BOM' : 'no Contains column'}`, 'warn')
  }
  prog(60)
}
