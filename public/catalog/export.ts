// Takes the prices in force away as a workbook, which the import reads back.
import { rnFetchAll } from '../data/index.ts'
import { loadXlsx, rnToday, saveWorkbook } from '../session/index.ts'
import { $ } from '../theme/index.ts'
import { masterWorkbook } from './export-sheets.ts'
import { readCatalogue } from './load.ts'
import { client, page, wordsOf } from './state.ts'

function say(message: string, tone: 'ok' | 'bad' | 'busy'): void {
  $('exportMsg').textContent = message
  $('exportMsg').className = `msg ${tone}`
}

export async function exportMaster(): Promise<void> {
  const button = $<HTMLButtonElement>('exportBtn')
  button.disabled = true
  say('Reading the prices in force…', 'busy')
  try {
    say(await exported(), 'ok')
  } catch (error) {
    say(`Could not export: ${error instanceof Error ? error.message : String(error)}`, 'bad')
  }
  button.disabled = false
}

async function exported(): Promise<string> {
  await loadXlsx()
  // A workbook without some of the products would look like all of them.
  if (page.UNREAD !== null) await readCatalogue()
  if (page.UNREAD !== null) throw new Error(page.UNREAD)
  const columns = 'id, price_list_id, product_id, price, price_source, advisor_spiff, tech_spiff, effective_from'
  const { data, error } = await rnFetchAll(() => client.from('rn_current_prices').select(columns), ['price_list_id', 'product_id'])
  if (error) throw new Error(wordsOf(error))
  const { sheets, lists, products, prices } = masterWorkbook(page.PRODUCTS, page.LISTS, data)
  if (!lists) throw new Error('no price sheet you can see holds a price')
  await saveWorkbook(`master-price-list-${rnToday()}.xlsx`, sheets)
  return `Exported ${lists} price sheet${lists === 1 ? '' : 's'}, ${products} products, ${prices} prices in force today.`
}
