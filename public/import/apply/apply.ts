// "Apply to database": writes what was read from a workbook into the database, table by table. Every step can be repeated, and touches only what
// differs.
import { guardUnsavedWork, tell } from '../../page/index.ts'
import { $ } from '../../theme/index.ts'
import { bySpelling } from '../forecast.ts'
import { page } from '../state.ts'
import type { Parsed } from '../workbook/read.ts'
import { writeLists, writeProducts } from './catalogue.ts'
import { writeContents } from './contents.ts'
import { openLog, prog, say } from './log.ts'
import { readOnFile } from './on-file.ts'
import { writeMemberships, writeOemPrices } from './prices.ts'
import { columnsToWrite } from './rows.ts'

async function apply(parsed: Parsed): Promise<void> {
  const distributorId = page.ME?.distributor_id
  if (!distributorId) throw new Error('No distributor on your profile')
  /** Which columns of the catalogue the import writes. */
  const columns = columnsToWrite(parsed)
  say('Price lists…')
  /** What the catalogue held before the import. */
  const onFile = await readOnFile(parsed, distributorId)
  /** The ids of the price lists, by name. */
  const lists = await writeLists(parsed, onFile, distributorId)
  /** The workbook's products, as the catalogue has them now. */
  const products = await writeProducts(parsed, columns, onFile, distributorId)
  /** The ids of the products, by part number and by short number. */
  const productIds = bySpelling(products)
  await writeContents(parsed, columns, onFile, products, distributorId)
  await writeMemberships(parsed, lists, productIds, onFile.prices, distributorId)
  if (parsed.withPricing && parsed.oem.size) await writeOemPrices(parsed, productIds)
  prog(100)
  say('Done.', 'ok')
}

/** Whether the import writes just now. Whoever leaves the page meanwhile is asked first. */
let isWriting = false

async function applyNow(): Promise<void> {
  const parsed = page.PARSED
  if (!parsed) return
  const button = $<HTMLButtonElement>('apply')
  const controls = ['choices', 'tabs', 'again'].map(id => $<HTMLFieldSetElement | HTMLButtonElement>(id))
  const setBusy = (on: boolean) => {
    for (const part of controls) part.disabled = on
    isWriting = on
  }
  button.disabled = true
  setBusy(true)
  page.PRICES_ON_FILE = null
  openLog()
  tell('applyMsg', '')
  try {
    await apply(parsed)
    tell('applyMsg', 'Imported', 'ok')
  } catch (error) {
    say(`FAILED: ${error instanceof Error ? error.message : String(error)}`, 'bad')
    say('Nothing further was written. Fix the cause and run it again — the import is repeatable.')
    tell('applyMsg', 'Failed')
    button.disabled = false
  }
  setBusy(false)
}

export function wireApply(): void {
  guardUnsavedWork({ isDirty: () => isWriting })
  $('apply').addEventListener('click', () => void applyNow())
}
