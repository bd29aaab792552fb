// "Apply to database": writes a workbook, table by table. Every step can be taken again: what stands already is written over with itself.
import { tell } from '../../page/index.ts'
import { $ } from '../../theme/index.ts'
import { page } from '../state.ts'
import type { Parsed } from '../workbook/read.ts'
import { writeLists, writeProducts } from './catalogue.ts'
import { writeContents } from './contents.ts'
import { openLog, prog, say } from './log.ts'
import { writeMemberships, writeOemPrices } from './prices.ts'
import { columnsToWrite } from './rows.ts'
import { bySpelling } from '../forecast.ts'

async function apply(parsed: Parsed): Promise<void> {
  const distributor = page.ME?.distributor_id
  if (!distributor) throw new Error('No distributor on your profile')
  const columns = columnsToWrite(parsed)
  const lists = await writeLists(parsed, distributor)
  const products = await writeProducts(parsed, columns, distributor)
  const named = bySpelling(products)
  await writeContents(parsed, columns, new Map(products.map(({ part_no, id }) => [part_no, id])), named, distributor)
  await writeMemberships(parsed, lists, named, distributor)
  if (parsed.withPricing && parsed.oem.size) await writeOemPrices(parsed, named)
  prog(100)
  say('Done.', 'ok')
}

async function applyNow(): Promise<void> {
  const parsed = page.PARSED
  if (!parsed) return
  const button = $<HTMLButtonElement>('apply')
  const choices = ['choices', 'tabs', 'again'].map(id => $<HTMLFieldSetElement | HTMLButtonElement>(id))
  const busy = (on: boolean) => { for (const part of choices) part.disabled = on }
  button.disabled = true
  busy(true)
  page.IN_FORCE = null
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
  busy(false)
}

export function wireApply(): void {
  $('apply').addEventListener('click', () => void applyNow())
}
