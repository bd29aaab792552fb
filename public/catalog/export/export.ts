// Exports the prices in force as a workbook, which the Import page can read.
import { rnFetchAll } from '../../data/index.ts'
import { client, tell, withButtonOff } from '../../page/index.ts'
import { loadXlsx, rnToday, saveWorkbook } from '../../session/index.ts'
import { $, counted } from '../../theme/index.ts'
import { readCatalogue } from '../load.ts'
import { priceColumns } from '../prices.ts'
import { page } from '../state.ts'
import { masterWorkbook } from './sheets.ts'

async function exportMaster(): Promise<void> {
  tell('exportMsg', 'Reading the prices in force…', 'busy')
  try {
    tell('exportMsg', await writeWorkbook(), 'ok')
  } catch (error) {
    tell('exportMsg', `Could not export: ${error instanceof Error ? error.message : String(error)}`)
  }
}

async function writeWorkbook(): Promise<string> {
  await loadXlsx()
  // Without the whole catalogue there is no export: nobody could tell from the workbook that products are missing.
  if (page.UNREAD !== null) await readCatalogue()
  if (page.UNREAD !== null) throw new Error(page.UNREAD)
  // The prices in force on all lists, and the parts of all kits.
  const [inForce, contents] = await Promise.all([
    rnFetchAll(() => client.from('rn_current_prices').select(priceColumns), ['price_list_id', 'product_id']),
    rnFetchAll(() =>
      client.from('rn_product_components').select('parent_id, component_part_no, qty, position, resolved_id'),
    ),
  ])
  const error = inForce.error ?? contents.error
  if (error) throw new Error(error.message)
  const { sheets, lists, products, prices } = masterWorkbook(page.PRODUCTS, page.LISTS, inForce.data, contents.data)
  if (!lists) throw new Error('no price sheet you can see holds a price')
  await saveWorkbook(`master-price-list-${rnToday()}.xlsx`, sheets)
  return `Exported ${counted(lists, 'price sheet')}, ${products} products, ${prices} prices in force today.`
}

export function wireExport(): void {
  $('exportBtn').addEventListener('click', () => void withButtonOff('exportBtn', null, exportMaster))
}
