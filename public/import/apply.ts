// Writes a workbook, table by table. Every step can be taken again: what stands already is written over with itself.
import { lots } from '../data/index.ts'
import { html, type Markup } from '../theme/index.ts'
import { bySpelling } from './forecast.ts'
import { prog, say } from './log.ts'
import type { Parsed } from './read.ts'
import { given, readCatalogue, readInForce } from './reads.ts'
import { columnsToWrite, componentRows, isDated, membershipRows, productRows, type Columns, type Kept } from './rows.ts'
import { client } from './state.ts'

const bold = (value: string | number) => html`<b>${value}</b>`
const joined = (items: (Markup | string)[], by = ', ') => items.map((item, i) => html`${i > 0 && by}${item}`)

/** Sends rows in batches, and keeps saying how far it is. */
async function inBatches<T>(rows: T[], size: number, [from, to]: [number, number], send: (batch: T[]) => Promise<void>): Promise<void> {
  let done = 0
  for (const batch of lots(rows, size)) {
    await send(batch)
    done += batch.length
    say(`  ${done} / ${rows.length}`)
    prog(from + (to - from) * done / rows.length)
  }
}

export async function apply(parsed: Parsed, DIST: string | null): Promise<void> {
  if (!DIST) throw new Error('No distributor on your profile')
  const columns = columnsToWrite(parsed)
  const lists = await writeLists(parsed, DIST)
  const products = await writeProducts(parsed, columns, DIST)
  const named = bySpelling(products)
  await writeContents(parsed, columns, new Map(products.map(({ part_no, id }) => [part_no, id])), named, DIST)
  await writeMemberships(parsed, lists, named, DIST)
  if (parsed.withPricing && parsed.oem.size) await writeOemPrices(parsed, named)
  prog(100)
  say('Done.', 'ok')
}

async function writeLists({ lists, seenCols }: Parsed, distributor_id: string): Promise<Map<string, string>> {
  say('Price lists…')
  const imported_at = new Date().toISOString()
  const carriesSpiffs = seenCols.has('advi') || seenCols.has('tech')
  const rows = [...lists].map(([name, members]) => ({
    distributor_id, name, source_sheet: name, imported_at,
    ...carriesSpiffs && { oem: [...members.values()].some(({ advi, tech }) => advi !== null || tech !== null) },
  }))
  const written = given(await client.from('rn_price_lists').upsert(rows, { onConflict: 'distributor_id,name' }).select('id, name'))
  say(html`  ${bold(written.length)} lists`, 'ok')
  prog(10)
  return new Map(written.map(({ id, name }) => [name, id]))
}

async function writeProducts(parsed: Parsed, columns: Columns, distributor_id: string) {
  say('Products…')
  const compares = columns.KEEP_COLS.length > 0 || columns.SHEET_HAS.includes('part_short')
  const { rows, kept } = productRows(parsed, columns, compares ? given(await readCatalogue(distributor_id)) : [], distributor_id)
  sayKept(kept)
  const written: { id: string, part_no: string, part_short: string | null }[] = []
  await inBatches(rows, 400, [10, 45], async batch => {
    written.push(...given(await client.from('rn_products').upsert(batch, { onConflict: 'distributor_id,part_no' }).select('id, part_no, part_short')))
  })
  say(html`  ${bold(rows.length)} products`, 'ok')
  return written
}

function sayKept({ shorts, values, cases }: Kept): void {
  const count = (n: number, what: string) => html`  kept ${bold(n)} ${what}${n > 1 && 's'}`
  if (shorts.length) {
    const notes = shorts.map(({ part, kept }) => html`${part} keeps ${bold(kept)}`)
    say(html`${count(shorts.length, 'curated short name')} the sheet would have overwritten — ${joined(notes)}`, 'warn')
  }
  if (values) say(html`${count(values, 'catalogue value')} the sheet left blank (a blank cell, or a tab without that column, never empties the catalogue)`)
  if (cases.length) {
    const notes = cases.slice(0, 12).map(({ part, kept, sheet }) => html`${part} keeps ${bold(kept)} a case (the sheet says ${sheet})`)
    say(html`${count(cases.length, 'case size')} already on file — ${joined(notes)}${
      cases.length > 12 && ` and ${cases.length - 12} more`}. Change one in the Catalogue if the sheet is right.`, 'warn')
  }
}

async function writeContents(parsed: Parsed, { judgesKits }: Columns, parents: Map<string, string>, named: Map<string, string>, distributor_id: string): Promise<void> {
  say('Kit contents…')
  if (judgesKits) {
    for (const ids of lots([...parents.values()])) {
      given(await client.from('rn_product_components').delete().eq('distributor_id', distributor_id).in('parent_id', ids))
    }
    const { rows, clashes } = componentRows(parsed, parents, named, distributor_id)
    if (clashes.length) {
      say(`  ${clashes.length} component(s) skipped, two parts claiming one slot: ${clashes.slice(0, 8).join(', ')}${clashes.length > 8 ? '…' : ''}`, 'warn')
    }
    for (const batch of lots(rows, 500)) given(await client.from('rn_product_components').insert(batch))
    say(html`  ${bold(rows.length)} components`, 'ok')
  } else {
    say(`  skipped — this sheet has ${parsed.seenCols.has('contains')
      ? 'Contains but no description, so a repeat of the description cannot be told from a real BOM' : 'no Contains column'}`, 'warn')
  }
  prog(60)
}

async function writeMemberships(parsed: Parsed, lists: Map<string, string>, named: Map<string, string>, distributor_id: string): Promise<void> {
  say('Price list memberships…')
  const { rows, plan } = membershipRows(parsed, lists, named, isDated(parsed) ? given(await readInForce()) : [], distributor_id)
  if (isDated(parsed)) {
    say(`  dated ${parsed.priceFrom} — ${plan.changed} changed, ${plan.brandNew} new to a list, ${plan.unchanged} unchanged and left alone`)
  }
  await inBatches(rows, 500, [60, 90], async batch => {
    given(await client.from('rn_price_list_items').upsert(batch, { onConflict: 'price_list_id,product_id,effective_from' }))
  })
  say(html`  ${bold(rows.length)} memberships`, 'ok')
}

/** Corporate prices stand on every list that has a row of the day, also on lists that the workbook lacks. */
async function writeOemPrices({ oem, priceFrom }: Parsed, named: Map<string, string>): Promise<void> {
  say('OEM pricing…')
  const parts = [...oem].flatMap(([part, { price, incentive }]) => {
    const id = named.get(part)
    return id && (price !== null || incentive !== null) ? [{ id, price, incentive }] : []
  })
  for (const [i, { id, price, incentive }] of parts.entries()) {
    const changes = { price, incentive, price_source: 'oem', updated_at: new Date().toISOString() }
    given(await client.from('rn_price_list_items').update(changes).eq('product_id', id).eq('effective_from', priceFrom).select('id'))
    prog(90 + 10 * (i + 1) / parts.length)
  }
  say(html`  ${bold(parts.length)} OEM parts priced across all lists`, 'ok')
}
