// Whether the van has what an invoice takes off it.
import { isLive, NO_SIGNAL, rnFetchAll, type Reading } from '../../data/index.ts'
import { client } from '../../page/index.ts'
import { rnKeyOf, rnLoadCanon } from '../../session/index.ts'
import { counted } from '../../theme/index.ts'
import { page, type Doc, type Line } from '../state.ts'

/** `refusal` stops the Submit; `question` is for a person to answer. */
export interface VanCheck {
  refusal?: string
  question?: string
}

interface Short {
  part: string
  by: number
}

const notRead = (reading: Reading): VanCheck => ({
  refusal: `Could not read the van's stock: ${reading.error?.message ?? NO_SIGNAL}`,
})

export async function checkVan(doc: Doc, lines: Line[]): Promise<VanCheck> {
  // Only a draft invoice takes anything off the van.
  if (doc.status !== 'draft' || doc.kind !== 'product' || !doc.territory_id) return {}
  const van = await client
    .from('rn_stock_locations')
    .select('id')
    .eq('territory_id', doc.territory_id)
    .eq('kind', 'territory')
    .eq('active', true)
    .limit(1)
  if (!isLive(van)) return notRead(van)
  const [place] = van.data!
  if (!place) return {}
  const stock = await rnFetchAll(
    () => client.from('rn_stock_on_hand').select('part_no, on_hand').eq('location_id', place.id),
    ['location_id', 'part_no'],
  )
  if (!isLive(stock)) return notRead(stock)
  // A van that nobody has counted has no opinion.
  if (!stock.data.length) return {}
  const catalogue = await rnLoadCanon(client)
  // Without it the spellings of one product would not meet.
  if (!catalogue.length && lines.some(line => line.product_id))
    return { refusal: "Could not read the van's stock: the catalogue did not answer." }

  const onHand = new Map<string, number>()
  for (const { part_no, on_hand } of stock.data)
    onHand.set(rnKeyOf(part_no), (onHand.get(rnKeyOf(part_no)) ?? 0) + Number(on_hand))
  return judge(
    lines.flatMap(({ part_no, qty }) => {
      const there = onHand.get(rnKeyOf(part_no))
      const by = there === undefined ? 0 : Math.round((Number(qty) - there) * 1000) / 1000
      return by > 0 ? { part: part_no, by } : []
    }),
  )
}

function judge(short: Short[]): VanCheck {
  const allowed = Number(page.DIST.short_van_allowance ?? 0)
  const over = short.filter(({ by }) => by > allowed)
  if (over.length && !page.DIST.allow_negative_stock) {
    return {
      refusal:
        `Not enough on hand for ${counted(over.length, 'line')}: ${over.map(({ part, by }) => `${part} (short ${by})`).join(', ')}` +
        ` — more than the ${allowed} the distributor allows. Count the inventory first, or the distributor can allow negative stock.`,
    }
  }
  if (!short.length) return {}
  return {
    question: `This takes the inventory below zero on ${counted(short.length, 'line')}:\n\n${short
      .map(({ part, by }) => `  ${part} — short ${by}`)
      .join('\n')}\n\nSubmit it anyway?`,
  }
}
