// What the catalogue holds before an import writes to it.
import { byKit, rnToday } from '../../session/index.ts'
import { dataOrThrow, readCatalogue, readContents, readLists, readPrices } from '../reads.ts'
import type { Parsed } from '../workbook/read.ts'
import { isDated, unchangedKits } from './rows.ts'

export async function readOnFile(parsed: Parsed, distributor: string) {
  const [lists, products, contents, prices] = await Promise.all([
    readLists(distributor),
    readCatalogue(distributor),
    readContents(distributor),
    readPrices(isDated(parsed) ? parsed.priceFrom : rnToday()),
  ])
  /** What each kit contains now, by the kit's id. */
  const kits = byKit(dataOrThrow(contents))
  return {
    lists: dataOrThrow(lists),
    products: dataOrThrow(products),
    kits,
    /** The kits whose contents the import leaves as they are, by part number. */
    keptKits: unchangedKits(parsed, dataOrThrow(products), kits),
    /** The prices in force on the day from which the new ones count. */
    prices: dataOrThrow(prices),
  }
}

export type OnFile = Awaited<ReturnType<typeof readOnFile>>
