// What the catalogue holds before an import writes to it.
import { byKit, rnToday } from '../../session/index.ts'
import { given, readCatalogue, readContents, readInForce, readLists } from '../reads.ts'
import type { Parsed } from '../workbook/read.ts'
import { isDated, sameKits } from './rows.ts'

export async function readOnFile(parsed: Parsed, distributor: string) {
  const [lists, products, contents, prices] = await Promise.all([
    readLists(distributor),
    readCatalogue(distributor),
    readContents(distributor),
    readInForce(isDated(parsed) ? parsed.priceFrom : rnToday()),
  ])
  const kits = byKit(given(contents))
  const same = sameKits(parsed, given(products), kits)
  return { lists: given(lists), products: given(products), kits, same, prices: given(prices) }
}

export type OnFile = Awaited<ReturnType<typeof readOnFile>>
