// Writes into the database which products are on which price lists, and what they cost there.
import { client } from '../../page/index.ts'
import { grouped, html } from '../../theme/index.ts'
import type { InForce } from '../forecast.ts'
import { dataOrThrow } from '../reads.ts'
import type { Parsed } from '../workbook/read.ts'
import { bold, inBatches, prog, say } from './log.ts'
import { isDated, membershipRows } from './rows.ts'

/**
 * Puts products on price lists, with their prices. `lists`: the lists' ids by name. `productIds`: the products' ids by part number. `prices`: those
 * in force.
 */
export async function writeMemberships(
  parsed: Parsed,
  lists: Map<string, string>,
  productIds: Map<string, string>,
  prices: InForce[],
  distributor_id: string,
): Promise<void> {
  say('Price list memberships…')
  const { rows, plan } = membershipRows(parsed, lists, productIds, prices, distributor_id)
  if (isDated(parsed)) {
    const { changed, brandNew, unchanged } = plan
    say(
      `  dated ${parsed.priceFrom} — ${changed} changed, ${brandNew} new to a list, ${unchanged} unchanged and left alone`,
    )
  }
  await inBatches(rows, 500, [60, 90], async batch => {
    // Only rows with the same columns are written together: a bulk write empties a column in the rows that leave it out.
    for (const alike of grouped(batch, row => Object.keys(row).join()).values()) {
      const key = { onConflict: 'price_list_id,product_id,effective_from' }
      // oxlint-disable-next-line fieldhand/one-way -- an import: prices of a start date
      dataOrThrow(await client.from('rn_price_list_items').upsert(alike, key))
    }
  })
  const unchangedNote = !isDated(parsed) && plan.unchanged > 0 && ` written, ${plan.unchanged} unchanged`
  say(html`  ${bold(rows.length)} memberships${unchangedNote}`, 'ok')
}

/**
 * Writes the prices of the tab "OEM Master" onto every list on which the part has a row with the import's start date, also onto lists that the
 * workbook lacks.
 */
export async function writeOemPrices({ oem, priceFrom }: Parsed, productIds: Map<string, string>): Promise<void> {
  say('OEM pricing…')
  /** The parts of the tab "OEM Master" that have a price or an incentive there, with the products' ids. */
  const parts = [...oem].flatMap(([part, { price, incentive }]) => {
    const id = productIds.get(part)
    return id && (price ?? incentive ?? null) !== null ? [{ id, price, incentive }] : []
  })
  for (const [i, { id, price, incentive }] of parts.entries()) {
    const changes = {
      ...(price !== undefined && { price }),
      ...(incentive !== undefined && { incentive }),
      price_source: 'oem',
      updated_at: new Date().toISOString(),
    }
    // oxlint-disable-next-line fieldhand/one-way -- an import: corporate prices count on every list
    const update = client
      .from('rn_price_list_items')
      .update(changes)
      .eq('product_id', id)
      .eq('effective_from', priceFrom)
    dataOrThrow(await update.select('id'))
    prog(90 + (10 * (i + 1)) / parts.length)
  }
  say(html`  ${bold(parts.length)} OEM parts priced across all lists`, 'ok')
}
