// What the page reads before it offers or writes anything. A device's older copy must not decide what is on file, so it counts as no answer.
import { RN_DATA, rnFetchAll } from '../data/index.ts'
import { client } from './state.ts'

const noSignal = { message: 'There is no signal.' }

async function live<A extends { error: { message: string } | null }>(read: () => Promise<A>): Promise<A> {
  const copies = RN_DATA.fromCache
  const answer = await read()
  return RN_DATA.wasOffline || RN_DATA.fromCache > copies ? { ...answer, error: noSignal } : answer
}

/** What a request answered, or its error thrown. */
export function given<T>({ data, error }: { data: T | null, error: { message: string } | null }): T {
  if (error) throw new Error(RN_DATA.wasOffline ? noSignal.message : error.message)
  return data as T
}

export const readLists = (distributor: string) =>
  live(() => rnFetchAll(() => client.from('rn_price_lists').select('id, name').eq('distributor_id', distributor)))

export const readSpellings = (distributor: string) =>
  live(() => rnFetchAll(() => client.from('rn_products').select('id, part_no, part_short').eq('distributor_id', distributor).order('part_no')))

const kept = 'part_no, part_short, description, category, size, size_oz, treat_gallons, case_qty'

export const readCatalogue = (distributor: string) =>
  live(() => rnFetchAll(() => client.from('rn_products').select(kept).eq('distributor_id', distributor)))

const inForce = 'price_list_id, product_id, price, advisor_spiff, tech_spiff, incentive'

export const readInForce = () => live(() => rnFetchAll(() => client.from('rn_current_prices').select(inForce), ['price_list_id', 'product_id']))
